// The calendar: days are counted from 1970-01-01 in the Gregorian calendar, also before that calendar began.
#include "platform/date/date.h"

#include <algorithm>
#include <atomic>
#include <cmath>
#include <ctime>

#include "platform/date/infinity.h"
#include "platform/thread/thread.h"

namespace kx {
namespace {

// Days from 1970-01-01.
constexpr int first_day = -719162;      // 0001-01-01
constexpr int last_day = 2932896;       // 9999-12-31
constexpr int day_number_0 = -40587;    // 1858-11-17, from where day numbers count (date.h)
constexpr int start_of_eras = -719468;  // 0000-03-01
constexpr double microseconds_of_day = 86400e6;

// An era is 400 years, after which the leap years repeat. Its years begin in March, so that the leap day comes last.
constexpr int days_of_era = 146097;

// The number of a day, by its date. 100 eras are added, so that no year is negative, and taken off in the end. (153 *
// months + 2) / 5 is the number of days in so many months from March on.
int days_from_civil(int year, int month, int day) {
  constexpr unsigned added_eras = 100;
  const unsigned years = unsigned(year + int(added_eras * 400)) - (month <= 2);
  const unsigned months = unsigned(month > 2 ? month - 3 : month + 9);
  const unsigned days = years * 365 + years / 4 - years / 100 + years / 400 + (153 * months + 2) / 5 + unsigned(day);
  return int(days - added_eras * days_of_era) + start_of_eras - 1;  // since `day` counts from 1
}

// The date of a day: days_from_civil backwards.
void civil_from_days(DateTime& result, int days) {
  days -= start_of_eras;
  const int era = (days >= 0 ? days : days - (days_of_era - 1)) / days_of_era;  // rounded down
  const int day_of_era = days - era * days_of_era;
  // Without the leap days, every year has 365 days. So the leap days are subtracted: one for each 1460 days. But a
  // century (36524 days) has one less, which is added again, except for the last century: the era ends with a leap day.
  const int year_of_era = (day_of_era - day_of_era / 1460 + day_of_era / 36524 - day_of_era / 146096) / 365;
  const int day_of_year = day_of_era - (365 * year_of_era + year_of_era / 4 - year_of_era / 100);
  const int shifted_month = (5 * day_of_year + 2) / 153;
  const int month = shifted_month < 10 ? shifted_month + 3 : shifted_month - 9;
  result.day = uint8_t(day_of_year - (153 * shifted_month + 2) / 5 + 1);
  result.month = uint8_t(month - 1);
  result.year = int16_t(year_of_era + era * 400 + (month <= 2) - 1900);
}

// The day of a record; a missing date counts as 1900-01-01, and so does an empty record, whose `day` is 0.
int days_of(const DateTime& value) {
  if (!value.has_date()) return days_from_civil(1900, 1, 1);
  return days_from_civil(value.year + 1900, std::min<int>(value.month, 11) + 1, std::max<int>(value.day, 1));
}

int seconds_of(const DateTime& value) {
  if (!value.has_time()) return 0;
  return value.hour * 3600 + value.minute * 60 + value.second;
}

bool is_leap_year(int year) {
  if (year % 400 == 0) return true;
  return year % 4 == 0 && year % 100 != 0;
}

int days_in_month(int year, int month) {
  static constexpr uint8_t days[] = {31, 28, 31, 30, 31, 30, 31, 31, 30, 31, 30, 31};
  if (month == 2 && is_leap_year(year)) return 29;
  return days[month - 1];
}

bool is_date(int year, int month, int day) {
  if (year < 1 || year > 9999 || month < 1 || month > 12) return false;
  return day >= 1 && day <= days_in_month(year, month);
}

// Negative numbers are refused, too: as unsigned numbers they are too large.
bool is_time(int hour, int minute, int second, int64_t microseconds) {
  if (unsigned(hour) >= 24 || unsigned(minute) >= 60 || unsigned(second) >= 60) return false;
  return uint64_t(microseconds) < 1'000'000;
}

}  // namespace

bool datetime_set(DateTime& result, int year, int month, int day, int hour, int minute, int second, int microseconds) {
  result = {};
  if (!is_time(hour, minute, second, microseconds)) return false;
  const bool has_date = year != 0 || month != 0 || day != 0;
  if (has_date && !is_date(year, month, day)) return false;
  if (has_date) {
    result.year = int16_t(year - 1900);
    result.month = uint8_t(month - 1);
    result.day = uint8_t(day);
  }
  result.microseconds = uint32_t(microseconds);
  result.hour = uint8_t(hour);
  result.minute = uint8_t(minute);
  result.second = uint8_t(second);
  return true;
}

// `localtime_r` never looks again whether the machine's time zone has changed, so this does, once for each second that
// is asked for. A leap second, 23:59:60, becomes the second before it.
DateTime datetime_local(int64_t utc_micro) {
  static std::atomic<time_t> looked{-1};
  const int64_t fraction = (utc_micro % 1'000'000 + 1'000'000) % 1'000'000;  // also before 1970
  const time_t seconds = time_t((utc_micro - fraction) / 1'000'000);
  if (looked.exchange(seconds, std::memory_order_relaxed) != seconds) tzset();
  tm local{};
  DateTime result;
  if (!localtime_r(&seconds, &local)) return result;
  datetime_set(result, local.tm_year + 1900, local.tm_mon + 1, local.tm_mday, local.tm_hour, local.tm_min,
               std::min(local.tm_sec, 59), int(fraction));
  return result;
}

DateTime datetime_now() { return datetime_local(current_clock().utc_micro()); }

DateTime datetime_normal(const DateTime& value) {
  DateTime result = value;
  if (!is_infinite(value)) result.reserved = 0;
  if (!is_date(value.year + 1900, value.month + 1, value.day)) {
    result.year = 0;
    result.month = 0;
    result.day = 1;
  }
  if (!is_time(value.hour, value.minute, value.second, value.microseconds)) {
    result.hour = 0;
    result.minute = 0;
    result.second = 0;
    result.microseconds = 0;
  }
  return result;
}

// Most moves stay within the month, and then the calendar isn't needed.
DateTime date_add_days(const DateTime& value, int days) {
  DateTime result = value;
  const int64_t day = int64_t(value.day) + days;
  const bool is_in_calendar = value.year > -1900 && value.year < 8100;  // the years 1 to 9999, minus 1900
  const bool is_ordinary = value.day && value.month < 12 && is_in_calendar;
  const bool stays_in_month = day >= 1 && day <= 28;
  if (is_ordinary && stays_in_month) {
    result.day = uint8_t(day);
    return result;
  }
  const int64_t moved = int64_t(days_of(value)) + days;
  civil_from_days(result, int(std::clamp<int64_t>(moved, first_day, last_day)));
  return result;
}

int date_diff_days(const DateTime& a, const DateTime& b) { return days_of(a) - days_of(b); }

int time_diff_seconds(const DateTime& a, const DateTime& b) { return seconds_of(a) - seconds_of(b); }

int time_diff_micro(const DateTime& a, const DateTime& b) {
  const auto micro = [](const DateTime& value) { return value.has_time() ? int(value.microseconds) : 0; };
  return micro(a) - micro(b);
}

DateTime time_add_seconds(const DateTime& value, int seconds) {
  const int64_t moved = std::clamp<int64_t>(int64_t(seconds_of(value)) + seconds, 0, 86'399);
  DateTime result;
  result.hour = uint8_t(moved / 3600);
  result.minute = uint8_t(moved / 60 % 60);
  result.second = uint8_t(moved % 60);
  return result;
}

int date_weekday(const DateTime& value) {
  const int weekday = (days_of(value) + 4) % 7;  // 1970-01-01 was a Thursday
  return weekday < 0 ? weekday + 7 : weekday;
}

void datetime_to_daynum(const DateTime& value, double& day, double& fraction) {
  day = days_of(value) - day_number_0;
  fraction = 0;
  if (value.has_time()) fraction = (seconds_of(value) * 1e6 + value.microseconds) / microseconds_of_day;
}

bool datetime_from_daynum(DateTime& result, double day, double fraction) {
  result = {};
  // Beyond these limits, 64 bits couldn't hold the microseconds below. A NaN isn't near either.
  const bool is_near = std::abs(day) < 1e8 && std::abs(fraction) < 1e8;
  if (!is_near) return false;

  // The time in microseconds. The fraction may be negative or hold whole days, which then change the date.
  const double whole = std::floor(day);
  const int64_t day_length = int64_t(microseconds_of_day);
  int64_t time = std::llround((day - whole + fraction) * microseconds_of_day);
  int64_t more_days = time / day_length;
  if (time % day_length < 0) --more_days;  // rounded down
  time -= more_days * day_length;

  const int64_t days = int64_t(whole) + more_days + day_number_0;
  if (days < first_day || days > last_day) return false;
  civil_from_days(result, int(days));
  result.microseconds = uint32_t(time % 1'000'000);
  result.second = uint8_t(time / 1'000'000 % 60);
  result.minute = uint8_t(time / 60'000'000 % 60);
  result.hour = uint8_t(time / 3'600'000'000);
  return true;
}

}  // namespace kx
