// What a display format is compiled to: a list of items for each section.
#pragma once

#include <string>
#include <vector>

#include "platform/format/format.h"

namespace kx {

struct DisplayFormat::Picture {
  enum class Kind { number = 1, datetime = 2, string = 3 };
  // clang-format off
  enum class Is : uint8_t {
    text, general,                                                 // `general` shows the value as it stands
    digit, zero, point, percent, exponent,                         // numbers; `zero` is a digit that always shows
    day, month, year, hour, minute, second, fraction, half,        // dates and times; `half` is AM or PM
    character,                                                     // text
  };
  // clang-format on
  // One thing that a format shows: a text of its own, or a part of the value, such as a digit or the month.
  struct Item {
    Is is;
    uint8_t count = 1;        // letters of a part of a date or time; the fewest digits of an exponent
    bool shows_plus = false;  // of an exponent
    bool alone = false;       // a month without a day beside it, for which some languages have another form
    bool one_letter = false;  // A instead of AM
    bool small = false;       // am instead of AM
    std::u16string text;      // of `Is::text`; the letter of an exponent
  };
  // The format for some of the values: for negative numbers, say, or for nulls.
  struct Section {
    std::vector<Item> items;
    bool coloured = false;     // it has names of colours, which nothing shows
    bool grouped = false;      // thousands are separated
    bool exponent = false;     // a number has the form 1.25E+03
    bool only_digits = false;  // a number's: nothing but places for digits, and perhaps a point
    bool half_days = false;    // hours count from 1 to 12
    int whole = 0;             // places for digits before the point
    int fraction = 0;          // places for digits after the point
    int fewest_whole = 0;      // digits before the point that are always shown
    int fewest_fraction = 0;   // digits after the point that are always shown
    int percents = 0;          // percent signs, each of which multiplies by 100
  };
  static bool is_of_date(Is part) { return part == Is::day || part == Is::month || part == Is::year; }

  // At least one. The format of a number has sections for positive numbers, negative numbers, zero and null. Any other
  // format has one for values and one for null.
  std::vector<Section> sections;
};

}  // namespace kx
