// Which types the values of a statement have on PostgreSQL.
//
// The driver sends each value as a text of no type, and the server guesses what it is: whatever stands beside it, else
// a text. So 9 would be more than 10 in "(?) > (?)", and "quantity * ?" would take no 2.5. Here a value means what its
// literal would mean, wherever it stands:
//
//   1. The server tells its guess at each marker, the "?" that stands for a value. Where the literal would come to the
//      same, nothing is to be done; that is so beside a column of the value's kind, and it keeps the use of indexes.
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

struct LiteralType;  // the type that the server gives a literal, such as int4 for 5

// Finds out for one connection which types its statements need, and keeps what the server has said.
class ValueTypes {
 public:
  // What the connection can tell.
  struct Server {
    std::function<std::optional<std::u16string>(std::u16string_view text)> ask;  // the first value that it gives
    std::function<bool()> takes_backslashes;
    // Whether the driver writes the values into this text, in place of its markers. Then the server's guesses are worth
    // nothing: it reads the value in front of a `between` or `in` several times, each time as another type.
    std::function<bool(std::u16string_view text)> inlines;
  };
  explicit ValueTypes(Server server) : server_(std::move(server)) {}

  // The statement with the types that its values need; nothing when it can stay as it is.
  std::optional<std::u16string> write_types(std::u16string_view text, std::span<const Value> values);
  void forget();  // what the server has said: tables may have changed

 private:
  // The types that are written at the markers. Where one is null, the server guesses.
  using Types = std::vector<const LiteralType*>;

  // What the server says about a statement with such types.
  struct Answer {
    enum { taken, refused, none } outcome = none;  // none: it refuses the statement whatever the types
    std::vector<int> guesses;                      // when taken: the type at each marker, in the server's own numbers
    // A marker at which the server can't guess, counted from 1, or 0; and the type to write there if its value has
    // none.
    size_t untold = 0;
    const LiteralType* missing = nullptr;
  };
  struct Statement {
    std::vector<size_t> markers;       // their places in the text
    std::vector<bool> divided;         // by marker: a division calculates with it (divided_markers)
    std::vector<bool> follows;         // by marker: it stands behind another one and a comma, as in a list
    std::u16string question;           // the text with $1 for its first marker; empty when the server can't be asked
    bool is_inlined = false;           // see Server::inlines
    bool depends_on_settings = false;  // what its markers are: a backslash may be an escape
    std::map<Types, Answer> answers;   // by the types that the server was told
  };
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::u16string_view text) const { return std::hash<std::u16string_view>()(text); }
  };

  Statement& find(std::u16string_view text);
  Statement read(std::u16string_view text) const;
  Answer ask(const Statement&, const Types&) const;
  // The types to write at the markers. For that it tries some, and asks the server what it makes of them.
  Types choose(Statement&, std::span<const Value>);
  // Its steps. `own` are the types that literals of the values would have, `guess` is the answer without them.
  const Answer& find_answer(Statement&, Types&, const Types& own);  // known from earlier, or the server is asked
  bool works(Statement&, Types&, const Types& own, const Answer& guess, std::span<const Value>);
  static bool add_types(Types&, const Types& own, const Answer&, size_t begin, size_t end);  // where it guesses wrong

  const Server server_;
  std::unordered_map<std::u16string, Statement, Hash, std::equal_to<>> statements_;
  size_t kept_ = 0;  // characters of their texts
};

}  // namespace kx::db
