// From the shape of a letter to the strokes that a pen would make.
#include <algorithm>
#include <cmath>
#include <numeric>

#include "tools/ink/glyphs.h"

namespace kx::ink {
namespace {

struct Dot {
  int x;
  int y;
  Point point() const { return {float(x), float(y)}; }
};
// The ways from a dot to the eight dots around it, clockwise from the dot above. The ways at odd places lead to the
// corners.
constexpr Dot around[8] = {{0, -1}, {1, -1}, {1, 0}, {1, 1}, {0, 1}, {-1, 1}, {-1, 0}, {-1, -1}};

// Divides a shape into the parts that hang together, each as a list of its dots. The outermost dots of a Bitmap are
// always empty, so all loops here leave them out.
std::vector<std::vector<Dot>> pieces_of(Bitmap shape) {
  std::vector<std::vector<Dot>> pieces;
  for (int y = 1; y + 1 < shape.height; y++) {
    for (int x = 1; x + 1 < shape.width; x++) {
      if (!shape.at(x, y)) continue;
      shape.at(x, y) = 0;
      std::vector<Dot> piece{{x, y}};
      for (size_t i = 0; i < piece.size(); i++) {  // the piece grows until no dot has a new one beside it
        for (const Dot d : around) {
          const Dot next{piece[i].x + d.x, piece[i].y + d.y};
          if (!shape.at(next.x, next.y)) continue;
          shape.at(next.x, next.y) = 0;
          piece.push_back(next);
        }
      }
      pieces.push_back(std::move(piece));
    }
  }
  return pieces;
}

// Whether the dot can be taken away without parting or shortening a line.
bool is_edge(Bitmap& shape, int x, int y, bool second_pass) {
  int ring[9];  // the dots around this one, 1 or 0; the first again at the end
  int count = 0;
  for (int k = 0; k < 8; k++) {
    ring[k] = shape.at(x + around[k].x, y + around[k].y);
    count += ring[k];
  }
  ring[8] = ring[0];
  const bool ends_line = count < 2;
  const bool lies_inside = count > 6;
  if (ends_line || lies_inside) return false;

  // The dots around must hang together, or taking this one away would part the line.
  int pieces = 0;
  for (int k = 0; k < 8; k++) {
    const bool begins_piece = !ring[k] && ring[k + 1];
    if (begins_piece) ++pieces;
  }
  if (pieces != 1) return false;

  // The first pass peels the right and lower sides and the upper left corners, the second one the opposite.
  const bool up = ring[0];
  const bool right = ring[2];
  const bool down = ring[4];
  const bool left = ring[6];
  if (second_pass) {
    if (!up || !left) return true;
    return !right && !down;
  }
  if (!right || !down) return true;
  return !up && !left;
}

// Zhang and Suen's thinning peels the edge off until one dot's width is left. It peels small spots, like the dot of an
// i, away altogether, so each piece that is lost leaves its middle.
void thin(Bitmap& shape) {
  const std::vector<std::vector<Dot>> pieces = pieces_of(shape);
  for (bool changed = true; changed;) {
    changed = false;
    for (const bool second : {false, true}) {
      std::vector<Dot> gone;
      for (int y = 1; y + 1 < shape.height; y++) {
        for (int x = 1; x + 1 < shape.width; x++) {
          if (shape.at(x, y) && is_edge(shape, x, y, second)) gone.push_back({x, y});
        }
      }
      for (const Dot d : gone) shape.at(d.x, d.y) = 0;
      if (!gone.empty()) changed = true;
    }
  }
  for (const std::vector<Dot>& piece : pieces) {
    const bool is_there = std::ranges::any_of(piece, [&](Dot d) { return shape.at(d.x, d.y); });
    const bool is_speck = piece.size() < 5;
    if (is_there || is_speck) continue;
    long x = 0;
    long y = 0;
    for (const Dot d : piece) {
      x += d.x;
      y += d.y;
    }
    shape.at(int(x / long(piece.size())), int(y / long(piece.size()))) = 1;
  }
}

float distance(Point a, Point b) { return std::hypot(a.x - b.x, a.y - b.y); }

// The angle between the directions (x, y) and (u, v), in radians and without its sign.
float turn_between(float x, float y, float u, float v) { return std::abs(std::atan2(x * v - y * u, x * u + y * v)); }
// How sharply a line turns at b, on its way from a to c.
float turn_at(Point a, Point b, Point c) { return turn_between(b.x - a.x, b.y - a.y, c.x - b.x, c.y - b.y); }

float length_of(const Stroke& stroke) {
  float length = 0;
  for (size_t i = 1; i < stroke.size(); i++) length += distance(stroke[i - 1], stroke[i]);
  return length;
}

std::vector<Dot> neighbours(Bitmap& lines, Dot at) {
  std::vector<Dot> result;
  for (const int k : {0, 2, 4, 6, 1, 3, 5, 7}) {  // the corners last
    const Dot next{at.x + around[k].x, at.y + around[k].y};
    if (lines.at(next.x, next.y)) result.push_back(next);
  }
  return result;
}

// Follows a thinned line from a dot, straight on where lines cross. `lines` has all lines, `undrawn` those that no
// stroke has followed yet.
Stroke follow(Bitmap& lines, Bitmap& undrawn, Dot at) {
  Stroke stroke;
  const std::vector<Dot> before = neighbours(lines, at);
  const auto drawn = std::ranges::find_if(before, [&](Dot d) { return !undrawn.at(d.x, d.y); });
  if (drawn != before.end()) stroke.push_back(drawn->point());  // stays joined to what was drawn
  for (;;) {
    undrawn.at(at.x, at.y) = 0;
    stroke.push_back(at.point());
    const std::vector<Dot> next = neighbours(undrawn, at);
    if (next.empty()) break;
    at = next.front();
    if (stroke.size() <= 3) continue;                        // too short to have a direction
    const size_t back = std::min<size_t>(stroke.size(), 8);  // the direction is that of the last dots
    const Point from = stroke[stroke.size() - back];
    const Point here = stroke.back();
    at = *std::ranges::min_element(next, {}, [&](Dot d) { return turn_at(from, here, d.point()); });
  }
  if (stroke.size() <= 5) return stroke;

  // The stroke has come back to its beginning or to another line if there is a dot beside its end that isn't one of its
  // own last ones. It goes on to that dot, so that the lines touch.
  const Point third_last = stroke[stroke.size() - 3];
  for (const Dot d : neighbours(lines, at)) {
    if (distance(d.point(), third_last) <= 2.5f) continue;
    stroke.push_back(d.point());
    break;
  }
  return stroke;
}

// Makes one stroke of two, if the second goes on smoothly from the first. `pen` is the width of the pen in dots.
bool join(Stroke& first, Stroke second, float pen) {
  // Close to where the strokes meet, thinning has bent them. Their directions are those a little further away.
  const auto dots_to_look_at = [&](const Stroke& stroke) { return std::min(stroke.size(), size_t(pen) + 8); };
  const size_t in_first = dots_to_look_at(first);
  const size_t in_second = dots_to_look_at(second);
  if (in_first < 6 || in_second < 6) return false;
  if (distance(first.back(), second.front()) > pen * 0.7f + 2) return false;
  const Point a = first[first.size() - in_first];
  const Point b = first[first.size() - in_first / 2];
  const Point c = second[in_second / 2];
  const Point d = second[in_second - 1];
  constexpr float sharpest_turn = 0.6f;  // radians
  if (turn_between(b.x - a.x, b.y - a.y, d.x - c.x, d.y - c.y) > sharpest_turn) return false;
  first.insert(first.end(), second.begin(), second.end());
  return true;
}

// Either stroke may have been drawn backwards.
bool join_any_way(Stroke& first, const Stroke& second, float pen) {
  for (const bool turn_second : {false, true}) {
    for (const bool turn_first : {false, true}) {
      Stroke a = first;
      Stroke b = second;
      if (turn_first) std::ranges::reverse(a);
      if (turn_second) std::ranges::reverse(b);
      if (!join(a, std::move(b), pen)) continue;
      first = std::move(a);
      return true;
    }
  }
  return false;
}

// Joins the first two strokes that fit. False when none do.
bool join_two(Strokes& strokes, float pen) {
  for (size_t i = 0; i < strokes.size(); i++) {
    for (size_t k = i + 1; k < strokes.size(); k++) {
      if (!join_any_way(strokes[i], strokes[k], pen)) continue;
      strokes.erase(strokes.begin() + ptrdiff_t(k));
      return true;
    }
  }
  return false;
}

// Short strokes that hang on another one come from the thinning.
void remove_spurs(Strokes& strokes, float pen) {
  if (strokes.size() < 2) return;
  std::erase_if(strokes, [&](const Stroke& spur) {
    const auto touches = [&](Point end) {
      const auto is_near = [&](Point p) { return distance(p, end) < 3; };
      return std::ranges::any_of(strokes, [&](const Stroke& other) {
        const bool is_longer = &other != &spur && other.size() > spur.size();
        return is_longer && std::ranges::any_of(other, is_near);
      });
    };
    if (length_of(spur) >= pen * 1.3f + 3) return false;
    return touches(spur.front()) || touches(spur.back());
  });
}

// Strokes go as a hand does, downwards or to the right, and the left and upper ones come first.
void put_in_order(Strokes& strokes) {
  for (Stroke& stroke : strokes) {
    const Point from = stroke.front();
    const Point to = stroke.back();
    const float onward = (to.y - from.y) * 1.2f + (to.x - from.x);  // downwards counts a little more
    if (onward < 0) std::ranges::reverse(stroke);
  }
  std::ranges::stable_sort(strokes, {}, [](const Stroke& s) { return s.front().x + s.front().y * 0.5f; });
}

}  // namespace

Strokes skeleton_of(Bitmap shape) {
  const auto count = [&] { return std::accumulate(shape.dots.begin(), shape.dots.end(), 0); };
  const int full = count();
  thin(shape);
  const float pen = float(full) / float(std::max(count(), 1));  // how wide the shape's lines were, in dots
  Bitmap undrawn = shape;
  Strokes strokes;
  // First lines with a free end are drawn from that end, and then lines without one, such as rings.
  for (const bool from_ends : {true, false}) {
    for (int y = 1; y + 1 < shape.height; y++) {
      for (int x = 1; x + 1 < shape.width; x++) {
        const Dot at{x, y};
        if (!undrawn.at(x, y)) continue;
        const bool may_begin = !from_ends || neighbours(shape, at).size() <= 1;
        if (may_begin) strokes.push_back(follow(shape, undrawn, at));
      }
    }
  }
  while (join_two(strokes, pen)) continue;
  remove_spurs(strokes, pen);  // after joining, or the short halves of a bar would go as well
  while (join_two(strokes, pen)) continue;
  put_in_order(strokes);
  return strokes;
}

}  // namespace kx::ink
