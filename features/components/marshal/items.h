// What reading and writing values share.
#pragma once
#include "features/components/marshal/marshal.h"
#include "features/network/transport/trace.h"
#include "runtime/engine/engine.h"

namespace kx {

constexpr int deepest = 64;  // values within values

// The order in which the items of a bounded array travel: the last subscript varies fastest, in memory the first.
// `visit` gets an item's place and may answer false to end.
template <class Visit>
bool walk_items(const ScriptArray& array, Visit&& visit) {
  const std::span<const ArrayBound> bounds = array.bounds();
  if (bounds.size() < 2) {
    for (uint32_t i = 0; i < array.count; ++i)
      if (!visit(i)) return false;
    return true;
  }
  std::vector<uint32_t> subscripts(bounds.size());  // from 0
  for (uint32_t done = 0; done < array.count; ++done) {
    uint64_t place = 0;
    for (size_t i = bounds.size(); i-- > 0;) place = place * bounds[i].extent() + subscripts[i];
    if (!visit(uint32_t(place))) return false;
    for (size_t i = bounds.size(); i-- > 0;) {  // as in a counter, whose last digit moves first
      ++subscripts[i];
      if (subscripts[i] != bounds[i].extent()) break;
      subscripts[i] = 0;
    }
  }
  return true;
}

// ---- What the setting DumpArgs of a connection's trace shows

// Lines about what a value holds are indented below its own until the end of the scope.
class TracedValue {
 public:
  template <class... Values>
  TracedValue(SMI_TRACE* trace, std::u16string_view format, const Values&... values) {
    if (!trace || !trace->isOn(SMI_TRACE::dump_args)) return;
    trace->traceFormat(SMI_TRACE::dump_args, format, values...);
    indented_ = std::make_unique<SmiTraceScope>(*trace, SMI_TRACE::dump_args);
  }

 private:
  std::unique_ptr<SmiTraceScope> indented_;
};
void trace_simple(SMI_TRACE*, bool written, const OBDATA& value);

// ---- Classes

// The built-in class that the declared or real class of an object is or descends from.
uint16_t built_in_class(ObThis*, const OBDATA& declared);
uint16_t built_in_class(ObThis*, const OB_OBJECT_BASE&);

bool is_union_member(uint16_t type);               // whether a union can have members of that type
uint16_t union_member_type(const OBDATA& letter);  // the letter that a union answers is a type's number; else type_void
// Calls a function of the application's own union class.
CallOutcome call_union(ObThis*, OB_OBJECT_BASE&, std::u16string_view function, CallArguments = {});

}  // namespace kx
