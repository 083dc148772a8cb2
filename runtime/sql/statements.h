// Shared by the statements that read rows.
#pragma once
#include "runtime/sql/transactions.h"

namespace kx {

// The kinds in which the variables want their values; `types` only lends its memory.
void rtdb_bind_types(db::Statement&, std::span<const OutputVariable>, std::vector<db::Type>& types);

// What a statement works on.
struct SqlSource {
  OB_OBJECT_BASE* object = nullptr;    // the transaction object
  Transaction* transaction = nullptr;  // null: the statement ends here, with `go_on`
  int32_t go_on = script_goes_on;
};
SqlSource transaction_of(ObThis*, OB_OBJECT_BASE* transaction);
SqlSource staged_transaction(ObThis*, OB_OBJECT_BASE* staging);

// Runs the statement and sets the status fields; false when it failed.
bool rtdb_run_statement(const SqlSource&, std::u16string_view text, Inputs, db::StatementPtr* result = nullptr);

// The open cursor or procedure; null, and the reason in the status fields, when it isn't open.
OpenStatement* rtdb_find_statement(const SqlSource&, const Compiled& cursor, bool cursor_expected);
// Whether a cursor or procedure can be opened; else the status fields say why not.
bool still_closed(const SqlSource&, const Compiled& cursor, bool procedure);
void rtdb_open_statement(const SqlSource&, const Compiled& cursor, std::u16string_view text, Inputs, bool procedure,
                         bool dynamic);
// Whether the database can fetch in that direction; else the status fields say no.
bool rtdb_fetch_supported(const SqlSource&, const SqlRecord& fetch);
int32_t rtdb_fetch_row(ObThis*, const SqlSource&, OpenStatement&, const SqlRecord& fetch);

}  // namespace kx
