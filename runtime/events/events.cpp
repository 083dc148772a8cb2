#include "runtime/events/events.h"

#include <algorithm>
#include <array>

#include "platform/text/text.h"
#include "runtime/model/value.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// ARG and REF in the table name an argument's type without `type_`. Most are in runtime/model/value.h; these are
// built-in classes.
constexpr uint16_t type_zqbuffer = ids::type::zqbuffer;
constexpr uint16_t type_keycode = ids::type::keycode;
constexpr uint16_t type_sqlpreviewtype = ids::type::sqlpreviewtype;
constexpr uint16_t type_sqlpreviewfunction = ids::type::sqlpreviewfunction;
constexpr uint16_t type_dragobject = ids::type::dragobject;
constexpr uint16_t type_zqobject = ids::type::zqobject;

// The arguments of all events, one event's after the other's.
constexpr SystemEventArgument arguments[] = {
#define ARG(type, name) {type_##type, false, u"" #name},
#define REF(type, name) {type_##type, true, u"" #name},
#define EVENT(number, name, kind, ...) __VA_ARGS__
#include "runtime/events/events.def"
#undef ARG
#undef REF
#undef EVENT
};

struct Event {
  std::u16string_view name;
  uint8_t kind;
  uint8_t count;
  uint16_t first;  // of its arguments
};

// By the events' numbers. How many arguments an event has is a sum, in which each argument stands as +1.
constexpr auto events = [] {
  std::array list = {
#define ARG(type, name) +1
#define REF(type, name) +1
#define EVENT(number, name, kind, ...) Event{u"" #name, kind, 0 __VA_ARGS__, 0},
#include "runtime/events/events.def"
#undef ARG
#undef REF
#undef EVENT
  };
  uint16_t first = 0;
  for (Event& event : list) {
    event.first = first;
    first = uint16_t(first + event.count);
  }
  return list;
}();

constexpr bool numbered_in_order() {
  uint16_t next = 0;
#define EVENT(number, ...) \
  if (number != next++) return false;
#include "runtime/events/events.def"
#undef EVENT
  return true;
}
// Stored classes have the numbers, so the table must not change by accident.
static_assert(events.size() == 673 && std::size(arguments) == 688 && numbered_in_order());

constexpr auto by_name = [] {
  std::array<uint16_t, events.size()> order{};
  for (uint16_t i = 0; i < order.size(); ++i) order[i] = i;
  std::ranges::sort(order, {}, [](uint16_t i) { return events[i].name; });
  return order;
}();

struct PostedEvent {
  uint16_t type;   // the class's id
  uint16_t value;  // of the enumeration
  uint16_t slot;   // of the event in the class
};

constexpr PostedEvent posted_events[] = {
#include "runtime/typedef/posted_events.inc"
};

}  // namespace

uint16_t posted_event_slot(uint16_t type, uint16_t value) {
  for (const PostedEvent& event : posted_events)
    if (event.type == type && event.value == value) return event.slot;
  return 0xFFFF;
}

uint16_t FN_SysEvtCount() { return uint16_t(events.size()); }

uint16_t FN_SysEvtSrch(std::u16string_view name) {
  const std::u16string wanted = to_lower(name);
  const auto at =
      std::ranges::lower_bound(by_name, std::u16string_view(wanted), {}, [](uint16_t i) { return events[i].name; });
  if (at == by_name.end() || events[*at].name != wanted) return no_system_event;
  return *at;
}

std::u16string_view FN_SysEvtName(uint16_t event) {
  return event < events.size() ? events[event].name : std::u16string_view();
}

std::u16string_view FN_SysEvtNameSorted(uint16_t place) {
  return place < by_name.size() ? events[by_name[place]].name : std::u16string_view();
}

std::span<const SystemEventArgument> FN_LookupEventDecl(uint16_t event) {
  if (event >= events.size()) return {};
  return std::span(arguments).subspan(events[event].first, events[event].count);
}

uint8_t FN_SysEvtArgKind(uint16_t event) { return event < events.size() ? events[event].kind : 0; }

}  // namespace kx
