// A transport of your own, over a socket that is a file. Each message follows its length.
//
//   c++ -std=c++17 -shared -fPIC $(pkg-config --cflags kx) -o libradio.so radio.cpp
//   kx serve radio@./libradio.so:/tmp/stock stock.kxl stock      a script: driver = "radio@./libradio.so"
//                                                                          application = "/tmp/stock"
#include <kx/transport.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <string>

using namespace kx;

namespace {

std::string path_of(const SMI_ADDRESS& address) {
  const std::u16string service = address.service;
  return {service.begin(), service.end()};
}

// Calls connect() or bind() for that file. False when it fails.
bool with_address(int (*function)(int, const sockaddr*, socklen_t), int socket, const std::string& path) {
  sockaddr_un name{};
  name.sun_family = AF_UNIX;
  if (path.size() >= sizeof name.sun_path) return false;
  path.copy(name.sun_path, path.size());
  return function(socket, reinterpret_cast<const sockaddr*>(&name), sizeof name) == 0;
}

// Says what went wrong, and returns false.
bool fail(SMI_DRIVER_ERROR& error, SMI_DRIVER_ERROR::Reason reason, const std::u16string& text) {
  error.reason = reason;
  text.copy(error.text, std::size(error.text) - 1);
  return false;
}

// One end of a conversation.
class Connection final : public SMI_DRIVER_CONNECTION {
 public:
  explicit Connection(int socket) : socket_(socket) {}
  ~Connection() override { ::close(socket_); }

  bool connect(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) override {
    if (with_address(::connect, socket_, path_of(address))) return true;
    return fail(error, SMI_DRIVER_ERROR::not_found, address.service);
  }

  bool send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR& error) override {
    const uint32_t length = uint32_t(size);
    if (write(&length, sizeof length) && write(message, size)) return true;
    return fail(error, SMI_DRIVER_ERROR::cut_short, u"");
  }

  // Asks for room as the message comes, since its length may be a lie.
  bool receive(SMI_INCOMING& message, SMI_DRIVER_ERROR&) override {
    uint32_t left = 0;
    if (!read(&left, sizeof left) || !message.fits(left)) return false;
    constexpr uint32_t most_at_once = 65536;
    while (left > 0) {
      const uint32_t part = std::min(left, most_at_once);
      uint8_t* const room = message.add(part);
      if (!room || !read(room, part)) return false;
      left -= part;
    }
    return true;
  }

  void disconnect() override { ::shutdown(socket_, SHUT_RDWR); }

 private:
  bool write(const void* from, size_t size) {
    const char* next = static_cast<const char*>(from);
    while (size > 0) {
      const ssize_t sent = ::send(socket_, next, size, MSG_NOSIGNAL);
      if (sent <= 0) return false;
      next += sent;
      size -= size_t(sent);
    }
    return true;
  }
  bool read(void* to, size_t size) { return ::recv(socket_, to, size, MSG_WAITALL) == ssize_t(size); }

  const int socket_;
};

// The server's side, which waits for clients.
class Listener final : public SMI_DRIVER_LISTENER {
 public:
  ~Listener() override { ::close(socket_); }

  bool startListening(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) override {
    path_ = path_of(address);
    address_ = address.service;
    const int probe = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
    if (!with_address(::connect, probe, path_)) ::unlink(path_.c_str());  // left by a server that was killed
    ::close(probe);
    constexpr int most_waiting = 64;
    if (with_address(::bind, socket_, path_) && ::listen(socket_, most_waiting) == 0) return true;
    return fail(error, SMI_DRIVER_ERROR::other, u"can't listen there");
  }
  SMI_DRIVER_CONNECTION* accept() override {
    for (;;) {
      const int peer = ::accept4(socket_, nullptr, nullptr, SOCK_CLOEXEC);
      if (peer >= 0) return new Connection(peer);
      if (errno == EINVAL) return nullptr;  // stopListening() was called
      ::usleep(100'000);                    // too many files are open: until somebody leaves
    }
  }
  void stopListening() override {
    ::shutdown(socket_, SHUT_RDWR);
    ::unlink(path_.c_str());
  }
  const char16_t* getAddress() override { return address_.c_str(); }

 private:
  const int socket_ = ::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0);
  std::string path_;
  std::u16string address_;
};

}  // namespace

// The runtime finds these two by the name that the driver has in `radio@./libradio.so`.
extern "C" SMI_DRIVER_CONNECTION* GetConnection_radio(const SMI_SETTINGS&) {
  return new Connection(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
}
extern "C" SMI_DRIVER_LISTENER* GetListener_radio(const SMI_SETTINGS&) { return new Listener; }
