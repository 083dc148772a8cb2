// SQLite keeps dates and times as texts, and each program writes them in its own way: 2024-02-29 10:15:00,
// 2024-02-29T10:15, with .250 for a fraction, or at midnight the date alone. A value that is a moment means all of
// them where a statement compares it. What is stored is written as we do it.
#pragma once
#include <deque>

#include "platform/db/driver.h"

namespace kx::db::sqlite {

// A statement with its values, as SQLite gets them, so that its comparisons find moments in any spelling. This is the
// one given if none of the values is a moment that is compared.
class WithMoments {
 public:
  WithMoments(std::u16string_view text, std::span<const Value> values);
  WithMoments(const WithMoments&) = delete;

  std::u16string_view text;
  std::span<const Value> values;

 private:
  std::u16string text_;
  std::vector<Value> values_;
  std::deque<std::u16string> spellings_;  // to which the values refer
};

}  // namespace kx::db::sqlite
