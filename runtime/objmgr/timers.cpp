// Timers of timing objects. Each ticks on the thread that started it.
#include "runtime/engine/engine.h"
#include "runtime/objmgr/events.h"
#include "runtime/objmgr/objects.h"
#include "runtime/values/values.h"
#include "runtime/windows/messages.h"

namespace kx {
namespace {

constexpr uint32_t running_field = 1, interval_field = 2;
constexpr uint16_t timer_event = 24;

class Timer {
 public:
  Timer(ObThis* s, OB_OBJECT_BASE* timed) : session(s) { ob_insert_outside_ref(s, &object, timed); }
  ~Timer() { ob_clear_instance_ref_no_del(session, &object); }
  Timer(const Timer&) = delete;
  Timer& operator=(const Timer&) = delete;

  ObThis* const session;
  OBDATA object;                     // holds the timing object; empty when that was destroyed
};

// By their numbers in the thread's message queue.
std::unordered_map<uint32_t, Timer>& timers() {
  static thread_local std::unordered_map<uint32_t, Timer> all;
  return all;
}

void stop(uint32_t id) {
  MessageQueue::of_thread()->kill_timer(0, id);
  timers().erase(id);
}

void tick(uint32_t, uint32_t id, uint32_t) {
  const auto found = timers().find(id);
  if (found == timers().end()) return;
  ObThis* const s = found->second.session;
  OB_OBJECT_BASE* const object = found->second.object.object;
  if (!object) return stop(id);
  OBDATA result;
  object->invokeStatic(nullptr, timer_event, 0, nullptr, result);
  ot_free_out_node(s, result);
}

bool start(ObThis* s, OB_OBJECT_BASE* object, double seconds) {
  const double milliseconds = seconds * 1000;
  if (!object || !(seconds > 0) || milliseconds > UINT32_MAX || ob_get_field(object, running_field).u) return false;
  const uint32_t id = MessageQueue::of_thread()->set_timer(0, 0, uint32_t(milliseconds), tick);
  timers().try_emplace(id, s, object);
  if (ob_set_field(object, interval_field, node_double(seconds)) < 0) return false;
  return ob_set_field(object, running_field, node_boolean(true)) >= 0;
}

}  // namespace

int32_t timer_Start(ObThis* s, uint32_t) {
  bool null = false;
  const double seconds = ot_get_doublearg(s, null);
  const bool started = !null && start(s, ot_get_curr_obinst_expr(s), seconds);
  ot_set_return_val(s, node_integer(started ? 1 : -1));
  return 1;
}

int32_t timer_Stop(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const bool running = object && ob_get_field(object, running_field).u;
  if (running) {
    for (const auto& [id, timer] : timers()) {
      if (timer.object.object != object) continue;
      stop(id);
      break;
    }
  }
  const bool stopped = running && ob_set_field(object, running_field, node_boolean(false)) >= 0;
  ot_set_return_val(s, node_integer(stopped ? 1 : -1));
  return 1;
}

}  // namespace kx
