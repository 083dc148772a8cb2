// Calls from other sessions, as the object's own session carries them out. Errors never reach the error handling of
// this session: they go to the caller, and the errors of posted calls go to standard error or the host's log.
#include <algorithm>

#include "runtime/distrib/parcel.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/runtimeerror.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

namespace {

ErrorStruct make_error(ObThis* s, uint32_t message) {
  ErrorStruct error;
  rt_fill_error_location(s, error, format_message(int(message), unknown_member),
                         int32_t(rt_normalize_error_id(message)));
  return error;
}

// The error that the caller gets if a call has failed without an exception. A call that was halted may have done a part
// of its work: the caller can tell this from a fault in a script.
ErrorStruct failure(ObThis* s, RemoteCall::Kind kind) {
  return make_error(s, was_halted(s) ? uint32_t(err_request_aborted) : remote_failure(kind));
}

}  // namespace

ErrorStruct describe_exception(ObThis* s, OB_OBJECT_BASE* exception, RemoteCall::Kind kind) {
  namespace field = ids::runtimeerror;
  ErrorStruct error = failure(s, kind);
  if (!exception || s->links->broken_off) return error;  // a halt breaks off waits, which then throw exceptions
  const auto is_a = [&](uint16_t type) { return object_is_a(s, exception, class_handle(s->typedef_group_id, type)); };
  if (is_a(ids::type::throwable) && !string_field(exception, field::text).empty())
    error.text = string_field(exception, field::text);
  if (is_a(ids::type::runtimeerror)) {
    error.number = int16_t(ob_get_long_field(exception, field::number));
    error.line = uint16_t(ob_get_long_field(exception, field::line));
    error.group_name = string_field(exception, field::objectname);
    error.class_name = string_field(exception, field::class_);
    error.routine_name = string_field(exception, field::routinename);
  }
  return error;
}

namespace {

// Marks the arguments for read-only parameters. The routine doesn't take these over, so they are freed after the call.
// False after an error: the caller has no right to call the routine.
bool lend_readonly(ObThis* s, OB_OBJECT_BASE& object, const RemoteCall& call, std::span<OBDATA> arguments) {
  const OB_RUNTIME_CLASS& type = *object.getClassInfo();
  uint16_t slot = call.number;
  if (!call.name.empty())
    slot = rtRoutineSearch(s, {.instance = &object, .type = {}}, call.name, arguments, call.event);
  const PrototypePlace found = ob_type_vtable_module_srch(s, {type.group, type.entry}, slot);
  if (!found) return true;  // there is no such routine, which the call itself reports
  const bool inherited = found.owner.group != type.group;
  if (!ob_is_class_member_accessable(found.prototype->access(), call.caller, inherited)) {
    rt_error(s, err_not_accessible);
    return false;
  }
  const int count = std::min<int>(found.prototype->parameter_count(), int(arguments.size()));
  for (int i = 0; i < count; ++i) {
    const Parameter parameter = get_parameter(*found.owner.group, *found.prototype, i);
    const bool is_read_only = parameter.mode() == Parameter::readonly;
    if (is_read_only && !arguments[i].is_reference()) arguments[i].flags |= mode_readonly;
  }
  return true;
}

// Reads or sets one item of an array field, or reads the number of its last item, so that the other items needn't
// travel. `given` is the new value of the item; null: it is to be read. If the array has no such item, the result is a
// value without a type. If the field has no array at all, the result is null, and nothing is set.
int32_t use_item(ObThis* s, OB_OBJECT_BASE& object, const RemoteCall& call, OBDATA* given, OBDATA& result) {
  OBDATA* const field = object.getFieldRef(call.number);
  if (!field || !field->is_array()) return call_failed;
  ScriptArray* const array = field->array;
  if (call.item == RemoteCall::upper_bound) {
    int32_t bound = 0;
    if (array) bound = array->unbounded ? int32_t(array->count) : array->bounds().front().upper;
    result = node_long(bound);
    result.flags |= field->flags & flag_null;
    return call_done;
  }
  if (!array) {
    result = node_null(field->type, field->group);
    return call_done;
  }
  const bool may_change = given || call.to_change;
  const bool grows = may_change && array->unbounded;
  if (call.item >= array->count && !grows) {
    result = OBDATA{};
    return call_done;
  }
  OBDATA* const item = ot_array_index(s, *array, call.item);
  if (!item) return call_failed;
  if (!given) {
    result = node_borrowed(*item);
    return call_done;
  }
  const OBDATA value = std::exchange(*given, {});  // the item takes it over
  if (array->item_type() == type_any) {
    ot_assign_lvalue_any(s, *item, value);
    return call_done;
  }
  return ot_set_lvalue(s, *item, value) ? call_done : call_failed;
}

int32_t run_call(ObThis* s, OB_OBJECT_BASE& object, const RemoteCall& call, CallArguments& arguments, OBDATA& result) {
  const uint32_t count = uint32_t(arguments.size());
  // The object may itself be a proxy. A post to it is posted on, since waiting for its end would hold up the posts
  // after it.
  auto* const proxy = call.reply_wanted ? nullptr : dynamic_cast<OB_OBJECT_REMOTE*>(&object);
  if (proxy) {
    if (call.name.empty()) return proxy->invokeStaticAsync(/*type=*/nullptr, call.number, count, arguments.begin());
    return proxy->invokeDynamicAsync(/*type=*/nullptr, call.event, call.name, count, arguments.begin());
  }
  if (!lend_readonly(s, object, call, arguments)) return call_failed;
  if (call.name.empty()) return object.invokeStatic(/*type=*/nullptr, call.number, count, arguments.begin(), result);
  return object.invokeDynamic(/*type=*/nullptr, call.event, call.name, count, arguments.begin(), result);
}

// Does to the object what was done to its proxy.
int32_t carry_out(ObThis* s, OB_MARSHALING& channel, OBDATA& result) {
  const RemoteCall& call = channel.call;
  CallArguments* const arguments = channel.getArguments(s);
  OB_OBJECT_BASE* const object = channel.getTarget(s);
  if (!arguments) return call_failed;
  if (!object) {
    if (call.kind == RemoteCall::destroy) return call_done;  // it has ended already
    if (call.kind == RemoteCall::call && call.reply_wanted) rt_error(s, err_null_object);
    return call_failed;
  }
  const uint32_t count = uint32_t(arguments->size());
  const bool reads_or_has_value = call.kind == RemoteCall::get_field || count == 1;
  if (call.item != RemoteCall::whole_field && reads_or_has_value)
    return use_item(s, *object, call, count ? arguments->begin() : nullptr, result);
  switch (call.kind) {
    case RemoteCall::call: return run_call(s, *object, call, *arguments, result);
    case RemoteCall::set_field:
      if (count != 1 || call.number >= object->getNumFields()) return call_failed;
      return object->setField(call.number, std::exchange((*arguments)[0], {}));
    case RemoteCall::get_field: {
      const int32_t status = object->getField(call.number, result);
      result = node_borrowed(result);
      return status;
    }
    case RemoteCall::destroy: return object->destroyUnlessItFails();
  }
  return call_failed;
}

}  // namespace

ObInprocRequest::ObInprocRequest(std::shared_ptr<OB_MARSHALING> given) : channel(std::move(given)) {
  channel->sequence = sequence;  // by which the reply is recognized
}

int32_t ObInprocRequest::execute(ObThis* s) {
  if (!channel->beginServing()) return queue_done;  // the caller has given up
  const RtLevelGuard outside(s);                    // at the end of an outermost call, garbage is collected
  OBDATA result = node_null(type_any);
  bool done = carry_out(s, *channel, result) >= 0 && !s->engine.pending_exception;
  if (done && isSync()) done = channel->setResult(s, result);
  drop_value(s, result);
  send_changed_values(s);  // what the script has changed in objects of other sessions
  // For a script that waits below. But who only reads changes nothing: two sessions that hold each other's fields would
  // go on reading for ever.
  if (channel->call.kind != RemoteCall::get_field) update_held_fields(s);
  if (done && !s->engine.pending_exception) {  // dropping and sending can fail, too
    channel->sendReply(s);
    return queue_done;
  }
  if (!isSync() && s->engine.pending_exception) report_failed_post(s);
  OB_OBJECT_BASE* const exception = std::exchange(s->engine.pending_exception, nullptr);
  const ErrorStruct error = describe_exception(s, exception, channel->call.kind);
  if (exception) release_object(s, exception);
  channel->sendErrorReply(s, error);
  return queue_done;
}

std::u16string ObInprocRequest::name(ObThis* s) const {
  const RemoteCall& call = channel->call;
  OB_OBJECT_BASE* const object = call.kind == RemoteCall::call ? channel->getTarget(s) : nullptr;
  if (!object) return {};
  const ClassPlace type = class_place(s, object->getClassInfo()->handle());
  return call.name.empty() ? full_name(s, type, call.number) : std::u16string(type.name()) + u"." + call.name;
}

// Runs when `execute` has thrown a C++ exception.
int32_t ObInprocRequest::abort(ObThis* s) {
  channel->sendErrorReply(s, failure(s, channel->call.kind));
  return queue_done;
}

// The queue is cleared without running the request, since the session ends with all its objects. So the caller, unless
// he has given up, hears the same as one who comes later.
void ObInprocRequest::cancel(ObThis* s) {
  if (!channel->beginServing()) return;
  if (endsTarget() && channel->setResult(s, node_null(type_any))) channel->sendReply(s);
  else channel->sendErrorReply(s, make_error(s, failure_of_ended(channel->call.kind)));
}

}  // namespace kx
