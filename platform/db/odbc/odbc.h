// Server databases, through the ODBC driver of each.
#pragma once
#include <sql.h>
#include <sqlext.h>

#include <deque>
#include <functional>
#include <map>

#include "platform/db/driver.h"

namespace kx::db {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
inline SQLWCHAR* wide(const char16_t* text) { return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text)); }

// An environment, connection or statement of the driver manager.
template <SQLSMALLINT Kind>
class OdbcHandle {
 public:
  explicit OdbcHandle(SQLHANDLE parent) {
    if (!SQL_SUCCEEDED(SQLAllocHandle(Kind, parent, &handle_))) handle_ = nullptr;
  }
  ~OdbcHandle() {
    if (handle_) SQLFreeHandle(Kind, handle_);
  }
  OdbcHandle(const OdbcHandle&) = delete;
  OdbcHandle& operator=(const OdbcHandle&) = delete;
  operator SQLHANDLE() const { return handle_; }

 private:
  SQLHANDLE handle_ = nullptr;
};

// Room for a value on its way to the server, or for the place where the driver leaves a column.
struct Slot {
  SQLSMALLINT kind = 0;  // SQL_C_...
  SQLLEN length = 0;     // in bytes, or SQL_NULL_DATA
  bool bound = false;    // the driver fills it by itself with each row
  union {
    int64_t whole;
    double real;
    SQL_TIMESTAMP_STRUCT moment;
    SQL_DATE_STRUCT date;
  };
  std::u16string text;  // texts, and bytes

  // Takes the value, or its address, and tells the server's type for it.
  struct Parameter {
    SQLSMALLINT type = 0;
    SQLULEN size = 0;
    SQLSMALLINT digits = 0;
    const void* data = nullptr;
  };
  Parameter set(const Value& value);
  Parameter set_moment(const DateTime& value);
  void bind(SQLHSTMT handle, size_t column);
  void* place() { return kind == SQL_C_WCHAR || kind == SQL_C_BINARY ? static_cast<void*>(text.data()) : &whole; }
  SQLLEN room() const { return kind == SQL_C_WCHAR || kind == SQL_C_BINARY ? SQLLEN(text.size() * 2) : 0; }
  bool value(Value& value) const;  // false for an impossible date
};

struct OdbcPrepared {
  OdbcPrepared(SQLHDBC connection, std::u16string_view text) : text(text), handle(connection) {}
  std::u16string text;
  OdbcHandle<SQL_HANDLE_STMT> handle;
  bool ran = false;
  std::vector<Slot> parameters;
  std::vector<Slot> slots;  // of the columns, as long as the driver knows them
  std::vector<Column> columns;
};

// What the server's catalog says about a procedure.
struct Procedure {
  std::vector<std::vector<int>> modes;  // of the arguments (SQL_PARAM_...), for each procedure of the name
  bool plain_call = false;              // it is run with CALL alone
};

class OdbcConnection;

class OdbcStatement final : public Statement {
 public:
  OdbcStatement(OdbcConnection& connection, std::unique_ptr<OdbcPrepared> prepared);
  ~OdbcStatement() override { close(); }
  const Outcome& fetch(Direction direction) override;
  bool next_result() override;
  void close();
  SQLHSTMT handle_on_row() const { return connection_ && on_row_ ? SQLHSTMT(prepared_->handle) : nullptr; }

 private:
  bool get_long(size_t column);

  OdbcConnection* connection_;  // null once it is gone
  std::unique_ptr<OdbcPrepared> prepared_;
  std::vector<std::u16string> buffers_;
  bool several_results_ = false;
  bool on_row_ = false;
};

class OdbcConnection final : public Connection {
 public:
  static ConnectionPtr open(const Settings& settings, Outcome& outcome);
  ~OdbcConnection() override;
  bool alive() override;
  void* native_handle() override { return link_; }

  const Outcome& begin() override;
  const Outcome& commit() override { return end_transaction(SQL_COMMIT); }
  const Outcome& rollback() override { return end_transaction(SQL_ROLLBACK); }

  const Outcome& execute(std::u16string_view text, std::span<const Value> values, StatementPtr* result) override;
  const Outcome& open_cursor(std::u16string_view name, std::u16string_view text, std::span<const Value> values,
                             StatementPtr& result) override;
  const Outcome& execute_at(Statement& cursor, std::u16string_view text, std::span<const Value> values) override;
  const Outcome& execute_procedure(std::u16string_view text, std::span<const Value> values,
                                   StatementPtr& result) override;
  const Outcome& call(std::u16string_view name, std::span<Argument> arguments, Argument* result) override;
  const Outcome& describe(std::u16string_view text, std::vector<Column>& columns) override;

  std::u16string literal(const Value& value) override;
  std::u16string stored_name(std::u16string_view name) override;
  const std::vector<TypeEntry>& types() override;
  std::optional<TableName> find_table(const TableName& name) override;
  const Outcome& table_columns(const TableName& table, std::vector<Column>& columns) override;
  const Outcome& key_columns(const TableName& table, std::vector<std::u16string>& names) override;

 private:
  friend class OdbcStatement;
  explicit OdbcConnection(const Settings& settings);
  void learn();  // what the server can do
  SQLUINTEGER info(SQLUSMALLINT what) const;
  std::u16string info_text(SQLUSMALLINT what) const;

  const Outcome& end_transaction(SQLSMALLINT how);
  const Outcome& fail_here(SQLSMALLINT kind, SQLHANDLE handle);  // with the server's own code and message
  const Outcome& fail_here(const OdbcPrepared& prepared) { return fail_here(SQL_HANDLE_STMT, prepared.handle); }
  void take_notices(SQLHSTMT handle);  // into the outcome's return text

  // null: the outcome says why
  std::unique_ptr<OdbcPrepared> prepare(std::u16string_view text, bool scrolls, std::u16string_view cursor = {});
  bool set_mode();  // whether the driver commits by itself
  void release(std::unique_ptr<OdbcPrepared> prepared);
  const Outcome& run(std::unique_ptr<OdbcPrepared> prepared, std::span<const Value> values, StatementPtr* result);
  const Outcome& finish(std::unique_ptr<OdbcPrepared> prepared, SQLRETURN answer, StatementPtr* result);
  void describe_columns(OdbcPrepared& prepared);
  void bind_columns(OdbcPrepared& prepared);
  const Procedure& find_procedure(std::u16string_view name);

  OdbcHandle<SQL_HANDLE_ENV> environment_{SQL_NULL_HANDLE};
  OdbcHandle<SQL_HANDLE_DBC> link_;
  StatementCache<OdbcPrepared> cache_;
  std::vector<OdbcStatement*> open_;
  std::vector<TypeEntry> types_;
  std::map<std::u16string, Procedure, std::less<>> procedures_;
  std::vector<Slot> called_;  // what the last procedure gave back
  std::deque<std::u16string> called_texts_;
  std::optional<bool> escapes_;  // whether a backslash in a text begins an escape, once that matters
  bool postgres_ = false;
  bool manual_ = false;  // the driver waits for commits
  bool failed_ = false;  // something in this transaction
  bool begun_ = false;   // a statement has begun a transaction of its own
  bool static_cursors_ = false;
  bool one_at_a_time_ = false;  // unless its cursor is static
  bool free_columns_ = false;   // columns can be asked for in any order, bound ones too
  SQLUINTEGER name_case_ = SQL_IC_MIXED;
};

}  // namespace kx::db
