// How one thread looks after all guests of the lobby.
#include "features/network/transport/lobby.h"

#include <poll.h>
#include <sys/epoll.h>
#include <sys/ioctl.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "features/network/transport/connection.h"
#include "features/network/transport/sockets.h"
#include "platform/trace/log.h"

namespace kx {
namespace {

constexpr size_t most_guests = 1000;  // or fewer, if the process may open only few files
constexpr std::chrono::seconds patience{SmiLimits::login_seconds};
constexpr int longest_sleep = 1000;  // milliseconds; then the lobby looks for guests who are late

// From now on, the system wakes us for this socket only when at least `bytes` bytes have arrived.
void wake_only_from(int socket, int bytes) { ::setsockopt(socket, SOL_SOCKET, SO_RCVLOWAT, &bytes, sizeof bytes); }

}  // namespace

// Wakes when a new guest comes, when a guest has sent something, and once a second to end guests who are late.
FileDescriptor Lobby::next(int listening) {
  if (!watched_) open(listening);
  for (;;) {
    epoll_event event{};
    const int count = ::epoll_wait(watched_.get(), &event, 1, longest_sleep);
    endLateOnes();
    if (count <= 0) continue;
    if (event.data.fd == listening) {
      if (!letIn(listening)) return FileDescriptor();
      continue;
    }
    const auto guest = std::ranges::find(waiting_, event.data.fd, [](const Guest& g) { return g.socket.get(); });
    if (guest == waiting_.end()) continue;  // he has just been sent away

    const FirstMessage message = lookAt(*guest);
    if (message == FirstMessage::incomplete) continue;
    FileDescriptor socket = std::move(guest->socket);
    waiting_.erase(guest);
    if (message == FirstMessage::guest_has_left) continue;

    // From here on the guest's connection reads from the socket, and must wake for every byte.
    ::epoll_ctl(watched_.get(), EPOLL_CTL_DEL, socket.get(), nullptr);
    wake_only_from(socket.get(), 1);
    return socket;
  }
}

// Guests take at most a quarter of the files that the process may open, but there is always room for ten.
void Lobby::open(int listening) {
  rlimit files{};
  ::getrlimit(RLIMIT_NOFILE, &files);
  most_ = std::clamp<size_t>(files.rlim_cur / 4, 10, most_guests);
  watched_ = FileDescriptor(::epoll_create1(EPOLL_CLOEXEC));
  epoll_event event{.events = EPOLLIN, .data = {.fd = listening}};
  ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, listening, &event);
}

// The guest waits until the length of his message has arrived. If there are too many guests, the one who came first has
// to leave.
bool Lobby::letIn(int listening) {
  if (waiting_.size() >= most_)
    sendAway(waiting_.begin(), u" hadn't sent anything, and was dropped to make room for others");
  FileDescriptor guest(::accept4(listening, nullptr, nullptr, SOCK_CLOEXEC));
  if (guest) {
    wake_only_from(guest.get(), sizeof(uint32_t));
    epoll_event event{.events = EPOLLIN, .data = {.fd = guest.get()}};
    ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, guest.get(), &event);
    waiting_.push_back({std::move(guest), std::chrono::steady_clock::now()});
    return true;
  }

  const int error = errno;
  const bool lacks_files_or_memory = error == EMFILE || error == ENFILE || error == ENOBUFS || error == ENOMEM;
  if (lacks_files_or_memory) {
    write_log_sparingly(u"A client can't connect: " + to_utf16(std::strerror(error)));
    // The newcomer is still waiting, so this function will be called again at once. So a guest makes room for him.
    // Without guests, this waits for 100 ms, in which another file may be closed.
    if (waiting_.empty()) ::poll(nullptr, 0, 100);
    else waiting_.pop_front();
  }
  const bool is_shut_down = error == EINVAL || error == EBADF;
  return !is_shut_down;
}

// A message that is longer than strangers may send counts as whole: the connection that reads it will refuse it.
Lobby::FirstMessage Lobby::lookAt(Guest& guest) {
  uint32_t length = 0;
  const int socket = guest.socket.get();
  const ssize_t got = ::recv(socket, &length, sizeof length, MSG_PEEK | MSG_DONTWAIT);
  // The system wakes us for fewer bytes only when the link has ended.
  if (got < ssize_t(sizeof length)) return FirstMessage::guest_has_left;
  length = __builtin_bswap32(length);  // the highest byte comes first
  if (length > SmiLimits::before_login) return FirstMessage::whole;

  const uint64_t expected_bytes = sizeof length + uint64_t(length);
  int bytes_there = 0;
  ::ioctl(socket, FIONREAD, &bytes_there);
  if (uint64_t(bytes_there) >= expected_bytes) return FirstMessage::whole;

  // After the first time, the system wakes us only for the whole message. So if the message is incomplete, the guest
  // has ended the link in the middle, or the system has no room for more bytes. The connection that reads the message
  // deals with both.
  if (guest.has_begun) return FirstMessage::whole;
  guest.has_begun = true;
  wake_only_from(socket, int(expected_bytes));
  return FirstMessage::incomplete;
}

void Lobby::sendAway(std::list<Guest>::iterator guest, std::u16string_view why) {
  const SocketConnection leaving(std::move(guest->socket));  // knows the guest's address, and closes the socket
  write_log_sparingly(leaving.peer().append(why), /*kind=*/why);
  waiting_.erase(guest);
}

void Lobby::endLateOnes() {
  const auto now = std::chrono::steady_clock::now();
  while (!waiting_.empty() && now - waiting_.front().since > patience)
    sendAway(waiting_.begin(), u" hasn't sent a complete message in time");
}

}  // namespace kx
