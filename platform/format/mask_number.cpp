// Edit masks for numbers. Digits before the point are inserted and regrouped, those behind it are overwritten.
#include <algorithm>
#include <span>
#include <vector>

#include "platform/format/mask_kinds.h"
#include "platform/format/picture.h"
#include "platform/format/typed.h"
#include "platform/text/text.h"

namespace kx::masks {
namespace {

constexpr char16_t arabic_point = u'\u066B';
constexpr size_t most_digits = 28;  // what a decimal holds

class NumberMask : public EditMask {
 public:
  bool read(View mask) {
    const std::optional<DisplayFormat> format = compile_number_format(mask);
    if (!format) return false;
    format_ = *format;
    if (!format->picture) return true;
    const auto& sections = format->picture->sections;
    const Section& first = sections[0];
    if (first.whole + first.fraction == 0 || size_t(first.whole + first.fraction) > most_digits) return false;
    if (!read_ends(first, positive_)) return false;
    negative_ = {u'-' + positive_.before, positive_.behind};
    Ends own;
    if (sections.size() > 1 && !read_ends(sections[1], own)) return false;
    if (sections.size() > 1 && own.size() > positive_.size()) negative_ = own;
    fixed_ = true;
    grouped_ = first.grouped;
    places_ = size_t(first.fraction);
    most_whole_ = grouped_ && first.whole == 4 ? most_digits - places_ : size_t(first.whole);
    fewest_whole_ = size_t(std::max(first.fewest_whole, 1));
    percent_ = first.percents > 0;
    return true;
  }

  bool is_number() const override { return true; }

  std::u16string show(View text) const override {
    text = trimmed(text);
    Decimal value;
    if (dec_from_string(value, text)) return written(from_decimal(value)).shown;
    if (written(parse(text, 0, 0)).shown == text) return std::u16string(text);
    // A currency or unit may stand around the number.
    const size_t first = text.find_first_of(u"-0123456789"), last = text.find_last_of(u"0123456789");
    if (last == View::npos) return u"";
    for (const View part : {text, text.substr(first, last + 1 - first)})
      if (const auto value = read_entry(part)) return written(from_decimal(*value)).shown;
    return u"";
  }

  std::optional<std::u16string> value(View shown, View) const override {
    if (shown.empty()) return u"";
    const std::optional<Decimal> number = to_decimal(parse(shown, 0, 0));
    return number ? std::optional(dec_to_string(*number)) : std::nullopt;
  }

  std::optional<Text> type(View shown, size_t start, size_t end, View keys) const override {
    if (keys.empty() && start == 0 && end >= shown.size()) return Text{};
    if (keys.find(arabic_point) != View::npos) {
      std::u16string known(keys);
      std::ranges::replace(known, arabic_point, point_key);
      return type(shown, start, end, known);
    }
    const std::u16string typed = usual_characters(keys);
    if (typed.size() > 1 && !is_digit(typed.back()) && !separates(typed.back())) {  // what was open is settled
      const auto before = type(shown, start, end, keys.substr(0, keys.size() - 1));
      return before ? type(before->shown, before->caret, before->caret, keys.substr(keys.size() - 1)) : std::nullopt;
    }
    const bool over_all = start == 0 && end >= shown.size();
    if (over_all && typed == u"-" && !is_zero(parse(shown, 0, 0))) return turned(shown, keys);
    if (typed.size() > 1 && typed[0] == u'-') {  // it begins another number after all
      const Text minus = written({.entered = true, .negative = true});
      return type(minus.shown, minus.caret, minus.caret, keys.substr(1));
    }
    Number number = over_all ? Number() : parse(shown, start, end);
    number.entered = true;
    if (!typed.empty() && separates(typed[0])) {
      if (!number.in_fraction) return type_separator(number, {std::u16string(keys), std::u16string(shown), start, end});
      return number.at == 0 ? std::optional(typed_text(number, typed)) : std::nullopt;
    }
    for (const char16_t c : typed)
      if (!put(number, c, typed.size() == 1)) return std::nullopt;
    return typed_text(number, typed);
  }

  std::optional<Text> paste(View shown, size_t start, size_t end, View text) const override {
    if (start == 0 && end >= shown.size()) {
      const std::optional<Decimal> value = read_entry(text);
      if (!value) return std::nullopt;
      const Number number = from_decimal(*value);
      if (fixed_ && significant(number.whole).size() > most_whole_) return std::nullopt;
      // It isn't rounded: 1.234 may have meant thousands.
      if (const auto kept = to_decimal(number); !kept || dec_compare(*kept, *value) != 0) return std::nullopt;
      Text pasted = written(number);
      pasted.caret = pasted.shown.size() - (number.negative ? negative_ : positive_).behind.size();
      return pasted;
    }
    const auto plain = read_typed(text, {}, Typed::number);
    if (!plain) return std::nullopt;
    Number number = parse(shown, start, end);
    number.entered = true;
    for (const char16_t c : *plain)
      if (c == u'.' ? !to_fraction(number) : !put(number, c, false)) return std::nullopt;
    return typed_text(number, *plain);
  }

  // Erasing in a zero leaves no value.
  Text erase(View shown, size_t caret, int direction) const override {
    Number number = parse(shown, caret, caret);
    if (is_zero(number) && !number.in_fraction) return {};
    std::u16string& digits = number.in_fraction ? number.fraction : number.whole;
    if (direction < 0 ? number.at > 0 : number.at < digits.size()) {
      digits.erase(direction < 0 ? --number.at : number.at, 1);
    } else if (number.in_fraction == (direction < 0) && number.point) {
      cross_point(number);
    } else if (direction < 0) {
      number.negative = false;
    }
    return written(number);
  }

  Text spin(View shown, size_t, int direction, const Spin& spin) const override {
    Decimal value = to_decimal(parse(shown, 0, 0)).value_or(Decimal{}), limit;
    Decimal step = dec_from_longlong(int64_t(direction) * spin.increment);
    if (percent_) dec_div(step, step, dec_from_longlong(100));
    const auto [least, most] = split(spin.limits, u';');
    bool fits = dec_add(value, value, step);
    if (dec_from_string(limit, least)) value = dec_max(value, limit);
    if (dec_from_string(limit, most)) value = dec_min(value, limit);
    const Number number = from_decimal(value);
    fits = fits && significant(number.whole).size() <= most_whole_;
    return written(fits ? number : parse(shown, shown.size(), shown.size()));
  }

 private:
  using Section = DisplayFormat::Picture::Section;
  using Is = DisplayFormat::Picture::Is;
  struct Ends {
    std::u16string before, behind;
    size_t size() const { return before.size() + behind.size(); }
  };
  struct Number {
    bool entered = false, negative = false, point = false;
    std::u16string whole, fraction;
    bool in_fraction = false;  // the caret, which has `at` digits of its part before it
    size_t at = 0;
  };

  static bool read_ends(const Section& section, Ends& ends) {
    bool digits_seen = false;
    for (const auto& item : section.items) {
      if (item.is == Is::text || item.is == Is::percent) {
        if (std::ranges::any_of(item.text, is_digit)) return false;
        (digits_seen ? ends.behind : ends.before) += item.is == Is::text ? item.text : u"%";
      } else if (item.is == Is::exponent || item.is == Is::general || !ends.behind.empty()) {
        return false;
      } else {
        digits_seen = true;
      }
    }
    return true;
  }

  static View significant(View digits) {
    return digits.substr(std::min(digits.find_first_not_of(u'0'), digits.size()));
  }

  // What lies from `start` to `end` is left out, and the caret stands there.
  Number parse(View shown, size_t start, size_t end) const {
    Number number;
    number.entered = !shown.empty();
    const auto has = [&](const Ends& ends) {
      return shown.size() > ends.size() && shown.starts_with(ends.before) && shown.ends_with(ends.behind);
    };
    number.negative = has(negative_);
    Ends ends;
    if (number.negative) ends = negative_;
    else if (has(positive_)) ends = positive_;
    for (size_t at = ends.before.size(); at < shown.size() - ends.behind.size(); ++at) {
      if (!number.point && shown.substr(at).starts_with(point_)) {
        number.point = true;
        if (at < start) {
          number.in_fraction = true;
          number.at = 0;
        }
      } else if (is_digit(shown[at]) && (at < start || at >= end)) {
        (number.point ? number.fraction : number.whole) += shown[at];
        number.at += at < start;
      }
    }
    if (start == 0 && end >= ends.before.size() && end > 0) number.negative = false;
    return number;
  }

  void cross_point(Number& number) const {
    if (!fixed_ && number.fraction.empty()) number.point = false;
    number.in_fraction = !number.in_fraction && number.point;
    number.at = number.in_fraction ? 0 : number.whole.size();
  }

  static bool is_in(char16_t c, View text) { return text.find(c) != View::npos; }

  bool to_fraction(Number& number) const {
    if (number.in_fraction || (fixed_ && places_ == 0)) return false;
    number.point = number.in_fraction = true;
    number.at = 0;
    return true;
  }

  bool separates(char16_t c) const { return c == point_key || c == u'.' || c == u',' || is_in(c, point_); }

  // Behind a separator each: all of three digits, or as the country has them.
  bool are_groups(std::span<const std::u16string> digits) const {
    const auto has = [](size_t count) {
      return [count](const std::u16string& group) { return group.size() == count; };
    };
    if (std::ranges::all_of(digits, has(3))) return true;
    const std::span<const std::u16string> further = digits.first(digits.size() - 1);
    return digits.back().size() == 3 && std::ranges::all_of(further, has(size_t(settings_.further_group())));
  }

  // Keys from the first separator on. What it stands for shows only with those behind it: thousands, when three digits
  // follow or another separator does, else the point. A key that can't be shown, such as a digit behind the point of a
  // mask without places, isn't heard, but counts.
  std::optional<Text> type_separator(const Number& before, OpenKeys open) const {
    const std::u16string keys = usual_characters(open.keys);
    std::u16string separators;
    std::vector<std::u16string> digits;
    for (const char16_t c : keys) {
      if (separates(c)) {
        separators += c;
        digits.emplace_back();
      } else digits.back() += c;
    }
    const char16_t first = separators[0], last = separators.back();
    const size_t count = separators.size(), in_front = significant(before.whole.substr(0, before.at)).size();
    const bool may_group = first != point_key && in_front >= 1 && in_front <= 3;
    const bool own_group = is_in(first, usual_characters(group_)) && !is_in(first, point_);
    const auto full_until = [&](size_t end) {
      return may_group && separators.substr(0, end).find_first_not_of(first) == View::npos &&
             are_groups(std::span(digits).first(end));
    };
    size_t groups = 0;  // how many of the separators stand between groups
    if (last != first) groups = count - 1;
    else if (count > 1 || (own_group && full_until(1))) groups = count;

    Number number = before;
    bool heard = groups == 0 || full_until(groups);
    for (size_t i = 0; heard && i < count; ++i) {
      heard = (i < groups || (count == 1 && own_group && digits[0].empty()) || to_fraction(number)) &&
              std::ranges::all_of(digits[i], [&](char16_t c) { return put_digit(number, c); });
    }
    Text text = typed_text(heard ? number : before, keys);
    if (!heard && keys.size() > 1)
      text = *type(open.shown, open.start, open.end, View(open.keys).substr(0, open.keys.size() - 1));
    text.full = text.full && heard && !(count == 1 && own_group);
    open.unheard = !heard;
    text.open = std::move(open);
    return text;
  }

  Text typed_text(const Number& number, View typed) const {
    Text text = written(number);
    text.full = fixed_ && !typed.empty() && is_digit(typed.back()) &&
                (places_ > 0 ? number.in_fraction && number.at == places_ : number.whole.size() == most_whole_);
    return text;
  }

  // What people write.
  std::optional<Decimal> read_entry(View text) const {
    const std::optional<std::u16string> plain = read_typed(text, format_, Typed::number);
    Decimal value;
    return plain && dec_from_string(value, *plain) ? std::optional(value) : std::nullopt;
  }

  static bool is_zero(const Number& number) {
    return (number.whole + number.fraction).find_first_not_of(u'0') == View::npos;
  }

  // The whole number with its other sign, until another key follows.
  Text turned(View shown, View minus) const {
    Number number = parse(shown, 0, 0);
    number.at = number.whole.size();
    number.negative = !number.negative;
    Text text = written(number);
    text.open = {std::u16string(minus), std::u16string(shown), 0, shown.size()};
    return text;
  }

  // A minus typed by itself turns the sign over.
  bool put(Number& number, char16_t c, bool alone) const {
    if (is_digit(c)) return put_digit(number, c);
    if (c == u'-' || c == u'+') {
      number.negative = c == u'-' && !(alone && number.negative);
    } else if (!is_in(c, usual_characters(group_)) && !is_in(c, positive_.before) && !is_in(c, positive_.behind) &&
               c != u' ') {
      if (!is_in(c, negative_.before) && !is_in(c, negative_.behind)) return false;
      number.negative = true;
    }
    return true;
  }

  bool put_digit(Number& number, char16_t c) const {
    if (!number.in_fraction) {
      const size_t zeros = number.whole.size() - significant(number.whole).size();
      number.whole.erase(0, zeros);
      number.at -= std::min(number.at, zeros);
      if (number.whole.size() < most_whole_ && (fixed_ || number.whole.size() + number.fraction.size() < most_digits)) {
        number.whole.insert(number.at++, 1, c);
        return true;
      }
      return c == u'0' && number.whole.empty();  // behind the point it would make 1250.00 of 12500
    }
    if (fixed_ ? number.at >= places_ : number.whole.size() + number.fraction.size() >= most_digits) return false;
    number.fraction.replace(number.at++, fixed_ ? 1 : 0, 1, c);
    return true;
  }

  Text written(const Number& number) const {
    if (!number.entered) return {};
    const Ends& ends = number.negative ? negative_ : positive_;
    std::u16string whole(significant(number.whole));
    if (whole.size() < fewest_whole_) whole.insert(0, fewest_whole_ - whole.size(), u'0');
    const size_t behind_caret = number.in_fraction ? 0 : number.whole.size() - number.at;
    Text text{ends.before, ends.before.size()};
    for (size_t i = 0; i < whole.size(); ++i) {
      if (grouped_ && i > 0 && settings_.ends_group(int(whole.size() - i))) text.shown += group_;
      text.shown += whole[i];
      if (whole.size() - i > behind_caret) text.caret = text.shown.size();
    }
    if (fixed_ ? places_ > 0 : number.point) {
      std::u16string fraction = number.fraction;
      if (fixed_) fraction.resize(places_, u'0');
      text.shown += point_;
      if (number.in_fraction) text.caret = text.shown.size() + std::min(number.at, fraction.size());
      text.shown += fraction;
    }
    text.shown += ends.behind;
    return text;
  }

  std::optional<Decimal> to_decimal(const Number& number) const {
    std::u16string text = (number.negative ? u"-0" : u"0") + number.whole;
    if (!number.fraction.empty()) text += u'.' + number.fraction;
    Decimal value;
    return dec_from_string(value, percent_ ? text + u"e-2" : text) ? std::optional(value) : std::nullopt;
  }

  Number from_decimal(Decimal value) const {
    if (percent_) dec_mul(value, value, dec_from_longlong(100));
    if (fixed_) dec_round(value, value, int(places_));
    const std::u16string text = dec_to_string(dec_abs(value));
    const auto [whole, fraction] = split(text, u'.');
    return {true,  value.negative(), !fraction.empty(), std::u16string(whole), std::u16string(fraction),
            false, whole.size()};
  }

  DisplayFormat format_;
  Ends positive_, negative_{u"-", u""};
  const DisplaySettings& settings_ = display_settings();
  std::u16string point_ = settings_.decimal_separator.empty() ? u"." : settings_.decimal_separator;
  std::u16string group_ = settings_.group_separator;
  bool fixed_ = false;  // false: any number, with a point only once it is typed
  bool grouped_ = false, percent_ = false;
  size_t most_whole_ = most_digits, fewest_whole_ = 1, places_ = 0;
};

}  // namespace

std::shared_ptr<const EditMask> number_mask(View mask) {
  auto made = std::make_shared<NumberMask>();
  return made->read(mask) ? made : nullptr;
}

}  // namespace kx::masks
