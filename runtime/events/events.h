// System events, such as kxm_mousemove: what happens to windows, controls and other built-in objects. A class can let a
// system event run an event of its own. Each system event has a number and a name, in the table events.def.
#pragma once
#include <cstdint>
#include <span>
#include <string_view>

namespace kx {

struct SystemEventArgument {
  uint16_t type;  // a type code or built-in class
  bool by_reference;
  std::u16string_view name;
};

constexpr uint16_t no_system_event = 0xFFFF;

uint16_t FN_SysEvtCount();
uint16_t FN_SysEvtSrch(std::u16string_view name);         // the number for a name in any letter case
std::u16string_view FN_SysEvtName(uint16_t event);        // empty: no such event
std::u16string_view FN_SysEvtNameSorted(uint16_t place);  // the name at that place of the alphabetical order
std::span<const SystemEventArgument> FN_LookupEventDecl(uint16_t event);
uint8_t FN_SysEvtArgKind(uint16_t event);  // a number for the way in which a message becomes the arguments: marshal.cpp

// The slot of an event that postevent or triggerevent names by a value of the enumeration trigevent. no_entry: objects
// of this built-in class have no such event.
uint16_t posted_event_slot(uint16_t type, uint16_t value);

}  // namespace kx
