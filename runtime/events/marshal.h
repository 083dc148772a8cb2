// From a window message to the arguments of an event's script.
#pragma once
#include "runtime/h/session.h"

namespace kx {

// Runs an event of the object. A text that the message carries is a handle of kind text; an event that fills a buffer
// changes that text. Answers a CallStatus.
uint32_t FN_MarshalEventArgs(ObThis*, OB_OBJECT_BASE*, uint64_t wparam, int64_t lparam, uint16_t system_event,
                             uint16_t slot);

}  // namespace kx
