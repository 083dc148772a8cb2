// Case and names.
#include <gtest/gtest.h>

#include <unordered_map>

#include "platform/text/text.h"

namespace kx {

TEST(TextCase, MapsUnitByUnit) {
  EXPECT_EQ(to_upper(u"a-z {äöüßÿ} µ ж"), u"A-Z {ÄÖÜßŸ} Μ Ж");
  EXPECT_EQ(to_lower(u"A-Z [@`ÄÖÜẞ] Σ Ж"), u"a-z [@`äöüß] σ ж");
  // The Kelvin sign and the dotted and dotless i never turn into ASCII letters.
  EXPECT_EQ(to_lower(u"\u212A \u0130"), u"\u212A \u0130");
  EXPECT_EQ(to_upper(u"\u0131 \u017F"), u"\u0131 \u017F");
}

TEST(TextCase, TextsRunAsTheirFirstLetterDoes) {
  for (const auto* text : {u"הדפסה (F5)...", u"12 הזמנות", u"&مر PDF"}) EXPECT_TRUE(runs_from_right(text));
  for (const auto* text : {u"Print for כהן...", u"(日本) כהן", u"-12", u""}) EXPECT_FALSE(runs_from_right(text));
}

TEST(TextCase, NamesIgnoreCase) {
  struct {
    std::u16string_view a, b;
    bool same;
  } cases[] = {
      {u"", u"", true},           {u"W_Main", u"w_mAIN", true},       {u"of_größe_1", u"OF_GRÖßE_1", true},
      {u"abcd", u"abcde", false}, {u"abcdefgh", u"abcdefgx", false},  {u"a@", u"a`", false},
      {u"x[", u"x{", false},      {u"kelvin", u"\u212Aelvin", false},
  };
  for (auto& c : cases) {
    EXPECT_EQ(same_name(c.a, c.b), c.same) << to_utf8(c.a);
    EXPECT_EQ(compare_names(c.a, c.b) == 0, c.same) << to_utf8(c.a);
    if (c.same) {
      EXPECT_EQ(hash_name(c.a), hash_name(c.b)) << to_utf8(c.a);
    }
  }
  EXPECT_LT(compare_names(u"a_b", u"AAB"), 0);  // "_" stands before the letters
  std::unordered_map<std::u16string, int, NameHash, NameEqual> map{{u"Of_Init", 7}};
  EXPECT_EQ(map.find(std::u16string_view(u"OF_INIT"))->second, 7);
}

}  // namespace kx
