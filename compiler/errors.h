// Errors of one source file. A message says what is wrong and what was expected; whoever reports one goes on in such
// a way that nothing else is reported that only follows from it.
#pragma once
#include <string>
#include <vector>

#include "platform/text/text.h"

namespace kx::compiler {

// For `lose` and `about` below, in place of a name: all fields of the type. If one was lost, an error about their
// number follows from that.
inline std::u16string fields_of(std::u16string_view type) { return u"{" + std::u16string(type) + u"}"; }

class Errors {
 public:
  struct Item {
    uint32_t line;
    bool warning;
    std::u16string text;
    std::u16string about = {};  // the name that wasn't found
  };

  template <class... Values>
  void add(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({.line = line, .warning = false, .text = format_text(format, values...)});
  }
  template <class... Values>
  void warn(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({.line = line, .warning = true, .text = format_text(format, values...)});
  }
  // The last message is about a name that wasn't found. It follows from another error if some file has lost the name.
  void about(std::u16string_view name) { items.back().about = name; }
  // An error has kept a name from being declared.
  void lose(std::u16string_view name) { lost.emplace_back(name); }
  size_t count() const {  // without warnings
    size_t errors = 0;
    for (const Item& item : items)
      if (!item.warning) ++errors;
    return errors;
  }

  std::vector<Item> items;
  std::vector<std::u16string> lost;  // names that an error has kept from being declared
};

}  // namespace kx::compiler
