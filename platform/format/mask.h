// Edit masks: what may be typed where. A mask keeps no text; it turns a shown text and a key into the next shown text,
// so edits and the cells of grids can share it.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "platform/date/date.h"

namespace kx {

enum class MaskType { string = 1, numeric, date, time, datetime, decimal };

// Masks are written like display formats (format.h), with quotes and \ for characters that stand for themselves.
//   Text: a place for each of  # 0 a digit   a a letter   n a letter or digit   @ anything   A N as a n, in capitals
//   Numbers: positive;negative. All places behind the point are shown. Those before it limit the digits, except that
//     "#,##0" takes any number. Other characters may only stand before and behind the digits.
//   Dates and times: dd mm mmm yy yyyy hh mm ss f am/pm; d, m, h and s take two places, too.
// An empty mask takes any text, any number, or the date and time formats of the settings.
class EditMask {
 public:
  // Stands in a shown text where nothing has been typed: a blank as wide as a digit.
  static constexpr char16_t vacant = u'\u2007';
  // The decimal key of the keypad, whatever the keyboard has on it.
  static constexpr char16_t point_key = u'\u2396';

  // Keys whose meaning depends on those that follow, and the text and selection that they met: behind "1." can come 5
  // or, where a point separates thousands, 500.
  struct OpenKeys {
    std::u16string keys;
    std::u16string shown;
    size_t start = 0;
    size_t end = 0;
    bool unheard = false;  // the last one has changed nothing
  };
  struct Text {
    std::u16string shown;
    size_t caret = 0;
    bool full = false;  // the last place has just been filled
    std::optional<OpenKeys> open;
  };
  struct Spin {
    int32_t increment = 1;
    std::u16string_view limits;  // "MIN;MAX"; either may be missing
    std::u16string_view before;
  };

  static std::shared_ptr<const EditMask> compile(MaskType type, std::u16string_view mask);  // null: it is wrong
  // Offers only the entries of "VALUE=LABEL;VALUE=LABEL"; one without "=" is both. Null when there are none.
  static std::shared_ptr<const EditMask> code_table(std::u16string_view entries);
  virtual ~EditMask() = default;

  // How a text from a program is shown: a value, numbers with a point; a shown text; another usual spelling; "" for
  // none.
  virtual std::u16string show(std::u16string_view text) const = 0;
  // The value without the mask's own characters: "5551234", "-1234.50", "2004-03-05 09:05:03.000000" (or the half that
  // the type has). "" when nothing is entered; nothing when it is no value, like the 30th of February. A year of two
  // digits is the one nearest to the value `before`.
  virtual std::optional<std::u16string> value(std::u16string_view shown, std::u16string_view before = {}) const = 0;
  virtual bool is_number() const { return false; }  // which runs from the left in every script, its sign in front
  bool is_empty(std::u16string_view shown) const { return shown == show(u""); }

  // Takes out what lies from `start` to `end` and types there: one key, or open ones with that which follows. Nothing
  // when it doesn't fit.
  virtual std::optional<Text> type(std::u16string_view shown, size_t start, size_t end,
                                   std::u16string_view keys) const = 0;
  // The next key, when nothing else has happened since `now` was the answer to one.
  virtual std::optional<Text> type_on(const Text& now, char16_t key) const;
  // The same for a text from elsewhere, which is read as people write values (typed.h).
  virtual std::optional<Text> paste(std::u16string_view shown, size_t start, size_t end,
                                    std::u16string_view text) const = 0;
  // Takes out the next thing that was typed before (-1) or behind (1) the caret.
  virtual Text erase(std::u16string_view shown, size_t caret, int direction) const = 0;
  // The next (1) or previous (-1) value. Of a date or time the part at the caret changes.
  virtual Text spin(std::u16string_view shown, size_t caret, int direction, const Spin& spin) const = 0;
};

}  // namespace kx
