// Built-in functions that take dates and times apart, put them together and calculate with them.
#include <cstring>

#include "platform/text/messages.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/values/dates.h"

namespace kx {
namespace {

// For natives with one argument, a date or time: answers what `part` takes out of it.
template <class Part>
int32_t answer_part(ObThis* s, Part&& part) {
  Arguments arguments(s);
  const DateTime value = arguments.date();
  return arguments.answer(node_integer(int16_t(part(value))));
}

DateTime time_part(const DateTime& value) {
  return {.microseconds = value.microseconds, .hour = value.hour, .minute = value.minute, .second = value.second};
}

// A blob can hold a date as text, or the 12 bytes of a DateTime. In such bytes anything can stand, so datetime_normal
// replaces an impossible date by 1900-01-01, and an impossible time by midnight.
std::optional<DateTime> date_in_blob(std::span<const uint8_t> bytes) {
  DateTime result;
  if (bytes.size() < sizeof result) return {};
  const std::string_view chars(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  if (datetime_parse(result, decode(chars, Encoding::utf16le), DateKind::datetime)) return result;
  std::memcpy(&result, bytes.data(), sizeof result);
  return datetime_normal(result);
}

// A value of any type as a date, a time or both; nothing when it is neither.
std::optional<DateTime> to_date(const OBDATA& value, DateKind kind) {
  if (value.is_array()) return {};
  DateTime result;
  switch (value.type) {
    case type_string:
      if (datetime_parse(result, text_of(value), kind)) return result;
      return {};
    case type_blob: return date_in_blob(bytes_of(value));
    case type_date: return date_part(date_of(value));
    case type_time: return time_part(date_of(value));
    case type_datetime: return datetime_normal(date_of(value));
    default: return {};
  }
}

}  // namespace

// ---- Parts

int32_t fnYear(ObThis* s, uint32_t) { return answer_part(s, year_of); }
int32_t fnMonth(ObThis* s, uint32_t) { return answer_part(s, month_of); }
int32_t fnDay(ObThis* s, uint32_t) { return answer_part(s, day_of); }
int32_t fnHour(ObThis* s, uint32_t) {
  return answer_part(s, [](const DateTime& d) { return d.hour; });
}
int32_t fnMinute(ObThis* s, uint32_t) {
  return answer_part(s, [](const DateTime& d) { return d.minute; });
}
int32_t fnSecond(ObThis* s, uint32_t) {
  return answer_part(s, [](const DateTime& d) { return d.second; });
}
int32_t fnDayNumber(ObThis* s, uint32_t) {
  return answer_part(s, [](const DateTime& d) { return date_weekday(d) + 1; });
}
int32_t fnDayName(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer_text(message_text(says_sunday + date_weekday(arguments.date())));
}

// ---- Calculating

int32_t fnDaysAfter(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const DateTime from = arguments.date();
  const DateTime to = arguments.date();
  return arguments.answer(node_long(date_diff_days(to, from)));
}
int32_t fnSecondsAfter(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const DateTime from = arguments.date();
  const DateTime to = arguments.date();
  return arguments.answer(node_long(time_diff_seconds(to, from)));
}
// The days are read as a long: scripts pass an integer, but expressions of grids any number.
int32_t fnRelativeDate(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const DateTime date = arguments.date();
  return arguments.answer_date(date_add_days(date, arguments.whole()), type_date);
}
int32_t fnRelativeTime(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const DateTime time = arguments.date();
  return arguments.answer_date(time_add_seconds(time, arguments.whole()), type_time);
}

int32_t fnToday(ObThis* s, uint32_t) {
  return_date(s, datetime_now(), type_date);
  return 1;
}
int32_t fnNow(ObThis* s, uint32_t) {
  return_date(s, datetime_now(), type_time);
  return 1;
}

// ---- Making. What doesn't exist becomes the first day of 1900 (a date), midnight (a time) or null (a datetime).

int32_t fnDate(ObThis* s, uint32_t count) {
  Arguments arguments(s);
  if (count == 1) {
    const DateTime date = to_date(arguments.any(), DateKind::date).value_or(first_day);
    return arguments.answer_date(date_part(date), type_date);
  }
  const int16_t year = arguments.integer();
  const bool year_is_null = arguments.null;
  const int16_t month = arguments.integer();
  const int16_t day = arguments.integer();
  const DateTime date = arguments.null ? first_day : made_date(year, month, day);
  arguments.null = year_is_null;  // a month or day that is null only makes the date impossible
  return arguments.answer_date(date, type_date);
}

int32_t fnTime(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  if (count == 1) {
    const DateTime time = to_date(arguments.any(), DateKind::time).value_or(DateTime());
    return arguments.answer_date(time_part(time), type_time);
  }
  const int16_t hour = arguments.integer();
  const bool hour_is_null = arguments.null;
  const int16_t minute = arguments.integer();
  const int16_t second = arguments.integer();
  const int32_t microseconds = arguments.whole_or(0);
  const DateTime time = arguments.null ? DateTime() : made_time(hour, minute, second, microseconds);
  arguments.null = hour_is_null;  // other parts that are null only make the time impossible
  return arguments.answer_date(time, type_time);
}

int32_t fnDateTime(ObThis* s, uint32_t count) {
  Arguments arguments(s);
  std::optional<DateTime> result;
  if (count == 1) {
    result = to_date(arguments.any(), DateKind::datetime);
  } else {
    const DateTime date = datetime_normal(arguments.date());
    const DateTime time = datetime_normal(arguments.date());
    DateTime both;
    // A DateTime counts years from 1900 and months from 0, datetime_set as people do.
    if (datetime_set(both, date.year + 1900, date.month + 1, date.day, time.hour, time.minute, time.second,
                     int(time.microseconds)))
      result = both;
  }
  arguments.null |= !result;
  return arguments.answer_date(result.value_or(DateTime()), type_datetime);
}

// ---- Tests

namespace {

int32_t answer_parses(ObThis* s, DateKind kind) {
  Arguments arguments(s);
  DateTime result;
  return arguments.answer(node_boolean(datetime_parse(result, arguments.text(), kind)));
}

}  // namespace

int32_t fnIsDate(ObThis* s, uint32_t) { return answer_parses(s, DateKind::date); }
int32_t fnIsTime(ObThis* s, uint32_t) { return answer_parses(s, DateKind::time); }

}  // namespace kx
