// Reading dates whose numbers could mean two days, such as 4/5/2027. The function is in parse.cpp.
#pragma once

#include "platform/date/date.h"

namespace kx {

// How a date of three numbers is read when the year doesn't come first, and which names of months and days are known.
enum class DateOrder {
  country,     // in the order of the user's short date; names of the user's country and English ones
  anybody,     // for texts that are kept: 5.4.2027, 4/5/2027 and 4-5-2027 are all in April; only English names
  year_first,  // such a date is refused; names as with `country`
};

bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind, DateOrder order);

}  // namespace kx
