// Parts a page of writing into its lines, turns slanting lines level, and knows what may be expected in a field.
#include <algorithm>
#include <cmath>
#include <numbers>
#include <numeric>

#include "platform/ink/line.h"

namespace kx::ink {
namespace {

// ---- Lines

// The strokes after a turn around the origin, by an angle in radians. A stroke that has run to the right climbs after
// the turn.
Strokes turned(const Strokes& strokes, float angle) {
  const float cosine = std::cos(angle);
  const float sine = std::sin(angle);
  Strokes result = strokes;
  for (Stroke& stroke : result) {
    for (Point& p : stroke) p = {p.x * cosine + p.y * sine, p.y * cosine - p.x * sine};
  }
  return result;
}

// How high a usual stroke of a letter is. Dots, commas and dashes are lower, so the answer is a height from above the
// middle of all heights.
float usual_height(const std::vector<Box>& boxes) {
  std::vector<float> heights;
  for (const Box& box : boxes) heights.push_back(box.height());
  std::ranges::sort(heights);
  return std::max(heights[heights.size() * 6 / 10], 1e-3f);  // never 0, since callers divide by it
}

// Tells how level the writing is. Level lines gather their ink in few rows of the page, with free rows between them. So
// the more level the writing is, the greater is the sum of the squares of the ink in each row.
float gathering(const Strokes& strokes, float row_height) {
  Box all;
  for (const Stroke& stroke : strokes) all.add(box_of(stroke));
  // The length of the ink in each row. A stray stroke far away can't ask for endless rows.
  std::vector<float> rows(size_t(std::min(all.height() / row_height, 1e4f)) + 1);
  for (const Stroke& stroke : strokes) {
    for (size_t i = 1; i < stroke.size(); i++) {
      const Point from = stroke[i - 1];
      const Point to = stroke[i];
      const float middle = (from.y + to.y) / 2;
      const auto row = size_t(std::max((middle - all.top) / row_height, 0.f));
      rows[std::min(row, rows.size() - 1)] += std::hypot(to.x - from.x, to.y - from.y);
    }
  }
  float sum = 0;
  for (const float ink : rows) sum += ink * ink;
  return sum;
}

// Turns writing that falls or climbs by more than a few degrees. A word or two are too short to tell.
Strokes levelled(const Strokes& strokes, const std::vector<Box>& boxes) {
  Box all;
  for (const Box& box : boxes) all.add(box);
  const float height = usual_height(boxes);
  if (all.width() < 6 * height) return strokes;
  const float row_height = height / 4;
  constexpr int steepest = 30;                               // in degrees
  constexpr float degree = std::numbers::pi_v<float> / 180;  // in radians
  int best = 0;
  float most = gathering(strokes, row_height) * 1.1f;  // a turn must gain a tenth to be worth it
  for (int angle = -steepest; angle <= steepest; angle += 2) {
    const float found = gathering(turned(strokes, float(angle) * degree), row_height);
    if (found <= most) continue;
    most = found;
    best = angle;
  }
  if (best == 0) return strokes;
  return turned(strokes, float(best) * degree);
}

struct WrittenLine {
  Strokes strokes;
  Box box;
  void add(const Stroke& stroke) {
    strokes.push_back(stroke);
    box.add(box_of(stroke));
  }
};

// Joins lines that overlap by half the height of the smaller one. In that case a few strokes that stand low or high in
// their line were taken for another line.
void join_overlapping(std::vector<WrittenLine>& lines) {
  size_t i = 1;
  while (i < lines.size()) {
    const Box& above = lines[i - 1].box;
    const Box& below = lines[i].box;
    const float common = std::min(above.bottom, below.bottom) - std::max(above.top, below.top);
    if (common < std::min(above.height(), below.height()) / 2) {
      i++;
      continue;
    }
    for (const Stroke& stroke : lines[i].strokes) lines[i - 1].add(stroke);
    lines.erase(lines.begin() + ptrdiff_t(i));
  }
}

// Parts level writing into its lines, from the top down. The middles of the letters in one line lie at nearly the same
// height, but those of two lines don't. Small strokes say little about lines, so they come last and go to the nearest
// line.
std::vector<WrittenLine> lines_of(const Strokes& strokes) {
  std::vector<Box> boxes;
  for (const Stroke& stroke : strokes) boxes.push_back(box_of(stroke));
  const float height = usual_height(boxes);
  std::vector<size_t> order(strokes.size());
  std::iota(order.begin(), order.end(), size_t(0));
  std::ranges::stable_sort(order, {}, [&](size_t i) { return boxes[i].middle().y; });
  const auto is_small = [&](size_t i) { return boxes[i].height() < 0.4f * height; };

  std::vector<WrittenLine> lines;
  float previous = 0;  // the middle of the stroke before
  for (const size_t i : order) {
    if (is_small(i)) continue;
    const float middle = boxes[i].middle().y;
    if (lines.empty() || middle - previous > 0.6f * height) lines.emplace_back();
    previous = middle;
    lines.back().add(strokes[i]);
  }
  if (lines.empty()) return {{strokes, {}}};  // nothing but dots
  join_overlapping(lines);
  for (const size_t i : order) {
    if (!is_small(i)) continue;
    const Point at = boxes[i].middle();
    const auto distance = [&](const WrittenLine& line) {
      return std::max({line.box.top - at.y, at.y - line.box.bottom, 0.f});
    };
    // The stroke isn't added by add(), so the line's box stays that of its letters.
    std::ranges::min_element(lines, {}, distance)->strokes.push_back(strokes[i]);
  }
  return lines;
}

// ---- What may be expected

constexpr std::string_view digits = "0123456789";
constexpr std::string_view small = "abcdefghijklmnopqrstuvwxyz";
constexpr std::string_view capitals = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";

// An address has one @, with something before it and after it a name with a point inside.
bool is_address(std::string_view text) {
  const size_t at = text.find('@');
  if (at == 0 || at == text.npos) return false;
  if (text.find('@', at + 1) != text.npos) return false;
  const size_t dot = text.rfind('.');
  return dot != text.npos && dot > at + 1 && dot + 1 < text.size();
}

// Whether the text consists of groups of digits with one of the signs between them, and has as many groups as told.
bool has_groups(std::string_view text, std::string_view signs, size_t fewest, size_t most) {
  size_t groups = 1;
  size_t length = 0;  // of the group at hand
  for (const char c : text) {
    if (signs.find(c) == signs.npos) {
      length++;
      continue;
    }
    if (!length) return false;
    groups++;
    length = 0;
  }
  return length && groups >= fewest && groups <= most;
}
bool is_date(std::string_view text) { return has_groups(text, "./-", 3, 3); }
bool is_time(std::string_view text) { return has_groups(text, ":", 2, 3); }

// What may stand in a field whose kind has this name.
struct ExpectedText {
  std::string_view name;
  std::string_view characters;
  std::string_view others;  // further characters
  bool blanks;
  bool (*fits)(std::string_view);  // null: any text of these characters does
};
// clang-format off
constexpr ExpectedText expected_texts[] = {
    // name       characters          others          blanks fits
    {"digits",    digits,             "",             false, nullptr},
    {"number",    digits,             ".,-+",         false, nullptr},
    {"amount",    digits,             ".,-$",         false, nullptr},
    {"date",      digits,             "./-",          false, is_date},
    {"time",      digits,             ":",            false, is_time},
    {"telephone", digits,             "+-/()",        true,  nullptr},
    {"mail",      small,              "0123456789.-@", false, is_address},
    {"web",       small,              "0123456789.-/:?=&%#", false, nullptr},
    {"capitals",  capitals,           ".,-'",         true,  nullptr},
    {"letters",   small,              "ABCDEFGHIJKLMNOPQRSTUVWXYZ.,-'", true, nullptr},
};
// clang-format on

Expected expected_by(std::string_view name) {
  const auto* const found = std::ranges::find(expected_texts, name, &ExpectedText::name);
  if (found == std::end(expected_texts)) return {};
  return {allow(found->characters) | allow(found->others), found->blanks, found->fits};
}

}  // namespace

// Strokes may come in any order, and the lines may slant.
std::vector<Line> read(const Strokes& ink, std::string_view expected) {
  Strokes strokes;
  std::vector<Box> boxes;
  for (const Stroke& stroke : ink) {
    if (stroke.empty()) continue;
    strokes.push_back(stroke);
    boxes.push_back(box_of(stroke));
  }
  if (strokes.empty()) return {};
  const Expected narrowed = expected_by(expected);
  std::vector<Line> result;
  for (const WrittenLine& line : lines_of(levelled(strokes, boxes))) {
    Line words = read_line(Model::own(), line.strokes, narrowed);
    if (!words.empty()) result.push_back(std::move(words));
  }
  return result;
}

}  // namespace kx::ink

void kx_read_ink(const kx::ink::Strokes& strokes, std::string_view expected, std::vector<kx::ink::Line>& lines) {
  lines = kx::ink::read(strokes, expected);
}
