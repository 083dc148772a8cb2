// Values on their way from one session to another. A parcel belongs to neither, so any thread may drop it.
#pragma once
#include <deque>

#include "platform/text/errors.h"
#include "runtime/distrib/distrib.h"
#include "runtime/engine/arguments.h"
#include "runtime/objmgr/sessions/process.h"

namespace kx {

// One value. Texts, arrays and structures travel whole, other objects as references.
struct Parcel {
  std::string bytes;
  std::vector<TypeReference> types;
  std::vector<std::shared_ptr<ObExport>> objects;

  // Of a reference it takes the variable's type and value. False when the value is nested too deep, or after an error.
  bool pack(ObThis*, const OBDATA&);
  bool same(const Parcel& other) const { return bytes == other.bytes && objects == other.objects; }
};

// Makes the values that reach a session. Their objects stay as long as this does, even if nobody holds them yet.
class Arrivals {
 public:
  explicit Arrivals(ObThis* s) : session_(s) {}
  ~Arrivals();
  Arrivals(const Arrivals&) = delete;

  // The value is the caller's; a reference leads to a variable that lives here. False when a class isn't known or
  // differs.
  bool unpack(const Parcel&, OBDATA& value);
  void handOver(const OBDATA& value);  // its object stays afterwards, too

  // ---- For whoever reads values that come in another form

  OB_OBJECT_BASE* keep(OB_OBJECT_BASE*);              // and answers it
  NativeVariable& makeVariable(const OBDATA& value);  // to be passed by reference
  // Stores a value as it is, flags and all; the place keeps its declared type. False when it can't be, and then it is
  // freed. Whoever calls this has checked the classes.
  static bool store(ObThis*, OBDATA& place, OBDATA& value);

 private:
  ObThis* const session_;
  std::deque<OBDATA> holders_;
  std::deque<NativeVariable> variables_;
};

// Frees what a value on its way owns; an object that nobody holds or uses ends. References and borrowed values are left
// alone.
void drop_value(ObThis*, OBDATA&);

// The message for a request that couldn't be carried out, and the name in it.
inline uint32_t remote_failure(RemoteCall::Kind kind) {
  if (kind == RemoteCall::set_field || kind == RemoteCall::get_field) return err_ole_property;
  return err_ole_function;
}
constexpr std::u16string_view unknown_target = u"<unknown>";

}  // namespace kx
