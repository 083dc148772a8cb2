// The moments before and after all others, which databases have: "valid until infinity". Here they are the first and
// the last date that there is, with a mark that nobody sees, so that the database gets back what it gave.
#pragma once

#include "platform/date/date.h"

namespace kx {

constexpr uint8_t infinity_mark = 1;  // in `reserved`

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

}  // namespace kx
