// SQL texts, as scripts and their users write them: the look into them that all databases share, and what the embedded
// one makes of them. The first byte says how the server reads texts.
#include <sqlite3.h>

#include "features/ravelin/sql/link.h"
#include "platform/db/driver.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "tests/fuzz/texts.h"

using namespace kx;

namespace {

void read_tokens(std::u16string_view text, db::Syntax syntax) {
  db::Tokens tokens(text, syntax);
  size_t end = 0;
  for (db::Token token; tokens.next(token); end = token.at + token.text.size())
    if (token.at < end || token.text.data() != text.data() + token.at || token.at + token.text.size() > text.size())
      __builtin_trap();
  db::Token found;
  db::Tokens(text, syntax).find(u"from", found);
  db::begins_with(text, {u"select", u"with"});
  db::positioned_text(text, u"current of c", syntax);
}

db::ConnectionPtr connect() {
  db::Outcome outcome;
  db::ConnectionPtr made = db::connect({.dbms = u"sqlite", .database = u":memory:", .secured = true}, outcome);
  made->execute(u"create table t (a integer primary key, b varchar(9), c decimal(9,2), d date)");
  made->execute(u"insert into t values (1, 'x', 1.5, '2024-02-29'), (2, null, -7, null)");
  // A statement may go on for ever.
  auto* const database = static_cast<sqlite3*>(made->native_handle());
  sqlite3_progress_handler(
      database, 20'000, [](void*) { return 1; }, nullptr);
  sqlite3_limit(database, SQLITE_LIMIT_LENGTH, 100'000);
  return made;
}

void fetch(const db::StatementPtr& result) {
  for (int rows = 0; result && rows < 20 && result->fetch().ok(); ++rows) {}
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static ObThis* const session = ob_mgr_init();
  if (!size) return 0;
  std::span<const uint8_t> input(data + 1, size - 1);
  const std::u16string text = take_text(input), more = take_text(input);
  read_tokens(text, {bool(data[0] & 1), bool(data[0] & 2), bool(data[0] & 4), bool(data[0] & 8)});

  const db::ConnectionPtr connection = connect();
  std::vector<db::Value> values = {int64_t(2), std::u16string_view(more), 0.5, db::Value(), dec_from_longlong(7)};
  values.resize(std::min(connection->markers(text).size(), values.size()));
  std::vector<db::Column> columns;
  db::StatementPtr result;
  if (data[0] & 16) connection->begin();
  connection->describe(text, columns);
  connection->open_cursor(u"c", text, values, result);
  fetch(result);
  if (result) connection->execute_at(*result, more, {});
  connection->execute(text, values, &result);
  fetch(result);
  const std::u16string written = connection->with_literals(text, values);
  connection->execute(written, values, &result);
  std::u16string error;
  ravelin::syntax_from_sql(session, *connection, text, more, error);
  return 0;
}
