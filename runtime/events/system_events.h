// System events by name, and the messages that run them.
#pragma once
#include <cstdint>

#include "runtime/events/events.h"

namespace kx {

enum SystemEvent : uint16_t {
#define EVENT(number, name, ...) name = number,
#include "runtime/events/events.def"
#undef EVENT
  kxm_none = no_system_event
};

// Tells which events run for messages of numbers >= WM_USER, since that depends on the kind of control that gets them.
// For `custom`, these events are kxm_custom01 and those after it.
enum class MessageFamily : uint8_t { none, custom, button, combo_box, edit, list_box, ravelin };

SystemEvent FN_SysEvtFromMsg(uint32_t message, MessageFamily);

// Some values of FN_SysEvtArgKind. For all kinds from kind_window_position to kind_tree_item, the window or control is
// asked for the arguments, since it knows more than the two numbers of a message tell.
constexpr uint8_t kind_window_position = 36;
constexpr uint8_t kind_thumb = 43;
constexpr uint8_t kind_tree_item = 45;

}  // namespace kx
