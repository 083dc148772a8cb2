// Text services beside ICU called directly.
#include <unicode/ucol.h>
#include <unicode/ustring.h>

#include <algorithm>
#include <random>
#include <vector>

#include "bench/bench.h"
#include "platform/text/text.h"

using namespace kx;

namespace {

constexpr size_t count = 1'000'000;

// Makes 4096 texts of the start and 4 to 15 random letters. The seed is fixed, so each run
// compares the same texts.
std::vector<std::u16string> words(std::u16string_view letters, std::u16string_view start) {
  std::mt19937 random(1);
  std::vector<std::u16string> result(4096, std::u16string(start));
  for (std::u16string& word : result) {
    for (int n = 4 + random() % 12; n; --n) word += letters[random() % letters.size()];
  }
  return result;
}

// The returned work refers to the texts without copying them, so they have to outlive it; the
// comparison itself is copied.
template <class Compare>
auto each_pair(const std::vector<std::u16string>& texts, Compare compare) {
  return [&texts, compare] {
    long long sum = 0;
    // The two indexes never meet: they would need 6 * i + 1 to be a multiple of 4096, and that is
    // odd. For i = 1 they are 7 and 14.
    for (size_t i = 0; i < count; ++i) sum += compare(texts[i * 7 % 4096], texts[(i * 13 + 1) % 4096]);
    keep(sum);
  };
}

void compare_words(const char* what, const std::vector<std::u16string>& texts) {
  UErrorCode status = U_ZERO_ERROR;
  // Static, so it is opened once for all calls and the lambda below can use it without a capture.
  static UCollator* collator = ucol_open("root", &status);
  compare(what, count, each_pair(texts, [](auto& a, auto& b) { return compare_text(a, b); }), "ICU",
          each_pair(texts,
                    [](auto& a, auto& b) { return ucol_strcoll(collator, a.data(), a.size(), b.data(), b.size()); }));
}

}  // namespace

int main() {
  const std::u16string_view ascii = u"abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ0123456789 _";
  auto plain = words(ascii, u""), prefixed = words(ascii, u"customer_number_");
  auto cased = words(u"aA", u""), umlauts = words(u"abcdefghäöüéß", u""), greek = words(u"αβγδεζηθικλμ", u"");
  compare_words("order, ASCII", plain);
  compare_words("order, ASCII after a common start", prefixed);
  compare_words("order, ASCII that differs in case", cased);
  compare_words("order, Latin with accents", umlauts);
  compare_words("order, Greek", greek);

  // Equal letters in storage of their own, so that no comparison can be settled by the address
  // alone.
  auto copies = prefixed;
  compare(
      "equality of equal texts", count,
      [&] {
        long long sum = 0;
        for (size_t i = 0; i < count; ++i) sum += equal_text(prefixed[i % 4096], copies[i % 4096]);
        keep(sum);
      },
      "std ==",
      [&] {
        long long sum = 0;
        for (size_t i = 0; i < count; ++i) sum += prefixed[i % 4096] == copies[i % 4096];
        keep(sum);
      });
  compare("equality of different texts", count, each_pair(prefixed, [](auto& a, auto& b) { return equal_text(a, b); }),
          "std ==", each_pair(prefixed, [](auto& a, auto& b) { return a == b; }));
  // Only after the tests of equality, which need exact copies. From here on the copies differ from
  // their originals in case.
  for (std::u16string& copy : copies) upper_in_place(copy);
  compare(
      "names that differ in case only", count,
      [&] {
        long long sum = 0;
        for (size_t i = 0; i < count; ++i) sum += same_name(prefixed[i % 4096], copies[i % 4096]);
        keep(sum);
      },
      "ICU",
      [&] {
        long long sum = 0;
        for (size_t i = 0; i < count; ++i) {
          // u_strcasecmp takes texts that end in a null, hence c_str, and gives 0 for a match,
          // which counts here as 1 like a true from same_name.
          sum += u_strcasecmp(prefixed[i % 4096].c_str(), copies[i % 4096].c_str(), U_FOLD_CASE_DEFAULT) == 0;
        }
        keep(sum);
      });
  // The longest word has 16 + 15 = 31 letters, so it fits.
  char16_t buffer[64];
  compare(
      "upper case", count,
      [&] {
        for (size_t i = 0; i < count; ++i) {
          const std::u16string& word = prefixed[i % 4096];
          // Our function changes the text where it stands, so each pass needs a new copy, and its
          // cost is part of the measured time. ICU reads the word and writes the buffer in one
          // call.
          word.copy(buffer, word.size());
          upper_in_place({buffer, word.size()});
        }
        keep(buffer[0]);
      },
      "ICU",
      [&] {
        UErrorCode status = U_ZERO_ERROR;
        for (size_t i = 0; i < count; ++i) {
          const std::u16string& word = prefixed[i % 4096];
          u_strToUpper(buffer, std::size(buffer), word.data(), word.size(), "", &status);
        }
        keep(buffer[0]);
      });
}
