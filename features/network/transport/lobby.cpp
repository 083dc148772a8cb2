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

constexpr size_t most_guests = 1000;  // fewer if the process may open only few files
constexpr std::chrono::seconds patience{SmiLimits::login_seconds};

// The system wakes us only when so many bytes are there.
void wait_for(int socket, int bytes) { ::setsockopt(socket, SOL_SOCKET, SO_RCVLOWAT, &bytes, sizeof bytes); }

}  // namespace

// Wakes when somebody comes, when a guest has sent something, and once a second for those who are late.
FileDescriptor Lobby::next(int listening) {
  if (!watched_) open(listening);
  for (;;) {
    epoll_event event{};
    const int count = ::epoll_wait(watched_.get(), &event, 1, 1000);
    endLateOnes();
    if (count <= 0) continue;
    if (event.data.fd == listening) {
      if (!letIn(listening)) return FileDescriptor();
      continue;
    }
    const auto guest = std::ranges::find(waiting_, event.data.fd, [](const Guest& g) { return g.socket.get(); });
    if (guest == waiting_.end()) continue;  // he has just been sent away

    bool gone = false;
    const bool ready = isReady(*guest, gone);
    if (!ready && !gone) continue;
    FileDescriptor socket = std::move(guest->socket);
    waiting_.erase(guest);
    if (gone) continue;

    // From here on his connection reads, and wants to wake for every byte.
    ::epoll_ctl(watched_.get(), EPOLL_CTL_DEL, socket.get(), nullptr);
    wait_for(socket.get(), 1);
    return socket;
  }
}

void Lobby::open(int listening) {
  rlimit files{};
  ::getrlimit(RLIMIT_NOFILE, &files);
  most_ = std::clamp<size_t>(files.rlim_cur / 4, 10, most_guests);
  watched_ = FileDescriptor(::epoll_create1(EPOLL_CLOEXEC));
  epoll_event event{.events = EPOLLIN, .data = {.fd = listening}};
  ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, listening, &event);
}

// A newcomer waits until the length of his message is there. If there are too many, the first one has to leave.
bool Lobby::letIn(int listening) {
  if (waiting_.size() >= most_) sendAway(waiting_.begin(), u" hasn't said anything, and makes room for others");
  FileDescriptor guest(::accept4(listening, nullptr, nullptr, SOCK_CLOEXEC));
  if (guest) {
    wait_for(guest.get(), sizeof(uint32_t));
    epoll_event event{.events = EPOLLIN, .data = {.fd = guest.get()}};
    ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, guest.get(), &event);
    waiting_.push_back({std::move(guest), std::chrono::steady_clock::now()});
    return true;
  }

  const int why = errno;
  const bool is_short = why == EMFILE || why == ENFILE || why == ENOBUFS || why == ENOMEM;
  if (is_short) {
    write_log_sparingly(u"Somebody can't connect: " + to_utf16(std::strerror(why)));
    if (waiting_.empty()) ::poll(nullptr, 0, 100);  // until somebody leaves
    else waiting_.pop_front();
  }
  return why != EINVAL && why != EBADF;
}

// Whether a guest's first message is whole. One that is too long for a stranger counts as well: whoever reads it will
// refuse it. `gone` tells that the guest has left.
bool Lobby::isReady(Guest& guest, bool& gone) {
  uint32_t length = 0;
  const int socket = guest.socket.get();
  const ssize_t got = ::recv(socket, &length, sizeof length, MSG_PEEK | MSG_DONTWAIT);
  gone = got < ssize_t(sizeof length);
  if (gone) return false;
  length = __builtin_bswap32(length);
  int there = 0;
  ::ioctl(socket, FIONREAD, &there);
  const uint64_t whole = sizeof length + uint64_t(length);
  if (length > SmiLimits::before_login) return true;
  if (uint64_t(there) >= whole) return true;

  // The system has been asked before to wake us only for the whole. So the guest has ended in the middle, or the system
  // has no room for more.
  if (guest.has_begun) return true;
  guest.has_begun = true;
  wait_for(socket, int(whole));
  return false;
}

void Lobby::sendAway(std::list<Guest>::iterator guest, std::u16string_view why) {
  write_log_sparingly(SocketConnection(std::move(guest->socket)).peer().append(why), why);
  waiting_.erase(guest);
}

void Lobby::endLateOnes() {
  const auto now = std::chrono::steady_clock::now();
  while (!waiting_.empty() && now - waiting_.front().since > patience)
    sendAway(waiting_.begin(), u" hasn't sent a whole message in time");
}

}  // namespace kx
