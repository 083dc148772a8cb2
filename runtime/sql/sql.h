// Embedded SQL: what the statements of scripts do. Their outcome goes to the fields of the transaction object; runtime
// errors are only raised for misuse. All answer 1 when the script goes on and 0 when the run is ending.
#pragma once
#include "platform/db/db.h"
#include "runtime/h/session.h"

namespace kx {

struct Transaction;         // a connected transaction object
struct SqlRecord;

// Slots of the value stack: values going in, references coming out. They stay the caller's.
using HostVariables = std::span<OT_EXPR_STACK_SLOT>;

// ---- Connections

int32_t rtdb_start(ObThis*, OB_OBJECT_BASE* transaction);        // CONNECT
int32_t rtdb_stop(ObThis*, OB_OBJECT_BASE* transaction);         // DISCONNECT
int32_t rtdb_commit(ObThis*, OB_OBJECT_BASE* transaction);
int32_t rtdb_rollback(ObThis*, OB_OBJECT_BASE* transaction);

// The connection behind a transaction object; null, with the reason in its status fields, when it isn't connected.
// It lasts until the object is disconnected.
db::Connection* rtdb_connection(ObThis*, OB_OBJECT_BASE* transaction);
// Binds a transaction object to somebody else's connection, or forgets it (null).
void rtdb_set_transaction(ObThis*, OB_OBJECT_BASE* transaction, db::Connection*, bool autocommit);
// The end of a run: what is still open is committed or rolled back as DISCONNECT does it.
void rtdb_disconnect_all(ObThis*);
// A script has set a field of a transaction object: autocommit and dbparm reach the live connection.
void FN_TransactionFieldUpdate(ObThis*, OB_OBJECT_BASE* transaction, uint32_t field);

}  // namespace kx
