// Errors, handles and answers of the interface for other programs.
#include "runtime/api/api.h"

#include <cstring>

#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/errors.h"

namespace kx::api {
namespace {

struct LastError {
  std::string text, group, class_name, routine;
  FNError record = {};
  bool is_set = false;
};
thread_local LastError last_error;

void note(const ErrorStruct& e) {
  LastError& l = last_error;
  l.text = to_utf8(e.details.empty() ? e.text : e.text + u"\n" + e.details);
  l.group = to_utf8(e.group_name);
  l.class_name = to_utf8(e.class_name);
  l.routine = to_utf8(e.routine_name);
  l.record = {e.number, l.text.c_str(), l.group.c_str(), l.class_name.c_str(), l.routine.c_str(), e.line};
}

struct Runtimes {
  std::mutex mutex;
  std::map<FNRuntime*, std::shared_ptr<MessageQueue>> queues;
};
Runtimes& runtimes() {
  static auto* const all = new Runtimes;  // hosts may destroy theirs at exit
  return *all;
}

// What stands before the bytes of an answer.
struct alignas(std::max_align_t) Head {
  Answer parts;
};

}  // namespace

// ---- Failures

void note_success() { last_error.is_set = false; }

void note_failure() {
  last_error.is_set = true;
  last_error.record = {0, "there is not enough memory", "", "", "", 0};
  try {
    try {
      throw;
    } catch (const ErrorStruct& e) {
      note(e);
    } catch (const std::bad_alloc&) {
    } catch (const std::exception& e) {
      note({.text = to_utf16(e.what())});
    } catch (...) {
      note({.text = u"an unknown exception was thrown"});
    }
  } catch (const std::bad_alloc&) {}
}

void throw_pending(ObThis* s) {
  if (s->engine.pending_exception) throw rt_take_exception(s);
}

// ---- Runtimes

// The session's objects have gone by now.
Host::~Host() {
  for (const auto& [handle, value] : values) ot_free_out_node(session, value->node);
}

void Host::mark(ObThis* s) {
  for (const auto& [handle, value] : values) ob_mark_value_references(s, value->node);
}

FNRuntime* adopt(ObThis* s) {
  const std::lock_guard lock(runtimes().mutex);
  runtimes().queues[handle_of(s)] = MessageQueue::of_thread();
  return handle_of(s);
}

void forget(FNRuntime* runtime) {
  const std::lock_guard lock(runtimes().mutex);
  runtimes().queues.erase(runtime);
}

bool is_runtime(FNRuntime* runtime) {
  const std::lock_guard lock(runtimes().mutex);
  return runtimes().queues.contains(runtime);
}

std::shared_ptr<MessageQueue> queue_of(FNRuntime* runtime) {
  const std::lock_guard lock(runtimes().mutex);
  const auto found = runtimes().queues.find(runtime);
  if (found == runtimes().queues.end()) fail("there is no such runtime");
  return found->second;
}

ObThis* session_of(FNRuntime* runtime) {
  queue_of(runtime);
  ObThis* const s = reinterpret_cast<ObThis*>(runtime);
  if (!on_owner_thread(s)) fail("the runtime belongs to another thread");
  return s;
}

// Scripts that a debugger calls at a stop don't stop again.
Call::Call(FNRuntime* runtime)
    : session(session_of(runtime)), binding_(session), was_evaluating_(session->engine.evaluating) {
  Host& state = host(session);
  ob_insert_outside_ref(session, &outer_exception_, std::exchange(session->engine.pending_exception, nullptr));
  session->engine.evaluating |= state.stop != 0;
  ++state.calls;
}

Call::~Call() {
  --host(session).calls;
  session->engine.evaluating = was_evaluating_;
  if (OB_OBJECT_BASE* left = std::exchange(session->engine.pending_exception, outer_exception_.object))
    ob_let_go(session, left);
  if (outer_exception_.object) ob_clear_instance_ref_no_del(session, &outer_exception_);
}

Scripts::~Scripts() {
  if (OB_OBJECT_BASE* left = std::exchange(session_->engine.pending_exception, nullptr)) ob_let_go(session_, left);
}

// ---- Arguments

std::vector<std::u16string> wide(const char* const* texts, size_t count) {
  std::vector<std::u16string> result;
  for (const char* text : given(texts, count)) result.push_back(wide(text));
  return result;
}

uint16_t kind_of(int kind) {
  constexpr int kinds[] = {kind_function,    kind_structure, kind_user_object, kind_application,
                           kind_data_object, kind_window,    kind_menu,        kind_proxy};
  need(std::ranges::count(kinds, kind), "there is no such kind of object");
  return uint16_t(kind);
}

ClassPlace class_of(ObThis* s, OBClass handle) {
  const ClassPlace type = handle ? ob_find_class(s, handle) : ClassPlace();
  if (!type) {
    throw_pending(s);
    fail("there is no such class");
  }
  return type;
}

ClassPlace object_class_of(ObThis* s, OBClass handle) {
  const ClassPlace type = class_of(s, handle);
  if (!type.is_object()) fail("'" + to_utf8(type.name()) + "' is no class of objects");
  return type;
}

// ---- Answers

const void* Answer::finish_bytes(const void* bytes, size_t size) {
  Head* const head = new (::operator new(sizeof(Head) + size)) Head{std::move(*this)};
  if (size) std::memcpy(static_cast<void*>(head + 1), bytes, size);
  return head + 1;
}

const char* answer_text(std::u16string_view text) {
  const std::string bytes = to_utf8(text);
  return static_cast<const char*>(Answer().finish_bytes(bytes.c_str(), bytes.size() + 1));
}

const char* const* answer_texts(const std::vector<std::u16string>& texts, size_t* count) {
  return answer_list(texts, count, [](Answer& answer, const std::u16string& text) { return answer.text(text); });
}

}  // namespace kx::api

using namespace kx::api;

const FNError* FN_GetLastError(void) { return last_error.is_set ? &last_error.record : nullptr; }

void ob_free_memory(const void* answer) {
  if (!answer) return;
  Head* const head = static_cast<Head*>(const_cast<void*>(answer)) - 1;
  head->~Head();
  ::operator delete(head);
}
