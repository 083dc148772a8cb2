// Encodings and code pages.
#include <gtest/gtest.h>

#include <cstdlib>

#include "platform/text/text.h"

using namespace std::string_literals;

namespace kx {

struct CodePage {  // for one test; the rest run with UTF-8
  explicit CodePage(const char* name) { EXPECT_TRUE(set_ansi_code_page(name)) << name; }
  ~CodePage() { set_ansi_code_page("UTF-8"); }
};

TEST(TextEncoding, Utf8BothWays) {
  struct {
    std::string bytes;
    std::u16string text;
    bool valid;
  } cases[] = {
      {"", u"", true},
      {"plain text of more than eight bytes, ä, € and 😀", u"plain text of more than eight bytes, ä, € and 😀", true},
      {"\xED\x95\x9C\xF4\x8F\xBF\xBF", u"한\xDBFF\xDFFF", true},
      {"a\x80z", u"a\xFFFDz", false},                  // a trail byte alone
      {"\xC0\xAF", u"\xFFFD\xFFFD", false},            // an overlong "/"
      {"\xED\xA0\x80", u"\xFFFD\xFFFD\xFFFD", false},  // a surrogate
      {"\xF0\x9F\x98", u"\xFFFD", false},              // cut short at the end
      {"\xE2\x82z", u"\xFFFDz", false},                // cut short by a letter
      {"\xF5\x80", u"\xFFFD\xFFFD", false},
  };
  for (auto& c : cases) {
    EXPECT_EQ(to_utf16(c.bytes), c.text);
    EXPECT_EQ(is_utf8(c.bytes), c.valid);
    if (c.valid) {
      EXPECT_EQ(to_utf8(c.text), c.bytes);
    }
  }
  EXPECT_EQ(to_utf8(u"a\xD83D"), "a\xEF\xBF\xBD");
  EXPECT_EQ(to_utf8(u"\xDE00\xD83Dz"), "\xEF\xBF\xBD\xEF\xBF\xBDz");
}

TEST(TextEncoding, CodePages) {
  EXPECT_FALSE(set_ansi_code_page("no such page"));
  {
    CodePage western("1252");
    EXPECT_EQ(ansi_code_page(), "ibm-5348_P100-1997");
    EXPECT_EQ(to_ansi(u"Größe 5 €"), "Gr\xF6\xDF"
                                     "e 5 \x80");
    EXPECT_EQ(to_ansi(u"Ω"), std::nullopt);
    EXPECT_EQ(from_ansi("Gr\xF6\xDF"
                        "e 5 \x80"),
              u"Größe 5 €");
  }
  CodePage japanese("Shift_JIS");
  EXPECT_EQ(to_ansi(u"日a"), "\x93\xFA"
                             "a");
  size_t used;
  EXPECT_EQ(from_ansi("a\x93\xFA\x93", &used), u"a日");  // half a character at the end
  EXPECT_EQ(used, 3u);
}

TEST(TextEncoding, ForeignTextKeepsOrReplacesBadBytes) {
  unsetenv("KX_REPLACE_ERRCHAR");
  EXPECT_EQ(from_foreign_ansi("ab\xFF"
                              "cd\xFE"),
            u"ab");
  setenv("KX_REPLACE_ERRCHAR", "True", 1);
  EXPECT_EQ(from_foreign_ansi("ab\xFF"
                              "cd\xFE"),
            u"ab?cd?");
  unsetenv("KX_REPLACE_ERRCHAR");
}

TEST(TextEncoding, BlobsOfEveryEncoding) {
  EXPECT_EQ(encode(u"aé", Encoding::utf16le), "a\0\xE9\0"s);
  EXPECT_EQ(encode(u"aé", Encoding::utf16be), "\0a\0\xE9"s);
  EXPECT_EQ(encode(u"aé", Encoding::utf8), "a\xC3\xA9");
  EXPECT_EQ(encode(u"\xD800", Encoding::ansi), std::nullopt);
  EXPECT_EQ(encode(u"a", Encoding(9)), std::nullopt);
  EXPECT_EQ(decode("\xFF\xFE"
                   "a\0b\0\0\0c\0"s,
                   Encoding::utf16le),
            u"ab");
  EXPECT_EQ(decode("a\0b"s, Encoding::utf16le), u"a");  // an odd last byte is dropped
  EXPECT_EQ(decode("\xFE\xFF\0A"s, Encoding::utf16be), u"A");
  EXPECT_EQ(encode(u"a\uFEFF", Encoding::utf16be), "\0a\xFE\xFF"s);
  EXPECT_EQ(decode("\0a\xFE\xFF\xFF\xFE"s, Encoding::utf16be), u"a\uFEFF\uFEFF");  // the last as it once was written
  EXPECT_EQ(decode("\xEF\xBB\xBF\xC3\xA9", Encoding::utf8), u"é");
}

// Views without any memory behind them are empty texts everywhere.
TEST(TextEncoding, EmptyViews) {
  CodePage western("1252");
  const std::u16string_view none;
  EXPECT_EQ(to_utf8(none) + *to_ansi(none) + *encode(none, Encoding::utf16be), "");
  EXPECT_EQ(to_utf16({}) + from_ansi({}) + decode({}, Encoding::utf16le) + to_upper(none) + format_text(none), u"");
  EXPECT_TRUE(same_name(none, u"") && equal_text(none, u"") && equal_text(none, u"\u0001") && !is_number(none));
  EXPECT_EQ(hash_name(none), hash_name(u""));
  EXPECT_LT(compare_text(none, u"\u4E00"), 0);
}

}  // namespace kx
