// Connections over sockets, and the transport "Winsock", which is TCP.
#include "features/network/transport/sockets.h"

#include <netdb.h>
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <sys/uio.h>

#include <algorithm>
#include <cerrno>
#include <cstring>

#include "features/network/transport/connection.h"
#include "features/network/transport/lobby.h"
#include "platform/file/silence.h"
#include "platform/text/messages.h"
#include "platform/text/text.h"

namespace kx {
namespace {

constexpr size_t read_ahead = 4096;  // bytes to read at once, which is enough for most messages
// Bytes that are reserved first for a long message; more follow as the message arrives.
constexpr size_t first_room = 65536;

uint32_t big_endian(uint32_t v) { return __builtin_bswap32(v); }

void set_option(int socket, int level, int option, int value) {
  ::setsockopt(socket, level, option, &value, sizeof value);
}

// Sets the socket's options: short messages are sent at once, and a dead link is noticed.
void tune(int socket) {
  limit_waiting(socket);
  set_option(socket, IPPROTO_TCP, TCP_NODELAY, 1);
  notice_silence(socket);
}

// A host may have several addresses. `flags` are the flags of getaddrinfo().
struct Addresses {
  Addresses(const SMI_ADDRESS& address, int flags) {
    std::string host = to_utf8(address.location);
    if (host.empty()) host = "localhost";
    addrinfo hints{};
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_flags = flags;
    // If the number is too large for a port, the system would take only its low 16 bits.
    if (parse_longlong(address.service) <= UINT16_MAX)
      failure = ::getaddrinfo(host.c_str(), to_utf8(address.service).c_str(), &hints, &list);
    if (failure) list = nullptr;  // after a failure, `list` may have any value
  }
  ~Addresses() {
    if (list) ::freeaddrinfo(list);
  }
  Addresses(const Addresses&) = delete;
  addrinfo* list = nullptr;   // null: nothing was found
  int failure = EAI_SERVICE;  // the error of getaddrinfo(); this value is for a port that can't exist
};

std::u16string server_name(const SMI_ADDRESS& address) {
  std::u16string host = address.location;
  if (host.empty()) host = u"localhost";
  return host + u":" + address.service;
}

std::u16string address_text(const sockaddr_storage& address, socklen_t size) {
  char host[NI_MAXHOST] = "";
  char port[NI_MAXSERV] = "";
  ::getnameinfo(reinterpret_cast<const sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                NI_NUMERICHOST | NI_NUMERICSERV);
  return format_text(address.ss_family == AF_INET6 ? u"[%s]:%s" : u"%s:%s", host, port);
}

class TcpListener final : public SocketListener {
 public:
  bool startListening(const SMI_ADDRESS& given, SMI_DRIVER_ERROR& error) override {
    if (!has_service(given, error)) return false;
    const Addresses found(given, AI_PASSIVE);
    if (!found.list) {
      const bool wrong_port = found.failure == EAI_SERVICE;  // the system speaks of "ai_socktype" then
      const char* const why = wrong_port ? "There is no such port" : ::gai_strerror(found.failure);
      return set_error(error, SMI_DRIVER_ERROR::other, server_name(given) + u": " + to_utf16(why));
    }

    // Takes the first address at which we can listen.
    int failure = 0;
    for (const addrinfo* a = found.list; a && !socket_; a = a->ai_next) {
      FileDescriptor socket(::socket(a->ai_family, a->ai_socktype | SOCK_CLOEXEC, a->ai_protocol));
      if (!socket) {
        failure = errno;
        continue;
      }
      set_option(socket.get(), SOL_SOCKET, SO_REUSEADDR, 1);
      const bool listens =
          ::bind(socket.get(), a->ai_addr, a->ai_addrlen) == 0 && ::listen(socket.get(), SOMAXCONN) == 0;
      if (listens) socket_ = std::move(socket);
      else failure = errno;
    }
    if (!socket_) return set_system_error(error, failure, server_name(given));

    // If the port was 0, the system has chosen a port.
    sockaddr_storage bound{};
    socklen_t size = sizeof bound;
    ::getsockname(socket_.get(), reinterpret_cast<sockaddr*>(&bound), &size);
    address_ = address_text(bound, size);
    return true;
  }
  SMI_DRIVER_CONNECTION* accept() override {
    FileDescriptor next = lobby_.next(socket_.get());
    if (!next) return nullptr;
    return serve(std::move(next));
  }

 private:
  SMI_DRIVER_CONNECTION* serve(FileDescriptor socket) override {
    tune(socket.get());
    return new SocketConnection(std::move(socket));
  }

  Lobby lobby_;
};

}  // namespace

bool set_error(SMI_DRIVER_ERROR& error, SMI_DRIVER_ERROR::Reason reason, std::u16string_view text) {
  error.reason = reason;
  text = text.substr(0, std::size(error.text) - 1);
  std::ranges::copy(text, error.text);
  error.text[text.size()] = u'\0';
  return false;
}

bool set_system_error(SMI_DRIVER_ERROR& error, int number, const std::u16string& address) {
  char text[200];
  const std::u16string why = to_utf16(::strerror_r(number, text, sizeof text));
  return set_error(error, SMI_DRIVER_ERROR::other, address.empty() ? why : address + u": " + why);
}

static void set_limit(int socket, int option, uint32_t seconds) {
  const timeval time{.tv_sec = seconds, .tv_usec = 0};
  ::setsockopt(socket, SOL_SOCKET, option, &time, sizeof time);
}

void limit_waiting(int socket) { set_limit(socket, SO_SNDTIMEO, SmiLimits::send_seconds); }

void raise_descriptor_limit() {
  rlimit limit;
  if (::getrlimit(RLIMIT_NOFILE, &limit) != 0) return;
  limit.rlim_cur = limit.rlim_max;
  ::setrlimit(RLIMIT_NOFILE, &limit);
}

void SocketConnection::limitFirstAnswer() {
  set_limit(socket_.get(), SO_RCVTIMEO, SmiLimits::answer_seconds);
  limited_ = true;
}

SMI_DRIVER_CONNECTION* get_tcp_connection(const SMI_SETTINGS&) { return new SharedConnection; }
SMI_DRIVER_LISTENER* get_tcp_listener(const SMI_SETTINGS&) { return new TcpListener; }

bool has_service(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) {
  if (*address.service) return true;
  return set_error(error, SMI_DRIVER_ERROR::other, message_text(says_no_connection_information));
}

// ---- Connections

// Tries all addresses of the host. If no address works, the last failure is reported.
bool SocketConnection::connect(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) {
  if (!has_service(address, error)) return false;
  const Addresses found(address, /*flags=*/0);
  int failure = 0;
  for (const addrinfo* a = found.list; a; a = a->ai_next) {
    FileDescriptor socket(::socket(a->ai_family, a->ai_socktype | SOCK_CLOEXEC, a->ai_protocol));
    if (!socket) {
      failure = errno;
      continue;
    }
    tune(socket.get());  // also limits the time for connecting
    int result;
    do result = ::connect(socket.get(), a->ai_addr, a->ai_addrlen);
    while (result != 0 && errno == EINTR);  // after a signal, the same attempt goes on
    if (result == 0) {
      socket_ = std::move(socket);
      limitFirstAnswer();
      return true;
    }
    failure = errno;
  }

  // EINPROGRESS: the time that tune() has set for connect() is over.
  const bool took_too_long = failure == EINPROGRESS || failure == ETIMEDOUT;
  const bool nobody_there = !found.list || failure == ECONNREFUSED;
  if (took_too_long) set_error(error, SMI_DRIVER_ERROR::busy, server_name(address));
  else if (nobody_there) set_error(error, SMI_DRIVER_ERROR::not_found, server_name(address));
  else set_system_error(error, failure);
  return false;
}

// Sends all parts with one call, so that a small part doesn't become a packet of its own. The system may take only some
// of the bytes; the loop then goes on with the rest.
bool SocketConnection::write(std::initializer_list<std::pair<const void*, size_t>> parts, SMI_DRIVER_ERROR& error) {
  iovec left[2];  // what is still to be sent; a message has two parts, its length and its bytes
  size_t count = 0;
  for (const auto& [data, size] : parts) {
    left[count] = {const_cast<void*>(data), size};
    ++count;
  }
  msghdr message{};
  for (size_t first = 0; first < count;) {
    message.msg_iov = &left[first];
    message.msg_iovlen = count - first;
    ssize_t sent = ::sendmsg(socket_.get(), &message, MSG_NOSIGNAL);
    if (sent < 0 && errno == EINTR) continue;
    if (sent < 0) {
      const bool peer_is_stuck = errno == EAGAIN;  // the peer has taken nothing for as long as limit_waiting() allows
      // A part of the message may have been sent, and no other message could follow that. So the link ends. This
      // mustn't call the disconnect() of a pipe, which would write again.
      SocketConnection::disconnect();
      return set_error(error, peer_is_stuck ? SMI_DRIVER_ERROR::cut_short : SMI_DRIVER_ERROR::not_connected, u"");
    }

    // Leaves out the parts that have gone, and the beginning of the next one.
    while (first < count && size_t(sent) >= left[first].iov_len) {
      sent -= ssize_t(left[first].iov_len);
      ++first;
    }
    if (first == count) break;
    left[first].iov_base = static_cast<char*>(left[first].iov_base) + sent;
    left[first].iov_len -= size_t(sent);
  }
  return true;
}

bool SocketConnection::send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR& error) {
  const uint32_t length = big_endian(uint32_t(size));
  return write({{&length, sizeof length}, {message, size}}, error);
}

// Takes up to `most` bytes, and waits if none have arrived. 0: the link has ended.
size_t SocketConnection::take(void* to, size_t most) {
  const auto take_from_socket = [this](void* buffer, size_t size) {
    ssize_t got;
    do got = ::recv(socket_.get(), buffer, size, 0);
    while (got < 0 && errno == EINTR);
    if (limited_) {  // the time was limited only for the first answer
      limited_ = false;
      set_limit(socket_.get(), SO_RCVTIMEO, 0);
    }
    return size_t(std::max<ssize_t>(got, 0));
  };

  // A long part is read directly into its place. For a short part, more bytes are read ahead.
  if (taken_ == held_) {
    if (most >= read_ahead) return take_from_socket(to, most);
    ahead_.resize(read_ahead);
    taken_ = 0;
    held_ = take_from_socket(ahead_.data(), read_ahead);
  }
  const size_t size = std::min(most, held_ - taken_);
  std::memcpy(to, ahead_.data() + taken_, size);
  taken_ += size;
  return size;
}

// The bytes that are held move to the front of `ahead_`, so that there is room after them.
void SocketConnection::lookAhead() {
  ahead_.resize(read_ahead);
  std::memmove(ahead_.data(), held().data(), held().size());
  held_ -= taken_;
  taken_ = 0;
  const ssize_t got = ::recv(socket_.get(), ahead_.data() + held_, read_ahead - held_, MSG_DONTWAIT);
  held_ += size_t(std::max<ssize_t>(got, 0));
}

bool SocketConnection::read(void* to, size_t size) {
  for (size_t done = 0; done < size;) {
    const size_t got = take(static_cast<char*>(to) + done, size - done);
    if (!got) return false;
    done += got;
  }
  return true;
}

// Memory for a long message is reserved only as the message arrives, since the length that the peer has sent may be
// wrong. The first bytes come alone: they show whether this is a message at all.
bool SocketConnection::readInto(SMI_INCOMING& message, size_t size) {
  constexpr size_t first_bytes = 64;
  constexpr size_t longest_part = 1 << 20;
  if (!message.fits(size)) return false;
  for (size_t done = 0; done < size;) {
    size_t part = std::min({size - done, std::max(first_room, done), longest_part});
    if (!done && size > first_room) part = first_bytes;
    uint8_t* const room = message.add(part);
    if (!room || !read(room, part)) return false;
    done += part;
  }
  return true;
}

bool SocketConnection::receive(SMI_INCOMING& message, SMI_DRIVER_ERROR&) {
  uint32_t length;
  if (!read(&length, sizeof length)) return false;
  return readInto(message, big_endian(length));
}

void SocketConnection::disconnect() { ::shutdown(socket_.get(), SHUT_RDWR); }

bool SocketConnection::peerHasGone() const {
  pollfd now{.fd = socket_.get(), .events = POLLRDHUP, .revents = 0};
  return ::poll(&now, 1, /*timeout=*/0) > 0;
}

std::u16string SocketConnection::peer() const {
  sockaddr_storage address{};
  socklen_t size = sizeof address;
  if (::getpeername(socket_.get(), reinterpret_cast<sockaddr*>(&address), &size) != 0) return {};
  if (address.ss_family != AF_UNIX) return address_text(address, size);
  ucred process{};
  size = sizeof process;
  ::getsockopt(socket_.get(), SOL_SOCKET, SO_PEERCRED, &process, &size);
  return format_text(u"process %d", int(process.pid));
}

// ---- Connections that two threads read

// The epoll set needs a second file descriptor. If the process can't get one, the reading thread does all the reading.
bool SharedConnection::connect(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) {
  if (!SocketConnection::connect(address, error)) return false;
  FileDescriptor set(::epoll_create1(EPOLL_CLOEXEC));
  epoll_event event{.events = EPOLLIN, .data = {}};
  if (set && ::epoll_ctl(set.get(), EPOLL_CTL_ADD, socket_.get(), &event) == 0) readable_ = std::move(set);
  return true;
}

void SharedConnection::wakeReaderOn(uint32_t events) {
  epoll_event event{.events = events, .data = {}};
  ::epoll_ctl(readable_.get(), EPOLL_CTL_MOD, socket_.get(), &event);
}

void SharedConnection::free() {
  {
    const std::lock_guard lock(mutex_);
    turn_ = nobody;
  }
  changed_.notify_one();
}

// The reading thread waits here until there is something to read that the session's thread hasn't taken first. Answers
// false when the connection has ended.
bool SharedConnection::awaitTurn() {
  const auto has_input = [this] {
    pollfd now{.fd = socket_.get(), .events = POLLIN, .revents = 0};
    return ::poll(&now, 1, /*timeout=*/0) > 0;
  };
  do {
    free();
    epoll_event event;
    while (::epoll_wait(readable_.get(), &event, 1, /*timeout=*/-1) < 0 && errno == EINTR) {}
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return turn_ == nobody || over_; });
    if (over_) return false;
    turn_ = reading_thread;
    if (incomplete_) {  // the session's thread has left a message to the reading thread
      incomplete_ = false;
      wakeReaderOn(EPOLLIN);  // no longer on EPOLLOUT, which endTurn() has used to wake this thread
      return true;
    }
  } while (!has_input());
  return true;
}

// The session's thread only calls this in its own turn, and reads at once. The reading thread first waits for a new
// turn, unless it has read something ahead in its last turn. For the first answer it doesn't wait for a turn either,
// but at the socket itself, since only there the time is limited.
bool SharedConnection::receive(SMI_INCOMING& message, SMI_DRIVER_ERROR& error) {
  std::unique_lock lock(mutex_);
  const bool is_reading_thread = turn_ == reading_thread;
  const bool is_first = limited_;  // see limitFirstAnswer()
  const bool turn_is_over = readable_ && is_reading_thread && !is_first && held().empty();
  lock.unlock();
  if (turn_is_over && !awaitTurn()) return false;
  return SocketConnection::receive(message, error);
}

int SharedConnection::beginTurn() {
  const std::lock_guard lock(mutex_);
  if (!readable_ || over_) return -1;
  if (incomplete_ || turn_ != nobody) return -1;
  turn_ = session;
  wakeReaderOn(/*events=*/0);
  return socket_.get();
}

bool SharedConnection::hasMessage() {
  const auto whole = [this] {
    uint32_t length;
    if (held().size() < sizeof length) return false;
    std::memcpy(&length, held().data(), sizeof length);
    return held().size() - sizeof length >= big_endian(length);
  };
  if (whole()) return true;
  lookAhead();
  if (whole()) return true;
  const std::lock_guard lock(mutex_);
  incomplete_ = true;
  return false;
}

// If the session's thread has read only a part of a message, the reading thread must wake for the rest, even if nothing
// more has arrived yet. EPOLLOUT wakes it at once, since the socket can nearly always be written to.
void SharedConnection::endTurn() {
  wakeReaderOn(incomplete_ ? EPOLLIN | EPOLLOUT : EPOLLIN);
  free();
}

void SharedConnection::disconnect() {
  {
    const std::lock_guard lock(mutex_);
    over_ = true;
  }
  changed_.notify_one();
  SocketConnection::disconnect();
}

// ---- Listeners

// Null when the listener has been stopped.
SMI_DRIVER_CONNECTION* SocketListener::accept() {
  for (;;) {
    FileDescriptor peer(::accept4(socket_.get(), nullptr, nullptr, SOCK_CLOEXEC));
    if (peer) {
      if (SMI_DRIVER_CONNECTION* connection = serve(std::move(peer))) return connection;
    } else if (errno == EMFILE || errno == ENFILE || errno == ENOBUFS || errno == ENOMEM) {
      // No descriptor or memory is free: the loop tries again every 100 ms, until a peer has left.
      ::poll(nullptr, 0, 100);
    } else if (errno == EINVAL || errno == EBADF) {
      return nullptr;  // the listener was shut down
    }
  }
}

void SocketListener::stopListening() { ::shutdown(socket_.get(), SHUT_RDWR); }

}  // namespace kx
