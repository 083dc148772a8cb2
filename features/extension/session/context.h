// What extensions and hosts have of one session: handles, values, frames and the calls in progress.
//
// Foreign code (extensions and hosts) never gets an address of the machine's data. A handle is a number that is looked
// up at each use. Value objects (Value) are never freed, but used again. So if foreign code keeps a handle or a value
// object for too long, it gets an error, and nothing crashes. A frame is a set of value objects that end together: each
// call of an extension has a frame, and may push further frames. Texts are UTF-16 ("wide") or multibyte; each module
// and host has one of these text modes.
#pragma once
#include <deque>
#include <map>
#include <mutex>
#include <optional>
#include <unordered_map>
#include <unordered_set>

#include "kx/extension.h"
#include "runtime/classes/declare.h"
#include "runtime/model/feature.h"
#include "runtime/values/values.h"

namespace kx::extension {

class Context;
class OBExtensionModule;  // modules/module.h
class OB_OBJECT_PROXY;    // modules/proxy.cpp
class Value;

using Token = uintptr_t;  // any handle
inline Token token(const void* handle) { return reinterpret_cast<Token>(handle); }
template <class Handle>
Handle* as(Token token) {
  return reinterpret_cast<Handle*>(token);
}

// A field of an object, a variable of a group, or an item of an array: the handle of the whole thing, and the part's
// number in it.
struct Part {
  Token whole = 0;
  uint32_t index = 0;
  bool operator==(const Part&) const = default;
};

// The base of all objects that foreign code calls, such as sessions and values. It may keep them, and call at any time,
// on any thread. So each of them asks for a turn first (ForeignTurn), outlives its session, and then refuses everything
// (Lasting).
struct ForForeignCode {
  explicit ForForeignCode(Context&);
  const std::shared_ptr<SessionUse> session_use;
  Context* context;  // null when the session has ended; only who has a turn may look
};

// The memory of such objects of one class, which is never freed. The oldest object that has ended gives way to a new
// one only when there are many, so that a late call finds an ended object, and not one of another session.
template <class Object>
class Lasting {
 public:
  template <class... Arguments>
  static Object& make(Arguments&&... arguments) {
    Object* const oldest = all().take();
    if (!oldest) return *new Object(std::forward<Arguments>(arguments)...);
    std::destroy_at(oldest);
    return *std::construct_at(oldest, std::forward<Arguments>(arguments)...);
  }
  static void end(Object& object) {
    object.context = nullptr;
    const std::lock_guard lock(all().mutex_);
    all().ended_.push_back(&object);
  }

 private:
  static Lasting& all() {
    static auto* const all = new Lasting;  // hosts may call as late as at exit
    return *all;
  }
  Object* take() {
    constexpr size_t resting = 10000;  // so many, about 1 MB, wait before the oldest is used again
    const std::lock_guard lock(mutex_);
    if (ended_.size() < resting) return nullptr;
    Object* const oldest = ended_.front();
    ended_.pop_front();
    return oldest;
  }
  std::mutex mutex_;
  std::deque<Object*> ended_;
};

// Where a value lies; good until a script runs.
struct Place {
  OBDATA* node = nullptr;  // null: there is no such place
  // The value object through which the place is reached; without one, `part` says where the place lies.
  Value* value = nullptr;
  Part part = {};
  RefPackage* ref = nullptr;  // the caller's variable, if that is the place; values are assigned through `ref`
  bool readonly = false;
  explicit operator bool() const { return node; }
};

// An argument, a result, or what an extension keeps of a script's values. Extensions know it as an IKX_Value.
class Value final : public IKX_Value, public ForForeignCode {
 public:
  // Who ends the value object: the frame, the list of arguments, the extension that has acquired it, or the reference
  // to an object. Without an owner, a value object waits to be used again, and foreign code that still uses it gets an
  // error.
  enum Owner : uint8_t { nobody, frame, list, extension, reference };

  using ForForeignCode::ForForeignCode;
  ~Value() override = default;

  // The value object stands for the caller's variable `ref` if there is one, else for `part` if that has a whole, else
  // for `own`.
  OBDATA own;
  RefPackage* ref = nullptr;
  Part part;

  Owner owner = nobody;
  bool readonly = false;
  bool by_reference = false;  // the argument of a `ref` parameter
  Token handle = 0;           // made when somebody asks for the string, array or the like in the value object

  Place place();
  void take(OBDATA);  // `own` becomes a copy, of the same type; an object is shared and held
  // Gets the value ready for its next use. Numbers, which are most of the values, have nothing to be freed.
  void clear() {
    if (handle || ref || part.whole || ot_type_loc(own)) clear_slowly();
    owner = nobody;
    readonly = false;
    by_reference = false;
  }

  KXClass* GetClass() override;
  uint16_t GetType() override;
  KXBool IsArray() override;
  KXBool IsObject() override;
  KXBool IsEnum() override;
  KXBool IsByRef() override;
  KXBool IsNull() override;
  KXBool IsReadOnly() override;
  int32_t SetToNull() override;
  int32_t SetStringText(const char16_t*) override;
#define KX_BOTH(Name, Type)  \
  Type Get##Name() override; \
  int32_t Set##Name(Type) override;
  KX_VALUE_TYPES_1(KX_BOTH)
  KX_VALUE_TYPES_2(KX_BOTH)
  KX_BOTH(Object, KXObject*)
#undef KX_BOTH

 private:
  void clear_slowly();
  bool is_plain() const { return owner && !ref && !part.whole; }  // whether the value object stands for `own`
  int32_t set(std::optional<OBDATA>);
  template <uint16_t type, class T>
  T get_as();
  template <uint16_t type, class T>
  int32_t set_as(T);
};

// Arguments and the result of one call.
class ValueList final : public IKX_ValueList, public ForForeignCode {
 public:
  // Incoming: a script calls the extension. Outgoing: the extension calls a script. None: the list waits for its next
  // use.
  enum Use : uint8_t { none, incoming, outgoing };
  explicit ValueList(Context&);
  ~ValueList() override = default;

  Value& add() {
    if (count_ == all_.size()) grow();
    Value& value = *all_[count_];
    ++count_;
    value.owner = Value::list;
    return value;
  }
  std::span<Value* const> values() const { return {all_.data(), count_}; }
  void clear() {
    use = none;
    while (count_) all_[--count_]->clear();
    result.clear();
  }

  int16_t GetCount() override;
  IKX_Value* GetAt(int32_t index) override;
  void* GetNodes() override { return this; }

  Value& result;
  Use use = none;

 private:
  void grow();
  std::vector<Value*> all_;  // value objects beyond the count wait for the next call
  uint32_t count_ = 0;
};

// What an extension has made for a script object of one of its classes.
struct NativeObject {
  IKX_Object* object = nullptr;
  OBExtensionModule* module = nullptr;
  uint32_t calls = 0;   // calls of the object that haven't returned; until then it isn't destroyed
  bool doomed = false;  // the object is to be destroyed when the last of these calls returns
};

// ---- handles.cpp

// The numbers that foreign code has for objects, values and their parts. Each says which entry of a table it means, and
// for which use of that entry it was made: a handle whose object has gone finds nothing, even if another object has its
// entry now.
class Handles {
 public:
  // The lowest two bits of a handle say what it is. Groups and classes need no entry: their numbers stay the same.
  enum Tag : Token { tag_entry = 1, tag_group = 2, tag_class = 3, tag_mask = 3 };

  struct Entry {
    enum Kind : uint8_t { unused, an_object, a_part, a_value } kind = unused;
    Token token = 0;
    OBDATA watcher;  // refers to the object without holding it; null once the object is destroyed
    NativeObject native;
    Part part;
    Value* value = nullptr;
  };

  Handles();
  ~Handles();
  Entry* find(Token token) {
    Entry* const entry = at(number_of(token));
    if (!entry || entry->token != token) return nullptr;
    return entry;
  }
  // Numbers count from 1. For 0 the subtraction gives the largest number, which is beyond the end, too.
  Entry* at(uint32_t number) { return number - 1 < entries_.size() ? &entries_[number - 1] : nullptr; }
  static uint32_t number_of(Token token) { return uint32_t(token) >> 2; }  // without the Tag

  // The handle of a thing, which is made when it has none.
  Entry& of(OB_OBJECT_BASE&);
  Token of(const Part&);
  Token of(Value&);
  void drop(Entry&);

  // Takes the native objects whose script objects have gone without their event `destroy`.
  std::vector<NativeObject> take_orphans();
  void orphan_all();  // treats all other native objects as if their script objects had gone, too

 private:
  struct HashPart {
    size_t operator()(const Part& p) const { return p.whole * 31 + p.index; }
  };
  Entry& add(Entry::Kind);
  bool exists(Token);
  void sweep();

  std::deque<Entry> entries_;
  std::vector<uint32_t> unused_;
  std::unordered_map<const OB_OBJECT_BASE*, Token> objects_;
  std::unordered_map<Part, Token, HashPart> parts_;
  std::vector<NativeObject> orphans_;
  size_t sweep_at_ = 64;  // when there are so many entries, those of dead objects are searched for
  uint32_t generation_;   // the upper half of the last token
};

// ---- Calls into extensions

// For each object, by its handle: the value object that holds it, and how often the extension has asked for this.
using References = std::map<Token, std::pair<Value*, uint32_t>>;

// A call into foreign code. While this object lives, that code runs, and has a frame of its own.
class NativeCall {
 public:
  NativeCall(Context&, bool wide, OB_GROUP_DATA* group);
  ~NativeCall();
  NativeCall(const NativeCall&) = delete;
  NativeCall& operator=(const NativeCall&) = delete;

  // False after a fault or a C++ exception. The code to be run is handed on as a plain function with its argument.
  template <class Run>
  bool run(Run&& foreign) {
    return guarded([](void* p) { (*static_cast<std::remove_reference_t<Run>*>(p))(); }, &foreign);
  }
  IKX_Session* session() const;  // the session object for this text mode
  void release();                // ends the call's frames and local references

  const bool wide;             // the called code has texts with 16-bit characters, not bytes
  OB_GROUP_DATA* const group;  // the group of the class whose method is called; null: the call is about something else
  std::u16string mistake;      // the first thing that the foreign code has done wrong, or what it has thrown

 private:
  friend class Context;
  bool guarded(void (*)(void*), void*);

  Context& context_;
  NativeCall* const outer_;
  const size_t first_framed_;               // where the call's values begin in Context::framed_
  const size_t first_frame_;                // where the call's frames begin in Context::frames_
  std::unique_ptr<References> references_;  // the local references, as soon as there are any
};

// ---- The session

// The feature's state of one session, which nearly every function here gets first.
class Context final : public FeatureState {
 public:
  explicit Context(ObThis*);
  ~Context() override;
  void mark(ObThis*) override;
  void run_ends(ObThis*) override;

  ObThis* const s;
  IKX_Session* const wide_session;
  IKX_SessionAnsi* const ansi_session;
  bool of_host = false;      // the host has made the session, and ends it
  bool host_is_wide = true;  // the text mode of that host
  Handles handles;

  NativeCall* call() const { return call_; }  // the innermost call; null while a host works
  bool wide() const { return call_ ? call_->wide : host_is_wide; }
  // Foreign code has broken a rule. The operation does nothing, and the script that called the extension gets an error.
  void refuse(const char16_t* mistake) {
    if (call_ && call_->mistake.empty()) call_->mistake = mistake;
  }

  // ---- handles.cpp. These make handles, and find what a handle stands for. For a null handle they answer nothing. For
  // a stale handle they also answer nothing, and call refuse().

  KXObject* handle(OB_OBJECT_BASE* object) { return object ? as<KXObject>(handles.of(*object).token) : nullptr; }
  static KXGroup* handle(const OB_GROUP_DATA*);
  static KXClass* handle(const ClassPlace&);
  Token handle(const Place&);
  OB_OBJECT_BASE* object(KXObject*);
  OB_GROUP_DATA* group(KXGroup*);
  ClassPlace type(KXClass*);
  Place place(Token);
  Place place(const Part&);
  Value* value(IKX_Value*);
  ValueList* list(const KXCallInfo*);
  // An object that has a native one knows the number of its entry, as `underlying`.
  NativeObject* native(const OB_OBJECT_BASE* object) {
    Handles::Entry* const entry = handles.at(object->underlying);
    if (!entry || entry->watcher.object != object || !entry->native.object) return nullptr;
    return &entry->native;
  }

  // ---- Values and frames

  Value& new_value(Value::Owner);  // with Value::frame, the innermost frame owns the value
  void end_value(Value&);
  // Gives a value or an object to the innermost frame. It lives at least as long as this frame.
  Value& give_to_frame(OBDATA);
  KXObject* give_to_frame(OB_OBJECT_BASE*);
  ValueList& new_list(ValueList::Use);
  void end_list(ValueList&);

  int32_t push_frame();
  void pop_frame();
  void renew_frame();              // ends the values of the innermost frame, but not the frame itself
  References& local_references();  // they end with the call that runs now
  References global_references;    // they end with the session
  void add_reference(References&, KXObject*);
  void remove_reference(References&, KXObject*);
  void settle();  // called outside of all calls: an exception that is still pending ends the run

  // ---- What is kept until the session ends

  std::map<std::u16string, void*, std::less<>> properties;
  // Texts whose address an extension has got: of classes, fields and the like, and in multibyte also of strings.
  std::unordered_set<std::string> multibyte_texts;
  std::unordered_set<std::u16string> names;
  // What lend() has lent, until the extension gives it back.
  std::unordered_map<const void*, std::unique_ptr<std::byte[]>> lent;
  void* lend(const void* data, size_t size);
  void give_back(const void*);

  struct ModuleInUse {
    std::shared_ptr<OBExtensionModule> module;
    bool told = false;  // whether the module was told that the session has begun
  };
  std::map<std::u16string, ModuleInUse, NameLess> modules;
  // The groups of routines that have run. The garbage collector doesn't see that such a routine runs, and might
  // otherwise unload its class.
  std::unordered_set<std::shared_ptr<OB_GROUP_DATA>> groups;
  std::vector<std::shared_ptr<OB_OBJECT_PROXY>> proxies;
  std::vector<OB_OBJECT_PROXY*> spare_proxies;  // proxies that have ended, to be used again

 private:
  friend class NativeCall;
  void end_framed(size_t first);
  void release(References&);

  std::vector<Value*> values_;
  // The oldest value object is used first, so that a stale one stays stale for a while.
  std::deque<Value*> spare_values_;
  std::unordered_set<const IKX_Value*> all_values_;
  std::unordered_map<const IKX_ValueList*, ValueList*> lists_;
  std::vector<ValueList*> spare_lists_;
  std::vector<Value*> framed_;  // the values of all frames, the innermost frame's last
  std::vector<size_t> frames_;  // for each frame that was pushed: where its values begin in framed_
  References of_host_;          // the local references of a host, which works outside of all calls
  NativeCall* call_ = nullptr;
};

// ---- Texts of both modes. Characters that the other mode doesn't have become "?" or U+FFFD.

inline std::u16string_view wide_text(const char16_t* text) { return text ? text : u""; }
std::u16string wide_text(const char* text);
std::string multibyte_text(std::u16string_view);

// A name for a module, which reads it in its own mode.
class ModuleText {
 public:
  ModuleText(std::u16string_view text, bool wide) : is_wide_(wide) {
    if (wide) wide_ = text;
    else bytes_ = multibyte_text(text);
  }
  operator const char16_t*() const {
    return is_wide_ ? wide_.c_str() : reinterpret_cast<const char16_t*>(bytes_.c_str());
  }

 private:
  const bool is_wide_;
  std::u16string wide_;
  std::string bytes_;
};

// A turn in the session for what foreign code calls. Within a NativeCall the thread has the session anyway, so the turn
// ends at once: a fault may jump out of the operation, and another thread could then never have a turn.
class ForeignTurn {
 public:
  explicit ForeignTurn(const ForForeignCode& called) : turn_(std::in_place, *called.session_use) {
    may_work_ = *turn_ && called.context;
    if (may_work_ && called.context->call()) turn_.reset();
  }
  explicit operator bool() const { return may_work_; }

 private:
  std::optional<SessionTurn> turn_;
  bool may_work_;
};

// ---- session.cpp

IKX_Session* new_wide_session(Context&);
IKX_SessionAnsi* new_ansi_session(Context&);
void end_sessions(Context&);

// ---- face.cpp

// What extensions and hosts have as their session. When the session ends, its face refuses everything.
template <class Char>
KXSessionOf<Char>* new_face(Context&, KXSessionOf<Char>&);
template <class Char>
KXSessionOf<Char>& end_face(KXSessionOf<Char>* face);  // answers the session behind it
Context& context_of(IKX_Session* face);                // works for an IKX_SessionAnsi, too

}  // namespace kx::extension
