// The names behind the numbers of a trace, from the traced application's libraries.
#pragma once
#include <map>

#include "features/inspect/binding.h"
#include "features/inspect/profile/trace_file.h"
#include "runtime/classes/declare.h"

namespace kx::inspect {

// Finds names in a private session on those libraries. Classes are given by their numbers in the trace. What can't be
// found has an empty name, but a routine is "<unknown>" then.
class TraceGroupMap {
 public:
  TraceGroupMap(ObThis* caller, const TraceFile&);
  explicit operator bool() const { return session_.get(); }  // whether the private session could be made

  std::u16string library_name(OB_CLASS_HNDL);  // empty for the built-in classes
  std::u16string class_name(OB_CLASS_HNDL);    // OUTER`INNER for one within another's file
  std::u16string routine_signature(OB_CLASS_HNDL, uint32_t slot);
  bool is_event(OB_CLASS_HNDL, uint32_t slot);

 private:
  struct Group {
    std::u16string entry;             // what the libraries call it
    std::optional<uint16_t> id = {};  // in the private session, once it was looked for; no_group: it isn't there
  };
  uint16_t GetGroupId(Group&);
  ClassPlace find_class(OB_CLASS_HNDL);
  PrototypePlace find_routine(OB_CLASS_HNDL, uint32_t slot);

  ObThis* const caller_;  // whose debug trace hears of what can't be found
  const PrivateSession session_;
  std::map<uint16_t, Group> groups_;  // by the traced application's ids
};

constexpr std::u16string_view unknown_routine = u"<unknown>";
std::u16string_view statement_name(uint32_t code);  // of SQL, by its opcode
bool is_global_functions(OB_CLASS_HNDL);  // the class of the built-in global functions, which users don't know

// With six decimal places, cut.
Decimal ob_trace_ticks_to_seconds(int64_t ticks, uint64_t ticks_per_second);

}  // namespace kx::inspect
