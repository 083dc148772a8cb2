// A thread's use of automation, and the ways from here into components and into scripts.
#include "features/ole/ole.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/values/foreign.h"

namespace kx::ole {

ThreadCounts& thread_counts() {
  thread_local ThreadCounts counts;
  return counts;
}

bool guarded(ObThis* s, const std::function<void()>& work) {
  const ThreadBinding back(s);  // a fault may leave the thread bound to another session
  // run_foreign() takes only the address of a function.
  void (*const run)(const std::function<void()>*) = [](const std::function<void()>* given) { (*given)(); };
  ForeignValue argument{&ffi_type_pointer};
  ForeignValue result;
  argument.pointer = const_cast<std::function<void()>*>(&work);
  try {
    return run_foreign(s, reinterpret_cast<void*>(run), {&argument, 1}, result);
  } catch (...) {
    return false;
  }
}

bool is_usable(const ObThis* s) { return session_exists(s) && on_owner_thread(s); }
bool is_usable(const ObThis* s, const OB_OBJECT_BASE* object) { return is_usable(s) && instance_exists(s, object); }

bool is_a(ObThis* s, OB_OBJECT_BASE* object, uint16_t type) {
  if (!object || object->isNonLocal()) return false;
  return object_is_a(s, object, class_handle(s->typedef_group_id, type));
}

OBDATA node_of(OB_OBJECT_BASE* object) {
  const OB_RUNTIME_CLASS* const type = object->getClassInfo();
  return node_object(object, type->id, type->group->id);
}

void drop(ObThis* s, OBDATA& value) {
  if (!value.is_object()) return ot_free_out_node(s, value);
  OB_OBJECT_BASE* const object = std::exchange(value.object, nullptr);
  if (object) release_object(s, object);
}

CallOutcome call_by_name(ObThis* s, OB_OBJECT_BASE* object, bool event, std::u16string_view name,
                         CallArguments& arguments) {
  Slot result;
  const CallResult status = object->getClassInfo()->invokeDynamic(s, object, event, name, arguments, result.node);
  return {s, status, result};
}

}  // namespace kx::ole

using namespace kx;

int32_t KXROI_Init() {
  ++ole::thread_counts().uses;
  return 0;
}

int32_t KXROI_Term() {
  int32_t& uses = ole::thread_counts().uses;
  if (uses > 0) --uses;
  if (uses == 0) return 0;
  constexpr int32_t not_the_last = 99;
  return uses << 16 | not_the_last;  // both in one number, as automation.h promises
}

int32_t KXROI_GetActiveObjectCount() { return ole::thread_counts().connections; }

// The codes -4001, -4002 ... have the messages 10001, 10002 ..., and each range of codes has its own range of messages.
const OLECHAR* KXROI_ErrorText(int32_t code) {
  const auto within = [code](int32_t low, int32_t high) { return code >= low && code <= high; };
  std::u16string_view text;
  if (within(-4162, -4001)) text = message_text(6000 - code);
  else if (within(-5999, -5997)) text = message_text(19000 + code);
  else if (within(-6280, -6001)) text = message_text(5000 - code);
  else if (within(6001, 6004)) text = message_text(6000 + code);
  return text.empty() ? u"" : text.data();  // messages end with a 0
}
