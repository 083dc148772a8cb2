// Values on their way from one session to another: a parcel carries one, and the arrivals are what the other session
// has made of its parcels.
#pragma once
#include <deque>

#include "platform/text/errors.h"
#include "runtime/distrib/distrib.h"
#include "runtime/engine/arguments.h"
#include "runtime/objmgr/sessions/process.h"

namespace kx {

// One value, written as bytes that belong to no session, so any thread may drop them. Texts, arrays and structures
// travel whole. Other objects stay where they are, and the parcel refers to them.
struct Parcel {
  std::string bytes;
  std::vector<TypeReference> types;
  std::vector<std::shared_ptr<ObExport>> objects;  // each stands for an object that stays where it is

  // Writes the value; for an argument by reference, the type and value of its variable. False when the value is nested
  // too deep, or after an error.
  bool pack(ObThis*, const OBDATA&);
  bool same(const Parcel& other) const { return bytes == other.bytes && objects == other.objects; }
};

// Makes a session's values of the parcels that reach it. Objects in them stay as long as this does, even if nobody else
// holds them yet.
class Arrivals {
 public:
  explicit Arrivals(ObThis* s) : session_(s) {}
  ~Arrivals();
  Arrivals(const Arrivals&) = delete;

  // The value is the caller's. What was passed by reference becomes a reference to a new variable, which lives as long
  // as this does. False when a class isn't known here or has other fields.
  bool unpack(const Parcel&, OBDATA& value);
  void handOver(const OBDATA& value);  // gives up the hold on its object, which stays

  // ---- For whoever reads values that come in another form

  OB_OBJECT_BASE* keep(OB_OBJECT_BASE*);              // holds the object as long as this lives, and answers it
  NativeVariable& makeVariable(const OBDATA& value);  // to be passed by reference
  // Stores a value as it is, flags and all; the place keeps its declared type. False when the place can't take the
  // value, which is then freed. Whoever calls this has checked the classes.
  static bool store(ObThis*, OBDATA& place, OBDATA& value);

 private:
  ObThis* const session_;
  // Others have the addresses of these, so they mustn't move: hence no vectors.
  std::deque<OBDATA> holders_;
  std::deque<NativeVariable> variables_;
};

// Frees what a value on its way owns; an object that nobody holds or uses ends. References and borrowed values are left
// alone.
void drop_value(ObThis*, OBDATA&);

// The error for a request to another session that has failed without saying why. Its text has `unknown_member` where a
// member's name belongs.
inline uint32_t remote_failure(RemoteCall::Kind kind) {
  if (kind == RemoteCall::set_field || kind == RemoteCall::get_field) return err_ole_property;
  return err_ole_function;
}
constexpr std::u16string_view unknown_member = u"<unknown>";

}  // namespace kx
