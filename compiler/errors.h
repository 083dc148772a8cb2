// Errors of one source file. A message says what is wrong and what was expected; the code that reports an error goes on
// in such a way that no errors are reported that only follow from the first one.
#pragma once
#include <string>
#include <vector>

#include "platform/text/text.h"

namespace kx::compiler {

// Stands for all fields of the type, in place of a name for `lose` and `about` below. If a field was lost, an error
// about the number of fields only follows from this.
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
  // Notes that the last message is about a name that wasn't found. If some file has lost the name, the message only
  // follows from another error.
  void about(std::u16string_view name) { items.back().about = name; }
  // Notes that an error has kept a name from being declared.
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
