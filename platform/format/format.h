// Display formats: the pictures by which numbers, text, dates and times are shown, such as "#,##0.00;(#,##0.00)".
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/date/date.h"
#include "platform/number/number.h"

namespace kx {

// What the formats in brackets stand for, and the texts that other pictures need. They come from the user's country.
// Section "intl" of the settings file can replace those that have a key beside them here. The values here are used
// without a country.
struct DisplaySettings {
  using Months = std::array<std::u16string, 12>;
  using Days = std::array<std::u16string, 7>;

  std::u16string decimal_separator = u".";             // sDecimal
  std::u16string group_separator = u",";               // sThousand
  std::u16string grouping = u"3";                      // sGrouping: "3;2" is 12,34,567
  std::u16string currency = u"$#,##0.00;($#,##0.00)";  // sCurrency: [CURRENCY]
  std::u16string short_date = u"m/d/yyyy";             // sShortDate: [SHORTDATE], and the order of dates being read
  std::u16string long_date = u"dddd, mmmm d, yyyy";    // sLongDate: [LONGDATE]
  std::u16string time = u"hh:mm:ss";                   // sTimeFormat: [TIME]
  std::u16string am = u"AM", pm = u"PM";               // s1159, s2359
  Months months = {u"January", u"February", u"March",     u"April",   u"May",      u"June",
                   u"July",    u"August",   u"September", u"October", u"November", u"December"};
  Months months_alone = months;  // where no day stands beside them: Polish has "5 maja" and "maj"
  Months short_months = {u"Jan", u"Feb", u"Mar", u"Apr", u"May", u"Jun",
                         u"Jul", u"Aug", u"Sep", u"Oct", u"Nov", u"Dec"};
  Days days = {u"Sunday", u"Monday", u"Tuesday", u"Wednesday", u"Thursday", u"Friday", u"Saturday"};
  Days short_days = {u"Sun", u"Mon", u"Tue", u"Wed", u"Thu", u"Fri", u"Sat"};
  Days shortest_days = {u"Su", u"Mo", u"Tu", u"We", u"Th", u"Fr", u"Sa"};  // over the columns of calendars

  bool operator==(const DisplaySettings&) const = default;

  // How many digits the groups have in front of the last one, which always has three.
  int further_group() const { return grouping.starts_with(u"3;2") ? 2 : 3; }
  // Whether a separator follows a digit that has `behind` more digits before the point.
  bool ends_group(int behind) const {
    if (behind < 3) return false;
    if (further_group() == 3) return behind % 3 == 0;
    return behind % 2 != 0;  // 3, 5, 7: groups of two in front of the last three digits
  }
};
const DisplaySettings& display_settings();
// For the whole program. Texts that are being formatted keep the old settings.
void set_display_settings(DisplaySettings settings);
// Reads the settings file again, which may have changed.
void read_display_settings();

// A compiled format, which is cheap to copy. All kinds of formats can have:
//   [GENERAL]                      the value as it stands; also what an empty format means
//   "text" 'text' \c               shown as they are, like every character without a meaning
//   [red] [255]                    colours, ignored
//   ;                              separates sections
// Numbers: positive;negative;zero;null.
//   0 #  a digit, # only when it counts   .  the point   ,  between digits: groups of three   %  times 100
//   E+00 e-##0  the exponent, with + always signed   [CURRENCY]
// Dates and times: value;null. am/pm makes the hours 1 to 12; m after h or before s is the minute.
//   d dd ddd dddd   m mm mmm mmmm   yy yyyy   h hh   m mm   s ss   f to ffffff   am/pm AM/PM a/p A/P
//   [SHORTDATE] [DATE] [LONGDATE] [TIME]
// Text: value;null. Each @ shows a character, the last one all that remain.
class DisplayFormat {
 public:
  struct Picture;                          // picture.h
  std::shared_ptr<const Picture> picture;  // none: [GENERAL]
};

// Nothing when the format is wrong: an open quote or bracket, too many sections, two points.
std::optional<DisplayFormat> compile_number_format(std::u16string_view format);
std::optional<DisplayFormat> compile_datetime_format(std::u16string_view format);
std::optional<DisplayFormat> compile_string_format(std::u16string_view format);

// Each appends to `text`. A null value shows the section for null, or nothing. Doubles have 15 digits that count.
void format_double(std::u16string& text, const DisplayFormat& format, double value, bool null = false);
void format_real(std::u16string& text, const DisplayFormat& format, float value, bool null = false);
void format_int64(std::u16string& text, const DisplayFormat& format, int64_t value, bool null = false);
void format_decimal(std::u16string& text, const DisplayFormat& format, const Decimal& value, bool null = false);
void format_string(std::u16string& text, const DisplayFormat& format, std::u16string_view value, bool null = false);
void format_datetime(std::u16string& text, const DisplayFormat& format, const DateTime& value, bool null = false);

}  // namespace kx
