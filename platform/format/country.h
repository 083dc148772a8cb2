// What ICU knows of the user's country, which the environment names: LC_ALL, or a variable for each thing, or LANG.
#pragma once
#include "platform/format/format.h"

namespace kx {

// The texts and formats of the user's country. Without a country, and in America, they are those that DisplaySettings
// has anyway, and ICU isn't loaded.
DisplaySettings country_settings();

// An amount that is shown, as spreadsheets can read it: without separators of thousands that LibreOffice doesn't know,
// since the amount would become a text there. It knows U+00A0 in most countries; U+202F and U+2019 in none.
std::u16string for_spreadsheets(std::u16string amount);

// The day on which weeks begin, counted from Monday; 0, Monday, without a country.
int country_first_weekday();
std::u16string country_today();         // "Today"
std::u16string country_month_format();  // "mmmm yyyy", over the days of a month

bool country_uses_letter();       // paper of the size Letter, not A4
bool country_uses_centimetres();  // on rulers

}  // namespace kx
