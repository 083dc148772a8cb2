// What the functions of include/kx have in common: checking handles, turning whatever is thrown into the thread's last
// error, and answers that the caller frees. The functions themselves only translate; their work is done elsewhere.
#pragma once
#include <algorithm>
#include <map>
#include <stdexcept>
#include <unordered_map>

#include "kx/debug.h"
#include "kx/run.h"
#include "kx/values.h"
#include "platform/memory/lent.h"
#include "platform/message/queue.h"
#include "runtime/classes/info.h"
#include "runtime/engine/debug/debugger.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/sessions/hosted.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/values/guard.h"
#include "runtime/values/values.h"

struct OBPlace;  // how a variable that the host has in a list is found again (variables.cpp)

namespace kx::api {

// ---- Failures

[[noreturn]] inline void fail(const std::string& text) { throw std::runtime_error(text); }
// Fails unless `holds` is true. Answers 1, which most functions of the interface answer after success.
inline int need(bool holds, const std::string& otherwise) {
  if (!holds) fail(otherwise);
  return 1;
}
// What a pointer from the host leads to. A null pointer is a failure.
template <class T>
T& given(T* argument) {
  if (!argument) fail("an argument is missing");
  return *argument;
}
// An array from the host. Only an empty one may be null.
template <class T>
std::span<T> given(T* items, size_t count) {
  return {count ? &given(items) : nullptr, count};
}

void note_success();
void note_failure();  // to be called in a `catch`: keeps what was thrown, an ErrorStruct or any exception
// If an exception is pending, it becomes the failure.
void throw_pending(ObThis*);

// Every function of the interface runs within this: no exception reaches the host. After a failure, which
// FN_GetLastError then describes, the host gets `failed`.
template <class Work, class Result = std::invoke_result_t<Work>>
Result guarded(Work&& work, std::type_identity_t<Result> failed = {}) noexcept {
  const CalledBack scope;
  try {
    const Result result = work();
    note_success();
    return result;
  } catch (...) {
    note_failure();
    return failed;
  }
}

// ---- Runtimes

// What a session keeps for the host that uses it.
struct Host : FeatureState {
  explicit Host(ObThis* s) : session(s) {}
  ~Host() override;
  void mark(ObThis*) override;

  ObThis* const session;
  bool is_tool = false;                               // it only reads and changes libraries, and runs no scripts
  uint32_t calls = 0;                                 // calls of the host in progress, within each other
  FNRuntime* handle = nullptr;                        // null: the host has no handle for this session
  std::unordered_map<const OBValue*, OBDATA> values;  // by the handles that the host has for them
  std::vector<const OBValue*> lent;                   // values that were lent to calls in progress
  std::unordered_map<const OBPlace*, std::shared_ptr<OBPlace>> places;
  FNErrorHandler* on_error = nullptr;
  void* error_context = nullptr;
  std::unique_ptr<Plugin> plugin;  // only of a runtime that FN_PluginStart has made

  RTDebugger debugger = {};
  uint64_t stop = 0;   // the number of the stop at which a script stands now, or 0
  uint64_t stops = 0;  // how many stops there have been so far
  std::map<int32_t, BreakRequest> breakpoints;

  std::map<OBClass, uint16_t> last_edited;  // the slot whose script the host has read or changed last
  std::vector<std::u16string> build_messages;
};
inline Host& host(ObThis* s) { return state_of<Host>(s); }
inline FNRuntime* handle_of(const ObThis* s) {
  const Host* const known = find_state<Host>(s);
  return known ? known->handle : nullptr;
}

FNRuntime* give_handle(ObThis*);                     // gives a session the handle by which the host knows it
void forget(FNRuntime*);                             // to be called when the session has ended
std::shared_ptr<MessageQueue> queue_of(FNRuntime*);  // the queue of the thread that made the runtime
bool has_listener(const FNRuntime*);                 // whether KX_Listen has made a server for it

struct HostedRuntime;  // what stands behind an FNRuntime (api.cpp)

// While this lives, the thread has the runtime to itself. Fails for a runtime that has ended, and while another thread
// has it.
class Turn {
 public:
  explicit Turn(FNRuntime*);
  ~Turn();
  Turn(const Turn&) = delete;
  Turn& operator=(const Turn&) = delete;

 private:
  const std::shared_ptr<HostedRuntime> runtime_;

 public:
  ObThis* const session;
};

// Keeps a variable that an answer lists for the host. The host can free that answer on any thread, also while the
// runtime is at work.
const OBPlace* add_place(ObThis*, std::shared_ptr<OBPlace>);
void drop_place(FNRuntime*, const OBPlace*);

// One call of the host. A script that is running around the call may have thrown an exception. That exception is put
// aside for the time of the call, and is pending again afterwards. Members are made in the order in which they stand
// here.
class Call {
 public:
  explicit Call(FNRuntime*);
  ~Call();

 private:
  const Turn turn_;

 public:
  ObThis* const session;

 private:
  const ThreadBinding binding_;
  OBDATA outer_exception_;
  const bool was_evaluating_;
};

// Does the work of one call of the host in the runtime's session.
template <class Work, class Result = std::invoke_result_t<Work, ObThis*>>
Result with(FNRuntime* runtime, Work&& work, std::type_identity_t<Result> failed = {}) noexcept {
  const auto within_call = [&] {
    const Call call(runtime);
    return work(call.session);
  };
  return guarded(within_call, failed);
}

// For work that replaces or drops groups, which must have no objects and no running scripts.
template <class Work>
auto as_tool(FNRuntime* runtime, Work&& work) noexcept {
  return with(runtime, [&](ObThis* s) {
    need(host(s).is_tool, "this needs a runtime of ob_mgr_init");
    need(host(s).calls == 1, "the runtime is busy");
    return work(s);
  });
}

// For work that may run scripts: an exception that they don't catch doesn't end the application.
class Scripts {
 public:
  explicit Scripts(ObThis* s) : session_(s), outside_(s) {}
  ~Scripts();

 private:
  ObThis* const session_;
  const RtLevelGuard outside_;  // marks a call from outside of scripts
};

void prepare_debugging(ObThis*);                // for a debugger that comes now or later; no script may be running
void set_services(ObThis*, const FNServices*);  // those that scripts get from getcontextservice()

// ---- Arguments

inline std::u16string wide(const char* text) { return to_utf16(text ? text : ""); }
inline std::string quoted(const char* text) { return "'" + std::string(text ? text : "") + "'"; }
std::vector<std::u16string> wide(const char* const* texts, size_t count);
uint16_t kind_of(int kind);             // checks the host's number for a kind of object, such as kind_window
ClassPlace class_of(ObThis*, OBClass);  // fails when there is none
ClassPlace class_named(ObThis*, std::u16string_view name);  // along the library list; an inner one as "w_main`cb_ok"
ClassPlace object_class_of(ObThis*, OBClass);               // fails for an enumeration, too
inline OBClass handle_of(const ClassPlace& type) { return type ? type.handle() : 0; }

// ---- Values

OBValue* new_value(ObThis*, const OBDATA&);          // a copy; objects and structures are shared
OBValue* take_value(ObThis*, OBDATA result);         // for the result of a call or an expression
OBDATA& node_of(ObThis*, const OBValue*);            // fails for a value that the runtime doesn't have
OB_OBJECT_BASE& object_of(ObThis*, const OBValue*);  // fails when the value has none
std::u16string value_text(ObThis*, const OBDATA&);
// Assigns a value to a variable as a script does. `place` is the variable as it is now, and tells its type. `to` is the
// reference through which it gets the value. Fails when the types don't agree.
void assign(ObThis*, const OBDATA& place, RefPackage& to, const OBDATA& value);
WatchTarget watch_target(ObThis*, const OBVariable&);  // what a watchpoint for the variable watches

// ---- Answers

// Collects everything that an answer points to. These parts belong to the answer, and end with it in ob_free_memory.
class Answer {
 public:
  const char* text(std::u16string_view text) { return keep(to_utf8(text)).c_str(); }
  template <class T>
  T& keep(T part) {
    return make<T>(std::move(part));
  }
  template <class T, class... Arguments>
  T& make(Arguments&&... arguments) {
    const auto part = std::make_shared<T>(std::forward<Arguments>(arguments)...);
    parts_.push_back(part);
    return *part;
  }

  const void* finish_bytes(const void* bytes, size_t size);
  template <class T>
  const T* finish(const T& record) {
    return static_cast<const T*>(finish_bytes(&record, sizeof record));
  }

 private:
  std::vector<std::shared_ptr<void>> parts_;
};

const char* answer_text(std::u16string_view);

// Answers a list to the host. `record` makes the host's record of an item, and keeps its texts in the answer.
template <class Items, class Record>
auto answer_list(const Items& items, size_t* count, Record&& record) {
  Answer answer;
  std::vector<decltype(record(answer, *std::begin(items)))> records;
  for (const auto& item : items) records.push_back(record(answer, item));
  given(count) = records.size();
  using Pointer = typename decltype(records)::const_pointer;
  return static_cast<Pointer>(answer.finish_bytes(records.data(), records.size() * sizeof(records[0])));
}
const char* const* answer_texts(const std::vector<std::u16string>&, size_t* count);

}  // namespace kx::api
