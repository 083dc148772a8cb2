// What numbers and dates look like in the country that the environment names.
#include <gtest/gtest.h>

#include "platform/format/country.h"

#include <unicode/uloc.h>

#include <cstdlib>
#include <map>

#include "platform/text/text.h"

namespace kx {
namespace {

using namespace std::string_literals;

const DateTime monday{.year = 127, .month = 4, .day = 3};  // 3 May 2027

// Runs with these variables of the environment, and settings made from them.
class Country {
 public:
  explicit Country(const std::map<std::string, std::string>& variables) {
    for (const char* name : {"LC_ALL", "LC_NUMERIC", "LC_MONETARY", "LC_TIME", "LC_PAPER", "LC_MEASUREMENT", "LANG"}) {
      const char* value = std::getenv(name);
      before_[name] = value ? value : "";
      ::unsetenv(name);
    }
    for (const auto& [name, value] : variables) ::setenv(name.c_str(), value.c_str(), 1);
    set_display_settings(country_settings());
  }
  ~Country() {
    for (const auto& [name, value] : before_) ::setenv(name.c_str(), value.c_str(), 1);
    set_display_settings({});
  }

  std::u16string number(const char16_t* format, double value) const {
    std::u16string text;
    format_double(text, compile_number_format(format).value(), value);
    return text;
  }
  std::u16string date(const char16_t* format, const DateTime& value = monday) const {
    std::u16string text;
    format_datetime(text, compile_datetime_format(format).value(), value);
    return text;
  }

 private:
  std::map<std::string, std::string> before_;
};

// "mar" is short for Tuesday in Spanish, and for March.
TEST(Country, ReadsTheDatesThatItWrites) {
  for (const char* where : {"es_ES.UTF-8", "fr_FR.UTF-8", "de_DE.UTF-8", "en_US.UTF-8"}) {
    const std::map<std::string, std::string> variables{{"LC_ALL", where}};
    const Country country(variables);
    const std::u16string numbers = display_settings().short_date;
    for (int month = 1; month <= 12; ++month) {
      DateTime first;
      datetime_set(first, 2027, month, 1);
      for (int i = 0; i < 7; ++i) {
        const DateTime day = date_add_days(first, i);
        for (const std::u16string& format : {u"mmm d, yyyy"s, u"ddd d mmm yyyy"s, u"ddd " + numbers}) {
          const std::u16string text = country.date(format.c_str(), day);
          DateTime read;
          EXPECT_TRUE(datetime_parse(read, text, DateKind::date)) << where << ' ' << to_utf8(text);
          EXPECT_EQ(country.date(u"yyyy-mm-dd", read), country.date(u"yyyy-mm-dd", day))
              << where << ' ' << to_utf8(text);
        }
      }
    }
  }
}

TEST(Country, GroupsDigitsAsPeopleThereDo) {
  const std::map<std::string, std::string> india{{"LC_ALL", "en_IN.UTF-8"}};
  const Country country(india);
  EXPECT_EQ(to_utf8(country.number(u"#,##0.00", 12345678.5)), "1,23,45,678.50");
  EXPECT_EQ(to_utf8(country.number(u"[currency]", 1234567)), "₹12,34,567.00");
}

TEST(Country, ShowsWhatPeopleThereWrite) {
  const struct {
    std::map<std::string, std::string> variables;
    const char* text;
    int first_weekday;
    bool letter, centimetres;
  } cases[] = {
      {{{"LC_ALL", "C.UTF-8"}}, "1,234.50 ($1,234.50) 5/3/2027 Monday, May 3, 2027; May Mon", 0, false, false},
      {{{"LANG", "en_US.UTF-8"}}, "1,234.50 ($1,234.50) 5/3/2027 Monday, May 3, 2027; May Mon", 6, true, false},
      {{{"LC_ALL", "de_DE.UTF-8"}, {"LANG", "en_US.UTF-8"}},
       "1.234,50 -1.234,50 € 03.05.2027 Montag, 3. Mai 2027; Mai Mo",
       0,
       false,
       true},
      {{{"LC_ALL", "de_AT.UTF-8"}}, "1.234,50 -€ 1.234,50 03.05.2027 Montag, 3. Mai 2027; Mai Mo", 0, false, true},
      {{{"LC_ALL", "pl_PL"}}, "1 234,50 -1 234,50 zł 3.05.2027 poniedziałek, 3 maja 2027; maj pon", 0, false, true},
      {{{"LC_ALL", "ko_KR.UTF-8"}}, "1,234.50 -₩1,235 2027.5.3 2027년 5월 3일 월요일; 5월 월", 6, false, true},
      {{{"LANG", "en_US.UTF-8"}, {"LC_TIME", "de_CH.UTF-8"}, {"LC_PAPER", "de_CH.UTF-8"}},
       "1,234.50 ($1,234.50) 03.05.2027 Montag, 3. Mai 2027; Mai Mo",
       0,
       false,
       false},
  };
  for (const auto& c : cases) {
    const Country country(c.variables);
    std::string text = to_utf8(country.number(u"#,##0.00", 1234.5) + u' ' + country.number(u"[currency]", -1234.5) +
                               u' ' + country.date(u"[shortdate]") + u' ' + country.date(u"[longdate]") + u"; " +
                               country.date(u"mmmm") + u' ' + country.date(u"ddd"));
    for (size_t at; (at = text.find("\u00A0")) != text.npos;) text.replace(at, 2, " ");
    EXPECT_EQ(text, c.text);
    EXPECT_EQ(country_first_weekday(), c.first_weekday) << c.text;
    EXPECT_EQ(country_uses_letter(), c.letter) << c.text;
    EXPECT_EQ(country_uses_centimetres(), c.centimetres) << c.text;
  }
}

TEST(Country, HeadsTheDaysOfAMonth) {
  const std::tuple<const char*, const char*, const char*> cases[] = {
      {"C", "May 2027", "Su Mo"}, {"ja_JP.UTF-8", "2027年5月", "日 月"}, {"ar_EG.UTF-8", "مايو 2027", "ح ن"}};
  for (const auto& [locale, title, days] : cases) {
    const Country country({{"LC_ALL", std::string(locale)}});
    EXPECT_EQ(to_utf8(country.date(country_month_format().c_str())), title);
    const auto& names = display_settings().shortest_days;
    EXPECT_EQ(to_utf8(names[0] + u' ' + names[1]), days);
  }
}

TEST(Country, ReadsTheDatesThatItShows) {
  constexpr std::string_view with_words = " de_DE fr_FR es_ES it_IT nl_NL pl_PL cs_CZ ru_RU el_GR tr_TR sv_SE hu_HU ";
  for (int32_t i = 0; i < uloc_countAvailable(); ++i) {
    const std::string locale = uloc_getAvailable(i);
    const Country country({{"LC_ALL", locale + ".UTF-8"}});
    std::vector<const char16_t*> formats = {u"[shortdate]"};
    if (with_words.find(" " + locale + " ") != with_words.npos)
      formats.insert(formats.end(), {u"d-mmm-yyyy", u"d mmmm yyyy", u"dddd, d. mmmm yyyy"});
    for (uint8_t month = 0; month < 12; ++month) {
      const DateTime day{.year = 127, .month = month, .day = 3};
      for (const char16_t* format : formats) {
        DateTime value;
        const std::u16string text = country.date(format, day);
        EXPECT_TRUE(datetime_parse(value, text, DateKind::date) && date_diff_days(value, day) == 0)
            << locale << ": " << to_utf8(text);
      }
    }
  }
}

}  // namespace
}  // namespace kx
