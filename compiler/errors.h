// Errors of one source file. A message says what is wrong and what was expected; whoever reports one goes on in such
// a way that nothing else is reported that only follows from it.
#pragma once
#include <string>
#include <vector>

#include "platform/text/text.h"

namespace kx::compiler {

class Errors {
 public:
  struct Item {
    uint32_t line;
    bool warning;
    std::u16string text;
  };

  template <class... Values>
  void add(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({line, false, format_text(format, values...)});
  }
  template <class... Values>
  void warn(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({line, true, format_text(format, values...)});
  }
  size_t count() const {
    size_t n = 0;
    for (const Item& item : items) n += !item.warning;
    return n;
  }

  std::vector<Item> items;
};

}  // namespace kx::compiler
