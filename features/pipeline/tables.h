// What the names, types and initial values of a definition mean on a connection, since each server has its own rules.
#pragma once
#include <map>

#include "features/pipeline/definition.h"
#include "features/pipeline/failure.h"

namespace kx::pipeline {

// A value that owns its text or bytes.
class OwnedValue {
 public:
  OwnedValue(const db::Value& value = {});
  db::Value get() const;

 private:
  db::Value value_;  // if it is a text or bytes, the contents are in the next two members
  std::u16string text_;
  std::vector<uint8_t> bytes_;
};

// ---- Names (names.cpp)

// A part of a name, without its delimiters.
struct Name {
  std::u16string text;
  bool delimited = false;
  std::u16string stored(db::Connection&) const;  // the name that a new table or column gets on the server
};
constexpr size_t table_parts = 3;   // database, owner, table
constexpr size_t column_parts = 2;  // table, column
// Splits a name at the first points outside delimiters. The last part takes the rest.
std::vector<Name> split_name(std::u16string_view written, size_t most_parts);
inline Name column_name(const Column& column) { return split_name(column.name, column_parts).back(); }
// The name as a definition has it, with delimiters if it would else be read as another one.
std::u16string written_name(db::Connection&, std::u16string_view stored);

// While a pipeline works, a new table and its key can have other names: those that they will get, after these words.
constexpr std::u16string_view new_table_prefix = u"kx_new_";
constexpr std::u16string_view new_key_prefix = u"kx_key_";
std::u16string working_name(std::u16string_view prefix, std::u16string_view name);

// A table on a connection, whether it exists or not. The Side says whether that is the pipeline's source or its
// destination. `written` is the table's name as a definition has it.
struct Place {
  Place(db::Connection&, Side, std::u16string_view written);
  const db::Column* find(const Column&) const;  // null: the table has no such column
  std::u16string column_in_sql(db::Connection&, const Column&) const;
  Place beside(db::Connection&) const;  // for another table beside this one, with a name of the pipeline's own

  db::TableName name;
  std::u16string in_sql;  // the name with its owner, quoted as the server needs it
  bool exists = false;
  bool is_working = false;          // made by beside()
  std::vector<db::Column> columns;  // none if the table doesn't exist

 private:
  Place() = default;
  bool is_meant(db::Connection&, const db::TableName& found, const Name& written) const;
};

// ---- Types (types.cpp). A server's types are those that db::Connection::types() lists.

// The server's type for a column: the one that `dbtype` names, else the best one for its kind.
db::Column match_type(const std::vector<db::TypeEntry>&, const Column&);
// Describes a column of a result or a table as a definition does.
Column define_column(db::Connection&, const db::Column&);

db::Type fetched_as(db::Type);  // the type that values of a source column have on their way to the destination
// Whether the database keeps decimals with all their digits. SQLite keeps 15 digits, and refuses numbers with more.
bool keeps_decimals(db::Connection&);
// The number that a text stands for, unless it has more digits than a Decimal.
std::optional<Decimal> exact_decimal(std::u16string_view text);
// Whether the text begins as standard SQL writes a date, 2027-04-05, or a time, 10:15. SQLite's dates are such texts.
bool is_standard_moment(std::u16string_view text);
// Whether the column was declared without a type, as only SQLite has it: each of its values has a type of its own.
bool is_untyped(const db::Column&);
// Whether a column of the destination keeps moments with their zone.
bool is_zoned(db::Connection& destination, const Place&, const Column&);
// Whether a definition may give this type to a column of the result.
bool can_fetch(const db::Column& found, db::Type defined);

// What the clocks of a connection's time zone show. The server is asked once for each day or, on a day on which the
// clocks are set, for each quarter of an hour.
class Clocks {
 public:
  // Why it can't be known which moment is meant, since the clocks show it twice (db::Connection::comes_twice); "" if it
  // is clear.
  std::u16string doubt(db::Connection&, const DateTime& shown);
  // What they show at a moment of UTC, and the moment of UTC at which they show something. Nothing where the server
  // can't tell.
  std::optional<DateTime> shown_at(db::Connection& connection, const DateTime& utc) {
    return moved(connection, utc, ahead_of_utc_, connection.from_utc(u"moment"));
  }
  std::optional<DateTime> utc_of(db::Connection& connection, const DateTime& shown) {
    return moved(connection, shown, behind_, connection.in_utc(u"moment"));
  }

 private:
  using Offsets = std::map<int32_t, std::optional<int64_t>>;  // in seconds
  bool are_set_on(db::Connection&, const DateTime& day);
  std::optional<DateTime> moved(db::Connection&, const DateTime&, Offsets&, const std::u16string& expression);

  std::map<int32_t, bool> days_;      // whether the clocks are set around that day
  std::map<int32_t, bool> quarters_;  // whether that quarter of an hour comes twice
  Offsets ahead_of_utc_;              // by quarters of an hour
  Offsets behind_;
};

std::u16string usual_initial_value(db::Type);  // as a definition has it, such as "today"
// The value that such a text means: today's date for "today", and null for "none".
OwnedValue initial_value(std::u16string_view written, db::Type);

}  // namespace kx::pipeline
