// The port to which clients connect. It replaces the ORB's own port, which gives each message a thread and as much
// memory as the message claims to need, however slowly the message arrives. So strangers could use up both threads and
// memory. A client is a stranger until he has logged in, or has named an object that only clients know. The thread of
// this port gathers a stranger's message until it is whole, and the message may neither be long nor take long. The ORB
// reads the messages of known clients as they come.
#include "features/components/orb/internal.h"

#include <netdb.h>
#include <netinet/tcp.h>
#include <omniORB4/IOP_S.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/GIOP_S.h>
#include <omniORB4/omniInterceptors.h>
#include <openssl/err.h>
#include <openssl/ssl.h>
#include <openssl/x509.h>
#include <poll.h>
#include <sys/epoll.h>
#include <sys/resource.h>
#include <sys/socket.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstring>
#include <deque>
#include <list>
#include <mutex>

#include "platform/file/descriptor.h"
#include "platform/memory/reserve.h"
#include "platform/text/text.h"
#include "platform/trace/log.h"

namespace kx::orb {
using namespace omni;  // where newer ORBs have their connections
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t header_size = 12;                // of a message: GIOP, version, flags, kind, size
constexpr size_t longest_of_stranger = 64 << 10;  // bytes after the header
constexpr size_t key_is_within = 1024;            // a message names its object within so many bytes from its start
constexpr size_t most_strangers = 1000;           // may be silent at a time; fewer if the process may open few files
constexpr size_t most_heard = 200;                // strangers whose messages have a thread
constexpr std::chrono::seconds to_send{10};       // the time that a stranger has for his first message
constexpr int patience = 60'000;  // milliseconds to wait for a client who neither sends on nor takes his answer

// A connection's socket, with or without TLS. Nothing here waits for the other side.
class Socket {
 public:
  Socket(FileDescriptor connected, bool encrypted) : descriptor_(std::move(connected)) {
    if (!encrypted) return;
    tls_.reset(SSL_new(shared_context()));
    if (!tls_) throw std::bad_alloc();
    // A write for which the socket has no room is tried again, perhaps with a part of the bytes or from another
    // address.
    SSL_set_mode(tls_.get(), SSL_MODE_ENABLE_PARTIAL_WRITE | SSL_MODE_ACCEPT_MOVING_WRITE_BUFFER);
    SSL_set_fd(tls_.get(), descriptor_.get());
    SSL_set_accept_state(tls_.get());  // the handshake is a part of the first SSL_read()
  }
  int descriptor() const { return descriptor_.get(); }

  // read() and write() answer how many bytes they have moved; 0: none at the moment, -1: the connection is over.
  int read(void* to, size_t size) {
    if (tls_) return with_tls([&](SSL* tls) { return SSL_read(tls, to, int(size)); });
    return outcome(::recv(descriptor_.get(), to, size, MSG_DONTWAIT));
  }
  int write(const void* from, size_t size) {
    if (tls_) return with_tls([&](SSL* tls) { return SSL_write(tls, from, int(size)); });
    return outcome(::send(descriptor_.get(), from, size, MSG_DONTWAIT | MSG_NOSIGNAL));
  }
  // Whether TLS has bytes that nobody has read yet. TLS takes more from the socket than was asked for, and poll()
  // doesn't know of these bytes.
  bool has_more() {
    const std::lock_guard lock(mutex_);
    return tls_ && SSL_pending(tls_.get()) > 0;
  }
  // Why there is no encrypted connection, such as "certificate has expired"; empty: nothing is wrong with it.
  std::string take_fault() {
    const std::lock_guard lock(mutex_);
    return std::exchange(fault_, {});
  }
  // The other side still has to read why it was refused. If its bytes weren't taken meanwhile, the system would tell it
  // only that the connection is gone. False when it has hung up.
  bool await_end() {
    char unwanted[4096];
    ::shutdown(descriptor_.get(), SHUT_WR);
    int got;
    do got = outcome(::recv(descriptor_.get(), unwanted, sizeof unwanted, MSG_DONTWAIT));
    while (got > 0);
    return got == 0;
  }
  std::string certificate() {
    const std::lock_guard lock(mutex_);
    if (!tls_) return {};
    const std::unique_ptr<X509, void (*)(X509*)> shown(SSL_get1_peer_certificate(tls_.get()), X509_free);
    if (!shown) return {};
    X509_NAME* const subject = X509_get_subject_name(shown.get());
    const int at = X509_NAME_get_index_by_NID(subject, NID_commonName, -1);
    if (at < 0) return {};
    unsigned char* text = nullptr;
    const int size = ASN1_STRING_to_UTF8(&text, X509_NAME_ENTRY_get_data(X509_NAME_get_entry(subject, at)));
    if (size < 0) return {};
    const std::string name(reinterpret_cast<char*>(text), size_t(size));
    OPENSSL_free(text);
    return name;
  }

 private:
  static int outcome(ssize_t moved) {
    if (moved > 0) return int(moved);
    if (moved == 0) return -1;  // the other side has closed the connection
    const bool comes_later = errno == EAGAIN || errno == EINTR;
    return comes_later ? 0 : -1;
  }
  template <class Move>
  int with_tls(Move&& move) {
    const std::lock_guard lock(mutex_);
    ERR_clear_error();
    const int moved = move(tls_.get());
    if (moved > 0) return moved;
    const int why = SSL_get_error(tls_.get(), moved);
    const bool comes_later = why == SSL_ERROR_WANT_READ || why == SSL_ERROR_WANT_WRITE;
    if (comes_later) return 0;
    if (why == SSL_ERROR_SSL && !SSL_is_init_finished(tls_.get())) fault_ = fault();
    return -1;
  }
  std::string fault() const {
    const long refused = SSL_get_verify_result(tls_.get());
    if (refused != X509_V_OK) return X509_verify_cert_error_string(refused);
    const char* const reason = ERR_reason_error_string(ERR_peek_error());
    return reason ? reason : "the handshake has failed";
  }

  const FileDescriptor descriptor_;
  std::string fault_;
  std::mutex mutex_;  // guards `tls_` and `fault_`
  std::unique_ptr<SSL, decltype([](SSL* tls) { SSL_free(tls); })> tls_;
};

// "giop:tcp:HOST:PORT", with brackets around an address that has colons itself.
std::string uri(const std::string& type, const sockaddr_storage& address, socklen_t size) {
  char host[NI_MAXHOST] = "";
  char port[NI_MAXSERV] = "";
  ::getnameinfo(reinterpret_cast<const sockaddr*>(&address), size, host, sizeof host, port, sizeof port,
                NI_NUMERICHOST | NI_NUMERICSERV);
  std::string_view plain = host;
  constexpr std::string_view ipv4_in_ipv6 = "::ffff:";  // an IPv4 client at a port for IPv4 and IPv6
  if (plain.starts_with(ipv4_in_ipv6)) plain.remove_prefix(ipv4_in_ipv6.size());
  const bool is_ipv6 = plain.find(':') != plain.npos;
  if (is_ipv6) return type + ":[" + std::string(plain) + "]:" + port;
  return type + ":" + std::string(plain) + ":" + port;
}

class Port;

// The calls that have come over this port and whose answers haven't been sent yet.
class OpenCalls {
 public:
  void change(int by) {
    const std::lock_guard lock(mutex_);
    count_ += by;
    if (!count_) none_.notify_all();
  }
  void await_end(std::chrono::milliseconds most) {
    std::unique_lock lock(mutex_);
    none_.wait_for(lock, most, [this] { return !count_; });
  }

 private:
  std::mutex mutex_;  // guards `count_`
  std::condition_variable none_;
  int count_ = 0;
};
OpenCalls& open_calls = *new OpenCalls;  // never destroyed: some connections last until the process ends

// One client's connection. The port's thread gathers a stranger's message here, and then the ORB reads it.
class Connection final : public giopConnection {
 public:
  // `mine` and `peer`: the addresses of both sides, as uri() writes them.
  Connection(Port&, FileDescriptor, bool encrypted, std::string mine, std::string peer);
  ~Connection() override;

  // ---- For the ORB, which uses a connection with one thread at a time

  int Send(void* from, size_t size, const omni_time_t& deadline) override {
    return move(POLLOUT, deadline, [&] { return socket_.write(from, size); });
  }
  int Recv(void* to, size_t size, const omni_time_t& deadline) override;
  void Shutdown() override {
    over_ = true;
    ::shutdown(socket_.descriptor(), SHUT_RDWR);
  }
  const char* myaddress() override { return mine_.c_str(); }
  const char* peeraddress() override { return peer_.c_str(); }
  const char* peeridentity() override {
    if (certificate_.empty()) certificate_ = socket_.certificate();
    return certificate_.empty() ? nullptr : certificate_.c_str();
  }
  void setSelectable(int now, CORBA::Boolean data_in_buffer) override;
  void clearSelectable() override {}  // the port doesn't watch a connection that has a thread
  CORBA::Boolean isSelectable() override { return true; }
  CORBA::Boolean Peek() override;

  // ---- For the port

  // Reads what has arrived of a stranger's message, and tells how far the message is. `over`: the connection has to
  // end.
  enum Progress : uint8_t { unfinished, whole, over };
  Progress gather();
  int descriptor() const { return socket_.descriptor(); }
  bool is_known() const { return known_; }
  void admit() { known_ = true; }
  // A call has come, or its answer has been sent. Only the connection's thread calls this.
  void note_call(bool is_open) {
    if (std::exchange(has_call_, is_open) != is_open) open_calls.change(is_open ? 1 : -1);
  }
  // HOST:PORT of the client, whose address is giop:tcp:HOST:PORT.
  std::u16string who() const { return to_utf16(peer_.substr(peer_.find(':', std::strlen("giop:")) + 1)); }

  // Where the client stands with the port, whose lock guards this. A stranger is silent until his message is whole,
  // then waits for a thread, and then is heard: the thread reads and answers the message. A stranger who is leaving has
  // been sent away.
  enum Standing : uint8_t { silent, leaving, waiting, heard, known };
  Standing standing = silent;
  Clock::time_point since = Clock::now();  // when a silent stranger became silent
  bool has_been_heard = false;             // the client has sent a whole message before

 private:
  template <class Move>
  int move(short event, const omni_time_t& deadline, Move&&);
  size_t wanted() const;  // how many bytes of the message are needed now; 0: a stranger may not send it

  Port& port_;
  Socket socket_;
  const std::string mine_;
  const std::string peer_;
  std::string certificate_;
  std::string gathered_;             // a stranger's message, until the ORB has read it
  size_t taken_ = 0;                 // how many bytes of `gathered_` the ORB has read
  bool refused_ = false;             // there is no encrypted connection, and the client has been told why
  std::atomic<bool> known_ = false;  // the client is no stranger
  std::atomic<bool> over_ = false;   // the connection has been shut down
  bool has_call_ = false;            // see note_call()
  bool begun_ = false;               // the ORB has called setSelectable() before
  bool orb_has_more_ = false;        // the ORB has read a part of the next message already
};

class Port final : public giopEndpoint {
 public:
  // `address`: tcp:HOST:PORT or ssl:HOST:PORT.
  explicit Port(const std::string& address) : type_("giop:" + address.substr(0, 3)), address_(address.substr(4)) {}

  // ---- For the ORB

  const char* type() const override { return type_.c_str(); }
  const char* address() const override { return addresses_[0]; }
  const orbServer::EndpointList* addresses() const override { return &addresses_; }
  CORBA::Boolean publish(const orbServer::PublishSpecs&, CORBA::Boolean, CORBA::Boolean,
                         orbServer::EndpointList& published) override;
  CORBA::Boolean Bind() override;
  giopConnection* AcceptAndMonitor(giopConnection::notifyReadable_t notify, void* cookie) override;
  void Poke() override { Shutdown(); }
  void Shutdown() override { ::shutdown(listening_.get(), SHUT_RDWR); }

  // ---- For the connections

  // Makes a new connection known to epoll, which looks at it only after watch().
  void add(Connection& c) {
    epoll_event event{.events = EPOLLONESHOT, .data = {.ptr = &c}};
    ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, c.descriptor(), &event);
  }
  // Has the port's thread look at the connection when the next message arrives, or at once if a part of the message has
  // been read already. For that it also waits until the connection can be written to, which it nearly always can.
  void watch(Connection& c, bool at_once = false) {
    epoll_event event{.events = EPOLLIN | EPOLLONESHOT, .data = {.ptr = &c}};
    if (at_once) event.events |= EPOLLOUT;
    ::epoll_ctl(watched_.get(), EPOLL_CTL_MOD, c.descriptor(), &event);
  }
  void expect(Connection&);  // the client has his answer, and may send the next message
  void remove(Connection&);

 private:
  void notice(Connection&);       // something has arrived, or the connection has ended
  bool hear(Connection&);         // false: no thread is free for this stranger, so he waits
  void end_hearing(Connection&);  // the thread of a stranger is free for the next one
  FileDescriptor accept(sockaddr_storage& peer, socklen_t& size);
  void make_room(size_t for_strangers);
  void end_late_ones();
  void send_away(Connection&, std::u16string_view why);

  const std::string type_;     // giop:tcp
  const std::string address_;  // HOST:PORT
  orbServer::EndpointList addresses_;
  FileDescriptor listening_;                           // the socket to which clients connect
  FileDescriptor watched_;                             // epoll's list of that socket and all connections
  giopConnection::notifyReadable_t notify_ = nullptr;  // the ORB's function that gives a connection a thread
  void* cookie_ = nullptr;                             // what the ORB wants that function to get
  Clock::time_point looked_ = Clock::now();            // when end_late_ones() last looked
  size_t most_silent_ = most_strangers;
  std::mutex mutex_;               // guards all that follows
  std::list<Connection*> silent_;  // strangers whose messages aren't whole; who has been silent for longest comes first
  std::deque<Connection*> waiting_;  // strangers whose messages are whole, and who wait for a thread
  size_t heard_ = 0;                 // strangers who have a thread
};

// ---- A connection

Connection::Connection(Port& port, FileDescriptor connected, bool encrypted, std::string mine, std::string peer)
    : port_(port), socket_(std::move(connected), encrypted), mine_(std::move(mine)), peer_(std::move(peer)) {
  port_.add(*this);
}

Connection::~Connection() {
  note_call(false);
  port_.remove(*this);
}

// In the header, byte 6 has flags, and bytes 8 to 11 have the size of what follows.
size_t Connection::wanted() const {
  if (gathered_.size() < header_size) return header_size;
  if (!gathered_.starts_with("GIOP")) return 0;
  const auto byte = [this](size_t at) { return uint32_t(uint8_t(gathered_[at])); };
  const bool low_byte_first = byte(6) & 1;
  const bool more_follow = byte(6) & 2;
  uint32_t size = 0;
  for (size_t i = 0; i < 4; ++i) {
    const size_t place = low_byte_first ? i : 3 - i;
    size |= byte(8 + i) << 8 * place;
  }
  if (size <= longest_of_stranger && !more_follow) return header_size + size;
  // A stranger may not send so much. But this may be a client who comes back and names one of his objects. So the
  // message is read up to the place by which it must have named the object.
  const size_t start = std::min(header_size + size_t(size), key_is_within);
  return gathered_.size() < start ? start : 0;
}

// The room for the message grows with the bytes that have arrived, not with the size that the message claims.
Connection::Progress Connection::gather() try {
  constexpr size_t step = 4096;
  const MemoryEmergency none(false);  // the memory put by for emergencies isn't for strangers
  if (refused_) return socket_.await_end() ? unfinished : over;
  for (;;) {
    const size_t size = wanted();
    const size_t before = gathered_.size();
    if (over_ || !size) return over;
    if (before >= size) return whole;
    gathered_.resize(std::min(size, before + step));
    const int got = socket_.read(gathered_.data() + before, gathered_.size() - before);
    gathered_.resize(before + size_t(std::max(got, 0)));
    if (got < 0) {
      const std::u16string why = to_utf16(socket_.take_fault());
      if (why.empty()) return over;
      write_log_sparingly(who() + u" was refused: " + why, /*kind=*/why);
      refused_ = true;
      return socket_.await_end() ? unfinished : over;
    }
    if (got == 0) return unfinished;
    if (names_secret_object(gathered_)) {
      admit();
      return whole;
    }
  }
} catch (const std::bad_alloc&) {
  over_ = true;
  return over;
}

// Reads or writes as soon as the socket lets us. Answers how many bytes were moved; 0 when waiting has taken too long,
// -1 when the connection is over.
template <class Move>
int Connection::move(short event, const omni_time_t& deadline, Move&& attempt) {
  for (;;) {
    if (over_) return -1;
    const int moved = attempt();
    if (moved != 0) return moved;
    int time = patience;
    if (deadline) {
      omni_time_t now;
      omni_thread::get_time(now);
      const int64_t seconds = int64_t(deadline.s) - int64_t(now.s);
      const int64_t nanoseconds = int64_t(deadline.ns) - int64_t(now.ns);
      const int64_t left = seconds * 1000 + nanoseconds / 1'000'000;  // milliseconds
      time = int(std::clamp<int64_t>(left, 0, patience));
    }
    pollfd waiting{.fd = socket_.descriptor(), .events = event, .revents = 0};
    if (::poll(&waiting, 1, time) == 0) return 0;
  }
}

// The ORB first gets what has been gathered. From a stranger it gets nothing more, since his message is whole.
int Connection::Recv(void* to, size_t size, const omni_time_t& deadline) {
  if (taken_ < gathered_.size()) {
    size = std::min(size, gathered_.size() - taken_);
    std::memcpy(to, gathered_.data() + taken_, size);
    taken_ += size;
    if (taken_ < gathered_.size()) return int(size);
    taken_ = 0;
    gathered_ = {};
    return int(size);
  }
  if (!known_) return -1;
  return move(POLLIN, deadline, [&] { return socket_.read(to, size); });
}

// The ORB calls this to have the port watch for the next message. `now` is 1 in the beginning, 0 or 1 before each call,
// and 2 when the connection's thread has answered and leaves. Each connection has one thread at a time, which reads
// everything that comes. So the port only watches connections that have no thread.
void Connection::setSelectable(int now, CORBA::Boolean data_in_buffer) {
  orb_has_more_ |= data_in_buffer;
  const bool begins = !begun_;
  begun_ = true;
  const bool thread_leaves = now == 2;
  if (!begins && !thread_leaves) return;
  note_call(false);
  port_.expect(*this);
  const bool has_more = orb_has_more_ || socket_.has_more();
  orb_has_more_ = false;
  port_.watch(*this, has_more);
}

// A thread that has answered a client stays for a moment, since the client often goes on at once.
CORBA::Boolean Connection::Peek() {
  constexpr int moment = 50;  // milliseconds
  note_call(false);
  if (!known_) return false;
  const bool has_more = orb_has_more_ || socket_.has_more();
  orb_has_more_ = false;
  if (has_more) return true;
  pollfd waiting{.fd = socket_.descriptor(), .events = POLLIN, .revents = 0};
  return ::poll(&waiting, 1, moment) > 0;
}

// ---- The port

// The host by which clients reach this port, for references to objects. A port can listen at "all addresses of this
// machine", but nobody can connect to that. In this case the answer is one of the machine's addresses, if possible one
// that other machines reach. `asked` is the host that was asked for, and `host` is the same text without brackets.
std::string reachable_host(std::string asked, std::string_view host) {
  if (host != "0.0.0.0" && host != "::") return asked;
  std::string reachable = std::move(asked);
  const auto* const interfaces = giopTransportImpl::getInterfaceAddress("giop:tcp");
  for (size_t i = 0; interfaces && i < interfaces->size(); ++i) {
    const std::string_view address = (*interfaces)[i];
    const bool is_ipv6 = address.find(':') != address.npos;
    const bool wants_ipv6 = host == "::";
    if (is_ipv6 != wants_ipv6) continue;
    reachable = is_ipv6 ? "[" + std::string(address) + "]" : std::string(address);
    const bool is_local = address.starts_with("127.") || address == "::1";
    if (!is_local) break;
  }
  return reachable;
}

CORBA::Boolean Port::Bind() {
  const size_t colon = address_.rfind(':');
  std::string host = address_.substr(0, colon);
  if (host.starts_with('[')) host = host.substr(1, host.size() - 2);
  const addrinfo wanted{.ai_flags = AI_PASSIVE, .ai_family = AF_UNSPEC, .ai_socktype = SOCK_STREAM};
  addrinfo* found = nullptr;
  if (::getaddrinfo(host.c_str(), address_.c_str() + colon + 1, &wanted, &found) != 0) return false;
  const std::unique_ptr<addrinfo, void (*)(addrinfo*)> at(found, ::freeaddrinfo);
  FileDescriptor socket(::socket(at->ai_family, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
  const int on = 1;
  ::setsockopt(socket.get(), SOL_SOCKET, SO_REUSEADDR, &on, sizeof on);
  ::setsockopt(socket.get(), IPPROTO_TCP, TCP_NODELAY, &on, sizeof on);  // the port's connections inherit this
  if (!socket || ::bind(socket.get(), at->ai_addr, at->ai_addrlen) != 0) return false;
  if (::listen(socket.get(), SOMAXCONN) != 0) return false;

  sockaddr_storage bound{};
  socklen_t size = sizeof bound;
  ::getsockname(socket.get(), reinterpret_cast<sockaddr*>(&bound), &size);
  const std::string numeric = uri(type_, bound, size);
  const std::string port = numeric.substr(numeric.rfind(':'));
  const std::string reachable = reachable_host(address_.substr(0, colon), host);
  addresses_.length(1);
  addresses_[0] = CORBA::string_dup((type_ + ":" + reachable + port).c_str());

  // Strangers may take a quarter of the files that the process can open.
  rlimit files{};
  ::getrlimit(RLIMIT_NOFILE, &files);
  most_silent_ = std::clamp<size_t>(files.rlim_cur / 4, 10, most_strangers);
  listening_ = std::move(socket);
  watched_ = FileDescriptor(::epoll_create1(EPOLL_CLOEXEC));
  epoll_event event{.events = EPOLLIN, .data = {.ptr = nullptr}};
  return ::epoll_ctl(watched_.get(), EPOLL_CTL_ADD, listening_.get(), &event) == 0;
}

// The ORB's own settings may name another address by which clients reach this port.
CORBA::Boolean Port::publish(const orbServer::PublishSpecs& wanted, CORBA::Boolean, CORBA::Boolean,
                             orbServer::EndpointList& published) {
  std::string address = addresses_[0].in();
  for (CORBA::ULong i = 0; i < wanted.length(); ++i)
    if (std::string_view(wanted[i]).starts_with(type_ + ":")) address = wanted[i];
  if (!giopEndpoint::addToIOR(address.c_str())) return false;
  published.length(published.length() + 1);
  published[published.length() - 1] = CORBA::string_dup(address.c_str());
  return true;
}

// The port's one thread waits in this function until somebody connects, and then calls it again at once. While it
// waits, it looks after the connections that there are. When one of them has a message to be read, it calls `notify`,
// and the ORB gives that connection a thread of its own. Null when the port has been closed.
giopConnection* Port::AcceptAndMonitor(giopConnection::notifyReadable_t notify, void* cookie) {
  thread_local const MemoryEmergency emergency;  // without this thread nobody is served
  notify_ = notify;
  cookie_ = cookie;
  for (;;) {
    epoll_event event{};
    const int count = ::epoll_wait(watched_.get(), &event, 1, 1000);
    end_late_ones();
    if (count <= 0) continue;
    if (event.data.ptr) {
      notice(*static_cast<Connection*>(event.data.ptr));
      continue;
    }
    sockaddr_storage peer{};
    socklen_t size = sizeof peer;
    FileDescriptor connected = accept(peer, size);
    if (!connected && (errno == EINVAL || errno == EBADF)) return nullptr;  // shut down
    if (!connected) continue;
    try {
      const bool encrypted = type_ == "giop:ssl";
      return new Connection(*this, std::move(connected), encrypted, addresses_[0].in(), uri(type_, peer, size));
    } catch (const std::bad_alloc&) {}  // the client may try again
  }
}

// When the machine has no more files or memory for a connection, a silent stranger is sent away. Whoever wanted to
// connect is accepted the next time, or may try again.
FileDescriptor Port::accept(sockaddr_storage& peer, socklen_t& size) {
  make_room(1);
  FileDescriptor connected(
      ::accept4(listening_.get(), reinterpret_cast<sockaddr*>(&peer), &size, SOCK_NONBLOCK | SOCK_CLOEXEC));
  if (connected) return connected;
  const int why = errno;
  const bool lacks_files = why == EMFILE || why == ENFILE;
  const bool lacks_memory = why == ENOBUFS || why == ENOMEM;
  if (!lacks_files && !lacks_memory) return connected;
  write_log_sparingly(u"A client can't connect: " + to_utf16(std::strerror(why)));
  make_room(most_silent_);  // asks for more room than there is, so that somebody has to go
  ::poll(nullptr, 0, 10);   // milliseconds: the ORB needs a moment to close that connection
  errno = why;
  return connected;
}

// Sends the stranger away who has been silent for longest, if there is no room for so many more strangers.
void Port::make_room(size_t for_strangers) {
  const std::lock_guard lock(mutex_);
  if (silent_.empty() || silent_.size() + for_strangers <= most_silent_) return;
  Connection& oldest = *silent_.front();
  silent_.pop_front();
  send_away(oldest, u" hadn't logged in, and was dropped to make room for others");
}

// Sends strangers away who have never sent a whole message in the time that they have. Does so only once in a second.
void Port::end_late_ones() {
  const Clock::time_point now = Clock::now();
  if (now - looked_ < std::chrono::seconds(1)) return;
  looked_ = now;
  const std::lock_guard lock(mutex_);
  std::erase_if(silent_, [&](Connection* c) {
    if (c->has_been_heard || now - c->since < to_send) return false;
    send_away(*c, u" hasn't sent a complete message in time");
    return true;
  });
}

// The connection is destroyed later, when the ORB gives it a thread that finds it closed.
void Port::send_away(Connection& c, std::u16string_view why) {
  c.standing = Connection::leaving;
  write_log_sparingly(c.who().append(why), why);
  c.Shutdown();
}

// The ORB gives the connection a thread once a message is whole. It also does so when the connection is over, since
// only a thread that finds it closed destroys it.
void Port::notice(Connection& c) {
  if (!c.is_known() && c.gather() == Connection::unfinished) return watch(c);
  if (!hear(c)) return;
  try {
    notify_(cookie_, &c);
  } catch (...) {  // there is no memory for a thread, so try again in 10 milliseconds
    ::poll(nullptr, 0, 10);
    watch(c, /*at_once=*/true);
  }
}

bool Port::hear(Connection& c) {
  const std::lock_guard lock(mutex_);
  const bool has_turn = c.standing == Connection::heard || c.standing == Connection::known;
  if (has_turn) return true;
  if (c.standing == Connection::silent) std::erase(silent_, &c);
  c.has_been_heard = true;
  if (c.is_known()) {
    c.standing = Connection::known;
  } else if (heard_ < most_heard) {
    c.standing = Connection::heard;
    ++heard_;
  } else {
    c.standing = Connection::waiting;
    waiting_.push_back(&c);
  }
  return c.standing >= Connection::heard;
}

void Port::end_hearing(Connection& c) {
  if (c.standing != Connection::heard) return;
  --heard_;
  if (waiting_.empty()) return;
  Connection& next = *waiting_.front();
  waiting_.pop_front();
  next.standing = Connection::heard;
  ++heard_;
  watch(next, /*at_once=*/true);
}

void Port::expect(Connection& c) {
  const std::lock_guard lock(mutex_);
  end_hearing(c);
  c.standing = c.is_known() ? Connection::known : Connection::silent;
  if (c.is_known()) return;
  c.since = Clock::now();
  silent_.push_back(&c);
}

void Port::remove(Connection& c) {
  const std::lock_guard lock(mutex_);
  end_hearing(c);
  std::erase(silent_, &c);
  std::erase(waiting_, &c);
}

// ---- How the ORB finds the port, and whose call a thread handles

// An address of this kind, giop:port:tcp:HOST:PORT, only tells the ORB to make the port. The addresses that the port
// publishes are ordinary ones.
struct PortMaker final : giopTransportImpl {
  PortMaker() : giopTransportImpl("giop:port") {}
  giopEndpoint* toEndpoint(const char* address) override {
    static Port* const only = new Port(address);  // never destroyed: some connections last until the process ends
    return only;
  }
  giopAddress* toAddress(const char*) override { return nullptr; }
  CORBA::Boolean isValid(const char*) override { return true; }
  CORBA::Boolean addToIOR(const char*, IORPublish*) override { return false; }
  const omnivector<const char*>* getInterfaceAddress() override { return nullptr; }
};

thread_local Connection* calling = nullptr;  // the connection whose request this thread handles

std::atomic<bool> refuses_callers = false;

// The ORB calls this on the thread that handles a request, before it looks for the object. While the process ends, the
// ORB would still find some objects, miss others, and have nowhere to look in the end: all that is TRANSIENT.
CORBA::Boolean note_caller(omniInterceptors::serverReceiveRequest_T::info_T& info) {
  calling = dynamic_cast<Connection*>(info.giop_s.strand().connection);
  if (!calling) return true;
  calling->note_call(true);
  if (refuses_callers) throw CORBA::TRANSIENT(/*minor=*/0, CORBA::COMPLETED_NO);
  return true;
}

// The ORB's own work needs little memory and must go on when others have used up the memory. So its threads may use the
// reserve, but the calls that they carry out may not.
void run_thread(omniInterceptors::createThread_T::info_T& info) {
  const MemoryEmergency emergency;
  info.run();
}

}  // namespace

void prepare_port() { static const PortMaker maker; }

void watch_callers() {
  omniORB::getInterceptors()->serverReceiveRequest.add(note_caller);
  omniORB::getInterceptors()->createThread.add(run_thread);
}

void refuse_callers() { refuses_callers = true; }
void await_answers(std::chrono::milliseconds most) { open_calls.await_end(most); }

void admit_caller() {
  if (calling) calling->admit();
}

}  // namespace kx::orb
