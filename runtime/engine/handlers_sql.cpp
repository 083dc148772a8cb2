// Embedded SQL: takes the operands and hands them to the database runtime.
#include "runtime/engine/handlers.h"
#include "runtime/engine/slow.h"
#include "runtime/sql/sql.h"

namespace kx {
namespace {

OB_OBJECT_BASE* object_in(const Slot& slot) {
  return slot.node.is_object() && !slot.node.is_null() ? slot.node.object : nullptr;
}

// Releases the operands from `first` on.
int32_t finish(ObThis* s, Slot* first, Slot* top, int32_t result) {
  for (; first != top; ++first) drop_temporary(s, *first, true);
  return result;
}

template <int32_t (*statement)(ObThis*, OB_OBJECT_BASE*)>
int32_t on_transaction(ObThis* s, Slot* top, const uint16_t*) {
  return finish(s, top - 1, top, statement(s, object_in(top[-1])));
}

constexpr HandlerEntry sql_entries[] = {
    {SM_DBSTART, on_transaction<rtdb_start>},
    {SM_DBSTOP, on_transaction<rtdb_stop>},
    {SM_DBCOMMIT, on_transaction<rtdb_commit>},
    {SM_DBROLLBACK, on_transaction<rtdb_rollback>},
};

}  // namespace

std::span<const HandlerEntry> sql_handlers() { return sql_entries; }

}  // namespace kx
