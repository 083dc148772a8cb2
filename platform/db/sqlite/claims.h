// Claims on the tables of a database file (Connection::claim). SQLite itself can't keep a table for longer than a
// transaction. So a claimed table has a file beside the database, and whoever claims it holds a lock on that file. The
// system drops the lock of a program that has died, and the next one who claims the table takes over the file.
#pragma once
#include <list>
#include <string>

#include "platform/db/db.h"
#include "platform/file/descriptor.h"

namespace kx::db::sqlite {

class Claims {
 public:
  // False while somebody else has the table. Where such a file can't be made or locked, nobody is kept out.
  bool take(Connection&, const TableName&, bool alone);
  void drop(const TableName&);

 private:
  struct Claim {
    Claim(const TableName& table, std::string path, FileDescriptor file)
        : table(table), path(std::move(path)), file(std::move(file)) {}
    ~Claim();  // deletes the file, unless others have it, too
    const TableName table;
    const std::string path;
    const FileDescriptor file;
  };
  std::list<Claim> claims_;
};

}  // namespace kx::db::sqlite
