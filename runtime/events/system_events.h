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

// What the messages from WM_USER on mean to a class.
enum class MessageFamily : uint8_t { none, custom, button, combo_box, edit, list_box, ravelin };

SystemEvent FN_SysEvtFromMsg(uint32_t message, MessageFamily);

// Kinds of arguments (FN_SysEvtArgKind). From the first to the last of these, a window or control knows more of them
// than the two numbers of a message tell.
constexpr uint8_t kind_window_position = 36;
constexpr uint8_t kind_thumb = 43;
constexpr uint8_t kind_tree_item = 45;

}  // namespace kx
