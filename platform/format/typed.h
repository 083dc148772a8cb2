// Reads what people type and paste. People write values as they see them, so whatever a format shows can be typed
// again. Columns, forms, masks and pasted rows all read in this way. Programs write values in one form for all
// countries, which date.h and text.h read.
#pragma once

#include <array>
#include <optional>
#include <string>
#include <string_view>

#include "platform/date/date.h"
#include "platform/format/format.h"

namespace kx {

enum class Typed : uint8_t { number, date, time, datetime };

// The value in the form that all programs read, "-1234.50" or "2027-04-05 10:15:00"; "" for what stands for a null.
// The text may have
// - the format's order, separators and percent sign: "1.234,50 EUR"; "20" or "20%" for 0%; "5. April 2027";
// - the country's short date, unless the format shows day and month as numbers in another order;
// - an ISO date, a date with the name of its month, or a plain number, where that can mean only one thing.
// Between the numbers of dates and times, signs may be left out or be others, as in 050427 and 9.30.
// For any other text the answer is nothing. `before` is the value that is there now, in the form of the answer. Where
// years are shown with two digits, the year nearest to that of `before` is meant. Parts that aren't shown stay as they
// are in `before` (complete_moment).
std::optional<std::u16string> read_typed(std::u16string_view text, const DisplayFormat&, Typed,
                                         std::u16string_view before = {});

// Reads a text that isn't a number or date: what a format puts between the characters isn't part of the value.
std::u16string read_typed_text(std::u16string_view text, const DisplayFormat&);

// What an edit shows of a value that read_typed has answered. It has all digits, but neither separators of thousands
// nor units, which would be in the way. read_typed reads the same value from it.
std::u16string text_to_edit(std::u16string_view value, const DisplayFormat&, Typed);

// The text in usual characters: 0 to 9 for the digits of all scripts, one kind of blank, dash and apostrophe, and no
// marks of direction.
std::u16string usual_characters(std::u16string_view text);
char16_t usual_digit(char16_t);  // 0 to 9 for a digit of any script; other characters stay

// The year that two digits mean: the one nearest to the year `before` or, without such a year, one from 1950 to 2049.
int full_year(int two_digits, std::optional<int> before);

// Completes a date and time of which a format shows only some parts. `parts` are year, month, day, hour, minute, second
// and microseconds; -1 is a part that isn't shown. Such a part stays as it was in `before`, unless a larger part has
// changed: a day stays as long as its month does, and a second as long as its minute does. A time stays whatever
// becomes of its date. Any other part begins anew, and a missing year is the present one. False when there is no such
// moment.
bool complete_moment(DateTime& result, std::array<int, 7> parts, const std::optional<DateTime>& before);

}  // namespace kx
