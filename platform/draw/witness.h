// For tests, which compare the texts that are painted rather than their pixels.
#pragma once
#include <functional>
#include <string_view>

#include "platform/draw/geometry.h"

namespace kx::draw {

// While it lives it hears of each line that this thread draws where it can be seen, with its place on the surface.
class TextWitness {
 public:
  explicit TextWitness(std::function<void(std::string_view utf8, Rect)>);
  TextWitness(const TextWitness&) = delete;
  ~TextWitness();
  const std::function<void(std::string_view, Rect)> hear;
};

}  // namespace kx::draw
