// The names behind the numbers of a trace, from the traced application's libraries.
#pragma once
#include <map>

#include "features/inspect/binding.h"
#include "features/inspect/profile/trace_file.h"
#include "runtime/classes/declare.h"

namespace kx::inspect {

// Classes are given as the trace has them. What can't be found has an empty name; a routine is "<unknown>" then.
class TraceGroupMap {
 public:
  TraceGroupMap(ObThis* caller, const TraceFile&);
  explicit operator bool() const { return session_.get(); }

  std::u16string library_name(OB_CLASS_HNDL);  // empty for the built-in classes
  std::u16string class_name(OB_CLASS_HNDL);    // OUTER`INNER for one within another's file
  std::u16string routine_signature(OB_CLASS_HNDL, uint32_t slot);
  bool is_event(OB_CLASS_HNDL, uint32_t slot);

 private:
  struct Group {
    std::u16string entry;
    std::optional<uint16_t> id = {};  // in the private session, once it has been sought
  };
  uint16_t GetGroupId(Group&);
  ClassPlace find_class(OB_CLASS_HNDL);
  PrototypePlace find_routine(OB_CLASS_HNDL, uint32_t slot);

  ObThis* const caller_;
  const PrivateSession session_;
  std::map<uint16_t, Group> groups_;
};

constexpr std::u16string_view unknown_routine = u"<unknown>";
std::u16string_view statement_name(uint32_t code);
bool is_global_functions(OB_CLASS_HNDL);  // the class behind the built-in ones, which has no name for users

Decimal ob_trace_ticks_to_seconds(int64_t ticks, uint64_t ticks_per_second);

}  // namespace kx::inspect
