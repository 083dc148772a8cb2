// Shows values by compiled display formats.
#include <algorithm>
#include <charconv>
#include <cmath>

#include "platform/format/picture.h"
#include "platform/text/text.h"

namespace kx {
namespace {

using Picture = DisplayFormat::Picture;
using Is = Picture::Is;
using Section = Picture::Section;

// A number as 0.DIGITS times ten to the power `point`, without zeros at either end.
struct Number {
  char digits[40];  // more than any decimal has
  int count = 0;    // of the digits
  int point = 0;
  bool negative = false;

  // The digit at a place: 0 is the last one before the point, -1 the first after it.
  char digit(int place) const {
    const int index = point - 1 - place;
    const bool is_known = index >= 0 && index < count;
    return is_known ? digits[index] : '0';
  }
  // `places` of the digits stand after the point.
  void set(const char* begin, const char* end, int places) {
    while (begin != end && *begin == '0') ++begin;
    count = int(end - begin);
    point = count - places;
    std::copy(begin, end, digits);
    trim();
  }
  void trim() {
    while (count > 0 && digits[count - 1] == '0') --count;
    if (count == 0) {
      point = 0;
      negative = false;
    }
  }
  // Keeps the digits down to a place, as digit() counts them; halves go away from zero.
  void round(int place) {
    const int kept = point - place;
    if (kept >= count) return;
    const bool up = kept >= 0 && digits[kept] >= '5';
    count = std::max(kept, 0);
    if (up) {
      while (count > 0 && digits[count - 1] == '9') --count;
      if (count > 0) {
        ++digits[count - 1];
      } else {  // 9.99 has become 10
        digits[0] = '1';
        count = 1;
        ++point;
      }
    }
    trim();
  }
};

// The value without its sign. Unlike std::abs it also takes the least number, which has no positive counterpart.
uint64_t digits_of(int64_t value) { return value < 0 ? 0 - uint64_t(value) : uint64_t(value); }

Number number_of(int64_t value, int places = 0) {
  Number number;
  char text[24];
  number.negative = value < 0;
  const char* end = std::to_chars(text, text + sizeof text, digits_of(value)).ptr;
  number.set(text, end, places);
  return number;
}

Number number_of(const Decimal& value) {
  Number number;
  char text[40];
  char* begin = text + sizeof text;
  for (uint128 digits = value.digits(); digits != 0; digits /= 10) {
    --begin;
    *begin = char('0' + int(digits % 10));
  }
  number.negative = value.negative();
  number.set(begin, text + sizeof text, value.places());
  return number;
}

Number number_of(double value) {
  // Numbers with two places are common, as prices are, and quicker to read as whole hundredths.
  const double hundreds = std::nearbyint(value * 100);
  const bool is_price = std::abs(hundreds) < 1e15 && hundreds / 100 == value;
  if (is_price) return number_of(int64_t(hundreds), 2);
  Number number;
  char text[32];
  // The text is d.dddddddddddddde+dd, with 14 digits after the point and the exponent's sign at 17.
  const char* end = std::to_chars(text, text + sizeof text, std::abs(value), std::chars_format::scientific, 14).ptr;
  const char* exponent_begins = text + 17;
  if (*exponent_begins == '+') ++exponent_begins;  // from_chars wouldn't read the plus
  int exponent = 0;
  std::from_chars(exponent_begins, end, exponent);
  text[1] = text[0];  // in place of the point, so that the digits stand together
  number.negative = value < 0;
  number.set(text + 1, text + 16, 14 - exponent);
  return number;
}

void append_digits(std::u16string& text, const char* begin, const char* end) {
  const size_t size = text.size();
  text.resize(size + size_t(end - begin));
  std::copy(begin, end, text.begin() + ptrdiff_t(size));
}

void append_number(std::u16string& text, uint64_t value, size_t fewest) {
  char16_t digits[20];
  char16_t* const end = std::end(digits);
  char16_t* begin = end;
  do {
    --begin;
    *begin = char16_t(u'0' + value % 10);
    value /= 10;
  } while (value != 0);
  const auto count = size_t(end - begin);
  if (fewest > count) text.append(fewest - count, u'0');
  text.append(begin, count);
}

// Appends a number as [GENERAL] shows it: with an exponent if it has more than 19 digits before the point, or more than
// four zeros after it. Where [GENERAL] is the whole format, the point is always ".", so that scripts and databases
// read the number back.
void append_general(std::u16string& text, const Number& number, std::u16string_view point = u".") {
  if (number.negative) text += u'-';
  const bool needs_exponent = number.point > 19 || number.point < -4;
  if (needs_exponent) {
    text += char16_t(number.digit(number.point - 1));
    if (number.count > 1) {
      text += point;
      append_digits(text, number.digits + 1, number.digits + number.count);
    }
    text += number.point > 0 ? u"E+" : u"E-";
    return append_number(text, uint64_t(std::abs(number.point - 1)), 1);
  }

  for (int place = std::max(number.point - 1, 0); place >= 0; --place) text += char16_t(number.digit(place));
  if (number.count > number.point) text += point;
  for (int place = -1; place >= number.point - number.count; --place) text += char16_t(number.digit(place));
}

// Writes a number item by item. The first place also takes the digits that have no place of their own.
class NumberWriter {
 public:
  NumberWriter(std::u16string& text, const Section& section, const Number& number, int exponent)
      : text_(text), section_(section), number_(number), exponent_(exponent) {
    places_left_ = section.whole;
    whole_digits_ = std::max(number.point, section.fewest_whole);
    fraction_digits_ = std::max(section.fewest_fraction, number.count - number.point);
  }

  void write(const Picture::Item& item, const DisplaySettings& settings) {
    switch (item.is) {
      case Is::digit:
      case Is::zero: write_place(settings); break;
      case Is::point:
        // In a format such as ".00" the digits before the point have no places, so they are written here.
        if (section_.whole == 0) write_whole(whole_digits_, 0, settings);
        behind_point_ = true;
        // "0.##" shows 5 without a point.
        if (fraction_digits_ > 0 || section_.fraction == 0) text_ += settings.decimal_separator;
        break;
      case Is::percent: text_ += u'%'; break;
      case Is::exponent:
        text_ += item.text;
        if (exponent_ < 0) text_ += u'-';
        else if (item.shows_plus) text_ += u'+';
        append_number(text_, uint64_t(std::abs(exponent_)), item.count);
        break;
      default: text_ += item.text;
    }
  }

 private:
  // Writes what belongs to the next place for a digit.
  void write_place(const DisplaySettings& settings) {
    if (behind_point_) {
      if (fraction_places_ < fraction_digits_) text_ += char16_t(number_.digit(-1 - fraction_places_));
      ++fraction_places_;
      return;
    }
    const bool is_first = places_left_ == section_.whole;
    const int from = is_first ? whole_digits_ : std::min(whole_digits_, places_left_);
    --places_left_;
    write_whole(from, places_left_, settings);
  }
  // Writes the digits below the place `from` down to the place `to`; 0 is the last before the point.
  void write_whole(int from, int to, const DisplaySettings& settings) {
    for (int place = from - 1; place >= to; --place) {
      text_ += char16_t(number_.digit(place));
      if (section_.grouped && settings.ends_group(place)) text_ += settings.group_separator;
    }
  }

  std::u16string& text_;
  const Section& section_;
  const Number& number_;
  int exponent_;
  int places_left_;          // places before the point that are still to come
  int whole_digits_;         // digits before the point
  int fraction_digits_;      // digits after the point
  int fraction_places_ = 0;  // places after the point that have come
  bool behind_point_ = false;
};

// The quick way for most formats: writes a short number by a section that has only digits and perhaps a point.
void write_digits(std::u16string& text, const Section& section, const Number& number, const DisplaySettings& settings) {
  char16_t room[64];  // can_write_digits() allows 20 digits on each side of the point; there are separators, too
  char16_t* to = room;
  const int whole = std::max(number.point, section.fewest_whole);
  const int behind = std::max(section.fewest_fraction, number.count - number.point);
  for (int place = whole - 1; place >= 0; --place) {
    *to++ = char16_t(number.digit(place));
    if (section.grouped && settings.ends_group(place)) *to++ = settings.group_separator[0];
  }
  const bool has_point = section.items.size() > size_t(section.whole + section.fraction);  // one item is no digit
  const bool shows_point = has_point && (behind > 0 || section.fraction == 0);  // "0.##" shows 5 without a point
  if (shows_point) *to++ = settings.decimal_separator[0];
  for (int place = -1; place >= -behind; --place) *to++ = char16_t(number.digit(place));
  text.append(room, to);
}

bool can_write_digits(const Section& section, const Number& number, const DisplaySettings& settings) {
  constexpr int most_digits = 20;  // on each side of the point
  if (!section.only_digits || section.fraction > most_digits) return false;
  if (std::max(number.point, section.fewest_whole) > most_digits) return false;
  return settings.group_separator.size() == 1 && settings.decimal_separator.size() == 1;
}

// Makes the number the one that a section shows: times 100 for each percent sign, divided by a power of ten if the
// section has an exponent, and rounded. Returns the exponent, which is chosen so that the digits before the point fill
// their places. A section without places for digits leaves the number as it is.
int fit(Number& number, const Section& section) {
  if (section.whole + section.fraction == 0) return 0;
  const int percent_digits = 2 * section.percents;
  if (number.count > 0) number.point += percent_digits;
  if (!section.exponent) {
    number.round(-section.fraction);
    return 0;
  }
  const int whole = std::max(section.whole, 1);
  int exponent = number.count > 0 ? number.point - whole : 0;
  number.point -= exponent;
  number.round(-section.fraction);
  const bool has_grown = number.point > whole;  // 9.99 has become 10.0
  if (has_grown) {
    --number.point;
    ++exponent;
  }
  return exponent;
}

// The section for this number, of "positive;negative;zero;null". None for a null without a section: it shows nothing.
const Section* pick(const Picture& picture, const Number& number, bool null) {
  const size_t count = picture.sections.size();
  if (null && count < 4) return nullptr;
  if (null) return &picture.sections[3];
  if (number.count == 0 && count > 2) return &picture.sections[2];
  if (number.negative && count > 1) return &picture.sections[1];
  return &picture.sections[0];
}

// `general` appends the number when the format is [GENERAL] alone.
template <class General>
void format_number(std::u16string& text, const DisplayFormat& format, const Number& value, bool null, General general) {
  if (!format.picture) {
    if (!null) general();
    return;
  }
  const Section* section = pick(*format.picture, value, null);
  if (!section) return;

  // A number that is rounded to 0 has the section for zero.
  Number number = null ? Number() : value;
  int exponent = fit(number, *section);
  if (number.count == 0 && value.count > 0) {
    section = pick(*format.picture, number, null);
    exponent = fit(number, *section);
  }

  // A minus is only added if the format has a single section. A section for negative numbers says itself how they are
  // marked.
  const DisplaySettings& settings = display_settings();
  if (number.negative && format.picture->sections.size() == 1) text += u'-';
  number.negative = false;
  if (can_write_digits(*section, number, settings)) return write_digits(text, *section, number, settings);
  NumberWriter writer(text, *section, number, exponent);
  for (const Picture::Item& item : section->items) {
    if (item.is == Is::general) {
      Number unrounded = value;
      unrounded.negative = false;
      append_general(text, unrounded, settings.decimal_separator);
    } else {
      writer.write(item, settings);
    }
  }
}

void write_part(std::u16string& text, const Picture::Item& item, const DateTime& value, bool half_days) {
  const DisplaySettings& settings = display_settings();
  const size_t digits = std::min<size_t>(item.count, 2);
  switch (item.is) {
    case Is::day:
      if (item.count <= 2) append_number(text, value.day, digits);
      else if (item.count == 3) text += settings.short_days[size_t(date_weekday(value))];
      else text += settings.days[size_t(date_weekday(value))];
      break;
    case Is::month:
      if (item.count <= 2) append_number(text, value.month + 1u, digits);
      else if (item.count == 3) text += settings.short_months[value.month];
      else if (item.alone) text += settings.months_alone[value.month];
      else text += settings.months[value.month];
      break;
    case Is::year: {
      const unsigned year = unsigned(value.year + 1900);
      if (item.count <= 2) append_number(text, year % 100, 2);
      else append_number(text, year, 4);
      break;
    }
    case Is::hour: {
      const unsigned on_clock = (value.hour + 11u) % 12 + 1;  // 12, 1, 2 to 11
      return append_number(text, half_days ? on_clock : value.hour, digits);
    }
    case Is::minute: return append_number(text, value.minute, digits);
    case Is::second: return append_number(text, value.second, digits);
    case Is::fraction: {  // the first digits of the six
      uint32_t fraction = value.microseconds;
      for (int i = item.count; i < 6; ++i) fraction /= 10;
      return append_number(text, fraction, item.count);
    }
    case Is::half: {
      std::u16string half = value.hour < 12 ? settings.am : settings.pm;
      if (item.small) half = to_lower(half);
      if (item.one_letter) half = half.substr(0, 1);
      text += half;
      break;
    }
    default: text += item.text;
  }
}

}  // namespace

// A double that is a whole number is formatted as an integer, which is quicker.
void format_double(std::u16string& text, const DisplayFormat& format, double value, bool null) {
  if (!std::isfinite(value) && !null) {
    if (std::isnan(value)) text += u"NaN";
    else if (value < 0) text += u"-Infinity";
    else text += u"Infinity";
    return;
  }
  const bool is_whole = std::abs(value) < 0x1p63 && value == std::trunc(value);
  if (is_whole) return format_int64(text, format, int64_t(value), null);
  Number number;
  if (!null) number = number_of(value);
  format_number(text, format, number, null, [&] { append_general(text, number); });
}

void format_real(std::u16string& text, const DisplayFormat& format, float value, bool null) {
  // The real 0.1 is the double 0.100000001490116. What is wanted is the double that reads "0.1", too.
  double widened = value;
  if (std::isfinite(value)) {
    char digits[32];
    const char* const end = std::to_chars(digits, digits + sizeof digits, value).ptr;
    std::from_chars(digits, end, widened);
  }
  format_double(text, format, widened, null);
}

// Appends a whole number by a picture of digits alone, such as "0000". False, and nothing written, for other pictures.
static bool format_digits(std::u16string& text, const Picture& picture, int64_t value) {
  const Section& section = picture.sections[0];
  if (picture.sections.size() > 1 || section.grouped) return false;
  if (!section.only_digits || section.fewest_whole == 0) return false;
  if (section.items.size() != size_t(section.whole)) return false;  // it has a point, or places after one
  if (value < 0) text += u'-';
  append_number(text, digits_of(value), size_t(section.fewest_whole));
  return true;
}

void format_int64(std::u16string& text, const DisplayFormat& format, int64_t value, bool null) {
  if (format.picture && !null && format_digits(text, *format.picture, value)) return;
  Number number;
  if (format.picture && !null) number = number_of(value);
  format_number(text, format, number, null, [&] {
    char digits[24];
    append_digits(text, digits, std::to_chars(digits, digits + sizeof digits, value).ptr);
  });
}

void format_decimal(std::u16string& text, const DisplayFormat& format, const Decimal& value, bool null) {
  Number number;
  if (format.picture && !null) number = number_of(value);
  format_number(text, format, number, null, [&] { text += dec_to_string(value); });
}

void format_string(std::u16string& text, const DisplayFormat& format, std::u16string_view value, bool null) {
  if (!format.picture) {
    if (!null) text += value;
    return;
  }
  const auto& sections = format.picture->sections;
  if (null && sections.size() < 2) return;

  const auto& items = sections[null ? 1 : 0].items;
  const auto is_place = [](const Picture::Item& item) { return item.is == Is::character; };
  auto places = std::ranges::count_if(items, is_place);
  for (const Picture::Item& item : items) {
    if (item.is == Is::text) {
      text += item.text;
      continue;
    }
    if (is_place(item)) --places;
    const bool takes_all = item.is == Is::general || places == 0;
    std::u16string_view shown = value;
    if (!takes_all) shown = value.substr(0, 1);
    text += shown;
    value.remove_prefix(shown.size());
  }
}

void format_datetime(std::u16string& text, const DisplayFormat& format, const DateTime& value, bool null) {
  if (!format.picture) {
    if (const auto general = compile_datetime_format(u"[GENERAL]")) format_datetime(text, *general, value, null);
    return;
  }
  const auto& sections = format.picture->sections;
  if (null && sections.size() < 2) return;
  const Section& section = sections[null ? 1 : 0];
  const DateTime shown = datetime_normal(value);
  for (const Picture::Item& item : section.items) write_part(text, item, shown, section.half_days);
}

}  // namespace kx
