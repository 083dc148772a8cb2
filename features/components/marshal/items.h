// What reading and writing values share.
#pragma once
#include "features/components/marshal/marshal.h"
#include "features/network/transport/trace.h"
#include "runtime/engine/engine.h"

namespace kx {

// So many structures and arrays can lie within each other. A structure is an object whose class has the flag
// `autoinstantiate`: a variable of that class has such an object from the start.
constexpr int deepest = 64;

// Visits the items of an array in the order in which they travel. On the stream, the last of several subscripts varies
// fastest; in memory, the first one does. `visit` gets an item's index in memory, and answers false to end the walk.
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
    uint64_t index = 0;  // the last subscript counts most
    for (size_t i = bounds.size(); i-- > 0;) index = index * bounds[i].extent() + subscripts[i];
    if (!visit(uint32_t(index))) return false;
    for (size_t i = bounds.size(); i-- > 0;) {  // as in a counter, whose last digit moves first
      ++subscripts[i];
      if (subscripts[i] != bounds[i].extent()) break;
      subscripts[i] = 0;
    }
  }
  return true;
}

// ---- What the setting DumpArgs of a connection's trace shows (trace.cpp)

// Writes the line of a value that holds others. Until the end of the scope, the lines of those values are indented
// below it.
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
// Writes the line of a value that holds no others.
void trace_simple(SMI_TRACE*, bool written, const OBDATA& value);

// ---- Classes (writer.cpp)

// The class of a variable or an object if that is a built-in one, else the built-in class from which it descends. A
// variable tells it by its declared type, also when it is empty.
uint16_t built_in_class(ObThis*, const OBDATA& declared);
uint16_t built_in_class(ObThis*, const OB_OBJECT_BASE&);

// ---- Unions (writer.cpp): objects of the application's classes that descend from corbaunion. These have the functions
//
//   getdiscriminatortype()     the number of the tag's type
//   _d(), _d(tag)              the tag, which says which value the union has
//   _v()                       the type of that value: a text of one letter, whose code is the type's number; null
//                              without a value
//   getvalue(), setvalue(any)  the value

bool is_union_member(uint16_t type);               // whether tags and values can have that type
uint16_t union_member_type(const OBDATA& letter);  // by the answer of _v(); type_void if no type has that letter
CallOutcome call_union(ObThis*, OB_OBJECT_BASE&, std::u16string_view function, CallArguments = {});

}  // namespace kx
