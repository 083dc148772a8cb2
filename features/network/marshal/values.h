// Values in messages. Each begins with a byte that says what follows, so a message can be read without knowing what it
// was written from:
//
//   0 to 18  a simple value of that type code       7C  a structure: class, number of fields, the fields
//   78       a variable that the call may change    7D  no object
//   79       an array: items' type, bounds, items   7E  an object that stays where it is
//   7A       an enumerated value, by name           80  added to 0 to 18, 7A and 7D: null, and nothing follows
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

std::u16string date_for_trace(const DateTime&);

// Appends values to a message, and notes which objects the peer gets with them.
class ValueWriter {
 public:
  ValueWriter(ObThis* s, DKX_RemoteSession& peer, DKX_Exports& exports, SMIMSG& message)
      : s_(s), peer_(peer), exports_(exports), message_(message) {}

  // `declared` is the class that the value's place has, if it has one. False after a failure, which `error` tells.
  bool write(const OBDATA&, std::u16string_view declared = {});
  SmiError error;

 private:
  bool variable(const OBDATA&, std::u16string_view declared);
  bool array(const OBDATA&, std::u16string_view declared);
  bool simple(const OBDATA&);
  bool enumerated(const OBDATA&);
  bool object(const OBDATA&, std::u16string_view declared);
  bool structure(OB_OBJECT_BASE&, bool named);  // the array around it has named its class otherwise
  bool fail(SmiError);
  template <class... Values>
  void trace(std::u16string_view format, const Values&... values) {
    peer_.connection->trace->traceFormat(SMI_TRACE::dump_args, format, values...);
  }

  ObThis* const s_;
  DKX_RemoteSession& peer_;
  DKX_Exports& exports_;
  SMIMSG& message_;
  std::vector<uint32_t> given_;  // objects of ours that this message gives to the peer
  int depth_ = 0;
};

// What a routine declares for a parameter that it takes by reference.
struct VariableType {
  DeclaredType type;
  std::optional<ArrayBounds> bounds;  // of an array
};

// Reads values from a message.
class ValueReader {
 public:
  // What is read uses objects that `arrivals` keep.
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
  bool value(uint8_t tag, OBDATA&);
  bool content(uint8_t tag, OBDATA&);
  bool simple(uint8_t type, OBDATA&);
  bool enumerated(OBDATA&);
  bool array(OBDATA&);
  bool itemClass(uint8_t tag, std::u16string_view shape, OB_CLASS_HNDL&);
  bool items(ScriptArray&, bool structures);
  bool object(OBDATA&);
  OB_OBJECT_BASE* own(uint32_t session, uint32_t id);
  void giveBack(uint32_t id);
  bool structure(const ClassPlace&, OBDATA&, OB_OBJECT_BASE* ready);
  bool put(OBDATA& place, OBDATA& value);
  bool fail(SmiError);
  bool refuse();  // what has come is no value
  bool failed();  // the message has ended too early, or is wrong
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
OBDATA null_value(ObThis*, const DeclaredType&);
// Converts a value, which a script has given as the result of a call, to that type. False after an error.
bool convert_result(ObThis*, const DeclaredType&, OBDATA&);

}  // namespace kx
