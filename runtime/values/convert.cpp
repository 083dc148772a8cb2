// Reading numbers and text out of nodes of any type, and turning values into another type.
#include <algorithm>
#include <cmath>
#include <cstring>

#include "platform/number/floating.h"
#include "platform/text/text.h"
#include "runtime/values/internal.h"
#include "runtime/values/text.h"

namespace kx {
namespace {

// Rounds towards zero. A value that doesn't fit into 64 bits has no low bits worth keeping.
int64_t whole_part(double value) {
  constexpr double limit = 9223372036854775808.0;  // 2 to the power of 63
  if (value >= -limit && value < limit) return int64_t(value);
  return INT64_MIN;
}

// Whether the node is a null that counts as 0. A null of another type is read like any value: natives have always got
// the word that lies in its node.
bool reads_as_zero(const OBDATA& n) {
  if (!n.is_null()) return false;
  return n.type == type_double || n.type == type_longlong || n.type == type_decimal;
}

}  // namespace

int64_t ot_get_longlong_value(const OBDATA& n) {
  if (reads_as_zero(n)) return 0;
  switch (n.type) {
    case type_integer: return int16_t(n.u);
    case type_uint: return uint16_t(n.u);
    case type_long: return int32_t(n.u);
    case type_ulong: return uint32_t(n.u);
    case type_real: return whole_part(n.real());
    case type_double: return whole_part(n.d);
    case type_longlong: return n.i;
    case type_decimal: return dec_to_longlong(decimal_of(n));
    default: return 0;
  }
}

double ot_get_double_value(const OBDATA& n) {
  if (reads_as_zero(n)) return 0;
  switch (n.type) {
    case type_real: return n.real();
    case type_double: return n.d;
    case type_decimal: return dec_to_double(decimal_of(n));
    default: return double(ot_get_longlong_value(n));
  }
}

float ot_get_float_value(const OBDATA& n) {
  if (reads_as_zero(n)) return 0;
  switch (n.type) {
    case type_real: return n.real();
    case type_double: return float(n.d);
    case type_decimal: return dec_to_real(decimal_of(n));
    default: return float(ot_get_longlong_value(n));
  }
}

Decimal ot_get_dec_value(const OBDATA& n) {
  if (n.is_null()) return {};
  Decimal result{};
  switch (n.type) {
    case type_decimal: return decimal_of(n);
    case type_real: return dec_from_real(result, n.real()) ? result : Decimal{};
    case type_double: return dec_from_double(result, without_noise(n.d)) ? result : Decimal{};
    default: return dec_from_longlong(ot_get_longlong_value(n));
  }
}

char16_t ot_get_char_value(const OBDATA& n) {
  if (n.type == type_character) return char16_t(n.u);
  if (n.type != type_string || !n.text) return u'\0';
  return n.text[0];
}

std::u16string ot_get_string_value(const OBDATA& n) {
  if (n.type == type_string) return std::u16string(text_of(n));
  if (n.type != type_character) return u"";
  if (!n.is_array()) return std::u16string(n.u ? 1 : 0, char16_t(n.u));
  if (!n.array) return u"";
  return ot_get_string_from_chararray(*n.array);
}

OBDATA convert_number(const OBDATA& n, uint16_t type, Decimal& room) {
  OBDATA result;
  switch (type) {
    case type_integer: result = node_integer(ot_get_int_value(n)); break;
    case type_uint: result = node_uint(ot_get_uint_value(n)); break;
    case type_long: result = node_long(ot_get_long_value(n)); break;
    case type_ulong: result = node_ulong(ot_get_ulong_value(n)); break;
    case type_longlong: result = node_longlong(ot_get_longlong_value(n)); break;
    case type_real: result = node_real(ot_get_float_value(n)); break;
    case type_double: result = node_double(ot_get_double_value(n)); break;
    default: /* decimal */ room = ot_get_dec_value(n); result = node_decimal(&room, mark_borrowed);
  }
  result.flags |= n.flags & flag_null;
  return result;
}

namespace {

// Turns a string, a character or an array of characters into another of these three. If that isn't possible, the value
// stays as it is.
bool convert_text(ObThis* s, OBDATA& value, uint16_t type, bool array) {
  if (value.is_array()) {  // an array of characters can only become a string
    if (value.type != type_character || array || type != type_string) return false;
  } else if (array) {  // only a string can become an array of characters
    if (value.type != type_string || type != type_character) return false;
  } else if (value.type != type_string && value.type != type_character) {
    return false;
  }
  const OwnedOperand old(s, value);
  const bool null = value.is_null();  // then the new value is null, too
  if (array) {
    value = null ? node_array(nullptr, type_character) : ot_create_chararray_from_string(s, text_of(value));
  } else if (type == type_character) {
    value = null ? node_null(type_character) : node_character(ot_get_char_value(value));
  } else {
    value = null ? node_null(type_string) : node_string(s, ot_get_string_value(value));
  }
  return true;
}

}  // namespace

bool convert_value(ObThis* s, OT_EXPR_STACK_SLOT& slot, uint16_t type, bool array) {
  OBDATA& value = slot.node;
  if (value.type == type && value.is_array() == array) return true;
  if (type == type_string || type == type_character) return convert_text(s, value, type, array);
  if (array || value.is_array()) return false;
  if (!is_numeric(type) || !is_numeric(value.type)) return false;
  OwnedOperand old(s, value);
  value = convert_number(*old, type, slot.payload);  // `payload` is the slot's room for a decimal
  return true;
}

static int32_t array_to_structure(ObThis* s, OT_EXPR_STACK_SLOT& slot, OB_CLASS_HNDL type) {
  const OBDATA& value = slot.node;
  if (!value.array) return rt_error(s, err_null_array);
  if (value.array->dimensions != 1) return rt_error(s, err_array_object_dimensions, value.array->dimensions);
  OB_OBJECT_BASE* made = ot_convert_array_to_object(s, *value.array, type);
  if (!made) return after_error(s);
  free_value(s, value);
  slot.node = node_object(made, handle_class(type), handle_group(type));
  return 1;
}

// A value that gets to the end doesn't fit.
int32_t convert_to_any(ObThis* s, OT_EXPR_STACK_SLOT& slot, OB_CLASS_HNDL type) {
  const OBDATA& value = slot.node;
  const uint16_t id = handle_class(type);
  const uint16_t group = handle_group(type);
  const DeclaredType wanted(id, group);
  const bool wants_simple = id < first_class_type;
  const uint16_t flags = wants_simple ? 0 : ot_type_node_flags(s, type);
  const bool wants_enumerated = flags & flag_enumerated;
  const bool wants_object = !wants_simple && !wants_enumerated;
  const bool wants_structure = flags & flag_autoinstantiate;

  if (value.is_array() && wants_object) return array_to_structure(s, slot, type);
  const bool can_be_string = id == type_string && value.type == type_character;
  if (value.is_array() && !can_be_string) return rt_error(s, err_any_array);
  if (value.type == type_void) return rt_error(s, err_no_return_value);

  if (value.is_object() && wants_object) {
    const bool is_missing = !value.object && !wants_structure;  // only a structure can't be missing
    if (value.is_null() || is_missing) return 1;
    if (value.object && object_is_a(s, value.object, type)) {
      if (wants_structure || is_structure(value)) slot.node.object = ob_copy_rtinst(s, value.object);
      return 1;
    }
  } else if (wants_enumerated) {
    if (value.is_enumerated() && ot_is_same_type(s, DeclaredType(value), wanted)) return 1;
    if (value.is_enumerated() && value.is_null() && value.type == no_class) {  // it comes from another process
      slot.node = make_node(0, flags_enumerated | flag_null, id, group);
      return 1;
    }
  } else if (wants_simple && convert_value(s, slot, id)) {
    return 1;
  }
  const auto error = value.type == type_any ? err_any_uninitialized : err_any_conversion;
  return rt_error(s, error, ot_get_class_name(s, value), ot_get_class_name(s, id, group));
}

// ---- Any value as a number

namespace {

constexpr size_t longest_number = 100;  // characters; longer texts count as 0

// 0 unless all of the text is a number. Most numbers are a few digits, perhaps with a point. They are read here as a
// whole number and divided by a power of ten: both are exact in a double, so the only rounding is that of the division.
double number_or_zero(std::u16string_view text) {
  static constexpr double powers[] = {1, 1e1, 1e2, 1e3, 1e4, 1e5, 1e6, 1e7, 1e8, 1e9, 1e10, 1e11, 1e12, 1e13, 1e14};
  if (text.size() <= std::size(powers)) {
    const bool negative = text.starts_with(u'-');
    size_t at = negative ? 1 : 0;
    int64_t digits = 0;
    const auto take_digits = [&] {  // answers all digits so far as one number
      for (; at < text.size() && text[at] >= u'0' && text[at] <= u'9'; ++at) digits = digits * 10 + (text[at] - u'0');
      return double(negative ? -digits : digits);
    };
    if (const double whole = take_digits(); at == text.size()) return whole;
    const size_t point = at;
    ++at;
    const double all = take_digits();
    const size_t decimals = at - point - 1;
    if (at == text.size() && text[point] == u'.') return all / powers[decimals];
  }
  if (!is_number(text)) return 0;
  return parse_double(text);
}

// Reads the first bytes of a blob as a number; 0 if the blob has too few bytes.
template <class T>
T from_bytes(const OBDATA& blob) {
  T value{};
  const std::span<const uint8_t> bytes = bytes_of(blob);
  if (bytes.size() >= sizeof value) std::memcpy(&value, bytes.data(), sizeof value);
  return value;
}

// Any single value as a number: `parse` reads a text, `get` another number.
template <class T, class Get, class Parse>
T to(const OBDATA& value, Get&& get, Parse&& parse) {
  if (value.is_array() || value.is_reference()) return {};
  if (value.type == type_character) {
    const auto character = char16_t(value.u);
    return parse(std::u16string_view(&character, character ? 1 : 0));
  }
  if (value.type == type_string) {
    if (text_of(value).size() > longest_number) return {};
    return parse(text_of(value));
  }
  if (value.type == type_blob) return from_bytes<T>(value);
  if (is_numeric(value.type)) return T(get(value));
  return {};
}

// A text as a whole number that surely fits into 64 bits.
int64_t whole(std::u16string_view text) { return int64_t(std::clamp(number_or_zero(text), -9.2e18, 9.2e18)); }

// The same with all digits.
int64_t exact_whole(std::u16string_view text) {
  if (!is_number(text)) return 0;
  if (text.find_first_of(u"eE") == text.npos) return parse_longlong(text);  // up to the point
  const bool has_room = std::abs(number_or_zero(text)) < 9.2e18;
  return has_room ? dec_to_longlong(decimal_or_zero(text)) : whole(text);
}

}  // namespace

Decimal decimal_or_zero(std::u16string_view text) {
  Decimal result;
  if (text.size() > longest_number || !dec_from_string(result, text)) return {};
  return result;
}

OBDATA to_integer(const OBDATA& value) {
  if (value.is_null()) return node_null(type_integer);
  return node_integer(to<int16_t>(value, ot_get_int_value, [](auto text) { return int16_t(whole(text)); }));
}
OBDATA to_long(const OBDATA& value) {
  if (value.is_null()) return node_null(type_long);
  return node_long(to<int32_t>(value, ot_get_long_value, [](auto text) { return int32_t(whole(text)); }));
}
OBDATA to_longlong(const OBDATA& value) {
  if (value.is_null()) return node_null(type_longlong);
  return node_longlong(to<int64_t>(value, ot_get_longlong_value, exact_whole));
}
OBDATA to_real(const OBDATA& value) {
  if (value.is_null()) return node_null(type_real);
  return node_real(to<float>(value, ot_get_float_value, [](auto text) { return float(number_or_zero(text)); }));
}
OBDATA to_double(const OBDATA& value) {
  if (value.is_null()) return node_null(type_double);
  return node_double(to<double>(value, ot_get_double_value, number_or_zero));
}

}  // namespace kx
