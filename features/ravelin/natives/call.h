// What the natives of data stores, ravelin controls and children (the lists of lookups) have in common. Behind each
// such object stands a store, with a definition and rows. The natives find it, read their arguments in order, and
// answer null if one was null. Without a store most answer -1.
//
// Many end with `call.status(call.ready() && call->does_it())`: 1 if there was a store that has done it, else -1.
// `call->` works on the store, `call.` on the call.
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
  bool ready() const { return store && !null; }  // there is a store, and no argument so far was null
  Store* operator->() const { return store.get(); }

  // The number of a column, which the script gives by name or number. An unknown name is a runtime error. Then, and
  // without a store, the answer is 0 and counts as a null argument.
  int column() { return column(any()); }
  int column(const OBDATA&);
  Buffer buffer() { return Buffer(std::min<uint16_t>(choice(), 255)); }  // 255 is no buffer
  StorePtr other_store();  // of an object that is an argument; a null object is a runtime error

  // Gives the object the store that is passed, in place of its own. If the passed store is null, the object and its own
  // store keep `error`, for scripts that call `describe`.
  bool install(const StorePtr&, const std::u16string& error);

  int32_t integer_result(int32_t number) { return answer(node_integer(int16_t(std::min(number, int32_t(INT16_MAX))))); }
  int32_t long_result(int32_t number) { return answer(node_long(number)); }
  int32_t status(bool done) { return integer_result(done ? 1 : -1); }
  int32_t enumerated_result(std::optional<int> value, uint16_t type);
};

// Whether a script's value may become an item of the type.
bool is_of_kind(const OBDATA&, uint16_t type);
// The value that is to be the item; `buffer` may hold its text. A double becomes a decimal without the noise of its
// calculation, as in a script. Whether the column has room for the value, fit() tells.
Value item_value(const OBDATA&, uint16_t type, std::u16string& buffer);

}  // namespace kx::ravelin
