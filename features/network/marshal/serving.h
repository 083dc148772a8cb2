// Serving calls: see serving.cpp.
#pragma once
#include "features/network/session/service.h"
#include "runtime/classes/classes.h"

namespace kx {

// Carries out what one of the kinds delete_instance to set_property asks for, and answers. `in` stands behind the id of
// the caller's queue. On the session's thread.
void dkx_serve_call(ObThis*, const std::shared_ptr<DKX_SESSION_SERVICE>&, DKX_Request, uint32_t sequence,
                    SMIMSG_READER& in);

// Whether somebody outside may call a routine.
bool dkx_may_call(const PrototypePlace&);

}  // namespace kx
