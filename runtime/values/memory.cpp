// Natives for scripts that look for memory which they forget to free. A script begins a generation and does its work.
// Then it writes into the debug trace how much more memory the session takes than at the beginning.
#include <map>

#include "platform/trace/levels.h"
#include "runtime/model/feature.h"

namespace kx {
namespace {

// The memory that a session takes, by what it is for.
using MemoryInUse = std::map<std::u16string_view, PoolStats>;

// What the session took when each generation began.
struct Generations : FeatureState {
  std::vector<MemoryInUse> all;
};

MemoryInUse memory_now(const ObThis* s) {
  return {{u"the session", s->pool->stats()}, {u"values", s->lvalue_subpool->stats()}};
}

// Writes the growth into the debug trace, whether that is on or not.
int32_t write_growth(ObThis* s, MemoryInUse since, std::u16string_view format) {
  DebugTrace& trace = s->debug_trace;
  const bool was_on = trace.on(debug_faults);
  trace.set_level(debug_faults, true);
  for (const auto& [name, now] : memory_now(s)) {
    const PoolStats& then = since[name];
    if (now.blocks <= then.blocks) continue;
    const auto more_bytes = int64_t(now.allocated) - int64_t(then.allocated);
    trace.write(debug_faults, format, name, int32_t(now.blocks - then.blocks), int32_t(more_bytes));
  }
  trace.set_level(debug_faults, was_on);
  ot_set_return_val(s, node_long(0));
  return 1;
}

}  // namespace

// Begins a generation and returns its number, from 1.
int32_t ot_mem_dbg_nextGeneration(ObThis* s, uint32_t) {
  std::vector<MemoryInUse>& all = state_of<Generations>(s).all;
  all.push_back(memory_now(s));
  ot_set_return_val(s, node_long(int32_t(all.size())));
  return 1;
}

// Writes how much memory has been added since the generation of that number began. If there is no such generation, it
// is what has been added since the session began.
int32_t ot_mem_dbg_dumpLeaks(ObThis* s, uint32_t) {
  bool null;
  const auto number = size_t(ot_get_longarg(s, null));
  const std::vector<MemoryInUse>& all = state_of<Generations>(s).all;
  const bool known = !null && number >= 1 && number <= all.size();
  return write_growth(s, known ? all[number - 1] : MemoryInUse(), u"Memory of %s: %d more blocks, %d bytes");
}

// Writes all that the session takes.
int32_t ot_mem_dbg_dumpHeap(ObThis* s, uint32_t) { return write_growth(s, {}, u"Memory of %s: %d blocks, %d bytes"); }

}  // namespace kx
