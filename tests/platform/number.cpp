// Decimals: tables of cases, and random ones beside schoolbook arithmetic on digits.
#include <gtest/gtest.h>

#include "platform/number/number.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <random>

#include "platform/number/floating.h"

namespace kx {
namespace {

// Checks decimal arithmetic, rounding, reading, conversion and stored form with fixed cases, then
// compares random calculations with a second implementation that works digit by digit. calculate
// runs the library's operation and on_paper the slow one; both end in text, with "overflow" for a
// result that doesn't fit, so the two can be compared directly. In Digits the lowest digit comes
// first, no zeros stay on top, and zero is empty; less and quotient rely on this.
Decimal dec(std::string_view text) {
  Decimal result{};
  EXPECT_TRUE(dec_from_string(result, text)) << text;
  return result;
}

using Operation = bool (*)(Decimal&, const Decimal&, const Decimal&);

// The result starts as 77, so an operation that fails without setting it to zero is noticed. The
// operation must be one of the six characters, or run stays null.
std::string calculate(const Decimal& a, char operation, const Decimal& b) {
  Decimal result = dec_from_longlong(77);
  Operation run = nullptr;
  switch (operation) {
    case '+': run = dec_add; break;
    case '-': run = dec_sub; break;
    case '*': run = dec_mul; break;
    case '/': run = dec_div; break;
    case '%': run = dec_mod; break;
    case '^': run = dec_pow; break;
  }
  const bool fits = run(result, a, b);
  EXPECT_TRUE(dec_valid(result));
  EXPECT_TRUE(fits || result.is_zero());
  return fits ? dec_to_ascii(result) : "overflow";
}

TEST(Decimal, Arithmetic) {
  // Results hold up to 28 digits and 30 places. 28 nines plus 0.4 round back to the nines, but
  // plus 0.5 they would become 10^28 with 29 digits, which is an overflow.
  const struct {
    const char* a;
    char operation;
    const char *b, *result;
  } cases[] = {
      {"1.50", '+', "1.5", "3.00"},
      {"0.1", '+', "-0.10", "0.00"},
      {"-5", '-', "-7.25", "2.25"},
      {"9999999999999999999999999999", '+', "0.4", "9999999999999999999999999999"},
      {"9999999999999999999999999999", '+', "0.5", "overflow"},
      {"999999999999999999999999999.9", '+', "0.05", "1000000000000000000000000000"},
      {"-9999999999999999999999999999", '-', "1", "overflow"},
      {"1.5", '*', "-2.0", "-3.00"},
      {"100000000000000", '*', "100000000000000", "overflow"},
      {"0.000000000000001", '*', "0.0000000000000005", "0.000000000000000000000000000001"},
      {"10.00", '/', "4", "2.50"},
      {"1", '/', "3", "0.3333333333333333333333333333"},
      {"-2", '/', "3", "-0.6666666666666666666666666667"},
      {"1", '/', "0.0000000000000000000000000001", "overflow"},
      {"1", '/', "0", "overflow"},
      {"7", '/', "3.50", "2"},
      {"0", '/', "7.1", "0"},
      {"0", '/', "0.000000000000000000000000000001", "0"},
      {"-7.5", '%', "2", "-1.5"},
      {"7", '%', "-0.25", "0.00"},
      {"1e27", '%', "0.0000000007", "0.0000000003"},
      {"1.05", '^', "2", "1.1025"},
      {"2", '^', "-2", "0.25"},
      {"0.5", '^', "-90", "1237940039285380274899124224"},
      {"-2", '^', "3", "-8"},
      {"0", '^', "0", "1"},
      {"0", '^', "-1", "overflow"},
      {"10", '^', "28", "overflow"},
      {"10", '^', "-40", "0"},
      {"-8", '^', "0.5", "overflow"},
      {"2.25", '^', "0.5", "1.50000000000000000"},
      {"4.736651", '^', "-1.89", "0.0528882356265831913"},
      {"10", '^', "25.5", "31622776601683793319988935"},
      {"1.05", '^', "30", "4.321942375150662009157288199"},
      {"15241.50739225", '^', "1.5", "1881663.15737131213"},       // exactly a half
      {"1.00000000000000001", '^', "0.5", "1.00000000000000000"},  // a little less
      {"0.999999999999999998", '^', "0.25", "0.999999999999999999"},
      {"0.00", '^', "2.5", "0.00000000000000000"},
  };
  // Compared as text, so the number of places counts too: 3.00 is not 3.
  for (const auto& c : cases)
    EXPECT_EQ(calculate(dec(c.a), c.operation, dec(c.b)), c.result) << c.a << c.operation << c.b;
}

// Rounding takes a half away from zero and truncating goes towards zero, so -2.345 gives -2.35 and
// -2.34. Missing places are filled with zeros, but the last case has no room for more digits and
// stays as it is.
TEST(Decimal, RoundsToPlaces) {
  const struct {
    const char* value;
    int places;
    const char *rounded, *cut;
  } cases[] = {
      {"2.345", 2, "2.35", "2.34"},
      {"-2.345", 2, "-2.35", "-2.34"},
      {"0.4", 0, "0", "0"},
      {"-0.5", 0, "-1", "0"},
      {"12.5", 2, "12.50", "12.50"},
      {"999.995", 2, "1000.00", "999.99"},
      {"0", 3, "0.000", "0.000"},
      {"9999999999999999999999999.999", 30, "9999999999999999999999999.999", "9999999999999999999999999.999"},
  };
  for (const auto& c : cases) {
    Decimal rounded, cut;
    ASSERT_TRUE(dec_round(rounded, dec(c.value), c.places) && dec_truncate(cut, dec(c.value), c.places));
    EXPECT_EQ(dec_to_ascii(rounded), c.rounded);
    EXPECT_EQ(dec_to_ascii(cut), c.cut);
  }
  Decimal result;
  // -1 and 31 lie just outside the places allowed, 0 to 30.
  EXPECT_FALSE(dec_round(result, dec("1.5"), -1));
  EXPECT_FALSE(dec_truncate(result, dec("1.5"), 31));
}

TEST(Decimal, ReadsText) {
  // An empty result means that the text must be refused. What counts is the value after rounding:
  // 0e99 is zero and a huge negative exponent gives 0, but 1e28 needs 29 digits.
  const struct {
    const char *text, *result;
    // clang-format off
  } cases[] = {
      {" +012.50 ", "12.50"}, {".5", "0.5"},  {"5.", "5"},  {"-0", "0"}, {"1.5e3", "1500"}, {"25E-4", "0.0025"},
      {"12345678901234567890123456789.5", ""}, {"9999999999999999999999999999.4999", "9999999999999999999999999999"},
      {"1e-99999999999999999999", "0"},        {"0e99", "0"},       {"1e28", ""},
      {"", ""}, {".", ""}, {"-", ""}, {"1e", ""}, {"1 2", ""}, {"1,5", ""}, {"0x1", ""}, {"nan", ""},
  };
  // clang-format on
  for (const auto& c : cases) {
    Decimal result;
    const std::string_view text = c.text;
    const bool read = dec_from_string(result, text);
    EXPECT_EQ(read ? dec_to_ascii(result) : "", c.result) << c.text;
    // The UTF-16 reader must accept and refuse the same texts. Copying char by char is enough, as
    // the cases are ASCII.
    EXPECT_EQ(dec_from_string(result, std::u16string(text.begin(), text.end())), read);
  }
}

TEST(Decimal, ConvertsNumbers) {
  const struct {
    double value;
    // A double becomes the shortest decimal that reads back as the same double: 0.1 gives 0.1 and
    // not its long binary expansion, while 0.1 + 0.2 keeps its final 4, being another double.
    const char* text;
  } doubles[] = {{0.1, "0.1"},
                 {-1234.56, "-1234.56"},
                 {1.0 / 3, "0.3333333333333333"},
                 {0.29, "0.29"},
                 {1e22, "10000000000000000000000"},
                 {1.005, "1.005"},
                 {-0.0, "0"},
                 {0.1 + 0.2, "0.30000000000000004"}};
  for (const auto& c : doubles) {
    Decimal result;
    ASSERT_TRUE(dec_from_double(result, c.value));
    EXPECT_EQ(dec_to_ascii(result), c.text);
    EXPECT_EQ(dec_to_double(result), c.value);
  }
  // 1.1 * 3 comes out as 3.3000000000000003 and must become 3.3. 2.0 / 3 has no short number close
  // by and stays. EXPECT_EQ compares exactly, without tolerance.
  const struct {
    double value, meant;
  } calculated[] = {{1.1 * 3, 3.3},       {2.30 * 0.05, 0.115},
                    {-(0.1 + 0.2), -0.3}, {6900334675.844999, 6900334675.845},  // half a cent
                    {2.0 / 3, 2.0 / 3},   {4000000000000002, 4000000000000002},
                    {1e-20, 1e-20},       {-0.0, 0}};
  for (const auto& c : calculated) EXPECT_EQ(without_noise(c.value), c.meant);
  EXPECT_EQ(sum_without_noise(4984621.489999999), 4984621.49);
  // A plain cast of float(9.8) to double gives 9.80000019..., but widened must find the 9.8 that
  // was meant.
  for (const double price : {0.0, -19.99, 9.8, 1e10, 123456.79, 1e-7, 16777216.0})
    EXPECT_EQ(widened(float(price)), price);
  EXPECT_EQ(widened(std::numeric_limits<float>::infinity()), std::numeric_limits<double>::infinity());

  Decimal result;
  EXPECT_TRUE(dec_from_real(result, 0.1f));
  EXPECT_EQ(dec_to_ascii(result), "0.1");
  EXPECT_EQ(dec_to_real(result), 0.1f);
  for (double wrong : {1e28, -std::numeric_limits<double>::infinity(), std::nan("")})
    EXPECT_FALSE(dec_from_double(result, wrong));

  // The fraction is dropped towards zero. Beyond 64 bits only the low ones remain, so the next
  // case gives 5.
  EXPECT_EQ(dec_to_longlong(dec("-2.9")), -2);
  EXPECT_EQ(dec_to_longlong(dec("18446744073709551621")), 5);  // 2^64 + 5
  // The smallest value is the hard one: its magnitude, 2^63, doesn't fit into an int64_t.
  for (int64_t whole : {std::numeric_limits<int64_t>::min(), std::numeric_limits<int64_t>::max()})
    EXPECT_EQ(dec_to_longlong(dec_from_longlong(whole)), whole);
}

TEST(Decimal, StoredBytes) {
  const Decimal value = dec("-1234567890123456789012345.678");
  // Word 0 holds the sign in its top bit and the highest 15 bits of the digits, word 1 the places,
  // and words 2 to 6 the rest of the digits with the lowest first. That makes 95 bits, and 10^28
  // needs 94.
  uint16_t words[8];
  std::memcpy(words, &value, sizeof words);
  EXPECT_EQ(words[0] >> 15, 1);
  EXPECT_EQ(words[1], 3);
  EXPECT_EQ(words[7], 0);
  uint128 digits = words[0] & 0x7FFF;
  // Runs from word 6 down to word 2, as word 0 has already given the highest bits.
  for (int i = 6; i >= 2; --i) digits = digits << 16 | words[i];
  EXPECT_TRUE(digits == value.digits());

  // Bytes that are no decimal harm nobody.
  Decimal foreign{~uint64_t(0), ~uint64_t(0)}, result;
  EXPECT_FALSE(dec_valid(foreign));
  // The results aren't compared with anything: the calls only have to return, whichever side the
  // foreign value is on.
  for (Operation run : {&dec_add, &dec_sub, &dec_mul, &dec_div, &dec_mod, &dec_pow}) {
    run(result, foreign, value);
    run(result, value, foreign);
  }
  dec_round(result, foreign, 2);
  EXPECT_LT(dec_to_ascii(foreign).size(), 40u);
}

// ---- Numbers as their digits, the lowest first, calculated as on paper.

using Digits = std::vector<int>;

void trim(Digits& a) {
  while (!a.empty() && a.back() == 0) a.pop_back();
}
Digits digits_of(uint128 value) {
  Digits result;
  for (; value != 0; value /= 10) result.push_back(int(value % 10));
  return result;
}
// Multiplies by a power of ten. Zero must stay empty, or it would no longer be trimmed.
Digits shifted(Digits a, int places) {
  if (!a.empty()) a.insert(a.begin(), size_t(places), 0);
  return a;
}
// The longer number is the greater one, which holds only while both are trimmed: {5, 0} would
// otherwise beat {7}. At equal length the digits are compared from the top.
bool less(const Digits& a, const Digits& b) {
  if (a.size() != b.size()) return a.size() < b.size();
  return std::lexicographical_compare(a.rbegin(), a.rend(), b.rbegin(), b.rend());
}
// Adds with sign 1 and subtracts with -1. To subtract, a must not be less than b, or the last
// borrow is lost. 12 - 5: 2 - 5 is -3, which becomes 7 with a borrow, then 1 - 1 is 0 and is
// trimmed.
Digits sum(Digits a, const Digits& b, int sign) {
  a.resize(std::max(a.size(), b.size()) + 1);
  for (size_t i = 0, carry = 0; i < a.size(); ++i) {
    const int digit = a[i] + sign * (int(carry) + (i < b.size() ? b[i] : 0));
    carry = digit < 0 || digit > 9;
    a[i] = digit - (digit > 9 ? 10 : digit < 0 ? -10 : 0);
  }
  trim(a);
  return a;
}
Digits product(const Digits& a, const Digits& b) {
  Digits result(a.size() + b.size() + 1);
  for (size_t i = 0; i < a.size(); ++i)
    for (size_t j = 0, carry = 0; j < b.size() || carry; ++j) {
      const int digit = result[i + j] + int(carry) + (j < b.size() ? a[i] * b[j] : 0);
      result[i + j] = digit % 10;
      carry = size_t(digit / 10);
    }
  trim(result);
  return result;
}
// Long division from the highest digit down. 17 / 5: 1 is too small, then 17 takes 5 three times
// and leaves 2 in rest. b must not be zero, as nothing is less than an empty number and the
// subtraction would never end.
Digits quotient(const Digits& a, const Digits& b, Digits& rest) {
  Digits result(a.size());
  rest.clear();
  for (size_t i = a.size(); i-- > 0;) {
    rest.insert(rest.begin(), a[i]);
    trim(rest);
    for (; !less(rest, b); ++result[i]) rest = sum(rest, b, -1);
  }
  trim(result);
  return result;
}

std::string rounded(bool negative, int places, Digits digits) {
  // The fewest digits to drop so that at most 30 places and 28 digits remain.
  int drop = std::max({0, places - 30, int(digits.size()) - 28});
  for (;; ++drop) {
    // Only digits behind the point may go. Dropping more would change the size of the number.
    if (drop > places) return "overflow";
    Digits kept(digits.begin() + std::min<size_t>(size_t(drop), digits.size()), digits.end());
    // Looks at the original digits each time, so nothing is rounded twice. If all digits are
    // dropped, the highest still decides: 0.5 without places becomes 1.
    if (drop > 0 && size_t(drop) <= digits.size() && digits[size_t(drop) - 1] >= 5) kept = sum(kept, {1}, 1);
    // Rounding up can add a digit: 28 nines and a 5 behind them become 10^28, so one more digit
    // would have to go.
    if (kept.size() > 28) continue;
    uint128 value = 0;
    for (size_t i = kept.size(); i-- > 0;) value = value * 10 + uint128(kept[i]);
    return dec_to_ascii(Decimal::make(negative, places - drop, value));
  }
}

std::string on_paper(const Decimal& a, char operation, const Decimal& b) {
  const int places = std::max(a.places(), b.places());
  const Digits x = digits_of(a.digits()), y = digits_of(b.digits());
  if (operation == '*') return rounded(a.negative() != b.negative(), a.places() + b.places(), product(x, y));
  // Both numbers get the same places, so they can be treated as whole ones: 1.5 and 0.25 become
  // 150 and 25. A product needs no such step, as its places simply add up.
  const Digits left = shifted(x, places - a.places()), right = shifted(y, places - b.places());
  Digits rest;
  if (operation == '%' || operation == '/') {
    if (y.empty()) return "overflow";
    if (operation == '%') {
      quotient(left, right, rest);
      // The remainder has the sign of the left number: -7.5 % 2 is calculated as 75 % 20 = 15 and
      // gives -1.5.
      return rounded(a.negative(), places, rest);
    }
    // The 60 extra digits make 60 places. At most 30 of them are kept and the first one dropped
    // decides the rounding, so the rest of the division doesn't matter.
    return rounded(a.negative() != b.negative(), 60, quotient(shifted(left, 60), right, rest));
  }
  // Subtracting is adding with b's sign turned round.
  const bool b_negative = b.negative() != (operation == '-');
  if (a.negative() == b_negative) return rounded(b_negative, places, sum(left, right, 1));
  // With different signs the smaller is taken from the greater, as sum can't go below zero, and
  // the greater gives its sign.
  return less(left, right) ? rounded(b_negative, places, sum(right, left, -1))
                           : rounded(a.negative(), places, sum(left, right, -1));
}

std::string without_zeros(std::string text) {
  // Without this check 100 would become 1. "overflow" passes unchanged, too.
  if (text.find('.') == std::string::npos) return text;
  text.erase(text.find_last_not_of('0') + 1);
  if (text.back() == '.') text.pop_back();
  return text;
}

TEST(Decimal, RandomNumbersAgreeWithPaper) {
  std::mt19937_64 random(20240305);
  const auto number = [&] {
    uint128 limit = 1;
    // The limit is a power of ten from 1 to 10^28, so short numbers come up as often as long ones.
    for (uint64_t size = random() % 29; size > 0; --size) limit *= 10;
    uint128 digits = (uint128(random()) << 64 | random()) % limit;
    // One in eight lies at most 3 below the limit, where nines cause carries and overflows. The
    // last remainder keeps a limit of 1 from going below zero.
    if (random() % 8 == 0) digits = limit - 1 - random() % 3 % uint64_t(limit);
    return Decimal::make(random() & 1, int(random() % 4 ? random() % 5 : random() % 31), digits);
  };
  for (int i = 0; i < 2000; ++i) {
    const Decimal a = number(), b = number();
    for (char operation : {'+', '-', '*', '/', '%'}) {
      std::string mine = calculate(a, operation, b), paper = on_paper(a, operation, b);
      // Paper fills a quotient with zeros up to the digits allowed, 1 / 4 being 0.25000..., so
      // only the values are compared here.
      if (operation == '/') {
        mine = without_zeros(mine);
        paper = without_zeros(paper);
      }
      ASSERT_EQ(mine, paper) << dec_to_ascii(a) << ' ' << operation << ' ' << dec_to_ascii(b);
    }
    Decimal difference;
    // A difference that overflows or rounds to zero says nothing about the order.
    if (dec_sub(difference, a, b) && !difference.is_zero()) {
      ASSERT_EQ(dec_compare(a, b), difference.negative() ? -1 : 1);
    }
    ASSERT_EQ(dec_compare(dec(dec_to_ascii(a)), a), 0);
  }
}

}  // namespace
}  // namespace kx
