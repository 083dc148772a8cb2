// Server databases: connecting, transactions, running statements.
#include <algorithm>
#include <cstring>
#include <utility>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// A value of a connection text, in braces when it needs them.
void append_attribute(std::u16string& text, std::u16string_view key, std::u16string_view value) {
  if (value.empty()) return;
  if (!text.empty() && text.back() != u';') text += u';';
  text.append(key) += u'=';
  const bool braces = value.find_first_of(u"[]{}(),;?*=!@ ") != value.npos;
  if (braces) text += u'{';
  for (const char16_t c : value) text.append(c == u'}' && braces ? 2 : 1, c);
  if (braces) text += u'}';
}

// `connectstring` in `dbparm` says it all; else `servername` is the data source, or `database` when it stands alone.
void write_connection_text(const Settings& settings, std::u16string& text) {
  std::u16string given = option(settings.dbparm, u"connectstring").value_or(u"");
  text.reserve(2 * (given.size() + settings.database.size() + settings.logpass.size() + settings.dbpass.size()) + 500 +
               2 * (settings.servername.size() + settings.userid.size() + settings.logid.size()));
  text = given;
  if (!given.empty()) explicit_bzero(given.data(), given.size() * 2);
  if (text.empty()) {
    const bool alone = settings.servername.empty();
    append_attribute(text, u"DSN", alone ? settings.database : settings.servername);
    if (!alone) append_attribute(text, u"Database", settings.database);
  }
  append_attribute(text, u"UID", settings.logid.empty() ? settings.userid : settings.logid);
  append_attribute(text, u"PWD", settings.logpass.empty() ? settings.dbpass : settings.logpass);
}

// How much a transaction is kept from others: SQL's own words or their initials. 0 for any other text.
SQLULEN isolation(std::u16string_view lock) {
  static constexpr std::pair<std::u16string_view, SQLULEN> levels[] = {
      {u"ru", SQL_TXN_READ_UNCOMMITTED}, {u"read uncommitted", SQL_TXN_READ_UNCOMMITTED},
      {u"rc", SQL_TXN_READ_COMMITTED},   {u"read committed", SQL_TXN_READ_COMMITTED},
      {u"rr", SQL_TXN_REPEATABLE_READ},  {u"repeatable read", SQL_TXN_REPEATABLE_READ},
      {u"s", SQL_TXN_SERIALIZABLE},      {u"serializable", SQL_TXN_SERIALIZABLE}};
  for (const auto& [name, level] : levels) {
    if (same_name(lock, name)) return level;
  }
  return 0;
}

}  // namespace

OdbcConnection::OdbcConnection(const Settings& settings)
    : Connection(settings),
      link_((SQLSetEnvAttr(environment_, SQL_ATTR_ODBC_VERSION, reinterpret_cast<void*>(SQL_OV_ODBC3), 0),
             environment_)) {
  if (!link_) throw std::bad_alloc();
}

ConnectionPtr OdbcConnection::open(const Settings& settings, Outcome& outcome) {
  std::unique_ptr<OdbcConnection> connection(new OdbcConnection(settings));
  const SQLULEN level = isolation(settings.lock);
  if (!level && !settings.lock.empty()) {
    outcome = connection->fail(code_refused, u"The lock must be \"read uncommitted\", \"read committed\", \"repeatable "
                                             u"read\" or \"serializable\"");
    return nullptr;
  }
  SQLSetConnectAttr(connection->link_, SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<void*>(30), 0);
  std::u16string text;
  write_connection_text(settings, text);
  const SQLRETURN answer = SQLDriverConnectW(connection->link_, nullptr, wide(text.data()), SQLSMALLINT(text.size()),
                                             nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
  explicit_bzero(text.data(), text.size() * 2);
  if (!SQL_SUCCEEDED(answer)) {
    outcome = connection->fail_here(SQL_HANDLE_DBC, connection->link_);
    return nullptr;
  }
  connection->learn();
  if (level &&
      !SQL_SUCCEEDED(SQLSetConnectAttr(connection->link_, SQL_ATTR_TXN_ISOLATION, reinterpret_cast<void*>(level), 0))) {
    outcome = connection->fail_here(SQL_HANDLE_DBC, connection->link_);
    return nullptr;
  }
  outcome = connection->succeed();
  return connection;
}

OdbcConnection::~OdbcConnection() {
  while (!open_.empty()) open_.back()->close();
  cache_.clear();
  if (manual_) SQLEndTran(SQL_HANDLE_DBC, link_, SQL_ROLLBACK);
  SQLDisconnect(link_);
}

SQLUINTEGER OdbcConnection::info(SQLUSMALLINT what) const {
  SQLUINTEGER answer = 0;  // some answers have 16 bits
  SQLGetInfo(link_, what, &answer, sizeof answer, nullptr);
  return answer;
}

std::u16string OdbcConnection::info_text(SQLUSMALLINT what) const {
  char16_t text[256] = {};
  SQLGetInfoW(link_, what, text, sizeof text, nullptr);
  return text;
}

void OdbcConnection::learn() {
  postgres_ = same_name(info_text(SQL_DBMS_NAME), u"PostgreSQL");
  name_case_ = info(SQL_IDENTIFIER_CASE);
  static_cursors_ = info(SQL_SCROLL_OPTIONS) & SQL_SO_STATIC;
  one_at_a_time_ = info(SQL_MAX_CONCURRENT_ACTIVITIES) == 1;
  constexpr SQLUINTEGER free = SQL_GD_ANY_COLUMN | SQL_GD_BOUND;
  free_columns_ = (info(SQL_GETDATA_EXTENSIONS) & free) == free;
  if (const auto quote = info_text(SQL_IDENTIFIER_QUOTE_CHAR); !quote.empty() && quote != u" ") delimiter_ = quote[0];
  capabilities_.fetch_first = capabilities_.fetch_last = capabilities_.fetch_prior = static_cursors_;
  capabilities_.positioned = info(SQL_POSITIONED_STATEMENTS) != 0 || is_on(settings_.dbparm, u"positioned");
  capabilities_.procedures = info_text(SQL_PROCEDURES) == u"Y";
  capabilities_.blob_arguments = true;
  capabilities_.array_arguments = postgres_;  // there is no form that all servers know
  capabilities_.transactional_ddl = info(SQL_TXN_CAPABLE) == SQL_TC_ALL;
  capabilities_.primary_keys = true;
  capabilities_.owners = info(SQL_SCHEMA_USAGE) != 0;
  set_dbparm(settings_.dbparm);
}

bool OdbcConnection::alive() {
  SQLUINTEGER dead = SQL_CD_FALSE;
  const Outcome before = outcome_;
  execute(u"select 1", {}, nullptr);  // whether the server likes it doesn't matter
  SQLGetConnectAttr(link_, SQL_ATTR_CONNECTION_DEAD, &dead, sizeof dead, nullptr);
  const bool lost = dead == SQL_CD_TRUE || outcome_.message.starts_with(u"SQLSTATE = 08");
  outcome_ = before;
  return !lost;
}

// ---- What the server says

const Outcome& OdbcConnection::fail_here(SQLSMALLINT kind, SQLHANDLE handle) {
  std::u16string message;
  SQLINTEGER code = 0;
  failed_ = true;
  for (SQLSMALLINT i = 1; i <= 20; i++) {
    char16_t state[6] = {}, text[4000] = {};
    SQLINTEGER native = 0;
    const SQLRETURN more = SQLGetDiagRecW(kind, handle, i, wide(state), &native, wide(text), std::size(text), nullptr);
    if (!SQL_SUCCEEDED(more)) break;
    if (i == 1) code = native, message = u"SQLSTATE = " + std::u16string(state);
    message.append(u"\n").append(text);
  }
  return fail(code, message.empty() ? u"The database driver gives no reason" : std::move(message));
}

void OdbcConnection::take_notices(SQLHSTMT handle) {
  char16_t state[6] = {}, text[4000] = {};
  SQLINTEGER native = 0;
  for (SQLSMALLINT i = 1; SQL_SUCCEEDED(
           SQLGetDiagRecW(SQL_HANDLE_STMT, handle, i, wide(state), &native, wide(text), std::size(text), nullptr));
       i++) {
    // Other states tell of the driver's dealings, not of the server's words.
    if (std::u16string_view(state) != u"00000" && std::u16string_view(state) != u"01000") continue;
    if (!outcome_.return_text.empty()) outcome_.return_text += u"\n";
    outcome_.return_text += text;
  }
}

// ---- Transactions

const Outcome& OdbcConnection::begin() {
  if (!in_transaction_) failed_ = false;
  in_transaction_ = true;
  return succeed();
}

const Outcome& OdbcConnection::end_transaction(SQLSMALLINT how) {
  if (std::exchange(begun_, false) && !manual_) {  // the driver would do nothing, successfully
    in_transaction_ = false;
    return execute(how == SQL_COMMIT ? u"commit" : u"rollback", {}, nullptr);
  }
  // This server confirms the commit of a transaction that an error has ended, although it undoes it.
  const bool ended = in_transaction_ && manual_ && how == SQL_COMMIT && postgres_ && failed_ &&
                     !execute(u"select 1", {}, nullptr).ok();
  const bool nothing_ran = !in_transaction_ || !manual_;
  in_transaction_ = false;
  if (nothing_ran) return succeed();
  if (ended) {
    const Outcome reason = outcome_;
    SQLEndTran(SQL_HANDLE_DBC, link_, SQL_ROLLBACK);
    return outcome_ = reason;
  }
  if (SQL_SUCCEEDED(SQLEndTran(SQL_HANDLE_DBC, link_, how))) return succeed();
  fail_here(SQL_HANDLE_DBC, link_);
  SQLEndTran(SQL_HANDLE_DBC, link_, SQL_ROLLBACK);
  return outcome_;
}

// ---- Statements

bool OdbcConnection::set_mode() {
  if (manual_ == in_transaction_) return true;
  const auto mode = in_transaction_ ? SQL_AUTOCOMMIT_OFF : SQL_AUTOCOMMIT_ON;
  if (!SQL_SUCCEEDED(SQLSetConnectAttr(link_, SQL_ATTR_AUTOCOMMIT, reinterpret_cast<void*>(mode), 0))) {
    return fail_here(SQL_HANDLE_DBC, link_), false;
  }
  manual_ = in_transaction_;
  return true;
}

std::unique_ptr<OdbcPrepared> OdbcConnection::prepare(std::u16string_view text, bool scrolls,
                                                      std::u16string_view cursor) {
  if (!set_mode()) return nullptr;
  const bool plain = !scrolls && cursor.empty();
  if (plain) {
    if (auto known = cache_.take(text)) return known;
  }
  auto prepared = std::make_unique<OdbcPrepared>(link_, text);
  if (!prepared->handle) {
    fail_here(SQL_HANDLE_DBC, link_);
    return nullptr;
  }
  if (scrolls || one_at_a_time_) {
    SQLSetStmtAttr(prepared->handle, SQL_ATTR_CURSOR_TYPE, reinterpret_cast<void*>(SQL_CURSOR_STATIC), 0);
  }
  if (!cursor.empty()) SQLSetCursorNameW(prepared->handle, wide(cursor.data()), SQLSMALLINT(cursor.size()));
  if (!SQL_SUCCEEDED(SQLPrepareW(prepared->handle, wide(text.data()), SQLINTEGER(text.size())))) {
    fail_here(*prepared);
    return nullptr;
  }
  if (!plain) prepared->text.clear();  // is not for others
  return prepared;
}

void OdbcConnection::release(std::unique_ptr<OdbcPrepared> prepared) {
  SQLFreeStmt(prepared->handle, SQL_CLOSE);
  for (Slot& slot : prepared->slots) {
    if (!slot.bound && slot.text.size() > 10'000) slot.text = std::u16string();
  }
  if (!prepared->text.empty()) cache_.give(std::move(prepared));
}

const Outcome& OdbcConnection::run(std::unique_ptr<OdbcPrepared> prepared, std::span<const Value> values,
                                   StatementPtr* result) {
  if (!prepared) return outcome_;
  // The driver still knows where the values of the last run were.
  if (values.size() < prepared->parameters.size()) SQLFreeStmt(prepared->handle, SQL_RESET_PARAMS);
  prepared->parameters.resize(values.size());
  for (size_t i = 0; i < values.size(); i++) {
    Slot& slot = prepared->parameters[i];
    const Slot::Parameter to = slot.set(values[i]);
    if (!SQL_SUCCEEDED(SQLBindParameter(prepared->handle, SQLUSMALLINT(i + 1), SQL_PARAM_INPUT, slot.kind, to.type,
                                        to.size, to.digits, const_cast<void*>(to.data),
                                        std::max<SQLLEN>(slot.length, 0), &slot.length))) {
      return fail_here(*prepared);
    }
  }
  const SQLRETURN answer = SQLExecute(prepared->handle);
  const std::u16string text = prepared->ran ? prepared->text : u"";
  prepared->ran = true;
  finish(std::move(prepared), answer, result);
  // The server refuses a kept plan whose tables have changed since, before it does anything.
  const bool outdated = postgres_ && !text.empty() && outcome_.message.starts_with(u"SQLSTATE = 0A000");
  return outdated ? run(prepare(text, false), values, result) : outcome_;
}

const Outcome& OdbcConnection::finish(std::unique_ptr<OdbcPrepared> prepared, SQLRETURN answer, StatementPtr* result) {
  SQLSMALLINT columns = 0;
  SQLLEN rows = 0;
  succeed();
  for (bool first = true;; first = false) {
    if (!SQL_SUCCEEDED(answer) && answer != SQL_NO_DATA) {
      return fail_here(*prepared);  // the statement isn't kept: its plan may be what is wrong
    }
    if (answer == SQL_SUCCESS_WITH_INFO) take_notices(prepared->handle);
    if (answer == SQL_NO_DATA && !first) break;
    SQLNumResultCols(prepared->handle, &columns);
    if (columns > 0) break;
    if (first) SQLRowCount(prepared->handle, &rows);
    answer = SQLMoreResults(prepared->handle);  // a later statement of the text may have rows, or an error
  }
  outcome_.rows = columns > 0 ? 0 : std::max<SQLLEN>(rows, 0);
  if (columns > 0 && result) {
    if (prepared->slots.empty()) {
      describe_columns(*prepared);
      bind_columns(*prepared);
    }
    *result = std::make_unique<OdbcStatement>(*this, std::move(prepared));
  } else {
    release(std::move(prepared));
  }
  return outcome_;
}

const Outcome& OdbcConnection::execute(std::u16string_view text, std::span<const Value> values, StatementPtr* result) {
  if (result) result->reset();
  Token word;
  if (!Tokens(text).next(word)) return fail(code_refused, u"There is no statement to run");
  // This server's driver keeps its own savepoints in step with these only when they are not prepared.
  for (const auto* control : {u"begin", u"start", u"savepoint", u"release", u"rollback", u"commit"}) {
    if (!postgres_ || !word.is(control)) continue;
    if (!set_mode()) return outcome_;
    begun_ |= word.is(u"begin") || word.is(u"start");
    auto direct = std::make_unique<OdbcPrepared>(link_, u"");
    const SQLRETURN answer = SQLExecDirectW(direct->handle, wide(text.data()), SQLINTEGER(text.size()));
    return finish(std::move(direct), answer, result);
  }
  for (const auto* change : {u"create", u"alter", u"drop"}) {
    if (!word.is(change)) continue;
    cache_.clear();  // plans of old tables
    procedures_.clear();
  }
  return run(prepare(text, false), values, result);
}

const Outcome& OdbcConnection::open_cursor(std::u16string_view name, std::u16string_view text,
                                           std::span<const Value> values, StatementPtr& result) {
  result.reset();
  return run(prepare(text, static_cursors_, capabilities_.positioned ? name : u""), values, &result);
}

const Outcome& OdbcConnection::execute_at(Statement& cursor, std::u16string_view text, std::span<const Value> values) {
  auto* statement = dynamic_cast<OdbcStatement*>(&cursor);
  char16_t name[130] = {};
  if (!statement || !statement->handle_on_row() ||
      !SQL_SUCCEEDED(SQLGetCursorNameW(statement->handle_on_row(), wide(name), std::size(name), nullptr))) {
    return fail(code_refused, u"The cursor stands on no row");
  }
  const std::u16string here = positioned_text(text, u"current of " + quote_name(name));
  if (here.empty()) return fail(code_refused, u"A positioned statement has no condition of its own");
  return run(prepare(here, false), values, nullptr);
}

const Outcome& OdbcConnection::describe(std::u16string_view text, std::vector<Column>& columns) {
  columns.clear();
  auto prepared = prepare(text, false);
  if (!prepared) return outcome_;
  SQLSMALLINT count = 0;
  if (!SQL_SUCCEEDED(SQLNumResultCols(prepared->handle, &count))) return fail_here(*prepared);
  describe_columns(*prepared);
  columns = prepared->columns;
  release(std::move(prepared));
  return succeed();
}

}  // namespace kx::db

extern "C" kx::db::Connection* kx_db_connect(const kx::db::Settings& settings, kx::db::Outcome& outcome) {
  return kx::db::OdbcConnection::open(settings, outcome).release();
}
