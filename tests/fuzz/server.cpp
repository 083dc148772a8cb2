// Whole connections to a server, from the login to the end, over a socket. The first byte says whether a good login
// comes first. Then follow requests: the kind, the length of the body, and the body, in which bytes from C0 on stand
// for texts that chance would never find, and BF for the object that was made last. Whatever comes, the server ends the
// connection when its client does, and serves the next one.
#include <netinet/in.h>
#include <signal.h>
#include <sys/socket.h>

#include <algorithm>
#include <future>
#include <thread>

#include "features/network/network.h"
#include "features/network/session/messages.h"
#include "platform/file/descriptor.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

constexpr const char* source = R"(
-- shelf.sra --
global type shelf from application
end type
event connectionbegin
   if userid = "ann" and password = "secret" then return connectprivilege
   if userid = "" then return connectprivilege   // the gateway of a web server
   return noconnectprivilege
end event

-- n_shelf.sru --
global type n_shelf from nonvisualobject
   string label
   long calls
   any things[]
end type
function string page (string name, long n, string list[])
   calls += 1
   if n > 3 then return string(1 / (n - 4))
   return name + string(n) + string(upperbound(list))
end function
function blob part (string name)
   calls += 1
   if calls > 3 then return blob("")
   return blob(name)
end function
function any put (any thing, ref string name)
   things[upperbound(things) + 1] = thing
   name = label
   return things[1]
end function
)";

constexpr std::u16string_view texts[] = {u"n_shelf", u"page", u"part",  u"put",    u"name",
                                         u"n",       u"list", u"label", u"things", u"ann",
                                         u"secret",  u"12",   u"",      u"shelf",  u"nonvisualobject"};

class Server {
 public:
  Server() {
    const LibraryNames libraries{folder_.file("shelf.kxl")};
    compile_bundle(libraries, source);
    std::promise<std::string> ready;
    std::future<std::string> address = ready.get_future();
    thread_ = std::thread([this, libraries, &ready] {
      const ServeOptions options{u"0", u"", [&](const std::string& at) { ready.set_value(at); }};
      run_application(libraries, u"shelf", u"", false, [&](ObThis* s) { kx_serve_clients(s, options, failure_); });
    });
    const std::string at = address.get();
    port_ = uint16_t(std::stoi(at.substr(at.rfind(':') + 1)));
  }
  ~Server() {
    ::kill(::getpid(), SIGTERM);
    thread_.join();
  }
  uint16_t port() const { return port_; }

 private:
  const TemporaryFolder folder_;
  std::string failure_;
  std::thread thread_;
  uint16_t port_ = 0;
};

class Client {
 public:
  explicit Client(uint16_t port) : socket_(::socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0)) {
    const sockaddr_in to{
        .sin_family = AF_INET, .sin_port = htons(port), .sin_addr = {htonl(INADDR_LOOPBACK)}, .sin_zero = {}};
    const linger at_once{1, 0};  // else the ports would run out
    const timeval patience{.tv_sec = 60, .tv_usec = 0};
    ::setsockopt(socket_.get(), SOL_SOCKET, SO_LINGER, &at_once, sizeof at_once);
    ::setsockopt(socket_.get(), SOL_SOCKET, SO_RCVTIMEO, &patience, sizeof patience);
    if (::connect(socket_.get(), reinterpret_cast<const sockaddr*>(&to), sizeof to) != 0) __builtin_trap();
  }
  void send(std::span<const uint8_t> bytes) { ::send(socket_.get(), bytes.data(), bytes.size(), MSG_NOSIGNAL); }
  void send(const SMIMSG& message) {
    const uint32_t length = htonl(uint32_t(message.size()));
    send({reinterpret_cast<const uint8_t*>(&length), sizeof length});
    send(message.bytes());
  }
  MessagePtr receive() {
    uint32_t length;
    if (!read(&length, sizeof length)) return nullptr;
    std::vector<uint8_t> bytes(ntohl(length));
    return read(bytes.data(), bytes.size()) ? std::make_shared<SMIMSG>(std::move(bytes)) : nullptr;
  }
  void finish() {
    ::shutdown(socket_.get(), SHUT_WR);
    char rest[4096];
    ssize_t got;
    while ((got = ::recv(socket_.get(), rest, sizeof rest, 0)) > 0) {}
    if (got < 0 && errno == EAGAIN) __builtin_trap();  // the server has forgotten this connection
  }

 private:
  bool read(void* to, size_t size) { return !size || ::recv(socket_.get(), to, size, MSG_WAITALL) == ssize_t(size); }
  const FileDescriptor socket_;
};

void log_in(Client& client) {
  SMIMSG login;
  dkx_write_request_header(login, create_session);
  for (const std::u16string_view text : {u"", u"here", u"me", u"ann", u"secret", u""}) login.writeString(text);
  login.writeULong(1);
  client.send(login);
  client.receive();
}

void write(SMIMSG& message, std::span<const uint8_t> body, uint32_t instance) {
  for (const uint8_t byte : body) {
    if (byte >= 0xC0 && byte < 0xFF) message.writeString(texts[(byte - 0xC0) % std::size(texts)]);
    else if (byte == 0xBF) message.writeULong(instance);
    else message.writeByte(byte);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static const Server server;
  if (!size) return 0;
  Client client(server.port());
  if (data[0] & 1) log_in(client);
  uint32_t instance = 0;
  bool in_step = true;  // until bytes were sent that may be the half of a message
  for (std::span<const uint8_t> input(data + 1, size - 1); input.size() > 2;) {
    const uint8_t kind = input[0];
    const std::span<const uint8_t> body = input.subspan(2, std::min<size_t>(input[1], input.size() - 2));
    input = input.subspan(2 + body.size());
    if (kind >= 250) {
      client.send(body);
      in_step = false;
      continue;
    }
    SMIMSG message;
    dkx_write_request_header(message, DKX_Request(kind > 200 ? uint8_t(exec_web_kx) : kind % 18));
    if (kind <= 200) message.writeString(u"");  // the queue that waits for the answer
    write(message, body, instance);
    client.send(message);
    if (kind % 18 != create_instance || kind > 200 || !in_step) continue;
    const MessagePtr reply = client.receive();
    if (!reply) break;
    (void)dkx_read_instance_reply(reply, instance);
  }
  client.finish();
  return 0;
}
