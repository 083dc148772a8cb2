// Settings split into tokens.
#include <gtest/gtest.h>

#include "platform/text/text.h"

namespace kx {

TEST(TextScanner, SplitsSettings) {
  using T = TextToken;
  struct {
    T::Kind kind;
    std::u16string_view text;
  } expected[] = {
      {T::word, u"Log"},
      {T::symbol, u"="},
      {T::quoted, u"my \"trace\""},
      {T::symbol, u","},
      {T::word, u"host"},
      {T::symbol, u"="},
      {T::word, u"10.0.0.1:80"},
      {T::symbol, u","},
      {T::word, u"Größe"},
      {T::symbol, u"="},
      {T::number, u"-5"},
      {T::number, u"+7"},
      {T::symbol, u"+"},
      {T::word, u"x"},
      {T::word, u"4k"},
      {T::symbol, u"'"},
      {T::word, u"open"},
      {T::end, u""},
      {T::end, u""},
  };
  TextScanner scanner(u" Log = 'my \"trace\"',host=10.0.0.1:80,\tGröße=-5 +7 +x 4k 'open ");
  for (auto& e : expected) {
    TextToken token = scanner.next();
    EXPECT_EQ(token.kind, e.kind) << to_utf8(e.text);
    EXPECT_EQ(token.text, e.text);
  }
}

}  // namespace kx
