// Which types the values of a statement have on PostgreSQL.
//
// The driver sends each value as a text without a type, and the server guesses the type: that of whatever stands beside
// the value, or else text. By such guesses 9 would be more than 10 in "(?) > (?)", and "quantity * ?" would refuse 2.5
// for a column of whole numbers. ValueTypes makes each value mean what it would mean if it stood in the statement
// itself, as a literal:
//
//   1. The server is asked for its guess at each marker, the "?" that stands for a value. A guess with which the value
//      means the same as its literal is left alone. It usually is one beside a column of the value's kind, whose index
//      then stays of use.
//   2. Any other value gets the type of its literal, as in "quantity * cast(? as numeric)".
//   3. A number, date or time remains a text where the server has no operation for its type, as beside a column of
//      texts.
#pragma once
#include <functional>
#include <map>
#include <unordered_map>

#include "platform/db/driver.h"

namespace kx::db {

// The text as a literal in quotes, which the server reads rightly whatever its settings say about backslashes.
std::u16string postgres_literal(std::u16string_view text);

struct LiteralType;  // the type that the server gives a literal, such as int4 for 5

// Finds out for one connection which types its statements need, and keeps what the server has said.
class ValueTypes {
 public:
  // What ValueTypes asks the connection.
  struct Server {
    // Runs a query, and answers the first value of the result.
    std::function<std::optional<std::u16string>(std::u16string_view text)> ask;
    std::function<bool()> takes_backslashes;
  };
  explicit ValueTypes(Server server) : server_(std::move(server)) {}

  // The statement with the types that its values need; nothing when it can stay as it is. `is_inlined`: the driver
  // writes the values into the text, in place of its markers. Then the server's guesses are worth nothing: the server
  // reads a value in front of `between` or `in` several times, each time as another type.
  std::optional<std::u16string> write_types(std::u16string_view text, std::span<const Value> values, bool is_inlined);
  // Whether the server takes one of the values for a `real`, which a number in the text itself would never equal.
  bool has_single(std::u16string_view text);
  void forget();  // forgets what the server has said, since tables may have changed

 private:
  // The type to write at each marker. At a marker with null none is written, and the server guesses.
  using Types = std::vector<const LiteralType*>;

  // What the server says about a statement with such types.
  struct Answer {
    // `none`: there is no answer, or the server refuses the statement whatever the types.
    enum { taken, refused, none } outcome = none;
    std::vector<int> guesses;  // when taken: the type at each marker, in the server's own numbers
    // The marker at which the server can't guess a type, counted from 1; 0 when there is none. `missing` is the type to
    // write at that marker if its value has no type of its own.
    size_t untold = 0;
    const LiteralType* missing = nullptr;
  };
  struct Statement {
    std::vector<size_t> markers;       // their places in the text
    std::vector<bool> divided;         // by marker: a division calculates with it (divided_markers)
    std::vector<bool> follows;         // by marker: another marker and a comma stand before it, as in a list
    std::u16string question;           // the text with $1 for its first marker; empty when the server can't be asked
    bool depends_on_settings = false;  // which "?" are markers depends on the server's settings
    std::map<Types, Answer> answers;   // by the types that the server was told
  };
  struct Hash {
    using is_transparent = void;
    size_t operator()(std::u16string_view text) const { return std::hash<std::u16string_view>()(text); }
  };

  Statement& find(std::u16string_view text);
  Statement read(std::u16string_view text) const;
  Answer ask(const Statement&, const Types&) const;
  // Chooses the types to write at the markers. It tries some types, and asks the server whether it accepts them.
  Types choose(Statement&, std::span<const Value>, bool is_inlined);
  // The steps of `choose`. `own` are the types that the literals of the values would have, and `untyped` is the
  // server's answer without these types.
  const Answer& find_answer(Statement&, Types&, const Types& own);  // known from earlier, or the server is asked
  bool works(Statement&, Types&, const Types& own, const Answer& untyped, std::span<const Value>);
  static bool add_types(Types&, const Types& own, const Answer&, size_t begin, size_t end);
  // `least` are the types that must be written, `all` those that could be.
  Types choose_by_markers(Statement&, const Types& own, Types& least, const Types& all, const Answer& untyped,
                          std::span<const Value>, bool is_inlined);

  const Server server_;
  std::unordered_map<std::u16string, Statement, Hash, std::equal_to<>> statements_;
  size_t kept_ = 0;  // how many characters the texts of `statements_` have
};

}  // namespace kx::db
