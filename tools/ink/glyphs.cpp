#include "tools/ink/glyphs.h"

#include <ft2build.h>
#include FT_FREETYPE_H

#include <algorithm>
#include <cmath>
#include <cstdio>
#include <fstream>
#include <sstream>
#include <stdexcept>

namespace kx::ink {
namespace {

constexpr float units_of_pixel = 64;  // FreeType measures in such parts of a pixel
constexpr int margin = 2;             // pixels around a painted letter, which thinning it needs

// A font of outlines, drawn large enough that its lines can be thinned.
class Face {
 public:
  explicit Face(const std::string& path) {
    static FT_Library library = [] {
      FT_Library made = nullptr;
      FT_Init_FreeType(&made);
      return made;
    }();
    if (FT_New_Face(library, path.c_str(), 0, &face_)) throw std::runtime_error("There is no font " + path);
    FT_Set_Pixel_Sizes(face_, 0, 128);
  }
  Face(const Face&) = delete;
  ~Face() { FT_Done_Face(face_); }

  FT_GlyphSlot glyph(char c) {
    if (!FT_Get_Char_Index(face_, FT_ULong(c))) return nullptr;
    const FT_Error error = FT_Load_Char(face_, FT_ULong(c), FT_LOAD_NO_HINTING | FT_LOAD_NO_BITMAP);
    if (error) return nullptr;
    return face_->glyph;
  }
  float height(char c) {
    const FT_GlyphSlot found = glyph(c);
    return found ? float(found->metrics.horiBearingY) / units_of_pixel : 0;
  }

 private:
  FT_Face face_ = nullptr;
};

// Copies a painted letter, which has eight dots in each byte, with the margin around it.
Bitmap bitmap_of(const FT_Bitmap& from) {
  Bitmap result{int(from.width) + 2 * margin, int(from.rows) + 2 * margin, {}};
  result.dots.resize(size_t(result.width) * size_t(result.height));
  for (int y = 0; y < int(from.rows); y++) {
    for (int x = 0; x < int(from.width); x++) {
      result.at(x + margin, y + margin) = uint8_t(from.buffer[y * from.pitch + x / 8] >> (7 - x % 8) & 1);
    }
  }
  return result;
}

// Rounds the corners of a stroke, as a hand does: each is cut off between two points close to it.
Stroke rounded(const Stroke& stroke) {
  if (stroke.size() < 3) return stroke;
  Stroke soft{stroke.front()};
  for (size_t i = 1; i < stroke.size(); i++) {
    const Point a = stroke[i - 1];
    const Point b = stroke[i];
    for (const float t : {0.2f, 0.8f}) soft.push_back({a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)});
  }
  soft.push_back(stroke.back());
  return soft;
}

}  // namespace

std::vector<Glyph> glyphs_of(const std::string& path) {
  if (path.ends_with(".jhf")) return read_hershey(path);
  if (path.ends_with(".txt")) return read_forms(path);
  return read_outlines(path);
}

// Each letter is painted, and the painting thinned to strokes.
std::vector<Glyph> read_outlines(const std::string& path) {
  Face face(path);
  // Lengths are in heights of an x. In a font that has capitals in place of small letters, this height is worked out
  // from that of a capital.
  float unit = face.height('x');
  const bool has_only_capitals = unit > face.height('H') * 0.85f;
  if (has_only_capitals) unit = face.height('H') / 1.4f;
  std::vector<Glyph> result;
  for (const char c : characters) {
    const FT_GlyphSlot slot = face.glyph(c);
    if (!slot) continue;
    const float advance = float(slot->advance.x) / units_of_pixel;
    if (FT_Render_Glyph(slot, FT_RENDER_MODE_MONO) || !slot->bitmap.width) continue;
    Glyph glyph{c, skeleton_of(bitmap_of(slot->bitmap)), advance / unit};
    for (Stroke& stroke : glyph.strokes) {
      for (Point& p : stroke) {
        p = {(p.x - margin + float(slot->bitmap_left)) / unit, (p.y - margin - float(slot->bitmap_top)) / unit};
      }
    }
    result.push_back(std::move(glyph));
  }
  return result;
}

// The characters follow each other in the order of their codes, from the blank on. Each begins on a new line, and may
// need several lines. It has a number, the count of its pairs, a pair with the left and the right margin, and then a
// pair for each point. Coordinates are written as letters: R is 0, S is 1. A pair that begins with a blank lifts the
// pen.
std::vector<Glyph> read_hershey(const std::string& path) {
  std::ifstream in(path);
  if (!in) throw std::runtime_error("There is no font " + path);
  constexpr float unit = 14;  // the height of a small x
  constexpr float baseline = 9;
  std::vector<Glyph> result;
  char code = ' ';
  for (std::string line; std::getline(in, line); code++) {
    const size_t pairs = size_t(std::stoi(line.substr(5, 3)));
    for (std::string more; line.size() < 8 + 2 * pairs && std::getline(in, more);) line += more;
    if (characters.find(code) == characters.npos) continue;
    const auto number = [&](size_t at) { return float(line[at] - 'R'); };
    const float left = number(8);
    const float right = number(9);
    Glyph glyph{code, {{}}, (right - left) / unit};
    for (size_t i = 10; i + 1 < line.size(); i += 2) {
      if (line[i] == ' ') glyph.strokes.emplace_back();
      else glyph.strokes.back().push_back({(number(i) - left) / unit, (number(i + 1) - baseline) / unit});
    }
    std::erase_if(glyph.strokes, [](const Stroke& stroke) { return stroke.empty(); });
    if (!glyph.strokes.empty()) result.push_back(std::move(glyph));
  }
  return result;
}

// Each line is a character and its points, "X,Y" in tenths with y upwards; "/" lifts the pen.
std::vector<Glyph> read_forms(const std::string& path) {
  std::ifstream in(path);
  if (!in) throw std::runtime_error("There are no forms " + path);
  std::vector<Glyph> result;
  for (std::string line; std::getline(in, line);) {
    if (line.size() < 2 || line[1] != ' ' || line[0] == '#') continue;
    Glyph glyph{line[0], {{}}, 0};
    std::istringstream words(line.substr(2));
    for (std::string word; words >> word;) {
      Point p{};
      if (word == "/") glyph.strokes.emplace_back();
      else if (std::sscanf(word.c_str(), "%f,%f", &p.x, &p.y) == 2) {
        glyph.strokes.back().push_back({p.x / 10, -p.y / 10});
        glyph.advance = std::max(glyph.advance, p.x / 10 + 0.25f);
      }
    }
    for (Stroke& stroke : glyph.strokes) stroke = rounded(rounded(stroke));
    result.push_back(std::move(glyph));
  }
  return result;
}

// What a writer does to all letters alike.
Hand::Hand(std::mt19937& random, float strength) : strength(strength) {
  std::normal_distribution<float> normal;
  slant = normal(random) * 0.25f * strength;
  turn = normal(random) * 0.06f * strength;
  width = std::exp(normal(random) * 0.2f * strength);
  wobble = 0.07f * strength;
  grain = std::uniform_real_distribution<float>(0.01f, 0.07f)(random) * strength;
}

// A smooth warp bends the whole letter; each stroke also lands a little off its place.
Strokes Hand::shake(const Strokes& from, std::mt19937& random) const {
  std::normal_distribution<float> normal;
  const auto chance = [&](float size) { return normal(random) * size * strength; };
  const float lean = slant + chance(0.06f);
  const float angle = turn + chance(0.05f);
  const float wide = width * std::exp(chance(0.1f));
  const float tall = std::exp(chance(0.1f));
  float bend[10];
  for (float& b : bend) b = normal(random) * wobble;
  const float phase = normal(random) * 3;
  const auto warped = [&](Point p) {
    const float a = 2.2f * p.x + phase;
    const float b = 2.2f * p.y + phase;
    p.x += bend[0] * std::sin(a) + bend[1] * std::sin(b) + bend[2] * std::sin(2 * b) + bend[3] * std::cos(b) +
           bend[4] * std::cos(a);
    p.y += bend[5] * std::sin(a) + bend[6] * std::sin(b) + bend[7] * std::sin(2 * a) + bend[8] * std::cos(b) +
           bend[9] * std::cos(a);
    p = {p.x * wide - lean * p.y * tall, p.y * tall};
    p = {p.x * std::cos(angle) - p.y * std::sin(angle), p.x * std::sin(angle) + p.y * std::cos(angle)};
    return grain > 0 ? Point{std::round(p.x / grain) * grain, std::round(p.y / grain) * grain} : p;  // a screen's dots
  };

  Strokes result;
  for (const Stroke& stroke : from) {
    const float dx = chance(0.04f);
    const float dy = chance(0.04f);
    const float size = 1 + chance(0.05f);
    Stroke dense{stroke.front()}, shaken;
    for (size_t i = 1; i < stroke.size(); i++) {  // long straight parts bend, too
      const Point a = stroke[i - 1];
      const Point b = stroke[i];
      const int parts = 1 + int(std::hypot(b.x - a.x, b.y - a.y) / 0.12f);
      for (int k = 1; k <= parts; k++) {
        const float part = float(k) / float(parts);
        dense.push_back({a.x + (b.x - a.x) * part, a.y + (b.y - a.y) * part});
      }
    }
    const Point middle = dense[dense.size() / 2];
    for (const Point p : dense) {
      const Point to = warped({middle.x + (p.x - middle.x) * size + dx, middle.y + (p.y - middle.y) * size + dy});
      if (shaken.empty() || shaken.back().x != to.x || shaken.back().y != to.y) shaken.push_back(to);
    }
    result.push_back(std::move(shaken));
  }
  return result;
}

}  // namespace kx::ink
