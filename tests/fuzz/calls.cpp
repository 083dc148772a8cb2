// Calls over a connection: what a peer asks of an object, and what it answers to a call. The first byte of the input
// chooses among the kinds of requests, or a call whose answer the rest is. In the rest the bytes from C0 to FE stand
// for texts that chance would never find: names and signatures.

#include "features/network/session/service.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/values/values.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

constexpr const char* source = R"(
-- target.sra --
global type target from application
end type

-- s_inner.srs --
global type s_inner from structure
   string text
   decimal(2) amount
   any anything
end type

-- s_outer.srs --
global type s_outer from structure
   s_inner inner
   s_inner more[]
   long fixed[2]
   datetime at
   n_target friend
end type

-- n_target.sru --
global type n_target from nonvisualobject
   s_outer kept
   long number
   blob bytes
   connectprivilege privilege
end type
function any echo (any value)
   any other
   other = value
   return other
end function
function s_outer change (ref s_outer value, ref any other, ref string texts[])
   kept = value
   other = value.inner.anything
   texts[3] = value.inner.text
   value.more[2].text = "x"
   return value
end function
function integer count (long numbers[2], char letters[], readonly blob data, connectprivilege p)
   number = numbers[1] + upperbound(letters) + len(data)
   privilege = p
   return 1
end function
event hear (n_target who, string what)
   kept.friend = who
end event
)";

struct World {
  World() {
    const LibraryNames libraries{folder.file("target.kxl")};
    compile_bundle(libraries, source);
    s = FN_RuntimeCreate({.application = u"target", .libraries = libraries});
    refer_from_outside(s, &object, rt_create_obinst(s, u"n_target"));
    dkx_register_session_service();
    const auto properties = std::make_shared<SmiProperties>();
    properties->set(u"__DriverName", u"Local");
    connection = smi_get_service_manager().createConnection(properties, std::make_shared<SMI_TRACE>());
    service = std::static_pointer_cast<DKX_SESSION_SERVICE>(connection->getService());
    service->attachSession(s);
    if (connection->connect().failed()) throw CommandError("no connection");
    remote = std::make_shared<DKX_RemoteSession>(connection, connection->id);
    service->setRemoteSession(remote);
    find_texts();
  }
  void find_texts() {
    const OB_RUNTIME_CLASS& type = *object.object->getClassInfo();
    const ClassPlace place{type.group, type.entry};
    for (const char16_t* name : {u"", u"s_inner", u"s_outer", u"connectprivilege", u"transaction", u"n_target"})
      texts.emplace_back(name);
    for (const PrototypePlace& p : ob_get_type_proto_names(s, place, RoutineFilter::both, false)) {
      texts.emplace_back(p.owner.group->types.names.text(p.prototype->name));
      texts.emplace_back(p.owner.group->types.arguments.text(p.prototype->signature));
    }
    for (const FieldInfo& f : fields_with_slots(s, place)) {
      texts.emplace_back(f.name);
      texts.emplace_back(ot_get_class_name(s, handle_class(f.type), handle_group(f.type)));
    }
  }
  void write(SMIMSG& message, std::span<const uint8_t> input) const {
    for (const uint8_t byte : input) {
      if (byte >= 0xC0 && byte < 0xFF) message.writeString(texts[(byte - 0xC0) % texts.size()]);
      else message.writeByte(byte);
    }
  }
  uint32_t give() {
    service->exports.clear();
    if (!object.object) refer_from_outside(s, &object, rt_create_obinst(s, u"n_target"));  // it was destroyed
    const std::shared_ptr<ObExport> shared = ob_get_session_object(s)->getObjectWrapper(*object.object);
    service->exports.give(shared->stamp, shared);
    return shared->stamp;
  }

  const TemporaryFolder folder;
  ObThis* s = nullptr;
  OBDATA object;
  std::shared_ptr<SMI_CONNECTION> connection;
  std::shared_ptr<DKX_SESSION_SERVICE> service;
  std::shared_ptr<DKX_RemoteSession> remote;
  std::vector<std::u16string> texts;
};

void send_request(World& world, uint8_t kind, std::span<const uint8_t> body) {
  SMIMSG message;
  dkx_write_request_header(message, DKX_Request(kind));
  message.writeString(guid_text(ob_get_queue_id(world.s)));
  if (kind >= delete_instance) message.writeULong(world.give());
  world.write(message, body);
  (void)world.connection->send(message);
}

// The answer to a call of `change` or to reading `kept`.
void receive_answer(World& world, bool field, std::span<const uint8_t> body) {
  ObThis* const s = world.s;
  const uint32_t target = world.give();
  const OB_RUNTIME_CLASS& type = *world.object.object->getClassInfo();
  const ClassPlace place{type.group, type.entry};
  CallArguments arguments(s);
  RemoteCall call{.target = target, .type = type.handle()};
  if (field) {
    call.kind = RemoteCall::get_field;
    call.number = ob_type_field_ref(s, place, u"kept").slot;
  } else {
    PrototypePlace found;
    ob_find_method_by_name(s, place, u"change", true, found);
    call.number = found.slot;
    for (int i = 0; i < 3; ++i) {
      const Parameter p = get_parameter(*found.owner.group, *found.prototype, i);
      const OB_CLASS_HNDL handle = class_handle(p.type < first_class_type ? no_group : found.owner.group->id, p.type);
      NativeVariable& variable =
          arguments.add_variable(p.is_array() ? ob_init_array(s, {}, handle) : ot_init_node_for_type(s, handle));
      if (!p.is_array()) ot_init_var_node(s, variable.value);
    }
  }
  const auto channel = create_channel(s, call, world.remote);
  if (channel->finishRequest(s, arguments) < 0) abort();
  const auto message = std::make_shared<SMIMSG>();
  dkx_write_reply_header(*message, reply_result, 1);
  world.write(*message, body);
  OBDATA result;
  channel->receiveReply(s, 0, std::make_shared<DKX_ReplyRequest>(1, *world.connection, message), arguments, result);
  if (result.is_object()) {
    if (result.object) release_object(s, result.object);
  } else {
    ot_free_out_node(s, result);
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  static World& world = *new World;
  if (!size) return 0;
  const std::span<const uint8_t> body(data + 1, size - 1);
  {
    const RtLevelGuard outside(world.s);
    const uint8_t kind = uint8_t(create_instance + data[0] % 9);
    if (kind <= set_property) send_request(world, kind, body);
    else receive_answer(world, kind & 1, body);
    if (OB_OBJECT_BASE* const exception = std::exchange(world.s->engine.pending_exception, nullptr))
      release_object(world.s, exception);
  }
  ob_run_dispatch_loop(world.s, DispatchLoop::until_idle);
  collect_garbage_if_due(world.s);
  return 0;
}
