// Built-in functions that turn values into numbers and text.
#include <fcntl.h>
#include <unistd.h>

#include "platform/file/shortage.h"
#include "runtime/h/hooks.h"
#include "runtime/sysfuncs/format.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

constexpr size_t longest_number = 100;

// 0 unless all of the text is a number. Most are a few digits, perhaps with a point: they and the power of ten are
// exact in a double, so one division rounds correctly.
double number_or_zero(std::u16string_view text) {
  static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
  if (text.size() <= std::size(powers)) {
    const bool negative = text.starts_with(u'-');
    size_t at = negative;
    int64_t digits = 0;
    const auto take_digits = [&] {
      for (; at < text.size() && text[at] >= u'0' && text[at] <= u'9'; ++at) digits = digits * 10 + (text[at] - u'0');
      return double(negative ? -digits : digits);
    };
    if (const double whole = take_digits(); at == text.size()) return whole;
    const size_t point = at++;
    if (const double all = take_digits(); at == text.size() && text[point] == u'.') return all / powers[at - point - 1];
  }
  return is_number(text) ? parse_double(text) : 0;
}

template <class T>
T from_bytes(const OBDATA& blob) {
  T value{};
  const std::span<const uint8_t> bytes = bytes_of(blob);
  if (bytes.size() >= sizeof value) std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

// Answers the conversion of the one argument. `parse` reads a text, `get` a number.
template <class T, class Get, class Parse, class Node>
int32_t convert(ObThis* s, uint16_t type, Get&& get, Parse&& parse, Node&& node) {
  const OBDATA& value = *ot_get_next_evaled_arg(s);
  if (value.is_null()) {
    ot_set_null_return_val(s, type);
    return 1;
  }
  T result{};
  if (value.is_array()) result = T{};
  else if (value.type == type_string) result = text_of(value).size() <= longest_number ? parse(text_of(value)) : T{};
  else if (value.type == type_blob) result = from_bytes<T>(value);
  else if (is_numeric(value.type)) result = get(value);
  ot_set_return_val(s, node(result));
  return 1;
}

int64_t whole(std::u16string_view text) { return int64_t(std::clamp(number_or_zero(text), -9.2e18, 9.2e18)); }

}  // namespace

int32_t fnInteger(ObThis* s, uint32_t) {
  return convert<int16_t>(
      s, type_integer, ot_get_int_value, [](auto text) { return int16_t(whole(text)); }, node_integer);
}
int32_t fnLong(ObThis* s, uint32_t) {
  return convert<int32_t>(
      s, type_long, ot_get_long_value, [](auto text) { return int32_t(whole(text)); }, node_long);
}
int32_t fnLonglong(ObThis* s, uint32_t) {
  return convert<int64_t>(
      s, type_longlong, ot_get_longlong_value, [](auto text) { return is_number(text) ? parse_longlong(text) : 0; },
      node_longlong);
}
int32_t fnReal(ObThis* s, uint32_t) {
  return convert<float>(
      s, type_real, ot_get_float_value, [](auto text) { return float(number_or_zero(text)); }, node_real);
}
int32_t fnDouble(ObThis* s, uint32_t) {
  return convert<double>(s, type_double, ot_get_double_value, number_or_zero, node_double);
}

namespace {

// What stands at an address that a foreign function has answered; nothing where there is no memory.
std::u16string text_in_memory(int64_t address) {
  constexpr size_t longest = 32767;
  std::u16string text(longest, u'\0');
  despite_shortage([&] {
    const FileDescriptor memory(::open("/proc/self/mem", O_RDONLY | O_CLOEXEC));
    return memory && ::pread(memory.get(), text.data(), longest * 2, address) >= 0;
  });
  return text.c_str();
}

// A long has no room for an address: texts that come with events and messages are named by handles.
std::u16string text_at_address(ObThis* s, int64_t address) {
  if (address > int64_t(UINT32_MAX)) return s->restrictions ? std::u16string() : text_in_memory(address);
  const auto* text = handle_find<std::u16string>(HandleKind::text, uint32_t(address));
  return text ? *text : std::u16string();
}

std::u16string text_by_format(ObThis* s, const OBDATA& value, std::u16string_view format) {
  if (is_numeric(value.type) && value.type != type_decimal && same_name(format, u"address"))
    return text_at_address(s, ot_get_longlong_value(value));
  const bool null = value.is_null();
  switch (value.type) {
    case type_integer:
    case type_long:
    case type_uint:
    case type_ulong:
    case type_longlong: return FN_FormatLongLong(format, ot_get_longlong_value(value), null);
    case type_real: return FN_FormatReal(format, value.real(), null);
    case type_double: return FN_FormatDouble(format, value.d, null);
    case type_decimal: return FN_FormatDecimal(format, null ? Decimal{} : decimal_of(value), null);
    case type_string: return FN_FormatString(format, text_of(value), null);
    case type_boolean: return FN_FormatString(format, value.u ? u"true" : u"false", null);
    case type_time:
      return FN_FormatDateTime(same_name(format, u"[general]") ? u"[TIME]" : format, date_of(value), null);
    case type_date:
    case type_datetime: return FN_FormatDateTime(format, date_of(value), null);
    default: return {};
  }
}

}  // namespace

// (value [, display format]) or (blob [, encoding])
int32_t fnString(ObThis* s, uint32_t count) {
  const OBDATA value = *ot_get_next_evaled_arg(s);
  if (value.type == type_blob && !value.is_array()) {
    const OBDATA encoding = count > 1 ? *ot_get_next_evaled_arg(s) : node_integer(int16_t(Encoding::utf16le));
    const std::span<const uint8_t> bytes = bytes_of(value);
    const std::string_view chars(reinterpret_cast<const char*>(bytes.data()), bytes.size());
    if (value.is_null() || encoding.is_null()) ot_set_null_return_val(s, type_string);
    else ot_set_return_string(s, encoding.type == type_string ? u"" : decode(chars, Encoding(uint16_t(encoding.u))));
    return 1;
  }
  bool null_format = false;
  const std::u16string_view format = count > 1 ? ot_get_stringarg(s, null_format) : std::u16string_view();
  if (null_format || (value.is_null() && count < 2)) ot_set_null_return_val(s, type_string);
  else if (value.is_array()) ot_set_return_string(s, {});
  else if (value.is_object() && value.object && hooks.component_text)
    ot_set_return_string(s, hooks.component_text(s, value.object));
  else if (format.empty()) ot_set_return_string(s, value.is_null() ? u"" : FN_FormatData(value).value_or(u""));
  else ot_set_return_string(s, text_by_format(s, value, format));
  return 1;
}

}  // namespace kx
