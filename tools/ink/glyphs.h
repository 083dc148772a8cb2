// Strokes with which the reader of handwriting (platform/ink/) is trained and tested. They are made from the letters of
// fonts, which are then distorted as if somebody had written them. Strokes are measured in heights of a small x.
#pragma once
#include <random>
#include <utility>

#include "platform/ink/model.h"

namespace kx::ink {

struct Glyph {
  char character;
  Strokes strokes;  // baseline at y = 0, top of an x at y = -1
  float advance;    // from the left of this letter to that of the next one
};

// Reads all letters of a font. The end of the file's name decides which of the functions below is used.
std::vector<Glyph> glyphs_of(const std::string& path);
std::vector<Glyph> read_hershey(const std::string& path);   // .jhf: letters that consist of strokes already
std::vector<Glyph> read_forms(const std::string& path);     // .txt: strokes, too, written down as in forms.txt
std::vector<Glyph> read_outlines(const std::string& path);  // any usual font

// A painted letter.
struct Bitmap {
  int width = 0;
  int height = 0;
  std::vector<uint8_t> dots;  // row by row, 1 where there is ink; two empty dots at each edge
  uint8_t& at(int x, int y) { return dots[size_t(y) * size_t(width) + size_t(x)]; }
};
// The middle lines of a shape, parted and ordered about as a hand would draw them. Defined in skeleton.cpp.
Strokes skeleton_of(Bitmap shape);

// One writer's way of distorting letters, made at random; `shake` adds what differs from letter to letter.
struct Hand {
  Hand(std::mt19937&, float strength);
  Strokes shake(const Strokes&, std::mt19937&) const;

  float strength;  // of all distortion; 0 leaves letters as they are
  float slant;     // how far the top of an x is moved to the right
  float turn;      // angle in radians
  float width;     // times the usual one
  float wobble;    // how much letters are bent
  float grain;     // the distance of the dots that a screen can tell apart
};

}  // namespace kx::ink
