// Objects in other processes. This is a library of its own, libkxcombus, since most programs never need the bus.
#pragma once
#include <memory>

#include "platform/com/com.h"

namespace kx::com {

enum class Offer { factory, running };  // a class, or an object that runs

class Processes {
 public:
  virtual bool available() = 0;
  virtual HRESULT obtain(Offer, const CLSID&, Ref<IDispatch>&) = 0;  // MK_E_UNAVAILABLE: nobody offers it
  virtual void offer(Offer, const CLSID&, uint32_t cookie, IUnknown*) = 0;
  virtual void withdraw(uint32_t cookie) = 0;
  virtual uint32_t serve(uint32_t milliseconds) = 0;

 protected:
  ~Processes() = default;
};
extern "C" Processes* kx_com_processes();

// Runs a program without a shell and without our files. The flag is set when it has failed.
std::shared_ptr<std::atomic<bool>> start_program(std::vector<std::string> words);

// Of the calling thread.
uint32_t call_timeout();           // in milliseconds
IMessageFilter* message_filter();  // or null

}  // namespace kx::com
