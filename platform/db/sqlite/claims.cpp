#include "platform/db/sqlite/claims.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "platform/text/text.h"

namespace kx::db::sqlite {
namespace {

// The file for a table, such as "shop.db-pipeline-item". Empty for tables that only this connection has.
std::string path_for(Connection& connection, const TableName& table) {
  const std::u16string schema = table.owner.empty() ? u"main" : table.owner;
  const Value name = std::u16string_view(schema);
  StatementPtr found;
  connection.execute(u"select file from pragma_database_list where lower(name) = lower(?)", {&name, 1}, &found);
  if (!found) return {};
  found->bind(std::vector{Type::text});
  if (!found->fetch().ok() || is_null(found->row()[0])) return {};
  const std::string database = to_utf8(std::get<std::u16string_view>(found->row()[0]));
  if (database.empty()) return {};
  constexpr size_t longest = 100;  // bytes; two long names may share a file, and keep each other out
  std::string stem = to_utf8(to_lower(table.name)).substr(0, longest);
  std::ranges::replace(stem, '/', '_');
  return database + "-pipeline-" + stem;
}

// Whoever may write into the database may lock the file, too.
FileDescriptor open_claim(const std::string& path) {
  FileDescriptor file(::open(path.c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0666));
  struct stat database;
  if (file && ::stat(path.substr(0, path.rfind("-pipeline-")).c_str(), &database) == 0)
    ::fchmod(file.get(), database.st_mode & 0666);
  return file;
}

}  // namespace

Claims::Claim::~Claim() {
  const bool is_last = ::flock(file.get(), LOCK_EX | LOCK_NB) == 0;
  if (is_last) ::unlink(path.c_str());
}

bool Claims::take(Connection& connection, const TableName& table, bool alone) {
  const std::string path = path_for(connection, table);
  while (!path.empty()) {
    FileDescriptor file = open_claim(path);
    if (!file) break;
    if (::flock(file.get(), (alone ? LOCK_EX : LOCK_SH) | LOCK_NB) != 0 && errno == EWOULDBLOCK) return false;
    struct stat status;
    const bool was_deleted = ::fstat(file.get(), &status) == 0 && status.st_nlink == 0;  // by the one who had it before
    if (was_deleted) continue;
    claims_.emplace_back(table, path, std::move(file));
    break;
  }
  return true;
}

void Claims::drop(const TableName& table) {
  const auto claim = std::ranges::find(claims_, table, &Claim::table);
  if (claim != claims_.end()) claims_.erase(claim);
}

}  // namespace kx::db::sqlite
