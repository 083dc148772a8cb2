// Events that scripts run by name or number, now or later, and the timers of timing objects.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/h/session.h"

namespace kx {

// The script functions postevent and triggerevent. Their arguments are an event, by its name or as a value of the
// enumeration `trigevent`, and perhaps what it is to get: a number, and a number or text.
int32_t fnPostEvent(ObThis*, uint32_t count);     // whether it was queued
int32_t fnTriggerEvent(ObThis*, uint32_t count);  // 1 when it ran, else -1
// The event that fnTriggerEvent would run for this name, if all that it has to do is to call the script; or null.
const struct KnownEvent* event_to_call(ObThis*, OB_OBJECT_BASE&, const OBDATA& name);
// What fnTriggerEvent would run for this argument, a name or a number; empty when the object has no such event.
PrototypePlace find_event(ObThis*, OB_OBJECT_BASE*, const OBDATA& event);
// An event to be queued with ob_add_request. Null when the object has none of that name or number.
std::shared_ptr<class ObRequest> event_request(OB_OBJECT_BASE*, const OBDATA& event);

// The functions `start(seconds)` and `stop()` of timing objects.
int32_t timer_Start(ObThis*, uint32_t count);
int32_t timer_Stop(ObThis*, uint32_t count);
void ob_stop_timers(ObThis*);  // all of a session that ends

}  // namespace kx
