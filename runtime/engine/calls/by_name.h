// What calls by name have found.
#pragma once
#include <array>

#include "runtime/engine/calls/from_scripts.h"

namespace kx {

struct KnownCall {
  struct Argument {
    const SessionClass* object = nullptr;
    uint16_t type = 0, group = 0, flags = 0;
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
const KnownEvent* find_known_event(ObThis*, OB_OBJECT_BASE&, std::u16string_view name);

}  // namespace kx
