// When a machine loses its power or its cable, nobody tells those who are connected to it. The system would repeat what
// was sent for a quarter of an hour, and wait for an answer for ever.
#pragma once
#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

namespace kx {

// From now on a TCP connection ends when the other machine has confirmed nothing for two minutes. The system asks it
// when nothing else is under way. A machine whose programs work for long answers all the same.
inline void notice_silence(int socket) {
  constexpr int asked_after = 60;        // seconds of silence
  constexpr int asked_again_after = 10;  // seconds
  int given_up_after = 0;                // milliseconds; 0: nobody has set it yet
  socklen_t size = sizeof given_up_after;
  ::getsockopt(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, &given_up_after, &size);
  if (!given_up_after) given_up_after = 120'000;
  const auto set = [socket](int level, int option, int value) {
    ::setsockopt(socket, level, option, &value, sizeof value);
  };
  set(SOL_SOCKET, SO_KEEPALIVE, 1);
  set(IPPROTO_TCP, TCP_KEEPIDLE, asked_after);
  set(IPPROTO_TCP, TCP_KEEPINTVL, asked_again_after);
  set(IPPROTO_TCP, TCP_USER_TIMEOUT, given_up_after);
}

}  // namespace kx
