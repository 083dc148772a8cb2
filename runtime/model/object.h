// Objects and their classes, as running scripts see them. Everything that a script can hold as an object derives from
// OB_OBJECT_BASE: the objects of this session (OB_OBJECT_LOCAL), and proxies, which stand for objects that live
// elsewhere.
//
// An object ends with its last holder, which is a place that refers to it. `holder_count` has the number of all
// holders. Fields, items, shared variables and packages are also listed with the object, so that it can empty them when
// it is destroyed. Local variables and frames aren't listed but found on the value stack.
//
// A class has three records. An OB_CLASS_ENTRY (group.h) has what the class declares, an OB_RUNTIME_CLASS what calls
// need to know of it, and a SessionClass the objects that one session has of it.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "runtime/model/group.h"
#include "runtime/model/holders.h"

namespace kx {

struct SessionClass;
struct DecodedRoutine;
struct QuickCall;

// The class of objects that live in other sessions or on other machines. It has no slots and no fields, so the
// interpreter calls the virtual functions of such an object.
extern SessionClass foreign_class;

// How a call ended, whoever made it. A negative result means that the call has failed. Other sessions, components and
// clients see these numbers. To call an event that isn't there is no error, so event_form() makes a positive number of
// the code: without the highest bit, and 0x10 more.
enum CallResult : int32_t {
  call_done = 0,
  call_entered = 1,          // the routine has its frame and waits to be run; only the interpreter sees this
  call_no_script = 0x40C51,  // there is nothing to run
  call_not_implemented = int32_t(0x80040C40),    // objects of this kind can't do that
  call_no_routine = int32_t(0x80040C41),         // there is none of that name, or none for such arguments
  call_system_definition = int32_t(0x80040C42),  // the routine is a built-in declaration that can't be run
  call_wrong_count = int32_t(0x80040C43),        // the routine takes another number of arguments
  call_overloaded = int32_t(0x80040C44),         // only the name was given, and several functions have it
  call_bad_arguments = int32_t(0x80040C45),
  call_not_accessible = int32_t(0x80040C46),  // the caller has no right to call the routine
  call_bad_reference = int32_t(0x80040C47),   // a ref parameter needs a value of the very same type
  call_ambiguous = int32_t(0x80040C48),       // several functions of the name fit the arguments equally well
  call_no_slot = int32_t(0x80040C4A),         // the class has no such slot
  call_failed = int32_t(0x80004005),
  call_stopped = int32_t(0x80040C61),      // the run was stopped while the routine ran
  call_was_stopping = int32_t(0x80040C62)  // the run was being stopped already, so the routine wasn't called
};
constexpr CallResult event_form(CallResult code) { return CallResult((code + 0x10) & 0x7FFFFFFF); }

class OB_OBJECT_BASE {
 public:
  explicit OB_OBJECT_BASE(ObThis* session) : session(session) {}
  virtual ~OB_OBJECT_BASE() = default;
  OB_OBJECT_BASE(const OB_OBJECT_BASE&) = delete;
  OB_OBJECT_BASE& operator=(const OB_OBJECT_BASE&) = delete;

  // Runs the destructor event, clears every place that holds the object, and frees it. A proxy first destroys the
  // object for which it stands, and ends even if that fails.
  virtual int32_t destroy() = 0;
  virtual int32_t destroyUnlessItFails() { return destroy(); }  // here a proxy stays when its object does
  // Called when nobody in this session holds the object any more. Of a proxy, only the proxy itself ends.
  virtual void discard() { destroy(); }
  virtual OB_RUNTIME_CLASS* getClassInfo() const { return nullptr; }
  virtual std::u16string_view getClassName() const { return {}; }
  virtual OB_OBJECT_BASE* getParent() const { return nullptr; }  // the object around it, as a window around a control
  virtual uint32_t getNumFields() const { return 0; }
  virtual uint32_t getFirstUserField() const { return 0; }            // the first one that no built-in class declares
  virtual int32_t getField(uint32_t field, OBDATA& value) = 0;        // a bit copy: the object still owns the value
  virtual int32_t setField(uint32_t field, const OBDATA& value) = 0;  // takes the value over
  // The place of the field, or null. A proxy answers a copy of the field, and later sends back what was changed in it.
  virtual OBDATA* getFieldRef(uint32_t field) {
    (void)field;
    return nullptr;
  }
  // These call a function or event of the object: "static" by its slot, "dynamic" by its name, "async" by posting the
  // call, which then runs later. `type` is the class whose version of the routine is to run; null: the object's own.
  virtual CallResult invokeStatic(OB_RUNTIME_CLASS* type, uint16_t slot, uint32_t count, OBDATA* arguments,
                                  OBDATA& result) = 0;
  virtual CallResult invokeDynamic(OB_RUNTIME_CLASS* type, bool event, std::u16string_view name, uint32_t count,
                                   OBDATA* arguments, OBDATA& result) = 0;
  virtual CallResult invokeStaticAsync(OB_RUNTIME_CLASS* type, uint16_t slot, uint32_t count, OBDATA* arguments) = 0;
  virtual CallResult invokeDynamicAsync(OB_RUNTIME_CLASS* type, bool event, std::u16string_view name, uint32_t count,
                                        OBDATA* arguments) = 0;
  virtual bool isNonLocal() const { return true; }    // whether the object isn't an OB_OBJECT_LOCAL
  virtual OB_OBJECT_BASE* copy() { return nullptr; }  // null: such objects can't be copied

  int32_t addHolder(OBDATA* place, Holder::Kind);  // the place refers to the object from now on
  int32_t removeHolder(OBDATA* place);             // clears the place if it still holds this object
  void releaseHolders();                           // clears all places that hold the object
  void moveHolders(OB_OBJECT_BASE* target);        // all places that hold the object hold `target` from now on

  ObThis* session;
  SessionClass* type = &foreign_class;
  int32_t holder_count = 0;     // listed places, and also local variables and frames
  int32_t counted_holders = 0;  // the listed places that keep the object alive
  bool used = false;            // the collector's mark
  bool stacked = false;         // temporaries may refer to the object; they aren't holders, but it stays for them, too
  bool live = true;             // false once its destruction has begun
  enum Destructor : uint8_t {
    due,
    due_at_once,  // the object was made deep within the ends of others: see release_object()
    omitted,      // isn't to run, such as when the constructor hasn't come to its end
    has_run       // scripts can still use the object, but isvalid() is false
  } destructor = due;
  bool has_to_hear_of_end() const { return destructor <= due_at_once; }
  uint32_t underlying = 0;  // the handle of a C++ object that belongs to this one; 0: none
  HolderList holders;       // the listed places
};

// An object of this session. Its fields follow this header in the same block of memory. The blocks are kept by class
// and used again (SessionClass), so that creating and dropping an object takes a few dozen instructions.
class OB_OBJECT_LOCAL final : public OB_OBJECT_BASE {
 public:
  using OB_OBJECT_BASE::OB_OBJECT_BASE;
  OBDATA* fields() { return reinterpret_cast<OBDATA*>(this + 1); }
  const OBDATA* fields() const { return reinterpret_cast<const OBDATA*>(this + 1); }

  int32_t destroy() override;
  OB_RUNTIME_CLASS* getClassInfo() const override;
  std::u16string_view getClassName() const override;
  OB_OBJECT_BASE* getParent() const override { return parent.object; }
  uint32_t getNumFields() const override;
  uint32_t getFirstUserField() const override;
  int32_t getField(uint32_t field, OBDATA& value) override;
  int32_t setField(uint32_t field, const OBDATA& value) override;
  OBDATA* getFieldRef(uint32_t field) override;
  CallResult invokeStatic(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*, OBDATA&) override;
  CallResult invokeDynamic(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*, OBDATA&) override;
  CallResult invokeStaticAsync(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*) override;
  CallResult invokeDynamicAsync(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*) override;
  bool isNonLocal() const override { return false; }
  OB_OBJECT_BASE* copy() override;
  void release_fields();

  OBDATA parent;  // what getParent() answers; listed with that object, but doesn't keep it alive
};

// The routine in a slot of a class, as calls need it. All sessions share it.
//
// `sig`, the signature, says how many parameters the routine has, and of which types. A call whose arguments have the
// same signature can use the other members, so `sig` is written last (release) and read first (acquire). While it is 0,
// all calls of the slot take the slow path.
struct CallTarget {
  OB_RUNTIME_CLASS* type = nullptr;  // the class that has this slot
  union {
    const void* code = nullptr;  // first decoded instruction
    bool (*quick)(QuickCall);    // of a native: its quick form, if it has one
  };
  const DecodedRoutine* routine = nullptr;  // of a native: only its parameters, if they are simple values
  // How much room the routine's frame takes on the value stack. No stack has room for the first value of `bytes`, so
  // until it is set, a call takes the slow path, as if the stack were full.
  uint32_t bytes = UINT32_MAX;
  std::atomic<uint16_t> sig{0};
  uint16_t parameters = 0;                                      // how many
  std::atomic<int32_t (*)(ObThis*, uint32_t)> native{nullptr};  // of a native, once it has been called
};

// What isvalid() answers for a value that isn't null.
inline bool is_valid_object(const OBDATA& value) {
  return value.is_object() && value.object && value.object->destructor != OB_OBJECT_BASE::has_run;
}

// Empties a place that holds an object. An object that nobody holds or uses any more dies. The place is either a local
// variable on the value stack, or the object lists it.
void ob_clear_instance_ref(ObThis*, OBDATA* place);
// What an assignment by value stores: a copy, unless nobody holds the object yet.
OB_OBJECT_BASE* ob_copy_rtinst(ObThis*, OB_OBJECT_BASE*);
// A new instance; null after an error.
OB_OBJECT_BASE* ob_create_object(ObThis*, OB_CLASS_HNDL type);
// 1: the same class, or a is an ancestor of b; 2: b is an ancestor of a; negative when both are autoinstantiated and
// differ; 0: neither.
int ob_find_type_ancestor(ObThis*, OB_CLASS_HNDL a, OB_CLASS_HNDL b);

// A class as calls see it. It belongs to its OB_CLASS_ENTRY, and all sessions that share the group share it.
class OB_RUNTIME_CLASS {
 public:
  OB_GROUP_DATA* group = nullptr;
  OB_CLASS_ENTRY* entry = nullptr;
  uint16_t id = no_class;
  uint16_t depth = 0;                  // how many ancestors it has
  OB_RUNTIME_CLASS* parent = nullptr;  // the class from which it descends
  std::u16string name;
  std::vector<CallTarget> targets;  // by slot; made at the first use, by any thread
  std::atomic<bool> has_targets = false;
  const OBDATA* image() const { return entry->image.data(); }  // the first values of all fields
  uint32_t field_count() const { return uint32_t(entry->image.size()); }

  OB_CLASS_HNDL handle() const { return class_handle(group->id, id); }

  // Calls from outside the interpreter, as in OB_OBJECT_BASE. The arguments are handed over, except for what is passed
  // by reference or read-only. An event that can't be called is no error.
  CallResult invokeStatic(ObThis*, OB_OBJECT_BASE*, uint16_t slot, std::span<OBDATA> arguments, OBDATA& result);
  CallResult invokeDynamic(ObThis*, OB_OBJECT_BASE*, bool event, std::u16string_view name, std::span<OBDATA> arguments,
                           OBDATA& result);
  CallResult invokeStaticAsync(ObThis*, OB_OBJECT_BASE*, uint16_t slot, std::span<OBDATA> arguments);
  CallResult invokeDynamicAsync(ObThis*, OB_OBJECT_BASE*, bool event, std::u16string_view name,
                                std::span<OBDATA> arguments);
};

// A class within one session: its instances and their memory. Running code finds functions and fields by the first
// three members. Both counts are 0 if the code has to take slower ways: for objects that live elsewhere, and for a
// class that has changed since the code was compiled.
struct SessionClass {
  CallTarget* targets = nullptr;  // those of `shared`
  uint32_t slots = 0;             // how many targets
  uint32_t fields = 0;            // how many fields each instance has
  // To make an instance, it is enough to copy the image, and to end one, it is enough to release the fields. This is so
  // if the class is `silent`, and no field begins with an array or object of its own.
  bool light = false;
  bool plain = false;        // light, and no field can ever own or hold anything
  bool flat = false;         // light, and no field has parts: there are only numbers, texts and the like
  bool silent = false;       // no script notices when an instance is made or ends
  bool menu = false;         // descends from the built-in menu
  bool structure = false;    // instances are copied where those of other classes are shared
  uint64_t object_meta = 0;  // the second half of a node that refers to an instance: its flags, type, group and mark
  OB_OBJECT_LOCAL* free_list = nullptr;  // instances that have ended, to be used again; `parent` leads to the next one
  OB_RUNTIME_CLASS* shared = nullptr;    // the class that belongs to the group
  std::vector<std::unique_ptr<std::byte[]>> slabs;  // blocks of memory for several instances each
  uint32_t instance_size = 0;                       // bytes, header and fields
  uint32_t live = 0;                                // how many instances there are
};

}  // namespace kx
