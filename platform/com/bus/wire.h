// Values on their way between processes. A VARIANT belongs to its thread and a message to the bus's; this is what
// passes between the two. On the bus it is "(qv)": the type, and what docs/automation.md lists for it.
#pragma once
#include <functional>

#include "platform/bus/bus.h"
#include "platform/com/com.h"

namespace kx::com {

// A single value, or an array of them.
struct Wire {
  VARTYPE type = VT_EMPTY;  // with VT_BYREF when the caller wants it back
  int64_t whole = 0;        // of an object: its number in the process that has it; 0 is none
  double real = 0;
  std::string text;  // or bytes, or the bus name of an object's process
  std::vector<SAFEARRAYBOUND> bounds;
  std::vector<Wire> items;
};
using Wires = std::vector<Wire>;

Wire wire_of(int64_t);
Wire wire_of(std::u16string_view);

// Both leave objects to a function of the caller's.
Wire to_wire(const VARIANT&, const std::function<Wire(IDispatch*)>&);
std::optional<Variant> from_wire(const Wire&, const std::function<Ref<IDispatch>(const Wire&)>&);

// The values in a message, as "a(qv)". False for what is too large, too deep or no value.
bool append_wires(sd_bus_message*, const Wires&);
bool read_wires(sd_bus_message*, Wires&);

}  // namespace kx::com
