// Reads handwriting: printed Latin letters, digits and common signs, in any number of lines.
// docs/ink.md says how well, docs/inside/ink.md how it works.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace kx::ink {

struct Point {
  float x, y;  // y grows downwards; any unit
};
using Stroke = std::vector<Point>;  // from pen down to pen up
using Strokes = std::vector<Stroke>;

struct Word {
  std::string text;
  std::vector<std::string> others;  // what else the word may be, the likeliest first
};
using Line = std::vector<Word>;

// The lines from the top down. `expected` names the kind of text that is awaited, such as "date", and so narrows what
// may be read. The kinds are in `expected_texts`, in page.cpp; any other name allows everything.
std::vector<Line> read(const Strokes&, std::string_view expected);

}  // namespace kx::ink

// Does the same as read(), for callers that load this library only when it is needed and find the function by its name.
extern "C" void kx_read_ink(const kx::ink::Strokes&, std::string_view expected, std::vector<kx::ink::Line>& lines);
