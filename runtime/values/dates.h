// Taking dates apart and putting them together as scripts see them. A DateTime counts its years from 1900, its months
// from 0, and its day is 0 when it has no date.
#pragma once
#include "platform/date/date.h"

namespace kx {

inline constexpr DateTime first_day{.day = 1};  // 1900-01-01, which stands in for dates that don't exist

// -1 for a year that no script can write.
inline int year_of(const DateTime& value) {
  const int year = value.year + 1900;
  if (year < 1000 || year > 9999) return -1;
  return year;
}
inline int month_of(const DateTime& value) { return value.month + 1; }
inline int day_of(const DateTime& value) { return value.day ? value.day : first_day.day; }

// The date without its time.
inline DateTime date_part(const DateTime& value) {
  if (value.day) return DateTime{.year = value.year, .month = value.month, .day = value.day};
  return first_day;
}

// first_day when there is no such date.
inline DateTime made_date(int16_t year, int16_t month, int16_t day) {
  DateTime date;
  // datetime_set also takes 0, 0, 0, which stands for no date.
  if (month && day && datetime_set(date, year, month, day)) return date;
  return first_day;
}

// Midnight when there is no such time.
inline DateTime made_time(int16_t hour, int16_t minute, int16_t second, int32_t microseconds = 0) {
  DateTime time;
  datetime_set(time, /*year=*/0, /*month=*/0, /*day=*/0, hour, minute, second, microseconds);
  return time;
}

}  // namespace kx
