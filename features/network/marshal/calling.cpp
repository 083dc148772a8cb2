// DKX_MARSHALING: a call of an object at the other end of a connection, from the caller's side. The message has the
// names of the routine and the types, and the routine's signature. So the two programs only need the same declarations
// in their classes.
#include <algorithm>

#include "features/network/marshal/values.h"
#include "features/network/session/messages.h"
#include "features/network/session/service.h"
#include "runtime/engine/engine.h"

namespace kx {
namespace {

constexpr size_t sequence_place = 10;  // where a message's header has its number, in bytes

DKX_Request request_kind(const RemoteCall& call) {
  switch (call.kind) {
    case RemoteCall::set_field: return set_property;
    case RemoteCall::get_field: return get_property;
    case RemoteCall::destroy: return delete_instance;
    default: return call.reply_wanted ? invoke : invoke_async;
  }
}

// The name of a class or enumeration, "" for simple types. (ot_get_class_name would answer "long" and the like for
// these.)
std::u16string_view class_name(ObThis* s, const DeclaredType& type) {
  if (type.type < first_class_type) return {};
  return ob_class_name(s, class_handle(type.group, type.type));
}

// One call. The runtime first writes it (finishRequest), then sends it, and then receives the answer.
class DKX_MARSHALING final : public OB_MARSHALING {
 public:
  DKX_MARSHALING(ObThis* s, RemoteCall call, std::shared_ptr<DKX_RemoteSession> peer,
                 std::shared_ptr<DKX_SESSION_SERVICE> service)
      : OB_MARSHALING(std::move(call)), session_(s), peer_(std::move(peer)), service_(std::move(service)) {
    link = peer_->connection.get();  // the runtime waits for an answer that comes over this link
  }
  ~DKX_MARSHALING() override {
    if (waiting_) --peer_->calls;
  }

  int32_t finishRequest(ObThis*, std::span<const OBDATA> arguments) override;
  int32_t receiveReply(ObThis*, int32_t status, const RequestPtr&, std::span<const OBDATA>, OBDATA& result) override;

  int32_t send();

 private:
  SMI_TRACE& trace() const { return *peer_->connection->trace; }
  SmiError writeCall(ObThis*, const ClassPlace&, std::span<const OBDATA> arguments);
  SmiError writeField(ObThis*, const ClassPlace&, std::span<const OBDATA> arguments);
  SmiError readResult(ObThis*, SMIMSG_READER&, std::span<const OBDATA> arguments, OBDATA& result);
  int32_t failed(ObThis*, const SmiError&, OBDATA& result);
  void ended(ObThis*, OBDATA& result);

  ObThis* const session_;
  const std::shared_ptr<DKX_RemoteSession> peer_;
  const std::shared_ptr<DKX_SESSION_SERVICE> service_;
  SMIMSG message_;
  SmiError not_sent_;                // why the message couldn't be sent
  bool waiting_ = false;             // counted among the peer's calls
  DeclaredType declared_{type_any};  // of the result
  std::vector<Parcel> sent_;         // the variables of a call by name
};

// ---- The request

// A function or event. A call by name, which the compiler couldn't check, has no signature.
SmiError DKX_MARSHALING::writeCall(ObThis* s, const ClassPlace& type, std::span<const OBDATA> arguments) {
  std::u16string name = call.event ? u"+" + call.name : call.name;  // a "+" marks the names of events
  std::u16string_view signature;
  PrototypePlace found;
  if (call.name.empty()) {
    found = ob_get_prototype(s, type, call.number);
    if (!found) return connection_error(smi_internal);
    const OB_GROUP_DATA& group = *found.owner.group;
    name = group.types.names.text(found.prototype->name);  // with its "+"
    signature = group.types.arguments.text(found.prototype->signature);
    declared_ = {found.prototype->return_type, group.id};
  }

  message_.writeString(name);
  message_.writeString(signature);
  message_.writeUShort(uint16_t(arguments.size()));
  SmiTraceBlock traced(trace(), u"Write Invoke Request: %u.%s(%s)\r\n", call.target, name, signature);
  ValueWriter writer(s, *peer_, service_->exports, message_);
  const int parameters = found ? found.prototype->parameter_count() : 0;
  for (size_t i = 0; i < arguments.size(); ++i) {
    std::u16string_view declared_class;
    if (int(i) < parameters) {
      const Parameter parameter = get_parameter(*found.owner.group, *found.prototype, int(i));
      declared_class = class_name(s, {parameter.type, found.owner.group->id});
    } else if (arguments[i].is_reference()) {
      // Nobody here knows the parameter. The peer looks for one that is declared like the variable.
      const RefPackage& variable = *arguments[i].ref;
      if (variable.type == type_any) declared_class = any_variable;
      else declared_class = class_name(s, {variable.type, variable.group});
    }
    if (!writer.write(arguments[i], declared_class)) break;
    if (!found && arguments[i].is_reference()) sent_.emplace_back().pack(s, arguments[i]);
  }
  traced.end();
  trace().traceMessage(SMI_TRACE::object_calls, line_invoke, peer_->session_id, call.target, name, signature,
                       uint32_t(arguments.size()), call.reply_wanted ? u"SYNCHRONOUS" : u"ASYNCHRONOUS");
  return writer.error;
}

SmiError DKX_MARSHALING::writeField(ObThis* s, const ClassPlace& type, std::span<const OBDATA> arguments) {
  const std::vector<FieldInfo> fields = fields_with_slots(s, type);
  const auto field = std::ranges::find(fields, call.number, &FieldInfo::slot);
  if (field == fields.end()) return connection_error(smi_internal);
  declared_ = {handle_class(field->type), handle_group(field->type), bool(field->bounds)};
  // The peer compares the type's name with that of its own field, also for a simple type.
  const std::u16string_view declared_type = ot_get_class_name(s, declared_.type, declared_.group);
  const bool set = call.kind == RemoteCall::set_field;
  message_.writeString(field->name);
  message_.writeString(declared_type);
  SmiTraceBlock traced(trace(), set ? u"Write SetProp Request: %u.%s(%s)\r\n" : u"Write GetProp Request: %u.%s(%s)\r\n",
                       call.target, field->name, declared_type);
  ValueWriter writer(s, *peer_, service_->exports, message_);
  if (set) writer.write(arguments.front(), declared_type);
  traced.end();
  trace().traceMessage(SMI_TRACE::object_calls, set ? line_set : line_get, peer_->session_id, call.target, field->name,
                       declared_type);
  return writer.error;
}

int32_t DKX_MARSHALING::finishRequest(ObThis* s, std::span<const OBDATA> arguments) {
  dkx_write_request_header(message_, request_kind(call));
  // Calls back from the server carry this id, so our session recognises them while it waits. The end of an object can't
  // wait for a script of the peer that waits for this session.
  const bool is_awaited = call.kind == RemoteCall::destroy && service_->awaited != CallId();
  message_.writeString(guid_text(is_awaited ? service_->awaited : ob_get_queue_id(s)));
  message_.writeULong(call.target);
  const ClassPlace type = class_place(s, call.type);
  SmiError error;
  if (call.kind == RemoteCall::destroy) {
    SmiTraceBlock(trace(), u"Write Destroy Request: %u\r\n", call.target);  // a heading without values below it
    trace().traceMessage(SMI_TRACE::object_life, line_destroy, peer_->session_id, call.target);
  } else if (!type) {
    error = connection_error(smi_no_class, u"");
  } else if (call.kind == RemoteCall::call) {
    error = writeCall(s, type, arguments);
  } else {
    error = writeField(s, type, arguments);
  }
  if (!error.failed()) return call_done;
  raise_connection_error(s, error);
  return call_failed;
}

// The sequence number, by which the answer finds its request, is only known now. So it is put into the finished
// message.
int32_t DKX_MARSHALING::send() {
  message_.replaceULong(sequence_place, sequence);
  if (call.reply_wanted && !waiting_) {
    waiting_ = true;
    ++peer_->calls;
  }
  // This may be another try, after the script's event `error` has connected again. Then the object is gone, and in the
  // new session its number may belong to another object.
  if (peer_->isClosed()) not_sent_ = connection_error(smi_no_instance);
  else not_sent_ = peer_->connection->send(message_);
  if (!not_sent_.failed()) return call_done;
  if (!call.reply_wanted) raise_connection_error(session_, not_sent_);  // else receiveReply() tells of it
  return call_failed;
}

// ---- The answer

// The wait for the answer is over, because it has come or because the link is lost.
int32_t DKX_MARSHALING::receiveReply(ObThis* s, int32_t status, const RequestPtr& reply,
                                     std::span<const OBDATA> arguments, OBDATA& result) {
  result = node_null(type_any);
  SmiError error;
  if (status == queue_aborted) {
    error = peer_->connection->unanswered();
    // Our application ends, so the link is closed at once. The server would only answer a normal disconnection after it
    // has finished this call.
    if (s->engine.halt_flag()) peer_->connection->disconnect();
  } else if (status < 0) {
    error = not_sent_.failed() ? not_sent_ : connection_error(smi_aborted);
  } else {
    const MessagePtr& message = static_cast<DKX_ReplyRequest&>(*reply).message;
    SMIMSG_READER reader(message);
    const bool value = call.kind == RemoteCall::call || call.kind == RemoteCall::get_field;
    error = read_reply(message, reader, value ? reply_result : reply_done);
    if (!error.failed() && value) error = readResult(s, reader, arguments, result);
  }
  ended(s, result);
  // When the connection or its server ends, so do the objects that the client has there.
  const bool has_no_server = status < 0 || error.number == rt_normalize_error_id(err_server_shutting_down);
  if (call.kind == RemoteCall::destroy && has_no_server) return call_done;
  if (error.failed()) return failed(s, error, result);
  return call_done;
}

// This is called before the event `error`, so that the event's script can disconnect and connect again.
void DKX_MARSHALING::ended(ObThis* s, OBDATA& result) {
  if (waiting_) --peer_->calls;
  waiting_ = false;
  if (const std::shared_ptr<DKX_Connection> user = peer_->connection->user.lock()) user->callEnded(s, result);
}

// Whether the variable would be what was sent, if it got the value.
static bool is_as_sent(ObThis* s, Arrivals& arrivals, const Parcel& sent, const OBDATA& value) {
  OBDATA variable;
  if (!arrivals.unpack(sent, variable)) return false;
  Parcel before;
  Parcel after;
  const bool is_packed = before.pack(s, variable);
  ot_assign_ref_any(s, variable.ref, node_borrowed(value));
  return is_packed && after.pack(s, variable) && after.same(before);
}

SmiError DKX_MARSHALING::readResult(ObThis* s, SMIMSG_READER& in, std::span<const OBDATA> arguments, OBDATA& result) {
  const SmiTraceBlock traced(trace(), u"Read Invoke Reply:\r\n");

  Arrivals arrivals(s);
  ValueReader reader(s, *peer_, service_->exports, in, arrivals);
  reader.target = class_place(s, call.type);
  if (!reader.read(result)) return reader.error;
  SmiError error;
  if (declared_.type == type_void) {
    drop_value(s, result);
    result = node_null(type_any);
  } else if (!fits_place(s, declared_, result)) {
    error = connection_error(smi_bad_format, uint32_t(smi_bad_value));
  } else if (result.is_null() && !(declared_.type == type_any && !declared_.array)) {  // an any keeps the null's type
    drop_value(s, result);
    result = null_value(s, declared_);
  }

  // The variables that were passed by reference follow in their order. An answer may leave out the last variables, but
  // can't have more than the call. All values are read before any variable changes, so that the answer counts as a
  // whole or not at all.
  const uint32_t count = error.failed() ? 0 : in.readULong();
  if (!error.failed() && in.failed()) error = reading_error(in.error());
  trace().traceFormat(SMI_TRACE::dump_args, u"Read Returned Reference Args: (%u)\r\n", count);
  const SmiTraceScope indented(trace(), SMI_TRACE::dump_args);
  std::vector<std::pair<RefPackage*, OBDATA>> changed;
  for (const OBDATA& argument : arguments)
    if (argument.is_reference() && changed.size() < count) changed.emplace_back(argument.ref, OBDATA());
  if (changed.size() != count) error = connection_error(smi_bad_format, uint32_t(smi_bad_value));
  for (auto& [variable, value] : changed) {
    if (error.failed()) break;
    const OBDATA* const place = referred_place(s, *variable);
    // An any that holds an array just now takes other values, too.
    const bool holds_any = place && place->flags & flag_any;
    const bool any = holds_any || (variable->type == type_any && !(variable->flags & flag_array));
    if (reader.read(value)) {
      bool fits = place != nullptr;
      if (fits && !any) fits = fits_place(s, DeclaredType(*place), value);
      if (!fits) error = connection_error(smi_bad_format, uint32_t(smi_bad_value));
    } else {
      error = reader.error;
    }
  }

  // A call by name passes every variable by reference, and all come back. Those that the routine hasn't changed may
  // have got another value here meanwhile, which they keep.
  for (size_t i = 0; i < changed.size(); ++i) {
    auto& [variable, value] = changed[i];
    const bool stays = error.failed() || (!sent_.empty() && is_as_sent(s, arrivals, sent_[i], value));
    if (stays) drop_value(s, value);
    else ot_assign_ref_any(s, variable, value);
  }
  if (error.failed()) {
    drop_value(s, result);
    result = node_null(type_any);
  } else {
    arrivals.handOver(result);  // the result's object must outlive `arrivals`
  }
  return error;
}

int32_t DKX_MARSHALING::failed(ObThis* s, const SmiError& error, OBDATA& result) {
  const std::shared_ptr<DKX_Connection> user = peer_->connection->user.lock();
  if (!user) {
    raise_connection_error(s, error);
    return call_failed;
  }
  bool retry = false;
  const uint32_t code = user->handleError(s, error, retry, &result);
  if (retry) return queue_retry;
  if (is_smi_failure(code)) return call_failed;
  if (code == smi_ignored) {
    result = null_value(s, declared_);
    return call_done;
  }
  if (!convert_result(s, declared_, result)) return call_failed;
  return call_done;
}

}  // namespace

std::shared_ptr<OB_MARSHALING> create_channel(ObThis* s, RemoteCall call, std::shared_ptr<DKX_RemoteSession> peer) {
  auto service = std::static_pointer_cast<DKX_SESSION_SERVICE>(peer->connection->getService());
  if (!service) return nullptr;
  return std::make_shared<DKX_MARSHALING>(s, std::move(call), std::move(peer), std::move(service));
}

int32_t send_call(OB_MARSHALING& channel) { return static_cast<DKX_MARSHALING&>(channel).send(); }

}  // namespace kx
