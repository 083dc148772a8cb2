// Text: UTF-16 inside, UTF-8 and code pages at the edges; names, case, dictionary order, plain numbers, messages.
#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

namespace kx {

// ---- Encodings (encoding.cpp)

// Bytes that are no UTF-8, and halves of surrogate pairs, become U+FFFD.
std::u16string to_utf16(std::string_view utf8);
// These two write into the caller's text, and use its memory again.
void to_utf16(std::string_view utf8, std::u16string& text);
void to_utf8(std::u16string_view text, std::string& bytes);
std::string to_utf8(std::u16string_view text);
bool is_utf8(std::string_view bytes);

// The one-byte or multibyte code page that scripts call ANSI. At the start it is the locale's, or UTF-8 if the locale
// names none. False for an unknown name or number (such as "1252"): then the code page doesn't change.
bool set_ansi_code_page(std::string_view name);
std::string ansi_code_page();

// Nothing when a character has no form in the code page.
std::optional<std::string> to_ansi(std::u16string_view text);
// Stops at the first byte that has no character; `used` gets the number of bytes converted.
std::u16string from_ansi(std::string_view bytes, size_t* used = nullptr);
// Text that a foreign function left behind: bytes without a character end it, or become "?" when the environment
// variable KX_REPLACE_ERRCHAR begins with "t" or "T".
std::u16string from_foreign_ansi(std::string_view bytes);

// The script language's encodings, by value.
enum class Encoding { ansi = 0, utf16le = 1, utf8 = 2, utf16be = 3 };
// No byte order mark is written. Nothing when the text has no form in the encoding or the encoding is unknown.
std::optional<std::string> encode(std::u16string_view text, Encoding encoding);
// A leading byte order mark is dropped and the text ends at the first character 0.
std::u16string decode(std::string_view bytes, Encoding encoding);

// ---- Case (case.cpp). The length of a text never changes, and no letter outside ASCII becomes an ASCII letter, or the
// other way round.

namespace detail {
char16_t to_lower_wide(char16_t c);
char16_t to_upper_wide(char16_t c);
}  // namespace detail

inline char16_t to_lower(char16_t c) {
  if (c >= 0x80) return detail::to_lower_wide(c);
  const bool is_capital = c >= u'A' && c <= u'Z';
  return is_capital ? char16_t(c - u'A' + u'a') : c;
}
inline char16_t to_upper(char16_t c) {
  if (c >= 0x80) return detail::to_upper_wide(c);
  const bool is_small = c >= u'a' && c <= u'z';
  return is_small ? char16_t(c - u'a' + u'A') : c;
}
void lower_in_place(std::span<char16_t> text);
void upper_in_place(std::span<char16_t> text);
std::u16string to_lower(std::u16string_view text);
std::u16string to_upper(std::u16string_view text);
// The Greek capital Σ has two small forms, and ends a word as ς. This gives it that form where it stands, so the rest
// can be made small letter by letter. What is only compared needs no such step.
void end_greek_words(std::span<char16_t> text);
void small_text_in_place(std::span<char16_t> text);  // this, and then lower_in_place

bool is_right_to_left(char16_t c);
// Whether a text that has nothing else to tell its direction runs from right to left, as its first letter does.
bool runs_from_right(std::u16string_view text);

// ---- Names of identifiers, keywords, settings and files (case.cpp). They are compared by code unit without regard to
// case.

bool same_name(std::u16string_view a, std::u16string_view b);
int compare_names(std::u16string_view a, std::u16string_view b);  // negative, 0, positive
size_t hash_name(std::u16string_view name);

// For std::unordered_map<std::u16string, T, NameHash, NameEqual>, which then also finds string views.
struct NameHash {
  using is_transparent = void;
  size_t operator()(std::u16string_view name) const { return hash_name(name); }
};
struct NameEqual {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const { return same_name(a, b); }
};
struct NameLess {
  using is_transparent = void;
  bool operator()(std::u16string_view a, std::u16string_view b) const { return compare_names(a, b) < 0; }
};

// ---- Text as scripts compare it (compare.cpp): dictionary order of the user's language; "a" < "A" < "b", trailing
// blanks count.

int compare_text(std::u16string_view a, std::u16string_view b);         // -1, 0, 1
bool equal_text(std::u16string_view a, std::u16string_view b);          // compare_text gives 0
int compare_text_nocase(std::u16string_view a, std::u16string_view b);  // for sorted lists: "a" equals "A"
int compare_char(char16_t a, char16_t b);
// A language such as "de_DE"; "" returns to the user's own.
void set_text_language(std::string_view language);

// ---- Patterns, as the script function Match takes them (pattern.cpp). A pattern can match anywhere in the text, and
// letter case counts.
//   ^ $   in front or at the end of the pattern: only where the text begins or ends
//   .     any character         \c  the character c itself
//   [abc] [a-z0-9] [^ab]  one of these characters, or none of them
//   * + ?  after a character or set: any number of times, at least once, at most once

class TextPattern {
 public:
  // Nothing for a wrong pattern: an open bracket, nothing to repeat, a single "\" at the end.
  static std::optional<TextPattern> compile(std::u16string_view pattern);
  bool found_in(std::u16string_view text) const;

 private:
  struct Item {
    std::u16string ranges;  // the first and the last character of each range
    bool exclude = false;   // the item takes all characters that are not in `ranges`
    bool repeat = false;
    bool optional = false;
    bool takes(char16_t c) const;
  };

  std::vector<Item> items_;
  bool at_begin_ = false;  // the pattern has a ^
  bool at_end_ = false;    // the pattern has a $
};

// ---- Reading settings such as: Log='/tmp/my trace', Level=1 (scanner.cpp)

struct TextToken {
  enum Kind { end, word, number, quoted, symbol } kind = end;
  std::u16string_view text;  // a part of the text that is read; for `quoted`, without the quotes
};

// Words are made of letters, digits and _ . : / \ -, numbers of digits with or without a sign. Any other character,
// like a quote that is not closed, is a symbol. Blanks only separate tokens.
class TextScanner {
 public:
  explicit TextScanner(std::u16string_view text) : rest_(text) {}
  TextToken next();

 private:
  std::u16string_view rest_;
};

// ---- Numbers, always with a point and without grouping (numbers.cpp)

// Whether the text is a number. It may have blanks around it, a sign, a point and an exponent.
bool is_number(std::u16string_view text);
// The number at the beginning of the text, after any blanks; 0 when there is none. `used` gets the number of characters
// read. A whole number beyond the limits becomes the limit.
double parse_double(std::u16string_view text, size_t* used = nullptr);
int64_t parse_longlong(std::u16string_view text, size_t* used = nullptr);
// The shortest text that reads back as the same number, or the given number of significant digits.
std::u16string double_text(double value);
std::u16string double_text(double value, int digits);
std::u16string longlong_text(int64_t value);

// ---- Messages (format.cpp, messages.cpp)

// Texts need to live for the call only.
class FormatValue {
 public:
  enum class Kind { whole, character, real, text, utf8 };

  template <class T>
    requires(std::is_integral_v<T> || std::is_enum_v<T>)
  FormatValue(T value) : kind(Kind::whole), whole(int64_t(value)), size(sizeof(T)) {}
  FormatValue(char16_t value) : kind(Kind::character), whole(value), size(sizeof value) {}
  FormatValue(double value) : kind(Kind::real), real(value) {}
  FormatValue(std::u16string_view value) : kind(Kind::text), text(value.data()), size(value.size()) {}
  FormatValue(const std::u16string& value) : FormatValue(std::u16string_view(value)) {}
  FormatValue(const char16_t* value) : FormatValue(value ? std::u16string_view(value) : std::u16string_view()) {}
  FormatValue(std::string_view value) : kind(Kind::utf8), utf8(value.data()), size(value.size()) {}
  FormatValue(const std::string& value) : FormatValue(std::string_view(value)) {}
  FormatValue(const char* value) : FormatValue(value ? std::string_view(value) : std::string_view()) {}

  Kind kind;
  union {
    int64_t whole;
    double real;
    const char16_t* text;
    const char* utf8;
  };
  size_t size = 0;  // bytes of a whole number, units of a text, which are bytes in UTF-8
};

// Fills in a format with the conversions %d %i %u %x %X %o %c %s %g %f %e %%, flags, width and precision. %d and %ld
// are 32 bits, %hd 16, %lld, %Ld and %I64d 64; %s takes any text. A missing value gives no text. A value of another
// kind than its conversion is written in its own usual form. So a wrong format is never dangerous.
std::u16string format_values(std::u16string_view format, std::span<const FormatValue> values);

template <class... Values>
std::u16string format_text(std::u16string_view format, const Values&... values) {
  if constexpr (sizeof...(values) == 0) {
    return format_values(format, {});
  } else {
    const FormatValue list[] = {FormatValue(values)...};
    return format_values(format, list);
  }
}

// The text with this number in messages.def or errors.def, or "" if there is none. The text lives as long as the
// program.
std::u16string_view message_text(int number);

template <class... Values>
std::u16string format_message(int number, const Values&... values) {
  return format_text(message_text(number), values...);
}

}  // namespace kx
