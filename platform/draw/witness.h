// For tests, which compare the texts that are painted rather than their pixels.
#pragma once
#include <functional>
#include <string_view>

#include "platform/draw/geometry.h"

namespace kx::draw {

// As long as a TextWitness lives, its function `hear` is called for each line of text that this thread draws where it
// can be seen, with the line's place on the surface. There is one at a time.
class TextWitness {
 public:
  explicit TextWitness(std::function<void(std::string_view utf8, Rect)>);
  TextWitness(const TextWitness&) = delete;
  ~TextWitness();
  const std::function<void(std::string_view, Rect)> hear;
};

}  // namespace kx::draw
