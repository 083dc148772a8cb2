// Which types the values of a statement have on PostgreSQL.
//
// The driver sends each value as a text of no type, and the server guesses what it is: whatever stands beside it, else
// a text. So 9 would be more than 10 in "(?) > (?)", and "quantity * ?" would take no 2.5. Here a value means what its
// literal would mean, wherever it stands:
//
//   1. The server tells its guess at each marker. Where the literal would come to the same, nothing is to be done; that
//      is so beside a column of the value's kind, and it keeps the use of indexes.
//   2. Any other value gets the type of its literal, as in "quantity * cast(? as numeric)".
//   3. Where the server has no such operation for a number or a moment, as beside a column of texts, it remains a text.
#pragma once
#include <functional>
#include <map>
#include <unordered_map>

#include "platform/db/driver.h"

namespace kx::db {

// A text as it stands in SQL, whatever the server's settings say about backslashes.
std::u16string postgres_literal(std::u16string_view text);

struct LiteralType;

class ValueTypes {
 public:
  struct Server {
    std::function<std::optional<std::u16string>(std::u16string_view text)> ask;  // the first value that it gives
    std::function<bool()> takes_backslashes;
    // Whether the driver writes the values into this text. What stands first in a `between` or `in` the server then
    // reads several times, each time as another type, so its guess is worth nothing.
    std::function<bool(std::u16string_view text)> inlines;
  };
  explicit ValueTypes(Server server) : server_(std::move(server)) {}

  // The statement with the types that its values need; nothing when it can stay as it is.
  std::optional<std::u16string> write_types(std::u16string_view text, std::span<const Value> values);
  void forget();  // what the server has said: tables may have changed

 private:
  using Types = std::vector<const LiteralType*>;  // by marker; null: the server guesses

  struct Answer {
    enum { taken, refused, none } outcome = none;  // none: it refuses the statement whatever the types
    std::vector<int> guesses;                      // by marker, in the server's own numbers
    // A marker that must be told its type, counted from 1, and the one for a value that has none.
    size_t untold = 0;
    const LiteralType* missing = nullptr;
  };
  struct Statement {
    std::vector<size_t> markers;  // their places in the text
    std::vector<bool> divided;    // by marker
    std::vector<bool> follows;    // the marker before, with only a comma between them
    std::u16string question;      // the text with $1 for its first marker; empty when the server can't be asked
    bool is_inlined = false;
    bool depends_on_settings = false;
    std::map<Types, Answer> answers;  // by the types that it was told
  };
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::u16string_view text) const { return std::hash<std::u16string_view>()(text); }
  };

  Statement& find(std::u16string_view text);
  Statement read(std::u16string_view text) const;
  Answer ask(const Statement&, const Types&) const;
  const Answer& answer(Statement&, Types&, const Types& own);
  bool works(Statement&, Types&, const Types& own, const Answer& guess, std::span<const Value>);
  static bool add_types(Types&, const Types& own, const Answer&, size_t begin, size_t end);
  Types choose(Statement&, std::span<const Value>);

  const Server server_;
  std::unordered_map<std::u16string, Statement, Hash, std::equal_to<>> statements_;
  size_t kept_ = 0;  // characters of their texts
};

}  // namespace kx::db
