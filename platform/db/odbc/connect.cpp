// Server databases: finding out which server it is, and connecting as that server needs it. A `Link` is the driver's
// connection to the server. The `Connection` that callers get works with a link.
#include <algorithm>
#include <cstring>

#include "platform/db/odbc/odbc.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

const Server any_server{.make = make_connection<OdbcConnection>};  // a server without a class of its own
const Server* const known_servers[] = {&postgres_server, &mariadb_server, &sqlite_server};

// The value stands in braces when it needs them. PostgreSQL's driver only takes them off a password, so any other value
// has them where it would else be cut, and its rest become an attribute of its own.
void append_attribute(std::u16string& text, std::u16string_view key, std::u16string_view value) {
  if (value.empty()) return;
  if (!text.empty() && text.back() != u';') text += u';';
  text.append(key) += u'=';
  const bool needs_braces = key == u"PWD" ? value.find_first_of(u"[]{}(),;?*=!@ %+") != value.npos
                                          : value[0] == u'{' || value.find(u';') != value.npos;
  if (needs_braces) text += u'{';
  for (const char16_t c : value) {
    if (c == u'}' && needs_braces) text += c;  // doubled
    text += c;
  }
  if (needs_braces) text += u'}';
}

// The text begins with `connectstring` in `dbparm`. Without one, `servername` is the data source, or `database` when it
// stands alone.
void write_connection_text(const Settings& settings, std::u16string& text) {
  std::u16string given = option(settings.dbparm, u"connectstring").value_or(u"");
  // Growing would leave pieces of a password behind.
  const size_t longest = given.size() + settings.database.size() + settings.servername.size() + settings.userid.size() +
                         settings.logid.size() + settings.logpass.size() + settings.dbpass.size();
  text.reserve(2 * longest + 500);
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

// The isolation level for SQL's own words or their initials, which say how much a transaction is kept from others. 0
// for any other text.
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

// Most connection texts name the driver, which tells the server. Otherwise this answers `any_server`, and only the
// first link can tell which server it is.
const Server& guess_server(const Settings& settings) {
  std::u16string text = option(settings.dbparm, u"connectstring").value_or(u"");
  lower_in_place(text);
  const size_t start = std::min(text.find(u"driver="), text.size());  // the end when there is none
  const std::u16string driver = text.substr(start, text.find(u';', start) - start);
  explicit_bzero(text.data(), text.size() * 2);
  for (const Server* server : known_servers) {
    const bool is_named =
        driver.find(server->driver) != driver.npos || driver.find(to_lower(server->name)) != driver.npos;
    if (is_named) return *server;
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

// Always null, so that callers can return it in place of a link.
std::unique_ptr<Link> failure(const Link& link, Outcome& outcome) {
  Diagnostic first;
  outcome.message = failure_text(link, SQL_HANDLE_DBC, link.handle(), first);
  const bool lacks_driver = first.state == u"IM002" || first.text.find(u"Can't open lib") != first.text.npos;
  if (lacks_driver)
    outcome.message += u"\nThe driver of a server is a package of its own: Debian has odbc-postgresql and odbc-mariadb";
  outcome.status = Outcome::failed;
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
  if (!connected) return failure(*link, outcome);
  return link;
}

ConnectionPtr refuse(Outcome& outcome, std::u16string message) {
  outcome = {.status = Outcome::failed, .code = code_refused, .message = std::move(message)};
  return nullptr;
}

// ---- Sessions that are kept from files and libraries
// A connection text can name a library to run and files to make, and some drivers take a file's path for the database.
// So such a session can only name data sources that were set up on this machine, and a value can't begin an attribute
// of its own.

bool stays_a_value(std::u16string_view text) {
  return std::ranges::none_of(text, [](char16_t c) { return c < u' ' || c == u';'; });
}

std::u16string why_refused(const Settings& settings) {
  if (!option(settings.dbparm, u"connectstring").value_or(u"").empty())
    return u"A secured session has no connectstring: it takes data sources by their names";
  const std::u16string_view source = settings.servername.empty() ? settings.database : settings.servername;
  if (!stays_a_value(source) || !Link(/*narrow=*/false).knows_source(source))
    return format_text(u"There is no data source \"%s\"", source);
  const std::u16string_view texts[] = {settings.userid, settings.logid, settings.dbpass, settings.logpass,
                                       settings.database};
  if (!std::ranges::all_of(texts, stays_a_value))
    return u"A secured session has no \";\" in a user, a password or a database";
  return {};
}

// The settings for the first link of such a session. Its database isn't named yet, since an unknown driver might take
// the name for the path of a file. Where there is nothing to leave out, these are the same settings, and `copy` isn't
// used.
const Settings& without_database(const Settings& settings, Settings& copy) {
  if (!settings.secured || settings.servername.empty() || settings.database.empty()) return settings;
  copy = settings;
  copy.database.clear();
  return copy;
}

// ---- Connecting

ConnectionPtr open(const Settings& settings, Outcome& outcome) {
  const SQLULEN level = isolation(settings.lock);
  if (!level && !settings.lock.empty()) {
    return refuse(
        outcome, u"The lock must be \"read uncommitted\", \"read committed\", \"repeatable read\" or \"serializable\"");
  }
  if (settings.secured) {
    std::u16string reason = why_refused(settings);
    if (!reason.empty()) return refuse(outcome, std::move(reason));
  }

  // The first link tells which server it is. If that server needs another kind of link, a second one follows.
  Settings copy;
  const Settings& first = without_database(settings, copy);
  const Server& guessed = guess_server(first);
  auto link = open_link(guessed, first, outcome);
  if (!link) return nullptr;
  const Server& server = server_behind(*link);
  const bool left_database_out = &first != &settings;
  // Through this driver, any statement could load a library or attach a file.
  if (settings.secured && &server == &sqlite_server)
    return refuse(outcome, u"A secured session reaches such a file by dbms = \"sqlite\" only");
  if (left_database_out && &server == &any_server)
    return refuse(outcome, u"In a secured session the data source itself has to name this database");
  // Links to different servers differ only in `narrow` and `complete`.
  const bool guessed_right = server.narrow == guessed.narrow && server.complete == guessed.complete;
  if (!guessed_right || left_database_out) {
    link.reset();
    link = open_link(server, settings, outcome);
    if (!link) return nullptr;
  }

  if (level) {
    const SQLRETURN set = SQLSetConnectAttr(link->handle(), SQL_ATTR_TXN_ISOLATION, reinterpret_cast<void*>(level), 0);
    if (!SQL_SUCCEEDED(set)) {
      failure(*link, outcome);
      return nullptr;
    }
  }
  auto connection = server.make(settings, std::move(link));
  if (connection->set_up()) {
    connection->take_committed();  // what sets up the connection has changed no data
    return connection;
  }
  outcome = connection->outcome();
  return nullptr;
}

}  // namespace
}  // namespace kx::db

// What db.cpp looks for in the library of a driver.
extern "C" kx::db::Connection* kx_db_connect(const kx::db::Settings& settings, kx::db::Outcome& outcome) {
  return kx::db::open(settings, outcome).release();
}
