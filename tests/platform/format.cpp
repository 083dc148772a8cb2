// Display formats: what each shows.
#include <gtest/gtest.h>

#include "platform/format/format.h"

#include <cmath>
#include <limits>

#include "platform/text/text.h"

namespace kx {
namespace {

constexpr const char* wrong = "(wrong format)";

std::string number(const char16_t* format, double value, bool null = false) {
  std::u16string text;
  const auto compiled = compile_number_format(format);
  if (!compiled) return wrong;
  format_double(text, *compiled, value, null);
  return to_utf8(text);
}

TEST(DisplayFormat, Numbers) {
  const struct {
    const char16_t* format;
    double value;
    const char* text;
  } cases[] = {
      {u"[GENERAL]", 0.1 + 0.2, "0.3"},
      {u"", -1234567.5, "-1234567.5"},
      {u"[general]", 9007199254740992, "9007199254740992"},
      {u"[general]", 1.5e30, "1.5E+30"},
      {u"[general]", -0.00000125, "-1.25E-6"},
      {u"[general]", 0.000012, "0.000012"},
      {u"[general]", -0.0, "0"},
      {u"[red][general] kg", -2.5, "-2.5 kg"},
      {u"[red]", 2.5, "2.5"},
      {u"[red][general]", -0.3, "-0.3"},
      {u"yes;no;none", 0.3, "yes"},
      {u"0.00", 2.675, "2.68"},
      {u"0.00", -0.001, "0.00"},
      {u"#,##0.00", 1234567.891, "1,234,567.89"},
      {u"#,##0", 999.5, "1,000"},
      {u"#,##0", 12, "12"},
      {u"0,000,000", 1234, "0,001,234"},
      {u"#", 0, ""},
      {u"#.##", 5, "5"},
      {u"0.## kg", 5, "5 kg"},
      {u"#.##", 0.5, ".5"},
      {u".00", 12.5, "12.50"},
      {u"0.0#", 12.5, "12.5"},
      {u"00000", 42, "00042"},
      {u"(000) 000-0000", 5081234567, "(508) 123-4567"},
      {u"0.0%", 0.12345, "12.3%"},
      {u"$#,##0.00;($#,##0.00);'none'", 0.001, "none"},
      {u"$#,##0.00;($#,##0.00);'none'", -1234.5, "($1,234.50)"},
      {u"0;;", -5, ""},
      {u"0.00;(0.00)", -0.001, "0.00"},
      {u"[CURRENCY]", -1234.5, "($1,234.50)"},
      {u"[CURRENCY];[red][CURRENCY]", -5, "($5.00)"},
      {u"0.00E+00", 12345.678, "1.23E+04"},
      {u"0.0##############e+##0", 9.9999999999999999e22, "1.0e+23"},
      {u"0.0e-0", 0.00995, "1.0e-2"},
      {u"0.0e-0", 995, "1.0e3"},
      {u"\\0 \"0;\" 0", 7, "0 0; 7"},
      {u"0.0.0", 1, wrong},
      {u"0 'open", 1, wrong},
      {u"[red", 1, wrong},
      {u"0\\", 1, wrong},
      {u"0;0;0;0;0", 1, wrong},
      {u"[SHORTDATE]", 1, wrong},
      {u"0", std::numeric_limits<double>::infinity(), "Infinity"},
  };
  for (const auto& c : cases) EXPECT_EQ(number(c.format, c.value), c.text) << to_utf8(c.format) << ' ' << c.value;
  EXPECT_EQ(number(u"0;0;0;none", 5, true), "none");
  EXPECT_EQ(number(u"0", 5, true), "");
  EXPECT_EQ(number(u"[GENERAL]", 5, true), "");
}

TEST(DisplayFormat, OtherNumberTypes) {
  const auto general = *compile_number_format(u"[GENERAL]"), money = *compile_number_format(u"#,##0.00");
  std::u16string text;
  Decimal value;
  ASSERT_TRUE(dec_from_string(value, u"9999999999999999999999999.50"));
  format_decimal(text, general, value);
  text += u' ';
  format_decimal(text, money, value);
  text += u' ';
  format_int64(text, general, std::numeric_limits<int64_t>::min());
  text += u' ';
  format_int64(text, money, -1234);
  text += u' ';
  format_real(text, general, 0.1f);
  EXPECT_EQ(to_utf8(text), "9999999999999999999999999.50 9,999,999,999,999,999,999,999,999.50 -9223372036854775808 "
                           "-1,234.00 0.1");
}

TEST(DisplayFormat, DatesAndTimes) {
  DateTime value;
  ASSERT_TRUE(datetime_set(value, 2004, 3, 5, 15, 7, 9, 250000));
  const struct {
    const char16_t* format;
    const char* text;
  } cases[] = {
      {u"[SHORTDATE] [TIME]", "3/5/2004 15:07:09"},
      {u"[LONGDATE]", "Friday, March 5, 2004"},
      {u"", "3/5/2004"},
      {u"yyyy-mm-dd hh:mm:ss.fff", "2004-03-05 15:07:09.250"},
      {u"DDD d-mmm-yy", "Fri 5-Mar-04"},
      {u"h:m:s am/pm", "3:7:9 pm"},
      {u"hh 'h' mm A/P", "03 h 07 P"},
      {u"mm:ss ffffff", "07:09 250000"},
      {u"mm/dd;none", "03/05"},
      {u"[CURRENCY]", wrong},
      {u"d;d;d", wrong},
  };
  for (const auto& c : cases) {
    std::u16string text;
    const auto format = compile_datetime_format(c.format);
    if (format) format_datetime(text, *format, value);
    EXPECT_EQ(format ? to_utf8(text) : wrong, c.text) << to_utf8(c.format);
  }
  std::u16string text;
  format_datetime(text, *compile_datetime_format(u"mm/dd;missing"), value, true);
  format_datetime(text, *compile_datetime_format(u" [SHORTDATE] hh:mm AM/PM"), {});
  EXPECT_EQ(to_utf8(text), "missing 1/1/1900 12:00 AM");

  // What is shown can be read again.
  for (const char16_t* format : {u"[SHORTDATE] [TIME]", u"[LONGDATE] h:mm:ss AM/PM"}) {
    DateTime back;
    text.clear();
    format_datetime(text, *compile_datetime_format(format), value);
    EXPECT_TRUE(datetime_parse(back, text, DateKind::datetime)) << to_utf8(text);
    EXPECT_EQ(date_diff_days(back, value) + time_diff_seconds(back, value), 0);
  }
}

TEST(DisplayFormat, Text) {
  const struct {
    const char16_t *format, *value;
    const char* text;
    // clang-format off
  } cases[] = {
      {u"(@@@) @@@-@@@@", u"5081234567", "(508) 123-4567"}, {u"<@>", u"Ann", "<Ann>"}, {u"", u"Ann", "Ann"},
      {u"@@/@@", u"abcdef", "ab/cdef"},                     {u"[blue]@", u"", ""},     {u"@;@;@", u"a", wrong},
  };
  // clang-format on
  for (const auto& c : cases) {
    std::u16string text;
    const auto format = compile_string_format(c.format);
    if (format) format_string(text, *format, c.value);
    EXPECT_EQ(format ? to_utf8(text) : wrong, c.text) << to_utf8(c.format);
  }
  std::u16string text;
  format_string(text, *compile_string_format(u"@;'no name'"), u"", true);
  EXPECT_EQ(to_utf8(text), "no name");
}

}  // namespace
}  // namespace kx
