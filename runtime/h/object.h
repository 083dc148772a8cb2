// Run-time instances and their classes. Everything a script can hold as an object derives from OB_OBJECT_BASE. The
// objects of this session (OB_OBJECT_LOCAL) are single blocks of a header and fields, which come from the slabs of
// their class, so that creating and dropping an object takes a few dozen instructions.
#pragma once
#include <atomic>
#include <memory>
#include <string>
#include <vector>

#include "runtime/h/group.h"
#include "runtime/h/holders.h"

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
  call_not_implemented = int32_t(0x80040C40),
  call_no_routine = int32_t(0x80040C41),
  call_system_definition = int32_t(0x80040C42),
  call_wrong_count = int32_t(0x80040C43),
  call_overloaded = int32_t(0x80040C44),
  call_bad_arguments = int32_t(0x80040C45),
  call_not_accessible = int32_t(0x80040C46),
  call_bad_reference = int32_t(0x80040C47),
  call_ambiguous = int32_t(0x80040C48),
  call_no_slot = int32_t(0x80040C4A),
  call_failed = int32_t(0x80004005),
  call_stopped = int32_t(0x80040C61),
  call_was_stopping = int32_t(0x80040C62)
};
constexpr CallResult event_form(CallResult code) { return CallResult((code + 0x10) & 0x7FFFFFFF); }

class OB_OBJECT_BASE {
 public:
  explicit OB_OBJECT_BASE(ObThis* session) : session(session) {}
  virtual ~OB_OBJECT_BASE() = default;
  OB_OBJECT_BASE(const OB_OBJECT_BASE&) = delete;
  OB_OBJECT_BASE& operator=(const OB_OBJECT_BASE&) = delete;

  // Runs the destructor event, clears every place that holds the object, and frees it. `even_on_failure` matters to
  // proxies: if the object for which a proxy stands can't be destroyed, the proxy ends all the same.
  virtual int32_t destroy(bool even_on_failure) = 0;
  // Called when nobody in this session holds the object any more. A proxy then ends without the object for which it
  // stands.
  virtual void discard() { destroy(true); }
  virtual OB_RUNTIME_CLASS* getClassInfo() const { return nullptr; }
  virtual std::u16string_view getClassName() const { return {}; }
  virtual OB_OBJECT_BASE* getParent() const { return nullptr; }
  virtual uint32_t getNumFields() const { return 0; }
  virtual uint32_t getFirstUserField() const { return 0; }            // it lies behind the fields of the built-in class
  virtual int32_t getField(uint32_t field, OBDATA& value) = 0;        // the node as it stands
  virtual int32_t setField(uint32_t field, const OBDATA& value) = 0;  // takes the value over
  virtual OBDATA* getFieldRef(uint32_t field) {
    (void)field;
    return nullptr;
  }
  // Call a function or event of the object: by its slot, or by its name. The last two only post the call. `type`: the
  // class whose version is to run; null: the object's own.
  virtual CallResult invokeStatic(OB_RUNTIME_CLASS* type, uint16_t slot, uint32_t count, OBDATA* arguments,
                                  OBDATA& result) = 0;
  virtual CallResult invokeDynamic(OB_RUNTIME_CLASS* type, bool event, std::u16string_view name, uint32_t count,
                                   OBDATA* arguments, OBDATA& result) = 0;
  virtual CallResult invokeStaticAsync(OB_RUNTIME_CLASS* type, uint16_t slot, uint32_t count, OBDATA* arguments) = 0;
  virtual CallResult invokeDynamicAsync(OB_RUNTIME_CLASS* type, bool event, std::u16string_view name, uint32_t count,
                                        OBDATA* arguments) = 0;
  virtual bool isNonLocal() const { return true; }
  virtual OB_OBJECT_BASE* copy() { return nullptr; }

  // The places that hold the object. `counted`: the place keeps the object alive. `inside`: the place lies in another
  // script value, where the collector finds it.
  int32_t addHolder(OBDATA* place, bool counted, bool inside);
  int32_t removeHolder(OBDATA* place);  // clears the place if it still holds this object
  void releaseHolders();
  void moveHolders(OB_OBJECT_BASE* target);

  ObThis* session;
  SessionClass* type = &foreign_class;
  int32_t holder_count = 0;     // all: listed places, locals and frames
  int32_t counted_holders = 0;  // those that keep it alive
  bool used = false;            // the collector's mark
  bool stacked = false;         // a temporary may hold it, so these are searched before it dies
  bool live = true;             // false once its destruction has begun
  bool no_destructor = false;   // the destructor isn't run, since the constructor hasn't come to its end
  uint32_t underlying = 0;      // handle of a native object attached to it
  HolderList holders;           // fields, items, globals, packages; locals and frames are only counted
};

// An instance of a script class in this session. The fields follow the header.
class OB_OBJECT_LOCAL final : public OB_OBJECT_BASE {
 public:
  using OB_OBJECT_BASE::OB_OBJECT_BASE;
  OBDATA* fields() { return reinterpret_cast<OBDATA*>(this + 1); }
  const OBDATA* fields() const { return reinterpret_cast<const OBDATA*>(this + 1); }

  int32_t destroy(bool even_on_failure) override;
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

  OBDATA parent;  // registered as a holder that doesn't count
};

// What a call needs to know. A class has one row for each of its slots. Sessions share the rows, so `sig` is written
// last (release) and read first (acquire). It is 0, which matches no call, if calls of the slot take the slow path.
struct CallTarget {
  OB_RUNTIME_CLASS* type = nullptr;  // the class whose row this is
  union {
    const void* code = nullptr;  // first decoded instruction
    bool (*quick)(QuickCall);    // of a native: its quick form, if it has one
  };
  const DecodedRoutine* routine = nullptr;  // of a native: only its parameters, if they are simple values
  // How much room a frame takes on the stack. No stack has room for the value with which `bytes` begins, so a call then
  // leaves the interpreter's loop.
  uint32_t bytes = UINT32_MAX;
  std::atomic<uint16_t> sig{0};
  uint16_t parameters = 0;
  std::atomic<int32_t (*)(ObThis*, uint32_t)> native{nullptr};  // of a native, once it has been called
};

// Drops the hold that a place has on its object and empties the place; an object that nobody holds or uses any more
// dies. A place on the value stack is a local variable, whose hold was only counted; any other place holds the object
// only if the object lists it.
void ob_clear_instance_ref(ObThis*, OBDATA* place);
// What an assignment by value stores: a copy, unless nobody holds the object yet.
OB_OBJECT_BASE* ob_copy_rtinst(ObThis*, OB_OBJECT_BASE*);
// A new instance; null after an error.
OB_OBJECT_BASE* ob_create_object(ObThis*, OB_CLASS_HNDL type);
// 1: the same class, or a is an ancestor of b; 2: b is an ancestor of a; negative when both are autoinstantiated and
// differ; 0: neither.
int ob_find_type_ancestor(ObThis*, OB_CLASS_HNDL a, OB_CLASS_HNDL b);

// A class as calls see it. It belongs to its group, and all sessions that share the group share it.
class OB_RUNTIME_CLASS {
 public:
  OB_GROUP_DATA* group = nullptr;
  OB_CLASS_ENTRY* entry = nullptr;
  uint16_t id = no_class;
  uint16_t depth = 0;                  // how many ancestors it has
  OB_RUNTIME_CLASS* parent = nullptr;  // the class from which it descends
  std::u16string name;
  std::vector<CallTarget> targets;  // by slot; made with the first use, in whichever thread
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

// A class within one session: its instances and their memory. The interpreter reads the first three members. `slots`
// and `fields` are 0 for a class whose layout the running code may not know.
struct SessionClass {
  CallTarget* targets = nullptr;
  uint32_t slots = 0;
  uint32_t fields = 0;
  // Making an instance only copies the image, and ending it only releases the fields: the class is `silent`, and no
  // field begins with an array or object of its own.
  bool light = false;
  bool plain = false;                    // light, and no field can ever own or hold anything
  bool flat = false;                     // light, and no field has parts: there are only numbers, texts and the like
  bool silent = false;                   // no script notices when an instance is made or ends
  bool menu = false;                     // descends from the built-in menu
  bool structure = false;                // instances are copied where those of other classes are shared
  uint64_t object_meta = 0;              // flags, type and group of a value that refers to an instance
  OB_OBJECT_LOCAL* free_list = nullptr;  // linked through the parent
  OB_RUNTIME_CLASS* shared = nullptr;    // the class that belongs to the group
  std::vector<std::unique_ptr<std::byte[]>> slabs;  // blocks of memory for several instances each
  uint32_t instance_size = 0;                       // bytes, header and fields
  uint32_t live = 0;                                // how many instances there are
};

}  // namespace kx
