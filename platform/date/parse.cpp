// Reads dates and times as people and databases write them.
#include <array>

#include "platform/date/order.h"
#include "platform/format/format.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx {
namespace {

bool is_separator(char16_t c) { return c == u'/' || c == u'-' || c == u'.' || c == u','; }

// The number of the name, from 1, that a word stands for: the name as it is in any of the lists, or the beginning of
// one, three letters or more.
template <size_t N>
int find_name(std::u16string_view word, std::initializer_list<const std::array<std::u16string, N>*> lists) {
  if (word.empty()) return 0;
  for (const auto* names : lists)
    for (size_t i = 0; i < N; ++i)
      if (same_name((*names)[i], word)) return int(i + 1);
  if (word.size() < 3) return 0;
  for (const auto* names : lists)
    for (size_t i = 0; i < N; ++i)
      if (same_name(std::u16string_view((*names)[i]).substr(0, word.size()), word)) return int(i + 1);
  return 0;
}

const DisplaySettings& english() {
  static const DisplaySettings settings;
  return settings;
}

struct Part {
  int value = 0;
  int digits = 0;  // 0: the name of a month
};

struct Scanner {
  std::u16string_view text;
  DateOrder order;
  size_t at = 0;

  // What the country has in place of the English names, and its order of dates.
  const DisplaySettings& settings() const { return order == DateOrder::anybody ? english() : display_settings(); }

  char16_t peek() const { return at < text.size() ? text[at] : u'\0'; }
  bool done() const { return at == text.size(); }
  bool skip_blanks() {
    const size_t begin = at;
    while (peek() == u' ' || (peek() >= u'\t' && peek() <= u'\r')) ++at;
    return at != begin;
  }
  std::u16string_view word() {
    const size_t begin = at;
    while (!done() && peek() > u' ' && !is_digit(peek()) && !is_separator(peek())) ++at;
    return text.substr(begin, at - begin);
  }
  char16_t separator() {
    skip_blanks();
    const char16_t found = is_separator(peek()) ? text[at++] : u'\0';
    skip_blanks();
    return found;
  }
  bool number(Part& part, int most_digits) {
    part = {};
    for (; is_digit(peek()); ++at) {
      if (++part.digits > most_digits) return false;
      part.value = part.value * 10 + (peek() - u'0');
    }
    return part.digits > 0;
  }

  bool date(int& year, int& month, int& day);
  bool time(int& hour, int& minute, int& second, int& microseconds);

 private:
  bool date_part(Part& part);
};

bool Scanner::date_part(Part& part) {
  if (is_digit(peek())) return number(part, 4);
  const DisplaySettings& settings = this->settings();
  const std::u16string_view name = word();
  part = {find_name(name, {&settings.months, &settings.months_alone, &settings.short_months, &english().months})};
  return part.value != 0;
}

bool full_year(const Part& part, int& year) {
  year = part.digits == 4 ? part.value : part.value + (part.value < 50 ? 2000 : 1900);
  return part.digits == 4 || part.digits <= 2;
}

bool Scanner::date(int& year, int& month, int& day) {
  const DisplaySettings& settings = this->settings();
  skip_blanks();
  const size_t begin = at;
  if (find_name(word(), {&settings.days, &settings.short_days, &english().days}) != 0) {
    separator();
  } else {
    at = begin;
  }
  Part a, b, c;
  if (!date_part(a)) return false;
  const char16_t first = separator();
  if (!date_part(b)) return false;
  const char16_t second = separator();
  if (!date_part(c)) return false;
  const bool year_first = a.digits == 4;
  if (a.digits == 0 || b.digits == 0) {  // Mar 5, 2004; 5-Mar-2004; 2004-Mar-5
    const Part& name = a.digits == 0 ? a : b;
    const Part& other = a.digits == 0 ? b : a;
    month = name.value;
    day = year_first ? c.value : other.value;
    return c.digits != 0 && other.digits != 0 && full_year(year_first ? a : c, year);
  }
  if (c.digits == 0 || first == 0 || first != second || first == u',') return false;
  const size_t d = settings.short_date.find_first_of(u"dD"), m = settings.short_date.find_first_of(u"mM"),
               y = settings.short_date.find_first_of(u"yY");
  if (year_first || (order == DateOrder::country && y < m && y < d && c.digits != 4)) {
    month = b.value;
    day = c.value;
    return full_year(a, year);
  }
  if (order == DateOrder::year_first) return false;
  const bool day_first = order == DateOrder::anybody ? first == u'.' : d < m;
  month = day_first ? b.value : a.value;
  day = day_first ? a.value : b.value;
  return full_year(c, year);
}

bool Scanner::time(int& hour, int& minute, int& second, int& microseconds) {
  skip_blanks();
  std::array<Part, 3> parts;
  for (int i = 0; i < 3; ++i) {
    if (!number(parts[i], 2)) return false;
    if (peek() != u':') break;
    if (i < 2) {
      ++at;
      skip_blanks();
    }
  }
  microseconds = 0;
  if (parts[2].digits > 0 && peek() == u'.') {
    int unit = 100'000;
    for (++at; is_digit(peek()); ++at, unit /= 10) microseconds += unit * (peek() - u'0');
  }
  hour = parts[0].value;
  minute = parts[1].value;
  second = parts[2].value;
  skip_blanks();
  if (done()) return true;

  const DisplaySettings& settings = this->settings();
  const std::u16string_view half = text.substr(at);
  const bool am = same_name(half, settings.am) || same_name(half, u"am") || same_name(half, u"a");
  const bool pm = same_name(half, settings.pm) || same_name(half, u"pm") || same_name(half, u"p");
  if ((!am && !pm) || hour < 1 || hour > 12) return false;
  hour = hour % 12 + (pm ? 12 : 0);
  at = text.size();
  return true;
}

}  // namespace

bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind, DateOrder order) {
  result = {};
  while (!text.empty() && text.back() <= u' ') text.remove_suffix(1);
  Scanner scanner{text, order};
  int year = 0, month = 0, day = 0, hour = 0, minute = 0, second = 0, microseconds = 0;
  const bool has_date = scanner.date(year, month, day);
  if (!has_date) scanner.at = 0;
  bool has_time = false;
  if (!scanner.done()) {
    if (has_date && !scanner.skip_blanks() && scanner.peek() != u'T') return false;
    scanner.at += scanner.peek() == u'T';
    has_time = scanner.time(hour, minute, second, microseconds);
    if (!has_time) return false;
  }
  if ((kind == DateKind::time ? !has_time : !has_date) || (has_date && day == 0)) return false;
  if (!datetime_set(result, year, month, day, hour, minute, second, microseconds)) return false;
  if (kind == DateKind::date) return datetime_set(result, year, month, day);
  if (kind == DateKind::time) return datetime_set(result, 0, 0, 0, hour, minute, second, microseconds);
  return true;
}

bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind) {
  return datetime_parse(result, text, kind, DateOrder::country);
}

}  // namespace kx
