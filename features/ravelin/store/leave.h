// Events that ask a script whether something may be done.
#pragma once
#include <cstdint>

namespace kx::ravelin {

// What Store::raise() answers for such an event if the script was broken off, as by an error: it hasn't agreed.
constexpr int32_t broken_off = INT32_MIN;

}  // namespace kx::ravelin
