// Neighbours that may be absent: the windows, the data-presentation engine, mail, extensions, the compiler. Each is a
// table of functions that its library fills in when it is loaded; a null entry gives the documented "absent" answer.
#pragma once
#include <cstdint>
#include <string>

#include "runtime/h/value.h"

namespace kx {

struct CompilerEntries;              // runtime/h/compile.h

struct Hooks {
  // Shows a message box and answers the number of the button chosen. Without windows the headless responder does.
  int32_t (*message_box)(ObThis*, std::u16string_view title, std::u16string_view text, uint32_t style) = nullptr;
  // Called after a script has set a field of a built-in class that notifies.
  int32_t (*field_update)(ObThis*, OB_OBJECT_BASE*, uint32_t field, uint32_t item) = nullptr;
  // Dispatches one message of the thread's queue; 0 when there is none.
  int32_t (*pump_message)(ObThis*) = nullptr;
  const CompilerEntries* compiler = nullptr;
};

extern Hooks hooks;

}  // namespace kx
