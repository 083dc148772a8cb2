// Reads one line of writing, or a single character.
#pragma once
#include <functional>

#include "platform/ink/model.h"

namespace kx::ink {

// What some strokes may be.
struct Guess {
  std::string text;
  float score;  // the higher, the likelier
};

// Reads the strokes as one character; the likeliest guess comes first. `height_of_x` tells how tall a small x is in
// this writing. It is 0 if nobody knows: then small ink is looked at as if it were large, and a comma is taken for a
// slash.
std::vector<Guess> read_character(const Model&, const Strokes&, const Allowed&, float height_of_x = 0);

// What a line may say.
struct Expected {
  Allowed characters = Allowed().set();  // all of them
  bool blanks = true;                    // false: the line is one word
  // Whether a text has the right form, such as that of a date. The first of the ten best readings that has this form is
  // taken. If none has it, or if there is no such function, the best reading is taken.
  std::function<bool(std::string_view)> fits;
};
Line read_line(const Model&, const Strokes&, const Expected&);
std::string text_of(const Line&);  // the words, with blanks between them

}  // namespace kx::ink
