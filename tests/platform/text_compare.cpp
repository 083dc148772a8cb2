// Dictionary order.
#include <gtest/gtest.h>

#include <unicode/ucol.h>

#include <random>
#include <thread>

#include "platform/text/text.h"

namespace kx {

TEST(TextCompare, DictionaryOrder) {
  set_text_language("en_US");
  // Each text is less than the next.
  std::u16string_view order[] = {u"",       u" ",      u"-",      u"1",       u"10", u"9",   u"a",  u"A",
                                 u"a ",     u"ab",     u"aB",     u"Ab",      u"äb", u"abc", u"äc", u"b",
                                 u"resume", u"résumé", u"Résumé", u"resumes", u"z",  u"Ω"};
  for (size_t i = 0; i < std::size(order); ++i) {
    for (size_t j = 0; j < std::size(order); ++j) {
      EXPECT_EQ(compare_text(order[i], order[j]), i < j ? -1 : i > j) << to_utf8(order[i]) << " " << to_utf8(order[j]);
      EXPECT_EQ(equal_text(order[i], order[j]), i == j) << to_utf8(order[i]) << " " << to_utf8(order[j]);
    }
  }
  EXPECT_TRUE(equal_text(u"caf\u00E9", u"cafe\u0301"));  // one letter in two spellings
  EXPECT_EQ(compare_text_nocase(u"MAIN window", u"main Window"), 0);
  EXPECT_LT(compare_text_nocase(u"Alpha", u"beta"), 0);
  EXPECT_LT(compare_char(u'z', u'Z'), 0);
  set_text_language("");
}

// What is decided in front of the collator must be what the collator says, in languages with their own letters too.
TEST(TextCompare, AgreesWithTheCollator) {
  std::mt19937 random(1);
  const std::u16string letters = u"aaAbBcCdDhHlLsSyYzZ019 -'._,\t\u0001\u0301\u0327äæßÅ\u4E00";
  for (const char* name : {"root", "de_DE", "cs", "da", "hu", "lt", "fr_CA", "en_US_POSIX", "cy", "tr"}) {
    set_text_language(name);
    UErrorCode status = U_ZERO_ERROR;
    UCollator* full = ucol_open(name, &status);
    UCollator* nocase = ucol_open(name, &status);
    ucol_setStrength(full, UCOL_TERTIARY);
    ucol_setStrength(nocase, UCOL_SECONDARY);
    auto text = [&](std::u16string start) {
      for (int n = random() % 5; n; --n) start += letters[random() % (random() % 4 ? 27 : letters.size())];
      return start;
    };
    int wrong = 0;
    for (int i = 0; i < 20000 && wrong < 5; ++i) {
      std::u16string common = text(u""), a = text(common), b = text(common);
      int expected = ucol_strcoll(full, a.data(), a.size(), b.data(), b.size());
      int expected_nocase = ucol_strcoll(nocase, a.data(), a.size(), b.data(), b.size());
      bool right = compare_text(a, b) == expected && equal_text(a, b) == (expected == 0) &&
                   compare_text_nocase(a, b) == expected_nocase;
      EXPECT_TRUE(right) << name << ": \"" << to_utf8(a) << "\" \"" << to_utf8(b) << "\" " << expected;
      wrong += !right;
    }
    ucol_close(full);
    ucol_close(nocase);
  }
  set_text_language("");
}

TEST(TextCompare, ThreadsShareTheFirstUse) {
  std::vector<std::thread> threads;
  std::atomic<int> less = 0;
  for (int i = 0; i < 8; ++i) {
    threads.emplace_back([&, i] {
      if (i == 3) set_text_language("sv");
      for (int n = 0; n < 1000; ++n) less += compare_text(u"\u00E4b", u"\u00E4c") < 0;
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(less, 8000);
  set_text_language("");
}

}  // namespace kx
