// The functions of corbacurrent: a component's script begins and ends transactions of its own. They reach the
// components of this process, so programs that host none find no transaction service, also when they are connected to a
// host.
#include "features/components/host/component.h"
#include "features/network/connection/connection.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/corbacurrent.h"

namespace kx {
namespace {

using namespace components;

// Negative answers of the functions.
constexpr int16_t fine = 0, failed = -1, no_transaction = -2, all_rolled_back = -4, partly_rolled_back = -5,
                  not_hosted = -2, not_connected = -2, no_service = -4;

// The component whose object this corbacurrent serves; null before `init`.
Instance* ready(ObThis* s) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  return self && ob_get_ulong_field(self, ids::corbacurrent::__current) ? instance_of(s) : nullptr;
}

int32_t answer(ObThis* s, int16_t code) { return Arguments(s).answer(node_integer(code)); }

}  // namespace

int32_t fnCORBACurrentCreate(ObThis* s, uint32_t) {
  ob_set_ulong_field(ot_get_curr_obinst_expr(s), ids::corbacurrent::__current, 0);
  return ot_no_return_val(s), 1;
}
int32_t fnCORBACurrentDestroy(ObThis* s, uint32_t) { return ot_no_return_val(s), 1; }

// Without an argument, with the address of a name service, or with a connection.
int32_t fnCORBACurrentInit(ObThis* s, uint32_t count) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  ob_set_ulong_field(self, ids::corbacurrent::__current, 0);
  Arguments arguments(s, count);
  const OBDATA given = count ? arguments.any() : OBDATA();
  if (arguments.null) return arguments.null = false, arguments.answer(node_integer(failed)), 0;
  if (given.is_object()) {
    const std::shared_ptr<ObConnectObject> object = connect_object_of(s, given.object);
    if (!object || !object->connection) return answer(s, failed);
    if (!object->connection->isConnected()) return answer(s, not_connected);
  }
  if (!instance_of(s)) return answer(s, count ? no_service : not_hosted);
  ob_set_ulong_field(self, ids::corbacurrent::__current, 1);
  return answer(s, 0);
}

int32_t fnCORBACurrentBeginTransaction(ObThis* s, uint32_t) {
  Instance* const self = ready(s);
  std::shared_ptr<Transaction>& current = current_transaction();
  const bool begins = self && !current;  // there are none within each other
  if (begins) {
    current = std::make_shared<Transaction>(self, self->own.limit);
    current->join(self->shared_from_this());
  }
  return Arguments(s).answer(node_boolean(begins));
}

int32_t fnCORBACurrentCommitTransaction(ObThis* s, uint32_t) {
  Arguments arguments(s);
  arguments.boolean();  // what has gone wrong is told in any case
  const Instance* const self = ready(s);
  if (!self || arguments.null) return answer(s, failed);
  std::shared_ptr<Transaction>& current = current_transaction();
  if (!current) return answer(s, no_transaction);
  if (current->begun_by != self) return answer(s, failed);
  const bool hopeless = current->status() != Transaction::active;
  const Transaction::Outcome outcome = std::exchange(current, {})->commit();
  return answer(s, outcome == Transaction::all_done ? fine
                   : outcome == Transaction::mixed  ? partly_rolled_back
                   : hopeless                       ? failed
                                                    : all_rolled_back);
}

int32_t fnCORBACurrentRollbackTransaction(ObThis* s, uint32_t) {
  const Instance* const self = ready(s);
  std::shared_ptr<Transaction>& current = current_transaction();
  if (!self || (current && current->begun_by != self)) return answer(s, failed);
  if (!current) return answer(s, no_transaction);
  std::exchange(current, {})->rollback();
  return answer(s, 0);
}

int32_t fnCORBACurrentRollbackOnly(ObThis* s, uint32_t) {
  if (!ready(s)) return answer(s, failed);
  const std::shared_ptr<Transaction>& current = current_transaction();
  if (current) current->mark_rollback();
  return answer(s, current ? fine : no_transaction);
}

int32_t fnCORBACurrentGetStatus(ObThis* s, uint32_t) {
  if (!ready(s)) return answer(s, failed);
  const std::shared_ptr<Transaction>& current = current_transaction();
  return answer(s, int16_t((current ? current->status() : Transaction::none) + 1));
}

int32_t fnCORBACurrentGetTransactionName(ObThis* s, uint32_t) {
  const std::shared_ptr<Transaction> current = ready(s) ? current_transaction() : nullptr;
  return Arguments(s).answer_text(current ? to_utf16(current->name) : u"");
}

int32_t fnCORBACurrentSetTimeout(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const auto seconds = std::chrono::seconds(uint32_t(arguments.longlong()));
  Instance* const self = arguments.null ? nullptr : ready(s);
  if (self) self->own.limit = seconds;
  return Arguments(s).answer(node_boolean(self));
}

int32_t fnCORBACurrentSuspendTransaction(ObThis* s, uint32_t) {
  Instance* const self = ready(s);
  std::shared_ptr<Transaction>& current = current_transaction();
  uint32_t handle = 0;
  if (self && current && current->begun_by == self)
    self->own.suspended[handle = ++self->own.last] = std::exchange(current, {});
  return Arguments(s).answer(node_ulong(handle));
}

int32_t fnCORBACurrentResumeTransaction(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint32_t handle = uint32_t(arguments.longlong());
  std::shared_ptr<Transaction>& current = current_transaction();
  Instance* const self = ready(s);
  if (!self || arguments.null || !handle || current) return answer(s, failed);
  auto found = self->own.suspended.extract(handle);
  if (found) current = std::move(found.mapped());
  return answer(s, found ? fine : no_transaction);
}

}  // namespace kx
