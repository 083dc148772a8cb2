// Values as text, in their own form or by a display format such as "#,##0.00".
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "runtime/model/session.h"

namespace kx {

// Any simple value as a person reads it; nothing for types that have no text.
std::optional<std::u16string> FN_FormatData(const OBDATA& value);

// These answer the value in a display format; an empty text when the format is wrong. An empty format stands for the
// usual one of the value's type.
std::u16string FN_FormatDouble(std::u16string_view format, double value, bool null = false);
std::u16string format_single(std::u16string_view format, float value, bool null = false);
std::u16string FN_FormatLongLong(std::u16string_view format, int64_t value, bool null = false);
std::u16string FN_FormatDecimal(std::u16string_view format, const Decimal& value, bool null = false);
std::u16string FN_FormatString(std::u16string_view format, std::u16string_view value, bool null = false);
std::u16string FN_FormatDateTime(std::u16string_view format, DateTime value, bool null = false);

}  // namespace kx
