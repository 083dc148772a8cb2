// What a session's values take, for scripts that look for what they forget to free. The figures go into the debug
// trace.
#include <map>

#include "platform/trace/levels.h"
#include "runtime/h/feature.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

using Parts = std::map<std::u16string_view, PoolStats>;

// What the session took when each generation began.
struct Generations : FeatureState {
  std::vector<Parts> all;
};

Parts parts_now(const ObThis* s) {
  return {{u"the session", s->pool->stats()}, {u"values", s->lvalue_subpool->stats()}};
}

// Writes the growth into the debug trace, whether that is on or not.
int32_t write_growth(ObThis* s, Parts since, std::u16string_view format) {
  DebugTrace& trace = s->debug_trace;
  const bool was_on = trace.on(debug_faults);
  trace.set_level(debug_faults, true);
  for (const auto& [name, now] : parts_now(s)) {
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

int32_t ot_mem_dbg_nextGeneration(ObThis* s, uint32_t) {
  std::vector<Parts>& all = state_of<Generations>(s).all;
  all.push_back(parts_now(s));
  ot_set_return_val(s, node_long(int32_t(all.size())));
  return 1;
}

// What has been added since that generation began; one that there never was means the session's beginning.
int32_t ot_mem_dbg_dumpLeaks(ObThis* s, uint32_t) {
  bool null;
  const auto number = size_t(ot_get_longarg(s, null));
  const std::vector<Parts>& all = state_of<Generations>(s).all;
  const bool known = !null && number >= 1 && number <= all.size();
  return write_growth(s, known ? all[number - 1] : Parts(), u"Memory of %s: %d more blocks, %d bytes");
}

int32_t ot_mem_dbg_dumpHeap(ObThis* s, uint32_t) { return write_growth(s, {}, u"Memory of %s: %d blocks, %d bytes"); }

}  // namespace kx
