// What calls by name have found.
#pragma once
#include <array>
#include <cstring>
#include <string>
#include <string_view>

#include "runtime/engine/calls/from_scripts.h"

namespace kx {

// A routine, and whether arguments of the types that it is called with can lie as they are.
struct KnownRoutine {
  CallTarget* target = nullptr;
  bool fits = false;
  uint8_t any = 0;  // a bit for each parameter that is declared as any
};

// What a call instruction has led to, for an object of that class and arguments of those types.
struct KnownCall {
  struct Argument {
    const SessionClass* object = nullptr;
    uint64_t kind = 0;  // type, group and flags
    bool operator==(const Argument&) const = default;
  };
  const uint16_t* op = nullptr;  // the instruction
  const SessionClass* type = nullptr;
  KnownRoutine routine;
  std::array<Argument, 6> arguments;  // of calls with more nothing is kept
};

// An event that has been triggered by name, without arguments: its parameters are null.
struct KnownEvent {
  const SessionClass* type = nullptr;
  std::u16string name;   // as the script writes it
  KnownRoutine routine;  // no target: it has no script, or parameters that need more care
  std::array<OBDATA, 4> arguments;
  uint32_t count = 0;
};

// What a name stands for in a script of an object of that class.
struct NamedClass {
  const SessionClass* near = nullptr;
  std::u16string name;  // as the script writes it
  SessionClass* type = nullptr;
};

// Tables of what was found. An entry gives way to another one whose hash is the same.
constexpr size_t known_calls = 256;
constexpr size_t known_events = 256;
constexpr size_t named_classes = 64;

// Names as scripts write them: most are written the same way each time. Their first and last four characters tell most
// of them apart.
inline size_t hash_spelling(std::u16string_view name) {
  if (name.empty()) return 0;  // it may have no characters at all to copy from
  uint64_t first = 0;
  uint64_t last = 0;
  const size_t count = std::min<size_t>(name.size(), 4);
  std::memcpy(&first, name.data(), count * sizeof(char16_t));
  std::memcpy(&last, name.data() + name.size() - count, count * sizeof(char16_t));
  return ((first * 31 ^ last) + name.size()) * 0x9E3779B97F4A7C15u >> 32;
}
inline bool same_spelling(std::u16string_view a, std::u16string_view b) {
  if (a.size() != b.size()) return false;
  return a.empty() || std::memcmp(a.data(), b.data(), a.size() * sizeof(char16_t)) == 0;
}

// What such a call would enter; null when only the usual way can tell.
KnownRoutine* find_named_routine(ObThis*, const uint16_t* op, OB_OBJECT_BASE&, std::span<Slot> arguments);
const KnownEvent* find_known_event(ObThis*, OB_OBJECT_BASE&, std::u16string_view name);

}  // namespace kx
