// The program kxdisplay_process: the display of a program that isn't ours. That one may have windows or a loop of GTK's
// for itself, or another version of GTK, and a process can have only one of each. It ends with the program.
#include <dlfcn.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <deque>
#include <filesystem>
#include <map>
#include <thread>

#include "platform/display/remote/wire.h"

namespace kx::display {
namespace {

// All pixels of a window, of which the messages bring what has changed.
struct Picture {
  Size size;
  std::vector<uint8_t> bytes;
};

void present(Display& display, std::map<WindowId, Picture>& pictures, Reader in) {
  const auto id = in.take<WindowId>();
  const auto size = in.take<Size>();
  const auto scale = in.take<double>();
  const auto damage = in.take<std::vector<Rect>>();
  Picture& picture = pictures[id];
  const int32_t stride = size.width * 4;
  if (picture.size != size) picture = {size, std::vector<uint8_t>(size_t(stride) * size_t(size.height))};
  for (const Rect damaged : damage) {
    const Rect part = on_device(damaged, scale).intersection({0, 0, size.width, size.height});
    for (int32_t y = part.y; y < part.bottom(); ++y) {
      const size_t length = size_t(part.width) * 4;
      std::memcpy(&picture.bytes[size_t(y) * size_t(stride) + size_t(part.x) * 4], in.take_bytes(length), length);
    }
  }
  display.present(id, {picture.bytes.data(), size.width, size.height, stride, scale}, damage);
}

// The desktop's events for keys that no input method has seen. They stay here, and the program only knows their places.
class UnseenKeys {
 public:
  void keep(const std::shared_ptr<void>& key) {
    constexpr size_t most = 1000;  // a window that closes may forget some
    const std::lock_guard guard(lock_);
    if (key) keys_.push_back(key);
    if (keys_.size() > most) keys_.pop_front();
  }
  std::shared_ptr<void> take(const void* place) {
    const std::lock_guard guard(lock_);
    const auto found = std::ranges::find(keys_, place, &std::shared_ptr<void>::get);
    if (found == keys_.end()) return nullptr;
    std::shared_ptr<void> key = std::move(*found);
    keys_.erase(found);
    return key;
  }

 private:
  std::mutex lock_;
  std::deque<std::shared_ptr<void>> keys_;
};

// Calls the function with the arguments from the message, and sends what it returns.
template <auto function>
void carry_out(Display& display, Channel& channel, Reader in) {
  const auto call = [&]<class Result, class... Arguments>(Result (Display::*)(Arguments...)) {
    std::tuple<Arguments...> arguments;
    std::apply([&](auto&... argument) { (in.take(argument), ...); }, arguments);
    const auto run = [&](auto&... argument) { return (display.*function)(std::move(argument)...); };
    if constexpr (std::is_void_v<Result>) {
      std::apply(run, arguments);
    } else {
      Writer answer;
      answer.put(std::apply(run, arguments));
      channel.send(result, std::move(answer));
    }
  };
  call(function);
}

template <auto... functions>
void dispatch(CallList<functions...>, const Message& message, Display& display, Channel& channel) {
  constexpr void (*all[])(Display&, Channel&, Reader) = {carry_out<functions>...};
  all[message.kind](display, channel, message.read());
}

// Serves one thread with windows, until that has closed its end.
void serve(FileDescriptor socket, decltype(&kx_open_display) open) {
  Channel channel(std::move(socket));
  UnseenKeys keys;
  const std::unique_ptr<Display> display(open([&channel, &keys](Event event) {
    keys.keep(event.unseen);
    Writer message;
    message.put(event);
    channel.send(kx::display::event, std::move(message));
  }));
  Writer answer;
  answer.put(display != nullptr);
  channel.send(result, std::move(answer));
  if (!display) return;
  std::map<WindowId, Picture> pictures;
  while (const std::optional<Message> message = channel.receive()) {
    if (message->kind == present_call) {
      present(*display, pictures, message->read());
      continue;
    }
    if (message->kind == Calls::number<&Display::give_key>()) {
      Reader in = message->read();
      Event key = in.take<Event>();
      key.unseen = keys.take(key.unseen.get());
      if (key.unseen) {
        display->give_key(std::move(key), in.take<Typing>());
      } else {
        Writer done;
        done.put(Event{.kind = Event::key_done, .overtakes = true});
        channel.send(event, std::move(done));
      }
      continue;
    }
    if (message->kind == Calls::number<&Display::hide>()) pictures.erase(message->read().take<WindowId>());
    dispatch(Calls(), *message, *display, channel);
  }
}

FileDescriptor receive_socket(int from) {
  char byte;
  iovec data{&byte, 1};
  alignas(cmsghdr) char room[CMSG_SPACE(sizeof(int))];
  msghdr message{.msg_iov = &data, .msg_iovlen = 1, .msg_control = room, .msg_controllen = sizeof room};
  while (true) {
    const ssize_t got = ::recvmsg(from, &message, MSG_CMSG_CLOEXEC);
    if (got < 0 && errno == EINTR) continue;
    const cmsghdr* const sent = got > 0 ? CMSG_FIRSTHDR(&message) : nullptr;
    if (!sent || sent->cmsg_type != SCM_RIGHTS) return FileDescriptor();
    int socket;
    std::memcpy(&socket, CMSG_DATA(sent), sizeof socket);
    return FileDescriptor(socket);
  }
}

}  // namespace
}  // namespace kx::display

int main(int count, char** words) {
  using namespace kx::display;
  if (count != 2) {
    std::fputs("kxdisplay_process is started by programs that show windows of an application\n", stderr);
    return 2;
  }
  if (::fork() != 0) ::_exit(0);             // the program may wait for all of its children, of which this is none
  program_invocation_short_name = words[1];  // the desktop takes the windows for the program's
  const std::filesystem::path folder = std::filesystem::read_symlink("/proc/self/exe").parent_path();
  void* const library = ::dlopen((folder / "libkxdisplay.so").c_str(), RTLD_NOW);
  const auto open =
      library ? reinterpret_cast<decltype(&kx_open_display)>(::dlsym(library, "kx_open_display")) : nullptr;
  const char is_loaded = open != nullptr;
  if (::send(first_socket, &is_loaded, 1, MSG_NOSIGNAL) != 1 || !open) return 1;
  std::vector<std::jthread> threads;
  while (kx::FileDescriptor socket = receive_socket(first_socket)) threads.emplace_back(serve, std::move(socket), open);
}
