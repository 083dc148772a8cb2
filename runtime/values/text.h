// What built-in functions make of texts. Besides the natives, the interpreter and the compiler use this, too.
#pragma once
#include <span>
#include <string_view>

#include "runtime/values/values.h"

namespace kx {

// The pattern, repeated until the text has that many characters. Error 108 when there is no memory for it.
OBDATA filled_text(ObThis*, std::u16string_view pattern, int32_t count);
// The text with another one in place of `count` characters, the first of which is number `start`, counted from 1.
OBDATA replaced_text(ObThis*, std::u16string_view text, int32_t start, int32_t count, std::u16string_view by);
// A copy of the text that `change` has changed, for example into capitals.
OBDATA changed_text(ObThis*, std::u16string_view text, void (*change)(std::span<char16_t>));

// Any value as a number, as the functions `integer`, `long` and so on of the script language answer it. Defined in
// convert.cpp. A text is 0 unless all of it is a number.
OBDATA to_integer(const OBDATA&);
OBDATA to_long(const OBDATA&);
OBDATA to_longlong(const OBDATA&);
OBDATA to_real(const OBDATA&);
OBDATA to_double(const OBDATA&);
Decimal decimal_or_zero(std::u16string_view text);

}  // namespace kx
