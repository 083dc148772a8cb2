// Strokes to teach the reader of handwriting, and to measure it with: from fonts, shaken as by somebody's hand.
#pragma once
#include <random>
#include <utility>

#include "platform/ink/model.h"

namespace kx::ink {

struct Glyph {
  char character;
  Strokes strokes;  // baseline at y = 0, top of an x at y = -1
  float advance;
};

std::vector<Glyph> glyphs_of(const std::string& path);  // by its ending: .jhf, .txt, else a font of outlines
std::vector<Glyph> read_outlines(const std::string& path);
std::vector<Glyph> read_hershey(const std::string& path);  // single strokes already
std::vector<Glyph> read_forms(const std::string& path);    // forms.txt

struct Bitmap {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> dots;  // with two free ones at each edge
  uint8_t& at(int x, int y) { return dots[size_t(y) * size_t(width) + size_t(x)]; }
};
// The middle lines of a shape, parted and ordered about as a hand would draw them.
Strokes skeleton_of(Bitmap shape);

// One writer's way of distorting letters; `shake` adds what differs from letter to letter.
struct Hand {
  Hand(std::mt19937&, float strength);
  Strokes shake(const Strokes&, std::mt19937&) const;

  float strength;
  float slant;
  float turn;
  float width;
  float wobble;  // how much letters are bent
  float grain;   // the distance of the dots that a screen can tell apart
};

}  // namespace kx::ink
