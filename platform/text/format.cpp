// Fills in message formats such as u"%s has %d rows" from values that know their type.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx {
namespace {

// What stands after a "%": "-8.2f" and the like.
struct Conversion {
  bool left = false;    // -
  bool plus = false;    // +
  bool blank = false;   // a blank in place of the plus
  bool zero = false;    // 0
  bool prefix = false;  // #
  size_t width = 0;
  int precision = -1;  // -1 when there is none
  int bits = 32;       // how many bits of a whole number count
  char16_t type = 0;   // 0 when the format ends too early
};

constexpr int most_characters = 4096;  // padding and digits beyond this are a broken format

class Reader {
 public:
  explicit Reader(std::u16string_view format) : rest_(format) {}

  // The text up to the next conversion.
  std::u16string_view plain() {
    std::u16string_view text = rest_.substr(0, rest_.find(u'%'));
    rest_.remove_prefix(text.size());
    return text;
  }

  bool at_end() const { return rest_.empty(); }

  // The conversion that begins here with its "%".
  Conversion conversion() {
    rest_.remove_prefix(1);
    const std::u16string_view flags = rest_.substr(0, rest_.find_first_not_of(u"-+ 0#"));
    rest_.remove_prefix(flags.size());
    const auto has = [flags](char16_t flag) { return flags.find(flag) != flags.npos; };
    Conversion c{.left = has(u'-'), .plus = has(u'+'), .blank = has(u' '), .zero = has(u'0'), .prefix = has(u'#')};
    c.width = number();
    if (take(u".")) c.precision = number();
    c.bits = bits();
    if (!rest_.empty()) {
      c.type = rest_[0];
      rest_.remove_prefix(1);
    }
    return c;
  }

 private:
  bool take(std::u16string_view word) {
    if (!rest_.starts_with(word)) return false;
    rest_.remove_prefix(word.size());
    return true;
  }
  int number() {
    int value = 0;
    while (!rest_.empty() && is_digit(rest_[0])) {
      value = std::min(value * 10 + rest_[0] - u'0', most_characters);
      rest_.remove_prefix(1);
    }
    return value;
  }

  // Takes the word for the value's size, if there is one. With "l" only 32 bits count. "I64" must be tried before "I",
  // and "ll" before "l".
  int bits() {
    static constexpr struct {
      std::u16string_view word;
      int bits;
    } sizes[] = {{u"I64", 64}, {u"I32", 32}, {u"I", 64}, {u"ll", 64}, {u"L", 64},
                 {u"l", 32},   {u"hh", 8},   {u"h", 16}, {u"w", 32}};
    for (const auto& size : sizes) {
      if (take(size.word)) return size.bits;
    }
    return 32;
  }

  std::u16string_view rest_;
};

// ---- One value

// Appends a value with blanks on one side or, if `zeros` says so, zeros between the sign and the digits.
void put_padded(std::u16string& out, const Conversion& c, std::u16string_view sign, std::u16string_view body,
                bool zeros) {
  const size_t size = sign.size() + body.size();
  const size_t padding = c.width > size ? c.width - size : 0;
  if (!c.left && !zeros) out.append(padding, u' ');
  out += sign;
  if (!c.left && zeros) out.append(padding, u'0');
  out += body;
  if (c.left) out.append(padding, u' ');
}

std::u16string_view sign_of(bool negative, const Conversion& c) {
  if (negative) return u"-";
  if (c.plus) return u"+";
  if (c.blank) return u" ";
  return u"";
}

void put_whole(std::u16string& out, const Conversion& c, int64_t value) {
  const int unused = 64 - c.bits;  // shifted to the left by so many, a value loses the bits that don't count
  const bool is_signed = c.type == u'd' || c.type == u'i';
  const bool negative = is_signed && int64_t(uint64_t(value) << unused) < 0;
  const uint64_t without_sign = negative ? 0 - uint64_t(value) : uint64_t(value);
  const uint64_t number = without_sign << unused >> unused;
  int base = 10;
  std::u16string_view prefix;
  switch (c.type) {
    case u'x':
      base = 16;
      prefix = u"0x";
      break;
    case u'X':
      base = 16;
      prefix = u"0X";
      break;
    case u'o':
      base = 8;
      prefix = u"0";
      break;
    default: break;
  }

  char digits[24];  // a number of 64 bits has up to 22 octal digits
  size_t count = std::to_chars(digits, std::end(digits), number, base).ptr - digits;
  std::u16string body(c.precision > int(count) ? c.precision - count : 0, u'0');
  body.append(digits, digits + count);
  if (c.type == u'X') upper_in_place(body);
  std::u16string_view sign;
  if (is_signed) sign = sign_of(negative, c);
  if (c.prefix && number != 0 && !prefix.empty()) sign = prefix;  // only numbers without a sign have a prefix
  const bool zeros = c.zero && c.precision < 0;                   // a precision already says how many zeros there are
  put_padded(out, c, sign, body, zeros);
}

void put_real(std::u16string& out, const Conversion& c, double value) {
  char16_t type = to_lower(c.type);
  auto style = std::chars_format::general;
  if (type == u'f') style = std::chars_format::fixed;
  if (type == u'e') style = std::chars_format::scientific;
  char digits[512];  // the largest double has 309 digits before the point, and up to 100 follow
  const int precision = c.precision < 0 ? 6 : std::min(c.precision, 100);
  char* const end = std::to_chars(digits, std::end(digits), value, style, precision).ptr;
  const bool negative = digits[0] == '-';
  std::u16string body(negative ? digits + 1 : digits, end);
  if (type != c.type) upper_in_place(body);
  const bool zeros = c.zero && std::isfinite(value);  // "00inf" would be odd
  put_padded(out, c, sign_of(negative, c), body, zeros);
}

// The natural form of a value, whatever the conversion.
std::u16string text_of(const FormatValue& value) {
  switch (value.kind) {
    case FormatValue::Kind::whole: return longlong_text(value.whole);
    case FormatValue::Kind::character: return std::u16string(1, char16_t(value.whole));
    case FormatValue::Kind::real: return double_text(value.real);
    case FormatValue::Kind::text: return std::u16string(value.text, value.size);
    case FormatValue::Kind::utf8: return to_utf16({value.utf8, value.size});
  }
  return {};
}

void put_value(std::u16string& out, const Conversion& c, const FormatValue& value) {
  const bool is_whole = value.kind == FormatValue::Kind::whole || value.kind == FormatValue::Kind::character;
  const bool is_real = value.kind == FormatValue::Kind::real;
  const auto wants = [&c](std::u16string_view types) { return types.find(c.type) != types.npos; };
  if (is_whole && wants(u"diuxXo")) return put_whole(out, c, value.whole);
  if (is_whole && wants(u"fFeEgG")) return put_real(out, c, double(value.whole));
  if (is_real && wants(u"fFeEgG")) return put_real(out, c, value.real);

  std::u16string text = text_of(value);
  if (is_whole && wants(u"cC")) text.assign(1, char16_t(value.whole));
  if (c.precision >= 0 && wants(u"sS")) text.resize(std::min(text.size(), size_t(c.precision)));
  put_padded(out, c, /*sign=*/u"", text, /*zeros=*/false);
}

}  // namespace

std::u16string format_values(std::u16string_view format, std::span<const FormatValue> values) {
  std::u16string out;
  Reader reader(format);
  size_t next = 0;
  while (true) {
    out += reader.plain();
    if (reader.at_end()) return out;
    const Conversion c = reader.conversion();
    if (c.type == u'%') {
      out += u'%';
    } else if (c.type && next < values.size()) {
      put_value(out, c, values[next]);
      ++next;
    }
  }
}

}  // namespace kx
