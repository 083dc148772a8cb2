// What a thread does while it waits for an object of another process, and when that object is too busy for the call.
#pragma once
#include "include/kx/com.h"

// What a busy object answers without having done anything. Its caller asks again until its time-out has passed.
inline constexpr HRESULT RPC_E_CALL_REJECTED = RPC_E_CALL_CANCELED + 1;

enum { PENDINGTYPE_TOPLEVEL = 1, PENDINGTYPE_NESTED };  // nested: an earlier call of the thread is waiting, too
enum { PENDINGMSG_CANCELCALL, PENDINGMSG_WAITNOPROCESS, PENDINGMSG_WAITDEFPROCESS };  // the last one paints windows

// For a host that has its own idea of waiting. It is asked about twenty times a second, and replaces the time-out.
struct IMessageFilter : IUnknown {
  static constexpr IID iid = KX_GUID(11);
  virtual uint32_t MessagePending(uint32_t milliseconds_waited, uint32_t pending_type) = 0;
};

// For the calling thread; null takes the filter away. `previous` may be null.
extern "C" HRESULT CoRegisterMessageFilter(IMessageFilter*, IMessageFilter** previous);

namespace kx::com {
IMessageFilter* message_filter();  // of the calling thread, or null
}
