// The transactions that one client begins and ends itself, in scripts with the class corbacurrent. Its calls carry the
// number of the one that they belong to.
#pragma once
#include <map>

#include "features/components/host/transactions.h"
#include "features/components/orb/orb.h"

namespace kx::components {

// What a login calls them, and their interface.
inline constexpr char transactions_name[] = "Tamrix/Transactions";
inline constexpr char transactions_id[] = "IDL:Tamrix/Transactions:1.0";

class ClientTransactions {
 public:
  ~ClientTransactions() { end_all(); }

  // begin(seconds)                    a number; 0 seconds: it may take as long as the client is there
  // commit(number), rollback(number)  a Transaction::Outcome
  // rollback_only(number), get_status(number)   a Transaction::Status
  // get_transaction_name(number)      a text
  // A number that there is no transaction for is INVALID_TRANSACTION.
  void serve(orb::Stream&, std::string_view operation);
  std::shared_ptr<Transaction> find(uint32_t number) const;  // null: there is none
  void end_late();  // the databases needn't wait for those that are past their time
  void end_all();   // the client has gone

 private:
  mutable std::mutex mutex_;  // guards the others
  std::map<uint32_t, std::shared_ptr<Transaction>> all_;
  uint32_t last_ = 0;
  bool closed_ = false;
};

}  // namespace kx::components
