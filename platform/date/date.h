// Dates and times: the 12-byte record that date, time and datetime values share, the calendar, reading from text.
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kx {

// Scripts, libraries and peers see these 12 bytes. All zero is 1900-01-01 00:00:00.
struct DateTime {
  uint32_t microseconds = 0;
  int16_t year = 0;   // minus 1900
  uint8_t month = 0;  // 0 to 11
  uint8_t day = 0;    // 1 to 31; 0 in an empty record
  uint8_t hour = 0;
  uint8_t minute = 0;
  uint8_t second = 0;
  uint8_t reserved = 0;

  // A caller that has to tell dates, times and datetimes apart marks the part that a record doesn't have. The functions
  // below read a missing part as 1900-01-01 or 00:00:00.
  static constexpr uint8_t no_time = 255;      // in `hour`
  static constexpr int16_t no_date = -0x7FFF;  // in `year`
  bool has_time() const { return hour != no_time; }
  bool has_date() const { return year != no_date; }
};
static_assert(sizeof(DateTime) == 12);

// Sets a date of the years 1 to 9999, with months from 1 to 12, and a time. Year, month and day all 0 leave the date
// empty. False, and an empty record, when there is no such date or time.
bool datetime_set(DateTime& result, int year, int month, int day, int hour = 0, int minute = 0, int second = 0,
                  int microseconds = 0);
DateTime datetime_now();  // local time
// The local time at a moment, in microseconds since 1970 in UTC; empty if it lies beyond the calendar.
DateTime datetime_local(int64_t utc_micro);
// The record with a missing or impossible date as 1900-01-01 and a missing or impossible time as 00:00:00.
DateTime datetime_normal(const DateTime& value);

enum class DateKind { datetime = 1, date = 2, time = 3 };

// Reads "2004-3-5", "3/5/2004" (in the order of the short date format), "5-Mar-2004", "Friday, March 5, 2004";
// "9:5:3.25", "9:05 pm", "21"; a date, a blank or "T", and a time. Years of two digits lie between 1950 and 2049. A
// text may have a date or time that `kind` doesn't ask for. The result lacks that part, but an impossible one, such as
// 25:00, is still an error. A datetime without a time is at 00:00:00. False, and an empty record, when the text is
// nothing of the kind. This function is in parse.cpp.
bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind);

DateTime date_add_days(const DateTime& value, int days);  // the time stays; stops at the years 1 and 9999
// A time moved by whole seconds, without the fraction. It never leaves the day, but stops at 00:00:00 or 23:59:59.
DateTime time_add_seconds(const DateTime& value, int seconds);
int date_diff_days(const DateTime& a, const DateTime& b);     // positive when a is later
int time_diff_seconds(const DateTime& a, const DateTime& b);  // whole seconds
int time_diff_micro(const DateTime& a, const DateTime& b);    // the fractions of the second
int date_weekday(const DateTime& value);                      // 0 is Sunday

// Day numbers count from 1858-11-17; the fraction is the part of the day that has passed.
void datetime_to_daynum(const DateTime& value, double& day, double& fraction);
// The fraction may also be part of the day number. False, and an empty record, outside the years 1 to 9999.
bool datetime_from_daynum(DateTime& result, double day, double fraction = 0);

}  // namespace kx
