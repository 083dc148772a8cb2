// Values of items: keeping, converting, comparing and writing them.
#include "features/ravelin/rows/item.h"

#include <algorithm>
#include <cfloat>
#include <charconv>
#include <cmath>
#include <cstring>

#include "platform/date/infinity.h"
#include "platform/db/driver.h"
#include "platform/number/floating.h"
#include "platform/text/characters.h"
#include "runtime/sql/host.h"
#include "runtime/values/values.h"

namespace kx::ravelin {

using std::get;
using std::get_if;

Kept::Kept(const Value& value) : value_(value) {
  if (const auto* text = get_if<Text>(&value)) storage_ = *text;
  if (const auto* bytes = get_if<db::Bytes>(&value); bytes && !bytes->empty()) {
    storage_.resize((bytes->size() + 1) / 2);  // two bytes to a character
    std::memcpy(storage_.data(), bytes->data(), bytes->size());
  }
}

Kept::operator Value() const {
  if (std::holds_alternative<Text>(value_)) return Text(storage_);
  if (const auto* bytes = get_if<db::Bytes>(&value_))
    return db::Bytes(reinterpret_cast<const uint8_t*>(storage_.data()), bytes->size());
  return value_;
}

double to_double(const Value& number) {
  if (const auto* whole = get_if<int64_t>(&number)) return double(*whole);
  if (const auto* decimal = get_if<Decimal>(&number)) return dec_to_double(*decimal);
  return is_null(number) ? 0 : get<double>(number);
}

// ---- Dates and times

// Infinity is compared like any other moment, but has more microseconds than there are.
constexpr int64_t infinite_fraction = 1'000'001;

// From the highest bits to the lowest: year, month (4 bits), day (5), hour (5), minute (6), second (6), microseconds.
int64_t pack(const DateTime& moment) {
  int64_t day = 0;
  int64_t second = 0;
  int64_t fraction = 0;
  // In an empty DateTime, which stands for 1900-01-01, `day` is 0.
  if (moment.has_date()) day = ((moment.year + 1900) * 16 + moment.month) * 32 + std::max<int>(moment.day, 1);
  if (moment.has_time()) {
    second = (moment.hour * 64 + moment.minute) * 64 + moment.second;
    fraction = moment.microseconds;
  }
  if (is_infinite(moment)) fraction = infinite_fraction;
  constexpr int second_bits = 5 + 6 + 6;
  return (day << second_bits | second) << fraction_bits | fraction;
}

DateTime unpack(int64_t packed, uint16_t type) {
  const auto take = [&](int bits) {
    const int64_t lowest = packed & ((1 << bits) - 1);
    packed >>= bits;
    return lowest;
  };
  DateTime moment;
  moment.microseconds = uint32_t(take(fraction_bits));
  if (moment.microseconds == infinite_fraction) {
    moment.reserved = infinity_mark;
    moment.microseconds = 0;
  }
  moment.second = uint8_t(take(6));
  moment.minute = uint8_t(take(6));
  moment.hour = uint8_t(take(5));
  moment.day = uint8_t(take(5));
  moment.month = uint8_t(take(4));
  moment.year = type == type_time ? DateTime::no_date : int16_t(packed - 1900);
  if (type == type_date) moment.hour = DateTime::no_time;
  return moment;
}

// ---- Converting

// Whether the value is of the type already, as most are. Only the most frequent types are looked at; false means that
// the value has to be converted, which may leave it as it is.
static bool fits(const Value& value, uint16_t type) {
  const auto* const whole = get_if<int64_t>(&value);
  switch (type) {
    case type_long: return whole && *whole == int32_t(*whole);
    case type_double: return std::holds_alternative<double>(value);
    case type_string: return std::holds_alternative<Text>(value);
    default: return false;
  }
}

bool fit(Value& value, const ItemType& to, std::u16string& buffer) {
  if (is_null(value) || fits(value, to.type)) return true;
  auto* const moment = get_if<DateTime>(&value);
  // A date without a time gets 00:00:00, a time without a date 1900-01-01.
  if (moment && is_moment(to.type)) *moment = datetime_normal(*moment);
  if (!db::convert(value, database_type(to.type), buffer)) return false;
  if (to.type == type_real) {
    if (std::fabs(get<double>(value)) > FLT_MAX) return false;
    value = widened(float(get<double>(value)));  // with no more digits than the column keeps
  }
  if (to.type != type_decimal || to.places < 0) return true;
  return dec_round(get<Decimal>(value), get<Decimal>(value), to.places);
}

namespace {

// Reads a number of a few digits, as most whole numbers are.
bool parse_digits(Text text, int64_t& number) {
  const bool negative = text.starts_with(u'-');
  if (negative) text.remove_prefix(1);
  constexpr size_t most_digits = 18;  // that always fit into 64 bits
  if (text.empty() || text.size() > most_digits) return false;
  number = 0;
  for (const char16_t c : text) {
    if (!is_digit(c)) return false;
    number = number * 10 + (c - u'0');
  }
  if (negative) number = -number;
  return true;
}

// Any way of writing a whole number is fine, also "1.0" and "1e3".
bool parse_whole(Text text, Value& value) {
  if (int64_t number; parse_digits(text, number)) {
    value = number;
    return true;
  }
  Decimal number;
  Decimal whole;
  if (!dec_from_string(number, text) || !dec_truncate(whole, number, 0)) return false;
  if (dec_compare(whole, number) != 0) return false;  // it has a fraction
  value = whole;
  return true;
}

// The length of a text as ItemType::size counts it, and as database servers do: a pair of surrogates is one character.
size_t characters(Text text) { return text.size() - size_t(std::ranges::count_if(text, ends_pair)); }

}  // namespace

bool parse(Text text, const ItemType& to, Value& value) {
  value = text;
  const size_t size = size_t(to.size);
  if (to.type == type_string) return !size || text.size() <= size || characters(text) <= size;
  if (to.type == type_blob) return false;
  text = trimmed(text, u" ");
  value = text;
  std::u16string unused;
  if (is_whole(to.type) && !parse_whole(text, value)) return false;
  if (!fit(value, to, unused)) return false;
  if (const auto* number = get_if<double>(&value)) return std::isfinite(*number);

  // The size of a decimal is the number of its digits, with those of the fraction.
  constexpr size_t most_digits = 28;  // that a Decimal can have anyway
  const bool has_limit = to.type == type_decimal && size && size <= most_digits && to.places >= 0;
  if (!has_limit) return true;
  uint128 limit = 1;
  for (size_t digit = 0; digit < size; ++digit) limit *= 10;
  return get<Decimal>(value).digits() < limit;
}

std::u16string type_words(const ItemType& item) {
  switch (item.type) {
    case type_string: return item.size ? format_text(u"a text of at most %d characters", item.size) : u"a text";
    case type_boolean: return u"a condition";
    case type_date: return u"a date";
    case type_time: return u"a time";
    case type_datetime: return u"a date and time";
    case type_blob: return u"a blob";
    case type_decimal: return item.size ? format_text(u"a number of at most %d digits", item.size) : u"a number";
    default: return is_whole(item.type) ? u"a whole number" : u"a number";
  }
}

// ---- Comparing

bool same_payload(const Value& a, const Value& b) {
  if (const auto* const text = get_if<Text>(&a)) return is_same(*text, get<Text>(b));
  return compare(a, b) == 0;
}

int compare(const Value& a, const Value& b) {
  const auto sign = [](auto x, auto y) { return int(x > y) - int(x < y); };
  if (a.index() != b.index() || is_null(a)) return sign(a.index(), b.index());  // null has the lowest index
  if (const auto* whole = get_if<int64_t>(&a)) return sign(*whole, get<int64_t>(b));
  if (const auto* number = get_if<double>(&a)) return sign(*number, get<double>(b));
  if (const auto* decimal = get_if<Decimal>(&a)) return dec_compare(*decimal, get<Decimal>(b));
  if (const auto* moment = get_if<DateTime>(&a)) return sign(pack(*moment), pack(get<DateTime>(b)));
  if (const auto* text = get_if<Text>(&a)) return compare_text(*text, get<Text>(b));
  const auto bytes = [](const Value& blob) {
    return std::string_view(reinterpret_cast<const char*>(get<db::Bytes>(blob).data()), get<db::Bytes>(blob).size());
  };
  return sign(bytes(a), bytes(b));
}

// ---- Writing

namespace {

// Appends the shortest digits that stand for the number.
template <class Number>
void append_number(std::u16string& text, Number number) {
  char digits[40];
  char16_t wide[40];
  char* const end = std::to_chars(digits, std::end(digits), number).ptr;
  text.append(wide, size_t(std::copy(digits, end, wide) - wide));
}

}  // namespace

void append_plain(std::u16string& text, const Value& value, uint16_t type) {
  if (const auto* characters = get_if<Text>(&value)) {
    text += *characters;
  } else if (const auto* whole = get_if<int64_t>(&value)) {
    append_number(text, *whole);
  } else if (const auto* number = get_if<double>(&value)) {
    if (type == type_real) append_number(text, float(*number));
    else text += double_text(*number);
  } else if (const auto* decimal = get_if<Decimal>(&value)) {
    text += dec_to_string(*decimal);
  } else if (const auto* moment = get_if<DateTime>(&value)) {
    char16_t written[32];
    size_t length = db::write_datetime(*moment, written);
    if (Text(written, length).find(u'.') != Text::npos) {
      // A fraction of a second ends with its last digit that counts.
      while (written[length - 1] == u'0') --length;
      if (written[length - 1] == u'.') --length;
    }
    text.append(written, length);
  }
}

std::u16string plain_text(const Value& value, uint16_t type) {
  std::u16string text;
  append_plain(text, value, type);
  return text;
}

// A decimal loses the zeros at the end of its fraction.
std::u16string equality_text(const Value& value, uint16_t type) {
  std::u16string text = plain_text(value, type);
  if (type != type_decimal || text.find(u'.') == Text::npos) return text;
  text.erase(text.find_last_not_of(u'0') + 1);
  if (text.back() == u'.') text.pop_back();
  return text;
}

Value without_text(const Value& value, uint16_t type, std::u16string& buffer) {
  Value bytes = value;
  const bool is_text = type == type_blob && std::holds_alternative<Text>(value);
  if (is_text) db::convert(bytes, db::Column{.type = db::Type::blob}, db::Type::blob, buffer);
  return bytes;
}

// ---- Scripts

Value value_of(const OBDATA& node, std::u16string& buffer) {
  if (node.is_null() || node.is_array()) return {};
  if (node.type == type_character) {
    buffer = ot_get_string_value(node);
    return Text(buffer);
  }
  std::forward_list<std::u16string> unused;  // for the text made of a character, which has been dealt with above
  return database_value(node, unused);
}

OBDATA node_of(ObThis* s, const Value& value, uint16_t type) {
  std::u16string buffer;
  return script_value(s, without_text(value, type, buffer), type);
}

}  // namespace kx::ravelin
