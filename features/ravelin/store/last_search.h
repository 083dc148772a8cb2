// What `find` keeps of the last condition, since in a loop mostly only the values in it are new.
#pragma once
#include <array>

#include "features/ravelin/expression/expression.h"

namespace kx::ravelin {

// A plain condition such as "year = 2024 and item = 'nut'" consists of terms. This is what stands in a term before its
// value, and what that means.
struct TermHead {
  std::u16string text;  // " and item = "
  int column = 0;       // from 0
  Op op = Op::equal;
  uint16_t type = type_void;
  bool is_alternative = false;  // the term stands after an `or` within parentheses
  bool opens = false;           // the term stands after the opening parenthesis
};

struct LastSearch {
  static constexpr size_t most_terms = 6;
  std::array<TermHead, most_terms> heads;
  // What stood after plain terms, in compiled form. Null if it has to be compiled together with the terms.
  std::u16string others_text;
  std::shared_ptr<const Expression> others;
};

}  // namespace kx::ravelin
