// Errors, handles and answers of the interface for other programs (include/kx/). The program that uses the interface is
// the host here. A runtime serves one thread at a time: while a thread has its turn, no other can use the runtime.
#include "runtime/api/api.h"

#include <cstdlib>
#include <cstring>

#include "runtime/events/app_info.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/errors.h"

namespace kx::api {
namespace {

// What FN_GetLastError answers. The record points into the texts beside it.
struct LastError {
  std::string text;
  std::string group;
  std::string class_name;
  std::string routine;
  FNError record = {};
  bool is_set = false;
};
thread_local LastError last_error;

void note(const ErrorStruct& error) {
  LastError& last = last_error;
  last.text = to_utf8(with_details(error));
  last.group = to_utf8(error.group_name);
  last.class_name = to_utf8(error.class_name);
  last.routine = to_utf8(error.routine_name);
  last.record = {.number = error.number,
                 .text = last.text.c_str(),
                 .group = last.group.c_str(),
                 .class_name = last.class_name.c_str(),
                 .routine = last.routine.c_str(),
                 .line = error.line};
}

// An answer is a block of memory: this head, and then the bytes to which the host gets a pointer.
struct alignas(std::max_align_t) Head {
  Answer owned;  // what the bytes point to
  size_t size;   // of the bytes
  Head* next;    // the next answer in the same row of `Answers`
};

// All answers that haven't been freed. Any other pointer that a host wants to free is left alone. The memory of a freed
// answer rests for a while; of a long answer, only the beginning does. So freeing an answer a second time doesn't free
// a new one, and a host that still reads it doesn't find the text of another answer.
//
// Hosts free answers on any thread, so the answers are spread over shelves with a lock each, by address. Within a shelf
// they are spread over rows, which are searched from the beginning.
class Answers {
 public:
  void add(Head* answer) {
    Shelf& shelf = shelf_of(answer);
    const std::lock_guard lock(shelf.mutex);
    Head*& first = shelf.row_of(answer);
    answer->next = std::exchange(first, answer);
  }

  void free(const void* pointer) {
    Answer owned;  // destroyed last, without the lock: parts of it may need a turn of their runtime
    void* oldest;
    Shelf& shelf = shelf_of(pointer);
    {
      const std::lock_guard lock(shelf.mutex);
      Head** link = &shelf.row_of(pointer);
      while (*link && *link != pointer) link = &(*link)->next;
      if (!*link) return;
      Head* const answer = *link;
      *link = answer->next;
      owned = std::move(answer->owned);
      void* shorter = nullptr;
      if (answer->size > longest_resting) shorter = std::realloc(static_cast<void*>(answer), longest_resting);
      // The answer's memory takes the place of the memory that has rested longest.
      void*& longest_there = shelf.resting[shelf.rested % std::size(shelf.resting)];
      ++shelf.rested;
      oldest = std::exchange(longest_there, shorter ? shorter : answer);
    }
    std::free(oldest);
  }

 private:
  static constexpr size_t longest_resting = 1024;  // bytes
  static constexpr size_t shelf_count = 64;
  static constexpr size_t row_count = 128;
  struct alignas(64) Shelf {  // 64 bytes: no two shelves share a cache line
    std::mutex mutex;
    Head* rows[row_count] = {};  // the first answer of each
    void* resting[16] = {};      // memory of freed answers, a ring
    size_t rested = 0;           // how many have come to rest so far
    Head*& row_of(const void* pointer) { return rows[number_of(pointer) / shelf_count % row_count]; }
  };
  // malloc answers multiples of 16, so their last four bits would tell nothing.
  static size_t number_of(const void* pointer) { return uintptr_t(pointer) / 16; }
  Shelf& shelf_of(const void* pointer) { return shelves_[number_of(pointer) % shelf_count]; }

  Shelf shelves_[shelf_count];
};
Answers& answers() {
  static auto* const all = new Answers;  // never destroyed: hosts may free answers at exit
  return *all;
}

}  // namespace

// ---- Failures

void note_success() { last_error.is_set = false; }

// Even when there is no memory for the texts, the host learns that the call has failed.
void note_failure() {
  last_error.is_set = true;
  last_error.record = {
      .number = 0, .text = "there is not enough memory", .group = "", .class_name = "", .routine = "", .line = 0};
  try {
    try {
      throw;
    } catch (const ErrorStruct& e) {
      note(e);
    } catch (const std::bad_alloc&) {  // the record says so already
    } catch (const std::exception& e) {
      note({.text = to_utf16(e.what())});
    } catch (...) {
      note({.text = u"an unknown exception was thrown"});
    }
  } catch (const std::bad_alloc&) {}
}

void throw_pending(ObThis* s) {
  if (s->engine.pending_exception) throw take_thrown_error(s);
}

// ---- Runtimes

struct HostedRuntime {
  HostedRuntime(ObThis* s, std::shared_ptr<MessageQueue> queue) : session(s), use(s->use), queue(std::move(queue)) {}

  std::atomic<ObThis*> session;               // null when it has ended
  const std::shared_ptr<SessionUse> use;      // its `host` is the thread that has a turn now
  const std::shared_ptr<MessageQueue> queue;  // of the thread that has made the runtime
  pthread_t user = ::pthread_self();          // the thread that has last had a turn

  // Listed variables (OBPlace) whose answers the host has freed, until the session forgets them.
  std::mutex mutex;  // guards `dropped`
  std::vector<const OBPlace*> dropped;
  std::atomic<bool> has_dropped = false;

  // Why this thread can't have a turn although no other thread has one now; null when it can. A session may have an
  // owner, the only thread that can run it. A session with windows stays with the thread that has last had a turn. `s`
  // is the session as it was before the turn.
  const char* refusal(ObThis* s) const {
    if (!session) return "there is no such runtime";  // it has ended meanwhile
    if (!on_owner_thread(s)) return "the runtime belongs to another thread";
    const bool has_windows = s->app_info && s->app_info->windows;
    if (user != ::pthread_self() && has_windows) return "the runtime has windows, and so belongs to another thread";
    return nullptr;
  }

  void forget_dropped() {
    if (!has_dropped.exchange(false)) return;
    std::vector<const OBPlace*> all;
    {
      const std::lock_guard lock(mutex);
      all.swap(dropped);
    }
    for (const OBPlace* place : all) host(session).places.erase(place);
  }
};

namespace {

LentObjects<FNRuntime, HostedRuntime>& runtimes() {
  // Never destroyed: hosts may destroy runtimes at exit.
  static auto* const all = new LentObjects<FNRuntime, HostedRuntime>;
  return *all;
}

std::shared_ptr<HostedRuntime> find(const FNRuntime* runtime) {
  std::shared_ptr<HostedRuntime> found = runtimes().find(runtime);
  if (!found) fail("there is no such runtime");
  return found;
}

}  // namespace

// The session's objects have gone by now, so only the memory of texts and the like is left to be freed.
Host::~Host() {
  for (auto& [value, node] : values) ot_free_out_node(session, node);
}

void Host::mark(ObThis* s) {
  for (const auto& [value, node] : values) ob_mark_value_references(s, node);
}

FNRuntime* give_handle(ObThis* s) {
  FNRuntime* const handle = runtimes().add(std::make_shared<HostedRuntime>(s, MessageQueue::of_thread()));
  host(s).handle = handle;
  return handle;
}

void forget(FNRuntime* runtime) {
  if (const auto ended = runtimes().end(runtime)) ended->session = nullptr;
}

std::shared_ptr<MessageQueue> queue_of(FNRuntime* runtime) { return find(runtime)->queue; }

Turn::Turn(FNRuntime* runtime) : runtime_(find(runtime)), session(runtime_->session) {
  if (!runtime_->use->host.enter()) fail("the runtime is busy on another thread");
  if (const char* const refusal = runtime_->refusal(session)) {
    runtime_->use->host.leave();
    fail(refusal);
  }
  runtime_->user = ::pthread_self();
  runtime_->forget_dropped();
}

Turn::~Turn() { runtime_->use->host.leave(); }

const OBPlace* add_place(ObThis* s, std::shared_ptr<OBPlace> place) {
  const OBPlace* const handle = new_lent_handle<const OBPlace>();
  host(s).places[handle] = std::move(place);
  return handle;
}

// Only whoever has a turn can make the session forget the place. So the place is noted, and each turn begins with what
// has been noted.
void drop_place(FNRuntime* runtime, const OBPlace* place) {
  const auto owner = runtimes().find(runtime);
  if (!owner) return;
  {
    const std::lock_guard lock(owner->mutex);
    owner->dropped.push_back(place);
  }
  owner->has_dropped = true;
  try {
    const Turn at_once(runtime);
  } catch (const std::runtime_error&) {}  // another thread has the runtime; the host's next call forgets the place
}

// For the time of the call, `outer_exception_` holds the exception that was pending. `evaluating` keeps scripts that a
// debugger calls at a stop from stopping again.
Call::Call(FNRuntime* runtime)
    : turn_(runtime), session(turn_.session), binding_(session), was_evaluating_(session->engine.evaluating) {
  Host& state = host(session);
  refer_from_outside(session, &outer_exception_, std::exchange(session->engine.pending_exception, nullptr));
  session->engine.evaluating |= state.stop != 0;
  ++state.calls;
}

Call::~Call() {
  --host(session).calls;
  session->engine.evaluating = was_evaluating_;
  // The script around this call goes on with its own exception, and never hears of one that the call has left.
  OB_OBJECT_BASE* const left = std::exchange(session->engine.pending_exception, outer_exception_.object);
  if (left) release_object(session, left);
  // The outer exception is pending again, so it must outlive this holder.
  if (outer_exception_.object) ob_clear_instance_ref_no_del(session, &outer_exception_);
}

// Drops an exception that nobody has caught. Otherwise it would end the application when `outside_` is destroyed, which
// comes next.
Scripts::~Scripts() {
  OB_OBJECT_BASE* const left = std::exchange(session_->engine.pending_exception, nullptr);
  if (left) release_object(session_, left);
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
  const ClassPlace type = handle ? class_place(s, handle) : ClassPlace();
  if (type) return type;
  throw_pending(s);  // an error while the class was loaded says more
  fail("there is no such class");
}

ClassPlace object_class_of(ObThis* s, OBClass handle) {
  const ClassPlace type = class_of(s, handle);
  if (!type.is_object()) fail("'" + to_utf8(type.name()) + "' isn't a class of objects");
  return type;
}

// ---- Answers

const void* Answer::finish_bytes(const void* bytes, size_t size) {
  void* const memory = std::malloc(sizeof(Head) + size);
  if (!memory) throw std::bad_alloc();
  Head* const head = new (memory) Head{std::move(*this), size, /*next=*/nullptr};
  void* const behind_head = head + 1;
  if (size) std::memcpy(behind_head, bytes, size);
  answers().add(head);
  return behind_head;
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

// The pointer may be anything, so its memory is only looked at once the pointer has been found among the answers.
void ob_free_memory(const void* answer) {
  if (answer) answers().free(reinterpret_cast<const void*>(uintptr_t(answer) - sizeof(Head)));
}
