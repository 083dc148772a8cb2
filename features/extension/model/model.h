// What the objects of kx/object_model.h ("the model") have in common: counting, interfaces, lists, and their tie to a
// runtime.
//
// Here "session" means native code's KXISession. It starts a runtime, which is what the rest of the machine calls a
// session: ObThis* s.
#pragma once
#include <algorithm>
#include <atomic>
#include <functional>
#include <mutex>
#include <optional>

#include "kx/object_model.h"
#include "runtime/values/guard.h"
#include "runtime/values/values.h"

namespace kx::model {

constexpr KXRESULT fail = KXRESULT_FAIL;  // negative; 0 is success

// One reference to a counted object, or null.
template <class T>
class Held {
 public:
  Held(T* object = nullptr) : object_(object) {
    if (object_) object_->AddRef();
  }
  Held(const Held& other) : Held(other.object_) {}
  Held& operator=(Held other) {
    std::swap(object_, other.object_);
    return *this;
  }
  ~Held() {
    if (object_) object_->Release();
  }
  T* operator->() const { return object_; }
  operator T*() const { return object_; }
  // For functions that store an object in this Held, with a reference that is counted already.
  T** out() {
    *this = Held();
    return &object_;
  }

 private:
  T* object_;
};

// Another interface of the object; null when the object doesn't have that interface.
template <class T>
Held<T> query(KXIUnknown* object) {
  Held<T> face;
  if (object) object->QueryInterface(T::iid, reinterpret_cast<void**>(face.out()));
  return face;
}

// ---- Answers: each of these stores its result where the caller wants it, and tells whether that went well

template <class T, class V>
KXRESULT answer(T* out, const V& value) {
  if (!out) return fail;
  *out = T(value);
  return 0;
}
// Answers an object, with a reference for the caller. Without an object, the result is `absent`.
template <class T>
KXRESULT share(T** out, std::type_identity_t<T>* object, KXRESULT absent = 0) {
  if (!out) return fail;
  if (object) object->AddRef();
  *out = object;
  return object ? 0 : absent;
}
// Answers null, as a failure.
template <class T>
KXRESULT nothing(T** out) {
  return share(out, nullptr, fail);
}
// Makes a new object, with a reference for the caller. When its constructor throws, the answer is null, as a failure.
template <class Class, class T, class... Arguments>
KXRESULT create(T** out, Arguments&&... arguments) {
  if (!out) return fail;
  try {
    return share(out, new Class(std::forward<Arguments>(arguments)...));
  } catch (const std::exception&) {
    return nothing(out);
  }
}
KXRESULT answer_text(KXIString** out, std::u16string_view);
std::optional<std::u16string_view> text_of(KXIString*);  // nothing for null, and for a string without text

// ---- Objects

// An object with one or more interfaces, which ends with its last reference. `Main` is the interface by which this code
// passes it on.
template <class Main, class... More>
class Counted : public Main, public More... {
 public:
  KXRESULT QueryInterface(const KXIID& id, void** out) override {
    if (!out) return fail;
    void* found = nullptr;
    if (KXUtil_IsEqualKXIID(id, KXIUnknown::iid) || has_further_id(id)) found = static_cast<Main*>(this);
    find_face<Main>(id, found);
    (find_face<More>(id, found), ...);
    if (!found) return fail;
    *out = found;
    AddRef();
    return 0;
  }
  uint32_t AddRef() override { return ++count_; }
  uint32_t Release() override {
    const uint32_t left = --count_;
    if (!left) end();
    return left;
  }

 protected:
  virtual ~Counted() = default;
  virtual void end() { delete this; }
  virtual bool has_further_id(const KXIID&) const { return false; }  // of the main interface

 private:
  template <class Face>
  void find_face(const KXIID& id, void*& found) {
    if (!found && KXUtil_IsEqualKXIID(id, Face::iid)) found = static_cast<Face*>(this);
  }

  std::atomic<uint32_t> count_{0};  // none yet: whoever makes the object adds the first
};

// A list for any of the interfaces KXIListOf, which differ in the type of their items and in a byte of their
// identifier. It has a cursor, which First, Next, Last and Prev move.
template <class Face>
class KXIPtrList;
template <class Item, uint8_t id>
class KXIPtrList<KXIListOf<Item, id>> final : public Counted<KXIListOf<Item, id>> {
 public:
  KXRESULT Append(Item* item) override {
    if (!item) return fail;
    cursor_ = items_.size();
    items_.emplace_back(item);
    return 0;
  }
  // When the item at the cursor is removed, the cursor moves to the next item, or to the first one if there is no next.
  KXRESULT Remove(Item* item) override {
    const auto found = std::ranges::find_if(items_, [item](Item* one) { return one == item; });
    if (found == items_.end()) return fail;
    const size_t at = size_t(found - items_.begin());
    items_.erase(found);
    if (cursor_ != nowhere && cursor_ > at) --cursor_;
    else if (cursor_ == items_.size()) cursor_ = items_.empty() ? nowhere : 0;
    return 0;
  }
  KXRESULT Count(int32_t* out) override { return answer(out, items_.size()); }
  KXRESULT First(Item** out) override { return go(0, out); }
  KXRESULT Next(Item** out) override { return go(cursor_ == nowhere ? nowhere : cursor_ + 1, out); }
  KXRESULT Last(Item** out) override { return go(items_.size() - 1, out); }  // empty list: `nowhere`
  KXRESULT Prev(Item** out) override { return go(cursor_ - 1, out); }        // before `nowhere`, too, there is nothing

 private:
  static constexpr size_t nowhere = SIZE_MAX;
  KXRESULT go(size_t to, Item** out) {
    cursor_ = to < items_.size() ? to : nowhere;
    if (cursor_ == nowhere) return nothing(out);
    return share<Item>(out, items_[cursor_]);
  }
  std::vector<Held<Item>> items_;
  size_t cursor_ = nowhere;
};

template <class Item, uint8_t id>
std::vector<Held<Item>> items_of(KXIListOf<Item, id>& list) {
  std::vector<Held<Item>> all;
  Held<Item> item;
  for (KXRESULT more = list.First(item.out()); more >= 0; more = list.Next(item.out())) all.push_back(item);
  return all;
}

// ---- Objects that live in a runtime. Native code may hold them for longer.

// What the objects of a runtime share, and which outlives it.
struct Home {
  const std::shared_ptr<SessionUse> use;
  std::mutex mutex;                               // guards `released`
  std::vector<std::function<void()>> released{};  // end objects that were released while another thread was at work
};

// While this lives, the thread may work in the runtime. False when another thread is at work there: nobody waits.
class Turn {
 public:
  explicit Turn(std::shared_ptr<Home> home) : home_(std::move(home)), turn_(home_ ? *home_->use : no_use) {}
  ~Turn() {
    if (*this) end_released();
  }
  explicit operator bool() const { return home_ && turn_; }

 private:
  void end_released();
  static inline SessionUse no_use;
  const CalledBack scope_;
  const std::shared_ptr<Home> home_;
  const SessionTurn turn_;
};

// Ends a released object now or, when another thread is at work in the runtime, as soon as that has done its call.
void end_at_home(const std::shared_ptr<Home>&, std::function<void()> end);

// The home of the session's runtime, which is started if need be. Null when that fails, or goes on in another thread.
std::shared_ptr<Home> home_of(KXISession*);

// Makes an object that lives in the session's runtime.
template <class Class, class T, class... Arguments>
KXRESULT create_in(KXISession* session, T** out, Arguments&&... arguments) {
  const Turn turn(home_of(session));
  if (!turn) return nothing(out);
  return create<Class>(out, std::forward<Arguments>(arguments)...);
}

// The base of objects that have a value of the script language. The runtime knows all these objects. When the runtime
// ends, it takes their values back and makes their `s` null: from then on, everything that they do fails.
class InRuntime {
 public:
  InRuntime(const InRuntime&) = delete;
  InRuntime& operator=(const InRuntime&) = delete;

  std::shared_ptr<Home> home;
  ObThis* s = nullptr;  // the runtime; only for a thread that has a Turn
  OBDATA node;          // the value; what it refers to isn't collected as garbage

  void enter(ObThis*);
  void leave();
  void set_node(const OBDATA&);  // to a copy of the value

 protected:
  InRuntime() = default;
  ~InRuntime() { leave(); }
};

// The session has a base class of its own, so that it is released after the node.
struct SessionHolder {
  Held<KXISession> session;
};
// The base of objects that native code makes in a session. They hold the session, but it can be shut down all the same.
class OfSession : public SessionHolder, public InRuntime {
 protected:
  explicit OfSession(KXISession*);  // throws when the session can't be started
};

// Native code has pointers to the machine's own data as types without members. These functions convert such pointers to
// the machine's types, and back.
inline ObThis* own_type(KXIRuntime* runtime) { return reinterpret_cast<ObThis*>(runtime); }
inline OBDATA* own_type(KXINode* node) { return reinterpret_cast<OBDATA*>(node); }
inline OB_OBJECT_BASE* own_type(KXIRuntimeInstance* object) { return reinterpret_cast<OB_OBJECT_BASE*>(object); }
inline KXIRuntime* for_native_code(ObThis* s) { return reinterpret_cast<KXIRuntime*>(s); }
inline KXINode* for_native_code(OBDATA* node) { return reinterpret_cast<KXINode*>(node); }
inline KXIRuntimeInstance* for_native_code(OB_OBJECT_BASE* object) {
  return reinterpret_cast<KXIRuntimeInstance*>(object);
}

ObThis* runtime_of(KXISession*);  // starts the session if need be; null when that fails. The thread needs a Turn

// What a value and an array have in common: an object around a node.
template <class Main, class Access>
class NodeObject : public Counted<Main, Access>, public OfSession {
 public:
  NodeObject(const OBDATA& given, KXISession* session) : OfSession(session) { set_node(given); }
  KXRESULT GetSession(KXISession** out) override { return share<KXISession>(out, session); }
  KXRESULT GetDataNode(KXINode** out) override {
    const Turn turn(home);
    if (!turn || !s) return fail;
    return answer(out, for_native_code(&node));
  }

 private:
  void end() override {
    end_at_home(home, [this] { delete this; });
  }
};

// ---- values.cpp, arrays.cpp

uint16_t type_of_kind(int32_t kind);  // the type of the script language for KXI_LONG and so on; else type_void
KXRESULT new_value(const OBDATA&, KXISession*, KXIValue**);
KXRESULT new_array(const OBDATA&, KXISession*, KXIArray**);
// The value in the object; null when the object lives in another runtime.
OBDATA* node_of(KXIValue*, ObThis*);
OBDATA* node_of(KXIArray*, ObThis*);
// Assigns to a field or item as a script does, which may convert the value. False when the types don't fit.
bool assign(ObThis*, OBDATA& target, const OBDATA& value);
KXRESULT new_bounds(ArrayBound, KXIArrayBounds**);

// ---- automation.cpp

void enter_automation();  // tells automation, if the host has loaded it, that this thread uses it
KXRESULT new_recordset(ObThis*, OB_OBJECT_BASE* result_set, void** dispatch);  // answers an IDispatch

// ---- instances.cpp, definitions.cpp

int32_t component_error(ObThis*, const ErrorStruct*, int32_t& show, int32_t& action);  // a host_error_callback
KXRESULT find_definition(KXISession*, KXIString* name, KXIClassDef**);
KXRESULT find_definition(KXISession*, KXIString* name, KXITypeDef**);
KXRESULT find_definition(KXISession*, KXIString* name, KXIScriptDef**);

}  // namespace kx::model
