// MariaDB compares its columns of 32-bit floating numbers (`float`) as doubles. The 9.8 in such a column is
// 9.800000190734863 then, and `price = ?` with 9.8 finds nothing, although 9.8 is what was read there. So a value that
// is compared with such a column is sent as the number that the column makes of it.
#pragma once
#include <functional>
#include <map>
#include <optional>

#include "platform/db/driver.h"

namespace kx::db {

// The number that a column of 32 bits makes of the value; nothing if it is no number, or the same there.
std::optional<double> as_single(const Value& value);

// Knows, for the statements of one connection, which markers are compared with such columns.
class ComparedFloats {
 public:
  // Answers whether the one column that a query gives is a `float`.
  using Ask = std::function<bool(std::u16string_view query)>;
  explicit ComparedFloats(Ask ask) : ask_(std::move(ask)) {}

  const std::vector<bool>& find(std::u16string_view statement, Syntax syntax);  // by marker
  void forget() { known_.clear(); }                                             // tables may have changed

 private:
  const Ask ask_;
  std::map<std::u16string, std::vector<bool>, std::less<>> known_;
};

}  // namespace kx::db
