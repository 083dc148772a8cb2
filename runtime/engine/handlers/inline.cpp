// Built-in functions that are instructions of their own.
#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "platform/date/date.h"
#include "platform/text/text.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/model/error.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// ---- Numbers, in place

// Puts the result in the argument's place. The result of a null argument is null.
int32_t replace(OBDATA& n, const OBDATA& result) {
  const uint16_t null = n.flags & flag_null;
  n = result;
  n.flags |= null;
  return 1;
}

// The lowest number has no positive counterpart, and stays as it is.
template <class T, uint16_t type>
int32_t abs_whole(ObThis*, Slot* top, const uint16_t*) {
  using U = std::make_unsigned_t<T>;
  OBDATA& n = top[-1].node;
  const T v = T(n.u);
  const U magnitude = v < 0 ? U(0) - U(v) : U(v);
  return replace(n, make_node(magnitude, flags_of_type(type), type));
}

// Functions that have a value for every number.
template <double (*function)(double)>
int32_t real(ObThis*, Slot* top, const uint16_t*) {
  OBDATA& n = top[-1].node;
  return replace(n, node_double(n.is_null() ? 0 : function(n.d)));
}
double times_pi(double x) { return x * 3.141592653589793; }

// Functions that have a value only for numbers above 0, or from 0 on. All other numbers stay as they are, and raise an
// error. Only for the logarithm to base 10, 0 stays without an error.
template <double (*function)(double)>
int32_t partial(ObThis* s, Slot* top, const uint16_t* op) {
  OBDATA& n = top[-1].node;
  replace(n, node_double(n.d));
  if (n.is_null()) return 1;
  if (n.d == 0 && op[0] == SM_LOGTEN) return 1;
  const bool has_value = n.d > 0 || (n.d == 0 && op[0] != SM_LOG);
  if (!has_value) return rt_error(s, err_negative);
  return replace(n, node_double(function(n.d)));
}

int32_t factorial(ObThis*, Slot* top, const uint16_t*) {
  constexpr int largest = 170;  // whose factorial a double can hold
  const int16_t n = int16_t(top[-1].node.u);
  const bool null = top[-1].node.is_null() || n > largest;
  double result = 1;
  for (int i = 2; i <= n && !null; ++i) result *= i;
  top[-1].node = node_double(null ? 0 : result);
  if (null) top[-1].node.flags |= flag_null;
  return 1;
}

// The upper or lower 16 bits of a long.
template <int shift>
int32_t half(ObThis*, Slot* top, const uint16_t*) {
  OBDATA& n = top[-1].node;
  return replace(n, node_integer(n.is_null() ? int16_t(-1) : int16_t(uint32_t(n.u) >> shift)));
}

int32_t random_long(ObThis* s, Slot* top, const uint16_t*) {
  OBDATA& n = top[-1].node;
  return replace(n, node_long(ot_rand(s, int32_t(n.u))));
}

// No compiler makes this instruction.
int32_t not_generated(ObThis* s, Slot*, const uint16_t* op) {
  report_inconsistency(s, /*source=*/"sfintfun",
                       std::string(rt_pcode_name_index(op[0]).substr(3)) + " should not be generated");
  return 1;
}

// ---- Two numbers

enum class Pick { remainder, least, greatest };

template <class T, Pick pick, uint16_t type>
int32_t whole_pair(ObThis* s, Slot* top, const uint16_t*) {
  OBDATA& a = top[-2].node;
  const T x = T(a.u);
  const T y = T(top[-1].node.u);
  replace(a, make_node(std::make_unsigned_t<T>(x), flags_of_type(type), type));
  if (a.is_null() || top[-1].node.is_null()) {
    a.flags |= flag_null;
    return 1;
  }
  if (pick == Pick::remainder && y == 0) return rt_error(s, err_divide_by_zero);
  T result = pick == Pick::least ? std::min(x, y) : std::max(x, y);
  if constexpr (pick == Pick::remainder) {
    const bool by_minus_one = std::is_signed_v<T> && y == T(-1);  // would trap for the lowest number
    result = by_minus_one ? T(0) : T(x % y);
  }
  a.u = std::make_unsigned_t<T>(result);
  return 1;
}

// ---- Text

// Puts what `make` makes of the text in its place. The text is released; a null text gives a null result.
template <class Make>
int32_t from_text(ObThis* s, Slot& slot, uint16_t type, Make&& make) {
  const bool null = slot.node.is_null() || !is_single(slot.node, type_string);
  const OBDATA result = null ? node_null(type) : make(text_in(slot));
  drop_temporary(s, slot);
  slot.node = result;
  return 1;
}

int32_t length(ObThis* s, Slot* top, const uint16_t*) {
  return from_text(s, top[-1], type_long, [](auto text) { return node_long(int32_t(text.size())); });
}

// The length of a blob in bytes. The argument can be an any: whatever else the any holds becomes a text.
int32_t blob_length(ObThis* s, Slot* top, const uint16_t* op) {
  OBDATA& n = top[-1].node;
  if (!n.is_null() && !is_single(n, type_blob)) {
    const int32_t go_on = convert_to_any(s, top[-1], class_handle(no_group, type_string));
    return length(s, top, op) && go_on;  // length() releases the value, also after a failure
  }
  const bool null = n.is_null() || n.type != type_blob || n.is_array();
  const OBDATA result = null ? node_null(type_long) : node_long(int32_t(bytes_of(n).size()));
  drop_temporary(s, top[-1]);
  n = result;
  return 1;
}

template <DateKind kind>
int32_t is_date_text(ObThis* s, Slot* top, const uint16_t*) {
  return from_text(s, top[-1], type_boolean, [](auto text) {
    DateTime ignored;
    return node_boolean(datetime_parse(ignored, text, kind));
  });
}

// The bytes of a text. The second operand says how many arguments there are: the text, and perhaps an encoding.
int32_t blob(ObThis* s, Slot* top, const uint16_t* op) {
  Slot& text = top[-int(op[2])];
  const OBDATA encoding = op[2] == 2 ? top[-1].node : node_integer(int16_t(Encoding::utf16le));
  if (encoding.is_null()) text.node.flags |= flag_null;
  return from_text(s, text, type_blob, [&](std::u16string_view from) {
    const auto bytes = encode(from, Encoding(int16_t(encoding.u)));
    if (!bytes) return node_null(type_blob);
    return node_blob(s, {reinterpret_cast<const uint8_t*>(bytes->data()), bytes->size()});
  });
}

// ---- Questions about any value

int32_t value_is_null(ObThis* s, Slot* top, const uint16_t*) {
  const bool null = top[-1].node.is_null();
  drop_temporary_with_object(s, top[-1]);
  top[-1].node = node_boolean(null);
  return 1;
}

int32_t is_valid(ObThis* s, Slot* top, const uint16_t*) {
  OBDATA& n = top[-1].node;
  const bool null = n.is_null();
  const bool valid = is_valid_object(n);
  drop_temporary_with_object(s, top[-1]);
  n = node_boolean(!null && valid);
  if (null) n.flags |= flag_null;
  return 1;
}

}  // namespace

void add_inline_handlers(Handler* by_opcode) {
#define OP KX_ADD_HANDLER
#define IN_INLINE(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
}

}  // namespace kx
