// Shared by the statements that read rows.
#pragma once
#include "runtime/sql/transactions.h"

namespace kx {

// The kinds in which the variables want their values; `types` only lends its memory.
void ask_for(db::Statement&, std::span<const OutputVariable>, std::vector<db::Type>& types);

// What a cursor statement works on.
struct CursorSource {
  OB_OBJECT_BASE* object = nullptr;      // the transaction object
  Transaction* transaction = nullptr;    // null: the statement ends here, with `go_on`
  int32_t go_on = 1;
};
CursorSource transaction_of(ObThis*, OB_OBJECT_BASE* transaction);
CursorSource staged_transaction(ObThis*, OB_OBJECT_BASE* staging);

// Null, and the reason in the status fields, when it isn't open.
OpenStatement* find_open(const CursorSource&, const Compiled& cursor, bool cursor_expected);
// Whether it can be opened; else the status fields say why not.
bool still_closed(const CursorSource&, const Compiled& cursor, bool procedure);
void open_statement(const CursorSource&, const Compiled& cursor, std::u16string_view text, const Inputs&,
                    bool procedure, bool dynamic);
// Whether the database can go there; else the status fields say no.
bool direction_supported(const CursorSource&, const SqlRecord& fetch);
int32_t fetch_row(ObThis*, const CursorSource&, OpenStatement&, const SqlRecord& fetch);

}  // namespace kx
