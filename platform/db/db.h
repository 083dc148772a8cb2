// Databases: connections, statements, and the values that go in and out. Scripts connect by a transaction object, whose
// fields are the Settings here. The first word of its field `dbms` names the driver ("sqlite", "odbc"); each driver is
// a library of its own that is opened when first used.
#pragma once
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

#include "platform/date/date.h"
#include "platform/number/number.h"

namespace kx::db {

// Kinds of data. Scripts know them by these numbers, from the description of a statement (`sqlda`) and from pipelines.
enum class Type : uint8_t {
  none = 0,
  fixed_text = 1,
  text = 2,
  real64 = 3,
  decimal = 4,
  integer = 5,
  int16 = 6,
  date = 7,
  time = 8,
  datetime = 9,
  long_text = 14,
  blob = 15,
  boolean = 16,
  money = 17,
  timestamp = 18,
  uint16 = 19,
  uint32 = 20,
  real32 = 21,
  int32 = 22,
  int64 = 23
};

// A null can tell which type its variable has. On some servers the type decides what is done with the null.
struct Null {
  Null() = default;
  explicit Null(Type type) : type(type) {}
  Type type = Type::none;
};

// A value on its way to or from the database. Texts and blobs are borrowed: what goes in must live for the call, what
// comes out lives until the next operation on its statement. A date has no time, a time no date (date.h).
using Bytes = std::span<const uint8_t>;
using Value = std::variant<Null, int64_t, double, Decimal, DateTime, std::u16string_view, Bytes>;
inline bool is_null(const Value& value) { return value.index() == 0; }

// How an operation went. Every operation sets all of these fields anew.
struct Outcome {
  enum Status : int32_t { done = 0, no_row = 100, failed = -1 };  // no_row: there is none, or no more
  int32_t status = done;                                          // scripts see it as sqlcode
  // The same number as `status` or, after an error, the server's own number. That is never 0, 1, 100 or 999, which mean
  // something else to callers (error_code in driver.h).
  int32_t code = 0;
  int64_t rows = 0;            // changed or fetched
  std::u16string message;      // of an error
  std::u16string return_text;  // what the server had to say beside a success
  bool ok() const { return status == done; }
  bool has_failed() const { return status == failed; }
};

// A text that is overwritten before its memory is given back.
class Secret {
 public:
  Secret() = default;
  Secret(std::u16string_view text) { assign(text); }
  Secret(const char16_t* text) { assign(text); }
  Secret(const std::u16string& text) { assign(text); }
  Secret(const Secret& other) { assign(other); }
  Secret& operator=(const Secret& other) {
    if (this == &other) return *this;
    wipe();
    assign(other);
    return *this;
  }
  ~Secret() { wipe(); }
  operator std::u16string_view() const { return {text_.data(), text_.size()}; }
  bool empty() const { return text_.empty(); }
  size_t size() const { return text_.size(); }

 private:
  void assign(std::u16string_view text) { text_.assign(text.begin(), text.end()); }
  void wipe();
  std::vector<char16_t> text_;  // unlike a string, a vector has no short texts in the object itself
};

// What a transaction object says about its connection. The fields are called like those of the script class
// `transaction`. The login is `logid` with `logpass`; where one of them is empty, `userid` or `dbpass` takes its place.
struct Settings {
  std::u16string dbms;
  std::u16string database;
  std::u16string userid;
  std::u16string logid;
  std::u16string servername;
  std::u16string lock;  // the isolation level
  Secret dbpass;
  Secret logpass;
  Secret dbparm;                                 // options for the driver
  bool secured = false;                          // for a session that is kept from files
  bool limits_waits = false;                     // no statement waits for locks for ever
  bool operator==(const Settings& other) const;  // dbms, servername and lock in any case, the others exactly
};

// One option of `dbparm`: KEY=VALUE, separated by commas, keys in any case, values with or without quotes. A key
// without a "=" has the value `alone`.
std::optional<std::u16string> option(std::u16string_view dbparm, std::u16string_view key,
                                     std::u16string_view alone = {});
// Whether the option is there alone, or its value says yes. An unclear value is told, and means no.
bool is_on(std::u16string_view dbparm, std::u16string_view key);

// What a connection can do.
struct Capabilities {
  bool binds = true;               // false: callers are asked to write values into the text
  bool truths_are_texts = false;   // a boolean column takes '1', but not 1
  bool autocommit = true;          // each statement can be committed by itself
  bool describe = true;            // a statement's result is known before it runs
  bool describe_at_fetch = false;  // a statement's result is only known when the first row is fetched
  bool positioned = false;         // UPDATE and DELETE ... WHERE CURRENT OF
  bool fetch_first = false;
  bool fetch_last = false;
  bool fetch_prior = false;
  bool procedures = false;
  bool array_arguments = false;  // procedures take arrays
  bool blob_arguments = false;   // procedures take blobs
  bool transactional_ddl = false;
  bool primary_keys = false;  // a new table gets its key as a primary key, else as a unique index
  bool owners = false;        // table names can have an owner in front
  bool read_only = false;
  // A column holds what is put there, whatever its type: 64 bits where 32 are declared, and dates as texts of any
  // spelling.
  bool loose_types = false;
  bool batches = false;         // one INSERT of many rows is much quicker than many
  bool renames_tables = false;  // check_drop(), rename_tables() and rename_key() work
  bool zones = false;           // there are `zoned` columns, and in_utc(), from_utc() and show_utc() work
  bool reads_offsets = false;   // a `zoned` column takes 2024-05-01 10:00:00+02 for that very moment
  // A statement that fails at one of its rows keeps none of them. If false, a table can be declared to keep the rows
  // before the failure.
  bool fails_whole = true;
  bool commit_at_disconnect = false;  // callers are asked to commit open work before they disconnect
};

// A column of a result or of a table.
struct Column {
  std::u16string name;
  Type type = Type::text;
  std::u16string type_name;  // as the server calls it, "" for an expression
  int32_t type_id = 0;
  int32_t length = 0;  // in characters, digits or bytes; 0 when there is no limit
  int32_t scale = 0;
  bool nullable = true;
  bool generated = false;       // of a table: the database calculates its values, and takes no others
  bool in_key = false;          // belongs to the primary key of its table; only known of SQLite
  bool zoned = false;           // its moments come and go in the time zone of the session
  std::u16string table;         // where a result's column comes from, "" for an expression
  std::u16string owner;         // of that table
  std::u16string origin;        // its name in that table
  std::u16string default_text;  // of a table's column, as it stands in SQL
  // Of a table's column: SQL that draws the value which the next new row would get; "" if the user may not draw or
  // write it. Only known of a server on which somebody needs it (Writing::draws_keys).
  std::u16string next_value;
};

enum class Direction { next, first, last, prior };

// A statement with its results. Several statements can be open on one connection. The statement ends with this object.
class Statement {
 public:
  virtual ~Statement() = default;

  // The columns of the result at hand; none when the statement gives no rows.
  const std::vector<Column>& columns() const { return columns_; }
  // Sets the types in which the values of rows arrive from now on, by column. Without this, they have the type of their
  // column. Type::none leaves each as it is stored.
  void bind(std::span<const Type> types) { types_.assign(types.begin(), types.end()); }
  // The status is no_row before the first and after the last row. A value that doesn't fit its type is an error.
  virtual const Outcome& fetch(Direction direction = Direction::next) = 0;
  std::span<const Value> row() const { return row_; }
  // The columns of this row whose values didn't fit, by their places. `row` has null there, and the others' values, so
  // that whoever can do without these goes on with the next row.
  std::span<const size_t> misfits() const { return misfits_; }
  // Moves on to the next result of a procedure; false when there is none.
  virtual bool next_result() { return false; }
  // Takes all rows from the database now, so that the result no longer keeps other connections from writing.
  virtual void read_ahead() {}

 protected:
  std::vector<Column> columns_;
  std::vector<Type> types_;
  std::vector<Value> row_;
  std::vector<size_t> misfits_;
};
using StatementPtr = std::unique_ptr<Statement>;

// An argument or the result of a procedure.
struct Argument {
  Value value;             // what goes in; after the call, what an output argument holds, until the next operation
  Type type = Type::text;  // the type in which the result is to arrive
  bool output = false;
  std::optional<std::vector<Value>> items;  // of an array, in place of `value`
};

// What can be known of a table's row from the statement that writes it.
struct Returning {
  bool works = false;   // the server can return the row, and the user may have it
  bool needed = false;  // only so is it known which row it is now: a trigger may give it another key, say
};
struct Writing {
  Returning insert;
  Returning update;
  Returning remove;
  bool counts_removed = true;  // false: a rule or trigger may do something else with the row, which counts as none
  // A rule or trigger may put a new row elsewhere and return nothing, or the user may not see it. So its key is drawn
  // before (Column::next_value), and written with it.
  bool draws_keys = false;
  // Where a driver can't return a new row: the condition that finds it right after its INSERT.
  std::u16string last_inserted;
};

struct TableName {
  std::u16string name;
  std::u16string owner;
  bool operator==(const TableName&) const = default;
};

// A type of the server, for creating tables.
struct TypeEntry {
  std::u16string name;
  int32_t id = 0;
  Type type = Type::text;
  bool has_length = false;
  bool has_scale = false;
  std::u16string widest;  // such as "(65, 30)", for a type that is narrow when it is declared without a length
  bool zoned = false;     // as that of a Column
};

// How a server reads the text of a statement, as far as it tells where texts, names and comments end.
struct Syntax {
  bool bracketed_names = false;  // [name]; else brackets enclose the items of an array
  bool backslashes = false;      // 'it\'s'
  bool hash_comments = false;    // "#" begins a comment, and "--" only before a blank
  bool dollar_quotes = false;    // $$text$$, $tag$text$tag$ and E'it\'s'
};

// One link to a database. Used by one thread at a time. Dropping it rolls back what is open and ends its statements,
// which then only give errors. What all drivers share of it is in db.cpp, sql_text.cpp and ddl.cpp.
class Connection {
 public:
  virtual ~Connection() { transaction_ends(); }
  Connection(const Connection&) = delete;
  Connection& operator=(const Connection&) = delete;

  const Outcome& outcome() const { return outcome_; }  // of the last operation on the connection or its statements
  const Capabilities& capabilities() const { return capabilities_; }
  const Settings& settings() const { return settings_; }
  void set_dbparm(std::u16string_view dbparm);       // for what can change while connected, such as "disablebind"
  virtual bool alive() = 0;                          // asks the server
  virtual bool is_broken() const { return false; }   // it is known that no statement reaches the server any more
  virtual std::u16string file() { return {}; }       // the database's file, if it is one
  virtual void* native_handle() { return nullptr; }  // the handle of the database's own library, for extensions

  // Outside a transaction each statement is committed by itself. begin() within a transaction does nothing and
  // succeeds, and so do commit() and rollback() outside one. Once the database has given up a transaction by itself, as
  // after a deadlock, statements fail until the transaction is ended, and commit() fails.
  virtual const Outcome& begin() = 0;
  virtual const Outcome& commit() = 0;
  virtual const Outcome& rollback() = 0;
  // `undo` is called when the open transaction is rolled back, in whatever way. It isn't called after a commit whose
  // answer was lost, since the server may have committed. `undo` may not use the connection.
  void when_rolled_back(std::function<void()> undo) { undo_.push_back(std::move(undo)); }
  // Becomes true when the open transaction has ended, in whatever way, or the connection.
  std::shared_ptr<const bool> end_of_transaction();
  bool in_transaction() const { return in_transaction_; }
  bool has_lost_transaction() const { return lost_; }
  virtual bool has_changes() const { return in_transaction_; }  // the open transaction may have written something
  // Whether something has, or may have, been committed since this was asked for the last time.
  bool take_committed() { return std::exchange(committed_, false); }
  // Whether a statement has failed, since this was asked for the last time, for a reason that passes: the server had no
  // room, or had to end a deadlock. The same work may succeed later.
  bool take_passing_failure() { return std::exchange(failed_for_now_, false); }
  // After a failure: whether the next statement would fare no better, whatever its values. The link is broken, say, or
  // the transaction lost, or the file locked.
  virtual bool out_of_order() { return lost_ || !alive(); }

  // Runs a statement, once. Values take the place of its markers: "?" in their order, while ":3" and "@Parm3" stand for
  // the third value. When it fails, earlier work of the transaction stays. `result` gets the statement when it has rows
  // to give.
  virtual const Outcome& execute(std::u16string_view text, std::span<const Value> values = {},
                                 StatementPtr* result = nullptr) = 0;
  // As `execute`, for a declared cursor: it can be scrolled and named in WHERE CURRENT OF, as far as
  // `capabilities` says.
  virtual const Outcome& open_cursor(std::u16string_view name, std::u16string_view text, std::span<const Value> values,
                                     StatementPtr& result) = 0;
  // UPDATE or DELETE of the row that the cursor stands on, with or without "where current of NAME" in the text.
  virtual const Outcome& execute_at(Statement& cursor, std::u16string_view text, std::span<const Value> values) = 0;
  // "execute NAME ?, ?": a procedure that may give results.
  virtual const Outcome& execute_procedure(std::u16string_view text, std::span<const Value> values,
                                           StatementPtr& result) = 0;
  // Calls a procedure, which can have output arguments; or a function, when `result` is given.
  virtual const Outcome& call(std::u16string_view name, std::span<Argument> arguments, Argument* result = nullptr) = 0;
  bool finds(std::u16string_view query, std::span<const Value> values = {});  // whether it gives a row
  // The columns that a statement would give; it doesn't run.
  virtual const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) = 0;

  // Why the database can't take a value without changing it; "" when it can. Statements that store it fail.
  virtual std::u16string refusal(const Value& value);
  virtual Syntax syntax(std::u16string_view /*text*/) { return {}; }  // may ask the server how it reads the text
  std::vector<size_t> markers(std::u16string_view text);  // the places of those "?" that are no part of anything else
  // Writes the values into the text, in place of their markers. Blobs, and values that have no exact form in a text,
  // stay in `values`, and their markers stay in the text.
  std::u16string with_literals(std::u16string_view text, std::vector<Value>& values);
  virtual bool has_literal(const Value& value, std::u16string_view statement);  // else it stays a value

  // `literal` writes a value as it stands in SQL. `quote_name` writes a name, in the server's delimiters unless it
  // surely needs none. Names are taken as they are stored; `stored_name` says how the server stores a name that was
  // written without delimiters.
  virtual std::u16string literal(const Value& value);
  std::u16string quote_name(std::u16string_view name);
  virtual std::u16string stored_name(std::u16string_view name) { return std::u16string(name); }
  // Whether there can be two tables whose names differ in nothing but capitals.
  virtual bool tells_capitals_apart() { return stored_name(u"Aa") != u"Aa"; }
  // SQL that compares a table's column with the text for the marker "?", such as "city = ?". The case of letters and
  // accents must count. `name` is written as in SQL.
  virtual std::u16string text_condition(std::u16string_view name, const Column&) {
    return std::u16string(name).append(u" = ?");
  }
  // SQL that gives a column's value as the text in which the server itself writes it, with all that it knows of it.
  virtual std::u16string spelling(std::u16string_view name) { return std::u16string(name); }
  // Whether the clocks of the session's time zone show this moment twice, as in the night in which summer time ends. A
  // `zoned` column may then have either.
  virtual bool comes_twice(const DateTime&) { return false; }
  // False: no moment of this day comes twice. So whoever has many moments needn't ask about each of them.
  virtual bool sets_clocks(const DateTime& /*day*/) { return false; }
  // SQL that gives a moment as the clocks of UTC show it, whether it stands in a `zoned` column or is told by the
  // clocks of the session; and SQL for the way back.
  virtual std::u16string in_utc(std::u16string_view /*moment*/) { return {}; }
  virtual std::u16string from_utc(std::u16string_view /*moment*/) { return {}; }
  virtual void show_utc(bool /*on*/) {}  // while this is on, the clocks of the session are those of UTC

  // The catalog. `find_table` looks for the name as it is, then as it would be stored. When the owner has no such
  // table, or none is given, it looks where the server itself would.
  virtual const std::vector<TypeEntry>& types() = 0;  // the preferred ones first
  virtual std::optional<TableName> find_table(const TableName& name) = 0;
  virtual const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) = 0;
  // The primary key, else a unique index; none when the table has neither.
  virtual const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) = 0;
  // The type of a table's column. Where a column can be declared without one, as in SQLite, it suits all values in it.
  virtual Type type_of_values(const Column& column) { return column.type; }
  // Whether a row may differ from what was written, since the table has triggers or calculates columns, or is a view,
  // which can stand for any table. Its defaults are told by `table_columns`.
  virtual bool rewrites_rows(const TableName&) { return false; }
  virtual Writing writing(const TableName&) { return {}; }
  // A hidden column with a number for each row, which stays when others are changed; "" if the table has none.
  virtual std::u16string row_id(const TableName&) { return {}; }

  // Statements that make and drop tables. A column's type stands in `type_name`, with its length and scale beside it
  // when `types` says that it takes them. The key becomes a primary key or a unique index, by primary_keys in
  // `capabilities`.
  std::u16string table_text(const TableName& table);
  std::u16string create_table_text(const TableName& table, std::span<const Column> columns);
  std::u16string key_text(const TableName& table, std::u16string_view key_name,
                          std::span<const std::u16string> columns);

  // Fails if other tables would silently lose rows or references when all rows of this one are deleted. They can't get
  // such rows before the transaction ends.
  virtual const Outcome& check_emptying(const TableName&) { return succeed(); }
  // For putting a new table in the place of an old one, if `capabilities` says that these work. Where a transaction can
  // undo changes to tables, they need an open one.
  //
  // Fails, with the reason, if the table can't be dropped, since other tables refer to it, say.
  virtual const Outcome& check_drop(const TableName&) { return succeed(); }
  struct Renaming {
    TableName from;
    TableName to;  // of the same owner
  };
  virtual const Outcome& rename_tables(std::span<const Renaming>);  // one after the other; all or none of them
  const Outcome& exchange_tables(const TableName& table, const TableName& other);  // each gets the other's name
  // Renames a key that was made by `key_text`.
  virtual const Outcome& rename_key(const TableName& table, std::u16string_view from, std::u16string_view to,
                                    std::span<const std::u16string> columns);

  // Claims a table for work that takes several transactions, such as that of a pipeline. Only others who claim the
  // table are kept out: all of them, or those who want it `alone`. Fails while somebody has it. The claim lasts until
  // it is given up or the connection ends, also by the death of the program.
  const Outcome& claim(const TableName&, bool alone);
  // `work_is_open`: what was written in the open transaction keeps others out until that ends.
  void give_up_claim(const TableName&, bool work_is_open = false);
  void give_up_claims();

 protected:
  explicit Connection(const Settings& settings) : settings_(settings) {}
  const Outcome& succeed(int64_t rows = 0);
  const Outcome& no_row();
  const Outcome& fail(int32_t code, std::u16string message);
  // For drivers, when a transaction has ended.
  void work_is_kept() {
    undo_.clear();
    transaction_ends();
  }
  void work_is_undone() {
    for (const std::function<void()>& undo : std::exchange(undo_, {})) undo();
    transaction_ends();
  }
  bool is_work_watched() const { return !undo_.empty() || end_; }
  // Claims against other connections, as far as the database knows a way. False while another one has the table.
  virtual bool keep_others_out(const TableName&, bool /*alone*/) { return true; }
  virtual void let_others_in(const TableName&, bool /*alone*/, bool /*work_is_open*/) {}
  // Whether a name may be one of the server's own words, which it only takes in delimiters.
  virtual bool is_keyword(std::u16string_view /*name*/) { return true; }

  Outcome outcome_;
  Capabilities capabilities_;
  Settings settings_;
  bool in_transaction_ = false;
  bool lost_ = false;  // the database gave up the transaction by itself
  bool committed_ = false;
  bool failed_for_now_ = false;
  char16_t delimiter_ = u'"';  // of names; 0 for a server that knows none

 private:
  struct Claim {
    TableName table;
    bool alone;
  };
  std::vector<Claim> claims_;
  void transaction_ends();

  std::vector<std::function<void()>> undo_;
  std::shared_ptr<bool> end_;  // see end_of_transaction(); null while nobody has asked for it
};
using ConnectionPtr = std::unique_ptr<Connection>;

// Null when it fails; `outcome` then says why.
ConnectionPtr connect(const Settings& settings, Outcome& outcome);

// Adds a driver to the ones that come as libraries, or replaces one: for hosts with a database of their own.
using Driver = std::function<ConnectionPtr(const Settings&, Outcome&)>;
void add_driver(std::string_view name, Driver driver);

}  // namespace kx::db
