// The socket of a receipt, and how the secret comes back through it.
#include "platform/display/receipt.h"

#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <cstddef>
#include <cstring>

#include "platform/display/inside.h"

namespace kx::display {

Receipt::Receipt() : socket_(socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0)) {
  sockaddr_un address{.sun_family = AF_UNIX};
  socklen_t length = sizeof address.sun_family;  // without a name: Linux finds one, which isn't a file's
  if (bind(socket_, reinterpret_cast<sockaddr*>(&address), length) != 0) return;
  length = sizeof address;
  getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &length);
  g_autofree char* secret = g_uuid_string_random();
  secret_ = secret;
  form_ = secret_ + std::string(address.sun_path, length - offsetof(sockaddr_un, sun_path));
}

Receipt::~Receipt() {
  if (socket_ >= 0) close(socket_);
}

bool Receipt::has_come() const {
  char got[64];
  if (secret_.empty()) return false;                         // the socket couldn't be made
  const ssize_t length = recv(socket_, got, sizeof got, 0);  // doesn't wait
  return length >= 0 && std::string_view(got, size_t(length)) == secret_;
}

void Receipt::give(std::string_view form) {
  constexpr size_t secret_length = 36;  // a UUID as text
  sockaddr_un address{.sun_family = AF_UNIX};
  if (form.size() <= secret_length || form.size() > secret_length + sizeof address.sun_path) return;
  const std::string_view name = form.substr(secret_length);
  // A name that Linux has found begins with a zero. Any other name is a file's, in a form that somebody has made up.
  if (name[0] != '\0') return;
  std::memcpy(address.sun_path, name.data(), name.size());
  const int sender = socket(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0);
  if (sender < 0) return;
  sendto(sender, form.data(), secret_length, MSG_NOSIGNAL, reinterpret_cast<const sockaddr*>(&address),
         socklen_t(offsetof(sockaddr_un, sun_path) + name.size()));
  close(sender);
}

}  // namespace kx::display
