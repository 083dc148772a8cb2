// What the natives of data stores, controls and children have in common: they find the store, read their arguments in
// order, and answer null if one was null. Without a store most answer -1.
//
// Many end with `call.status(call.ready() && call->does_it())`: 1 if there was a store that has done it, else -1.
#pragma once
#include <algorithm>

#include "features/ravelin/store/hosts.h"
#include "platform/text/errors.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx::ravelin {

// The call of a native, with the store that it is for.
class Call : public Arguments {
 public:
  Call(ObThis* s, uint32_t count)
      : Arguments(s, count), session(s), self(ot_get_curr_obinst_expr(s)), store(FN_ZQGetEngineObject(s, self)) {}

  ObThis* const session;
  OB_OBJECT_BASE* const self;  // may be gone once a script has run
  const StorePtr store;
  bool ready() const { return store && !null; }  // nothing is missing
  Store* operator->() const { return store.get(); }

  // A column by its name or number. Null without a store; an unknown name is also error 6.
  int column() { return column(any()); }
  int column(const OBDATA&);
  Buffer buffer() { return Buffer(std::min<uint16_t>(choice(), 255)); }
  StorePtr other_store();  // no object is error 2

  // The store takes the place of the object's own. Without one, the reason is kept for describe.
  bool install(const StorePtr&, const std::u16string& error);

  int32_t integer_result(int32_t number) { return answer(node_integer(int16_t(std::min(number, int32_t(INT16_MAX))))); }
  int32_t long_result(int32_t number) { return answer(node_long(number)); }
  int32_t status(bool done) { return integer_result(done ? 1 : -1); }
  int32_t enumerated_result(std::optional<int> value, uint16_t type);
};

// Whether a script's value may become an item of the type, and as what: a real by the digits that people see of it.
bool is_of_kind(const OBDATA&, uint16_t type);
Value item_value(const OBDATA&, uint16_t type, std::u16string& buffer);

}  // namespace kx::ravelin
