// The functions of corbacurrent, by which a script begins and ends transactions of its own. If it is the script of a
// component, other components of the same process can take part in its transactions. If it is the script of a client,
// the components of the host to which the client is connected can take part.
#include "features/components/client/client.h"
#include "features/components/host/client_transactions.h"
#include "features/components/host/component.h"
#include "features/network/connection/connection.h"
#include "runtime/model/feature.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/corbacurrent.h"

namespace kx {
namespace {

using namespace components;

// What the functions of corbacurrent answer.
constexpr int16_t fine = 0;
constexpr int16_t other_failure = -1;
constexpr int16_t no_transaction = -2;
constexpr int16_t all_rolled_back = -4;
constexpr int16_t partly_rolled_back = -5;
constexpr int16_t perhaps_rolled_back = -6;
// What `init` answers; the same numbers mean something else there.
constexpr int16_t not_hosted_or_connected = -2;
constexpr int16_t no_service = -4;
constexpr int16_t other_service = -5;

// What scripts are told of a Transaction::Outcome.
int16_t answer_of(int outcome) {
  switch (outcome) {
    case Transaction::all_done: return fine;
    case Transaction::all_dropped: return all_rolled_back;
    case Transaction::mixed: return partly_rolled_back;
    case Transaction::hopeless:
    default: return other_failure;
  }
}

// What an object of corbacurrent works with: the transactions of a component, or those of a client.
class Transactions {
 public:
  virtual ~Transactions() = default;
  virtual bool begin() = 0;  // false while one is in progress: transactions aren't nested
  virtual int16_t commit() = 0;
  virtual int16_t rollback() = 0;
  virtual int16_t rollback_only() = 0;
  virtual int16_t status() = 0;  // a Transaction::Status; negative if the host couldn't be asked
  virtual std::string name() = 0;
  virtual uint32_t suspend() = 0;  // sets the current transaction aside; answers a handle for resume(), or 0
  virtual int16_t resume(uint32_t handle) = 0;

  std::chrono::seconds limit{0};  // the time limit of the next transactions
};

// ---- Of a component

class TransactionsOfComponent final : public Transactions {
 public:
  explicit TransactionsOfComponent(Instance& self) : self_(self) {}

  bool begin() override {
    std::shared_ptr<Transaction>& current = current_transaction();
    if (current) return false;
    current = std::make_shared<Transaction>(&self_, limit);
    return current->join(self_.shared_from_this());  // always works with a new transaction
  }
  int16_t commit() override {
    const std::shared_ptr<Transaction> ended = take();
    if (!ended) return why_not();
    return answer_of(ended->commit());
  }
  int16_t rollback() override {
    const std::shared_ptr<Transaction> ended = take();
    if (!ended) return why_not();
    ended->rollback();
    return fine;
  }
  int16_t rollback_only() override {
    const std::shared_ptr<Transaction>& current = current_transaction();
    if (!current) return no_transaction;
    current->mark_rollback();
    return fine;
  }
  int16_t status() override {
    const std::shared_ptr<Transaction>& current = current_transaction();
    return current ? current->status() : Transaction::none;
  }
  std::string name() override {
    const std::shared_ptr<Transaction>& current = current_transaction();
    return current ? current->name : "";
  }
  uint32_t suspend() override {
    std::shared_ptr<Transaction> current = take();
    if (!current) return 0;
    static std::atomic<uint32_t> last;
    const uint32_t handle = ++last;
    self_.suspended()[handle] = std::move(current);
    return handle;
  }
  int16_t resume(uint32_t handle) override {
    if (current_transaction()) return other_failure;
    auto found = self_.suspended().extract(handle);
    if (!found) return no_transaction;
    current_transaction() = std::move(found.mapped());
    return fine;
  }

 private:
  // Takes the current transaction from the thread, to end it or set it aside. Null if there is none, or if another
  // object has begun it: only that object may end it.
  std::shared_ptr<Transaction> take() {
    std::shared_ptr<Transaction>& current = current_transaction();
    if (!current || current->begun_by != &self_) return nullptr;
    std::shared_ptr<Transaction> taken;
    taken.swap(current);
    return taken;
  }
  // Why take() has answered null.
  static int16_t why_not() { return current_transaction() ? other_failure : no_transaction; }

  Instance& self_;
};

// ---- Of a client

// The host has the transactions, and the client only knows their numbers. Each call over the connection carries the
// number of the current one, VekSession::transaction.
class TransactionsOfClient final : public Transactions {
 public:
  TransactionsOfClient(ObThis* s, const std::shared_ptr<VekSession>& link, orb::Ref host)
      : s_(s), link_(link), host_(std::move(host)) {}

  bool begin() override {
    const std::shared_ptr<VekSession> link = link_.lock();
    if (!link || link->transaction) return false;
    orb::Stream stream;
    if (ask("begin", uint32_t(limit.count()), stream) != orb::fine) return false;
    link->transaction = stream.get<uint32_t>();
    return link->transaction != 0;
  }
  int16_t commit() override {
    const int16_t outcome = end("commit");
    if (outcome < 0) return outcome;  // asking the host has failed, and this is what the script gets
    return answer_of(outcome);
  }
  int16_t rollback() override {
    const int16_t outcome = end("rollback");
    return outcome == all_rolled_back ? fine : fine_or_failure(outcome);
  }
  int16_t rollback_only() override { return fine_or_failure(ask_for_number("rollback_only")); }
  int16_t status() override {
    const int16_t status = ask_for_number("get_status");
    return status == no_transaction ? int16_t(Transaction::none) : status;
  }
  std::string name() override {
    if (!current()) return "";
    orb::Stream stream;
    if (ask("get_transaction_name", current(), stream) != orb::fine) return "";
    return stream.get<std::string>();
  }
  uint32_t suspend() override {
    const std::shared_ptr<VekSession> link = link_.lock();
    if (!link) return 0;
    const uint32_t handle = link->transaction;
    link->transaction = 0;
    return handle;
  }
  int16_t resume(uint32_t handle) override {
    const std::shared_ptr<VekSession> link = link_.lock();
    if (!link || link->transaction) return other_failure;
    link->transaction = handle;  // which the next line asks about
    const int16_t known = fine_or_failure(ask_for_number("get_status"));
    if (known != fine) link->transaction = 0;
    return known;
  }

 private:
  // For functions that only say whether they have worked: a number from 0 on is what the host says of the transaction.
  static int16_t fine_or_failure(int16_t number) { return number < 0 ? number : fine; }
  uint32_t current() const {
    const std::shared_ptr<VekSession> link = link_.lock();
    return link ? link->transaction : 0;
  }
  // Calls an operation of the host's object (ClientTransactions::serve) and answers the status of the call.
  uint32_t ask(const char* operation, uint32_t argument, orb::Stream& stream) const {
    // What the script has set in fields of remote objects may still wait here. It belongs to what was done before this
    // call, so it is sent first.
    send_changed_values(s_);
    stream.put(argument);
    return orb::invoke(host_, operation, stream);
  }
  // What the host says of the current transaction: a number from 0 on. After a failure, the negative number that the
  // script gets.
  int16_t ask_for_number(const char* operation) const {
    if (link_.expired()) return other_failure;
    if (!current()) return no_transaction;
    orb::Stream stream;
    switch (ask(operation, current(), stream)) {
      case orb::fine: return stream.get<int16_t>();
      case orb::invalid_transaction: return no_transaction;
      case orb::comm_failure:
      case orb::no_response: return perhaps_rolled_back;
      // The host ends, or has been started again, and hasn't begun this call. So nobody commits the transaction any
      // more.
      case orb::transient:
      case orb::object_not_exist: return all_rolled_back;
      default: return other_failure;
    }
  }
  int16_t end(const char* operation) {
    const int16_t outcome = ask_for_number(operation);
    // Whatever has become of the transaction, the next calls don't belong to it.
    if (const std::shared_ptr<VekSession> link = link_.lock()) link->transaction = 0;
    return outcome;
  }

  ObThis* const s_;
  const std::weak_ptr<VekSession> link_;
  const orb::Ref host_;  // the host's object for the transactions of this client
};

// ---- The objects of scripts

struct Currents : FeatureState {
  // By the number in the field `__current` of the script's object.
  std::map<uint32_t, std::unique_ptr<Transactions>> all;
  uint32_t last = 0;  // the newest number
};

// The transactions behind the script's object; null before `init`.
Transactions* transactions(ObThis* s) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  if (!self) return nullptr;
  const auto& all = state_of<Currents>(s).all;
  const auto found = all.find(ob_get_ulong_field(self, ids::corbacurrent::__current));
  return found == all.end() ? nullptr : found->second.get();
}

void set_transactions(ObThis* s, std::unique_ptr<Transactions> made) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  Currents& currents = state_of<Currents>(s);
  currents.all.erase(ob_get_ulong_field(self, ids::corbacurrent::__current));
  if (!made) {
    ob_set_ulong_field(self, ids::corbacurrent::__current, 0);
    return;
  }
  ++currents.last;
  ob_set_ulong_field(self, ids::corbacurrent::__current, currents.last);
  currents.all[currents.last] = std::move(made);
}

int32_t answer(ObThis* s, int16_t code) { return Arguments(s).answer(node_integer(code)); }

struct Found {
  std::unique_ptr<Transactions> transactions;  // null: there are none
  int16_t answer;                              // of `init`
};

// The transactions that the host of a connection keeps for this client.
Found transactions_of_connection(ObThis* s, OB_OBJECT_BASE* connection) {
  const std::shared_ptr<ObConnectObject> object = connect_object_of(s, connection);
  if (!object || !object->connection || !object->connection->isConnected()) return {nullptr, not_hosted_or_connected};
  const std::shared_ptr<VekSession> link = vek_session(*object->connection);
  // The host makes an object for this client's transactions (ClientTransactions), and answers a reference to it.
  orb::Stream stream;
  stream.put(std::string(transactions_name));
  const uint32_t status = link ? orb::invoke(link->server, "create", stream) : uint32_t(orb::no_implement);
  if (orb::means_gone(status)) return {nullptr, not_hosted_or_connected};
  if (status != orb::fine) return {nullptr, no_service};
  orb::Ref host = stream.get<orb::Ref>();
  if (!host) return {nullptr, no_service};
  if (!orb::is_a(host, transactions_id)) return {nullptr, other_service};
  return {std::make_unique<TransactionsOfClient>(s, link, std::move(host)), fine};
}

}  // namespace

int32_t fnCORBACurrentCreate(ObThis* s, uint32_t) {
  ob_set_ulong_field(ot_get_curr_obinst_expr(s), ids::corbacurrent::__current, 0);
  ot_no_return_val(s);
  return 1;
}
int32_t fnCORBACurrentDestroy(ObThis* s, uint32_t) {
  if (ot_get_curr_obinst_expr(s)) set_transactions(s, nullptr);
  ot_no_return_val(s);
  return 1;
}

// The script gives a connection, the address of a name service, which isn't used, or nothing.
int32_t fnCORBACurrentInit(ObThis* s, uint32_t count) {
  set_transactions(s, nullptr);
  Arguments arguments(s, count);
  OBDATA given;
  if (count) given = arguments.any();
  if (arguments.null) {
    answer(s, other_failure);  // for a script that goes on after the error
    return 0;                  // makes the call fail, which raises an error
  }
  Found found{nullptr, not_hosted_or_connected};
  if (given.is_object()) found = transactions_of_connection(s, given.object);
  else if (Instance* const self = instance_of(s)) found = {std::make_unique<TransactionsOfComponent>(*self), fine};
  else if (count) found.answer = no_service;  // outside of a component, an address would have to lead to one
  set_transactions(s, std::move(found.transactions));
  return answer(s, found.answer);
}

int32_t fnCORBACurrentBeginTransaction(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  return Arguments(s).answer(node_boolean(self && self->begin()));
}

int32_t fnCORBACurrentCommitTransaction(ObThis* s, uint32_t) {
  Arguments arguments(s);
  arguments.boolean();  // whether to report partial failures, which is done in any case
  Transactions* const self = transactions(s);
  if (!self || arguments.null) return answer(s, other_failure);
  return answer(s, self->commit());
}

int32_t fnCORBACurrentRollbackTransaction(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  if (!self) return answer(s, other_failure);
  return answer(s, self->rollback());
}

int32_t fnCORBACurrentRollbackOnly(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  if (!self) return answer(s, other_failure);
  return answer(s, self->rollback_only());
}

int32_t fnCORBACurrentGetStatus(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  if (!self) return answer(s, other_failure);
  const int16_t status = self->status();
  if (status < 0) return answer(s, other_failure);
  return answer(s, int16_t(status + 1));  // scripts count the values of Transaction::Status from 1
}

int32_t fnCORBACurrentGetTransactionName(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  return Arguments(s).answer_text(self ? to_utf16(self->name()) : u"");
}

int32_t fnCORBACurrentSetTimeout(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const auto seconds = std::chrono::seconds(uint32_t(arguments.longlong()));
  Transactions* const self = arguments.null ? nullptr : transactions(s);
  if (self) self->limit = seconds;
  arguments.null = false;  // for a null argument the answer is false, not null
  return arguments.answer(node_boolean(self));
}

int32_t fnCORBACurrentSuspendTransaction(ObThis* s, uint32_t) {
  Transactions* const self = transactions(s);
  Arguments arguments(s);
  uint32_t handle = 0;
  if (self) handle = self->suspend();
  return arguments.answer(node_ulong(handle));
}

int32_t fnCORBACurrentResumeTransaction(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint32_t handle = uint32_t(arguments.longlong());
  Transactions* const self = transactions(s);
  if (!self || arguments.null || !handle) return answer(s, other_failure);
  return answer(s, self->resume(handle));
}

}  // namespace kx
