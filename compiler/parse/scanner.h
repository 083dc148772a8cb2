// Words of the script language with their places in the text.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

namespace kx::compiler {

// clang-format off
enum class Tok : uint8_t {
  end,            // of the text
  line_end,
  semicolon,
  name,
  whole, decimal, real, text,
  error,          // what can't be read; `problem` says why
  // Keywords, in the order of the table in scanner.cpp.
  kw_and, kw_catch, kw_constant, kw_continue, kw_create, kw_destroy, kw_else, kw_elseif, kw_end, kw_event, kw_exit,
  kw_false, kw_finally, kw_for, kw_function, kw_halt, kw_if, kw_not, kw_or, kw_parent, kw_return, kw_select,
  kw_subroutine, kw_super, kw_then, kw_this, kw_throw, kw_true, kw_try, kw_while,
  // Signs.
  plus, minus, times, divide, power, equal, not_equal, less, less_equal, greater, greater_equal,
  add_assign, subtract_assign, multiply_assign, divide_assign, increment, decrement,
  open_round, close_round, open_square, close_square, open_curly, close_curly, comma, dot, colon, ellipsis
};
// clang-format on
constexpr bool is_keyword(Tok t) { return t >= Tok::kw_and && t <= Tok::kw_while; }

// A name in lower case. Each text exists once in its table, so names are compared by address.
struct NameText {
  std::u16string text;
  Tok kind = Tok::name;  // or the keyword that it is
  bool sql = false;      // an embedded SQL statement may begin with it
};
using Name = const NameText*;

class NameTable {
 public:
  NameTable();
  // In any letter case. A new name is added to the table.
  Name name_of(std::u16string_view text);
  Name name_of(const char* ascii);

 private:
  void grow();
  std::vector<std::unique_ptr<NameText>> all_;
  std::vector<std::pair<uint32_t, Name>> slots_;  // names with their hashes; the number of slots is a power of two
};

struct Token {
  Tok kind = Tok::end;
  bool after_blank = false;
  uint32_t line = 1;
  uint32_t at = 0, length = 0;                   // characters from the start of the text
  Name name = nullptr;                           // of names and keywords
  const char16_t* problem = nullptr;             // of errors
  uint32_t stop() const { return at + length; }  // after its last character
};

bool is_line_blank(char16_t c);  // a blank within a line
bool starts_name(char16_t c);
bool continues_name(char16_t c);

class Scanner {
 public:
  // Line ends inside brackets count like any other: only `&` carries a statement on.
  Scanner(NameTable& names, std::u16string_view text, uint32_t first_line = 1)
      : names_(names), text_(text), line_(first_line) {}

  Token next();
  // Goes on from another place, whose line is given.
  void move_to(uint32_t at, uint32_t line) {
    at_ = at;
    line_ = line;
  }
  std::u16string_view text() const { return text_; }
  // Inside an SQL statement line ends are blanks, and `--` begins a comment.
  void set_sql(bool sql) { sql_ = sql; }

 private:
  char16_t look(size_t ahead = 0) const { return at_ + ahead < text_.size() ? text_[at_ + ahead] : u'\0'; }
  bool skip_blanks(Token& t);
  void scan_name(Token& t);
  void scan_number(Token& t);
  void scan_text(Token& t);
  void scan_sign(Token& t);
  bool line_continues() const;

  NameTable& names_;
  std::u16string_view text_;
  uint32_t at_ = 0;
  uint32_t line_;
  bool sql_ = false;
};

// What a text literal stands for, its quotes and ~ signs resolved. `bad` gets the character after a wrong ~.
std::u16string text_value(std::u16string_view literal, char16_t& bad);

}  // namespace kx::compiler
