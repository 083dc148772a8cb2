// How built-in functions written in C++ are called: native(session, argument count). A native reads its arguments in
// order and sets its result. It answers 1 when it has done its work, also after raising an error; 0 makes the call
// fail.
//
// The caller releases the arguments after the call, so a native frees nothing, and a text or node that it has read
// lives until it returns. If it wants to keep a value, it takes the value with keep_argument or copies it. Most of the
// functions below are in runtime/values/natives.cpp.
#pragma once
#include <cstring>
#include <string>

#include "runtime/model/value.h"

namespace kx {

using NativeFunction = int32_t (*)(ObThis*, uint32_t count);

// A native that loops call all the time can have a quick form besides its usual form. This is a second function of the
// same name, which gets a QuickCall, and the declaration of the native ends with `quick`. The quick form reads the
// arguments where they lie on the value stack, checks their types itself, and runs no script. If it can't do the work,
// it answers false without having changed anything, and the usual form is called. It does so, too, where an error is
// due, since only the usual form raises errors. (A result that is the largest real or double is such an error, an
// overflow.)

// Where the operands of a quick call lie: their distances from the first slot of the caller's frame, in words of 8
// bytes.
struct QuickPlaces {
  static constexpr size_t most = 4;
  uint16_t arguments[most] = {};
  uint16_t object = 0;
  uint16_t result = 0;
  uint16_t count = 0;                               // of the arguments
  uint16_t ending = 0;                              // a bit for each argument that is released after the call
  static constexpr uint16_t wants_number = 0x8000;  // in `ending`: the result is read as a number, and never released
};
static_assert(sizeof(QuickPlaces) == 16);  // it lies among the instructions, in the place of one

// The call that a quick form gets.
struct QuickCall {
  OT_EXPR_STACK_SLOT* const frame;  // the first slot of the caller's frame
  const QuickPlaces* const places;

  OBDATA& at(uint16_t place) const { return *reinterpret_cast<OBDATA*>(reinterpret_cast<uint64_t*>(frame) + place); }
  uint32_t count() const { return places->count; }
  OB_OBJECT_BASE* self() const { return at(places->object).object; }
  const OBDATA& operator[](uint32_t index) const { return at(places->arguments[index]); }
  // Whether the argument is a single value of that very type, and not null.
  bool has(uint32_t index, uint16_t type) const {
    uint32_t head;  // the flags, and above them the type, so that one comparison tests both
    std::memcpy(&head, &(*this)[index].flags, sizeof head);
    constexpr uint32_t telling = 0xFFFF0000 | flag_null | flag_array | mode_mask;
    return (head & telling) == uint32_t(type) << 16;
  }
  bool answer(const OBDATA& value) const {  // the value is no array; the result takes over what it owns
    at(places->result) = value;
    return true;
  }
  bool answer(const Decimal& value) const {
    reinterpret_cast<OT_EXPR_STACK_SLOT&>(at(places->result)).set_decimal(value);
    return true;
  }
};
using QuickNative = bool (*)(QuickCall);

// The arguments of the running native: slots of the value stack, or nodes that its caller made. Whoever calls a
// native, also from within another, sets a list of its own and restores the old one afterwards.
struct ArgumentList {
  OBDATA* nodes = nullptr;
  uint32_t stride = sizeof(OBDATA);  // bytes from one to the next: 32 when they are slots
  uint32_t count = 0;
  uint32_t next = 0;  // the one that the next getter reads

  OBDATA& operator[](uint32_t index) const {
    return *reinterpret_cast<OBDATA*>(reinterpret_cast<char*>(nodes) + size_t(index) * stride);
  }
};

// Every getter reads the next argument, and says whether it was null. A missing argument counts as null.
OBDATA* ot_get_next_evaled_arg(ObThis*);  // a character arrives as a string
OBDATA* ot_get_next_evaled_arg_no_convert(ObThis*);
OBDATA* ot_get_next_lvalue_arg(ObThis*);  // one passed by reference; ot_assign_ref_... (values.h) set the variable
OBDATA keep_argument(ObThis*);            // the value, for the native to keep
int16_t ot_get_intarg(ObThis*, bool& null);
uint16_t ot_get_uintarg(ObThis*, bool& null);
int32_t ot_get_longarg(ObThis*, bool& null);
double ot_get_doublearg(ObThis*, bool& null);
int64_t ot_get_longlongarg(ObThis*, bool& null);
Decimal ot_get_decarg(ObThis*, bool& null);
bool boolean_argument(ObThis*, bool& null);
OB_OBJECT_BASE* ot_get_obinstarg(ObThis*, bool& null);
OB_OBJECT_BASE* ot_get_curr_obinst_expr(ObThis*);  // the object whose function this is
std::u16string_view string_argument(ObThis*, bool& null);
std::span<const uint8_t> blob_argument(ObThis*, bool& null);
DateTime date_argument(ObThis*, bool& null);

void ot_set_return_val(ObThis*, const OBDATA& value);   // takes an owned payload over, copies a borrowed one
void return_string(ObThis*, std::u16string_view text);  // up to its first character 0
void ot_set_return_dec(ObThis*, const Decimal& value);
void return_date(ObThis*, const DateTime& value, uint16_t type);
void ot_set_null_return_val(ObThis*, uint16_t type);
void ot_no_return_val(ObThis*);  // for a function that returns nothing

// The address of a native by the library and alias of its declaration; null when there is none (yet). This and the next
// two functions are in runtime/typedef/natives.cpp.
NativeFunction find_native(std::u16string_view library, std::u16string_view alias);
// The addresses of a native that is about to be called. Its library is loaded if need be.
struct NativeForms {
  NativeFunction usual = nullptr;
  QuickNative quick = nullptr;
};
NativeForms load_native(std::u16string_view library, std::u16string_view alias);
// Whether a built-in class has a function of this name with a quick form.
bool may_be_quick(std::u16string_view function);

}  // namespace kx
