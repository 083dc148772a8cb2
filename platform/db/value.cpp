// Conversions between the types of values.
#include "platform/db/driver.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <cstring>

#include "platform/date/infinity.h"
#include "platform/date/order.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

using std::get_if;
using std::u16string_view;

// Whether a whole number fits a variable of the type. An unsigned variable of 16 bits also takes a small negative
// number and keeps its bits, so that -5 becomes 65531. An unsigned variable of 32 bits refuses negative numbers.
bool in_range(int64_t value, Type type) {
  switch (type) {
    case Type::int16:
    case Type::boolean: return value == int16_t(value);
    case Type::uint16: return value >= INT16_MIN && value <= UINT16_MAX;
    case Type::uint32: return value >= 0 && value <= UINT32_MAX;
    case Type::integer:
    case Type::int32: return value == int32_t(value);
    default: return true;
  }
}

// False when 64 bits don't hold the number.
bool whole_of(const Decimal& value, int64_t& result) {
  Decimal whole;
  if (!dec_truncate(whole, value, 0)) return false;
  const uint128 largest = uint128(INT64_MAX) + whole.negative();  // there is one negative number more
  if (whole.digits() > largest) return false;
  result = dec_to_longlong(whole);
  return true;
}

bool to_whole(const Value& value, int64_t& result) {
  if (auto* number = get_if<int64_t>(&value)) {
    result = *number;
    return true;
  }
  if (auto* number = get_if<double>(&value)) {
    if (!(std::fabs(*number) < 0x1p63)) return false;  // too large, or no number (NaN)
    result = int64_t(*number);
    return true;
  }
  if (auto* number = get_if<Decimal>(&value)) return whole_of(*number, result);
  if (auto* text = get_if<u16string_view>(&value)) {
    Decimal number;
    return dec_from_string(number, *text) && whole_of(number, result);
  }
  return false;
}

// `convert` calls this function, `to_decimal` and `to_text` only for a value that doesn't have the wanted type yet.
bool to_real(const Value& value, double& result) {
  if (auto* number = get_if<int64_t>(&value)) {
    result = double(*number);
    return true;
  }
  if (auto* number = get_if<Decimal>(&value)) {
    result = dec_to_double(*number);
    return true;
  }
  const auto* text = get_if<u16string_view>(&value);
  if (!text || !is_number(*text)) return false;
  result = parse_double(*text);
  return true;
}

bool to_decimal(const Value& value, Decimal& result) {
  if (auto* number = get_if<int64_t>(&value)) {
    result = dec_from_longlong(*number);
    return true;
  }
  if (auto* number = get_if<double>(&value)) return dec_from_double(result, *number);
  if (auto* text = get_if<u16string_view>(&value)) return dec_from_string(result, *text);
  return false;
}

// False when anything else stands there.
bool read_digits(u16string_view text, size_t at, size_t count, int& result) {
  result = 0;
  for (size_t i = at; i < at + count; i++) {
    if (i >= text.size() || !is_digit(text[i])) return false;
    result = result * 10 + (text[i] - u'0');
  }
  return true;
}

// "09:05:03", with up to six digits of a fraction.
bool read_standard_time(u16string_view text, DateTime& result) {
  if (text.size() < 8 || text[2] != u':' || text[5] != u':') return false;
  int hour;
  int minute;
  int second;
  if (!read_digits(text, 0, 2, hour) || hour > 23) return false;
  if (!read_digits(text, 3, 2, minute) || minute > 59) return false;
  if (!read_digits(text, 6, 2, second) || second > 59) return false;
  int fraction = 0;
  if (text.size() > 8) {
    const size_t digits = text.size() - 9;
    if (text[8] != u'.' || digits == 0 || digits > 6) return false;
    if (!read_digits(text, 9, digits, fraction)) return false;
    for (size_t i = digits; i < 6; i++) fraction *= 10;  // to microseconds
  }
  result.hour = uint8_t(hour);
  result.minute = uint8_t(minute);
  result.second = uint8_t(second);
  result.microseconds = uint32_t(fraction);
  return true;
}

// A date, a time or both, as standard SQL writes them: "2004-03-05 09:05:03", whatever the user's own form of dates.
bool read_standard(u16string_view text, DateTime& result) {
  result = {};
  result.year = DateTime::no_date;
  const bool has_date = text.size() >= 10 && text[4] == u'-' && text[7] == u'-';
  if (has_date) {
    int year;
    int month;
    int day;
    if (!read_digits(text, 0, 4, year)) return false;
    if (!read_digits(text, 5, 2, month)) return false;
    if (!read_digits(text, 8, 2, day)) return false;
    if (!datetime_set(result, year, month, day)) return false;
    result.hour = DateTime::no_time;
    if (text.size() == 10) return true;  // a date alone
    if (text[10] != u' ' && text[10] != u'T') return false;
    text.remove_prefix(11);
  }
  return read_standard_time(text, result);
}

DateKind kind_of(Type type) {
  if (type == Type::date) return DateKind::date;
  if (type == Type::time) return DateKind::time;
  return DateKind::datetime;
}

// The standard form is tried first, then the forms in which people write, which mean the same in all countries here.
bool read_moment(const Value& value, Type type, DateTime& result) {
  if (const auto* moment = get_if<DateTime>(&value)) {
    result = *moment;
    return true;
  }
  const auto* text = get_if<u16string_view>(&value);
  if (!text) return false;
  if (text->starts_with(u"0000-")) return false;  // what some servers keep in place of a date
  return read_standard(*text, result) || datetime_parse(result, *text, kind_of(type), DateOrder::anybody);
}

// A date is made without the time of day, and a time without the date; false when the value lacks the wanted part. A
// datetime gets 1900-01-01 or 00:00:00 for a part that the value lacks.
bool to_moment(const Value& value, Type type, DateTime& result) {
  if (!read_moment(value, type, result)) return false;
  if (type == Type::date) {
    if (!result.has_date()) return false;
    const DateTime all = result;
    result = {};
    result.year = all.year;
    result.month = all.month;
    result.day = all.day;
    result.hour = DateTime::no_time;
  } else if (type == Type::time) {
    if (!result.has_time()) return false;
    result.year = DateTime::no_date;
    result.month = 0;
    result.day = 0;
  } else {
    result = datetime_normal(result);
  }
  return true;
}

template <class Number>
u16string_view write_number(Number number, std::u16string& buffer) {
  char digits[32];
  const auto end = std::to_chars(digits, digits + sizeof digits, number).ptr;
  buffer.assign(digits, end);
  return buffer;
}

// Numbers and moments have one form, whatever the user's settings, since other programs read the text as well.
bool to_text(const Value& value, std::u16string& buffer, u16string_view& result) {
  if (auto* number = get_if<int64_t>(&value)) {
    result = write_number(*number, buffer);
    return true;
  }
  if (auto* number = get_if<double>(&value)) {
    buffer = double_text(*number);
    result = buffer;
    return true;
  }
  if (auto* number = get_if<Decimal>(&value)) {
    buffer = dec_to_string(*number);
    result = buffer;
    return true;
  }
  if (auto* moment = get_if<DateTime>(&value)) {
    char16_t text[32];
    if (is_infinite(*moment)) buffer = moment->year < 0 ? u"-infinity" : u"infinity";
    else buffer.assign(text, write_datetime(*moment, text));
    result = buffer;
    return true;
  }
  if (auto* bytes = get_if<Bytes>(&value)) {
    const std::string_view utf8(reinterpret_cast<const char*>(bytes->data()), bytes->size());
    std::u16string text;  // the bytes may lie in the buffer
    if (!read_utf8(utf8, text)) return false;
    buffer = std::move(text);
    result = buffer;
    return true;
  }
  return false;
}

// Removes the small error that calculations with floating numbers leave in the last digits.
double without_error(double number) {
  const double whole = std::round(number);
  const double error = std::max(1e-8, std::fabs(number) * 5e-16);  // a double is exact to about 16 digits
  return std::fabs(number - whole) <= error ? whole : number;
}

}  // namespace

bool convert(Value& value, Type type, std::u16string& buffer) {
  if (is_null(value)) return true;
  switch (group_of(type)) {
    case Group::text: {
      if (std::holds_alternative<u16string_view>(value)) return true;
      u16string_view text;
      if (!to_text(value, buffer, text)) return false;
      value = text;
      return true;
    }
    case Group::whole: {
      int64_t number = 0;
      if (!to_whole(value, number) || !in_range(number, type)) return false;
      value = number;
      return true;
    }
    case Group::real: {
      if (!std::holds_alternative<double>(value)) {
        double converted = 0;
        if (!to_real(value, converted)) return false;
        value = converted;
      }
      const double number = std::get<double>(value);
      if (type != Type::real32 || !std::isfinite(number)) return true;
      return std::isfinite(float(number));  // else it is too large for 32 bits
    }
    case Group::decimal: {
      if (std::holds_alternative<Decimal>(value)) return true;
      Decimal number{};
      if (!to_decimal(value, number)) return false;
      value = number;
      return true;
    }
    case Group::moment: {
      DateTime moment;
      if (!to_moment(value, type, moment)) return false;
      value = moment;
      return true;
    }
    case Group::blob: {  // a text gives its bytes in UTF-16, as when a script makes a blob of it
      auto* text = get_if<u16string_view>(&value);
      if (text) value = Bytes(reinterpret_cast<const uint8_t*>(text->data()), text->size() * sizeof(char16_t));
      return std::holds_alternative<Bytes>(value);
    }
  }
  return false;
}

bool convert(Value& value, const Column& column, Type type, std::u16string& buffer) {
  // A text that stands in a column of blobs has its own bytes there.
  if (type == Type::blob && column.type == Type::blob && std::holds_alternative<u16string_view>(value)) {
    const std::string bytes = to_utf8(std::get<u16string_view>(value));
    buffer.resize((bytes.size() + 1) / 2);  // in units of two bytes
    std::memcpy(buffer.data(), bytes.data(), bytes.size());
    value = Bytes(reinterpret_cast<const uint8_t*>(buffer.data()), bytes.size());
    return true;
  }
  if (group_of(type) != Group::whole) return convert(value, type, buffer);
  // Some databases give a floating number as a text, or keep one in a column of whole numbers.
  const Group group = group_of(column.type);
  const bool is_number_column = group == Group::whole || group == Group::real;
  const auto* text = get_if<u16string_view>(&value);
  if (text && is_number_column && text->find_first_of(u".eE") != text->npos) {
    if (!is_number(*text)) return false;
    value = parse_double(*text);
  }
  if (auto* number = get_if<double>(&value)) {
    // In a key, 7.5 would pass for another row's 8. A calculated column has its type from the first row.
    const bool is_rounded = group == Group::whole && !column.in_key && !column.type_name.empty();
    *number = is_rounded ? std::round(*number) : without_error(*number);
    if (group == Group::whole && *number != std::trunc(*number)) return false;  // rather than lose the fraction
  }
  return convert(value, type, buffer);
}

bool read_utf8(std::string_view bytes, std::u16string& text) {
  to_utf16(bytes, text);
  // Bytes that are no UTF-8 become U+FFFD, but the text may also have that character of its own.
  const bool may_be_damaged = text.find(u'\uFFFD') != text.npos;
  return !may_be_damaged || is_utf8(bytes);
}

size_t write_datetime(const DateTime& value, char16_t (&text)[32]) {
  size_t length = 0;
  // Writes the number with zeros in front, and then the character `after`, unless that is \0.
  auto put_digits = [&](int number, int digits, char16_t after) {
    for (int i = digits - 1; i >= 0; i--) {
      text[length + i] = char16_t(u'0' + number % 10);
      number /= 10;
    }
    length += digits;
    if (!after) return;
    text[length] = after;
    length++;
  };
  if (value.has_date()) {
    const DateTime date = datetime_normal(value);
    put_digits(date.year + 1900, 4, u'-');
    put_digits(date.month + 1, 2, u'-');
    put_digits(date.day, 2, value.has_time() ? u' ' : u'\0');
  }
  if (value.has_time()) {
    put_digits(value.hour, 2, u':');
    put_digits(value.minute, 2, u':');
    put_digits(value.second, 2, value.microseconds ? u'.' : u'\0');
    if (value.microseconds) put_digits(int(value.microseconds), 6, u'\0');
  }
  return length;
}

DateTime add_seconds(const DateTime& moment, int64_t seconds) {
  constexpr int64_t day = 86400;
  const int64_t time = moment.hour * 3600 + moment.minute * 60 + moment.second + seconds;
  const int64_t days = (time < 0 ? time - day + 1 : time) / day;  // rounded down
  DateTime result = date_add_days(moment, int(days));
  const int64_t rest = time - days * day;
  result.hour = uint8_t(rest / 3600);
  result.minute = uint8_t(rest / 60 % 60);
  result.second = uint8_t(rest % 60);
  return result;
}

std::optional<DateTime> read_offset(u16string_view text) {
  constexpr u16string_view names[] = {u" UTC", u" GMT"};
  const u16string_view last = text.substr(std::max<size_t>(text.size(), 4) - 4);
  if (std::ranges::find(names, last) != std::end(names))
    return read_offset(std::u16string(text.substr(0, text.size() - 4)) + u'Z');
  const size_t time = text.find(u':');
  if (time == text.npos) return {};
  const size_t end = text.find_first_of(u"+-Zz", time);  // of the time
  if (end == text.npos) return {};
  int64_t seconds = 0;  // by which the clocks are ahead of UTC
  const bool is_utc = end + 1 == text.size();
  if (!is_utc) {
    int hours;
    int minutes = 0;
    const size_t rest = end + 3;  // after the hours
    if (!read_digits(text, end + 1, 2, hours)) return {};
    const size_t behind = rest + (rest < text.size() && text[rest] == u':');
    if (rest < text.size() && !read_digits(text, behind, 2, minutes)) return {};
    if (rest < text.size() && behind + 2 != text.size()) return {};
    seconds = hours * 3600 + minutes * 60;
  }
  if (is_utc != (to_lower(text[end]) == u'z')) return {};
  if (text[end] == u'-') seconds = -seconds;
  u16string_view local = text.substr(0, end);
  while (local.ends_with(u' ')) local.remove_suffix(1);
  DateTime moment;
  if (!read_moment(local, Type::datetime, moment) || !moment.has_date()) return {};
  return add_seconds(moment, -seconds);
}

std::u16string text_of_utc(const DateTime& moment) {
  char16_t text[32];
  return std::u16string(text, write_datetime(moment, text)) + u"+00";
}

std::u16string conversion_message(const Column& column, Type type) {
  // In the order of Group.
  static constexpr const char* kinds[] = {
      "a text", "a whole number of this size", "a number", "a decimal", "a date or time", "a blob"};
  return format_text(u"The value of column \"%s\" is not %s", column.name, kinds[int(group_of(type))]);
}

std::u16string refusal_for(Connection& connection, const Value& value, std::u16string_view column) {
  std::u16string reason = connection.refusal(value);
  if (!reason.empty()) reason = format_text(u"Column %s: %s", column, reason);
  return reason;
}

}  // namespace kx::db
