// Values on their way between processes. A VARIANT belongs to the thread that uses it, and a message to the thread of
// the bus. Between the two threads, a value is a Wire. On the bus it is "(qv)": the type, and what docs/automation.md
// lists for that.
#pragma once
#include <functional>

#include "platform/bus/bus.h"
#include "platform/com/com.h"

namespace kx::com {

// A single value, or an array of them.
struct Wire {
  VARTYPE type = VT_EMPTY;  // with VT_BYREF when the caller wants it back
  int64_t whole = 0;        // a whole number; of an object: its number in the process that has it, 0 is none
  double real = 0;
  std::string text;  // or bytes, or the bus name of an object's process
  std::vector<SAFEARRAYBOUND> bounds;
  std::vector<Wire> items;
};
using Wires = std::vector<Wire>;

Wire wire_of(int64_t);
Wire wire_of(std::u16string_view);

// The caller gives a function that does the same for an object.
Wire to_wire(const VARIANT&, const std::function<Wire(IDispatch*)>&);
// Nothing when the value makes no sense.
std::optional<Variant> from_wire(const Wire&, const std::function<Ref<IDispatch>(const Wire&)>&);

// These write a list of values into a message, as "a(qv)", and read one. False if the values are too many or nested too
// deeply, or if one can't cross.
bool append_wires(sd_bus_message*, const Wires&);
bool read_wires(sd_bus_message*, Wires&);

}  // namespace kx::com
