// The connected transaction objects of a session, and the status fields.
#pragma once
#include <list>

#include "platform/db/pool.h"
#include "runtime/model/feature.h"
#include "runtime/sql/host.h"
#include "runtime/sql/sql.h"

namespace kx {

enum class Declared : uint8_t { cursor, procedure };

// An open cursor or a procedure that was executed.
struct OpenStatement {
  std::u16string name;
  uint32_t identity = 0;  // of its declaration
  Declared kind = Declared::cursor;
  const struct Frame* opener = nullptr;  // the frame in which it was opened
  db::StatementPtr result;               // null when there is none (any more)
  size_t columns = 0;                    // that a FETCH must have
  // What the last FETCH wanted: its variables and their types. The next FETCH fills both anew; they stay only so that
  // it needn't ask for memory again.
  std::vector<OutputVariable> outputs;
  std::vector<db::Type> types;
};

// A connected transaction object.
struct Transaction {
  OBDATA object;  // doesn't keep the object alive: when that ends, it disconnects
  db::ConnectionPtr connection;
  bool autocommit = false;
  // A script has turned it on since the object was connected, perhaps in a call that only ends its work as a whole.
  bool wants_autocommit = false;
  bool pooled = false;  // the connection goes back to the pool
  uint32_t handle = 0;  // of the database library's own connection, once a script has asked for it
  // Whether the work has ended that was open when the outermost script began; null if there was none.
  std::shared_ptr<const bool> end_of_earlier_work;
  std::list<OpenStatement> statements;
  std::vector<std::weak_ptr<ConnectionUser>> users;  // are told before the connection ends
};

// What a person is to be told when a transaction has ended, or the event.
struct Untold {
  std::shared_ptr<const bool> end;
  size_t depth;  // how many events wait for a window or the like, with the one in which this has happened
  std::function<void()> tell;
};

struct SqlState : FeatureState {
  void application_ends(ObThis* s) override { disconnect_transactions(s); }  // shared objects may still need the pool
  void run_ends(ObThis* s) override { rtdb_disconnect_all(s); }
  std::list<Transaction> transactions;
  std::vector<Untold> untold;
  std::shared_ptr<db::Pool> pool;  // null but in the application's first session, whose pool all others use
  bool failed = false;             // an operation has failed
  bool lacks_connection = false;   // a connection wasn't there, or couldn't be made
  bool committed = false;          // work was committed, since begin_database_work()
};

// Sets the status fields of a transaction object. A negative `code` is a failure.
void rtdb_set_status(OB_OBJECT_BASE* transaction, int32_t code, int32_t server_code, int64_t rows,
                     std::u16string_view text);
void rtdb_set_status(OB_OBJECT_BASE* transaction, int32_t code, int message);
// Tells the script, through the status fields, that a statement has failed or wasn't run at all. Answers
// script_goes_on.
int32_t refuse_statement(OB_OBJECT_BASE* transaction, int message);
// Puts the outcome of an operation into the status fields; false when it failed, or found no row. Without `with_rows`,
// the number of rows becomes 0.
bool rtdb_take_status(OB_OBJECT_BASE* transaction, const db::Outcome&, bool with_rows = true);
// The same for a statement that ran, with the text that the server has returned beside the status.
bool statement_done(OB_OBJECT_BASE* transaction, const db::Outcome&);

// The connection of a transaction object. Null, with the reason in the status fields, when the object isn't connected.
Transaction* rtdb_transaction_resolve(ObThis*, OB_OBJECT_BASE* transaction);

}  // namespace kx
