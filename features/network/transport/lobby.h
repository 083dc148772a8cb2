// A peer that connects over TCP is a guest in the lobby until his first message is whole. So a stranger who sends
// nothing, or never finishes his message, costs no thread, and no memory except the system's. Even many of them don't
// hinder other clients.
#pragma once
#include <chrono>
#include <list>

#include "platform/file/descriptor.h"

namespace kx {

// The guests of one listening socket, and the thread that looks after all of them.
class Lobby {
 public:
  // Waits for the next guest whose message is whole, and answers his socket. An empty socket means that the listening
  // socket has been shut down.
  FileDescriptor next(int listening);

 private:
  enum class FirstMessage { incomplete, whole, guest_has_left };
  struct Guest {
    FileDescriptor socket;
    std::chrono::steady_clock::time_point since;
    bool has_begun = false;  // the length of his message is known
  };
  void open(int listening);
  bool letIn(int listening);  // false: the listening socket has been shut down
  FirstMessage lookAt(Guest&);
  void sendAway(std::list<Guest>::iterator, std::u16string_view why);
  void endLateOnes();

  FileDescriptor watched_;    // an epoll set with the listening socket and all guests
  std::list<Guest> waiting_;  // the guest who has waited for the longest time comes first
  size_t most_ = 0;           // how many guests may wait at a time; set by open()
};

}  // namespace kx
