// Server databases: finding out which server it is, and connecting as that one needs it.
#include <cstring>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

const Server any_server{.make = make_connection<OdbcConnection>};
const Server* const known_servers[] = {&postgres_server, &mariadb_server, &sqlite_server};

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

// Most connection texts tell. For the others the first link is only made to ask.
const Server& guess_server(const Settings& settings) {
  std::u16string text;
  write_connection_text(settings, text);
  lower_in_place(text);
  const size_t start = std::min(text.find(u"driver="), text.size());
  const std::u16string driver = text.substr(start, text.find(u';', start) - start);
  explicit_bzero(text.data(), text.size() * 2);
  for (const Server* server : known_servers) {
    if (driver.find(server->driver) != driver.npos || driver.find(to_lower(server->name)) != driver.npos)
      return *server;
  }
  return any_server;
}

const Server& server_behind(const Link& link) {
  const std::u16string name = link.info_text(SQL_DBMS_NAME);
  for (const Server* server : known_servers) {
    if (same_name(name, server->name)) return *server;
  }
  return any_server;
}

std::unique_ptr<Link> failure(const Link& link, Outcome& outcome) {
  Diagnostic first;
  outcome.message = failure_text(link, SQL_HANDLE_DBC, link.handle(), first);
  outcome.status = -1;
  outcome.code = error_code(first.code);
  return nullptr;
}

std::unique_ptr<Link> open_link(const Server& server, const Settings& settings, Outcome& outcome) {
  auto link = std::make_unique<Link>(server.narrow);
  std::u16string text;
  write_connection_text(settings, text);
  if (server.complete) server.complete(text);
  const bool connected = link->connect(text);
  explicit_bzero(text.data(), text.size() * 2);
  return connected ? std::move(link) : failure(*link, outcome);
}

ConnectionPtr open(const Settings& settings, Outcome& outcome) {
  const SQLULEN level = isolation(settings.lock);
  if (!level && !settings.lock.empty()) {
    outcome = {-1, code_refused, 0,
               u"The lock must be \"read uncommitted\", \"read committed\", \"repeatable read\" or \"serializable\"",
               u""};
    return nullptr;
  }
  const Server& guessed = guess_server(settings);
  auto link = open_link(guessed, settings, outcome);
  if (!link) return nullptr;
  const Server& server = server_behind(*link);
  if (server.narrow != guessed.narrow || server.complete != guessed.complete) {
    link.reset();
    if (!(link = open_link(server, settings, outcome))) return nullptr;
  }
  if (level &&
      !SQL_SUCCEEDED(SQLSetConnectAttr(link->handle(), SQL_ATTR_TXN_ISOLATION, reinterpret_cast<void*>(level), 0))) {
    return failure(*link, outcome), nullptr;
  }
  auto connection = server.make(settings, std::move(link));
  if (connection->set_up()) return connection;
  outcome = connection->outcome();
  return nullptr;
}

}  // namespace
}  // namespace kx::db

extern "C" kx::db::Connection* kx_db_connect(const kx::db::Settings& settings, kx::db::Outcome& outcome) {
  return kx::db::open(settings, outcome).release();
}
