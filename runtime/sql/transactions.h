// The connected transaction objects of a session, and the status fields.
#pragma once
#include <list>

#include "platform/db/pool.h"
#include "runtime/h/feature.h"
#include "runtime/sql/host.h"
#include "runtime/sql/sql.h"

namespace kx {

// An open cursor or a procedure that was executed.
struct OpenStatement {
  std::u16string name;
  uint32_t identity = 0;  // of its declaration
  bool procedure = false;
  db::StatementPtr result;              // null when there is none (any more)
  size_t columns = 0;                   // that a FETCH must have
  std::vector<OutputVariable> outputs;  // of the last FETCH, and the kinds they asked for: they keep their memory
  std::vector<db::Type> types;
};

// A connected transaction object.
struct Transaction {
  OBDATA object;  // only watched: when it ends, it disconnects
  db::Connection* connection = nullptr;
  db::ConnectionPtr own;  // null for somebody else's connection
  bool autocommit = false;
  bool pooled = false;
  uint32_t handle = 0;  // of the database library's own connection, once a script has asked for it
  std::list<OpenStatement> statements;
  std::vector<std::weak_ptr<ConnectionUser>> users;
};

// What a session keeps for embedded SQL.
struct SqlState : FeatureState {
  void run_ends(ObThis* s) override { rtdb_disconnect_all(s); }
  std::list<Transaction> transactions;
  std::shared_ptr<db::Pool> pool;  // of a root session
  bool failed = false;             // an operation has failed
  bool missed = false;             // a connection wasn't there, or couldn't be made
  bool committed = false;          // work was committed, since rtdb_begin_work()
};

void rtdb_set_status(OB_OBJECT_BASE* transaction, int32_t code, int32_t server_code, int64_t rows,
                     std::u16string_view text);
void rtdb_set_status(OB_OBJECT_BASE* transaction, int32_t code, int message);
// The statement isn't run, or has come to an end that scripts are told as an error. Answers script_goes_on.
int32_t rtdb_refuse(OB_OBJECT_BASE* transaction, int message);
// The outcome of an operation; false when it failed, or found no row.
bool rtdb_take_status(OB_OBJECT_BASE* transaction, const db::Outcome&, bool with_rows = true);
// Takes the status of a statement that ran, with what the server had to say beside it.
bool statement_done(OB_OBJECT_BASE* transaction, const db::Outcome&);

// Null, with the reason in the status fields, when the object isn't connected.
Transaction* rtdb_transaction_resolve(ObThis*, OB_OBJECT_BASE* transaction);

}  // namespace kx
