// The transactions that one client begins and ends itself; its scripts do so with the class corbacurrent. Each has a
// number, which the client's calls carry if they belong to the transaction.
#pragma once
#include <map>

#include "features/components/host/transactions.h"
#include "features/components/orb/orb.h"

namespace kx::components {

// The name by which a client gets the object that serve() answers for, and the interface of that object.
inline constexpr char transactions_name[] = "Tamrix/Transactions";
inline constexpr char transactions_id[] = "IDL:Tamrix/Transactions:1.0";

class ClientTransactions {
 public:
  ~ClientTransactions() { end_all(); }

  // Carries out the client's calls. The operations, and what they answer:
  //   begin(seconds)                             the new transaction's number. 0 seconds: it has no limit
  //   commit(number), rollback(number)           a Transaction::Outcome
  //   rollback_only(number), get_status(number)  a Transaction::Status
  //   get_transaction_name(number)               a text
  // For a number without a transaction the call fails with invalid_transaction.
  void serve(orb::Stream&, std::string_view operation);
  std::shared_ptr<Transaction> find(uint32_t number) const;  // null: there is none
  bool has_any() const;
  bool has_late() const;  // the time of one is over
  void end_late();        // rolls back those
  void end_all();         // rolls back all, but what is being committed: the client has gone

 private:
  mutable std::mutex mutex_;  // guards the other members
  std::map<uint32_t, std::shared_ptr<Transaction>> all_;
  uint32_t last_ = 0;    // the newest number
  bool closed_ = false;  // by end_all(): no further transaction can begin
};

}  // namespace kx::components
