// Proxies: every operation becomes a round trip to the object's session, or a post.
#include <unordered_set>

#include "runtime/distrib/distrib.h"
#include "runtime/distrib/parcel.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects.h"
#include "runtime/objmgr/process.h"
#include "runtime/objmgr/sessions.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

struct Proxies {
  std::vector<std::unique_ptr<OB_OBJECT_REMOTE>> all;
  std::vector<OB_OBJECT_REMOTE*> spare;
  std::vector<std::unique_ptr<OBDATA>> replaced;             // fetched values that an expression may still be looking at
  uint32_t waits = 0;                                        // round trips within each other
};

namespace {

constexpr uint32_t err_reference_posted = 20573, err_not_nonvisual = 20577;
constexpr uint32_t most_waits = 200;                         // each takes room on the thread's own stack

Proxies* proxies_of(ObThis* s) { return s->links->proxies.get(); }

// ---- Values that were fetched from fields

bool is_seen(const OBDATA& value, const std::unordered_set<const void*>& seen) {
  if (!value.u || !ot_type_loc(value)) return false;
  if (seen.contains(value.p)) return true;
  if (value.is_array()) {
    for (uint32_t i = 0; i < value.array->count; ++i)
      if (is_seen(*value.array->at(i), seen)) return true;
  } else if (value.is_object() && ob_is_rtinst_autoinstantiate(*value.object)) {
    for (uint32_t i = 0; i < value.object->getNumFields(); ++i)
      if (is_seen(ob_get_field(value.object, i), seen)) return true;
  }
  return false;
}

// Scripts borrow what they read from a field, and may read it twice in one expression.
void free_replaced(ObThis* s, bool all) {
  std::vector<std::unique_ptr<OBDATA>>& replaced = proxies_of(s)->replaced;
  if (replaced.empty()) return;
  std::unordered_set<const void*> seen;
  if (!all) visit_stack(s, [&seen](OBDATA& n) { ot_type_loc(n) && seen.insert(n.p).second; });
  for (size_t i = 0; i < replaced.size();) {                 // a proxy that ends of it adds its own values
    if (!all && is_seen(*replaced[i], seen)) {
      ++i;
      continue;
    }
    std::swap(replaced[i], replaced.back());
    const std::unique_ptr<OBDATA> value = std::move(replaced.back());
    replaced.pop_back();
    ot_free_out_node(s, *value);
  }
}

// ---- Arguments

bool may_travel(ObThis* s, const OB_OBJECT_BASE& object) {
  const OB_RUNTIME_CLASS* type = object.getClassInfo();
  if (!type || ob_is_rtinst_autoinstantiate(object)) return type;
  const uint16_t kind = ob_get_ancestor_system_class(s, {type->group, type->entry}).id();
  return kind == ids::type::nonvisualobject || kind == ids::type::corbaobject || kind == ids::type::resultset ||
         kind == ids::type::resultsets;
}

// A call by name has packages for all variables, since nobody knew the parameters; a post sends their values.
bool prepare_arguments(ObThis* s, const RemoteCall& call, std::vector<OBDATA>& arguments) {
  for (OBDATA& a : arguments) {
    if (a.is_reference() && !call.reply_wanted) {
      if (call.name.empty()) return rt_error(s, err_reference_posted), false;
      const OBDATA* place = ot_ref_place(s, *a.ref);
      if (!place) return false;
      a = *place;
    }
    if (a.is_object() && a.object && !may_travel(s, *a.object)) return rt_error(s, err_not_nonvisual), false;
  }
  return true;
}

void trace_call(ObThis* s, const OB_RUNTIME_CLASS& type, const RemoteCall& call) {
  if (!s->debug_trace.on(30)) return;
  std::u16string_view name = call.name;
  if (const PrototypePlace found = name.empty() ? ob_type_vtable_module_srch(s, {type.group, type.entry}, call.number)
                                                : PrototypePlace())
    name = prototype_name(*found.owner.group, *found.prototype);
  s->debug_trace.write(30, call.reply_wanted ? u"Executing remote function %s for class %s\n"
                                             : u"Executing POSTED remote function %s for class %s\n", name, type.name);
}

// Keeps a proxy while it waits, and tells whether a call back has destroyed it meanwhile.
class Waiting {
 public:
  explicit Waiting(OB_OBJECT_BASE* proxy) : session_(proxy->session) { ob_insert_outside_ref(session_, &holder_, proxy); }
  ~Waiting() { ob_clear_instance_ref_no_del(session_, &holder_); }
  bool destroyed() const { return !holder_.object; }

 private:
  ObThis* const session_;
  OBDATA holder_;
};

}  // namespace

// ---- Life

OB_OBJECT_REMOTE* OB_OBJECT_REMOTE::create(ObThis* s, std::shared_ptr<ObInterfaceBase> link, uint32_t handle,
                                           OB_RUNTIME_CLASS& type) {
  if (!proxies_of(s)) s->links->proxies = std::make_shared<Proxies>();
  Proxies& proxies = *proxies_of(s);
  if (proxies.spare.empty()) proxies.spare.push_back(proxies.all.emplace_back(std::make_unique<OB_OBJECT_REMOTE>(s)).get());
  OB_OBJECT_REMOTE* const proxy = proxies.spare.back();
  proxies.spare.pop_back();
  proxy->holder_count = proxy->counted_holders = 0;
  proxy->live = proxy->stacked = true;
  proxy->link_ = std::move(link);
  proxy->handle_ = handle;
  proxy->class_ = &type;
  return proxy;
}

int32_t OB_OBJECT_REMOTE::destroy(bool even_on_failure) {
  if (!live) return call_failed;
  const Waiting waiting(this);
  OBDATA nothing;
  const int32_t status = send({.kind = RemoteCall::destroy}, {}, nothing);
  if (!waiting.destroyed() && (status >= 0 || even_on_failure)) discard();
  return status;
}

void OB_OBJECT_REMOTE::discard() {
  if (!std::exchange(live, false)) return;
  Proxies& proxies = *proxies_of(session);
  std::exchange(link_, nullptr)->detachProxy(*this);
  releaseHolders();
  const size_t before = proxies.replaced.size();
  for (std::unique_ptr<OBDATA>& value : fetched_)
    if (value) proxies.replaced.push_back(std::move(value));
  proxies.spare.push_back(this);
  if (proxies.replaced.size() > before) free_replaced(session, false);
}

// ---- The round trip

int32_t OB_OBJECT_REMOTE::send(RemoteCall call, std::span<const OBDATA> arguments, OBDATA& result) {
  ObThis* const s = session;
  result = node_null(type_any);
  if (!live) return rt_error(s, err_null_object), call_failed;
  uint32_t& waits = proxies_of(s)->waits;
  if (waits == most_waits) return rt_error(s, err_no_memory), call_failed;
  call.target = handle_;
  const std::shared_ptr<ObInterfaceBase> link = link_;
  const std::shared_ptr<OB_MARSHALING> channel = link->createChannel(s, std::move(call));
  int32_t status = channel ? channel->finishRequest(s, arguments) : call_failed;
  if (status < 0) return status;
  const auto request = std::make_shared<ObInprocRequest>(channel);
  if (!channel->call.reply_wanted) return link->addRequest(request);
  do {
    RequestPtr reply;
    ++waits;
    status = ob_send_and_wait(s, *request, [&] { return link->addRequest(request); }, reply, link->thread());
    --waits;
    status = channel->receiveReply(s, status, reply, arguments, result);
  } while (status == queue_retry);
  return status;
}

// ---- Fields

OBDATA* OB_OBJECT_REMOTE::getFieldRef(uint32_t field) {
  if (field >= getNumFields()) return nullptr;
  const Waiting waiting(this);
  auto value = std::make_unique<OBDATA>();
  if (send({.kind = RemoteCall::get_field, .number = uint16_t(field)}, {}, *value) < 0) {
    if (!session->engine.pending_exception) rt_error(session, remote_failure(RemoteCall::get_field), unknown_target);
    return nullptr;
  }
  if (value->is_object()) ob_insert_instance_ref(session, value.get());
  OBDATA* const place = waiting.destroyed() ? nullptr : value.get();
  if (place) {
    fetched_.resize(std::max<size_t>(fetched_.size(), field + 1));
    value.swap(fetched_[field]);
  }
  if (value) proxies_of(session)->replaced.push_back(std::move(value));
  free_replaced(session, false);
  return place;
}

int32_t OB_OBJECT_REMOTE::getField(uint32_t field, OBDATA& value) {
  const OBDATA* fetched = getFieldRef(field);
  if (fetched) value = *fetched;
  return fetched ? call_done : call_failed;
}

int32_t OB_OBJECT_REMOTE::setField(uint32_t field, const OBDATA& given) {
  ObThis* const s = session;
  OBDATA value = given, nothing;
  int32_t status = call_failed;
  if (field < getNumFields()) {
    // Code stores characters, truth values and enumerated values as it does integers.
    const OBDATA& declared = class_->image()[field];
    const bool word = declared.type == type_boolean || declared.type == type_character || declared.is_enumerated();
    if (word && !declared.is_array() && (value.type == type_integer || value.type == type_uint))
      value = make_node(value.u, uint16_t((declared.flags & ~flag_null) | value.is_null()), declared.type, declared.group);
    const Waiting waiting(this);
    status = send({.kind = RemoteCall::set_field, .number = uint16_t(field)}, {&value, 1}, nothing);
  }
  drop_value(s, value);
  if (status < 0 && !s->engine.pending_exception) rt_error(s, remote_failure(RemoteCall::set_field), unknown_target);
  return status;
}

// ---- Calls

int32_t OB_OBJECT_REMOTE::invoke(RemoteCall call, std::span<OBDATA> arguments, OBDATA& result) {
  ObThis* const s = session;
  result = node_null(type_any);
  int32_t status = call_failed;
  std::vector<OBDATA> sent(arguments.begin(), arguments.end());
  if (prepare_arguments(s, call, sent)) {
    trace_call(s, *class_, call);
    const Waiting waiting(this);
    status = send(std::move(call), sent, result);
  }
  if (status < 0 && !s->engine.pending_exception) rt_error(s, remote_failure(RemoteCall::call), unknown_target);
  OBDATA keep;                                               // the result may be one of the arguments, or this proxy
  ob_insert_outside_ref(s, &keep, result.is_object() ? result.object : nullptr);
  for (OBDATA& argument : arguments) drop_value(s, argument);
  ob_let_go(s, this);
  if (result.is_object()) result.object = keep.object;
  ob_clear_instance_ref_no_del(s, &keep);
  return status;
}

int32_t OB_OBJECT_REMOTE::invokeStatic(OB_RUNTIME_CLASS*, uint16_t slot, uint32_t count, OBDATA* arguments, OBDATA& result) {
  return invoke({.number = slot}, {arguments, count}, result);
}

int32_t OB_OBJECT_REMOTE::invokeDynamic(OB_RUNTIME_CLASS*, bool event, std::u16string_view name, uint32_t count,
                                        OBDATA* arguments, OBDATA& result) {
  return invoke({.name = std::u16string(name), .event = event}, {arguments, count}, result);
}

int32_t OB_OBJECT_REMOTE::invokeStaticAsync(OB_RUNTIME_CLASS*, uint16_t slot, uint32_t count, OBDATA* arguments) {
  OBDATA nothing;
  return invoke({.number = slot, .reply_wanted = false}, {arguments, count}, nothing);
}

int32_t OB_OBJECT_REMOTE::invokeDynamicAsync(OB_RUNTIME_CLASS*, bool event, std::u16string_view name, uint32_t count,
                                             OBDATA* arguments) {
  OBDATA nothing;
  return invoke({.name = std::u16string(name), .event = event, .reply_wanted = false}, {arguments, count}, nothing);
}

// ---- All proxies of a session

std::vector<OB_OBJECT_BASE*> ob_get_proxies(ObThis* s) {
  std::vector<OB_OBJECT_BASE*> live;
  if (const Proxies* proxies = proxies_of(s))
    for (const auto& proxy : proxies->all)
      if (proxy->live) live.push_back(proxy.get());
  return live;
}

void ob_mark_fetched_values(ObThis* s) {
  const Proxies* proxies = proxies_of(s);
  if (!proxies) return;
  for (const auto& value : proxies->replaced) ob_mark_value_references(s, *value);
  for (const auto& proxy : proxies->all)
    for (const auto& value : proxy->fetched_)
      if (value) ob_mark_value_references(s, *value);
}

void ob_collect_proxies(ObThis* s) {
  for (OB_OBJECT_BASE* proxy : ob_get_proxies(s)) ob_let_go(s, proxy);
  if (proxies_of(s)) free_replaced(s, false);
}

void ob_discard_proxies(ObThis* s, uint16_t group) {
  for (OB_OBJECT_BASE* proxy : ob_get_proxies(s))
    if (proxy->live && (group == no_group || proxy->getClassInfo()->group->id == group)) proxy->discard();
  if (proxies_of(s)) free_replaced(s, group == no_group);
}

}  // namespace kx
