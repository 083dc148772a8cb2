#include "runtime/sysfuncs/format.h"

#include "platform/format/format.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

template <class Format, class Apply>
std::u16string formatted(std::optional<Format> format, Apply&& apply) {
  std::u16string text;
  if (format) apply(text, *format);
  return text;
}

// The value with 1900-01-01 in place of an empty date, and midnight in place of an impossible time. A DateTime counts
// years from 1900 and months from 0, so an empty date lacks only the day.
DateTime possible(DateTime value) {
  if (!value.year && !value.month && !value.day) value.day = 1;
  const bool is_time = value.hour < 24 && value.minute < 60 && value.second < 60 && value.microseconds <= 999999;
  if (!is_time) {
    value.hour = 0;
    value.minute = 0;
    value.second = 0;
    value.microseconds = 0;
  }
  return value;
}

std::u16string_view or_own(std::u16string_view format, std::u16string_view own) {
  return format.empty() ? own : format;
}

}  // namespace

std::u16string FN_FormatDouble(std::u16string_view format, double value, bool null) {
  return formatted(compile_number_format(format), [&](auto& text, auto& f) { format_double(text, f, value, null); });
}
std::u16string format_single(std::u16string_view format, float value, bool null) {
  return formatted(compile_number_format(format), [&](auto& text, auto& f) { format_real(text, f, value, null); });
}
std::u16string FN_FormatLongLong(std::u16string_view format, int64_t value, bool null) {
  return formatted(compile_number_format(format), [&](auto& text, auto& f) { format_int64(text, f, value, null); });
}
std::u16string FN_FormatDecimal(std::u16string_view format, const Decimal& value, bool null) {
  return formatted(compile_number_format(format), [&](auto& text, auto& f) { format_decimal(text, f, value, null); });
}
std::u16string FN_FormatString(std::u16string_view format, std::u16string_view value, bool null) {
  return formatted(compile_string_format(format), [&](auto& text, auto& f) { format_string(text, f, value, null); });
}
std::u16string FN_FormatDateTime(std::u16string_view format, DateTime value, bool null) {
  return formatted(compile_datetime_format(or_own(format, u"[SHORTDATE] [TIME]")),
                   [&](auto& text, auto& f) { format_datetime(text, f, possible(value), null); });
}

std::optional<std::u16string> FN_FormatData(const OBDATA& value) {
  if (value.is_null()) return u"null";
  if (value.is_array()) return {};
  switch (value.type) {
    case type_integer:
    case type_long:
    case type_uint:
    case type_ulong:
    case type_longlong: return longlong_text(ot_get_longlong_value(value));
    case type_real: return format_single({}, value.real());
    case type_double: return FN_FormatDouble({}, value.d);
    case type_decimal: return FN_FormatDecimal({}, decimal_of(value));
    case type_string: return std::u16string(text_of(value));
    case type_character: return std::u16string(1, char16_t(value.u));
    case type_boolean: return value.u ? u"true" : u"false";
    case type_date: return FN_FormatDateTime(u"[SHORTDATE]", date_of(value));
    case type_time: return FN_FormatDateTime(u"[TIME]", date_of(value));
    case type_datetime: return FN_FormatDateTime({}, date_of(value));
    default: return {};
  }
}

}  // namespace kx
