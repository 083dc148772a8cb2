// Carries out a call that comes from the peer, the other end of a connection, for an object of ours.
//
// The peer can use everything that the application's own classes declare as public. It can also use what they inherit
// from built-in classes, except for functions that lead to other objects, and events that run when an object is made or
// ended. Functions of other libraries can't be called, since they may take numbers for addresses.
//
// serve_call(), at the end, has the steps: a CallReader reads the request, ObInprocRequest carries it out, and a
// DKX_ServedCall sends the answer.
#include <algorithm>

#include "features/network/marshal/serving.h"

#include "features/network/marshal/values.h"
#include "runtime/classes/info.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/sessions/events.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/nonvisualobject.h"

namespace kx {

bool is_open_to_clients(const PrototypePlace& routine) {
  namespace event = ids::nonvisualobject::event;
  namespace function = ids::nonvisualobject::function;
  constexpr uint16_t refused[] = {event::create,
                                  event::destroy,
                                  event::constructor,
                                  event::destructor,
                                  function::getcontextservice,
                                  function::getclassdefinition};
  const OB_PROTOTYPE::Kind kind = routine.prototype->kind();
  const bool served = routine.prototype->is_script() || kind == OB_PROTOTYPE::extension || routine.owner.is_system();
  if (!served || routine.prototype->access() != access_public) return false;
  return std::ranges::find(refused, routine.slot) == std::end(refused);
}

namespace {

// Whether the function reads or sets a public property. A peer that has the class itself calls such functions, even if
// they are private.
bool is_behind_field(ObThis* s, const ClassPlace& type, const PrototypePlace& function) {
  return std::ranges::any_of(ob_get_type_field_info(s, type), [&](const FieldInfo& info) {
    if (!info.indirect() || info.access() != access_public) return false;
    const FieldPlace field = ob_type_field_ref(s, info.owner, info.name);
    const auto leads_there = [&](FieldFunction::Kind kind, int access) {
      return access == access_public && find_field_function(s, field, kind).slot == function.slot;
    };
    return leads_there(FieldFunction::get, field.read_access()) ||
           leads_there(FieldFunction::set, field.write_access());
  });
}

// A variable that the caller passed by reference, and the class that the routine declares for it.
struct Variable {
  OBDATA* place;
  std::u16string_view declared;
};

// ---- The request

class CallReader {
 public:
  CallReader(ObThis* s, DKX_SESSION_SERVICE& service, SMIMSG_READER& in)
      : arrivals(std::make_unique<Arrivals>(s)), arguments(s), s_(s), service_(service), in_(in),
        reader_(s, *service.remote(), service.exports, in, *arrivals) {}

  // False when the call can't be made. `error` says why, or else the pending exception.
  bool read(DKX_Request);

  RemoteCall call;
  std::unique_ptr<Arrivals> arrivals;  // keeps the objects and variables that came with the call
  CallArguments arguments;
  std::vector<Variable> variables;  // their new values are sent with the answer
  std::u16string_view declared;     // the class of the result
  bool has_result = false;
  SmiError error;

 private:
  bool routine();
  bool signedRoutine(std::u16string_view name, std::u16string_view signature, uint16_t count);
  bool namedRoutine(std::u16string_view name, uint16_t count);
  bool prepare(const PrototypePlace&, bool by_name = false);
  bool mayRun(const PrototypePlace&) const;
  bool field(bool to_write);
  // Always answers false, so that readers can return it. Only the first error is kept.
  bool fail(SmiError why) {
    if (!error.failed()) error = std::move(why);
    return false;
  }
  bool failed() {
    if (in_.failed()) fail(reading_error(in_.error()));
    return error.failed();
  }
  SMI_TRACE& trace() const { return *service_.connection()->trace; }

  ObThis* const s_;
  DKX_SESSION_SERVICE& service_;
  SMIMSG_READER& in_;
  ValueReader reader_;
  OB_RUNTIME_CLASS* type_ = nullptr;  // the target's class; null when the object has ended
};

bool CallReader::read(DKX_Request kind) {
  call.target = in_.readULong();
  call.reply_wanted = kind != invoke_async;
  has_result = kind != set_property && kind != delete_instance;
  if (failed()) return false;
  if (!service_.exports.find(call.target)) return fail(connection_error(smi_no_instance));
  OB_OBJECT_BASE* const object = service_.findObject(call.target);
  if (object) type_ = object->getClassInfo();
  reader_.target = ob_get_obinst_class_hndl(object);
  switch (kind) {
    case delete_instance:
      call.kind = RemoteCall::destroy;
      // There are no values to trace below this heading.
      SmiTraceBlock(trace(), u"Read Destroy Request: %u\r\n", call.target);
      trace().traceMessage(SMI_TRACE::object_life, line_destroy, service_.connection()->id, call.target);
      return true;
    case get_property: call.kind = RemoteCall::get_field; break;
    case set_property: call.kind = RemoteCall::set_field; break;
    default: call.kind = RemoteCall::call;
  }
  if (!type_) return true;  // the object has ended, which the call will report
  if (call.kind == RemoteCall::call) return routine();
  return field(call.kind == RemoteCall::set_field);
}

bool CallReader::routine() {
  const std::u16string name = in_.readText();
  const std::u16string signature = in_.readText();
  const uint16_t count = in_.readUShort();
  if (failed()) return false;
  if (count > in_.remaining()) in_.fail(smi_end_of_data);  // each argument takes a byte at least
  SmiTraceBlock traced(trace(), u"Read Invoke Request: %u.%s(%s)\r\n", call.target, name, signature);
  bool found = false;
  if (!failed()) {
    if (signature.empty()) found = namedRoutine(name, count);
    else found = signedRoutine(name, signature, count);
  }
  traced.end();
  trace().traceMessage(SMI_TRACE::object_calls, line_invoke, service_.connection()->id, call.target, name, signature,
                       count, call.reply_wanted ? u"SYNCHRONOUS" : u"ASYNCHRONOUS");
  return found;
}

// A call that the peer's compiler has checked: the signature says which of several routines it means.
bool CallReader::signedRoutine(std::u16string_view name, std::u16string_view signature, uint16_t count) {
  const ClassPlace type{type_->group, type_->entry};
  // A routine that isn't public is only served if it is behind a public field.
  enum : bool { also_private, only_public };
  PrototypePlace found = ob_find_method_by_signature(s_, type, name, signature, only_public);
  if (!found || !is_open_to_clients(found))
    found = ob_find_method_by_signature(s_, type, name, signature, also_private);
  bool served = false;
  if (found) served = is_open_to_clients(found) || is_behind_field(s_, type, found);
  if (!served) return fail(connection_error(smi_outdated, type_->name, name));

  // Each argument is read as its parameter declares it. With an open list, there may be more arguments than parameters.
  const OB_GROUP_DATA& group = *found.owner.group;
  const auto class_name = [&](uint16_t type) {
    if (type < first_class_type) return std::u16string_view();
    return ob_class_name(s_, class_handle(group.id, type));
  };
  declared = class_name(found.prototype->return_type);
  for (int i = 0; i < count; ++i) {
    const bool known = i < found.prototype->parameter_count();
    Parameter parameter;
    if (known) parameter = get_parameter(group, *found.prototype, i);
    const auto owner = parameter.type < first_class_type ? no_group : group.id;
    VariableType variable{.type = {parameter.type, owner, parameter.is_array()}, .bounds = {}};
    if (parameter.is_array()) variable.bounds = get_array_bounds(group.types.names, parameter.bounds);
    const bool by_reference = known && parameter.mode() == Parameter::by_reference;
    OBDATA& argument = arguments.add(/*value=*/{});
    if (!reader_.readArgument(argument, by_reference ? &variable : nullptr)) return fail(reader_.error);
    if (argument.is_reference()) variables.push_back({argument.ref->target.place, class_name(parameter.type)});
  }
  return prepare(found);
}

// A call by name passes all variables by reference, since the caller doesn't know the parameters.
bool CallReader::namedRoutine(std::u16string_view name, uint16_t count) {
  const bool event = name.starts_with(u'+');  // the peer marks events by this sign
  if (event) name.remove_prefix(1);
  for (int i = 0; i < count; ++i) {
    OBDATA& argument = arguments.add(/*value=*/{});
    if (!reader_.readArgument(argument, /*wanted=*/nullptr)) return fail(reader_.error);
    if (!argument.is_reference()) continue;
    const DeclaredType type(argument.type, argument.group);
    const bool of_class = type.type >= first_class_type && type.type != no_class;
    std::u16string_view declared_class;
    if (of_class) declared_class = ob_class_name(s_, class_handle(type.group, type.type));
    variables.push_back({argument.ref->target.place, declared_class});
  }
  PrototypePlace found;
  CallResult status = rtRoutineFindProto(s_, *type_, event, name, arguments, found);
  if (found && is_open_to_clients(found)) return prepare(found, /*by_name=*/true);
  if (found) status = call_not_accessible;
  call.name = name;
  call.event = event;
  if (status >= 0) return true;  // an event that no class declares does nothing, as in local calls
  report_call(s_, status, err_dynamic_function);
  return false;
}

// A caller by name hears the same as within one session if its arguments don't fit.
bool CallReader::prepare(const PrototypePlace& found, bool by_name) {
  call.number = found.slot;
  auto matched = ob_prepare_class_call(s_, *found.owner.group, *found.prototype, arguments);
  if (!matched) {
    arguments.clear();
    if (by_name) report_call(s_, call_failed, err_dynamic_function);
    return fail(connection_error(smi_bad_format, uint32_t(call_wrong_count)));
  }
  arguments = std::move(*matched);
  if (!mayRun(found)) return fail(connection_error(smi_bad_format, uint32_t(call_no_routine)));
  return true;
}

// The built-in functions triggerevent and postevent run the event that their first argument names. The peer may only
// use them for events that it may also call directly.
bool CallReader::mayRun(const PrototypePlace& found) const {
  namespace function = ids::nonvisualobject::function;
  const bool names_event = found.slot == function::triggerevent || found.slot == function::postevent;
  if (!found.owner.is_system() || !names_event) return true;
  OB_OBJECT_BASE* const object = service_.findObject(call.target);
  if (!object || !arguments.size()) return true;
  const OBDATA& given = arguments[0].is_reference() ? *arguments[0].ref->target.place : arguments[0];
  if (given.is_null()) return true;
  const PrototypePlace event = find_event(s_, object, given);
  return !event || is_open_to_clients(event);
}

// Finds a public field by its name and type. It must be declared in a script's class.
bool CallReader::field(bool to_write) {
  const std::u16string name = in_.readText();
  const std::u16string type = in_.readText();
  if (failed()) return false;
  SmiTraceBlock traced(trace(),
                       to_write ? u"Read SetProp Request: %u.%s(%s)\r\n" : u"Read GetProp Request: %u.%s(%s)\r\n",
                       call.target, name, type);
  const FieldPlace place = ob_type_field_ref(s_, {type_->group, type_->entry}, name);
  const PrototypePlace function = find_field_function(s_, place, to_write ? FieldFunction::set : FieldFunction::get);
  const auto is_served = [&] {
    if (!place || place.owner.is_system()) return false;
    if (!function && place.slot >= type_->field_count()) return false;  // a constant, which isn't stored in objects
    // Beside the field's own access, reading or writing may have a narrower access.
    const int access = to_write ? place.write_access() : place.read_access();
    const bool is_public = place.entry->node.flags >> access_shift == access_public;
    if (!is_public || access != access_public) return false;
    return same_name(ot_get_class_name(s_, handle_class(place.type), handle_group(place.type)), type);
  };
  if (!is_served()) return fail(connection_error(smi_outdated, type_->name, name));
  call.number = place.slot;
  const DeclaredType type_of_field(handle_class(place.type), handle_group(place.type), place.is_array());
  if (type_of_field.type >= first_class_type) declared = ob_class_name(s_, place.type);
  if (to_write) {
    OBDATA& value = arguments.add(/*value=*/{});
    if (!reader_.read(value)) return fail(reader_.error);
    if (!fits_place(s_, type_of_field, value)) return fail(connection_error(smi_bad_format, uint32_t(smi_bad_value)));
    fit_argument(s_, value, place.entry->node);  // a property's function gets it rounded, too
  }
  if (function) {  // a property's function reads or sets it
    call.kind = RemoteCall::call;
    if (!prepare(function)) return false;
  }
  traced.end();
  trace().traceMessage(SMI_TRACE::object_calls, to_write ? line_set : line_get, service_.connection()->id, call.target,
                       name, type);
  return true;
}

// ---- The answer

// The number of a script's error, for the caller. Two errors tell a client that its call hasn't run, so that it can
// repeat the call. A script that has met such an error in a call of its own has run.
uint16_t number_for_caller(const ErrorStruct& e) {
  const auto is = [&](uint32_t error) { return e.number == int32_t(rt_normalize_error_id(error)); };
  if (is(err_server_shutting_down) || is(err_not_connected))
    return uint16_t(rt_normalize_error_id(err_request_aborted));
  return uint16_t(e.number);
}

// A call that runs, and its answer. If `readable` is false, reading the request has raised an exception, which becomes
// the answer. `answered` is the sequence number of the request.
class DKX_ServedCall final : public OB_MARSHALING {
 public:
  DKX_ServedCall(CallReader& request, bool readable, std::shared_ptr<DKX_SESSION_SERVICE> service, uint32_t answered)
      : OB_MARSHALING(request.call), readable_(readable), answered_(answered), service_(std::move(service)),
        arrivals_(std::move(request.arrivals)), arguments_(std::move(request.arguments)),
        variables_(std::move(request.variables)), declared_(request.declared), has_result_(request.has_result) {}

  OB_OBJECT_BASE* getTarget(ObThis*) override { return service_->findObject(call.target); }
  CallArguments* getArguments(ObThis*) override { return readable_ ? &arguments_ : nullptr; }

  // Writes the answer while the variables of the call still exist. False when the answer has a value that can't be
  // sent.
  bool setResult(ObThis* s, const OBDATA& result) override {
    trace().traceMessage(SMI_TRACE::object_life, line_succeeded, /*code=*/0);
    dkx_write_reply_header(reply_, has_result_ ? reply_result : reply_done, answered_);
    if (!has_result_) return true;
    const SmiTraceBlock traced(trace(), u"Write Invoke Reply:\r\n");
    ValueWriter writer(s, *service_->remote(), service_->exports, reply_);

    // After the result come the variables that the call may have changed.
    bool written = writer.write(result, declared_);
    trace().traceFormat(SMI_TRACE::dump_args, u"Write Returned Reference Args: (%u)\r\n", uint32_t(variables_.size()));
    const SmiTraceScope indented(trace(), SMI_TRACE::dump_args);
    if (written) reply_.writeULong(uint32_t(variables_.size()));
    for (const Variable& variable : variables_) {
      if (written) written = writer.write(*variable.place, variable.declared);
    }
    if (!written) raise_connection_error(s, writer.error);
    return written;
  }

  void sendReply(ObThis*) override {
    giveUp();
    if (call.kind == RemoteCall::destroy) service_->exports.takeBack(call.target);
    if (!call.reply_wanted) return trace().traceMessage(SMI_TRACE::object_life, line_succeeded, /*code=*/0);
    const SmiError error = service_->connection()->send(reply_);
    trace().traceMessage(SMI_TRACE::object_life, line_result, service_->connection()->id, outcome_word(error.code),
                         error.code);
  }

  void sendErrorReply(ObThis*, const ErrorStruct& e) override {
    giveUp();
    trace().traceMessage(SMI_TRACE::object_life, line_failed, uint32_t(call_failed));
    trace().traceMessage(SMI_TRACE::any, line_runtime_error, service_->connection()->id, e.text, e.number, e.group_name,
                         e.class_name, e.routine_name, e.line);
    if (!call.reply_wanted) return;
    service_->sendError(answered_, {.code = smi_reported,
                                    .number = number_for_caller(e),
                                    .text = e.text,
                                    .line = e.line,
                                    .group = e.group_name,
                                    .object = e.class_name,
                                    .routine = e.routine_name});
  }

 private:
  SMI_TRACE& trace() const { return *service_->connection()->trace; }

  // Releases everything that came with the call, before the answer is sent.
  void giveUp() {
    arguments_.clear();
    variables_.clear();
    arrivals_.reset();
  }

  const bool readable_;
  const uint32_t answered_;
  const std::shared_ptr<DKX_SESSION_SERVICE> service_;
  std::unique_ptr<Arrivals> arrivals_;
  CallArguments arguments_;
  std::vector<Variable> variables_;
  const std::u16string declared_;
  const bool has_result_;
  SMIMSG reply_;
};

}  // namespace

// A request that can't be read is refused at once, unless reading has raised an exception: the call then fails with
// that, as if its routine had thrown it.
void serve_call(ObThis* s, const std::shared_ptr<DKX_SESSION_SERVICE>& service, DKX_Request kind, uint32_t sequence,
                SMIMSG_READER& in) {
  const RtLevelGuard outside(s);  // handles an exception that is left at the end, unless this runs within another call
  CallReader request(s, *service, in);
  const bool readable = request.read(kind);
  if (!readable && !s->engine.pending_exception) {
    if (request.call.reply_wanted) service->sendError(sequence, request.error);
    return;
  }
  ObInprocRequest(std::make_shared<DKX_ServedCall>(request, readable, service, sequence)).execute(s);
}

}  // namespace kx
