// System events: what happens to windows, controls and other built-in objects, and can run an event of a class.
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
uint16_t FN_SysEvtSrch(std::u16string_view name);                         // "kxm_clicked"; any letter case
std::u16string_view FN_SysEvtName(uint16_t event);                        // empty: no such event
std::u16string_view FN_SysEvtNameSorted(uint16_t place);                  // in the order of their names
std::span<const SystemEventArgument> FN_LookupEventDecl(uint16_t event);  // every system event returns a long
uint8_t FN_SysEvtArgKind(uint16_t event);                                 // how a message becomes its arguments

// The slot of an event that postevent or triggerevent names by a value of the enumeration trigevent. 0xFFFF: objects of
// this built-in class have no such event.
uint16_t posted_event_slot(uint16_t type, uint16_t value);

}  // namespace kx
