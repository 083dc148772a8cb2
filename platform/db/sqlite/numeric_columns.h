// SQLite takes a column for one of numbers when it doesn't know the declared type, such as "phone" or "string". The
// text "01234" would be stored there as 1234, so a statement that writes such a text is refused. So is one that
// writes a number with more digits than SQLite keeps; others may compare it.
#pragma once
#include <map>

#include "platform/db/driver.h"

namespace kx::db::sqlite {

// Whether a column that is taken for one of numbers would change the value, which is a text.
bool may_change(const Value&);
// Whether the statement may put its values into columns, where such a text would have to be refused.
inline bool may_store(std::u16string_view statement) {
  return begins_with(statement, {u"insert", u"update", u"replace", u"with"});
}
// A text that is written into the statement can't be refused any more. A moment, which means more than one text
// (moments.h), is only written into what has no values of its own, such as a view.
inline bool has_literal(const Value& value, std::u16string_view statement) {
  if (std::holds_alternative<DateTime>(value)) return begins_with(statement, {u"create"});
  return !may_change(value) || !may_store(statement);
}

// SQL that compares a column with a text exactly (Connection::text_condition): neither does 7 pass for "007", nor "a"
// for "A" where the column is declared so.
std::u16string text_condition(std::u16string_view name, const Column&);

// Knows such columns for the statements of one connection.
class NumericColumns {
 public:
  // Why the statement can't have this value for a marker; "" when it can. This may run queries.
  std::u16string refusal(Connection&, std::u16string_view statement, size_t marker, const Value&);
  void forget() { known_.clear(); }  // tables may have changed

 private:
  using Names = std::vector<std::u16string>;
  static Names find(Connection&, std::u16string_view statement);
  // By statement: for each marker the column of this kind that gets the value as it is, or "".
  std::map<std::u16string, Names, std::less<>> known_;
};

}  // namespace kx::db::sqlite
