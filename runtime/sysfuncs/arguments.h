// What most built-in functions have in common: they read their arguments in order and answer null if one was null.
#pragma once
#include "platform/text/errors.h"
#include "runtime/values/values.h"

namespace kx {

// The arguments of a native, read one after the other, and its answer.
class Arguments {
 public:
  explicit Arguments(ObThis* s, uint32_t count = 0) : s_(s), left_(count) {}

  std::u16string_view text() { return read(string_argument); }
  std::span<const uint8_t> blob() { return read(blob_argument); }
  int16_t integer() { return read(ot_get_intarg); }
  int32_t whole() { return read(ot_get_longarg); }
  int64_t longlong() { return read(ot_get_longlongarg); }
  double number() { return read(ot_get_doublearg); }
  bool boolean() { return read(boolean_argument); }
  Decimal decimal() { return read(ot_get_decarg); }
  uint16_t choice() { return uint16_t(any().u); }  // a value of an enumerated type
  OB_OBJECT_BASE* object() { return read(ot_get_obinstarg); }
  DateTime date() { return read(date_argument); }
  // The value itself, whatever its type. Of an argument passed by reference, that is the variable's value.
  OBDATA any() {
    const OBDATA* node = ot_get_next_evaled_arg(s_);
    if (node && node->is_reference()) node = referred_place(s_, *node->ref);
    count_down();
    if (!node) {
      null = true;
      return node_null(type_any);
    }
    null |= node->is_null();
    return node_borrowed(*node);
  }
  // The variable behind an argument passed by reference, to store into; null when the argument isn't one.
  RefPackage* place() {
    const OBDATA* node = ot_get_next_lvalue_arg(s_);
    count_down();
    if (!node || !node->is_reference()) return nullptr;
    return node->ref;
  }
  // As `place`, for functions to which a variable that holds null is a null argument.
  RefPackage* variable() {
    RefPackage* ref = place();
    const OBDATA* value = ref ? referred_place(s_, *ref) : nullptr;
    null |= value && value->is_null();
    return ref;
  }
  bool more() const { return left_ != 0; }  // for natives that have said how many there are
  // Arguments at the end of the list that a script may leave out.
  int32_t whole_or(int32_t usual) { return more() ? whole() : usual; }
  template <class Enum>
  uint16_t choice_or(Enum usual) {
    return more() ? choice() : uint16_t(usual);
  }

  // These set the function's result. They return 1, with which a native ends that has done its work.
  int32_t answer(const OBDATA& value) {
    if (null) ot_set_null_return_val(s_, value.type);
    else ot_set_return_val(s_, value);
    return 1;
  }
  int32_t answer_null(uint16_t type) {
    ot_set_null_return_val(s_, type);
    return 1;
  }
  int32_t answer_text(std::u16string_view text) {
    if (null) return answer_null(type_string);
    return answer(node_string(s_, text));
  }
  int32_t answer_date(const DateTime& value, uint16_t type) {
    if (null) return answer_null(type);
    return answer(node_date(s_, value, type));
  }
  // 1 when the function has done what it is for, -1 when it couldn't.
  int32_t answer_done(bool done) { return answer(node_integer(done ? 1 : -1)); }

  bool null = false;  // whether any of the arguments read so far was null

 private:
  template <class T>
  T read(T (*get)(ObThis*, bool&)) {
    bool missing = false;
    const T value = get(s_, missing);
    null |= missing;
    count_down();
    return value;
  }
  void count_down() {
    if (left_) --left_;
  }

  ObThis* const s_;
  uint32_t left_;  // arguments that weren't read yet; always 0 if the native hasn't said how many there are
};

// Gives a variable a list of texts. Answers 0 when an error has ended the run, else 1.
inline int32_t assign_texts(ObThis* s, RefPackage* ref, std::span<const std::u16string> texts) {
  // Null after an error: there are too many texts. Then the variable gets an empty list.
  ScriptArray* array = ot_array_create_unbounded(s, class_handle(no_group, type_string), flags_of_type(type_string),
                                                 uint32_t(texts.size()));
  for (uint32_t i = 0; array && i < texts.size(); ++i) *array->at(i) = node_string(s, texts[i]);
  return ot_assign_ref_array(s, ref, array);
}

}  // namespace kx
