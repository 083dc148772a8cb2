// Numbers as text, and message formats.
#include <gtest/gtest.h>

#include <cmath>
#include <limits>

#include "platform/text/text.h"

namespace kx {

TEST(TextNumbers, Reads) {
  struct {
    std::u16string_view text;
    bool number;
    double real;
    int64_t whole;
  } cases[] = {
      {u"12.9", true, 12.9, 12},
      {u" -7 ", true, -7, -7},
      {u"+.5", true, 0.5, 0},
      {u"5.", true, 5, 5},
      {u"1e3", true, 1000, 1},
      {u"1E-2x", false, 0.01, 1},
      {u"1e", false, 1, 1},
      {u"1e+", false, 1, 1},
      {u"", false, 0, 0},
      {u" ", false, 0, 0},
      {u"-", false, 0, 0},
      {u".", false, 0, 0},
      {u"0x10", false, 0, 0},
      {u"nan", false, 0, 0},
      {u"inf", false, 0, 0},
      {u"1,5", false, 1, 1},
      {u"- 5", false, 0, 0},
      {u"9223372036854775807", true, 9223372036854775807.0, INT64_MAX},
      {u"1e999", true, INFINITY, 1},
      {u"-9223372036854775808", true, -9223372036854775808.0, INT64_MIN},
      {u"1e-999", true, 0, 1},
      {u"99999999999999999999", true, 1e20, INT64_MAX},
      {u"-99999999999999999999", true, -1e20, INT64_MIN},
  };
  for (auto& c : cases) {
    EXPECT_EQ(is_number(c.text), c.number) << to_utf8(c.text);
    EXPECT_EQ(parse_double(c.text), c.real) << to_utf8(c.text);
    EXPECT_EQ(parse_longlong(c.text), c.whole) << to_utf8(c.text);
  }
  size_t used;
  parse_double(u"  12.5e1;", &used);
  EXPECT_EQ(used, 8u);
  parse_double(u"  x", &used);
  EXPECT_EQ(used, 0u);
  EXPECT_EQ(parse_double(std::u16string(400, u'9')), INFINITY);
  EXPECT_EQ(parse_double(u"0." + std::u16string(400, u'0') + u"1"), 0);
}

TEST(TextNumbers, Writes) {
  struct {
    double value;
    std::u16string_view text;
  } cases[] = {
      {0, u"0"},
      {-0.5, u"-0.5"},
      {0.1, u"0.1"},
      {100000, u"100000"},
      {123456789012345, u"123456789012345"},
      {1e15, u"1e+15"},
      {0.0001, u"0.0001"},
      {1.5e-5, u"1.5e-05"},
      {1.0 / 3, u"0.3333333333333333"},
      {std::numeric_limits<double>::max(), u"1.7976931348623157e+308"},
  };
  for (auto& c : cases) EXPECT_EQ(double_text(c.value), c.text);
  EXPECT_EQ(double_text(0.1 + 0.2, 15), u"0.3");
  EXPECT_EQ(longlong_text(INT64_MIN), u"-9223372036854775808");
}

TEST(TextFormat, FillsInValues) {
  EXPECT_EQ(format_text(u"%s at line %ld, 100%%", u"Error", 12), u"Error at line 12, 100%");
  EXPECT_EQ(format_text(u"(R%04d) %03u %2d|%-4d|%+d", 2, 7u, 123, 5, 6), u"(R0002) 007 123|5   |+6");
  EXPECT_EQ(format_text(u"%08lX %lX %#08lX %x", 0xBEEF, -1, 0x1F, int64_t(0x1'2345'6789)),
            u"0000BEEF FFFFFFFF 0X00001F 23456789");
  EXPECT_EQ(format_text(u"%ld %lu %I64d %Ld %016LX %hd", -1LL, -1, -5000000000, 5000000000, -1, 65537),
            u"-1 4294967295 -5000000000 5000000000 FFFFFFFFFFFFFFFF 1");
  EXPECT_EQ(format_text(u"%04.4d %02.2hX %d %I64d", 42, 5, INT32_MIN, INT64_MIN),
            u"0042 05 -2147483648 -9223372036854775808");
  EXPECT_EQ(format_text(u"%.3s|%6s|%-6s|%c%c", u"abcdef", "ä€", std::u16string(u"b"), u'x', 65),
            u"abc|    ä€|b     |xA");
  EXPECT_EQ(format_text(u"%g %.2f %08.3f %e %G", 0.5, 2.0f, -1.5, 1e10, 1e-10),
            u"0.5 2.00 -001.500 1.000000e+10 1E-10");
}

TEST(TextFormat, WrongFormatsAreHarmless) {
  EXPECT_EQ(format_text(u"%s and %s", u"one"), u"one and ");
  EXPECT_EQ(format_text(u"%s", u"one", 2), u"one");
  EXPECT_EQ(format_text(u"%s %s %s %d %x", 5, 1.5, u'c', u"text", "more"), u"5 1.5 c text more");
  EXPECT_EQ(format_text(u"%f", 3), u"3.000000");
  EXPECT_EQ(format_text(u"50%", 1), u"50");
  EXPECT_EQ(format_text(u"%s", static_cast<const char16_t*>(nullptr)), u"");
  EXPECT_EQ(format_text(u"%99999999999999d", 1).size(), 4096u);
  EXPECT_EQ(format_text(u"%.99999f", std::numeric_limits<double>::max()).size(), 410u);
}

TEST(TextMessages, FoundByNumber) {
  EXPECT_EQ(message_text(200), u"Invalid retrieval arguments.\r\n\r\n'%s'");
  EXPECT_EQ(message_text(32506), u"Release");
  EXPECT_EQ(message_text(20509), u"");
  EXPECT_EQ(message_text(-1), u"");
  EXPECT_EQ(format_message(20105, 12, u"of_check") + format_message(20106, u"u_cust", "w_main"),
            u" at line 12 in function of_check of object u_cust of w_main.");
}

}  // namespace kx
