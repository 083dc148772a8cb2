// Runtime errors. Raising one makes an exception object. The exception is pending until the running instruction or
// native has done its work, and then the interpreter looks for a try statement that handles it. The functions that
// raise errors (runtime/objmgr/sessions/errors.cpp) answer 1, or 0 when the run is ending.
#pragma once
#include <cstdint>
#include <string>

#include "platform/text/errors.h"
#include "platform/text/text.h"

namespace kx {

struct ObThis;

int32_t raise_error_text(ObThis*, uint32_t message_id, std::u16string_view text);

// Raises an error, with the values that its message's text asks for.
template <class... Values>
int32_t rt_error(ObThis* session, uint32_t message_id, const Values&... values) {
  return raise_error_text(session, message_id, format_message(int(message_id), values...));
}

// One error on its way between the raiser, the host and other sessions.
struct ErrorStruct {
  ObThis* session = nullptr;
  std::u16string text = {};
  int16_t number = 0;
  uint16_t line = 0;
  std::u16string group_name = {};
  std::u16string class_name = {};
  std::u16string routine_name = {};
  std::u16string details = {};  // a further line for people
};
// `class_name`: of the exception object, if it isn't the class that belongs to the error's number.
int32_t rt_error_using_struct(ObThis*, const ErrorStruct&, std::u16string_view class_name = {});

}  // namespace kx
