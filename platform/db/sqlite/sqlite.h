// The embedded database: its connection and statements.
#pragma once
#include <sqlite3.h>

#include <chrono>
#include <map>

#include "platform/db/rows.h"
#include "platform/db/sqlite/claims.h"
#include "platform/db/sqlite/numeric_columns.h"
#include "platform/db/sqlite/rules.h"

namespace kx::db {

// A text from SQLite, which gives null where there is none.
inline std::u16string text16(const void* text) {
  if (!text) return {};
  return static_cast<const char16_t*>(text);
}

// Makes `like` ignore letter case in every alphabet (like.cpp).
void make_like_ignore_case(sqlite3* database);

struct Finalize {
  void operator()(sqlite3_stmt* handle) const { sqlite3_finalize(handle); }
};

// A statement ready to run, and what has been found out about it.
struct Prepared {
  std::u16string text;
  std::unique_ptr<sqlite3_stmt, Finalize> handle;
  std::vector<int> places;         // which value each marker takes, from 0
  std::vector<bool> divided;       // for each marker (divided_markers)
  std::vector<std::string> texts;  // for each marker: its text or date, which SQLite reads from here
  bool large = false;              // the values are too large to be kept until the next use
  bool reads = false;              // changes nothing
  bool counts = false;             // inserts, updates or deletes rows
  bool stands_alone = false;       // belongs to no transaction
  bool rolls_back = false;         // undoes the transaction, or what was done since a savepoint
  bool reads_fractions = false;    // reads a column that may hold them: after 2 can come 2.5
  bool has_row_id = false;         // one more column at the end tells the id of the row, in `table`
  std::optional<bool> has_totals;  // a cursor reads count(*) or the like, not rows; no value: not found out yet
  TableName table;                 // the table that an UPDATE or DELETE changes, or that a cursor reads
  std::vector<Column> columns;     // of the result; described again when `version` has changed
  int version = -1;                // how often SQLite has prepared the statement anew, since tables had changed
};

class SqliteConnection;

// A statement that gives rows.
class SqliteStatement final : public Statement {
 public:
  // A statement that scrolls keeps all rows that it has read.
  SqliteStatement(SqliteConnection& connection, std::unique_ptr<Prepared> prepared, bool scrolls);
  ~SqliteStatement() override { close(); }
  const Outcome& fetch(Direction direction) override;

  bool start();  // reads ahead to the first row; false when that failed
  void read_ahead() override { keep_rows(SIZE_MAX); }
  void keep_rows(size_t rows);  // reads until so many rows are kept, where no later change can reach them
  void close();

  // The present id of the row that WHERE CURRENT OF means. There is none when the cursor stands on no row with an id,
  // and after WHERE CURRENT OF has deleted the row.
  std::optional<int64_t> current_row() const;
  const TableName& table() const { return prepared_->table; }
  // WHERE CURRENT OF has changed the row, which has this id now. No value: the row was deleted.
  void set_current_row(std::optional<int64_t> new_id) { new_ids_[row_id_] = new_id; }

 private:
  bool step();                                 // false at the end, or after an error that `failure_` tells
  Type type_of_first_value(int column) const;  // the column's type, if none is declared: that of its first row's value
  static Value take_bytes(sqlite3_value* source, std::u16string& buffer);
  // Reads the row on which the database stands, with the values as they are stored.
  void take_row(std::vector<Value>& row, std::vector<std::u16string>& buffers);
  const Outcome& scroll(Direction direction);
  const Outcome& deliver_kept();  // the next row of `kept_`
  const Outcome& deliver();       // the row that was just read, in the types that the caller wants
  const Outcome& end();           // tells that there is no row, or why none could be read

  SqliteConnection* connection_;  // null once this result or the connection is closed
  std::unique_ptr<Prepared> prepared_;
  const bool scrolls_;
  bool ready_ = false;            // the database stands on a row that was not delivered yet
  bool done_ = false;             // the database has no further row, or has failed to read it
  Outcome failure_;               // what ended the rows, when it was an error
  KeptRows kept_;                 // rows read ahead; when scrolling, all rows that were read
  std::vector<uint64_t> places_;  // when scrolling: where in `kept_` each row begins
  size_t position_ = 0;           // when scrolling: the number of the last row delivered, from 1; 0 before all rows
  int64_t row_id_ = 0;            // the id with which the row delivered last was read
  bool on_row_ = false;           // false before the first row and at the end, and on a row of a view, which has no id
  // The new ids of rows that WHERE CURRENT OF has changed, by the ids with which the rows were read. A row without a
  // new id was deleted.
  std::map<int64_t, std::optional<int64_t>> new_ids_;
  std::vector<std::u16string> buffers_;  // the texts and blobs of the row delivered last
};

class SqliteConnection final : public Connection {
 public:
  static ConnectionPtr open(const Settings& settings, Outcome& outcome);
  ~SqliteConnection() override;
  bool alive() override { return true; }
  // SQLite's codes are negative in an outcome (fail_here).
  bool out_of_order() override { return lost_ || sqlite::is_out_of_order(-outcome_.code); }
  std::u16string file() override;
  void* native_handle() override { return database_; }

  const Outcome& begin() override;
  const Outcome& commit() override;
  const Outcome& rollback() override;

  const Outcome& execute(std::u16string_view text, std::span<const Value> values, StatementPtr* result) override;
  const Outcome& open_cursor(std::u16string_view name, std::u16string_view text, std::span<const Value> values,
                             StatementPtr& result) override;
  const Outcome& execute_at(Statement& cursor, std::u16string_view text, std::span<const Value> values) override;
  const Outcome& execute_procedure(std::u16string_view, std::span<const Value>, StatementPtr&) override;
  const Outcome& call(std::u16string_view, std::span<Argument>, Argument*) override;
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override;

  std::u16string refusal(const Value& value) override;
  std::u16string text_condition(std::u16string_view name, const Column& column) override {
    return sqlite::text_condition(name, column);
  }
  std::u16string spelling(std::u16string_view name) override { return sqlite::spelling(name); }
  bool has_literal(const Value& value, std::u16string_view statement) override {
    return sqlite::has_literal(value, statement) && Connection::has_literal(value, statement);
  }
  Syntax syntax(std::u16string_view) override { return {.bracketed_names = true}; }
  std::u16string literal(const Value& value) override;

  const std::vector<TypeEntry>& types() override { return sqlite::types(); }
  std::optional<TableName> find_table(const TableName& name) override { return sqlite::find_table(*this, name); }
  const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) override;
  const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) override;
  bool rewrites_rows(const TableName& table) override { return sqlite::rewrites_rows(*this, table); }
  // The rows of a view aren't counted, but returned.
  Writing writing(const TableName& table) override {
    const Returning each = {.works = true, .needed = rewrites_rows(table)};
    return {each, each, each};
  }
  Type type_of_values(const Column& column) override;
  std::u16string row_id(const TableName& table) override {
    std::vector<Column> columns;
    const bool has_one = describe(u"select _rowid_ from " + table_text(table), columns).ok();
    return has_one && !columns[0].table.empty() ? u"_rowid_" : u"";  // that of a view belongs to no table
  }
  const Outcome& check_emptying(const TableName& table) override {
    outcome_ = sqlite::check_emptying(*this, table);
    return outcome_;
  }
  const Outcome& check_drop(const TableName& table) override {
    outcome_ = sqlite::check_drop(*this, table);
    return outcome_;
  }
  const Outcome& rename_tables(std::span<const Renaming> renamings) override {
    outcome_ = sqlite::rename_tables(*this, renamings);
    return outcome_;
  }

 private:
  friend class SqliteStatement;
  bool is_keyword(std::u16string_view name) override;
  SqliteConnection(const Settings& settings, sqlite3* database);
  bool keep_others_out(const TableName& table, bool alone) override { return claims_.take(*this, table, alone); }
  void let_others_in(const TableName& table, bool, bool) override { claims_.drop(table); }
  std::unique_ptr<Prepared> prepare(std::u16string_view text);  // null: the outcome says why
  std::unique_ptr<Prepared> prepare_cursor(std::u16string_view text);
  // `conditions_end`: where ORDER BY, LIMIT and the like begin in the text, or its end.
  bool has_totals(std::u16string_view text, size_t conditions_end);
  void release(std::unique_ptr<Prepared> prepared);  // gives it back to `cache_`
  void describe_columns(Prepared& prepared);
  bool reads_fractions();  // whether one of `reads_` may hold fractions
  // `copy`: blobs are needed after the call.
  bool bind(Prepared& prepared, std::span<const Value> values, bool copy);
  static int bind_value(Prepared& prepared, int marker, Value value, bool copy);
  const Outcome& run(std::unique_ptr<Prepared> prepared, std::span<const Value> values, StatementPtr* result,
                     bool scrolls = false);
  const Outcome& run_plain(const char* text);
  const Outcome& fail_here();  // with the database's own code and message
  // Whether SQLite's own transaction is open. It begins with the first change, and until it ends, SQLite's "autocommit"
  // is off.
  bool is_writing() const { return !sqlite3_get_autocommit(database_); }
  bool has_changes() const override { return is_writing(); }
  static int wait_for_others(void* connection, int times);  // 0: long enough
  void let_others_write();                                  // before a new transaction
  bool prepare_change(const Prepared& prepared);  // readies the connection for a statement that may change something

  // A column that a statement uses.
  struct Read {
    std::string database;
    std::string table;
    std::string column;
  };
  // While SQLite prepares a statement, it calls this for each thing that the statement will do, and asks whether that
  // is allowed.
  static int note_use(void* connection, int action, const char* table, const char* column, const char* database,
                      const char*);

  sqlite3* database_;
  using Clock = std::chrono::steady_clock;
  Clock::time_point waits_since_;  // for a lock of another connection
  Clock::time_point written_at_;   // when our last change or transaction has ended
  Clock::time_point free_at_;      // when others could last write
  StatementCache<Prepared> cache_;
  sqlite::NumericColumns numeric_columns_;
  sqlite::Claims claims_;
  std::vector<SqliteStatement*> open_;  // the statements that may still read rows
  std::vector<Read> reads_;             // the columns that the statement being prepared uses
  TableName changes_;                   // the table that the statement being prepared changes
};

}  // namespace kx::db
