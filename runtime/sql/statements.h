// The steps that SQL statements share: finding the transaction, running a text, opening a cursor and fetching its rows.
#pragma once
#include "runtime/sql/transactions.h"

namespace kx {

// Tells the database in which types the variables want the values of a row. `types` is only working space. A caller
// that fetches many rows keeps it, so that its memory needn't be allocated for each row.
void rtdb_bind_types(db::Statement&, std::span<const OutputVariable>, std::vector<db::Type>& types);

// The transaction that a statement works on (cursors.cpp).
struct SqlSource {
  OB_OBJECT_BASE* object = nullptr;    // the script's transaction object
  Transaction* transaction = nullptr;  // null when it isn't connected: the statement has to end, and answers `go_on`
  int32_t go_on = script_goes_on;
};
SqlSource transaction_of(ObThis*, OB_OBJECT_BASE* transaction);
// The transaction for which a dynamic staging area was prepared.
SqlSource staged_transaction(ObThis*, OB_OBJECT_BASE* staging);

// Runs the statement and sets the status fields; false when it failed.
bool rtdb_run_statement(const SqlSource&, std::u16string_view text, Inputs, db::StatementPtr* result = nullptr);

// ---- cursors.cpp

// The open cursor or procedure; null, and the reason in the status fields, when it isn't open. The kind only chooses
// the words for that.
OpenStatement* rtdb_find_statement(const SqlSource&, const Compiled& cursor, Declared);
// Whether a cursor or procedure can be opened; else the status fields say why not.
bool check_closed(const SqlSource&, const Compiled& cursor, Declared);
// Runs the text of a cursor or procedure, and keeps its result for fetching. A dynamic cursor also stays open when its
// statement has changed rows and gives none.
void rtdb_open_statement(const SqlSource&, const Compiled& cursor, std::u16string_view text, Inputs, Declared,
                         bool dynamic);
// Whether the database can fetch in the direction that the statement wants; else the status fields say why not.
bool rtdb_fetch_supported(const SqlSource&, const SqlRecord& fetch);
// Fetches a row into the variables in `outputs` of the open statement.
int32_t rtdb_fetch_row(ObThis*, const SqlSource&, OpenStatement&, const SqlRecord& fetch);

}  // namespace kx
