#include "features/components/host/client_transactions.h"

#include <algorithm>

namespace kx::components {

std::shared_ptr<Transaction> ClientTransactions::find(uint32_t number) const {
  const std::lock_guard lock(mutex_);
  const auto found = all_.find(number);
  return found == all_.end() ? nullptr : found->second;
}

void ClientTransactions::serve(orb::Stream& stream, std::string_view operation) {
  const uint32_t given = stream.get<uint32_t>();
  if (stream.status) return;
  if (operation == "begin") {
    constexpr size_t most = 1000;  // transactions of one client
    const std::lock_guard lock(mutex_);
    if (closed_ || all_.size() >= most) return stream.fail(orb::no_resources);
    do {  // 0 stands for no transaction
      ++last_;
    } while (last_ == 0 || all_.contains(last_));
    // `begun_by` is for transactions that belong to a script of the host.
    all_[last_] = std::make_shared<Transaction>(/*begun_by=*/nullptr, std::chrono::seconds(given));
    return stream.put(last_);
  }

  const std::shared_ptr<Transaction> transaction = find(given);
  if (!transaction) return stream.fail(orb::invalid_transaction);
  if (operation == "get_transaction_name") return stream.put(transaction->name);
  if (operation == "rollback_only") transaction->mark_rollback();
  if (operation == "rollback_only" || operation == "get_status") return stream.put(int16_t(transaction->status()));
  Transaction::Outcome outcome;
  if (operation == "commit") outcome = transaction->commit();
  else if (operation == "rollback") outcome = transaction->rollback();
  else return stream.fail(orb::bad_operation);
  const std::lock_guard lock(mutex_);
  all_.erase(given);
  stream.put(int16_t(outcome));
}

bool ClientTransactions::has_any() const {
  const std::lock_guard lock(mutex_);
  return !closed_ && !all_.empty();
}

bool ClientTransactions::has_late() const {
  const std::lock_guard lock(mutex_);
  return std::ranges::any_of(all_, [](const auto& one) { return one.second->is_late(); });
}

// The transactions keep their numbers until the client ends them. The client then hears that they have failed. Rolling
// back waits for databases, so the lock isn't held meanwhile.
void ClientTransactions::end_late() {
  std::map<uint32_t, std::shared_ptr<Transaction>> all;
  {
    const std::lock_guard lock(mutex_);
    all = all_;
  }
  for (const auto& [number, transaction] : all)
    if (transaction->is_late()) transaction->rollback();
}

// A call of the client may still be on its way, so no new transaction can begin afterwards. What the objects have
// changed is kept or dropped when this is done.
void ClientTransactions::end_all() {
  std::map<uint32_t, std::shared_ptr<Transaction>> all;
  {
    const std::lock_guard lock(mutex_);
    closed_ = true;
    all = all_;
  }
  for (const auto& [number, transaction] : all) transaction->rollback();
  for (const auto& [number, transaction] : all) transaction->await_end();
}

}  // namespace kx::components
