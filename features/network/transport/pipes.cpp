// The transport "NamedPipes": sockets in the file system, for programs of one machine.
//
// Everything that is sent is a block. A block begins with 24 bytes that tell what it is; in a data block, a message
// follows. The end that wants to disconnect asks the other end, which answers when it has finished sending. All numbers
// have the low byte first.
//
//   0  u32  bytes that follow; 0 in a control block      12  u32  token of a request to disconnect, as in its answer
//   4  u32  1 data, 0 control                            16  u32  0
//   8  u32  1 request to disconnect, 2 its answer        20  u32  0
//
// Pipes lie in a folder that belongs to the user. If both ends have the property PipeFolder, pipes lie in that folder
// instead, and everybody who may use the folder may connect.
#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>
#include <unistd.h>

#include <atomic>
#include <bit>
#include <cerrno>
#include <filesystem>

#include "features/network/transport/sockets.h"
#include "platform/text/text.h"
#include "platform/thread/thread.h"

namespace kx {
namespace {

// The first 24 bytes of a block, as above.
struct Block {
  uint32_t size = 0;
  uint32_t type = 0;     // is_data, or 0
  uint32_t control = 0;  // ask or answer
  uint32_t token = 0;    // 1 if this end waits for the answer to its request
  uint32_t unused[2] = {};
  enum : uint32_t { is_data = 1, ask = 1, answer = 2 };
};
static_assert(sizeof(Block) == 24 && std::endian::native == std::endian::little);

constexpr std::chrono::milliseconds time_to_part{2000};  // how long to wait for the answer to a request to disconnect

// The name of a pipe as clients of other machines would write it, and as people know it from error texts.
std::u16string pipe_name(const SMI_ADDRESS& address) {
  std::u16string machine = address.location;
  if (machine.empty()) machine = u".";
  return u"\\\\" + machine + u"\\PIPE\\" + address.service;
}

// Whether the address means this machine. Pipes don't lead to other machines.
bool is_here(const SMI_ADDRESS& address) {
  char host[256] = {};
  ::gethostname(host, sizeof host - 1);
  const std::u16string_view location = address.location;
  if (location.empty() || location == u".") return true;
  return same_name(location, u"localhost") || same_name(location, to_utf16(host));
}

// Where pipes lie unless the property PipeFolder says otherwise.
std::string own_folder() {
  const char* const runtime = std::getenv("XDG_RUNTIME_DIR");
  if (runtime && *runtime) return std::string(runtime) + "/kx/PIPE";
  return "/tmp/kx-" + std::to_string(::geteuid()) + "/PIPE";
}

// Whether the folder belongs to this user, or doesn't exist yet. Another user could have made the folder to receive the
// passwords of clients.
bool is_own(const std::string& folder) {
  struct stat found;
  if (::lstat(folder.c_str(), &found) != 0) return true;
  return found.st_uid == ::geteuid() && S_ISDIR(found.st_mode);
}

// Finds the path of a pipe's socket. `given_folder` is the property PipeFolder, or empty. Answers false if the pipe's
// name can't be the name of a file or is too long, or if the usual folder belongs to another user.
bool find_socket(const std::u16string& given_folder, const SMI_ADDRESS& address, sockaddr_un& found) {
  const std::string name = to_utf8(address.service);
  std::string folder = to_utf8(given_folder);
  if (given_folder.empty()) {
    folder = own_folder();
    const std::string above = folder.substr(0, folder.rfind('/'));
    if (!is_own(folder) || !is_own(above)) return false;
  }
  const std::string path = folder + "/" + name;
  found = {.sun_family = AF_UNIX};
  if (name.find('/') != name.npos || name == "." || name == "..") return false;
  if (path.size() >= sizeof found.sun_path) return false;
  path.copy(found.sun_path, path.size());
  return true;
}

class PipeConnection final : public SocketConnection {
 public:
  explicit PipeConnection(std::u16string folder) : folder_(std::move(folder)) {}
  explicit PipeConnection(FileDescriptor connected) : SocketConnection(std::move(connected)) {}

  bool connect(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) override {
    sockaddr_un path;
    if (!has_service(address, error)) return false;
    if (!is_here(address) || !find_socket(folder_, address, path))
      return set_error(error, SMI_DRIVER_ERROR::not_found, pipe_name(address));
    socket_ = FileDescriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    limit_waiting(socket_.get());
    if (::connect(socket_.get(), reinterpret_cast<sockaddr*>(&path), sizeof path) == 0) {
      limitFirstAnswer();
      return true;
    }

    // EAGAIN: the server is there, but hasn't let anybody in for a minute.
    if (errno == ENOENT || errno == ECONNREFUSED) set_error(error, SMI_DRIVER_ERROR::not_found, pipe_name(address));
    else if (errno == EAGAIN) set_error(error, SMI_DRIVER_ERROR::busy, pipe_name(address));
    else set_system_error(error, errno);
    return false;
  }

  bool send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR& error) override {
    const std::lock_guard lock(sending_);
    const Block head{.size = uint32_t(size), .type = Block::is_data};
    return write({{&head, sizeof head}, {message, size}}, error);
  }

  bool receive(SMI_INCOMING& message, SMI_DRIVER_ERROR&) override {
    reader_ = std::this_thread::get_id();  // for disconnect()
    Block head;
    if (!read(&head, sizeof head)) return over();
    if (head.size && head.type == Block::is_data) return readInto(message, head.size) || over();
    const bool asks_to_part = !head.size && !head.type && head.control == Block::ask;
    if (asks_to_part) {
      SMI_DRIVER_ERROR ignored;
      const std::lock_guard lock(sending_);
      left_ = true;
      head.control = Block::answer;  // the answer has the token of the request
      write({{&head, sizeof head}}, ignored);
    }
    return over();  // the other end has asked to disconnect, has answered our request, or has sent something unknown
  }

  // The end that disconnects first asks the other end, and waits for its answer. The reading thread doesn't wait, since
  // it would have to receive the answer itself.
  void disconnect() override {
    const bool is_reader = std::this_thread::get_id() == reader_;
    if (is_reader) over_.set();  // it may end without another look at the link
    const bool is_first = !left_.exchange(true);
    if (is_first && waitForSender()) {  // waitForSender() has locked `sending_`
      const Block request{.control = Block::ask, .token = is_reader ? 0u : 1u};
      SMI_DRIVER_ERROR ignored;
      const bool asked = write({{&request, sizeof request}}, ignored);
      sending_.unlock();
      const bool has_reader = reader_ != std::thread::id();
      if (asked && !is_reader && has_reader) over_.wait(time_to_part);
    }
    SocketConnection::disconnect();
  }

 private:
  // Waits until a message that another thread is sending has gone, but not longer than `time_to_part`. True: this
  // thread has locked `sending_`.
  bool waitForSender() {
    constexpr std::chrono::milliseconds step{10};
    for (auto left = time_to_part; left > step; left -= step) {
      if (sending_.try_lock()) return true;
      std::this_thread::sleep_for(step);
    }
    return sending_.try_lock();
  }
  // Notes that nothing more will be received. Answers false, which receive() passes on.
  bool over() {
    over_.set();
    return false;
  }

  const std::u16string folder_;
  std::mutex sending_;
  std::atomic<std::thread::id> reader_{};
  std::atomic<bool> left_{false};  // one end has asked to disconnect
  Event over_;                     // set when nothing more will be received
};

// Servers that begin or end at the same moment do so one after the other, or one could remove the socket of another.
// The turn lasts as long as the descriptor.
FileDescriptor take_turn(const std::filesystem::path& folder) {
  FileDescriptor turn(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  constexpr int most_tries = 500;  // every 10 ms: in a folder of several users, one of them may keep the others waiting
  for (int i = 0; i < most_tries && ::flock(turn.get(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK; ++i)
    std::this_thread::sleep_for(std::chrono::milliseconds(10));
  return turn;
}

class PipeListener final : public SocketListener {
 public:
  explicit PipeListener(std::u16string folder) : folder_(std::move(folder)) {}
  ~PipeListener() override {
    if (!socket_) return;
    const FileDescriptor turn = take_turn(std::filesystem::path(path_.sun_path).parent_path());
    // The next server may have begun already, and have a socket of its own there.
    struct stat found {};
    const bool is_own = ::lstat(path_.sun_path, &found) == 0 && found.st_ino == made_.st_ino &&
                        found.st_ctim.tv_sec == made_.st_ctim.tv_sec && found.st_ctim.tv_nsec == made_.st_ctim.tv_nsec;
    if (is_own) ::unlink(path_.sun_path);
  }

  bool startListening(const SMI_ADDRESS& address, SMI_DRIVER_ERROR& error) override {
    if (!has_service(address, error)) return false;
    if (!find_socket(folder_, address, path_)) return set_error(error, SMI_DRIVER_ERROR::not_found, pipe_name(address));

    // The usual folder is made if need be, for this user alone. The folder from the property PipeFolder must be there,
    // and the folder's access rights decide who may connect.
    std::error_code ignored;
    const std::filesystem::path folder = std::filesystem::path(path_.sun_path).parent_path();
    if (folder_.empty()) {
      std::filesystem::create_directories(folder, ignored);
      ::chmod(folder.c_str(), S_IRWXU);
    }

    // If there is a socket on which nobody listens, a server that was killed has left it behind. So the socket is
    // removed.
    const FileDescriptor turn = take_turn(folder);
    const auto* const path = reinterpret_cast<const sockaddr*>(&path_);
    FileDescriptor socket(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::connect(socket.get(), path, sizeof path_) != 0 && errno == ECONNREFUSED) ::unlink(path_.sun_path);

    socket = FileDescriptor(::socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0));
    if (::bind(socket.get(), path, sizeof path_) != 0 || ::listen(socket.get(), SOMAXCONN) != 0)
      return set_system_error(error, errno, pipe_name(address));
    if (!folder_.empty()) ::chmod(path_.sun_path, 0666);  // everybody who can reach the folder may connect
    ::lstat(path_.sun_path, &made_);
    socket_ = std::move(socket);
    address_ = u"pipe:" + std::u16string(address.service);  // what getAddress() answers
    return true;
  }

 private:
  // Whether this user, or root, is at the other end.
  static bool is_own_user(int socket) {
    ucred peer{};
    socklen_t size = sizeof peer;
    if (::getsockopt(socket, SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0) return false;
    return peer.uid == ::geteuid() || peer.uid == 0;
  }
  SMI_DRIVER_CONNECTION* serve(FileDescriptor socket) override {
    if (folder_.empty() && !is_own_user(socket.get())) return nullptr;
    limit_waiting(socket.get());
    return new PipeConnection(std::move(socket));
  }

  const std::u16string folder_;
  sockaddr_un path_{};
  struct stat made_ {};  // the socket's file
};

std::u16string folder_of(const SMI_SETTINGS& settings) {
  const char16_t* const folder = settings.getProperty(u"PipeFolder");
  return folder ? folder : u"";
}

}  // namespace

SMI_DRIVER_CONNECTION* get_pipe_connection(const SMI_SETTINGS& s) { return new PipeConnection(folder_of(s)); }
SMI_DRIVER_LISTENER* get_pipe_listener(const SMI_SETTINGS& s) { return new PipeListener(folder_of(s)); }

}  // namespace kx
