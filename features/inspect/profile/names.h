// The names behind the numbers of a trace, from the traced application's libraries.
#pragma once
#include <map>

#include "features/inspect/binding.h"
#include "features/inspect/profile/trace_file.h"
#include "runtime/classes/declare.h"

namespace kx::inspect {

// Finds names in a private session that has these libraries. Classes are given by their numbers in the trace. If
// something can't be found, its name is empty, but a routine is called "<unknown>".
class TraceGroupMap {
 public:
  TraceGroupMap(ObThis* caller, const TraceFile&);
  explicit operator bool() const { return session_.get(); }  // whether the private session could be made

  std::u16string library_name(OB_CLASS_HNDL);  // empty for the built-in classes
  std::u16string class_name(OB_CLASS_HNDL);    // OUTER`INNER for a class in the file of another class
  std::u16string routine_signature(OB_CLASS_HNDL, uint32_t slot);
  bool is_event(OB_CLASS_HNDL, uint32_t slot);

 private:
  struct Group {
    std::u16string entry;  // the name of the group's entry in the libraries
    // The group's id in the private session, once it was looked for; no_group: it isn't there.
    std::optional<uint16_t> id = {};
  };
  uint16_t GetGroupId(Group&);
  ClassPlace find_class(OB_CLASS_HNDL);
  PrototypePlace find_routine(OB_CLASS_HNDL, uint32_t slot);

  ObThis* const caller_;  // the session whose debug trace says which groups can't be found
  const PrivateSession session_;
  std::map<uint16_t, Group> groups_;  // by the traced application's ids
};

constexpr std::u16string_view unknown_routine = u"<unknown>";
std::u16string_view statement_name(uint32_t code);  // the name of an SQL statement, by its opcode
bool is_global_functions(OB_CLASS_HNDL);  // the class of the built-in global functions, which users don't know

// The seconds, cut to six decimal places.
Decimal ob_trace_ticks_to_seconds(int64_t ticks, uint64_t ticks_per_second);

}  // namespace kx::inspect
