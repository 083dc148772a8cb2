// The files that a session's scripts have open, by number.
#pragma once
#include "runtime/h/session.h"

namespace kx {

// The system's descriptor of an open file, standing at its position; -1 when there is none.
int FN_FileGetHandle(ObThis*, int32_t number);

}  // namespace kx
