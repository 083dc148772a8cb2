// Compiles display formats.
#include <algorithm>
#include <array>

#include "platform/format/picture.h"
#include "platform/text/text.h"

namespace kx {
namespace {

using Picture = DisplayFormat::Picture;
using Is = Picture::Is;
using FormatKind = Picture::Kind;

// Reads a format into the sections of a picture: read() takes its characters, finish() what follows from all of them.
class Compiler {
 public:
  Compiler(Picture& picture, FormatKind kind) : picture_(picture), kind_(kind) { picture_.sections.emplace_back(); }

  // False when the format is wrong. A name in brackets can stand for another format, which is read in its place.
  // `nested`: this is such a format, in which brackets have no meaning.
  bool read(std::u16string_view format, bool nested = false) {
    size_t at = 0;
    while (at < format.size()) {
      const char16_t c = format[at];
      if (c == u'"' || c == u'\'') {
        const size_t end = format.find(c, at + 1);
        if (end == std::u16string_view::npos) return false;
        add_text(format.substr(at + 1, end - at - 1));
        at = end + 1;
      } else if (c == u'[') {
        const size_t end = format.find(u']', at + 1);
        if (end == std::u16string_view::npos) return false;
        const std::u16string_view inside = format.substr(at + 1, end - at - 1);
        at = end + 1;
        const bool is_last = at == format.size();
        if (!nested && !read_name(inside, is_last)) return false;
      } else if (c == u'\\') {
        if (at + 1 == format.size()) return false;
        add_text(format.substr(at + 1, 1));
        at += 2;
      } else if (c == u';') {
        const size_t most = kind_ == FormatKind::number ? 4 : 2;
        if (picture_.sections.size() == most) return false;
        picture_.sections.emplace_back();
        ++at;
      } else {
        size_t used = read_symbol(format.substr(at));
        if (used == 0) {  // a character without a meaning stands for itself
          add_text(format.substr(at, 1));
          used = 1;
        }
        at += used;
      }
    }
    return true;
  }

  // Reads the symbol, such as "yyyy", with which the text begins; so do the functions for each kind of format. Answers
  // how many characters the symbol has; 0: there is none.
  size_t read_symbol(std::u16string_view text) {
    if (is_for_null_date()) return 0;
    switch (kind_) {
      case FormatKind::number: return read_number_symbol(text);
      case FormatKind::datetime: return read_date_symbol(text);
      default: return read_text_symbol(text[0]);
    }
  }

  // False when the items of a section don't fit together.
  bool finish() {
    for (Picture::Section& section : picture_.sections) {
      // A colour alone, as in "[red]", shows the value as it stands.
      if (section.coloured && section.items.empty()) section.items.push_back({Is::general});
      if (kind_ == FormatKind::number && !finish_number(section)) return false;
      if (kind_ == FormatKind::datetime) finish_datetime(section);
    }
    return true;
  }

 private:
  // The second section of a date's format is what a null shows. All of that is plain text.
  bool is_for_null_date() const { return kind_ == FormatKind::datetime && picture_.sections.size() == 2; }
  std::vector<Picture::Item>& items() { return picture_.sections.back().items; }

  void add_text(std::u16string_view text) {
    if (items().empty() || items().back().is != Is::text) items().push_back({Is::text});
    items().back().text += text;
  }

  // Reads a name in brackets; `last` tells that nothing follows it. Names without a meaning are colours.
  bool read_name(std::u16string_view name, bool last) {
    if (is_for_null_date()) return true;
    const DisplaySettings& settings = display_settings();
    if (same_name(name, u"general")) {
      if (kind_ == FormatKind::datetime) return read(settings.short_date, /*nested=*/true);
      items().push_back({Is::general});
      return true;
    }
    if (same_name(name, u"currency")) {
      if (kind_ != FormatKind::number) return false;
      return read_currency(last);
    }
    const struct {
      std::u16string_view name;
      const std::u16string& format;
    } dates[] = {{u"shortdate", settings.short_date},
                 {u"date", settings.short_date},
                 {u"longdate", settings.long_date},
                 {u"time", settings.time}};
    for (const auto& date : dates) {
      if (!same_name(name, date.name)) continue;
      return kind_ == FormatKind::datetime && read(date.format, /*nested=*/true);
    }
    picture_.sections.back().coloured = true;
    return true;
  }

  // [CURRENCY]: each section takes the matching one of the currency's format. If the name stands alone, it brings all
  // sections of the currency's format.
  bool read_currency(bool last) {
    Picture money;
    Compiler compiler(money, kind_);
    if (!compiler.read(display_settings().currency, /*nested=*/true)) return false;
    const size_t index = picture_.sections.size() - 1;
    const bool stands_alone = index == 0 && last && items().empty();
    if (stands_alone) {
      picture_ = std::move(money);
      return true;
    }
    const auto& from = money.sections[std::min(index, money.sections.size() - 1)].items;
    items().insert(items().end(), from.begin(), from.end());
    // The first section of the currency's format decides for all.
    if (money.sections[0].grouped) picture_.sections.back().grouped = true;
    return true;
  }

  size_t read_text_symbol(char16_t c) {
    if (c != u'@') return 0;
    items().push_back({Is::character});
    return 1;
  }

  static bool is_digit(const Picture::Item& item) { return item.is == Is::digit || item.is == Is::zero; }
  static bool stands_for_digit(std::u16string_view text, size_t at) {
    if (at >= text.size()) return false;
    return text[at] == u'0' || text[at] == u'#';
  }

  size_t read_number_symbol(std::u16string_view rest) {
    switch (rest[0]) {
      case u'0': items().push_back({Is::zero}); return 1;
      case u'#': items().push_back({Is::digit}); return 1;
      case u'.': items().push_back({Is::point}); return 1;
      case u'%': items().push_back({Is::percent}); return 1;
      case u',': {
        const bool is_between_digits = !items().empty() && is_digit(items().back()) && stands_for_digit(rest, 1);
        if (!is_between_digits) return 0;
        picture_.sections.back().grouped = true;
        return 1;
      }
      case u'E':
      case u'e': return read_exponent(rest);
      default: return 0;
    }
  }

  // "E+00" or "E-00". Each 0 is a digit that is always shown.
  size_t read_exponent(std::u16string_view rest) {
    if (!stands_for_digit(rest, 2)) return 0;
    if (rest[1] != u'+' && rest[1] != u'-') return 0;
    uint8_t zeros = 0;
    size_t end = 2;
    while (stands_for_digit(rest, end)) {
      if (rest[end] == u'0' && zeros < 10) ++zeros;  // no exponent has so many digits
      ++end;
    }
    const bool shows_plus = rest[1] == u'+';
    const std::u16string letter(rest.substr(0, 1));
    items().push_back({.is = Is::exponent, .count = zeros, .shows_plus = shows_plus, .text = letter});
    return end;
  }

  size_t read_date_symbol(std::u16string_view rest) {
    for (std::u16string_view half : {u"am/pm", u"a/p"}) {
      if (!same_name(rest.substr(0, half.size()), half)) continue;
      items().push_back({.is = Is::half, .one_letter = half == u"a/p", .small = rest[0] == u'a'});
      return half.size();
    }

    // A letter, repeated up to six times. An m is a month here; finish_datetime() finds the minutes.
    constexpr std::u16string_view letters = u"dmyhsf";
    constexpr Is parts[] = {Is::day, Is::month, Is::year, Is::hour, Is::second, Is::fraction};
    const size_t part = letters.find(to_lower(rest[0]));
    if (part == std::u16string_view::npos) return 0;
    size_t count = 1;
    const size_t most = std::min<size_t>(rest.size(), 6);
    while (count < most && to_lower(rest[count]) == letters[part]) ++count;
    items().push_back({parts[part], uint8_t(count)});
    return count;
  }

  // Counts the places for digits. Some always show one: before the point those from the first 0 on, after it those up
  // to the last 0. False for two points or exponents.
  static bool finish_number(Picture::Section& section) {
    bool behind_point = false;
    for (const Picture::Item& item : section.items) {
      if (item.is == Is::point) {
        if (behind_point) return false;
        behind_point = true;
      } else if (is_digit(item) && behind_point) {
        ++section.fraction;
        if (item.is == Is::zero) section.fewest_fraction = section.fraction;
      } else if (is_digit(item)) {
        ++section.whole;
        if (item.is == Is::zero || section.fewest_whole > 0) ++section.fewest_whole;
      } else if (item.is == Is::percent) {
        ++section.percents;
      } else if (item.is == Is::exponent) {
        if (section.exponent) return false;
        section.exponent = true;
      }
    }
    const auto is_plain = [](const Picture::Item& item) { return is_digit(item) || item.is == Is::point; };
    const bool has_places = section.whole + section.fraction > 0;
    section.only_digits = has_places && std::ranges::all_of(section.items, is_plain);
    return true;
  }

  // An m after the hours or before the seconds is the minute.
  static void finish_datetime(Picture::Section& section) {
    const auto may_be_minute = [](const Picture::Item& item) { return item.is == Is::month && item.count <= 2; };
    Picture::Item* before = nullptr;
    for (Picture::Item& item : section.items) {
      if (item.is == Is::text) continue;
      const Is kind_before = before ? before->is : Is::text;
      if (kind_before == Is::hour && may_be_minute(item)) item.is = Is::minute;
      if (item.is == Is::second && before && may_be_minute(*before)) before->is = Is::minute;
      if (item.is == Is::half) section.half_days = true;
      before = &item;
    }

    const auto is_day = [](const Picture::Item& item) { return item.is == Is::day && item.count <= 2; };
    const bool with_day = std::ranges::any_of(section.items, is_day);
    for (Picture::Item& item : section.items)
      if (item.is == Is::month) item.alone = !with_day;
  }

  Picture& picture_;
  FormatKind kind_;
};

// Scripts name a format with every value they show, so each thread remembers the last formats that it has compiled.
struct Remembered {
  FormatKind kind;
  // The settings then in use; new settings have another address (settings.cpp).
  const DisplaySettings* settings = nullptr;
  std::u16string text;
  DisplayFormat format;
};

std::optional<DisplayFormat> compile(std::u16string_view text, FormatKind kind) {
  if (text.empty()) text = u"[GENERAL]";
  const bool is_general = text[0] == u'[' && same_name(text, u"[general]");
  if (is_general && kind != FormatKind::datetime) return DisplayFormat();

  thread_local std::array<Remembered, 8> memory;
  thread_local size_t oldest = 0;
  const DisplaySettings* settings = &display_settings();
  for (const Remembered& known : memory) {
    const bool is_same = known.kind == kind && known.text == text && known.settings == settings;
    if (is_same) return known.format;
  }

  auto picture = std::make_shared<Picture>();
  Compiler compiler(*picture, kind);
  if (!compiler.read(text) || !compiler.finish()) return std::nullopt;
  DisplayFormat format{std::move(picture)};
  memory[oldest] = {kind, settings, std::u16string(text), format};
  oldest = (oldest + 1) % memory.size();
  return format;
}

}  // namespace

std::optional<DisplayFormat> compile_number_format(std::u16string_view format) {
  return compile(format, FormatKind::number);
}
std::optional<DisplayFormat> compile_datetime_format(std::u16string_view format) {
  return compile(format, FormatKind::datetime);
}
std::optional<DisplayFormat> compile_string_format(std::u16string_view format) {
  return compile(format, FormatKind::string);
}

}  // namespace kx
