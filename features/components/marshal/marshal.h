// The values of calls to components, and of their answers, as items of a stream. Nothing there tells a type: both sides
// know them from the declaration of the routine or field. Who calls and who is called use the same code.
#pragma once
#include <functional>
#include <optional>

#include "features/components/orb/orb.h"
#include "runtime/classes/classes.h"
#include "runtime/distrib/parcel.h"
#include "runtime/h/result_set.h"

namespace kx {

class SMI_TRACE;

// ---- References to components

// The way that proxies for components take. Their number names a reference which the link keeps for them. Belongs to a
// session and its thread.
class ComponentLink : public ObInterfaceBase, public std::enable_shared_from_this<ComponentLink> {
 public:
  struct Target {
    orb::Ref reference;
    std::u16string component;  // PACKAGE/NAME as far as it is known
  };
  // Nobody holds the proxy yet; null for no reference.
  OB_OBJECT_REMOTE* make_proxy(ObThis*, Target, OB_RUNTIME_CLASS& type);
  const Target& target(uint32_t handle) const;
  void detachProxy(OB_OBJECT_REMOTE&) override;

 private:
  std::vector<Target> targets_;
  std::vector<uint32_t> free_;
};
// What can be sent in place of an object; null unless it is a proxy for a component.
orb::Ref component_reference(const OB_OBJECT_BASE*);

// ---- What is declared

// The type of a parameter, result or field.
struct ValueType {
  OBDATA node;                       // type, group and flags; of an array those of its items. type_void: no value
  std::optional<ArrayBounds> array;  // that it is one, and its bounds
};
// Declared in that group; `bounds` as parameters and fields have them.
ValueType declared_type(ObThis*, OB_GROUP_DATA&, uint16_t type, bool array = false, uint32_t bounds = no_offset);
ValueType type_of_place(const OBDATA& place);  // a variable, field or item

// A function or event as calls to components name it and pass its arguments.
struct ComponentRoutine {
  struct Argument {
    ValueType type;
    Parameter::Mode mode = Parameter::by_value;
    bool out = false;  // by reference, and its old value isn't sent
  };
  uint16_t slot = no_entry;
  std::string operation;
  bool null_marks = false;  // behind the values follows which of them are null
  bool event = false;
  ValueType result;
  std::vector<Argument> arguments;
};
// Null when there is no such routine, or it takes a list of any length. The session remembers it.
std::shared_ptr<const ComponentRoutine> component_routine(ObThis*, OB_RUNTIME_CLASS&, uint16_t slot);

// ---- Values. Where null marks aren't in use, a null arrives as a space, 0 or 1900-01-01. The trace shows each.

class ComponentValueWriter {
 public:
  ComponentValueWriter(ObThis* s, orb::Stream& to, SMI_TRACE* trace = nullptr)
      : session_(s), stream_(to), trace_(trace) {}

  // `declared` decides about empty objects. False when the value can't travel: types any, cursor and dbproc, and
  // objects that are neither structures, rows, unions nor proxies for components.
  bool write(const OBDATA& value, const ValueType& declared);
  bool write_fields(OB_OBJECT_BASE&, uint32_t first = 0);  // of a structure or exception
  // Behind all values. `top` begins with the result's mark, in requests false, and has one for each argument.
  void write_null_marks(const std::vector<bool>& top);
  void leave_out_nested_marks() { nested_wanted_ = false; }  // for a caller that sent none

 private:
  bool object(const OBDATA& value, const ValueType& declared);
  bool simple(const OBDATA& value, uint16_t type);
  bool array(const OBDATA& value, const ValueType& declared);
  bool result_set(OB_OBJECT_BASE*);
  bool corba_union(OB_OBJECT_BASE*);

  ObThis* const session_;
  orb::Stream& stream_;
  SMI_TRACE* const trace_;    // may be null
  std::vector<bool> nested_;  // marks of fields and items
  bool nested_wanted_ = true;
  int depth_ = 0;
};

class ComponentValueReader {
 public:
  // Objects that it makes stay as long as `arrivals`, and references become proxies of the link.
  ComponentValueReader(ObThis* s, orb::Stream& from, Arrivals& arrivals, std::shared_ptr<ComponentLink> link,
                       SMI_TRACE* trace = nullptr)
      : session_(s), stream_(from), arrivals_(arrivals), link_(std::move(link)), trace_(trace) {}

  // A new value of that type, which is the caller's. False when what has arrived is no such value; then the stream's
  // status tells why, and nothing is to be freed.
  bool read(const ValueType&, OBDATA& value);
  bool read_fields(OB_OBJECT_BASE&, uint32_t first = 0);  // of a structure or exception
  // Behind all values. `top` gets the result's mark and one for each argument, all false when the other side sends
  // none; fields and items are marked here.
  bool read_null_marks(size_t arguments, std::vector<bool>& top);
  bool had_nested_marks() const { return had_nested_marks_; }

 private:
  bool fail(orb::Status);
  bool simple(uint16_t type, OBDATA& value);
  bool object(const OBDATA& declared, OBDATA& value);
  bool reference(const OBDATA& declared, OBDATA& value);
  bool place(OBDATA& place);  // a field or item
  bool array(const ValueType&, OBDATA& value);
  bool result_set(OB_OBJECT_BASE*);
  bool result_sets(OB_OBJECT_BASE&);
  bool corba_union(OB_OBJECT_BASE&);
  bool enough_bytes(uint64_t count, const OBDATA& item);

  ObThis* const session_;
  orb::Stream& stream_;
  Arrivals& arrivals_;
  const std::shared_ptr<ComponentLink> link_;
  SMI_TRACE* const trace_;       // may be null
  std::vector<OBDATA*> nested_;  // fields and items, which may be null
  bool had_nested_marks_ = true;
  uint32_t items_without_bytes_ = 0;
  int depth_ = 0;
};

void make_null(ObThis*, OBDATA& place);  // the place of a value that has arrived with a null mark

// Rows between any peers; null after damaged ones.
bool write_rows(orb::Stream&, IKX_NativeResultSet&);
std::shared_ptr<IKX_NativeResultSet> read_rows(orb::Stream&);

// ---- Exceptions, in place of an answer

// What a component's method has thrown; `package` is the component's.
void write_exception(ObThis*, orb::Stream&, OB_OBJECT_BASE& exception, std::u16string_view package);
void write_runtime_error(orb::Stream&, const ErrorStruct&);
struct ReceivedException {
  ErrorStruct error;                 // what error events are told
  std::u16string class_name = {};    // of the runtime error to be made of it
  OB_OBJECT_BASE* object = nullptr;  // instead: an exception of the application, which the arrivals keep
  void raise(ObThis*) const;
};
// From a stream whose status is a failure. `is_script` tells whether the called component is written in scripts; it is
// asked only when the exception doesn't show it.
ReceivedException read_exception(ObThis*, orb::Stream&, Arrivals&, const std::shared_ptr<ComponentLink>&,
                                 const std::function<bool()>& is_script);

}  // namespace kx
