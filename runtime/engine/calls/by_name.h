// What calls by name have found.
#pragma once
#include <array>

#include "runtime/engine/calls/from_scripts.h"

namespace kx {

struct KnownCall {
  struct Argument {
    const SessionClass* object = nullptr;
    uint64_t kind = 0;  // type, group and flags
    bool operator==(const Argument&) const = default;
  };
  const uint16_t* op = nullptr;  // the instruction
  const SessionClass* type = nullptr;
  CallTarget* target = nullptr;
  std::array<Argument, 6> arguments;  // of calls with more nothing is kept
};

// An event that has been triggered by name, without arguments: its parameters are null.
struct KnownEvent {
  const SessionClass* type = nullptr;
  std::u16string name;           // as the script writes it
  CallTarget* target = nullptr;  // null: it has no script, or parameters that need more care
  std::array<OBDATA, 4> arguments;
  uint32_t count = 0;
};
// A function of the runtime itself, which has no row that calls could take.
struct KnownNative {
  const CallTarget* target = nullptr;
  OB_GROUP_DATA* group = nullptr;
  OB_CLASS_ENTRY* type = nullptr;
  const OB_PROTOTYPE* prototype = nullptr;
};

// Tables of what was found. An entry gives way to another one whose hash is the same.
constexpr size_t known_calls = 256, known_events = 64, known_natives = 64;

// What such a call would enter; null when only the usual way can tell.
CallTarget* find_named_target(ObThis*, const uint16_t* op, OB_OBJECT_BASE&, std::span<Slot> arguments);
const KnownEvent* find_known_event(ObThis*, OB_OBJECT_BASE&, std::u16string_view name);

}  // namespace kx
