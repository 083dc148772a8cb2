// The loop. Each instruction ends by jumping to the next one's label; whatever isn't short is a function elsewhere.
//
// Nodes are read and written as two 8-byte halves. Compilers like to merge them into one 16-byte move, which then has
// to wait until both halves are stored; the empty asm in `copy` keeps them apart.
#include <cfloat>
#include <cmath>
#include <cstring>

#include "runtime/engine/calls/from_scripts.h"
#include "runtime/engine/decode/decode.h"
#include "runtime/engine/calls/external.h"
#include "runtime/engine/handlers/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/h/array.h"
#include "runtime/h/error.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx {
namespace {

const void* const* labels;

uint64_t meta(const OBDATA& n) {
  uint64_t m;
  std::memcpy(&m, &n.flags, sizeof m);
  return m;
}
void put(OBDATA& n, uint64_t word, uint64_t m) {
  n.u = word;
  std::memcpy(&n.flags, &m, sizeof m);
}
void copy(OBDATA& to, const OBDATA& from) {
  uint64_t word = from.u;
  asm("" : "+r"(word));
  put(to, word, meta(from));
}

constexpr uint64_t meta_of(uint16_t type) {
  return flags_of_type(type) | uint64_t(type) << 16 | uint64_t(no_group) << 32;
}
constexpr auto metas = [] {
  std::array<uint64_t, type_code_count> all{};
  for (uint16_t type = 0; type < all.size(); ++type) all[type] = meta_of(type);
  return all;
}();
constexpr uint64_t null_bit = flag_null, borrowed = uint64_t(mark_borrowed) << 48;
// What a plain number of a type has in the low half of its meta word, null or not.
constexpr uint32_t kind_mask = 0xFFFF0000 | flag_array | mode_mask;
bool is_typed(const OBDATA& n, uint16_t type) {
  return (uint32_t(meta(n)) & (kind_mask | flag_any)) == uint32_t(type) << 16;
}

// A real as a whole number: cut, and the lowest number when it is too large.
int64_t whole(double v) { return std::fabs(v) < 0x1p63 ? int64_t(v) : INT64_MIN; }

bool interrupted(const EngineState& e) { return e.pending_exception || e.attention.load(std::memory_order_relaxed); }

// A call whose types the decoder didn't know, with arguments that need no conversion.
bool arguments_fit(const CallTarget& target, uint16_t sig, const Slot* slot0) {
  if (!target.sig.load(std::memory_order_acquire) || sig == 0xFFFF || sig != unknown_signature + target.parameters)
    return false;
  const OBDATA* declared = target.routine->frame.initial.data();
  for (uint16_t k = 0; k < target.parameters; ++k) {
    const OBDATA& value = slot0[1 + k].node;
    if (known_type(declared[k]) != known_type(value) || value.type == type_any || value.flags & flag_any) return false;
  }
  return true;
}

bool has_only_numbers(const OB_OBJECT_LOCAL& object) {
  const OBDATA *field = object.fields(), *end = field + object.type->shared->field_count();
  while (field != end && !(field->u && ot_type_loc(*field))) ++field;
  return field == end;
}

bool descends(const OB_RUNTIME_CLASS* type, const OB_RUNTIME_CLASS* ancestor) {
  while (type && type != ancestor) type = type->parent;
  return type;
}

// How the types of the instructions lie in the value word.
#define VALUE_INT(n) int16_t((n).u)
#define VALUE_UINT(n) uint16_t((n).u)
#define VALUE_LONG(n) int32_t((n).u)
#define VALUE_ULONG(n) uint32_t((n).u)
#define VALUE_LONGLONG(n) (n).i
#define VALUE_FLOAT(n) (n).real()
#define VALUE_DOUBLE(n) (n).d
#define WORD_INT(v) uint64_t(uint16_t(v))
#define WORD_UINT(v) uint64_t(uint16_t(v))
#define WORD_LONG(v) uint64_t(uint32_t(v))
#define WORD_ULONG(v) uint64_t(uint32_t(v))
#define WORD_LONGLONG(v) uint64_t(v)
#define WORD_FLOAT(v) uint64_t(std::bit_cast<uint32_t>(float(v)))
#define WORD_DOUBLE(v) std::bit_cast<uint64_t>(double(v))
// The number in an instruction.
#define NUMBER_INT(c) int16_t(c)
#define NUMBER_UINT(c) uint16_t(c)
#define NUMBER_LONG(c) (c)
#define NUMBER_ULONG(c) uint32_t(c)
#define NUMBER_LONGLONG(c) int64_t(c)
#define NUMBER_FLOAT(c) std::bit_cast<float>(c)
#define NUMBER_DOUBLE(c) double(c)
#define META_INT meta_of(type_integer)
#define META_UINT meta_of(type_uint)
#define META_LONG meta_of(type_long)
#define META_ULONG meta_of(type_ulong)
#define META_LONGLONG meta_of(type_longlong)
#define META_FLOAT meta_of(type_real)
#define META_DOUBLE meta_of(type_double)

// clang-format off
#define R(offset) (*reinterpret_cast<OBDATA*>(reinterpret_cast<uint64_t*>(base) + (offset)))
#define SLOT(offset) reinterpret_cast<Slot*>(reinterpret_cast<uint64_t*>(base) + (offset))
#define GO goto *ip->label
#define NEXT do { ++ip; GO; } while (0)
#define NULLS(x, y) ((meta(x) | meta(y)) & null_bit)
// Everything outside the loop finds the frame and the top of the stack in the session.
#define SYNC() (frame->ip = ip, e.frame = frame, sync_top(e, *frame, ip))
// Goes on where a function says.
#define FOLLOW(call)                                   \
  do {                                                 \
    SYNC();                                            \
    const Ins* to = (call);                            \
    if (!to) return !std::exchange(e.run_stopped, false); \
    frame = e.frame, base = frame->base, ip = to;      \
    GO;                                                \
  } while (0)
// Goes on behind this instruction unless its function has failed or left something to look at.
#define AFTER(words, call)                                                     \
  do {                                                                         \
    SYNC();                                                                    \
    const bool failed = !(call);                                               \
    if (failed || interrupted(e)) [[unlikely]] FOLLOW(look_up(s, ip + (words), failed)); \
    ip += (words);                                                             \
    GO;                                                                        \
  } while (0)
// The long half of an instruction that has an ordinary handler, too.
#define BY_HANDLER(top) handlers[frame->routine->words[ip->c]](s, top, frame->routine->words + ip->c)
#define JUMP_BY(distance) do { ip += (distance); GO; } while (0)
#define JUMP_BACK_BY(distance)                                                                          \
  do {                                                                                                  \
    ip += (distance);                                                                                   \
    if (e.attention.load(std::memory_order_relaxed)) [[unlikely]] FOLLOW(look_up(s, ip, false));        \
    GO;                                                                                                 \
  } while (0)

}  // namespace

bool rt_execute_pcode(ObThis* s) {
  static const void* const table[] = {
#define X(name) &&L_##name,
    KX_ALL_INS(X)
#undef X
  };
  if (!s) {
    labels = table;
    return true;
  }
  EngineState& e = s->engine;
  Frame* frame = e.frame;
  Slot* base = frame->base;
  const Ins* ip = frame->ip;
  GO;

  // ---- Values

  L_EXIT: e.frame = frame; return true;
  L_MOVE: copy(R(ip->a), R(ip->b)); NEXT;
  L_MOVE_ANY: move_any(*SLOT(ip->a), *SLOT(ip->b)); NEXT;
  L_MOVE_OUT: move_out(*SLOT(ip->a), *SLOT(ip->b)); NEXT;
  L_STORE: {
    OBDATA &to = R(ip->a), &from = R(ip->b);
    const uint64_t m = (meta(to) & ~null_bit) | (meta(from) & null_bit);
    put(to, from.u, m);
    NEXT;
  }
  L_LOAD:
    put(R(ip->a), ip->b == type_longlong ? uint64_t(int64_t(ip->c)) : uint32_t(ip->c),
        ip->b < metas.size() ? metas[ip->b] : META_INT);
    NEXT;
  L_LOAD_CONST: copy(R(ip->a), reinterpret_cast<const OBDATA&>(ip[1])); ip += 2; GO;
  L_AND: {
    OBDATA &x = R(ip->b), &y = R(ip->c);
    put(R(ip->a), uint16_t(x.u) && uint16_t(y.u), NULLS(x, y) | meta_of(type_boolean));
    NEXT;
  }
  L_OR: {
    OBDATA &x = R(ip->b), &y = R(ip->c);
    const bool either = (!x.is_null() && uint16_t(x.u)) || (!y.is_null() && uint16_t(y.u));
    put(R(ip->a), either, (meta(x) & meta(y) & null_bit) | meta_of(type_boolean));
    NEXT;
  }
  L_NOT: put(R(ip->a), !uint16_t(R(ip->b).u), (meta(R(ip->b)) & null_bit) | meta_of(type_boolean)); NEXT;

  // ---- Numbers

  L_MOD_LONG: {
    OBDATA &x = R(ip->b), &y = R(ip->c);
    const int32_t divisor = VALUE_LONG(y);
    const uint64_t m = NULLS(x, y) | META_LONG;
    if (divisor == 0 && !(m & null_bit)) [[unlikely]]
      AFTER(1, (put(R(ip->a), WORD_LONG(x.u), m), rt_error(s, err_divide_by_zero)));
    put(R(ip->a), divisor + 1u < 2 ? 0 : WORD_LONG(VALUE_LONG(x) % divisor), m);
    NEXT;
  }

  L_SQRT: {
    const OBDATA& x = R(ip->b);
    if (x.is_null() || !(x.d >= 0)) [[unlikely]] AFTER(1, (copy(R(ip->a), x), BY_HANDLER(SLOT(ip->a) + 1)));
    put(R(ip->a), WORD_DOUBLE(std::sqrt(x.d)), META_DOUBLE);
    NEXT;
  }

#define BINARY(T, name, op)                                                    \
  L_##name##_##T: {                                                            \
    OBDATA &x = R(ip->b), &y = R(ip->c);                                       \
    const uint64_t m = NULLS(x, y) | META_##T, v = WORD_##T(x.u op y.u);       \
    put(R(ip->a), v, m);                                                       \
    NEXT;                                                                      \
  }
#define COUNT(name, T, limit)                                                  \
  L_##name##_##T: {                                                            \
    OBDATA& x = R(ip->a);                                                      \
    const bool below = VALUE_##T(x) < NUMBER_##T(limit) && !(meta(x) & null_bit);        \
    x.u = WORD_##T(x.u + 1);                                                   \
    if (!below) NEXT;                                                          \
    JUMP_BACK_BY(int16_t(ip->b));                                              \
  }
#define INTEGER(unused, T)                                                     \
  BINARY(T, ADD, +) BINARY(T, SUB, -) BINARY(T, MULT, *)                       \
  L_ADDI_##T: {                                                                \
    OBDATA& x = R(ip->b);                                                      \
    const uint64_t m = (meta(x) & null_bit) | META_##T, v = WORD_##T(x.u + uint64_t(int64_t(ip->c))); \
    put(R(ip->a), v, m);                                                       \
    NEXT;                                                                      \
  }                                                                            \
  L_NEGATE_##T: {                                                              \
    OBDATA& x = R(ip->b);                                                      \
    const uint64_t m = (meta(x) & null_bit) | META_##T, v = WORD_##T(0 - x.u); \
    put(R(ip->a), v, m);                                                       \
    NEXT;                                                                      \
  }                                                                            \
  L_NEXT_##T: {                                                                \
    OBDATA& limit = R(ip->c);                                                  \
    OBDATA& x = R(ip->a);                                                      \
    const bool below = VALUE_##T(x) < VALUE_##T(limit) && !NULLS(x, limit);    \
    x.u = WORD_##T(x.u + 1);                                                   \
    if (!below) NEXT;                                                          \
    JUMP_BACK_BY(int16_t(ip->b));                                              \
  }                                                                            \
  COUNT(NEXTI, T, ip->c)
  KX_INTEGERS(INTEGER, )

  // The largest number as a result counts as an overflow; which results do is the instruction's affair.
#define REAL(T, name, op, edge)                                                \
  L_##name##_##T: {                                                            \
    OBDATA &x = R(ip->b), &y = R(ip->c);                                       \
    const uint64_t m = NULLS(x, y) | META_##T;                                 \
    const double v = double(VALUE_##T(x)) op double(VALUE_##T(y));             \
    put(R(ip->a), WORD_##T(v), m);                                             \
    if (std::fabs(v) >= (edge)) [[unlikely]] AFTER(1, check_overflow(s, ip, v)); \
    NEXT;                                                                      \
  }
#define REALS(T, edge)                                                         \
  REAL(T, ADD, +, edge) REAL(T, SUB, -, edge) REAL(T, MULT, *, edge)           \
  L_NEGATE_##T: {                                                              \
    OBDATA& x = R(ip->b);                                                      \
    const uint64_t m = (meta(x) & null_bit) | META_##T;                        \
    put(R(ip->a), WORD_##T(-VALUE_##T(x)), m);                                 \
    NEXT;                                                                      \
  }                                                                            \
  L_DIV_##T: {                                                                 \
    OBDATA &x = R(ip->b), &y = R(ip->c);                                       \
    if (VALUE_##T(y) == 0) [[unlikely]] AFTER(1, divide_by_zero(s, ip, base)); \
    const uint64_t m = NULLS(x, y) | META_##T;                                 \
    const double v = double(VALUE_##T(x)) / double(VALUE_##T(y));              \
    put(R(ip->a), WORD_##T(v), m);                                             \
    if (std::fabs(v) >= (edge)) [[unlikely]] AFTER(1, check_overflow(s, ip, v)); \
    NEXT;                                                                      \
  }
  REALS(FLOAT, FLT_MAX)
  REALS(DOUBLE, DBL_MAX)

#define REAL_PAIR(first, op, second, next_op)                                  \
  L_##first##_DOUBLE_THEN_##second##_DOUBLE: {                                 \
    const OBDATA &x = R(ip->b), &y = R(ip->c), &z = R(ip[1].c);                \
    const double v = x.d op y.d;                                               \
    const double w = v next_op z.d;                                            \
    if ((meta(x) | meta(y) | meta(z)) & null_bit || !(std::fabs(v) + std::fabs(w) < DBL_MAX)) [[unlikely]] \
      goto L_##first##_DOUBLE;                                                 \
    put(R(ip->a), WORD_DOUBLE(v), META_DOUBLE);                                \
    put(R(ip[1].a), WORD_DOUBLE(w), META_DOUBLE);                              \
    JUMP_BY(2);                                                                \
  }
#define REAL_PAIRS(first, op) REAL_PAIR(first, op, ADD, +) REAL_PAIR(first, op, SUB, -) REAL_PAIR(first, op, MULT, *)
  REAL_PAIRS(ADD, +) REAL_PAIRS(SUB, -) REAL_PAIRS(MULT, *)

#define RELATION(T, name, op)                                                                                  \
  L_##name##_##T: {                                                                                            \
    OBDATA &x = R(ip->b), &y = R(ip->c);                                                                       \
    const uint64_t m = NULLS(x, y) | meta_of(type_boolean), v = VALUE_##T(x) op VALUE_##T(y);                  \
    put(R(ip->a), v, m);                                                                                       \
    NEXT;                                                                                                      \
  }                                                                                                            \
  L_JN##name##_##T: {                                                                                          \
    OBDATA &x = R(ip->a), &y = R(ip->c);                                                                       \
    if (VALUE_##T(x) op VALUE_##T(y) && !NULLS(x, y)) NEXT;                                                    \
    JUMP_BY(int16_t(ip->b));                                                                                   \
  }                                                                                                            \
  L_J##name##_##T: {                                                                                           \
    OBDATA &x = R(ip->a), &y = R(ip->c);                                                                       \
    if (!(VALUE_##T(x) op VALUE_##T(y) && !NULLS(x, y))) NEXT;                                                 \
    JUMP_BACK_BY(int16_t(ip->b));                                                                              \
  }                                                                                                            \
  L_JN##name##I_##T: {                                                                                         \
    OBDATA& x = R(ip->a);                                                                                      \
    if (VALUE_##T(x) op NUMBER_##T(ip->c) && !(meta(x) & null_bit)) NEXT;                                      \
    JUMP_BY(int16_t(ip->b));                                                                                   \
  }                                                                                                            \
  L_J##name##I_##T: {                                                                                          \
    OBDATA& x = R(ip->a);                                                                                      \
    if (!(VALUE_##T(x) op NUMBER_##T(ip->c) && !(meta(x) & null_bit))) NEXT;                                   \
    JUMP_BACK_BY(int16_t(ip->b));                                                                              \
  }
#define RELATIONS(unused, T) \
  RELATION(T, EQ, ==) RELATION(T, NE, !=) RELATION(T, GT, >) RELATION(T, LT, <) RELATION(T, GE, >=) RELATION(T, LE, <=)
  KX_INTEGERS(RELATIONS, )
  KX_REALS(RELATIONS, )

#define CONVERT(F, T, how)                                                     \
  L_##F##_TO_##T: {                                                            \
    OBDATA& x = R(ip->b);                                                      \
    const uint64_t m = (meta(x) & null_bit) | META_##T;                        \
    put(R(ip->a), WORD_##T(how(VALUE_##F(x))), m);                             \
    NEXT;                                                                      \
  }
#define FROM_WHOLE(T) CONVERT(INT, T, ) CONVERT(UINT, T, ) CONVERT(LONG, T, ) CONVERT(ULONG, T, ) CONVERT(LONGLONG, T, )
#define TO_INTEGER(unused, T) FROM_WHOLE(T) CONVERT(FLOAT, T, whole) CONVERT(DOUBLE, T, whole)
#define TO_REAL(unused, T) FROM_WHOLE(T) CONVERT(FLOAT, T, ) CONVERT(DOUBLE, T, )
  KX_INTEGERS(TO_INTEGER, )
  KX_REALS(TO_REAL, )

  // ---- Jumps

  L_JUMP: JUMP_BY(ip->c);
  L_JUMP_BACK: JUMP_BACK_BY(ip->c);
  L_JUMP_FALSE: {
    OBDATA& x = R(ip->a);
    if (!(meta(x) & null_bit) && uint16_t(x.u)) NEXT;
    JUMP_BACK_BY(ip->c);
  }
  L_JUMP_TRUE: {
    OBDATA& x = R(ip->a);
    if ((meta(x) & null_bit) || uint16_t(x.u) != 1) NEXT;
    JUMP_BACK_BY(ip->c);
  }

  // ---- Fields, variables, items

  L_GET_FIELD: {
    OB_OBJECT_BASE* o = R(ip->b).object;
    if (!o || ip->c0 >= o->type->fields) [[unlikely]] AFTER(1, get_field(s, ip, base));
    const OBDATA& field = static_cast<OB_OBJECT_LOCAL*>(o)->fields()[ip->c0];
    put(R(ip->a), field.u, meta(field) | borrowed);
    NEXT;
  }
  L_GET_FIELD_AS: {
    OB_OBJECT_BASE* o = R(ip->b).object;
    if (!o || ip->c0 >= o->type->fields) [[unlikely]] AFTER(1, get_field(s, ip, base));
    const OBDATA& field = static_cast<OB_OBJECT_LOCAL*>(o)->fields()[ip->c0];
    if (!is_typed(field, ip->c1)) [[unlikely]] AFTER(1, get_field(s, ip, base));
    copy(R(ip->a), field);
    NEXT;
  }
  L_SET_FIELD: {
    OB_OBJECT_BASE* o = R(ip->b).object;
    if (!o || ip->c0 >= o->type->fields) [[unlikely]] AFTER(1, set_field(s, ip, base));
    OBDATA& field = static_cast<OB_OBJECT_LOCAL*>(o)->fields()[ip->c0];
    const uint64_t m = meta(field);
    if ((uint32_t(m) & kind_mask) != uint32_t(ip->c1) << 16) [[unlikely]] AFTER(1, set_field(s, ip, base));
    OBDATA& value = R(ip->a);
    put(field, value.u, (m & ~null_bit) | (meta(value) & null_bit));
    NEXT;
  }
#define CHANGE_FIELD(name, T, in, op, edge_reached)                                                            \
  L_##name##_##T: {                                                                                            \
    OB_OBJECT_BASE* o = R(ip->b).object;                                                                       \
    if (!o || ip->c0 >= o->type->fields) [[unlikely]] AFTER(1, add_to_field(s, ip, base));                     \
    OBDATA &field = static_cast<OB_OBJECT_LOCAL*>(o)->fields()[ip->c0], &value = R(ip->a);                     \
    const auto sum = field.in op value.in;                                                                     \
    const bool plain = (uint32_t(meta(field)) & (kind_mask | null_bit)) == uint32_t(ip->c1) << 16;             \
    if (!plain || (meta(value) & null_bit) || edge_reached) [[unlikely]] AFTER(1, add_to_field(s, ip, base));  \
    field.u = WORD_##T(sum);                                                                                   \
    NEXT;                                                                                                      \
  }
  CHANGE_FIELD(ADD_FIELD, LONG, u, +, false)
  CHANGE_FIELD(SUB_FIELD, LONG, u, -, false)
  CHANGE_FIELD(ADD_FIELD, DOUBLE, d, +, std::fabs(sum) >= DBL_MAX)
  CHANGE_FIELD(SUB_FIELD, DOUBLE, d, -, std::fabs(sum) >= DBL_MAX)
  L_GET_ARGUMENT: {
    const OBDATA& package = R(ip->b);
    if (!package.is_reference() || !package.ref || package.ref->kind != RefPackage::a_node) [[unlikely]]
      AFTER(1, BY_HANDLER(SLOT(ip->a)));
    const OBDATA& variable = *package.ref->target.place;
    put(R(ip->a), variable.u, meta(variable) | borrowed);
    NEXT;
  }
  L_GET_VARIABLE: {
    const OBDATA* variable = static_cast<const OBDATA*>(e.links[uint32_t(ip->c)]);
    if (!variable) [[unlikely]] AFTER(1, get_variable(s, ip, base));
    put(R(ip->a), variable->u, meta(*variable) | borrowed);
    NEXT;
  }
  L_SET_VARIABLE: {
    OBDATA* variable = static_cast<OBDATA*>(e.links[uint32_t(ip->c)]);
    if (!variable || (uint32_t(meta(*variable)) & kind_mask) != uint32_t(ip->b) << 16) [[unlikely]]
      AFTER(1, set_variable(s, ip, base));
    OBDATA& value = R(ip->a);
    put(*variable, value.u, (meta(*variable) & ~null_bit) | (meta(value) & null_bit));
    NEXT;
  }
  L_GET_ITEM: {
    const OBDATA &array = R(ip->b), &index = R(ip->c0);
    const uint32_t i = uint32_t(index.u) - 1;
    if (!array.is_array() || !array.array || index.is_null() || i >= array.array->count) [[unlikely]]
      AFTER(1, get_item(s, ip, base));
    const OBDATA& item = *array.array->at(i);
    put(R(ip->a), item.u, meta(item) | borrowed);
    NEXT;
  }
  L_GET_ITEM_AS: {
    const OBDATA &array = R(ip->b), &index = R(ip->c0);
    const uint32_t i = uint32_t(index.u) - 1;
    if (!array.is_array() || !array.array || index.is_null() || i >= array.array->count) [[unlikely]]
      AFTER(1, get_item(s, ip, base));
    const OBDATA& item = *array.array->at(i);
    if (!is_typed(item, ip->c1)) [[unlikely]] AFTER(1, get_item(s, ip, base));
    copy(R(ip->a), item);
    NEXT;
  }
  L_SET_ITEM: {
    const OBDATA &array = R(ip->b), &index = R(ip->c0);
    const uint32_t i = uint32_t(index.u) - 1;
    if (!array.is_array() || !array.array || index.is_null() || i >= array.array->count) [[unlikely]]
      AFTER(1, set_item(s, ip, base));
    OBDATA& item = *array.array->at(i);
    const uint64_t m = meta(item);
    if ((uint32_t(m) & kind_mask) != uint32_t(ip->c1) << 16) [[unlikely]] AFTER(1, set_item(s, ip, base));
    OBDATA& value = R(ip->a);
    put(item, value.u, (m & ~null_bit) | (meta(value) & null_bit));
    NEXT;
  }
  L_PLACE: *SLOT(ip->a) = place_of(R(ip->b)); NEXT;
  L_LINK_PLACE: AFTER(1, link_place(s, ip, base));
  L_ITEM_PLACE: AFTER(1, item_place(s, ip, base));
  L_FIELD_REF: AFTER(1, field_reference(s, ip, base));
  L_FREE_REF: free_reference(s, *SLOT(ip->a)); NEXT;
  L_ASSIGN: AFTER(1, assign_value(s, R(ip->a), *SLOT(ip->b), ip->c0, ip->c1));
  L_CHANGE: AFTER(1, change_value(s, R(ip->a), *SLOT(ip->b), ip->c0, ip->c1));
  L_ASSIGN_FIELD: AFTER(1, assign_field(s, ip, base));

  // ---- Objects

  L_CHECK_OBJECT: {
    const OBDATA& x = R(ip->a);
    if (x.is_object() && x.mark != mark_place && x.object && !x.is_null()) [[likely]] NEXT;
    AFTER(1, rt_error(s, err_null_object) && !x.u);       // what follows copes with no object, but not with another value
  }
  L_CHECK_NUMBER:
    if (owns_something(R(ip->a))) [[unlikely]] FOLLOW(raise(s, ip, err_damaged_code));
    NEXT;
  L_CHECK_ARGUMENT:
    if (is_single(R(ip->a), ip->b) && !R(ip->a).is_object() && !ip->c) [[likely]] NEXT;
    AFTER(1, check_native_argument(s, R(ip->a), class_handle(s->typedef_group_id, ip->b), ip->c));
  L_CREATE: {
    SessionClass* type = static_cast<SessionClass*>(e.links[uint32_t(ip->c)]);
    if (!type || !type->light) [[unlikely]] AFTER(1, create_object(s, ip, base));
    OB_OBJECT_LOCAL* o = take_instance(s, *type);
    o->stacked = ip->b;
    put(R(ip->a), reinterpret_cast<uintptr_t>(o), type->object_meta);
    NEXT;
  }
  L_ASSIGN_CHECKED:
    if (const OBDATA& x = R(ip->b); !x.is_object() || !x.object || x.is_null() || x.mark == mark_place) goto L_ASSIGN;
  L_ASSIGN_OBJECT: {
    OBDATA &variable = R(ip->a), &value = R(ip->b);
    OB_OBJECT_BASE *o = value.object, *old = variable.object;
    const uint64_t m = (meta(variable) & ~null_bit) | (meta(value) & null_bit);
    if (o == old) {
      put(variable, variable.u, m);
      NEXT;
    }
    if (o) ++o->holder_count;
    put(variable, reinterpret_cast<uintptr_t>(o), m);
    if (!old || --old->holder_count) NEXT;
    if (old->type->light && !old->stacked && !old->holders && !s->objects.watched &&
        has_only_numbers(*static_cast<OB_OBJECT_LOCAL*>(old))) [[likely]] {
      recycle_instance(static_cast<OB_OBJECT_LOCAL*>(old));
      NEXT;
    }
    AFTER(1, (ob_let_go(s, old), true));
  }
  L_HOLD: {
    OBDATA &argument = R(ip->a), &parameter = R(ip->b);
    if (&argument != &parameter) put(parameter, argument.u, (meta(parameter) & ~null_bit) | (meta(argument) & null_bit));
    if (parameter.is_object() && parameter.object) ++parameter.object->holder_count;
    NEXT;
  }
  L_INIT: AFTER(1, init_variable(s, R(ip->a), uint16_t(ip->c)));
  L_DROP: {
    const OBDATA& value = R(ip->a);
    if (!value.u || !(ot_type_loc(value) || value.is_reference())) NEXT;
    AFTER(1, drop_temporary(s, *SLOT(ip->a), ip->b));
  }
  L_CAT: AFTER(1, concatenate(s, ip, base));
  L_APPEND: AFTER(1, append(s, ip, base));
  L_APPEND_FIELD: AFTER(1, append_field(s, ip, base));
  L_APPEND_ANY:
    if (R(ip->a).type != type_string && R(ip->a).type != type_blob) NEXT;
    AFTER(1, append_any(s, ip, base));
  L_APPEND_PLACE: AFTER(1, append_place(s, ip, base));

  // ---- Calls. A row of the class's table that has the instruction's signature needs no further look.

#define PUSH_FRAME(target, length)                                                     \
  do {                                                                                 \
    const DecodedRoutine* routine = (target).routine;                                  \
    if (const OBDATA* from = routine->first_variable) {                                \
      Slot* variable = slot0 + 1 + (target).parameters;                                \
      for (const OBDATA* end = routine->last_variable; from != end; ++from) copy((variable++)->node, *from); \
    }                                                                                  \
    frame->ip = ip + (length);                                                         \
    ++frame;                                                                           \
    frame->base = base = slot0;                                                        \
    frame->routine = routine;                                                          \
    ip = static_cast<const Ins*>((target).code);                                       \
    GO;                                                                                \
  } while (0)
#define CHECK_TARGET(target, signature)                                                                          \
  if ((target).sig.load(std::memory_order_acquire) != (signature)) [[unlikely]]                                  \
    if (!arguments_fit(target, signature, slot0)) goto slow_call;                                                \
  if (reinterpret_cast<std::byte*>(slot0) + (target).bytes > e.limit.load(std::memory_order_relaxed)) [[unlikely]] \
    goto slow_call
#define CALL_OBJECT(object, of_class, length)                                          \
  do {                                                                                 \
    if (ip->b >= (of_class)->slots) [[unlikely]] goto slow_call;                       \
    const CallTarget& target = (of_class)->targets[ip->b];                             \
    Slot* slot0 = SLOT(ip->a);                                                         \
    CHECK_TARGET(target, ip->c0);                                                      \
    put(slot0->node, reinterpret_cast<uintptr_t>(o), meta(object));                    \
    ++o->holder_count;                                                                 \
    PUSH_FRAME(target, length);                                                        \
  } while (0)

  slow_call: FOLLOW(enter_call(s, ip));
  L_CALL: {
    const OBDATA& object = R(ip->c1);
    OB_OBJECT_BASE* o = object.object;
    if (!o) [[unlikely]] goto slow_call;
    CALL_OBJECT(object, o->type, 1);
  }
  L_ADDI_LONG_THEN_CALL_OWN:
    put(R(ip->a), WORD_LONG(R(ip->b).u + ip->c), (meta(R(ip->b)) & null_bit) | META_LONG);
    ++ip;
  L_CALL_OWN: {
    OB_OBJECT_BASE* o = base->node.object;
    if (!o) [[unlikely]] goto slow_call;
    CALL_OBJECT(base->node, o->type, 1);
  }
  L_CALL_CLASS: {
    OB_OBJECT_BASE* o = R(ip->c1).object;
    const SessionClass* type = static_cast<const SessionClass*>(e.links[uint32_t(ip[1].c)]);
    if (!o || !type || !descends(o->type->shared, type->shared)) [[unlikely]] goto slow_call;
    CALL_OBJECT(R(ip->c1), type, 2);
  }
  L_CALL_GLOBAL: {
    const CallTarget* target = static_cast<const CallTarget*>(e.links[uint32_t(ip->c)]);
    if (!target) [[unlikely]] goto slow_call;
    Slot* slot0 = SLOT(ip->a);
    CHECK_TARGET(*target, ip->b);
    put(slot0->node, 0, no_object_meta);
    PUSH_FRAME(*target, 1);
  }
  L_CALL_NATIVE: AFTER(2, call_native(s, ip, base));

#define POP_FRAME(result)                                                              \
  do {                                                                                 \
    OB_OBJECT_BASE* o = base->node.object;                                             \
    result;                                                                            \
    if (o && !--o->holder_count) [[unlikely]] FOLLOW(leave_last_call(s, o));           \
    --frame;                                                                           \
    base = frame->base, ip = frame->ip;                                                \
    GO;                                                                                \
  } while (0)

  L_ADD_LONG_THEN_RETURN_NUMBER:
    put(R(ip->a), WORD_LONG(R(ip->b).u + R(ip->c).u), NULLS(R(ip->b), R(ip->c)) | META_LONG);
    ++ip;
  L_RETURN_NUMBER: POP_FRAME(copy(base->node, R(ip->a)));
  L_RETURN_CHECKED: {
    const OBDATA& value = R(ip->a);
    if (!is_word(known_type(value)) || is_largest(value)) [[unlikely]] goto L_RETURN_ANY;
    POP_FRAME(put(base->node, value.u, meta(value) & ~borrowed));
  }
  L_RETURN:
    if (ip->b) POP_FRAME(put(base->node, 0, no_value_meta));
  L_RETURN_ANY: FOLLOW(leave_routine(s, ip));
  L_LEND: ++e.lent; NEXT;
  L_RETURN_LOAN:
    if (!--e.lent && e.retained) [[unlikely]] AFTER(1, (free_returned(s), true));
    NEXT;

  // ---- The rest

  L_PUSH_TRY: FOLLOW(ob_push_exception(s, ip));
  L_POP_TRY: FOLLOW(ob_pop_exception(s, ip));
  L_GOSUB: FOLLOW(ob_push_gosub(s, ip));
  L_RETURN_SUB: FOLLOW(ob_pop_gosub(s, ip));
  L_RAISE: FOLLOW(raise(s, ip, uint32_t(ip->c)));
  L_GENERAL: AFTER(1, handlers[ip->b](s, SLOT(ip->a), frame->routine->words + ip->c));
  L_HOOK: FOLLOW(rt_debug_line_hook(s, ip));
}

const void* const* const ins_labels = (rt_execute_pcode(nullptr), labels);

InsCode ins_code(const void* label, InsCode from) {
  for (int i = from; i < ins_count; ++i)
    if (ins_labels[i] == label) return InsCode(i);
  return ins_count;
}

const Ins* next_instruction(const Ins* ip) {
  const InsCode code = ins_code(ip->label);
  return ip + (code == ins_LOAD_CONST || code == ins_CALL_CLASS || code == ins_CALL_NATIVE ? 2 : 1);
}

std::string_view ins_name(InsCode code) {
  static constexpr std::string_view names[] = {
#define X(name) #name,
    KX_ALL_INS(X)
#undef X
    "?"};
  return names[code];
}

}  // namespace kx
