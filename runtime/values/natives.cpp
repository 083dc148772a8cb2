// The contract between scripts and built-in functions: reading arguments and setting the result. This file also has the
// functions of this folder that scripts call.
#include <algorithm>
#include <random>

#include "runtime/values/internal.h"

namespace kx {
namespace {

OBDATA* next_argument(ObThis* s) {
  ArgumentList& list = s->call.arguments;
  if (list.next >= list.count) return nullptr;
  OBDATA* const argument = &list[list.next];
  ++list.next;
  return argument;
}

// The next argument's value, also when it is passed by reference. `null` becomes true when it is null or missing.
const OBDATA* next_value(ObThis* s, bool& null) {
  const OBDATA* n = ot_get_next_evaled_arg(s);
  if (n && n->is_reference()) n = referred_place(s, *n->ref);
  null = !n || n->is_null();
  return n;
}

template <class T>
T number_argument(ObThis* s, bool& null, T (*read)(const OBDATA&)) {
  const OBDATA* n = next_value(s, null);
  if (n && !n->is_array()) return read(*n);
  return {};
}

}  // namespace

OBDATA* ot_get_next_evaled_arg_no_convert(ObThis* s) { return next_argument(s); }
OBDATA* ot_get_next_lvalue_arg(ObThis* s) { return next_argument(s); }

OBDATA* ot_get_next_evaled_arg(ObThis* s) {
  OBDATA* n = next_argument(s);
  if (!n || n->type != type_character) return n;
  if (n->is_null() || n->is_reference()) return n;
  const OwnedOperand old(s, *n);
  *n = node_string(s, ot_get_string_value(*old));
  return n;
}

OBDATA keep_argument(ObThis* s) {
  OBDATA* n = ot_get_next_evaled_arg(s);
  if (!n) return node_null(type_any);
  if (n->is_reference()) {
    const OBDATA* place = referred_place(s, *n->ref);
    return place ? own_value(s, node_borrowed(*place)) : node_null(type_any);
  }
  const OBDATA value = own_value(s, *n);
  const bool is_taken_over = owns_payload(*n) || (n->is_array() && n->mark == mark_owned);
  if (is_taken_over) n->u = 0;  // or the list would free it, too
  return value;
}

int16_t ot_get_intarg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_int_value); }
uint16_t ot_get_uintarg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_uint_value); }
int32_t ot_get_longarg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_long_value); }
int64_t ot_get_longlongarg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_longlong_value); }
double ot_get_doublearg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_double_value); }
Decimal ot_get_decarg(ObThis* s, bool& null) { return number_argument(s, null, ot_get_dec_value); }

bool boolean_argument(ObThis* s, bool& null) {
  const OBDATA* n = next_value(s, null);
  return !null && n->type == type_boolean && n->u;
}

OB_OBJECT_BASE* ot_get_obinstarg(ObThis* s, bool& null) {
  const OBDATA* n = next_value(s, null);
  if (null || !n->is_object()) return nullptr;
  return n->object;
}

OB_OBJECT_BASE* ot_get_curr_obinst_expr(ObThis* s) { return s->call.curr_rtinst; }

std::u16string_view string_argument(ObThis* s, bool& null) {
  const OBDATA* n = next_value(s, null);
  if (null || n->type != type_string || n->is_array()) return {};
  return text_of(*n);
}

std::span<const uint8_t> blob_argument(ObThis* s, bool& null) {
  const OBDATA* n = next_value(s, null);
  if (!null && n->type == type_blob && !n->is_array()) return bytes_of(*n);
  return {};
}

DateTime date_argument(ObThis* s, bool& null) {
  const OBDATA* n = next_value(s, null);
  if (null || n->is_array()) return {};
  const bool is_moment = n->type >= type_date && n->type <= type_datetime;
  return is_moment ? date_of(*n) : DateTime{};
}

// ---- Results

// A value that was made for the script, as most are, is handed over as it is.
void ot_set_return_val(ObThis* s, const OBDATA& value) {
  if (s->call.return_set) free_value(s, s->call.result.node);
  const bool made_for_it = value.mark == mark_owned && !(value.flags & (mode_mask | flag_array));
  if (made_for_it && value.type != type_decimal) [[likely]] {
    s->call.result.node = value;
    s->call.return_set = true;
    return;
  }
  const bool decimal = value.type == type_decimal && !value.is_array();
  const OBDATA own = decimal ? value : own_value(s, value);
  s->call.result.set(own);
  if (decimal) free_value(s, own);  // its digits have been copied into the slot
  s->call.return_set = true;
}

void return_string(ObThis* s, std::u16string_view text) {
  ot_set_return_val(s, node_string(s, text.substr(0, text.find(u'\0'))));
}
void ot_set_return_dec(ObThis* s, const Decimal& value) {
  Decimal copy = value;
  ot_set_return_val(s, node_decimal(&copy, mark_borrowed));
}
void return_date(ObThis* s, const DateTime& value, uint16_t type) { ot_set_return_val(s, node_date(s, value, type)); }
void ot_set_null_return_val(ObThis* s, uint16_t type) { ot_set_return_val(s, node_null(type)); }

void ot_no_return_val(ObThis* s) {
  if (s->call.return_set) free_value(s, s->call.result.node);
  s->call.result = {};
  s->call.return_set = false;
}

// ---- Random numbers

void ot_randomize(ObThis* s, uint32_t seed) { s->random = seed; }
int32_t ot_rand(ObThis* s, int32_t n) {
  if (n < 1) return 0;
  s->random = uint32_t(std::minstd_rand(s->random)());
  return int32_t(s->random & 0x7FFF) % n + 1;
}

// ---- Natives

int32_t ot_GarbageCollect(ObThis* s, uint32_t) {
  ob_run_garbage_collection(s);
  ot_no_return_val(s);
  return 1;
}

int32_t ot_GarbageCollectGetTimeLimit(ObThis* s, uint32_t) {
  ot_set_return_val(s, node_long(int32_t(s->gc_interval)));
  return 1;
}

int32_t ot_GarbageCollectSetTimeLimit(ObThis* s, uint32_t) {
  bool null;
  const int32_t interval = ot_get_longarg(s, null);
  OBDATA old = node_long(int32_t(s->gc_interval));
  if (null) old.flags |= flag_null;
  else s->gc_interval = uint32_t(interval);
  ot_set_return_val(s, old);
  return 1;
}

// Lets people try what happens when a built-in function breaks.
int32_t ot_cause_gpf(ObThis* s, uint32_t) {
  ot_set_return_val(s, node_long(0));
  rt_error(s, err_protection_fault);
  return 1;
}

// By this name, host programs once gave a session a function for events. Now events reach them in other ways, and this
// does nothing.
int32_t ot_SetExternalEventHandler(ObThis* s, uint32_t) {
  ot_no_return_val(s);
  return 1;
}

// Stores up to three numbers of bytes in the script's variables: what the session has from the system, what is in use,
// and the rest.
int32_t ot_system_memory(ObThis* s, uint32_t count) {
  const PoolStats stats = s->pool->stats();
  const uint64_t figures[] = {stats.total, stats.allocated, stats.total - std::min(stats.total, stats.allocated)};
  const auto as_long = [](uint64_t bytes) { return int32_t(std::min<uint64_t>(bytes, INT32_MAX)); };
  for (uint32_t i = 0; i < std::min(count, 3u); ++i) {
    const OBDATA* place = ot_get_next_lvalue_arg(s);
    if (place && place->is_reference()) ot_assign_ref_long(s, place->ref, as_long(figures[i]));
  }
  ot_set_return_val(s, node_long(as_long(stats.total)));
  return 1;
}

}  // namespace kx
