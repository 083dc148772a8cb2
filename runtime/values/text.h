// What built-in functions make of texts, whoever calls them.
#pragma once
#include <span>
#include <string_view>

#include "runtime/values/values.h"

namespace kx {

// The pattern, repeated until the text has that many characters. Error 108 when there is no memory for it.
OBDATA filled_text(ObThis*, std::u16string_view pattern, int32_t count);
OBDATA replaced_text(ObThis*, std::u16string_view text, int32_t start, int32_t count, std::u16string_view by);
OBDATA changed_text(ObThis*, std::u16string_view text, void (*change)(std::span<char16_t>));

// Any value as a number, as the functions of these names do it: 0 for a text unless all of it is a number.
OBDATA to_integer(const OBDATA&);
OBDATA to_long(const OBDATA&);
OBDATA to_longlong(const OBDATA&);
OBDATA to_real(const OBDATA&);
OBDATA to_double(const OBDATA&);
Decimal decimal_or_zero(std::u16string_view text);

}  // namespace kx
