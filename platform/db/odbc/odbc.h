// Server databases, through the ODBC driver of each. OdbcConnection does what the standard says; a server that needs
// something else has a class of its own in servers/. Slots and statements are in statement.cpp, connections in
// connection.cpp, catalog.cpp and procedure.cpp.
#pragma once
#include <deque>
#include <list>
#include <map>

#include "platform/db/driver.h"
#include "platform/db/odbc/link.h"
#include "platform/db/rows.h"

namespace kx::db {

// The one of three words that suits the moment: for a date, for a time, or for both.
inline std::u16string word_for(const DateTime& moment, const char16_t* date, const char16_t* time,
                               const char16_t* both) {
  if (!moment.has_time()) return date;
  if (!moment.has_date()) return time;
  return both;
}

// Room for one value: on its way to the server, or a column of a result that the driver puts here.
struct Slot {
  SQLSMALLINT kind = 0;  // SQL_C_..., the form that the value has here
  SQLLEN length = 0;     // in bytes, or SQL_NULL_DATA
  bool bound = false;    // the driver fills it by itself with each row
  union {
    int64_t whole;
    double real;
    SQL_TIMESTAMP_STRUCT moment;
    SQL_DATE_STRUCT date;
  };
  Type kind_of_moment = Type::none;  // what to make of a text that is a date or time
  bool is_single = false;            // the double comes from a column of 32 bits
  bool is_uuid = false;              // drivers write it in capitals, and all others in small letters
  std::u16string text;               // texts in UTF-16 or UTF-8, and blobs
  std::u16string decoded;            // a text that came as UTF-8
  std::string encoded;               // a text that goes as UTF-8

  // What the driver must know of a value for a marker.
  struct Parameter {
    SQLSMALLINT type = 0;        // SQL_..., the server's type
    SQLULEN size = 0;            // in characters, digits or bytes
    SQLSMALLINT digits = 0;      // after the point
    const void* data = nullptr;  // in the slot, or where the value itself borrows its text or bytes
  };
  Parameter set(const Value& value, bool narrow);  // narrow: texts go as UTF-8
  Parameter set_moment(const DateTime& value, bool narrow);

  // Columns count from 0.
  void bind(SQLHSTMT handle, size_t column);  // tells the driver to fill the slot by itself
  bool get(SQLHSTMT handle, size_t column);   // asks for a column that isn't bound
  bool value(Value& value);                   // what the slot holds; false for an impossible date
  // The moment before or after all others, for which a driver has invented a date in the text of this bound slot.
  std::optional<DateTime> infinity(SQLHSTMT handle, size_t column) const;

  // Whether its length can vary.
  bool varies() const { return kind == SQL_C_WCHAR || kind == SQL_C_CHAR || kind == SQL_C_BINARY; }
  // Where the driver writes, and how many bytes fit there.
  void* place() {
    if (varies()) return text.data();
    return &whole;
  }
  SQLLEN room() const { return varies() ? SQLLEN(text.size() * 2) : SQLLEN(sizeof moment); }
};

// A statement ready to run, and what is known of it.
struct OdbcPrepared {
  explicit OdbcPrepared(const Link& link, std::u16string_view text = {}) : text(text), handle(link.handle()) {}
  // Of one that never ran, PostgreSQL's driver frees what it knows of the columns only when it is closed.
  ~OdbcPrepared() { SQLFreeStmt(handle, SQL_CLOSE); }
  std::u16string text;  // by which the cache finds it; empty: it isn't kept for another use
  OdbcHandle<SQL_HANDLE_STMT> handle;
  bool ran = false;
  bool several = true;      // there may be more results than one
  bool counts = false;      // it inserts, updates or deletes rows
  bool named = false;       // it has a name as a cursor, for WHERE CURRENT OF
  bool found_none = false;  // a change that gives rows has found none at its last run, so there is no cursor to read
  std::vector<Slot> parameters;
  std::vector<Slot> slots;  // of the columns; the driver writes into those that are bound
  std::vector<Column> columns;
};

class OdbcConnection;

// A statement that gives rows. They come from the driver as they are fetched, or were all read before (`keep_results`).
class OdbcStatement final : public Statement {
 public:
  OdbcStatement(OdbcConnection& connection, std::unique_ptr<OdbcPrepared> prepared);
  ~OdbcStatement() override { close(); }
  const Outcome& fetch(Direction direction) override;
  bool next_result() override;
  bool keep_results();  // reads all results, which frees the link; false when the statement then fails
  void close();
  // Null when the cursor stands on no row.
  SQLHSTMT handle_on_row() const { return prepared_ && on_row_ ? SQLHSTMT(prepared_->handle) : nullptr; }

 private:
  struct Kept {  // a result that was read to its end
    std::vector<Column> columns;
    KeptRows rows;
  };
  const Outcome& read_row(Direction direction);  // as the driver gives it
  void note_misfit(size_t column, Type wanted);
  const Outcome& read_kept_row(Direction direction);
  void begin_result(std::vector<Column> columns);
  void release();  // gives the prepared statement back to the connection

  OdbcConnection* connection_;              // null once the connection is gone
  std::unique_ptr<OdbcPrepared> prepared_;  // null when the results are kept
  std::list<Kept> kept_;                    // the result at hand and those that follow
  std::vector<std::u16string> buffers_;     // by column: texts that were made of other values
  bool on_row_ = false;
};

class OdbcConnection : public Connection {
 public:
  OdbcConnection(const Settings& settings, std::unique_ptr<Link> link);
  ~OdbcConnection() override;
  virtual bool set_up() { return true; }  // false: the outcome says why
  bool alive() override;
  bool out_of_order() override { return was_short_of_room() || Connection::out_of_order(); }
  bool is_broken() const override { return link_broken_; }
  void* native_handle() override { return link_->handle(); }
  bool has_changes() const override { return changed_; }

  const Outcome& begin() override;
  const Outcome& commit() override { return end_transaction(SQL_COMMIT); }
  const Outcome& rollback() override { return end_transaction(SQL_ROLLBACK); }

  const Outcome& execute(std::u16string_view text, std::span<const Value> values = {},
                         StatementPtr* result = nullptr) override;
  const Outcome& open_cursor(std::u16string_view name, std::u16string_view text, std::span<const Value> values,
                             StatementPtr& result) override;
  const Outcome& execute_at(Statement& cursor, std::u16string_view text, std::span<const Value> values) override;
  const Outcome& execute_procedure(std::u16string_view text, std::span<const Value> values,
                                   StatementPtr& result) override;
  const Outcome& call(std::u16string_view name, std::span<Argument> arguments, Argument* result) override;
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override;

  std::u16string refusal(const Value& value) override;
  Syntax syntax(std::u16string_view text) override;  // how the server reads this text; it is asked only if that matters
  std::u16string literal(const Value& value) override;
  std::u16string stored_name(std::u16string_view name) override;
  const std::vector<TypeEntry>& types() override;
  std::optional<TableName> find_table(const TableName& name) override;
  const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) override;
  const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) override;

 protected:
  friend class OdbcStatement;

  // ---- Where servers differ

  // What a server and its driver do. The constructors of the classes in servers/ say it.
  struct Manners {
    bool rereads = false;        // a text that was too long for its buffer can be asked for again
    bool keeps_columns = false;  // a prepared statement fails when its result has other columns than last time
    // Guesses the types of columns by the first values that a statement gives, and never looks again.
    bool guesses_types = false;
    bool keeps_results = false;   // the link takes no statement while a procedure has results left
    bool hides_begin = false;     // a procedure or a setting can leave a transaction open
    bool takes_zeros = false;     // texts can have the character 0
    size_t most_values = 32'767;  // of one statement, by ODBC's own count; more are written into its text
    bool types_texts = false;     // reads '5' as a number where it needs one
    // When a cursor is closed on a lost link, the driver forgets the transaction, and would say that it is committed.
    bool forgets_work = false;
    // Gives invented dates in place of infinity and of years beyond 9999; the latter can be told from its text.
    bool invents_dates = false;
  } manners_;
  // Before each statement: readies the link for it. False after a failure.
  virtual bool make_ready(std::u16string_view text);
  // Why the statement can't have this value for a marker; "" when it can.
  virtual std::u16string refusal_in(std::u16string_view /*statement*/, size_t /*marker*/, const Value& value) {
    return refusal(value);
  }
  // After a failure within a transaction: whether the server has undone all of it.
  virtual bool gave_up(const Diagnostic& failure);
  // Whether the last statement has failed since the server had no room: it may succeed later. The standard has a class
  // of states for a lack of disk space, memory and the like.
  virtual bool was_short_of_room() const {
    return outcome_.has_failed() && outcome_.message.starts_with(u"SQLSTATE = 53");
  }
  // Before a commit: false when the server would only pretend to commit.
  virtual bool can_commit() { return true; }
  // After a rollback: false when something that was written may still be there.
  virtual bool undoes_all() { return true; }
  // Whether a statement commits what was written before it.
  virtual bool commits_first(std::u16string_view text);
  virtual bool runs_unprepared(std::u16string_view /*text*/) { return false; }
  virtual bool may_give_several_results(std::u16string_view /*text*/) { return true; }
  // Whether the server has refused the last statement, although its driver tells a success with a notice.
  virtual bool hides_error() { return false; }
  // A statement that was prepared earlier has failed, but a new one would run.
  virtual bool is_outdated(std::u16string_view /*text*/, const Outcome&) { return false; }
  // The text that runs with these values, if it is another one. `scrolls`: as a cursor that can scroll.
  virtual std::optional<std::u16string> adapt(std::u16string_view /*text*/, std::span<const Value>, bool /*scrolls*/) {
    return {};
  }
  virtual Slot::Parameter set_parameter(Slot& slot, const Value& value) { return slot.set(value, link_->narrow()); }
  // Corrects what the driver has said about a column of a result or, without a statement, of a table.
  virtual void refine(Column&, SQLHSTMT, size_t /*column*/) {}
  virtual SQLSMALLINT c_type_of(const Column& column);
  // Turned on while the driver reads rows for a named cursor. If the driver fetched several rows at once, the server
  // would take the last of them for the current row.
  virtual void read_one_by_one(bool /*on*/) {}
  // `call_text` gives the statement that calls a procedure or, with `gives_value`, a function. For one of the
  // arguments, `argument_type` gives the server's type (SQL_...), and `argument_marker` what stands for the argument in
  // the statement.
  virtual std::u16string call_text(std::u16string_view name, std::u16string_view arguments, bool gives_value);
  virtual SQLSMALLINT argument_type(Type, SQLSMALLINT usual) { return usual; }
  // Which way each argument goes (SQL_PARAM_...), for each procedure of the name. None if the server doesn't tell.
  using ArgumentModes = std::vector<std::vector<int>>;
  virtual ArgumentModes find_argument_modes(std::u16string_view name);
  virtual std::u16string_view argument_marker(const Argument&) { return u"?"; }
  virtual void forget_catalog();  // tables or procedures may have changed

  // ---- For the classes in servers/ to use

  static Type type_of(int sql_type);
  // A column of the row at hand, as a text or a number; "" or 0 when it holds something else.
  static std::u16string_view text_at(const Statement& statement, size_t column);
  static int64_t number_at(const Statement& statement, size_t column);
  // The first value that a statement of our own gives; nothing when it fails. The outcome and the transaction stay as
  // they are.
  std::optional<std::u16string> ask(std::u16string_view text);
  const Outcome& run_directly(std::u16string_view text);  // runs a statement that gives no rows
  void forget_statement(std::u16string_view text) { cache_.take(text); }
  bool takes_backslashes();  // as the beginning of an escape; that can change with each statement
  bool is_keyword(std::u16string_view name) override;

  std::unique_ptr<Link> link_;
  // A statement such as "begin" has begun a transaction, which the driver doesn't know of.
  bool begun_by_statement_ = false;
  bool fetched_ = false;  // rows were fetched since the last statement; PostgreSQL's driver then forgets its savepoint
  bool changed_ = false;  // see has_changes()
  bool failed_ = false;   // something in this transaction has failed
  // The server's own words in small letters, each between two blanks. Empty where they aren't known.
  std::u16string keywords_;

 private:
  void learn();                                                  // what the server can do
  const Outcome& end_transaction(SQLSMALLINT how);               // SQL_COMMIT or SQL_ROLLBACK
  const Outcome& fail_here(SQLSMALLINT kind, SQLHANDLE handle);  // with the server's own code and message
  const Outcome& fail_here(const OdbcPrepared& prepared) { return fail_here(SQL_HANDLE_STMT, prepared.handle); }
  void take_notices(SQLHSTMT handle);  // into the outcome's return text

  // When one of these gives false or null, the outcome says why. `cursor` is a name for WHERE CURRENT OF.
  bool admit(std::u16string_view text, std::span<const Value> values);  // whether the statement may be sent at all
  std::unique_ptr<OdbcPrepared> prepare(std::u16string_view text, bool scrolls, std::u16string_view cursor);
  void release(std::unique_ptr<OdbcPrepared> prepared);
  const Outcome& run(std::u16string_view text, std::span<const Value> values, StatementPtr* result,
                     bool scrolls = false, std::u16string_view cursor = {});
  bool bind(OdbcPrepared& prepared, std::span<const Value> values);
  const Outcome& finish(std::unique_ptr<OdbcPrepared> prepared, SQLRETURN answer, StatementPtr* result);
  std::u16string write_values(std::u16string_view text, std::vector<Value>& values, std::deque<std::u16string>& texts);
  bool bind_argument(const OdbcPrepared& prepared, size_t number, Slot& slot, const Argument& given, int mode);
  bool take_argument(Slot& slot, Argument& argument);
  StatementPtr catalog(const std::function<SQLRETURN(SQLHSTMT)>& request);
  void describe_columns(OdbcPrepared& prepared);
  void bind_columns(OdbcPrepared& prepared);

  StatementCache<OdbcPrepared> cache_;
  std::vector<OdbcStatement*> open_;                    // the open statements, which must hear when the connection ends
  std::vector<TypeEntry> types_;                        // empty until somebody asks for them
  std::map<std::u16string, ArgumentModes> procedures_;  // by name, as far as they are known
  std::vector<Slot> called_;                            // the arguments of the last procedure, and its result
  std::deque<std::u16string> called_texts_;             // texts that these arguments borrow
  bool manual_ = false;  // the driver leaves a transaction open until it is told to commit
  bool link_broken_ = false;
  bool static_cursors_ = false;           // the driver has cursors that can scroll, in a copy of the result
  bool one_at_a_time_ = false;            // the link takes one open statement, unless its cursor is static
  bool free_columns_ = false;             // bound columns and others can stand in any order
  SQLUINTEGER name_case_ = SQL_IC_MIXED;  // how the server stores names that were written without delimiters
};

// A server that has a class of its own.
struct Server {
  std::u16string_view name;                                     // as its driver calls it
  std::u16string_view driver;                                   // what the name of that driver's file has in it
  bool narrow = false;                                          // its driver takes texts as UTF-8 (link.h)
  void (*complete)(std::u16string& connection_text) = nullptr;  // adds what the driver needs to be told
  std::unique_ptr<OdbcConnection> (*make)(const Settings&, std::unique_ptr<Link>) = nullptr;
};
extern const Server postgres_server, mariadb_server, sqlite_server;

template <class Class>
std::unique_ptr<OdbcConnection> make_connection(const Settings& settings, std::unique_ptr<Link> link) {
  return std::make_unique<Class>(settings, std::move(link));
}

// The message for a failure: its state and texts. `first` gets the first diagnostic of the driver.
std::u16string failure_text(const Link& link, SQLSMALLINT kind, SQLHANDLE handle, Diagnostic& first);

}  // namespace kx::db
