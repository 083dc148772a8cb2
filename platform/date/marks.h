// What a database knows of a moment and the record of a date can't say. A mark that nobody sees goes along, so that the
// database gets back what it gave, and finds it again.
#pragma once

#include "platform/date/date.h"

namespace kx {

// The marks stand in `reserved`.
constexpr uint8_t infinity_mark = 1;   // before or after all other moments: "valid until infinity"
constexpr uint8_t date_only_mark = 2;  // a datetime that is kept as a date, without 00:00:00
constexpr uint8_t spelling_marks = 3;  // from here on: how SQLite's text is written (platform/db/sqlite/moments.h)
constexpr uint8_t end_of_marks = 10;

// Infinity is shown, sorted and compared as the first or the last date that there is.
inline bool is_infinite(const DateTime& value) {
  const bool is_last = value.year == 8099 && value.month == 11 && value.day == 31;  // 9999-12-31
  const bool is_first = value.year == -1899 && value.month == 0 && value.day == 1;  // 0001-01-01
  return value.reserved == infinity_mark && (is_last || is_first);
}

// 9999-12-31 23:59:59 or, with `before_all`, 0001-01-01 00:00:00.
inline DateTime infinite_moment(bool before_all) {
  DateTime moment;
  if (before_all) datetime_set(moment, 1, 1, 1);
  else datetime_set(moment, 9999, 12, 31, 23, 59, 59);
  moment.reserved = infinity_mark;
  return moment;
}

inline bool is_date_only(const DateTime& value) {
  const bool is_midnight = !value.hour && !value.minute && !value.second && !value.microseconds;
  return value.reserved == date_only_mark && is_midnight;
}

// Whether the moment was read from a text that isn't spelt as we would do it.
inline bool has_spelling(const DateTime& value) {
  return value.reserved >= date_only_mark && value.reserved < end_of_marks;
}

}  // namespace kx
