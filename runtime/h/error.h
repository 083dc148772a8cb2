// Runtime errors. Raising one makes an exception object that the interpreter dispatches after the instruction.
// Both answer 1 when the script goes on with the exception pending and 0 when the run is ending.
#pragma once
#include <cstdint>
#include <string>

#include "platform/text/text.h"

namespace kx {

struct ObThis;

int32_t rt_error_text(ObThis*, uint32_t message_id, std::u16string_view text);

// With the values that the message's text asks for.
template <class... Values>
int32_t rt_error(ObThis* session, uint32_t message_id, const Values&... values) {
  return rt_error_text(session, message_id, format_message(int(message_id), values...));
}

// One error on its way between the raiser, the host and other sessions.
struct ErrorStruct {
  ObThis* session = nullptr;
  std::u16string text = {};
  int16_t number = 0;
  uint16_t line = 0;
  std::u16string group_name = {}, class_name = {}, routine_name = {};
  std::u16string details = {};  // a further line for people
};
int32_t rt_error_using_struct(ObThis*, const ErrorStruct&, std::u16string_view class_name = {});

// Message ids are 20500 plus the error number, 24999 plus it from 25000 on.
// clang-format off
enum ErrorNumber : uint32_t {
  err_divide_by_zero = 20501, err_null_object = 20502, err_array_boundary = 20503, err_null_subscript = 20508,
  err_external_library = 20514, err_external_call = 20515, err_string_size = 20516, err_any_conversion = 20519,
  err_bad_routine = 20521, err_unknown_type = 20522, err_object_type = 20523, err_overflow = 20525,
  err_negative_power = 20527, err_any_array = 20529, err_any_mismatch = 20540, err_any_illegal = 20541,
  err_any_no_array = 20547, err_array_object_size = 20548, err_array_object_type = 20549,
  err_array_object_dimensions = 20561, err_no_return_value = 20563, err_object_array = 20564, err_subscript = 20566,
  err_property = 20513, err_no_result = 20518, err_not_accessible = 20583, err_argument_count = 20584,
  err_reference_argument = 20585, err_ambiguous = 20586, err_no_parent = 20543, err_dynamic_function = 20565,
  err_no_data_type = 20530, err_create_structure = 20531, err_circular = 20597,
  err_bad_arguments = 20551, err_negative = 20505, err_system_function = 20604, err_halt_in_server = 20605,
  err_damaged_code = 25010, err_gosub = 25014, err_machine_code = 25015,
  err_protection_fault = 20571, err_any_uninitialized = 20591, err_no_memory = 20608, err_null_array = 20609
};
// clang-format on

}  // namespace kx
