// Lets scripts decide what happens after a failed call.
#include "features/components/client/client.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/typedef/ids/connection.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/orb.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

// `script` is the script object of the ORB or connection that the failed call went through; null when there is none.
// Its event `error` gets the error, and a variable for what the call is to return instead.
ErrorAction ask_error_event(ObThis* s, OB_OBJECT_BASE* script, const ErrorStruct& error, OBDATA& substitute) {
  using namespace ids::exceptionaction;  // what the event can answer: exceptionfail, exceptionignore ...
  if (!script) return ErrorAction::fail;
  const bool of_orb = object_is_a(s, script, class_handle(s->typedef_group_id, ids::type::orb));
  const uint16_t slot = of_orb ? ids::orb::event::error : ids::connection::event::error;
  if (!ob_does_event_script_exist(s, class_place(s, script->getClassInfo()->handle()), slot)) return ErrorAction::fail;
  CallArguments about(s, {node_uint(uint16_t(error.number)), node_string(s, error.text)});
  // The event's next parameters say where in a script an error has happened. This one has happened elsewhere, so they
  // are null: the names of window (only an ORB's event has that), object and script, then the line.
  const size_t names = of_orb ? 3 : 2;
  for (size_t i = 0; i < names; ++i) about.add(node_null(type_string));
  about.add(node_null(type_uint));

  NativeVariable result(s, ot_init_node_for_type(s, class_handle(no_group, type_any)));
  const auto action = run_error_event(s, script, slot, std::move(about), result);
  switch (action.value_or(exceptionfail)) {
    case exceptionignore: return ErrorAction::ignore;
    case exceptionretry: return ErrorAction::retry;
    case exceptionsubstitutereturnvalue: substitute = result.take(); return ErrorAction::substitute;
    default: return ErrorAction::fail;
  }
}

}  // namespace kx
