// The values of calls to components, and of their answers, as items of a stream. The stream doesn't tell their types:
// both sides know the types from the declaration of the routine or field. Callers and called components use the same
// code.
//
// Null marks: an item can't be null, so a null arrives as a space, 0 or 1900-01-01. Only if the routine is
// called by a name that ends in "__N", all values are followed by a boolean for each: whether it is null.
#pragma once
#include <functional>
#include <optional>

#include "features/components/orb/orb.h"
#include "runtime/classes/classes.h"
#include "runtime/distrib/parcel.h"
#include "runtime/model/result_set.h"

namespace kx {

class SMI_TRACE;

// ---- References to components (links.cpp)

// Leads from the proxies of a session to their components. A proxy itself has only a number, under which the link keeps
// the reference to the component. Used by the session's own thread.
class ComponentLink : public ObInterfaceBase, public std::enable_shared_from_this<ComponentLink> {
 public:
  struct Target {
    orb::Ref reference;
    std::u16string component;  // PACKAGE/NAME as far as it is known
  };
  // Answers a new proxy, which nobody holds yet; null when the target has no reference.
  OB_OBJECT_REMOTE* make_proxy(ObThis*, Target, OB_RUNTIME_CLASS& type);
  const Target& target(uint32_t number) const;   // empty for a number that no proxy has
  void detachProxy(OB_OBJECT_REMOTE&) override;  // called when nobody holds the proxy any more

 private:
  std::vector<Target> targets_;         // by the numbers of their proxies
  std::vector<uint32_t> free_numbers_;  // of proxies that have ended
};
// The reference that is sent for an object; null unless that is a proxy for a component.
orb::Ref component_reference(const OB_OBJECT_BASE*);

// ---- What is declared (declared.cpp)

// The type of a parameter, result or field.
struct ValueType {
  OBDATA node;                       // type, group and flags; of an array those of its items. type_void: no value
  std::optional<ArrayBounds> array;  // the bounds of an array; nothing for a single value
};
// The type that has this number in a group. The bounds of an array lie among the group's names, at the offset `bounds`.
ValueType declared_type(ObThis*, OB_GROUP_DATA&, uint16_t type, bool array = false, uint32_t bounds = no_offset);
ValueType type_of_place(const OBDATA& place);  // a variable, field or item

// A function or event as calls to components name it and pass its arguments.
struct ComponentRoutine {
  struct Argument {
    ValueType type;
    Parameter::Mode mode = Parameter::by_value;
    bool out = false;  // passed by reference, but only the new value travels
  };
  uint16_t slot = no_entry;  // its place in the class's table of functions and events
  std::string operation;     // the name by which clients call it
  bool null_marks = false;
  bool event = false;
  ValueType result;
  std::vector<Argument> arguments;
};
// Null when there is no such routine, or it takes a list of any length. The session keeps the description.
std::shared_ptr<const ComponentRoutine> component_routine(ObThis*, OB_RUNTIME_CLASS&, uint16_t slot);

// ---- Values (writer.cpp, reader.cpp). A connection's trace, if there is one, shows each of them.

class ComponentValueWriter {
 public:
  ComponentValueWriter(ObThis* s, orb::Stream& to, SMI_TRACE* trace = nullptr)
      : session_(s), stream_(to), trace_(trace) {}

  // The value travels as the type that is declared. False when it can't: types any, cursor and dbproc, and objects that
  // are neither structures, rows, unions nor proxies for components.
  bool write(const OBDATA& value, const ValueType& declared);
  bool write_fields(OB_OBJECT_BASE&, uint32_t first = 0);  // of a structure or exception, from that number on
  // Called after all values are written. `top` has the result's mark, which is false in requests, and then one for each
  // argument. The nested marks follow: one for each field and item within these values.
  void write_null_marks(const std::vector<bool>& top);
  void leave_out_nested_marks() { nested_wanted_ = false; }  // for a caller that has sent none itself

 private:
  bool write_object(const OBDATA& value, const ValueType& declared);
  bool write_simple(const OBDATA& value, uint16_t type);
  bool write_array(const OBDATA& value, const ValueType& declared);
  bool write_result_set(OB_OBJECT_BASE*);
  bool write_union(OB_OBJECT_BASE&);

  ObThis* const session_;
  orb::Stream& stream_;
  SMI_TRACE* const trace_;    // may be null
  std::vector<bool> nested_;  // null marks of fields and items
  bool nested_wanted_ = true;
  int depth_ = 0;  // in how many structures and arrays the current value lies
};

class ComponentValueReader {
 public:
  // The objects of the values stay as long as `arrivals`, and references become proxies of the link.
  ComponentValueReader(ObThis* s, orb::Stream& from, Arrivals& arrivals, std::shared_ptr<ComponentLink> link,
                       SMI_TRACE* trace = nullptr)
      : session_(s), stream_(from), arrivals_(arrivals), link_(std::move(link)), trace_(trace) {}

  // A new value of that type, which is the caller's. False when what has arrived is no such value; then the stream's
  // status tells why, and nothing is to be freed.
  bool read(const ValueType&, OBDATA& value);
  bool read_fields(OB_OBJECT_BASE&, uint32_t first = 0);  // of a structure or exception, from that number on
  // Called after all values are read. `top` gets the result's mark and one for each argument, all false when the other
  // side sends none. Fields and items that are marked have become null afterwards.
  bool read_null_marks(size_t arguments, std::vector<bool>& top);
  // False when read_null_marks() has found no marks for fields and items.
  bool had_nested_marks() const { return had_nested_marks_; }

 private:
  bool fail(orb::Status);
  bool read_simple(uint16_t type, OBDATA& value);
  bool read_object(const OBDATA& declared, OBDATA& value);
  bool read_reference(const OBDATA& declared, OBDATA& value);
  bool read_place(OBDATA& place);  // a field or item
  bool read_array(const ValueType&, OBDATA& value);
  bool read_result_set(OB_OBJECT_BASE*);
  bool read_result_sets(OB_OBJECT_BASE&);
  bool read_union(OB_OBJECT_BASE&);
  bool has_bytes_for(uint64_t count, const OBDATA& item);  // whether an array can have so many items

  ObThis* const session_;
  orb::Stream& stream_;
  Arrivals& arrivals_;
  const std::shared_ptr<ComponentLink> link_;
  SMI_TRACE* const trace_;       // may be null
  std::vector<OBDATA*> nested_;  // the fields and items that null marks can follow for
  bool had_nested_marks_ = true;
  // How many items that take no bytes, such as empty structures, the message has had so far. They have a limit of their
  // own, since the length of the message sets them none.
  uint32_t items_without_bytes_ = 0;
  int depth_ = 0;  // in how many structures and arrays the current value lies
};

void make_null(ObThis*, OBDATA& place);  // the place of a value that has arrived with a null mark

// The rows of a result set (rows.cpp).
bool write_rows(orb::Stream&, IKX_NativeResultSet&);           // false when a column or value can't travel
std::shared_ptr<IKX_NativeResultSet> read_rows(orb::Stream&);  // null when they are damaged

// ---- Exceptions, in place of an answer (exceptions.cpp)

// What a component's function has thrown; `package` is the component's.
void write_exception(ObThis*, orb::Stream&, OB_OBJECT_BASE& exception, std::u16string_view package);
void write_runtime_error(orb::Stream&, const ErrorStruct&);
struct ReceivedException {
  ErrorStruct error;                 // what error events are told
  std::u16string class_name = {};    // of the runtime error that raise() makes of `error`
  OB_OBJECT_BASE* object = nullptr;  // or the application's exception, which raise() throws; the arrivals keep it
  void raise(ObThis*) const;
};
// From a stream whose status is a failure. `is_script_component` tells whether the called component is written in
// scripts: such a component sends the exception's text in front of its other fields. The function is called only when
// the exception itself doesn't show whether it has a text.
ReceivedException read_exception(ObThis*, orb::Stream&, Arrivals&, const std::shared_ptr<ComponentLink>&,
                                 const std::function<bool()>& is_script_component);

}  // namespace kx
