// Reads one line of writing, or a single character.
#pragma once
#include <functional>

#include "platform/ink/model.h"

namespace kx::ink {

struct Guess {
  std::string text;
  float score;
};

// The likeliest first. `height_of_x` where that is known; without it a comma is a slash.
std::vector<Guess> read_character(const Model&, const Strokes&, const Allowed&, float height_of_x = 0);

struct Expected {
  Allowed characters = Allowed().set();
  bool blanks = true;
  std::function<bool(std::string_view)> fits;  // chooses among the ten best readings, if one of them does
};
Line read_line(const Model&, const Strokes&, const Expected&);
std::string text_of(const Line&);

}  // namespace kx::ink
