// Values in messages. Each begins with a byte that says what follows, so a message can be read without knowing what it
// was written from. These tags are, in hexadecimal digits:
//
//   00 to 13  a simple value of that type code       7C  a structure: class, number of fields, the fields
//   78        a variable that the call may change    7D  no object
//   79        an array: items' type, bounds, items   7E  an object that stays where it is
//   7A        an enumerated value, by name           80  added to 00 to 13, 7A and 7D: null, and nothing follows
//
// Two sessions talk to each other: ours, and that of the peer, the other end of the connection. An object stays in its
// own session. The other session gets the object's number, and makes a proxy for it. exports.h notes which objects the
// peer has got.
//
// Nothing in a message is trusted. Classes are looked up here, counts are compared with the bytes that are left, and a
// value is only stored in a place of its type.
#pragma once
#include "features/network/connection/connection.h"
#include "features/network/marshal/exports.h"
#include "runtime/classes/classes.h"
#include "runtime/distrib/parcel.h"
#include "runtime/values/values.h"

namespace kx {

// In place of the class with which a variable is declared, this says that it takes every type.
constexpr std::u16string_view any_variable = u"any";

std::u16string date_for_trace(const DateTime&);  // in the form that the trace uses

// Appends values to a message, and notes which objects the peer gets with them.
class ValueWriter {
 public:
  ValueWriter(ObThis* s, DKX_RemoteSession& peer, DKX_Exports& exports, SMIMSG& message)
      : s_(s), peer_(peer), exports_(exports), message_(message) {}

  // `declared` is the class with which the value's variable or field is declared; empty if its type is no class. False
  // after a failure, which `error` describes.
  bool write(const OBDATA&, std::u16string_view declared = {});
  SmiError error;

 private:
  bool variable(const OBDATA&, std::u16string_view declared);
  bool array(const OBDATA&, std::u16string_view declared);
  bool simple(const OBDATA&);
  bool enumerated(const OBDATA&);
  bool object(const OBDATA&, std::u16string_view declared);
  // `name`: for the trace; empty for an item of an array, of which the trace has the class already.
  bool structure(OB_OBJECT_BASE&, std::u16string_view name = {});
  bool fail(SmiError);
  template <class... Values>
  void trace(std::u16string_view format, const Values&... values) {
    peer_.connection->trace->traceFormat(SMI_TRACE::dump_args, format, values...);
  }

  ObThis* const s_;
  DKX_RemoteSession& peer_;
  DKX_Exports& exports_;
  SMIMSG& message_;
  std::vector<uint32_t> given_;  // the objects that this message gives to the peer; on failure they are taken back
  int depth_ = 0;                // how many values the current value is nested in
};

// What a routine declares for a parameter that it takes by reference.
struct VariableType {
  DeclaredType type;
  std::optional<ArrayBounds> bounds;  // of an array
};

// Reads values from a message.
class ValueReader {
 public:
  // `arrivals` keep the objects alive that come with the values, until somebody else holds them.
  ValueReader(ObThis* s, DKX_RemoteSession& peer, const DKX_Exports& exports, SMIMSG_READER& in, Arrivals& arrivals)
      : s_(s), peer_(peer), exports_(exports), in_(in), arrivals_(arrivals) {}

  // Reads a value, which the caller then owns. False after a failure, which `error` describes.
  bool read(OBDATA&);
  // Reads a value and stores it in a place, as an assignment would do.
  bool readInto(OBDATA& place);
  // Reads an argument of a call: a value, or a reference to a variable that lives as long as the arrivals. With
  // `wanted` it must be a variable of that type; otherwise the variable gets the type of the value.
  bool readArgument(OBDATA&, const VariableType* wanted);
  SmiError error;
  ClassPlace target;  // the class whose routine or field gets the values

 private:
  ClassPlace find_type(std::u16string_view name) const;
  bool value(uint8_t tag, OBDATA&);    // reads a value whose tag was read already
  bool content(uint8_t tag, OBDATA&);  // the same, but doesn't check the depth and failures
  bool simple(uint8_t type, OBDATA&);
  bool enumerated(OBDATA&);
  bool array(OBDATA&);
  bool itemClass(uint8_t tag, std::u16string_view shape, OB_CLASS_HNDL&);  // `shape`: a word for the trace
  bool items(ScriptArray&, bool structures);
  bool object(OBDATA&);
  OB_OBJECT_BASE* own(uint32_t session, uint32_t id);  // finds an object of ours; null: it is the peer's
  void giveBack(uint32_t id);
  bool structure(const ClassPlace&, OBDATA&, OB_OBJECT_BASE* ready);  // `ready`: an object to fill if it has this class
  bool put(OBDATA& place, OBDATA& value);
  // These two always answer false, so that readers can return their answer.
  bool fail(SmiError);
  bool refuse();  // fails because the message has no proper value
  bool failed();  // whether the message has ended too early, or was refused
  template <class... Values>
  void trace(std::u16string_view format, const Values&... values) {
    peer_.connection->trace->traceFormat(SMI_TRACE::dump_args, format, values...);
  }

  ObThis* const s_;
  DKX_RemoteSession& peer_;
  const DKX_Exports& exports_;
  SMIMSG_READER& in_;
  Arrivals& arrivals_;
  int depth_ = 0;
};

// Whether a place of that type can hold the value as it is. Compiled code relies on this.
bool fits_place(ObThis*, const DeclaredType& place, const OBDATA& value);
OBDATA null_value(ObThis*, const DeclaredType&);  // a null of that type
// Converts a value, which a script has given as the result of a call, to that type. False after an error.
bool convert_result(ObThis*, const DeclaredType&, OBDATA&);

}  // namespace kx
