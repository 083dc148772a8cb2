// Extensions read and write script values by many functions, one for each type and kind of place. The functions here do
// the common work: they read the value of a place as a type, and store a value in a place.
#pragma once
#include "features/extension/session/context.h"
#include "runtime/typedef/ids/types.h"

namespace kx::extension {

// The types by the names that those functions have: code::Long is for GetLong, GetLongField and so on. Object stands
// for an object of any class, Array for an array with items of any type.
namespace code {
// clang-format off
constexpr uint16_t Int = type_integer, Long = type_long, Real = type_real, Double = type_double, Decimal = type_decimal,
                   String = type_string, StringText = type_string, Boolean = type_boolean, Uint = type_uint,
                   Ulong = type_ulong, Blob = type_blob, Date = type_date, Time = type_time, DateTime = type_datetime,
                   Char = type_character, LongLong = type_longlong, Object = ids::type::fluxobject, Array = no_class;
// clang-format on
}  // namespace code

// The place behind a handle, if it has a value of that type.
Place typed_place(Context&, const void* handle, uint16_t type);
// These three are for read() below: they read a handle, a whole number or a real number.
Token read_handle(Context&, const Place&, uint16_t type);
int64_t read_whole(Context&, const OBDATA&);
double read_real(Context&, const OBDATA&);

// The value of a place as T, or T's zero when the value is null; `null` tells the two apart.
template <class T>
T read(Context& context, const Place& place, uint16_t type, KXBool* null = nullptr) {
  const bool absent = !place || place.node->is_null();
  if (null) *null = absent;
  const bool has_type = place && place.node->type == type && !place.node->is_array();
  // Even a null string or blob has a handle, through which the extension can give it a value.
  constexpr bool has_text = std::is_same_v<T, KXString*> || std::is_same_v<T, KXBlob*>;
  const bool can_be_given = has_text && has_type;
  if (absent && !can_be_given) return T();

  if constexpr (std::is_pointer_v<T>) return reinterpret_cast<T>(read_handle(context, place, type));
  else if constexpr (std::is_floating_point_v<T>) return T(read_real(context, *place.node));
  else if (has_type) return T(place.node->u);
  else return T(read_whole(context, *place.node));
}

// The value behind a handle that a setter was given; it must be handed to `store` at once. Nothing if what the handle
// stood for is gone. A null handle is a null value.
std::optional<OBDATA> given_handle(Context&, const void* handle, uint16_t type);
OBDATA node_of(OB_OBJECT_BASE*);

// A whole number goes into the value word as an unsigned number, since a sign would fill the upper bits.
template <class T>
OBDATA number_node(T value, uint16_t type) {
  if constexpr (std::is_same_v<T, float>) return node_real(value);
  else if constexpr (std::is_same_v<T, double>) return node_double(value);
  else return make_node(type == type_boolean ? value != 0 : std::make_unsigned_t<T>(value), flags_of_type(type), type);
}

// What a setter was given, ready for `store`: a text, a handle or a number.
template <class T>
std::optional<OBDATA> given(Context& context, T value, uint16_t type) {
  constexpr bool is_text = std::is_same_v<T, const char16_t*> || std::is_same_v<T, const char*>;
  if constexpr (is_text) {
    if (!value) return node_null(type_string);
    return node_string(context.s, wide_text(value));
  } else if constexpr (std::is_pointer_v<T>) {
    return given_handle(context, value, type);
  } else {
    return number_node(value, type);
  }
}

// Stores the value, or drops it, and answers a KXResult. Nothing is converted, but a number may become an enumerated
// value.
int32_t store(Context&, const Place&, std::optional<OBDATA>);
int32_t store_null(Context&, const Place&);
bool fits(Context&, const OBDATA& target, const OBDATA& value);
void drop(Context&, OBDATA);  // frees a value that isn't stored after all

// Whether the variable is of type any, whatever value it has now.
inline bool is_declared_any(const OBDATA& variable) {
  if (variable.flags & flag_any) return true;
  return variable.type == type_any && !variable.is_array();
}
inline Place place_of(Value* value) { return value ? value->place() : Place(); }

// Moves a value out of its place, to the extension.
IKX_Value* acquire(Context&, const Place&);
void copy_value(Context&, const Place& to, const Place& from);
// A value object for a variable, field or item of type any. It ends with the extension's innermost frame.
IKX_Value* value_over(Context&, const Place&, KXBool* null);

// An empty value of a declared type, as the first value of a variable; a structure isn't made.
OBDATA empty_value(ObThis*, const OB_GROUP_DATA&, uint16_t type);

}  // namespace kx::extension
