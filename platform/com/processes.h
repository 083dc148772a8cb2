// Objects in other processes, which are reached over the user's session bus. This is a library of its own, libkxcombus,
// since most programs never need the bus.
#pragma once
#include <memory>

#include "platform/com/com.h"

namespace kx::com {

// A class can be offered in two ways: by a factory, which makes a new object for each process that asks, or by one
// running object that all processes share.
enum class OfferKind { factory, running };

// All that libkxcom asks of this library.
class Processes {
 public:
  virtual bool available() = 0;  // whether there is a bus
  // Gets an object from whichever process offers the class. MK_E_UNAVAILABLE: no process does.
  virtual HRESULT obtain(OfferKind, const CLSID&, Ref<IDispatch>&) = 0;
  virtual void offer(OfferKind, const CLSID&, uint32_t cookie, IUnknown*) = 0;
  virtual void withdraw(uint32_t cookie) = 0;
  // Waits for calls of other processes, at most for the given time, and runs them. Answers how many of this thread's
  // objects other processes still hold.
  virtual uint32_t serve(uint32_t milliseconds) = 0;
  virtual void take_back() = 0;  // ends what this thread has lent to other processes

 protected:
  ~Processes() = default;
};
extern "C" Processes* kx_com_processes();

// Runs a program without a shell and without our open files. The flag becomes true when the program can't be started,
// or ends with a failure.
std::shared_ptr<std::atomic<bool>> start_program(std::vector<std::string> words);

// These two belong to the calling thread.
uint32_t call_timeout();           // in milliseconds
IMessageFilter* message_filter();  // or null

}  // namespace kx::com
