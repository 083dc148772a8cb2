// Calls of ODBC, and the settings by which the system notices that a silent connection is lost.
#include "platform/db/odbc/link.h"

#include <dlfcn.h>

#include <cstring>
#include <filesystem>
#include <map>
#include <new>

#include "platform/file/silence.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

SQLCHAR* bytes(const std::string& text) { return reinterpret_cast<SQLCHAR*>(const_cast<char*>(text.c_str())); }

// Room for a text that a driver gives, as UTF-16 or on a narrow link as UTF-8.
template <size_t Size>
struct Answer {
  char16_t room[Size] = {};
  static constexpr SQLSMALLINT units = Size - 1;  // so that a zero always stands after the text
  SQLCHAR* narrow() { return reinterpret_cast<SQLCHAR*>(room); }
  std::u16string text(bool is_narrow) const {
    if (!is_narrow) return room;
    return to_utf16(reinterpret_cast<const char*>(room));
  }
};

// Drivers load the library that reads the data sources' settings for each connection, and unload it again. Each time it
// would leak the memory of all that it has read, so it stays loaded.
void keep_settings_reader() {
  static void* const library = ::dlopen("libodbcinst.so.2", RTLD_LAZY);
  (void)library;
}

// Says that our calls are those of ODBC 3, before a connection is made in this environment.
SQLHENV version_3(SQLHENV environment) {
  keep_settings_reader();
  SQLSetEnvAttr(environment, SQL_ATTR_ODBC_VERSION, reinterpret_cast<void*>(SQL_OV_ODBC3), 0);
  return environment;
}

// ---- Links that end without a word
// Drivers have no common option for noticing them, or none at all. So we look which sockets have come while a driver
// connected. Another thread's socket may be among them, and gains by it, too.

using Sockets = std::map<std::string, int>;  // descriptors by the system's names of the sockets, "socket:[12345]"

Sockets open_sockets() {
  namespace fs = std::filesystem;
  Sockets found;
  std::error_code failure;
  fs::directory_iterator all("/proc/self/fd", failure);
  while (!failure && all != fs::directory_iterator()) {
    std::error_code closed;  // when another thread has just closed it: then the name is empty
    const std::string name = fs::read_symlink(all->path(), closed);
    if (name.starts_with("socket:")) found.emplace(name, std::atoi(all->path().filename().c_str()));
    all.increment(failure);
  }
  return found;
}

// If the first question comes as early already, the driver was asked for that, or the socket belongs to one of our own
// servers, which look after silence themselves.
bool notices_silence(int socket) {
  int seconds = 0;  // stays for a socket that isn't TCP
  socklen_t size = sizeof seconds;
  ::getsockopt(socket, IPPROTO_TCP, TCP_KEEPIDLE, &seconds, &size);
  return seconds <= 60;
}

}  // namespace

Link::Link(bool narrow) : narrow_(narrow), handle_(version_3(environment_)) {
  if (!handle_) throw std::bad_alloc();
}

bool Link::connect(std::u16string_view text) {
  const Sockets before = open_sockets();
  if (!open(text)) return false;
  for (const auto& [name, socket] : open_sockets()) {
    if (!before.contains(name) && !notices_silence(socket)) notice_silence(socket);
  }
  return true;
}

bool Link::open(std::u16string_view text) {
  constexpr intptr_t login_seconds = 30;
  SQLSetConnectAttr(handle_, SQL_ATTR_LOGIN_TIMEOUT, reinterpret_cast<void*>(login_seconds), 0);
  // The null pointers: no window in which the driver could ask for more, and no need for the text that it completes.
  if (!narrow_) {
    return SQL_SUCCEEDED(SQLDriverConnectW(handle_, nullptr, wide(text.data()), SQLSMALLINT(text.size()), nullptr, 0,
                                           nullptr, SQL_DRIVER_NOPROMPT));
  }
  std::string utf8;
  utf8.reserve(3 * text.size() + 16);  // growing would leave pieces of a password behind
  to_utf8(text, utf8);
  const SQLRETURN answer =
      SQLDriverConnect(handle_, nullptr, bytes(utf8), SQL_NTS, nullptr, 0, nullptr, SQL_DRIVER_NOPROMPT);
  explicit_bzero(utf8.data(), utf8.size());
  return SQL_SUCCEEDED(answer);
}

bool Link::knows_source(std::u16string_view name) const {
  Answer<512> found;
  Answer<512> unused_driver;
  SQLUSMALLINT which = SQL_FETCH_FIRST;
  while (true) {
    const SQLRETURN answer = SQLDataSourcesW(environment_, which, wide(found.room), found.units, nullptr,
                                             wide(unused_driver.room), unused_driver.units, nullptr);
    if (!SQL_SUCCEEDED(answer)) return false;
    if (same_name(found.text(/*is_narrow=*/false), name)) return true;
    which = SQL_FETCH_NEXT;
  }
}

SQLUINTEGER Link::info(SQLUSMALLINT what) const {
  SQLUINTEGER answer = 0;  // some answers only fill 16 of its bits
  SQLGetInfo(handle_, what, &answer, sizeof answer, nullptr);
  return answer;
}

std::u16string Link::info_text(SQLUSMALLINT what) const {
  Answer<256> answer;
  const auto ask = narrow_ ? SQLGetInfo : SQLGetInfoW;
  ask(handle_, what, answer.room, 2 * answer.units, nullptr);  // the room in bytes
  return answer.text(narrow_);
}

bool Link::diagnostic(SQLSMALLINT kind, SQLHANDLE handle, int number, Diagnostic& found) const {
  Answer<7> state;  // five characters and the zero after them, with one unit to spare
  Answer<4000> text;
  const auto which = SQLSMALLINT(number);
  SQLRETURN answer;
  if (narrow_) {
    answer = SQLGetDiagRec(kind, handle, which, state.narrow(), &found.code, text.narrow(), text.units, nullptr);
  } else {
    answer = SQLGetDiagRecW(kind, handle, which, wide(state.room), &found.code, wide(text.room), text.units, nullptr);
  }
  found.state = state.text(narrow_);
  found.text = text.text(narrow_);
  return SQL_SUCCEEDED(answer);
}

SQLRETURN Link::prepare(SQLHSTMT statement, std::u16string_view text) const {
  if (!narrow_) return SQLPrepareW(statement, wide(text.data()), SQLINTEGER(text.size()));
  return SQLPrepare(statement, bytes(to_utf8(text)), SQL_NTS);
}

SQLRETURN Link::execute(SQLHSTMT statement, std::u16string_view text) const {
  if (!narrow_) return SQLExecDirectW(statement, wide(text.data()), SQLINTEGER(text.size()));
  return SQLExecDirect(statement, bytes(to_utf8(text)), SQL_NTS);
}

std::u16string Link::column_text(SQLHSTMT statement, size_t column, SQLUSMALLINT what) const {
  Answer<512> answer;
  SQLSMALLINT length = 0;
  const auto ask = narrow_ ? SQLColAttribute : SQLColAttributeW;
  ask(statement, SQLUSMALLINT(column + 1), what, answer.room, 2 * answer.units, &length, nullptr);
  return answer.text(narrow_);
}

}  // namespace kx::db
