// Native objects behind script objects of the classes that descend from kxtocppobject. A script object names its native
// object by the number in its field __native. Scripts can change or copy this number, so it is only valid in the object
// to which it was given. Further below are helpers for the natives of this feature.
#pragma once
#include <memory>
#include <span>

#include "runtime/model/session.h"

namespace kx::inspect {

class ObNativeObject {
 public:
  virtual ~ObNativeObject() = default;
  virtual void unbound(ObThis*) {}  // called when the script object no longer has this native object
};

// Gives a script object a native object, in place of the old native object. Null only takes the old one away.
void NativeObject_Set(ObThis*, OB_OBJECT_BASE*, std::shared_ptr<ObNativeObject>);
std::shared_ptr<ObNativeObject> NativeObject_Get(ObThis*, OB_OBJECT_BASE*);

// The native object of the script object whose function runs. Null when there is none of that class.
template <class Native>
std::shared_ptr<Native> native_of_this(ObThis* s) {
  return std::dynamic_pointer_cast<Native>(NativeObject_Get(s, ot_get_curr_obinst_expr(s)));
}

// ---- Results of natives, which end with `return answer(s, value)`

int32_t answer(ObThis*, const OBDATA& value);
OBDATA as_null(OBDATA value);  // null of the same type
OBDATA enumerated(ObThis*, uint16_t type, uint16_t value);
OBDATA object_value(ObThis*, uint16_t type, OB_OBJECT_BASE*);  // null without an object

// An unbounded array of a built-in class.
ScriptArray* new_list(ObThis*, uint16_t type, size_t count);
void set_item(ObThis*, ScriptArray&, size_t index, OB_OBJECT_BASE*);

// A session with other libraries, used only to look at their classes: it runs no script and loads no module.
class PrivateSession {
 public:
  PrivateSession(ObThis* owner, std::span<const std::u16string> libraries);
  ObThis* get() const { return session_.get(); }  // null when it couldn't be made

 private:
  std::unique_ptr<ObThis> session_;
};

}  // namespace kx::inspect
