// Serving calls that come from the other end of a connection: see serving.cpp.
#pragma once
#include "features/network/session/service.h"
#include "runtime/classes/classes.h"

namespace kx {

// Carries out a request of one of the kinds delete_instance to set_property, and sends the answer. `in` has the rest of
// the message, after the id of the caller's queue. Only the session's thread calls this.
void serve_call(ObThis*, const std::shared_ptr<DKX_SESSION_SERVICE>&, DKX_Request, uint32_t sequence,
                SMIMSG_READER& in);

// Whether the other end may call a routine.
bool is_open_to_clients(const PrototypePlace&);

}  // namespace kx
