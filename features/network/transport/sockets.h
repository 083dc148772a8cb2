// What the transports of this system are made of: a stream socket that carries one message after the other. TCP puts
// the length in front of each, 4 bytes, the high one first; pipes have blocks of their own (pipes.cpp).
#pragma once
#include <string>
#include <vector>

#include "include/kx/transport.h"
#include "platform/file/safe_update.h"

namespace kx {

class SocketConnection : public SMI_DRIVER_CONNECTION {
 public:
  explicit SocketConnection(FileDescriptor connected = FileDescriptor()) : socket_(std::move(connected)) {}
  bool connect(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) override;
  bool send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR&) override;
  bool receive(SMI_INCOMING&, SMI_DRIVER_ERROR&) override;
  void disconnect() override;

 protected:
  bool write(std::initializer_list<std::pair<const void*, size_t>> parts, SMI_DRIVER_ERROR&);
  bool read(void* to, size_t size);  // all of it
  bool readInto(SMI_INCOMING&, size_t size);
  // What listens there may be no server of ours, and say nothing for ever.
  void limitFirstAnswer();

  FileDescriptor socket_;

 private:
  size_t take(void* to, size_t most);
  std::vector<uint8_t> ahead_;  // of which the part from taken_ to held_ is received, but not yet taken
  size_t taken_ = 0, held_ = 0;
  bool limited_ = false;
};

// Waits for peers on a socket that its descendant has bound.
class SocketListener : public SMI_DRIVER_LISTENER {
 public:
  SMI_DRIVER_CONNECTION* accept() override;
  void stopListening() override;
  const char16_t* getAddress() override { return address_.c_str(); }

 protected:
  virtual SMI_DRIVER_CONNECTION* serve(FileDescriptor) = 0;  // null: not this one

  FileDescriptor socket_;
  std::u16string address_;
};

void set_error(SMI_DRIVER_ERROR&, SMI_DRIVER_ERROR::Reason, std::u16string_view text);
// For files and sockets: "Connection refused", for example.
void set_system_error(SMI_DRIVER_ERROR&, int number);
bool has_service(const SMI_ADDRESS&, SMI_DRIVER_ERROR&);
void limit_waiting(int socket);  // no send takes longer than a minute

SMI_DRIVER_CONNECTION* get_tcp_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_tcp_listener(const SMI_SETTINGS&);
SMI_DRIVER_CONNECTION* get_pipe_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_pipe_listener(const SMI_SETTINGS&);
SMI_DRIVER_CONNECTION* get_inproc_connection(const SMI_SETTINGS&);
SMI_DRIVER_LISTENER* get_inproc_listener(const SMI_SETTINGS&);

}  // namespace kx
