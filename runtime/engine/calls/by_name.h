// What calls by name have found: a routine is looked up once, and then kept in tables of the session for the next call
// like it. "The usual way" can do all such calls, but slowly: the call instruction's ordinary handler (handlers/), or
// the native `triggerevent`.
#pragma once
#include <array>
#include <cstring>
#include <string>
#include <string_view>

#include "runtime/engine/calls/from_scripts.h"

namespace kx {

// A routine that was found for arguments of certain types.
struct KnownRoutine {
  CallTarget* target = nullptr;
  // Such arguments need no conversion: they can lie as they are where the routine finds its parameters.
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
  std::array<Argument, 6> arguments;  // calls with more of them aren't kept
};

// An event that a script has triggered by its name (triggerevent). It is called without arguments, so its parameters
// are null.
struct KnownEvent {
  const SessionClass* type = nullptr;
  std::u16string name;   // as the script writes it
  KnownRoutine routine;  // no target: it has no script, or parameters that need more care
  std::array<OBDATA, 4> arguments;
  uint32_t count = 0;
};

// The class that a name stands for, as CREATE USING finds it.
struct NamedClass {
  const SessionClass* near = nullptr;  // of the object whose script asks
  std::u16string name;                 // as the script writes it
  SessionClass* type = nullptr;
};

// Tables of what was found. An entry gives way to another one whose hash is the same.
constexpr size_t known_calls = 256;
constexpr size_t known_events = 256;
constexpr size_t named_classes = 64;

// A hash of a name as a script writes it, upper and lower case included: most are written the same way each time. The
// first and last four characters tell most names apart.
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

// The routine that the call instruction `op` would run; null when only the usual way can tell.
KnownRoutine* find_named_routine(ObThis*, const uint16_t* op, OB_OBJECT_BASE&, std::span<Slot> arguments);
// The event of that name; null when only the usual way can run it.
const KnownEvent* find_known_event(ObThis*, OB_OBJECT_BASE&, std::u16string_view name);

}  // namespace kx
