// What the drivers share: they convert values, read SQL texts, and keep prepared statements for another use.
#pragma once
#include <cstring>

#include "platform/db/db.h"

namespace kx::db {

// Which alternative of a `Value` (db.h) holds the values of a type. A moment is a date, a time or both.
enum class Group { text, whole, real, decimal, moment, blob };
constexpr Group group_of(Type type) {
  // clang-format off
  switch (type) {
    case Type::real64: case Type::real32: return Group::real;
    case Type::decimal: case Type::money: return Group::decimal;
    case Type::date: case Type::time: case Type::datetime: return Group::moment;
    case Type::blob: return Group::blob;
    case Type::integer: case Type::int16: case Type::boolean: case Type::uint16: case Type::uint32: case Type::int32:
    case Type::int64: return Group::whole;
    default: return Group::text;
  }
  // clang-format on
}

// ---- value.cpp

// Turns a value into one of the type, as a variable of that type would take it: fractions of whole numbers are cut,
// a missing part of a date and time is filled in. A new text is written to `buffer`. False when it doesn't fit.
bool convert(Value& value, Type type, std::u16string& buffer);
// The same for a value from a column. Two things differ where a whole number is wanted. A fraction in a column of whole
// numbers, which SQLite allows, is rounded, as servers do when they store it, but doesn't fit if it was calculated. And
// 28.999999999999996 becomes 29, since a calculation with floating numbers can be that imprecise.
bool convert(Value& value, const Column& column, Type type, std::u16string& buffer);
std::u16string conversion_message(const Column& column, Type type);
// Why the database can't take the value for this column (Connection::refusal); "" if it can.
std::u16string refusal_for(Connection&, const Value&, std::u16string_view column);

// A text from a database; false when its bytes are no UTF-8.
bool read_utf8(std::string_view bytes, std::u16string& text);

// "2004-03-05 09:05:03.250000", without the parts that the value doesn't have and a fraction of 0; returns the length.
size_t write_datetime(const DateTime& value, char16_t (&text)[32]);

// A moment that is more than what some clocks show travels as a text with its offset from UTC, as SQLite has it:
// 2024-05-01 10:00:00+02:00, or ...Z. This gives it as the clocks of UTC show it; nothing for a text without an offset.
std::optional<DateTime> read_offset(std::u16string_view text);
std::u16string text_of_utc(const DateTime&);  // such a text for a moment that the clocks of UTC show
DateTime add_seconds(const DateTime& moment, int64_t seconds);

// ---- Error codes

// These are our own codes, beside those of the servers.
constexpr int32_t code_not_available = -20001;
constexpr int32_t code_conversion = -20002;
constexpr int32_t code_closed = -20003;
constexpr int32_t code_refused = -20004;
constexpr int32_t code_no_value = 1;  // SELECTBLOB has found no row
constexpr int32_t code_pool_full = 999;
// The code by which callers learn of a server's error: the server's number or, if that means something else here, its
// negative.
constexpr int32_t error_code(int32_t code) {
  if (code == 0) return -1;  // callers take 0 for a success
  const bool is_taken = code == code_no_value || code == code_pool_full || code == Outcome::no_row;
  return is_taken ? -code : code;
}
constexpr const char16_t* lost_message = u"An earlier error ended the transaction: roll back first";
constexpr const char16_t* not_committed_message =
    u"Nothing was committed: an earlier error ended the transaction and undid its work";
// Why a table can't be dropped or emptied (Connection::check_drop, check_emptying).
inline std::u16string referring_message(std::u16string_view other_table) {
  return u"The table's rows must stay: those of \"" + std::u16string(other_table) + u"\" refer to it";
}
const Outcome& closed_outcome();  // in db.cpp; for a statement whose connection is gone

// ---- sql_text.cpp

// A word, name, text, number or sign of an SQL text. Names and texts keep their quotes.
struct Token {
  std::u16string_view text;
  size_t at = 0;                            // where it begins
  int depth = 0;                            // of the parentheses around it
  bool is(std::u16string_view word) const;  // in upper or lower case
};

// Gives the tokens one by one and passes over blanks and comments.
class Tokens {
 public:
  explicit Tokens(std::u16string_view text, Syntax syntax = {.bracketed_names = true}) : text_(text), syntax_(syntax) {}
  bool next(Token& token);  // false, and an empty token, at the end
  // Goes on to the next `word` outside all parentheses.
  bool find(std::u16string_view word, Token& token);

 private:
  char16_t at(size_t place) const { return place < text_.size() ? text_[place] : u'\0'; }
  void skip_past(std::u16string_view end);
  void skip_blanks();
  void skip_quoted(char16_t closing, bool backslashes);
  bool skip_dollar_quoted();
  void skip_token();

  std::u16string_view text_;
  Syntax syntax_;
  size_t at_ = 0;
  int depth_ = 0;
};

// All tokens of a text, for callers that look back and ahead, also beyond the ends of the text.
class TokenList {
 public:
  TokenList(std::u16string_view text, Syntax syntax);
  size_t size() const { return tokens_.size(); }
  const Token& operator[](size_t i) const { return tokens_[i]; }
  // False beyond the ends. In front of the first token `i` wraps around and is too large.
  bool is(size_t i, std::u16string_view word) const { return i < size() && tokens_[i].is(word); }
  bool is_any(size_t i, std::initializer_list<std::u16string_view> words) const;
  bool is_sign(size_t i, std::u16string_view signs) const;  // whether the token is one of these signs

 private:
  std::vector<Token> tokens_;  // the last one is empty and stands for the end of the text
};

// Whether the first word of a statement is one of these.
bool begins_with(std::u16string_view text, std::initializer_list<std::u16string_view> words);
// Whether the whole statement is "commit" or "rollback", unlike "rollback to a".
bool ends_transaction(std::u16string_view text);

// "name", [name] and `name` without what encloses them.
std::u16string_view without_delimiters(std::u16string_view name);

// For each marker, a "?" that stands for a value: whether a division calculates with it. There the decimal 7 must be
// sent as 7.0, or the server would drop the fraction of the quotient. Anywhere else it must be 7, since 7.0 would be
// another text, and some functions only take whole numbers.
std::vector<bool> divided_markers(const TokenList& statement);
std::vector<bool> divided_markers(std::u16string_view text, Syntax syntax = {.bracketed_names = true});

// An UPDATE or DELETE with `condition` in place of "where current of NAME"; empty when it has a condition of its own.
std::u16string positioned_text(std::u16string_view text, std::u16string_view condition, Syntax syntax);
constexpr const char16_t* own_condition_message = u"A statement for the row of a cursor can't have another condition";

// ---- Servers, and statements kept for another use

// A connection to a server that lets a statement wait for ever, or nearly so, for what other connections have locked.
class PatientServer {
 public:
  // While this is on, a statement fails when it has waited for 30 seconds. The end of the transaction can switch it
  // off. Callers need this for statements that may wait for another connection of the same thread: that connection
  // can't go on before the statement has ended, so the thread would wait for ever.
  virtual void limit_waits(bool on) = 0;

 protected:
  ~PatientServer() = default;
};

// A connection to a server that refuses to write over a row that others have changed since the transaction has read it.
class GuardingServer {
 public:
  virtual bool was_overtaken() const = 0;  // the last statement was refused for this reason

 protected:
  ~GuardingServer() = default;
};

// Keeps prepared statements for another use. `Prepared` has the `text` it was made from.
template <class Prepared>
class StatementCache {
 public:
  // A statement with this text, which leaves the cache while it is used; null when there is none.
  std::unique_ptr<Prepared> take(std::u16string_view text) {
    for (size_t i = idle_.size(); i-- > 0;) {  // what was used last is the likeliest to come again
      const std::u16string& known = idle_[i]->text;
      if (known.size() != text.size() || std::memcmp(known.data(), text.data(), text.size() * 2)) continue;
      auto found = std::move(idle_[i]);
      idle_.erase(idle_.begin() + i);
      return found;
    }
    return nullptr;
  }
  void give(std::unique_ptr<Prepared> prepared) {
    constexpr size_t most_idle = 40;
    if (idle_.size() == most_idle) idle_.erase(idle_.begin());
    idle_.push_back(std::move(prepared));
  }
  void clear() { idle_.clear(); }

 private:
  std::vector<std::unique_ptr<Prepared>> idle_;  // the last one was used last
};

}  // namespace kx::db
