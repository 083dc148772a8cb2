// The embedded database through our interface, beside SQLite's own C interface and Python's: a million rows inserted
// one by one in a transaction, then fetched one by one.
#include <sqlite3.h>

#include <cstdio>
#include <cstdlib>

#include "bench/bench.h"
#include "platform/db/db.h"

namespace {

constexpr int rows = 1'000'000;
constexpr char16_t name[] = u"Item with a name of usual length";
constexpr char plain_name[] = "Item with a name of usual length";

// The script prints seconds * 1000 as nanoseconds a row: one second for a million rows is 1000 ns
// each.
const char* python = R"(
import sqlite3, time
c = sqlite3.connect(':memory:', isolation_level=None)
c.execute('create table item (id integer, name varchar(40), price double)')
t = time.perf_counter(); c.execute('begin')
for i in range(1000000):
  c.execute('insert into item values (?, ?, ?)', (i, 'Item with a name of usual length', i * 0.5))
c.execute('commit'); a = time.perf_counter()
for id, name, price in c.execute('select id, name, price from item'): pass
print('%-40s %8.1f ns insert %8.1f ns fetch' % ('Python', (a - t) * 1000, (time.perf_counter() - a) * 1000))
)";

// The peer for both comparisons, with the same table and statements. fetch reads what the last
// insert left, so insert has to run first.
struct Plain {
  Plain() {
    sqlite3_open(":memory:", &database);
    run("create table item (id integer, name varchar(40), price double)");
  }
  ~Plain() { sqlite3_close(database); }
  void run(const char* sql) { sqlite3_exec(database, sql, nullptr, nullptr, nullptr); }
  // The rows of the round before go first, outside the timed transaction but within the timed
  // work, so the table holds exactly one million rows after each round.
  void insert() {
    run("delete from item");
    run("begin");
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, "insert into item values (?, ?, ?)", -1, &statement, nullptr);
    for (int i = 0; i < rows; i++) {
      sqlite3_bind_int64(statement, 1, i);
      // The size leaves out the closing null. SQLITE_STATIC spares SQLite a copy, which is allowed
      // because plain_name lives as long as the program.
      sqlite3_bind_text(statement, 2, plain_name, sizeof plain_name - 1, SQLITE_STATIC);
      sqlite3_bind_double(statement, 3, i * 0.5);
      sqlite3_step(statement);
      // A statement has to be reset before it can take new values and run again.
      sqlite3_reset(statement);
    }
    sqlite3_finalize(statement);
    run("commit");
  }
  void fetch() {
    sqlite3_stmt* statement;
    sqlite3_prepare_v2(database, "select id, name, price from item", -1, &statement, nullptr);
    long long sum = 0;
    while (sqlite3_step(statement) == SQLITE_ROW) {
      sum += sqlite3_column_int64(statement, 0) + (long long)(sqlite3_column_double(statement, 2));
      // The text is asked for in UTF-16, as the other side delivers it. The size is in bytes: 64 /
      // 2 - 1 = 31 is the last of the 32 letters, which holds only because no name is empty.
      const auto* text = static_cast<const char16_t*>(sqlite3_column_text16(statement, 1));
      sum += text[sqlite3_column_bytes16(statement, 1) / 2 - 1];
    }
    sqlite3_finalize(statement);
    keep(sum);
  }
  sqlite3* database = nullptr;
};

}  // namespace

int main() {
  using namespace kx::db;
  Settings settings;
  settings.dbms = u"sqlite";
  settings.database = u":memory:";
  Outcome outcome;
  const ConnectionPtr connection = connect(settings, outcome);
  if (!connection) return 1;
  connection->execute(u"create table item (id integer, name varchar(40), price double)");
  Plain plain;
  compare("insert a row", rows, [&] {
    connection->execute(u"delete from item");
    connection->begin();
    for (int i = 0; i < rows; i++) {
      const Value values[] = {int64_t(i), name, i * 0.5};
      // A failed insert ends the program, since its time would otherwise count as that of a row.
      if (!connection->execute(u"insert into item values (?, ?, ?)", values).ok()) std::abort();
    }
    connection->commit();
  }, "SQLite in C", [&] { plain.insert(); });
  // This depends on the comparison above, which leaves a million rows in each database.
  compare("fetch a row", rows, [&] {
    StatementPtr found;
    connection->execute(u"select id, name, price from item", {}, &found);
    long long sum = 0;
    while (found->fetch().ok()) {
      const auto row = found->row();
      sum += std::get<int64_t>(row[0]) + (long long)(std::get<double>(row[2]));
      sum += std::get<std::u16string_view>(row[1]).back();
    }
    keep(sum);
  }, "SQLite in C", [&] { plain.fetch(); });
  // Python writes to the same output, so what is buffered here has to go out first to keep the
  // lines in order.
  std::fflush(stdout);
  // Through the environment the script reaches Python whole: the shell expands the variable inside
  // double quotes and does not interpret the quotes in its value.
  setenv("SCRIPT", python, 1);
  return std::system("python3 -c \"$SCRIPT\"") != 0;
}
