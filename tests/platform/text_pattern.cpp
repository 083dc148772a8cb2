// Patterns of Match.
#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace kx {

TEST(TextPattern, Finds) {
  struct {
    std::u16string_view pattern, text;
    bool found;
  } cases[] = {
      {u"bc", u"abcd", true},
      {u"^bc", u"abcd", false},
      {u"bc$", u"abcd", false},
      {u"^abcd$", u"abcd", true},
      {u"BC", u"abcd", false},
      {u"^[A-Z][0-9]+$", u"A123", true},
      {u"^[A-Z][0-9]+$", u"A", false},
      {u"^[A-Z][0-9]*$", u"A", true},
      {u"^colou?r$", u"color", true},
      {u"^colou?r$", u"colouur", false},
      {u"^.*\\.txt$", u"a.b.txt", true},
      {u"^.*\\.txt$", u"a_txt", false},
      {u"[^0-9]", u"123", false},
      {u"[^0-9]", u"12x", true},
      {u"^[]a]+$", u"]a", true},
      {u"^[a\\-z]+$", u"b", false},
      {u"^[a-]+$", u"a-", true},
      {u"a^b$c", u"a^b$c", true},
      {u"^$", u"", true},
      {u"^$", u"a", false},
      {u"", u"a", true},
      {u"ab+c", u"abbbc", true},
      {u"ab+c", u"ac", false},
      {u"[äö]", u"schön", true},
  };
  for (auto& c : cases) {
    auto pattern = TextPattern::compile(c.pattern);
    ASSERT_TRUE(pattern) << to_utf8(c.pattern);
    EXPECT_EQ(pattern->found_in(c.text), c.found) << to_utf8(c.pattern) << " in " << to_utf8(c.text);
  }
  for (std::u16string_view wrong : {u"*a", u"a**", u"[a", u"[", u"[^", u"[a-", u"a\\", u"[\\", u"^+"}) {
    EXPECT_FALSE(TextPattern::compile(wrong)) << to_utf8(wrong);
  }
}

TEST(TextPattern, TakesNoLongTime) {
  auto pattern = TextPattern::compile(u"^a*a*a*a*a*a*a*a*a*a*b$");
  EXPECT_FALSE(pattern->found_in(std::u16string(20000, u'a')));
}

}  // namespace kx
