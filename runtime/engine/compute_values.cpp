// The functions that compute_values.h describes. Those for `any` values stand at the end.
#include "runtime/engine/compute_values.h"

#include <cfloat>
#include <cmath>
#include <optional>

#include "platform/number/number.h"
#include "platform/text/text.h"
#include "platform/text/weight.h"
#include "runtime/engine/decode/known_type.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/model/error.h"
#include "runtime/values/dates.h"
#include "runtime/values/parts.h"
#include "runtime/values/relation.h"
#include "runtime/values/text.h"

namespace kx {
namespace {

// Where the operands lie. The result is a value of its own, or a number.
struct Operands {
  const Ins* ip;
  Slot* base;
  const OBDATA* operator[](size_t i) const {  // null for an operand that isn't there
    if (!i) return &slot_at(base, ip->b).node;
    const uint16_t at = i == 1 ? ip->c0 : ip->c1;
    if (!at) return nullptr;
    return &slot_at(base, at).node;
  }
  Decimal* room() const { return &slot_at(base, ip->a).payload; }  // for a decimal; an operand may lie there
};

void release_operand(ObThis* s, Slot& slot) {
  if (slot.node.mark != mark_owned || !slot.node.u || !ot_type_loc(slot.node)) return;
  if (owns_payload(slot.node)) ot_free_val_ptr(slot.node);
  else drop_temporary_with_object(s, slot);
}

[[gnu::noinline]] void release_operands(ObThis* s, const Ins* ip, Slot* base) {
  const uint16_t staying = ip[1].a;  // a bit for each operand that isn't released
  if (!(staying & 1)) release_operand(s, slot_at(base, ip->b));
  if (!(staying & 2)) release_operand(s, slot_at(base, ip->c0));
  if (!(staying & 4)) release_operand(s, slot_at(base, ip->c1));
}

// What the instruction COMPUTE_VALUE runs for a function of this file.
template <auto function>
void step(ObThis* s, const Ins* ip, Slot* base) {
  const OBDATA result = function(s, Operands{ip, base});
  if (ip[1].a != nothing_to_release) release_operands(s, ip, base);
  copy_node(slot_at(base, ip->a).node, result);
}

// A whole number, of whatever type it is.
[[gnu::always_inline]] inline int32_t number(const OBDATA& n) {
  if (n.type == type_long) return int32_t(n.u);
  if (n.type == type_integer) return int16_t(n.u);
  return ot_get_long_value(n);
}
bool is_missing(const OBDATA* n) { return n && n->is_null(); }

template <Relation relation>
bool are_related(std::u16string_view a, std::u16string_view b) {
  if constexpr (relation == Relation::eq || relation == Relation::ne) {
    const Equality known = equality(a, b);  // compares only code units, which is enough for most texts
    const bool equal = known == Equality::undecided ? equal_text(a, b) : known == Equality::equal;
    return equal == (relation == Relation::eq);
  }
  return holds(relation, compare_text(a, b));
}

// Here and below, an operand of another type counts as null: code from a damaged library may have anything there.
template <Relation relation>
OBDATA compare(ObThis*, const Operands& o) {
  if (!is_text(*o[0]) || !is_text(*o[1])) return node_null(type_boolean);
  return node_boolean(are_related<relation>(text_of(*o[0]), text_of(*o[1])));
}

template <Relation relation>
OBDATA compare_dates(ObThis*, const Operands& o) {
  const uint16_t type = o[0]->type;
  const bool is_moment = type >= type_date && type <= type_datetime;
  if (!is_moment || !is_single(*o[0], type) || !is_single(*o[1], type)) return node_null(type_boolean);
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_boolean);
  return node_boolean(holds(relation, compare_moments(*o[0], *o[1], relation)));
}

OBDATA test_null(ObThis*, const Operands& o) { return node_boolean(o[0]->is_null()); }

OBDATA length(ObThis*, const Operands& o) {
  if (!is_text(*o[0])) return node_null(type_long);
  return node_long(int32_t(text_of(*o[0]).size()));
}
OBDATA first_unit(ObThis*, const Operands& o) {
  if (!is_text(*o[0])) return node_null(type_integer);
  const std::u16string_view text = text_of(*o[0]);
  return node_integer(text.empty() ? 0 : int16_t(text[0]));
}

// What `part` leaves of the first operand. If `part` leaves the whole text, the text isn't copied but gets a further
// owner.
template <class Part>
OBDATA cut(ObThis* s, const Operands& o, Part&& part) {
  if (!is_text(*o[0]) || is_missing(o[1]) || is_missing(o[2])) return node_null(type_string);
  const std::u16string_view text = text_of(*o[0]);
  const std::u16string_view left = part(text);
  if (left.empty()) return node_empty(type_string);
  if (left.size() == text.size()) return node_string(static_cast<char16_t*>(s->lvalue_subpool->share(o[0]->text)));
  return node_string(s->lvalue_subpool->dup(left));
}

OBDATA left(ObThis* s, const Operands& o) {
  return cut(s, o, [&o](auto text) { return left_part(text, number(*o[1])); });
}
OBDATA right(ObThis* s, const Operands& o) {
  return cut(s, o, [&o](auto text) { return right_part(text, number(*o[1])); });
}
OBDATA mid(ObThis* s, const Operands& o) {
  return cut(s, o, [&o](auto text) { return middle(text, number(*o[1]), o[2] ? number(*o[2]) : INT32_MAX); });
}
OBDATA trim(ObThis* s, const Operands& o) {
  return cut(s, o, [](auto text) { return without_left_blanks(without_right_blanks(text)); });
}
OBDATA left_trim(ObThis* s, const Operands& o) { return cut(s, o, without_left_blanks); }
OBDATA right_trim(ObThis* s, const Operands& o) { return cut(s, o, without_right_blanks); }

template <void (*change)(std::span<char16_t>)>
OBDATA change_text(ObThis* s, const Operands& o) {
  if (!is_text(*o[0])) return node_null(type_string);
  return changed_text(s, text_of(*o[0]), change);
}

OBDATA fill(ObThis* s, const Operands& o) {
  if (!is_text(*o[0]) || o[1]->is_null()) return node_null(type_string);
  return filled_text(s, text_of(*o[0]), number(*o[1]));
}
OBDATA space(ObThis* s, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_string);
  return filled_text(s, u" ", number(*o[0]));
}

OBDATA is_number_text(ObThis*, const Operands& o) {
  if (!is_text(*o[0])) return node_null(type_boolean);
  const std::u16string_view text = text_of(*o[0]);
  return node_boolean(!text.empty() && is_number(text));
}

template <OBDATA (*convert)(const OBDATA&)>
OBDATA to_number(ObThis* s, const Operands& o) {
  const OBDATA result = convert(*o[0]);
  if (is_largest(result)) rt_error(s, err_overflow);  // the largest real stands for all that are too large
  return result;
}

OBDATA pos(ObThis*, const Operands& o) {
  if (!is_text(*o[0]) || !is_text(*o[1]) || is_missing(o[2])) return node_null(type_long);
  return node_long(position(text_of(*o[0]), text_of(*o[1]), o[2] ? number(*o[2]) : 1));
}

// A long as a text. Its length is counted first, so that the digits are written where they stay.
OBDATA digits(ObThis* s, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_string);
  const int32_t value = number(*o[0]);
  // Unsigned: the lowest long has no positive counterpart.
  uint32_t left = value < 0 ? 0 - uint32_t(value) : uint32_t(value);
  size_t size = value < 0 ? 2 : 1;
  for (uint64_t limit = 10; left >= limit; limit *= 10) ++size;
  auto* const text = static_cast<char16_t*>(s->lvalue_subpool->alloc((size + 1) * sizeof(char16_t)));
  char16_t* at = text + size;
  *at = 0;
  do *--at = char16_t(u'0' + left % 10);
  while (left /= 10);
  if (value < 0) *text = u'-';
  return node_string(text);
}

OBDATA class_name(ObThis* s, const Operands& o) { return class_name_value(s, *o[0]); }

// A view of an array's items, for code that only looks at them: they aren't copied.
OBDATA lend_items(ObThis* s, const Operands& o) {
  const OBDATA& n = *o[0];
  if (!n.is_array() || !n.array) {
    rt_error(s, err_null_array);
    return node_array(nullptr, n.type, n.group);
  }
  return node_array(lent_items(s, *n.array), n.type, n.group);
}

// ---- Dates

[[gnu::always_inline]] inline const DateTime& date(const OBDATA& n) {
  static constexpr DateTime none;
  if (n.is_array() || n.is_reference()) return none;
  const bool is_moment = n.type >= type_date && n.type <= type_datetime;
  if (is_moment && n.date) return *n.date;
  return none;
}

template <int (*part)(const DateTime&)>
OBDATA part_of_date(ObThis*, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_integer);
  return node_integer(int16_t(part(date(*o[0]))));
}

int hour_of(const DateTime& value) { return value.hour; }
int minute_of(const DateTime& value) { return value.minute; }
int second_of(const DateTime& value) { return value.second; }
int day_number_of(const DateTime& value) { return date_weekday(value) + 1; }

OBDATA days_after(ObThis*, const Operands& o) {
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_long);
  return node_long(date_diff_days(date(*o[1]), date(*o[0])));
}

OBDATA relative_date(ObThis* s, const Operands& o) {
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_date);
  return node_date(s, date_add_days(date(*o[0]), int16_t(number(*o[1]))), type_date);
}

// Only a year that is null makes the date null.
OBDATA make_date(ObThis* s, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_date);
  const bool missing = o[1]->is_null() || o[2]->is_null();
  const auto part = [&o](size_t i) { return int16_t(number(*o[i])); };
  return node_date(s, missing ? first_day : made_date(part(0), part(1), part(2)), type_date);
}

OBDATA relative_time(ObThis* s, const Operands& o) {
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_time);
  return node_date(s, time_add_seconds(date(*o[0]), number(*o[1])), type_time);
}

OBDATA seconds_after(ObThis*, const Operands& o) {
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_long);
  return node_long(time_diff_seconds(date(*o[1]), date(*o[0])));
}

// Only an hour that is null makes the time null.
OBDATA make_time(ObThis* s, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_time);
  const bool missing = o[1]->is_null() || o[2]->is_null();
  const auto part = [&o](size_t i) { return int16_t(number(*o[i])); };
  return node_date(s, missing ? DateTime() : made_time(part(0), part(1), part(2)), type_time);
}

// ---- Reals

// std::fmod works bit by bit. If the quotient is small and y is a whole number, their product is exact, and so is the
// rest.
double rest_of(double x, double y) {
  const double quotient = x / y;
  const double size = std::fabs(y);
  const bool small = std::fabs(quotient) < 0x1p26 && size < 0x1p26;
  if (!small || size != double(int32_t(size))) return std::fmod(x, y);
  double rest = std::fabs(x) - std::fabs(double(int32_t(quotient))) * size;
  if (rest < 0) rest += size;  // the quotient was rounded up to a whole one
  return std::copysign(rest, x);
}

OBDATA modulo(ObThis* s, const Operands& o) {
  if (o[0]->is_null() || o[1]->is_null()) return node_null(type_double);
  if (o[1]->d == 0) {
    rt_error(s, err_divide_by_zero);
    return node_double(o[0]->d);
  }
  return node_double(rest_of(o[0]->d, o[1]->d));
}

// ---- Decimals

Decimal decimal(const OBDATA& n) {
  if (n.is_array() || n.is_reference() || n.is_null()) return {};
  if (n.type == type_decimal) return decimal_of(n);
  return ot_get_dec_value(n);
}

// Rounds to a number of places that is only known when the code runs.
template <bool (*change)(Decimal&, const Decimal&, int places)>
OBDATA change_places(ObThis*, const Operands& o) {
  const bool null = o[0]->is_null() || o[1]->is_null();
  Decimal* const room = o.room();
  const bool done = !null && change(*room, decimal(*o[0]), int16_t(number(*o[1])));
  if (!done) *room = {};
  OBDATA result = node_decimal(room, mark_borrowed);
  static_assert(flag_null == 1);
  result.flags |= !done;  // sets flag_null without a jump
  return result;
}

OBDATA decimal_digits(ObThis* s, const Operands& o) {
  if (o[0]->is_null()) return node_null(type_string);
  return node_string(s, dec_to_string(decimal(*o[0])));
}

// ---- Values of type any, when they are of the usual types. Else these functions answer false and do nothing, and the
// instruction's handler does the work.

bool is_plain(const OBDATA& n) { return !(n.flags & (flag_null | flag_array | mode_mask)); }
bool is_long(const OBDATA& n) { return (n.type == type_long || n.type == type_integer) && is_plain(n); }
bool is_real(const OBDATA& n) { return (n.type == type_double && is_plain(n)) || is_long(n); }
int64_t whole(const OBDATA& n) { return n.type == type_long ? int32_t(n.u) : int16_t(n.u); }
double real(const OBDATA& n) { return n.type == type_double ? n.d : double(whole(n)); }

// Two whole numbers give a long. If one of the operands is a real, both are computed as doubles.
template <class Operation>
bool calculate(const OBDATA& x, const OBDATA& y, OBDATA& result) {
  if (is_long(x) && is_long(y)) {
    result = node_long(int32_t(Operation()(whole(x), whole(y))));
    return true;
  }
  if (!is_real(x) || !is_real(y)) return false;
  const double value = Operation()(real(x), real(y));
  if (!(std::fabs(value) < DBL_MAX)) return false;
  result = node_double(value);
  return true;
}

bool divide(const OBDATA& x, const OBDATA& y, OBDATA& result) {
  if (!is_real(x) || !is_real(y) || !real(y)) return false;
  const double value = real(x) / real(y);
  if (!(std::fabs(value) < DBL_MAX)) return false;
  result = node_double(value);
  return true;
}

// Whether the operand needn't be released: either it is a variable, which lies below all temporaries, or it owns
// nothing.
bool stays(const OBDATA& operand, const OBDATA& result) { return &operand < &result || !owns_something(operand); }

template <Relation relation>
bool are_related(double x, double y) {
  switch (relation) {
    case Relation::eq: return x == y;
    case Relation::ne: return x != y;
    case Relation::gt: return x > y;
    case Relation::lt: return x < y;
    case Relation::ge: return x >= y;
    case Relation::le: return x <= y;
  }
}

// How two values of one type stand to each other; nothing for types that need more care.
template <Relation relation>
std::optional<bool> relate_values(const OBDATA& x, const OBDATA& y) {
  constexpr bool equality = relation == Relation::eq || relation == Relation::ne;
  if (x.type != y.type || !is_plain(x) || !is_plain(y)) return {};
  switch (x.type) {
    case type_string: return are_related<relation>(text_of(x), text_of(y));
    case type_decimal: return holds(relation, dec_compare(decimal_of(x), decimal_of(y)));
    case type_date:
    case type_time:
    case type_datetime: return holds(relation, compare_values(x, y));
    case type_boolean:
      if (equality) return (x.u == y.u) == (relation == Relation::eq);
      return {};
    default: return {};
  }
}

// Whether one is a decimal and the other a double.
bool are_mixed(const OBDATA& x, const OBDATA& y) {
  const bool has_both =
      (x.type == type_decimal && y.type == type_double) || (x.type == type_double && y.type == type_decimal);
  return has_both && is_plain(x) && is_plain(y);
}

template <Relation relation>
bool relate(const OBDATA& x, const OBDATA& y, OBDATA& result) {
  if (is_real(x) && is_real(y)) {
    result = node_boolean(are_related<relation>(real(x), real(y)));
    return true;
  }
  if (are_mixed(x, y) && stays(x, result) && stays(y, result)) {
    double a = ot_get_double_value(x);
    double b = ot_get_double_value(y);
    ignore_noise(a, b);
    result = node_boolean(are_related<relation>(a, b));
    return true;
  }
  const std::optional<bool> answer = relate_values<relation>(x, y);
  if (!answer || !stays(x, result) || !stays(y, result)) return false;
  result = node_boolean(*answer);
  return true;
}

// An any as the type that it holds. A text or date still belongs to the variable that had it.
template <uint16_t type>
bool convert(const OBDATA& x, const OBDATA&, OBDATA& result) {
  if (type == type_long && is_long(x)) {
    result = node_long(int32_t(whole(x)));
    return true;
  }
  if (type == type_double && is_real(x)) {
    result = node_double(real(x));
    return true;
  }
  if (x.type != type || !is_plain(x)) return false;
  const bool stays = &x == &result;
  result = x;
  result.flags &= uint16_t(~flag_any);
  if (!stays) result.mark = mark_borrowed;
  return true;
}

}  // namespace

// Rows of opcodes.def without the word COMPUTE_ANY (in the function below, COMPUTE_VALUE) give an empty answer.
AnyFunction any_function_of(uint16_t opcode) {
  switch (opcode) {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) \
  case name:                                                               \
    return AnyFunction{how __VA_ARGS__};
#define COMPUTE_ANY(...) __VA_ARGS__
#include "runtime/engine/opcodes.inc"
    default: return nullptr;
  }
}

ValueComputation value_computation_of(uint16_t opcode) {
  switch (opcode) {
#define OP(number, name, operands, takes, leaves, family, facts, how, ...) \
  case name:                                                               \
    return {how __VA_ARGS__};
#define COMPUTE_VALUE(result, ...) step<__VA_ARGS__>, result
#include "runtime/engine/opcodes.inc"
    default: return {};
  }
}

namespace {

struct Named {
  std::u16string_view function;
  uint32_t fewest;  // arguments
  uint32_t most;
  ValueComputation computation;
};
const Named functions[] = {
    {u"classname", 1, 1, {step<class_name>, type_string}},
    {u"date", 3, 3, {step<make_date>, type_date}},
    {u"day", 1, 1, {step<part_of_date<day_of>>, type_integer}},
    {u"daynumber", 1, 1, {step<part_of_date<day_number_of>>, type_integer}},
    {u"daysafter", 2, 2, {step<days_after>, type_long}},
    {u"double", 1, 1, {step<to_number<to_double>>, type_double}},
    {u"fill", 2, 2, {step<fill>, type_string}},
    {u"hour", 1, 1, {step<part_of_date<hour_of>>, type_integer}},
    {u"integer", 1, 1, {step<to_number<to_integer>>, type_integer}},
    {u"left", 2, 2, {step<left>, type_string}},
    {u"long", 1, 1, {step<to_number<to_long>>, type_long}},
    {u"mid", 2, 3, {step<mid>, type_string}},
    {u"minute", 1, 1, {step<part_of_date<minute_of>>, type_integer}},
    {u"month", 1, 1, {step<part_of_date<month_of>>, type_integer}},
    {u"pos", 2, 3, {step<pos>, type_long}},
    {u"relativedate", 2, 2, {step<relative_date>, type_date}},
    {u"relativetime", 2, 2, {step<relative_time>, type_time}},
    {u"right", 2, 2, {step<right>, type_string}},
    {u"round", 2, 2, {step<change_places<dec_round>>, type_decimal}},
    {u"second", 1, 1, {step<part_of_date<second_of>>, type_integer}},
    {u"secondsafter", 2, 2, {step<seconds_after>, type_long}},
    {u"space", 1, 1, {step<space>, type_string}},
    {u"time", 3, 3, {step<make_time>, type_time}},
    {u"truncate", 2, 2, {step<change_places<dec_truncate>>, type_decimal}},
    {u"year", 1, 1, {step<part_of_date<year_of>>, type_integer}},
};

}  // namespace

ValueComputation value_computation_of(std::u16string_view function, uint32_t arguments, uint16_t type) {
  if (function == u"string" && arguments == 1) {
    if (type == type_long || type == type_integer) return {step<digits>, type_string};
    if (type == type_decimal) return {step<decimal_digits>, type_string};
    return {};
  }
  for (const Named& known : functions) {
    const bool takes_as_many = arguments >= known.fewest && arguments <= known.most;
    if (known.function == function && takes_as_many) return known.computation;
  }
  return {};
}

}  // namespace kx
