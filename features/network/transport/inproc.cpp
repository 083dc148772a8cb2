// Connections within a process: the transports "Loopback" and "Inproc", which are the same. The process has one place
// where a listener can wait for connections, whatever address it was given. If several listeners begin to wait, only
// the last one gets connections.
#include <sys/socket.h>

#include <condition_variable>
#include <deque>

#include "features/network/transport/sockets.h"

namespace kx {
namespace {

struct MeetingPlace {
  std::mutex mutex;  // guards all members
  std::condition_variable changed;
  const void* listener = nullptr;      // who gets new connections; null: nobody listens
  std::deque<FileDescriptor> waiting;  // the listener's ends of connections that it hasn't accepted yet
};

MeetingPlace& meeting_place() {
  static auto* const place = new MeetingPlace;  // never destroyed: a host may exit while its server still waits here
  return *place;
}

class InprocConnection final : public SocketConnection {
 public:
  using SocketConnection::SocketConnection;
  bool connect(const SMI_ADDRESS&, SMI_DRIVER_ERROR& error) override {
    MeetingPlace& place = meeting_place();
    const std::lock_guard lock(place.mutex);
    if (!place.listener) return set_error(error, SMI_DRIVER_ERROR::not_found, u"Inproc");
    int ends[2];
    if (::socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return set_system_error(error, errno);
    for (const int end : ends) limit_waiting(end);  // so that no end waits for ever until the other end reads
    socket_ = FileDescriptor(ends[0]);
    place.waiting.emplace_back(ends[1]);
    place.changed.notify_all();
    return true;
  }
};

class InprocListener final : public SMI_DRIVER_LISTENER {
 public:
  ~InprocListener() override { stopListening(); }

  bool startListening(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) override {
    const std::lock_guard lock(meeting_place().mutex);
    meeting_place().listener = this;
    return true;
  }

  SMI_DRIVER_CONNECTION* accept() override {
    MeetingPlace& place = meeting_place();
    std::unique_lock lock(place.mutex);
    const auto has_news = [&] {
      if (stopped_) return true;
      return place.listener == this && !place.waiting.empty();
    };
    place.changed.wait(lock, has_news);
    if (stopped_) return nullptr;
    FileDescriptor peer = std::move(place.waiting.front());
    place.waiting.pop_front();
    return new InprocConnection(std::move(peer));
  }

  void stopListening() override {
    MeetingPlace& place = meeting_place();
    const std::lock_guard lock(place.mutex);
    stopped_ = true;
    if (place.listener == this) {
      place.listener = nullptr;
      place.waiting.clear();
    }
    place.changed.notify_all();
  }

  const char16_t* getAddress() override { return u"Inproc"; }

 private:
  bool stopped_ = false;
};

}  // namespace

SMI_DRIVER_CONNECTION* get_inproc_connection(const SMI_SETTINGS&) { return new InprocConnection; }
SMI_DRIVER_LISTENER* get_inproc_listener(const SMI_SETTINGS&) { return new InprocListener; }

}  // namespace kx
