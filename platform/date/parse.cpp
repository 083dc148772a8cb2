// Reads dates and times as people and databases write them.
#include <algorithm>
#include <array>
#include <utility>

#include "platform/date/order.h"
#include "platform/format/format.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx {
namespace {

bool is_separator(char16_t c) { return c == u'/' || c == u'-' || c == u'.' || c == u','; }

// Which month or weekday a word stands for, counted from 1; 0 if none. The word is a name of any of the lists, or else
// at least the first three letters of such a name.
template <size_t N>
int find_name(std::u16string_view word, std::initializer_list<const std::array<std::u16string, N>*> lists) {
  if (word.empty()) return 0;
  for (const auto* names : lists) {
    for (size_t i = 0; i < N; ++i) {
      if (same_name((*names)[i], word)) return int(i + 1);
    }
  }
  if (word.size() < 3) return 0;
  for (const auto* names : lists) {
    for (size_t i = 0; i < N; ++i) {
      const std::u16string_view name = (*names)[i];
      if (same_name(name.substr(0, word.size()), word)) return int(i + 1);
    }
  }
  return 0;
}

// Settings that nobody has changed have English names.
const DisplaySettings& english() {
  static const DisplaySettings settings;
  return settings;
}

struct Part {
  int value = 0;
  int digits = 0;  // as many as the text has, also zeros in front; 0 for the name of a month
};

struct Scanner {
  std::u16string_view text;
  DateOrder order;  // what a date such as 4/5/2027 means
  size_t at = 0;    // what lies before this place has been read

  // What date() and time() have read.
  int year = 0;
  int month = 0;
  int day = 0;
  int hour = 0;
  int minute = 0;
  int second = 0;
  int microseconds = 0;

  // Texts that are kept must be read alike everywhere (`anybody`), so the user's settings don't count for them.
  const DisplaySettings& settings() const {
    if (order == DateOrder::anybody) return english();
    return display_settings();
  }

  char16_t peek() const { return at < text.size() ? text[at] : u'\0'; }
  bool done() const { return at == text.size(); }
  bool skip_blanks() {
    const size_t begin = at;
    while (is_blank(peek())) ++at;
    return at != begin;
  }
  bool is_in_word() const {
    if (done() || peek() <= u' ') return false;
    return !is_digit(peek()) && !is_separator(peek());
  }
  std::u16string_view word() {
    const size_t begin = at;
    while (is_in_word()) ++at;
    return text.substr(begin, at - begin);
  }
  // The sign between two parts of a date, with the blanks around it; 0 when there are only blanks.
  char16_t separator() {
    skip_blanks();
    char16_t found = u'\0';
    if (is_separator(peek())) {
      found = peek();
      ++at;
    }
    skip_blanks();
    return found;
  }
  // False when there is no digit, or more than there may be.
  bool number(Part& part, int most_digits) {
    part = {};
    for (; is_digit(peek()); ++at) {
      ++part.digits;
      if (part.digits > most_digits) return false;
      part.value = part.value * 10 + (peek() - u'0');
    }
    return part.digits > 0;
  }

  bool date();
  bool time();

 private:
  bool date_part(Part& part);
  bool date_parts();
  bool set_year(const Part& part);
  bool take_named(const Part& a, const Part& b, const Part& c);
  bool take_numbers(const Part& a, const Part& b, const Part& c, char16_t separator);
  bool take_am_or_pm();
};

// Reads a number, or the name of a month.
bool Scanner::date_part(Part& part) {
  if (is_digit(peek())) return number(part, 4);
  const DisplaySettings& settings = this->settings();
  const std::u16string_view name = word();
  part = {};
  part.value = find_name(name, {&settings.months, &settings.months_alone, &settings.short_months, &english().months});
  return part.value != 0;
}

// Two digits mean the years 1950 to 2049; three mean nothing.
bool Scanner::set_year(const Part& part) {
  year = part.value;
  if (part.digits == 4) return true;
  year += part.value < 50 ? 2000 : 1900;
  return part.digits <= 2;
}

// The day of the week may stand in front, and isn't checked. In some languages its short name is a month's, too: in
// Spanish, "mar 5, 2004" is a day in March, and "mar 5 mar 2004" is a Tuesday.
bool Scanner::date() {
  skip_blanks();
  const size_t begin = at;
  const bool is_whole = date_parts() && (done() || peek() <= u' ' || peek() == u'T');
  if (is_whole) return true;
  at = begin;
  const DisplaySettings& settings = this->settings();
  if (!find_name(word(), {&settings.days, &settings.short_days, &english().days})) return false;
  separator();
  return date_parts();
}

// Day, month and year in one of their orders.
bool Scanner::date_parts() {
  Part a;
  if (!date_part(a)) return false;
  const char16_t first = separator();
  Part b;
  if (!date_part(b)) return false;
  const char16_t second = separator();
  Part c;
  if (!date_part(c) || c.digits == 0) return false;  // no date ends with the name of a month
  if (a.digits == 0 || b.digits == 0) return take_named(a, b, c);

  // Numbers need one and the same sign between them.
  if (first != second || first == u'\0' || first == u',') return false;
  return take_numbers(a, b, c, first);
}

// One of the first two parts is the name of a month.
bool Scanner::take_named(const Part& a, const Part& b, const Part& c) {
  if (a.digits == 4) {  // 2004-Mar-5
    month = b.value;
    day = c.value;
    return set_year(a);
  }
  if (a.digits == 0) {  // Mar 5, 2004
    if (b.digits == 0) return false;
    month = a.value;
    day = b.value;
  } else {  // 5-Mar-2004
    month = b.value;
    day = a.value;
  }
  return set_year(c);
}

// All three parts are numbers. `order` and the separator say which of them are the day, the month and the year.
bool Scanner::take_numbers(const Part& a, const Part& b, const Part& c, char16_t separator) {
  const std::u16string& pattern = settings().short_date;  // such as "m/d/yyyy"
  const size_t day_place = pattern.find_first_of(u"dD");
  const size_t month_place = pattern.find_first_of(u"mM");
  const size_t year_place = pattern.find_first_of(u"yY");
  const bool country_begins_with_year = year_place < month_place && year_place < day_place;
  const bool follows_country = order == DateOrder::country && c.digits != 4;  // four digits at the end are the year
  const bool begins_with_year = a.digits == 4 || (follows_country && country_begins_with_year);
  if (begins_with_year) {
    month = b.value;
    day = c.value;
    return set_year(a);
  }

  // The year comes last.
  if (order == DateOrder::year_first) return false;
  bool day_first = day_place < month_place;
  if (order == DateOrder::anybody) day_first = separator == u'.';
  day = a.value;
  month = b.value;
  if (!day_first) std::swap(day, month);
  return set_year(c);
}

// Hours, perhaps minutes, seconds and a fraction, and perhaps the half of the day. Nothing may follow.
bool Scanner::time() {
  skip_blanks();
  std::array<Part, 3> parts;
  for (int i = 0; i < 3; ++i) {
    if (!number(parts[i], 2)) return false;
    if (peek() != u':') break;
    if (i < 2) {  // a colon after the seconds isn't passed over, so that it makes the text no time
      ++at;
      skip_blanks();
    }
  }

  const bool has_seconds = parts[2].digits > 0;
  if (has_seconds && peek() == u'.') {
    int unit = 100'000;  // microseconds that the next digit counts; 0 from the seventh on
    for (++at; is_digit(peek()); ++at) {
      microseconds += unit * (peek() - u'0');
      unit /= 10;
    }
  }

  hour = parts[0].value;
  minute = parts[1].value;
  second = parts[2].value;
  skip_blanks();
  return done() || take_am_or_pm();
}

bool Scanner::take_am_or_pm() {
  const DisplaySettings& settings = this->settings();
  const std::u16string_view half = text.substr(at);
  const auto is_one_of = [half](std::initializer_list<std::u16string_view> names) {
    return std::ranges::any_of(names, [half](std::u16string_view name) { return same_name(half, name); });
  };
  // In Lithuanian, both words begin with a p, so the letter alone doesn't tell the half.
  const auto is_letter_of_other = [half](std::u16string_view other) { return same_name(half, other.substr(0, 1)); };
  const bool am = is_one_of({settings.am, u"am", u"a"}) && !is_letter_of_other(settings.pm);
  const bool pm = is_one_of({settings.pm, u"pm", u"p"}) && !is_letter_of_other(settings.am);
  if (!am && !pm) return false;
  if (hour < 1 || hour > 12) return false;
  hour %= 12;  // 12 am is midnight
  if (pm) hour += 12;
  at = text.size();
  return true;
}

}  // namespace

// What doesn't begin with a date may still be a time: then the scanner goes back to the beginning.
bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind, DateOrder order) {
  result = {};
  while (!text.empty() && text.back() <= u' ') text.remove_suffix(1);
  Scanner scanner{text, order};
  const bool has_date = scanner.date();
  if (!has_date) scanner.at = 0;

  // What is left is a time. After a date, a blank or "T" must come first; a "T" may always stand there.
  bool has_time = false;
  if (!scanner.done()) {
    const bool is_apart = !has_date || scanner.skip_blanks();
    const bool has_mark = scanner.peek() == u'T';
    if (!is_apart && !has_mark) return false;
    if (has_mark) ++scanner.at;
    has_time = scanner.time();
    if (!has_time) return false;
  }
  const bool has_wanted = kind == DateKind::time ? has_time : has_date;
  if (!has_wanted) return false;

  if (has_date && scanner.day == 0) return false;  // datetime_set would take 0000-00-00 for a missing date
  // Both parts must exist, also the one that isn't asked for.
  const bool exists = datetime_set(result, scanner.year, scanner.month, scanner.day, scanner.hour, scanner.minute,
                                   scanner.second, scanner.microseconds);
  if (!exists) return false;
  if (kind == DateKind::date) return datetime_set(result, scanner.year, scanner.month, scanner.day);
  if (kind == DateKind::time)
    return datetime_set(result, 0, 0, 0, scanner.hour, scanner.minute, scanner.second, scanner.microseconds);
  return true;
}

bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind) {
  return datetime_parse(result, text, kind, DateOrder::country);
}

}  // namespace kx
