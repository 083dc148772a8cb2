// The source of a pipeline: its statement, the retrieval arguments that take the place of ":NAME" in it, and what can
// be found out about its result.
#pragma once
#include "features/pipeline/tables.h"

namespace kx::pipeline {

// The value of a retrieval argument, or the items of an array.
using Argument = std::vector<OwnedValue>;
// An argument from what a person has typed. An empty text is null, and the items of an array are separated by blanks or
// commas.
Argument parse_argument(std::u16string_view text, const Parameter&);

// The statement with the arguments in place of ":NAME". A value that has no form in its text has a marker there.
struct BoundStatement {
  std::u16string text;
  std::vector<db::Value> values;   // of the markers
  std::vector<OwnedValue> owners;  // of their texts
};
BoundStatement bind_arguments(db::Connection&, const Definition&, std::span<const Argument>);
bool calls_procedure(std::u16string_view statement);  // "execute NAME ...", or "2 execute ..." for its second result
// A query for the same rows, in the same order, with the moments of some columns as the clocks of UTC show them.
std::u16string rows_in_utc(db::Connection&, std::u16string_view query, const std::vector<bool>& columns);
// Throws when there is no result.
db::StatementPtr open_result(db::Connection&, std::u16string_view statement, std::span<const db::Value> values = {});

// ---- For those who make definitions (analysis.cpp)

// Fills in the source table and the name of the key from the statement and its parameters.
void analyse_source(db::Connection&, Definition&);
void find_keys(db::Connection&, Definition&);  // only the source's key
// Fills in the destination from a table that exists; it has no columns when there is none.
void read_destination(db::Connection&, std::u16string_view table, Definition&);

}  // namespace kx::pipeline
