// Values in messages. Each begins with a byte that says what follows, so a message can be read without knowing what it
// was written from. These tags are, in hexadecimal digits:
//
//   00 to 13  a simple value of that type code       7C  a structure: class, number of fields, the fields
//   78        a variable that the call may change    7D  no object
//   79        an array: items' type, bounds, items   7E  an object that stays where it is
//   7A        an enumerated value, by name           80  added to 00 to 13, 7A and 7D: null, and nothing follows
//
// Two sessions talk to each other: ours, and that of the peer, the other end of the connection. An object stays in its
// own session. The other one gets its number, and makes a proxy for it; who has been given what is in exports.h.
//
// Nothing in a message is taken for what it claims to be. Classes are looked up here, counts are held against the bytes
// that are left, and a value gets only to a place of its type.
#pragma once
#include "features/network/connection/connection.h"
#include "features/network/marshal/exports.h"
#include "runtime/classes/classes.h"
#include "runtime/distrib/parcel.h"
#include "runtime/values/values.h"

namespace kx {

std::u16string date_for_trace(const DateTime&);  // a date as the lines of the trace have it

// Appends values to a message, and notes which objects the peer gets with them.
class ValueWriter {
 public:
  ValueWriter(ObThis* s, DKX_RemoteSession& peer, DKX_Exports& exports, SMIMSG& message)
      : s_(s), peer_(peer), exports_(exports), message_(message) {}

  // `declared` is the class with which the value's variable or field is declared, if it is a class. False after a
  // failure, which `error` tells.
  bool write(const OBDATA&, std::u16string_view declared = {});
  SmiError error;

 private:
  bool variable(const OBDATA&, std::u16string_view declared);
  bool array(const OBDATA&, std::u16string_view declared);
  bool simple(const OBDATA&);
  bool enumerated(const OBDATA&);
  bool object(const OBDATA&, std::u16string_view declared);
  bool structure(OB_OBJECT_BASE&, bool named);  // not `named`: an item, whose class the array around it has told
  bool fail(SmiError);
  template <class... Values>
  void trace(std::u16string_view format, const Values&... values) {
    peer_.connection->trace->traceFormat(SMI_TRACE::dump_args, format, values...);
  }

  ObThis* const s_;
  DKX_RemoteSession& peer_;
  DKX_Exports& exports_;
  SMIMSG& message_;
  std::vector<uint32_t> given_;  // the numbers of the objects that this message gives to the peer
  int depth_ = 0;                // how many values lie around the one that is written now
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

  // Reads a value, which is the caller's from then on. False after a failure, which `error` tells.
  bool read(OBDATA&);
  // Reads a value for a place, which gets it as an assignment would have stored it.
  bool readInto(OBDATA& place);
  // Reads an argument of a call: a value, or a reference to a variable that lives as long as the arrivals. With
  // `wanted` it must be a variable of that type; else the value says which type the variable has.
  bool readArgument(OBDATA&, const VariableType* wanted);
  SmiError error;

 private:
  bool value(uint8_t tag, OBDATA&);    // reads a value whose tag was read already
  bool content(uint8_t tag, OBDATA&);  // the same, without the care for depth and failures
  bool simple(uint8_t type, OBDATA&);
  bool enumerated(OBDATA&);
  bool array(OBDATA&);
  bool itemClass(uint8_t tag, std::u16string_view shape, OB_CLASS_HNDL&);  // `shape`: a word for the trace
  bool items(ScriptArray&, bool structures);
  bool object(OBDATA&);
  OB_OBJECT_BASE* own(uint32_t session, uint32_t id);  // one of ours, by what the message says of it
  void giveBack(uint32_t id);
  bool structure(const ClassPlace&, OBDATA&, OB_OBJECT_BASE* ready);  // `ready`: is filled if it has that class
  bool put(OBDATA& place, OBDATA& value);
  // These two answer false, so that readers can leave with them.
  bool fail(SmiError);
  bool refuse();  // fails, since what has come is no proper value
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

// Whether a place of that type can hold the value as it is. Compiled code relies on places having values that fit.
bool fits_place(ObThis*, const DeclaredType& place, const OBDATA& value);
OBDATA null_value(ObThis*, const DeclaredType&);  // the null of that type
// Converts a value, which a script has given as the result of a call, to that type. False after an error.
bool convert_result(ObThis*, const DeclaredType&, OBDATA&);

}  // namespace kx
