// Errors of one source file. A message says what is wrong and what was expected.
//
// Users see no errors that only follow from another one. When an error keeps a name from being declared, the name is
// lost: whoever reports the error calls `lose`. Whoever reports an unknown name calls `about`. In the end, messages
// about lost names are left out (last_compile_errors in compile.cpp).
#pragma once
#include <string>
#include <vector>

#include "platform/text/text.h"

namespace kx::compiler {

// Stands for all fields of the type, where `lose` and `about` want a name. If any field is lost, a message about the
// number of fields only follows from that.
inline std::u16string fields_of(std::u16string_view type) { return u"{" + std::u16string(type) + u"}"; }

// For `event long told`, with the result and the event's name.
inline constexpr std::u16string_view result_without_type =
    u"the result of an event comes after 'type': event type %s %s";

class Errors {
 public:
  struct Item {
    uint32_t line;
    bool warning;
    std::u16string text;
    std::u16string about = {};               // the name that `about` was called with
    std::vector<std::u16string> loses = {};  // names that can't be declared because of it
  };

  template <class... Values>
  void add(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({.line = line, .warning = false, .text = format_text(format, values...)});
  }
  template <class... Values>
  void warn(uint32_t line, std::u16string_view format, const Values&... values) {
    items.push_back({.line = line, .warning = true, .text = format_text(format, values...)});
  }
  // Notes which name the last message is about. The name may have been lost in any file.
  void about(std::u16string_view name) { items.back().about = name; }
  void lose(std::u16string_view name) {
    if (!items.empty()) items.back().loses.emplace_back(name);
  }
  size_t count() const {  // without warnings
    size_t errors = 0;
    for (const Item& item : items)
      if (!item.warning) ++errors;
    return errors;
  }

  std::vector<Item> items;
};

}  // namespace kx::compiler
