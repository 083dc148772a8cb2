// For a transport of your own for messages between runtimes. A connection whose driver is "radio@libradio.so" loads
// that library and calls its function GetConnection_radio; a server also needs GetListener_radio. From then on "radio"
// is enough.
//
//   extern "C" kx::SMI_DRIVER_CONNECTION* GetConnection_radio(const kx::SMI_SETTINGS&);
//   extern "C" kx::SMI_DRIVER_LISTENER* GetListener_radio(const kx::SMI_SETTINGS&);
//
// A driver needs no thread of its own: the runtime has one that waits in receive(), and one in accept(). It deletes
// what the two functions and accept() return. The order of the virtual functions is the binary interface: new ones are
// only ever appended.
#pragma once
#include <stddef.h>
#include <stdint.h>

namespace kx {

// What a script has set as the connection's `options`, and its other properties. Only valid during the call.
class SMI_SETTINGS {
 public:
  virtual const char16_t* getProperty(const char16_t* name) const = 0;  // null: not set
  virtual int32_t getPropertyLong(const char16_t* name, int32_t otherwise) const = 0;

 protected:
  ~SMI_SETTINGS() = default;
};

// The properties `location` and `application`: never null, perhaps empty.
struct SMI_ADDRESS {
  const char16_t* location;
  const char16_t* service;
};

// Why something has failed. `text` is the server's name for the first three reasons, and what happened for the last.
struct SMI_DRIVER_ERROR {
  enum Reason : int32_t { none, busy, not_found, shutting_down, cut_short, not_connected, other };
  Reason reason = none;
  char16_t text[256] = {};
};

// Takes a message as it comes in.
class SMI_INCOMING {
 public:
  // Room for the next `size` bytes. Null if the message would become too long: end the connection. Ask for no more than
  // is about to arrive, so that a peer can't take memory with a number alone.
  virtual uint8_t* add(size_t size) = 0;
  // Whether the message can have this many more bytes.
  virtual bool fits(size_t size) const = 0;

 protected:
  ~SMI_INCOMING() = default;
};

class SMI_DRIVER_CONNECTION {
 public:
  virtual ~SMI_DRIVER_CONNECTION() = default;
  // False means failure, in all functions.
  virtual bool connect(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) = 0;
  // One message at a time. The peer's receive() gets the very same bytes.
  virtual bool send(const uint8_t* message, size_t size, SMI_DRIVER_ERROR&) = 0;
  // Waits for the next message. False: there won't be any more, without an error if the peer has ended the connection.
  virtual bool receive(SMI_INCOMING&, SMI_DRIVER_ERROR&) = 0;
  // Can be called by any thread, and more than once. It makes the other functions stop waiting and return.
  virtual void disconnect() = 0;
};

class SMI_DRIVER_LISTENER {
 public:
  virtual ~SMI_DRIVER_LISTENER() = default;
  virtual bool startListening(const SMI_ADDRESS&, SMI_DRIVER_ERROR&) = 0;
  // Waits for the next peer. Null once stopListening was called.
  virtual SMI_DRIVER_CONNECTION* accept() = 0;
  virtual void stopListening() = 0;
  // Where clients find it, "127.0.0.1:4711" for example. Valid as long as the listener.
  virtual const char16_t* getAddress() = 0;
};

using SMI_CONNECTION_ENTRY = SMI_DRIVER_CONNECTION* (*)(const SMI_SETTINGS&);
using SMI_LISTENER_ENTRY = SMI_DRIVER_LISTENER* (*)(const SMI_SETTINGS&);

}  // namespace kx
