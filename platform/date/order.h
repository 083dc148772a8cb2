// Reading dates whose numbers could mean two days, such as 4/5/2027.
#pragma once

#include "platform/date/date.h"

namespace kx {

// How a date of three numbers is read when the year doesn't come first, and whose names of months count.
enum class DateOrder {
  country,     // as the user's short date has it; the country's names and English ones
  anybody,     // for texts that are kept: 5.4.2027 is in April, 4/5/2027 and 4-5-2027 too; only English names
  year_first,  // not at all; the country's names and English ones
};

bool datetime_parse(DateTime& result, std::u16string_view text, DateKind kind, DateOrder order);

}  // namespace kx
