// What becomes of runtime errors. An error becomes an exception object. If no script catches it, the application's
// event `systemerror`, the host or a message box tells it. The functions that raise errors are in
// runtime/model/error.h.
#pragma once
#include <optional>

#include "runtime/engine/arguments.h"
#include "runtime/model/error.h"
#include "runtime/model/session.h"

namespace kx {

// Describes the error with that message id and text, at the place where the running script stands.
ErrorStruct rt_fill_error_struct(ObThis*, uint32_t message_id, std::u16string_view text);
template <class... Values>
ErrorStruct _rt_build_error_struct(ObThis* s, uint32_t message_id, const Values&... values) {
  return rt_fill_error_struct(s, message_id, format_message(int(message_id), values...));
}
// Fills in the place where the running script stands, and the text and number as they are given.
void rt_fill_error_location(ObThis*, ErrorStruct&, std::u16string_view text, int32_t number);

// An error that a script makes up, without an exception: it is written into the global variable `error`, and the host
// is told. With `run_event`, the application's event `systemerror` runs, too; false when that event has failed.
bool rt_user_error(ObThis*, int32_t number, std::u16string_view text, bool run_event);

// Runs the event `error` of an object that has met a failure. The event gets the arguments `about`, which describe the
// failure, and two variables that it can set. The first one says what is to be done: it is the answer, one of
// ids::exceptionaction. The second one, `substitute`, is a value in place of the missing one. The answer is nothing
// when the event couldn't run.
std::optional<int16_t> run_error_event(ObThis*, OB_OBJECT_BASE*, uint16_t slot, CallArguments about,
                                       NativeVariable& substitute);

// What the global variable `error` says; nothing when there is no error in it.
std::optional<ErrorStruct> _rt_get_current_error_struct(ObThis*);

std::u16string with_details(const ErrorStruct&);  // the error's text and, in a second line, its details if it has any

// Takes the pending exception, so that none is pending afterwards: code outside of scripts has caught it.
ErrorStruct take_thrown_error(ObThis*);
// Takes it, too, and tells it as if nobody had caught it, but not in the midst of a script to which it doesn't belong.
void post_thrown_error(ObThis*);
ErrorStruct ending_error(ObThis*);  // the error that has last ended a run of the session (ended_by_error)

// What a session's host_error_callback can ask for. Any other number means: halt after the application's event `close`.
enum HostErrorAction : int32_t { error_go_on = 1, error_halt = 2 };
// Asks the session's host_error_callback whether the error's message is to be shown. With `may_halt`, the callback can
// also end the application.
bool rt_call_error_handler(ObThis*, const ErrorStruct&, bool may_halt);
// Sends the error messages of all sessions to a log of the host, if no people use the host. With null, message boxes
// show them again.
using HostLog = void (*)(std::u16string_view caption, std::u16string_view text);
void set_host_log(HostLog);

// Shows a message box at once. If the thread has already been asked to quit, it does so after the box.
void rt_error_message_box(ObThis*, std::u16string_view text, std::u16string_view caption);
// Writes an error that a script has signalled to standard error, if there is neither a systemerror script nor a host to
// hear of it. The script goes on, but the run doesn't count as a success.
void report_unheard_signal(ObThis*, const ErrorStruct&);
// Reports the exception with which a call has failed that another session has posted. Nobody waits for the answer of
// such a call, so the error goes to the host's log or to standard error.
void report_failed_post(ObThis*);

}  // namespace kx
