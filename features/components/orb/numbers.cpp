// The number of a transaction that a call belongs to. It travels in a service context of the ORB's messages, which
// servers that don't know it leave alone.
#include "features/components/orb/internal.h"

#include <omniORB4/callDescriptor.h>
#include <omniORB4/IOP_C.h>
#include <omniORB4/IOP_S.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/GIOP_S.h>
#include <omniORB4/omniInterceptors.h>

#include <utility>

namespace kx::orb {
namespace {

constexpr IOP::ServiceID context_id = 0x4B585401;  // "KXT" and a version
// The transactions of the calls that this thread makes, and of the call that it serves. 0: it belongs to none.
thread_local uint32_t sent = 0;
thread_local uint32_t received = 0;

// The ORB calls `send` for each request that leaves, and `receive` for each that arrives. In a message the number has
// four bytes, the highest first.
CORBA::Boolean send(omni::omniInterceptors::clientSendRequest_T::info_T& info) {
  if (!sent) return true;
  const CORBA::ULong count = info.service_contexts.length();
  info.service_contexts.length(count + 1);
  IOP::ServiceContext& context = info.service_contexts[count];
  context.context_id = context_id;
  context.context_data.length(4);
  for (CORBA::ULong i = 0; i < 4; ++i) context.context_data[i] = CORBA::Octet(sent >> (24 - 8 * i));
  return true;
}

CORBA::Boolean receive(omni::omniInterceptors::serverReceiveRequest_T::info_T& info) {
  received = 0;
  const IOP::ServiceContextList& contexts = info.giop_s.service_contexts();
  for (CORBA::ULong i = 0; i < contexts.length(); ++i) {
    const IOP::ServiceContext& context = contexts[i];
    if (context.context_id != context_id || context.context_data.length() != 4) continue;
    for (CORBA::ULong byte = 0; byte < 4; ++byte) received = received << 8 | context.context_data[byte];
  }
  return true;
}

}  // namespace

CarriedNumber::CarriedNumber(uint32_t number) : outer_(std::exchange(sent, number)) {}
CarriedNumber::~CarriedNumber() { sent = outer_; }

// A call within the process is no message: it runs on the caller's thread, which still has the number that it sends.
uint32_t carried_number(bool within_process) { return within_process ? sent : received; }

void carry_numbers() {
  omniORB::getInterceptors()->clientSendRequest.add(send);
  omniORB::getInterceptors()->serverReceiveRequest.add(receive);
}

}  // namespace kx::orb
