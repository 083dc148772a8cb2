// What becomes of runtime errors: exception objects, the application's error event, the host, the message box. Raising
// them is in runtime/h/error.h.
#pragma once
#include <optional>

#include "runtime/engine/arguments.h"
#include "runtime/h/error.h"
#include "runtime/h/session.h"

namespace kx {

// The error with that message id and text, raised where the running script stands.
ErrorStruct rt_fill_error_struct(ObThis*, uint32_t message_id, std::u16string_view text);
template <class... Values>
ErrorStruct _rt_build_error_struct(ObThis* s, uint32_t message_id, const Values&... values) {
  return rt_fill_error_struct(s, message_id, format_message(int(message_id), values...));
}
// Fills in the place only; text and number stay as they are given.
void rt_fill_error_location(ObThis*, ErrorStruct&, std::u16string_view text, int32_t number);

// An error that a script makes up, for the global error object. With `run_event` the application's systemerror event
// runs; false when that has failed.
bool rt_user_error(ObThis*, int32_t number, std::u16string_view text, bool run_event);

// Runs the event `error` of an object that has met a failure. The event gets what there is to say `about` it, then a
// variable for what is to be done, and `substitute` for a value in place of the missing one. Answers one of
// ids::exceptionaction; nothing when the event couldn't run.
std::optional<int16_t> rt_run_error_event(ObThis*, OB_OBJECT_BASE*, uint16_t slot, CallArguments about,
                                          NativeVariable& substitute);

// The content of the global error object, to be passed on; nothing when there is no error.
std::optional<ErrorStruct> _rt_get_current_error_struct(ObThis*);

std::u16string with_details(const ErrorStruct&);  // the error's text and, in a second line, its details if it has any

// The pending exception, which is gone afterwards: somebody outside of scripts has caught it.
ErrorStruct rt_take_exception(ObThis*);
ErrorStruct rt_ending_error(ObThis*);  // the one that has last ended a run of the session (ended_by_error)

// What a session's host_error_callback wants. All other numbers: halt, after the application's event close.
enum HostErrorAction : int32_t { error_go_on = 1, error_halt = 2 };
// Asks that callback whether the message is to be shown. With `may_halt`, the host can also end the application by it.
bool rt_call_error_handler(ObThis*, const ErrorStruct&, bool may_halt);
// A host without people takes the messages of all its sessions for its log; null gives the message box back.
using HostLog = void (*)(std::u16string_view caption, std::u16string_view text);
void rt_set_host_log(HostLog);

// A message box that interrupts everything. If the thread has already been asked to quit, it does so after the box.
void rt_error_message_box(ObThis*, std::u16string_view text, std::u16string_view caption);
// What a script signals when there is neither a systemerror script nor a host to hear it goes to standard error. The
// script goes on, but the run doesn't count as a success.
void rt_report_unheard_signal(ObThis*, const ErrorStruct&);
// Tells of the exception that a call has left which another session has posted: nobody waits for the answer of such a
// call, so the error goes to the host's log or to standard error.
void rt_report_failed_post(ObThis*);

}  // namespace kx
