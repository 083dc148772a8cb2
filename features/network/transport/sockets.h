// The base of the transports: stream sockets that carry one message after the other. Over TCP, each message has its
// length in front, as 4 bytes with the highest first. Pipes have blocks of their own (pipes.cpp).
#pragma once
#include <condition_variable>
#include <mutex>
#include <span>
#include <string>
#include <thread>
#include <vector>

#include "include/kx/transport.h"
#include "platform/file/descriptor.h"

namespace kx {

// A connection over a socket. The socket is connected already, or connect() connects it over TCP. The connection reads
// ahead, since most messages are short.
class SocketConnection : public SMI_DRIVER_CONNECTION {
 public:
  explicit SocketConnection(FileDescriptor connected = FileDescriptor()) : socket_(std::move(connected)) {}
  bool connect(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) override;
  bool send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR&) override;
  bool receive(SMI_INCOMING&, SMI_DRIVER_ERROR&) override;
  void disconnect() override;
  bool peerHasGone() const;     // the other end has closed the link
  std::u16string peer() const;  // "127.0.0.1:4711", or "process 123" at the other end of a pipe

 protected:
  bool write(std::initializer_list<std::pair<const void*, size_t>> parts, SMI_DRIVER_ERROR&);
  bool read(void* to, size_t size);  // reads exactly `size` bytes; false: the link has ended before that
  bool readInto(SMI_INCOMING&, size_t size);
  // From now on the first answer must come within two minutes. The program that listens there may be no server of ours,
  // and never answer.
  void limitFirstAnswer();
  // The bytes that were received after the last message.
  std::span<const uint8_t> held() const { return {ahead_.data() + taken_, held_ - taken_}; }
  void lookAhead();  // reads what has arrived, as far as there is room, without waiting

  FileDescriptor socket_;
  bool limited_ = false;  // the first answer hasn't come yet, and the time for it is limited

 private:
  size_t take(void* to, size_t most);

  std::vector<uint8_t> ahead_;  // the bytes from taken_ to held_ were received, but take() hasn't given them out yet
  size_t taken_ = 0;
  size_t held_ = 0;
};

// A client's connection over TCP. While the session's own thread waits for an answer, it reads in place of the reading
// thread: taking each answer over from the reading thread would need more time than everything else in a short call.
// The two threads take turns. A turn lasts until its messages have been handled, so that the messages stay in order.
class SharedConnection final : public SocketConnection {
 public:
  bool connect(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) override;
  bool receive(SMI_INCOMING&, SMI_DRIVER_ERROR&) override;
  void disconnect() override;

  // For the session's thread. Answers a descriptor to wait for, or -1 when the reading thread has to read.
  int beginTurn();
  // Whether a whole message has arrived. A message that has arrived only in part is left to the reading thread, since
  // the rest may never come.
  bool hasMessage();
  using SocketConnection::held;
  void endTurn();

 private:
  enum Turn : uint8_t { nobody, reading_thread, session };
  bool awaitTurn();
  void free();  // gives the turn back
  // The reading thread, which waits for the socket, wakes on these epoll events from now on; 0: on none.
  void wakeReaderOn(uint32_t events);

  FileDescriptor readable_;  // an epoll set, with which the reading thread waits for input
  std::mutex mutex_;         // guards the next three members
  Turn turn_ = reading_thread;
  bool incomplete_ = false;  // a message isn't whole yet, so the reading thread must have the next turn
  bool over_ = false;
  std::condition_variable changed_;
};

// Waits for peers on a socket. A derived class binds the socket.
class SocketListener : public SMI_DRIVER_LISTENER {
 public:
  SMI_DRIVER_CONNECTION* accept() override;
  void stopListening() override;
  const char16_t* getAddress() override { return address_.c_str(); }

 protected:
  virtual SMI_DRIVER_CONNECTION* serve(FileDescriptor) = 0;  // null: this peer is refused

  FileDescriptor socket_;
  std::u16string address_;
};

// Both functions describe a failure in the SMI_DRIVER_ERROR. They answer false, which their callers pass on.
bool set_error(SMI_DRIVER_ERROR&, SMI_DRIVER_ERROR::Reason, std::u16string_view text);
// An errno, such as "Address already in use"; in front of it the address, if there is one.
bool set_system_error(SMI_DRIVER_ERROR&, int number, const std::u16string& address = {});
// Whether a script has said which port or pipe it means. If not, the SMI_DRIVER_ERROR says so.
bool has_service(const SMI_ADDRESS&, SMI_DRIVER_ERROR&);
void limit_waiting(int socket);  // no send takes longer than a minute
void raise_descriptor_limit();   // to the highest number that the system allows, since each client needs a descriptor

SMI_DRIVER_CONNECTION* get_tcp_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_tcp_listener(const SMI_SETTINGS&);
SMI_DRIVER_CONNECTION* get_pipe_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_pipe_listener(const SMI_SETTINGS&);
SMI_DRIVER_CONNECTION* get_inproc_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_inproc_listener(const SMI_SETTINGS&);

}  // namespace kx
