// Events that scripts run by name or number, now or later, and the timers of timing objects.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/h/session.h"

namespace kx {

// Natives: (event name or trigevent value [, word, long or string])
int32_t fnPostEvent(ObThis*, uint32_t count);     // whether it was queued
int32_t fnTriggerEvent(ObThis*, uint32_t count);  // 1 when it ran, else -1
// The event that fnTriggerEvent would run for this name, if all that it has to do is to call the script; or null.
const struct KnownEvent* event_to_call(ObThis*, OB_OBJECT_BASE&, const OBDATA& name);
// What it would run for this argument, a name or a number; empty when the object has no such event.
PrototypePlace find_event(ObThis*, OB_OBJECT_BASE*, const OBDATA& event);
// For ob_add_request. Null when the object has no event of that name or number.
std::shared_ptr<class ObRequest> event_request(OB_OBJECT_BASE*, const OBDATA& event);

int32_t timer_Start(ObThis*, uint32_t count);  // (interval in seconds)
int32_t timer_Stop(ObThis*, uint32_t count);
void ob_stop_timers(ObThis*);  // the session ends

}  // namespace kx
