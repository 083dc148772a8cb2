// Values on their way between processes. A VARIANT belongs to the thread that uses it, and a message to the thread of
// the bus. Between the two threads, a value is a Wire. On the bus it is written as "(qv)": the type, and the contents
// that docs/automation.md lists for this type.
#pragma once
#include <functional>

#include "platform/bus/bus.h"
#include "platform/com/com.h"

namespace kx::com {

// A single value, or an array of them.
struct Wire {
  VARTYPE type = VT_EMPTY;  // with VT_BYREF when the caller wants the changed value back
  int64_t whole = 0;        // a whole number; of an object: its number in the process that has it, 0 is none
  double real = 0;
  std::string text;  // a text, bytes, or the bus name of an object's process
  std::vector<SAFEARRAYBOUND> bounds;
  std::vector<Wire> items;
};
using Wires = std::vector<Wire>;

Wire wire_of(int64_t);
Wire wire_of(std::u16string_view);

// The caller gives a function that makes the Wire of an object.
Wire to_wire(const VARIANT&, const std::function<Wire(IDispatch*)>&);
// The answer is empty when the value makes no sense. The function finds the object for a Wire.
std::optional<Variant> from_wire(const Wire&, const std::function<Ref<IDispatch>(const Wire&)>&);

// These write a list of values into a message, as "a(qv)", and read it. False if there are too many values, if they are
// nested too deeply, or if a value's type can't be sent.
bool append_wires(sd_bus_message*, const Wires&);
bool read_wires(sd_bus_message*, Wires&);

}  // namespace kx::com
