// Library files beside SQLite: a library of 10,000 entries, a million of them looked up and read by name.
#include <sqlite3.h>
#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <filesystem>
#include <random>

#include "platform/library/library.h"
#include "platform/text/text.h"

namespace {

constexpr int entries = 10'000, lookups = 1'000'000;

// The mean time of a call over one pass. The work gets the number of the call, so each can take
// another entry; with a count of 1 the result is the time of the whole work.
template <class Work>
double microseconds(int count, Work work) {
  const auto start = std::chrono::steady_clock::now();
  for (int i = 0; i < count; ++i) work(i);
  return std::chrono::duration<double, std::micro>(std::chrono::steady_clock::now() - start).count() / count;
}

// The ratio is ours over SQLite's, so below 1 the library took less time.
void compare(const char* name, double here, double there) {
  std::printf("%-30s %10.3f us %10.3f us %7.3f\n", name, here, there, here / there);
}

// The SQLite side. A connection keeps its select for further reads, while each write prepares its
// insert anew.
struct Database {
  explicit Database(const std::string& path) {
    sqlite3_open(path.c_str(), &connection);
    run("PRAGMA synchronous=FULL");
    // The same file is opened many times, so the table may exist already. NOCASE lets names match
    // whatever the case of their ASCII letters.
    run("CREATE TABLE IF NOT EXISTS entries (name TEXT PRIMARY KEY COLLATE NOCASE, data BLOB) WITHOUT ROWID");
  }
  ~Database() {
    // The statement goes first, because sqlite3_close refuses while one is left. If nothing was
    // read it is null, which sqlite3_finalize accepts.
    sqlite3_finalize(select);
    sqlite3_close(connection);
  }
  void run(const char* sql) { sqlite3_exec(connection, sql, nullptr, nullptr, nullptr); }
  void write(const std::string& name, const std::string& data) {
    sqlite3_stmt* insert;
    sqlite3_prepare_v2(connection, "INSERT OR REPLACE INTO entries VALUES (?, ?)", -1, &insert, nullptr);
    sqlite3_bind_text(insert, 1, name.data(), int(name.size()), SQLITE_STATIC);
    sqlite3_bind_blob(insert, 2, data.data(), int(data.size()), SQLITE_STATIC);
    sqlite3_step(insert);
    sqlite3_finalize(insert);
  }
  size_t read(const std::string& name) {
    // Prepared at the first read only, so a million lookups share it, while each short-lived
    // connection pays for its own.
    if (!select) sqlite3_prepare_v2(connection, "SELECT data FROM entries WHERE name = ?", -1, &select, nullptr);
    sqlite3_bind_text(select, 1, name.data(), int(name.size()), SQLITE_STATIC);
    sqlite3_step(select);
    const size_t size = size_t(sqlite3_column_bytes(select, 0));
    // Touching the first byte makes the content count as read. The name has to exist with data
    // that is not empty, as the pointer would be null otherwise, and the pointer is good only
    // until the reset.
    const char first = *static_cast<const char*>(sqlite3_column_blob(select, 0));
    sqlite3_reset(select);
    return size + first;
  }
  sqlite3* connection;
  sqlite3_stmt* select = nullptr;
};

}  // namespace

int main() {
  std::string folder = "/tmp/bench.XXXXXX";
  // mkdtemp writes the real name over the X letters, so it needs the string's own buffer.
  if (!mkdtemp(folder.data())) return 1;
  const std::string mine = folder + "/app.kxl", theirs = folder + "/app.db";
  std::vector<std::string> names;
  std::vector<std::u16string> wide;
  for (int i = 0; i < entries; ++i) {
    // 7919 has no factor in common with 10,000, so every number comes up once but out of order: 0,
    // 7919, 5838 and so on.
    names.push_back("w_window_" + std::to_string(i * 7919 % entries) + ".win");
    wide.push_back(kx::to_utf16(names.back()));
  }
  const std::string data(600, 'x');
  const auto bytes = std::as_bytes(std::span(data));
  std::vector<int> order(lookups);
  std::minstd_rand random(1);
  for (int& i : order) i = int(random() % entries);
  // Sums up what the reads return, so that they cannot be dropped, and makes the program fail if
  // nothing was read.
  size_t seen = 0;

  std::printf("%-30s %13s %13s %7s\n", "", "here", "SQLite", "ratio");
  kx::Library::create(mine);
  // A single call, so this is the time for all entries with one commit, from opening to closing.
  const double fill = microseconds(1, [&](int) {
    kx::Library library(mine, kx::Library::read_write);
    for (const std::u16string& name : wide) library.write(name, bytes);
    library.commit();
  });
  compare("write 10,000 entries", fill, microseconds(1, [&](int) {
            Database database(theirs);
            database.run("BEGIN");
            for (const std::string& name : names) database.write(name, data);
            database.run("COMMIT");
          }));
  const double change = microseconds(50, [&](int i) {
    kx::Library library(mine, kx::Library::read_write);
    library.write(wide[i], bytes);
    library.commit();
  });
  compare("open, change an entry, close", change,
          microseconds(50, [&](int i) { Database(theirs).write(names[i], data); }));
  const double open = microseconds(200, [&](int i) { seen += kx::Library(mine).read(wide[i]).bytes.size(); });
  compare("open, read an entry, close", open,
          microseconds(200, [&](int i) { seen += Database(theirs).read(names[i]); }));
  // Both stay open from here on, so the lookups below leave out the cost of opening.
  const kx::Library library(mine);
  Database database(theirs);
  const double read = microseconds(lookups, [&](int i) { seen += library.read(wide[order[i]]).bytes.size(); });
  const double peer = microseconds(lookups, [&](int i) { seen += database.read(names[order[i]]); });
  compare("read an entry", read, peer);
  // Finding is set against the same SQLite time as reading. The result is used unchecked because
  // every name was written above.
  compare("find an entry", microseconds(lookups, [&](int i) { seen += library.find(wide[order[i]])->length; }), peer);
  std::filesystem::remove_all(folder);
  return seen == 0;
}
