// Values on their way from one session to another: a Parcel carries one value, and the Arrivals of the other session
// turn parcels into values again.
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

// Turns the parcels that reach a session into values of that session. Nobody there holds the objects of these values
// yet, so the Arrivals hold them as long as they exist.
class Arrivals {
 public:
  explicit Arrivals(ObThis* s) : session_(s) {}
  ~Arrivals();
  Arrivals(const Arrivals&) = delete;

  // The caller has to free the value. What was passed by reference becomes a reference to a new variable, which lives
  // as long as the Arrivals do. False when a class isn't known here or has other fields.
  bool unpack(const Parcel&, OBDATA& value);
  void handOver(const OBDATA& value);  // no longer holds the value's object, but doesn't end it either

  // ---- For whoever reads values that come in another form

  OB_OBJECT_BASE* keep(OB_OBJECT_BASE*);              // holds the object, too, and answers it
  NativeVariable& makeVariable(const OBDATA& value);  // to be passed by reference
  // Stores a value as it is, flags and all; the place keeps its declared type. False when the place can't take the
  // value, which is then freed. Whoever calls this has checked the classes.
  static bool store(ObThis*, OBDATA& place, OBDATA& value);

 private:
  ObThis* const session_;
  // These are deques, since others know the addresses of their elements, which therefore mustn't move.
  std::deque<OBDATA> holders_;
  std::deque<NativeVariable> variables_;
};

// Frees a value that no place has. Its object ends if nobody holds or uses it. References and borrowed values are left
// alone.
void drop_value(ObThis*, OBDATA&);

// The number of the error for a call to another session that has failed without an exception. The error's text names a
// member; if the name isn't known, `unknown_member` stands in its place.
inline uint32_t remote_failure(RemoteCall::Kind kind) {
  if (kind == RemoteCall::set_field || kind == RemoteCall::get_field) return err_ole_property;
  return err_ole_function;
}
// The same if the object's session has ended.
inline uint32_t failure_of_ended(RemoteCall::Kind kind) {
  return kind == RemoteCall::call ? uint32_t(err_null_object) : remote_failure(kind);
}
constexpr std::u16string_view unknown_member = u"<unknown>";

}  // namespace kx
