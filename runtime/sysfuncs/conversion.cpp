// Built-in functions that turn values into numbers and text.
#include <fcntl.h>
#include <unistd.h>

#include "platform/file/shortage.h"
#include "runtime/model/hooks.h"
#include "runtime/sysfuncs/format.h"
#include "runtime/values/text.h"

namespace kx {

// Sets the result of a native, and returns the 1 with which it ends.
static int32_t answer(ObThis* s, const OBDATA& value) {
  ot_set_return_val(s, value);
  return 1;
}

int32_t fnInteger(ObThis* s, uint32_t) { return answer(s, to_integer(*ot_get_next_evaled_arg(s))); }
int32_t fnLong(ObThis* s, uint32_t) { return answer(s, to_long(*ot_get_next_evaled_arg(s))); }
int32_t fnLonglong(ObThis* s, uint32_t) { return answer(s, to_longlong(*ot_get_next_evaled_arg(s))); }
int32_t fnReal(ObThis* s, uint32_t) { return answer(s, to_real(*ot_get_next_evaled_arg(s))); }
int32_t fnDouble(ObThis* s, uint32_t) { return answer(s, to_double(*ot_get_next_evaled_arg(s))); }

namespace {

// The text at an address that a foreign function has answered, up to its first character 0. The system's file of this
// program's memory is read, which fails where a plain access would end the program: at a wrong address.
std::u16string text_in_memory(int64_t address) {
  constexpr size_t longest = 32767;  // characters
  std::u16string text(longest, u'\0');
  despite_shortage([&] {  // tries again if the process had no file descriptor left
    const FileDescriptor memory(::open("/proc/self/mem", O_RDONLY | O_CLOEXEC));
    return memory && ::pread(memory.get(), text.data(), longest * sizeof(char16_t), address) >= 0;
  });
  return text.c_str();
}

// Texts that come with events and messages are named by handles, since scripts get them as a long, which has no room
// for an address. So a number of 32 bits is a handle.
std::u16string text_at_address(ObThis* s, int64_t address) {
  if (address > int64_t(UINT32_MAX)) {
    if (s->restrictions) return {};  // scripts that aren't trusted can't look into memory
    return text_in_memory(address);
  }
  if (const auto* text = handle_find<std::u16string>(HandleKind::text, uint32_t(address))) return *text;
  return {};
}

// The value by a display format. The word "address" in place of a format means: the number says where a text is.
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
    case type_real: return format_single(format, value.real(), null);
    case type_double: return FN_FormatDouble(format, value.d, null);
    case type_decimal: return FN_FormatDecimal(format, null ? Decimal{} : decimal_of(value), null);
    case type_string: return FN_FormatString(format, text_of(value), null);
    case type_boolean: return FN_FormatString(format, value.u ? u"true" : u"false", null);
    case type_time:
      if (same_name(format, u"[general]")) format = u"[TIME]";  // the general form would be a date
      return FN_FormatDateTime(format, date_of(value), null);
    case type_date:
    case type_datetime: return FN_FormatDateTime(format, date_of(value), null);
    default: return {};
  }
}

}  // namespace

static void return_text_of_blob(ObThis* s, const OBDATA& blob, const OBDATA& encoding) {
  if (blob.is_null() || encoding.is_null()) return ot_set_null_return_val(s, type_string);
  if (encoding.type == type_string) return return_string(s, {});  // a display format, which blobs don't have
  const std::span<const uint8_t> bytes = bytes_of(blob);
  const std::string_view chars(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  return_string(s, decode(chars, Encoding(uint16_t(encoding.u))));
}

// (value [, display format]) or (blob [, encoding])
int32_t fnString(ObThis* s, uint32_t count) {
  const OBDATA value = *ot_get_next_evaled_arg(s);
  if (value.type == type_blob && !value.is_array()) {
    OBDATA encoding = node_integer(int16_t(Encoding::utf16le));
    if (count > 1) encoding = *ot_get_next_evaled_arg(s);
    return_text_of_blob(s, value, encoding);
    return 1;
  }
  bool null_format = false;
  std::u16string_view format;
  if (count > 1) format = string_argument(s, null_format);
  const bool is_plain_null = value.is_null() && count < 2;  // a format may have a text for null
  const bool is_component = value.is_object() && value.object && hooks.component_text;  // its value may be a text
  if (null_format || is_plain_null) ot_set_null_return_val(s, type_string);
  else if (value.is_array()) return_string(s, {});
  else if (is_component) return_string(s, hooks.component_text(s, value.object));
  else if (format.empty() && value.is_null()) return_string(s, u"");
  else if (format.empty()) return_string(s, FN_FormatData(value).value_or(u""));
  else return_string(s, text_by_format(s, value, format));
  return 1;
}

}  // namespace kx
