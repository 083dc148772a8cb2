// Connections by ODBC. This has the handles of the driver manager, and those of its functions that take or give texts.
#pragma once
#include <sql.h>
#include <sqlext.h>

#include <string>
#include <string_view>

namespace kx::db {

static_assert(sizeof(SQLWCHAR) == sizeof(char16_t));
// A text as the functions of ODBC take it. They don't change it.
inline SQLWCHAR* wide(const char16_t* text) { return reinterpret_cast<SQLWCHAR*>(const_cast<char16_t*>(text)); }

// Owns a handle of the driver manager: for an environment, a connection or a statement.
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

// A driver can report several errors and warnings about one call. This is one of them.
struct Diagnostic {
  std::u16string state;  // five characters that mean the same with every driver
  std::u16string text;
  SQLINTEGER code = 0;  // the server's own number
};

// A connection to a server. Texts are sent as UTF-16 or, if the connection is narrow, as UTF-8. That is decided before
// it connects, and all calls keep to it: the driver manager would convert texts of the other kind itself, and lose
// letters.
class Link {
 public:
  explicit Link(bool narrow);
  ~Link() { SQLDisconnect(handle_); }
  SQLHDBC handle() const { return handle_; }
  bool narrow() const { return narrow_; }

  bool connect(std::u16string_view text);
  bool knows_source(std::u16string_view name) const;  // whether a data source of that name was set up here
  // What the driver says of itself and of the server. `what` is a question for SQLGetInfo.
  SQLUINTEGER info(SQLUSMALLINT what) const;
  std::u16string info_text(SQLUSMALLINT what) const;
  // The diagnostic with this number, from 1, about the last call with the handle. False: there is none.
  bool diagnostic(SQLSMALLINT kind, SQLHANDLE handle, int number, Diagnostic& found) const;

  SQLRETURN prepare(SQLHSTMT statement, std::u16string_view text) const;
  SQLRETURN execute(SQLHSTMT statement, std::u16string_view text) const;
  // What the driver says of a column of the result, from 0. `what` is an attribute for SQLColAttribute.
  std::u16string column_text(SQLHSTMT statement, size_t column, SQLUSMALLINT what) const;

 private:
  bool open(std::u16string_view text);

  const bool narrow_;
  OdbcHandle<SQL_HANDLE_ENV> environment_{SQL_NULL_HANDLE};
  OdbcHandle<SQL_HANDLE_DBC> handle_;
};

}  // namespace kx::db
