// Events that scripts run by name or number, now or later, and the timers of timing objects.
#pragma once
#include "runtime/classes/classes.h"
#include "runtime/model/session.h"

namespace kx {

// The script functions postevent and triggerevent. Their first argument is an event, by its name or as a value of the
// enumeration `trigevent`. Two more arguments can be passed along to the event: a number, and a number or text.
int32_t fnPostEvent(ObThis*, uint32_t count);     // whether it was queued
int32_t fnTriggerEvent(ObThis*, uint32_t count);  // 1 when it ran, else -1
// The event that fnTriggerEvent would run for this name, if it would only have to call the event's script; otherwise
// null.
const struct KnownEvent* event_to_call(ObThis*, OB_OBJECT_BASE&, const OBDATA& name);
// The event that fnTriggerEvent would run for this argument, a name or a number; empty when the object has no such
// event.
PrototypePlace find_event(ObThis*, OB_OBJECT_BASE*, const OBDATA& event);
// A request that runs the event, to be queued with ob_add_request. Null when the object has no event of that name or
// number.
std::shared_ptr<class ObRequest> event_request(OB_OBJECT_BASE*, const OBDATA& event);

// ---- timers.cpp: the functions `start(seconds)` and `stop()` of timing objects
int32_t timer_Start(ObThis*, uint32_t count);
int32_t timer_Stop(ObThis*, uint32_t count);
void stop_timers(ObThis*);  // stops all timers of a session that ends

}  // namespace kx
