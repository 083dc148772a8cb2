// Proxies: every operation on one becomes a round trip to the session of the object that it stands for, or a post. What
// links, channels and proxies are is in distrib.h.
#include <algorithm>
#include <map>

#include "platform/text/errors.h"
#include "platform/trace/levels.h"
#include "runtime/distrib/distrib.h"
#include "runtime/distrib/parcel.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/slow.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

// The copy of a field, or of one item of an array field, that scripts work with.
struct Fetched {
  OBDATA value;
  // As long as scripts may change the value:
  std::shared_ptr<ObInterfaceBase> link;
  RemoteCall store;  // sends the changed value back
  Parcel known;      // the value as the other side has it
};

// All that a session keeps for its proxies.
struct Proxies {
  std::vector<std::unique_ptr<OB_OBJECT_REMOTE>> all;
  std::vector<OB_OBJECT_REMOTE*> spare;                          // have ended, and are used again
  std::map<ObInterfaceBase::Place, OB_OBJECT_REMOTE*> by_place;  // the last proxy for each object
  std::vector<std::shared_ptr<Fetched>> replaced;                // old copies that an expression may still look at
  std::vector<std::shared_ptr<Fetched>> changeable;              // copies that scripts may change
  uint32_t waits = 0;                                            // round trips within each other
};

namespace {

constexpr uint32_t most_waits = 200;  // each takes room on the thread's own stack

Proxies* proxies_of(ObThis* s) { return s->links->proxies.get(); }

// Sends a call and waits for its answer, unless none is wanted. Meanwhile the session serves calls itself. The call's
// channel puts the arguments into the request (finishRequest), and takes the result out of the reply (receiveReply).
int32_t round_trip(ObThis* s, ObInterfaceBase& link, RemoteCall call, std::span<const OBDATA> arguments,
                   OBDATA& result) {
  uint32_t& waits = proxies_of(s)->waits;
  if (waits == most_waits) {
    rt_error(s, err_no_memory);
    return call_failed;
  }
  const std::shared_ptr<OB_MARSHALING> channel = link.createChannel(s, std::move(call));
  int32_t status = channel ? channel->finishRequest(s, arguments) : call_failed;
  if (status < 0) return status;
  const auto request = std::make_shared<ObInprocRequest>(channel);
  if (!channel->call.reply_wanted) return link.addRequest(request);
  do {
    RequestPtr reply;
    ++waits;
    status = ob_send_and_wait(
        s, *request, [&] { return link.addRequest(request); }, reply, link.thread(), channel->link);
    --waits;
    status = channel->receiveReply(s, status, reply, arguments, result);
  } while (status == queue_retry);  // whoever handled a failure wants the request sent again
  return status;
}

// A failure without an exception becomes an error that names the kind of request.
int32_t reported(ObThis* s, RemoteCall::Kind kind, int32_t status) {
  if (status < 0 && !s->engine.pending_exception) rt_error(s, remote_failure(kind), unknown_member);
  return status;
}

// ---- Values that were fetched from fields

bool holds_structure(const OBDATA& value) {
  return value.is_object() && value.object && ob_is_rtinst_autoinstantiate(*value.object);
}

// What the value stack points to, since a running expression may still look at it. `in_call`: a script is calling, so
// the session knows which slots are in use; else all slots of the script's frame count.
class StackView {
 public:
  StackView(ObThis* s, bool in_call) {
    const EngineState& e = s->engine;
    const Slot* end = stack_top(e);
    if (!in_call && e.frame->routine)
      end = std::max<const Slot*>(end, e.frame->base + e.frame->routine->frame.bytes / sizeof(Slot));
    for (const Slot* slot = e.expr_stack; slot < end; ++slot) addresses_.push_back(slot->node.p);
    std::ranges::sort(addresses_);
  }

  // Whether the stack points to the value or to any part of it.
  bool shows(const OBDATA& value) const {
    if (has(&value)) return true;
    if (!value.u || !ot_type_loc(value)) return false;  // the value is no address, so it has no other part
    if (has(value.p)) return true;
    if (value.is_array()) {
      for (uint32_t i = 0; i < value.array->count; ++i)
        if (shows(*value.array->at(i))) return true;
    } else if (holds_structure(value)) {
      if (value.object->holder_count > 1) return true;  // one of its fields is passed by reference
      for (uint32_t i = 0; i < value.object->getNumFields(); ++i)
        if (shows(*value.object->getFieldRef(i))) return true;
    }
    return false;
  }

 private:
  bool has(const void* address) const { return std::ranges::binary_search(addresses_, address); }
  std::vector<const void*> addresses_;  // sorted
};

// Sends the copies that have changed since they were fetched. Every use of a field fetches a new copy, so a copy that
// the stack doesn't show any more can't change again.
int32_t send_changed(ObThis* s, bool in_call) {
  std::vector<std::shared_ptr<Fetched>>& changeable = proxies_of(s)->changeable;
  if (changeable.empty()) return call_done;
  const StackView stack(s, in_call);
  int32_t status = call_done;
  // The list is emptied first: while the session waits for an answer it serves calls, which come here again.
  for (const std::shared_ptr<Fetched>& copy : std::exchange(changeable, {})) {
    Parcel now;
    OBDATA nothing;
    if (!now.pack(s, copy->value)) {
      status = call_failed;
    } else if (!now.same(copy->known)) {
      const int32_t sent = round_trip(s, *copy->link, copy->store, {&copy->value, 1}, nothing);
      status = std::min(status, sent);  // failures are negative, and the others are sent all the same
    }
    if (stack.shows(copy->value)) {
      copy->known = std::move(now);
      changeable.push_back(copy);
    } else {
      copy->known = {};
      copy->link.reset();
    }
  }
  return reported(s, RemoteCall::set_field, status);
}

// Frees the copies that newer ones have replaced. They couldn't end at once: scripts borrow what they read from a
// field, and may read it twice in one expression. `all`: the run is over, and nobody looks at them.
void free_replaced(ObThis* s, bool all) {
  std::vector<std::shared_ptr<Fetched>>& replaced = proxies_of(s)->replaced;
  if (replaced.empty()) return;
  const StackView stack(s, /*in_call=*/false);
  size_t i = 0;
  while (i < replaced.size()) {  // freeing a value may end a proxy, which adds its own values
    const auto is_in_use = [&] { return replaced[i]->link || stack.shows(replaced[i]->value); };
    if (!all && is_in_use()) {
      ++i;
      continue;
    }
    std::swap(replaced[i], replaced.back());
    const std::shared_ptr<Fetched> copy = std::move(replaced.back());
    replaced.pop_back();
    ot_free_out_node(s, copy->value);
  }
}

// ---- Arguments

// Whether another session can get the object: as a copy if it is a structure, else through a proxy. Components also
// take unions (corbaunion), of which they get the value.
bool may_travel(ObThis* s, const OB_OBJECT_BASE& object) {
  const OB_RUNTIME_CLASS* type = object.getClassInfo();
  if (!type) return false;
  if (ob_is_rtinst_autoinstantiate(object)) return true;
  const ClassPlace place{type->group, type->entry};
  return ob_may_be_shared(s, place) || ob_get_ancestor_system_class(s, place).id() == ids::type::corbaunion;
}

// A post can't pass anything by reference, since nobody waits for it. A call by name has references to all variables,
// since nobody knew the parameters: for a post their values take their place. False after an error.
bool prepare_arguments(ObThis* s, const RemoteCall& call, std::vector<OBDATA>& arguments) {
  const bool is_post = !call.reply_wanted;
  for (OBDATA& argument : arguments) {
    if (argument.is_reference() && is_post) {
      if (call.name.empty()) {
        rt_error(s, err_reference_posted);
        return false;
      }
      const OBDATA* place = ot_ref_place(s, *argument.ref);
      if (!place) return false;
      argument = *place;
    }
    const bool has_object = argument.is_object() && argument.object;
    if (has_object && !may_travel(s, *argument.object)) {
      rt_error(s, err_not_nonvisual);
      return false;
    }
  }
  return true;
}

// How the running script is related to the class, which decides what it may reach: it can be a script of the class
// itself, of a descendant, or any other.
MemberAccess caller_of(ObThis* s, const OB_RUNTIME_CLASS& type) {
  const auto here = rt_code_place(s);
  if (!here || !here->type) return MemberAccess::open;
  return ob_get_proto_access_type(s, {type.group, type.entry}, {here->group, here->type});
}

void trace_call(ObThis* s, const OB_RUNTIME_CLASS& type, const RemoteCall& call) {
  if (!s->debug_trace.on(debug_calls)) return;
  const auto* label = call.reply_wanted ? u"Executing remote function" : u"Executing POSTED remote function";
  if (!call.name.empty()) {
    ot_dbg_funccall(s, label, *type.group, *type.entry, call.name);
    return;
  }
  const PrototypePlace found = ob_type_vtable_module_srch(s, {type.group, type.entry}, call.number);
  if (found) ot_dbg_funccall(s, label, *type.group, *type.entry, prototype_name(*found.owner.group, *found.prototype));
}

// Keeps a proxy while it waits, and tells whether a call back has destroyed it meanwhile.
class Waiting {
 public:
  explicit Waiting(OB_OBJECT_BASE* proxy) : session_(proxy->session) {
    ob_insert_outside_ref(session_, &holder_, proxy);
  }
  ~Waiting() { ob_clear_instance_ref_no_del(session_, &holder_); }
  bool destroyed() const { return !holder_.object; }

 private:
  ObThis* const session_;
  OBDATA holder_;
};

}  // namespace

bool ob_may_be_shared(ObThis* s, const ClassPlace& type) {
  switch (ob_get_ancestor_system_class(s, type).id()) {
    case ids::type::nonvisualobject:
    case ids::type::corbaobject:
    case ids::type::resultset:
    case ids::type::resultsets: return true;
    default: return false;
  }
}

// ---- Life

OB_OBJECT_REMOTE* OB_OBJECT_REMOTE::create(ObThis* s, std::shared_ptr<ObInterfaceBase> link, uint32_t handle,
                                           OB_RUNTIME_CLASS& type) {
  if (!proxies_of(s)) s->links->proxies = std::make_shared<Proxies>();
  Proxies& proxies = *proxies_of(s);
  if (proxies.spare.empty())
    proxies.spare.push_back(proxies.all.emplace_back(std::make_unique<OB_OBJECT_REMOTE>(s)).get());
  OB_OBJECT_REMOTE* const proxy = proxies.spare.back();
  proxies.spare.pop_back();
  proxy->holder_count = 0;
  proxy->counted_holders = 0;
  proxy->live = true;
  proxy->stacked = true;  // a temporary of the script may be all that has it
  proxy->link_ = std::move(link);
  proxy->handle_ = handle;
  proxy->class_ = &type;
  proxies.by_place[proxy->link_->placeOf(handle)] = proxy;
  const TraceSpan traced(Activity::create, *proxy);
  return proxy;
}

OB_OBJECT_REMOTE* OB_OBJECT_REMOTE::find(ObThis* s, const ObInterfaceBase& link, uint32_t handle,
                                         const OB_RUNTIME_CLASS& type) {
  if (!proxies_of(s)) return nullptr;
  const auto& all = proxies_of(s)->by_place;
  const auto found = all.find(link.placeOf(handle));
  if (found == all.end() || found->second->class_ != &type) return nullptr;
  found->second->stacked = true;
  return found->second;
}

int32_t OB_OBJECT_REMOTE::destroy(bool even_on_failure) {
  if (!live) return call_failed;
  const Waiting waiting(this);
  OBDATA nothing;
  const int32_t status = send({.kind = RemoteCall::destroy}, /*arguments=*/{}, nothing);
  const bool ends = status >= 0 || even_on_failure;
  if (ends && !waiting.destroyed()) discard();
  return status;
}

void OB_OBJECT_REMOTE::discard() {
  if (!live) return;
  live = false;
  const TraceSpan traced(Activity::destroy, *this);
  Proxies& proxies = *proxies_of(session);
  const auto found = proxies.by_place.find(link_->placeOf(handle_));
  if (found != proxies.by_place.end() && found->second == this) proxies.by_place.erase(found);
  std::exchange(link_, nullptr)->detachProxy(*this);
  releaseHolders();
  // Scripts may still look at its fields' values, and may have changed them.
  const size_t before = proxies.replaced.size();
  for (std::shared_ptr<Fetched>& copy : fetched_)
    if (copy) proxies.replaced.push_back(std::move(copy));
  proxies.spare.push_back(this);
  if (proxies.replaced.size() == before) return;
  send_changed(session, /*in_call=*/false);
  free_replaced(session, /*all=*/false);
}

// ---- The round trip

int32_t OB_OBJECT_REMOTE::send(RemoteCall call, std::span<const OBDATA> arguments, OBDATA& result) {
  ObThis* const s = session;
  result = node_null(type_any);
  if (!live) {
    rt_error(s, err_null_object);
    return call_failed;
  }
  call.target = handle_;
  call.type = class_->handle();
  const std::shared_ptr<ObInterfaceBase> link = link_;  // a call back may end the proxy
  if (send_changed(s, /*in_call=*/call.kind == RemoteCall::call) < 0) return call_failed;
  return round_trip(s, *link, std::move(call), arguments, result);
}

// ---- Fields

// Raises an error if the array has no such item: the other side then answers with a value of no type.
static bool item_is_there(ObThis* s, uint32_t item, const OBDATA& answer) {
  if (item == RemoteCall::whole_field || answer.type != type_void) return true;
  rt_error(s, err_array_boundary);
  return false;
}

// The copy of the field, or of one item, that scripts work with. It takes the place of the earlier copy, which lives on
// while an expression looks at it. Null after an error.
OBDATA* OB_OBJECT_REMOTE::fetch(uint32_t field, bool to_change, uint32_t item) {
  if (field >= getNumFields()) return nullptr;
  ObThis* const s = session;
  const Waiting waiting(this);
  auto copy = std::make_shared<Fetched>();
  OBDATA& value = copy->value;
  const RemoteCall get{.kind = RemoteCall::get_field, .number = uint16_t(field), .item = item, .to_change = to_change};
  if (reported(s, get.kind, send(get, /*arguments=*/{}, value)) < 0) return nullptr;
  if (!item_is_there(s, item, value)) return nullptr;
  if (value.is_object()) ob_insert_instance_ref(s, &value);
  // The new copy takes the old one's place, and the old one is freed when nobody looks at it any more. If the proxy has
  // ended meanwhile, the new copy has no place and is itself the one to be freed.
  std::shared_ptr<Fetched> old = copy;
  if (!waiting.destroyed()) {
    fetched_.resize(std::max<size_t>(fetched_.size(), field + 1));
    old.swap(fetched_[field]);
  }
  if (old) proxies_of(s)->replaced.push_back(std::move(old));
  free_replaced(s, /*all=*/false);
  if (waiting.destroyed()) return nullptr;
  // A value that scripts may change is compared with what it was before the session sends anything else.
  const bool may_change = to_change || value.is_array() || holds_structure(value);
  if (!may_change || !copy->known.pack(s, value)) return &value;
  copy->link = link_;
  copy->store = {.kind = RemoteCall::set_field,
                 .number = uint16_t(field),
                 .target = handle_,
                 .type = class_->handle(),
                 .item = item};
  proxies_of(s)->changeable.push_back(copy);
  return &value;
}

OBDATA* OB_OBJECT_REMOTE::getFieldRef(uint32_t field) { return fetch(field, /*to_change=*/true); }

int32_t OB_OBJECT_REMOTE::getField(uint32_t field, OBDATA& value) {
  const OBDATA* fetched = fetch(field, /*to_change=*/false);
  if (!fetched) return call_failed;
  value = *fetched;
  return call_done;
}

int32_t OB_OBJECT_REMOTE::setField(uint32_t field, const OBDATA& value) {
  return store(field, RemoteCall::whole_field, value);
}

// Sets the field, or one item of it. The value is taken over, whatever happens.
int32_t OB_OBJECT_REMOTE::store(uint32_t field, uint32_t item, OBDATA value) {
  ObThis* const s = session;
  OBDATA answer;
  int32_t status = call_failed;
  if (field < getNumFields()) {
    // P-code stores characters, truth values and enumerated values as integers, so they get their declared type again.
    const OBDATA& declared = class_->image()[field];
    const bool is_word = declared.type == type_boolean || declared.type == type_character || declared.is_enumerated();
    const bool is_whole_array = declared.is_array() && item == RemoteCall::whole_field;
    const bool has_integer = value.type == type_integer || value.type == type_uint;
    if (is_word && has_integer && !is_whole_array) {
      const uint16_t own_flags = declared.flags & uint16_t(~(flag_null | flag_array));
      const auto flags = uint16_t(own_flags | (value.flags & flag_null));
      value = make_node(value.u, flags, declared.type, declared.group);
    }
    const Waiting waiting(this);
    status = send({.kind = RemoteCall::set_field, .number = uint16_t(field), .item = item}, {&value, 1}, answer);
    if (status >= 0 && !item_is_there(s, item, answer)) status = call_failed;
  }
  if (value.is_object()) value.mark = mark_owned;  // a structure's copy that nobody holds ends here
  drop_value(s, value);
  return reported(s, RemoteCall::set_field, status);
}

// ---- Items of array fields

OB_OBJECT_REMOTE* ob_sends_items(OB_OBJECT_BASE* object, uint32_t field) {
  if (!object || !object->isNonLocal()) return nullptr;
  auto* const proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
  if (!proxy || !proxy->live) return nullptr;
  if (!proxy->getRemoteInterface()->sendsItems()) return nullptr;
  if (field >= proxy->getNumFields()) return nullptr;
  const bool is_array = proxy->getClassInfo()->image()[field].is_array();
  return is_array ? proxy : nullptr;
}

OBDATA* OB_OBJECT_REMOTE::getItemRef(uint32_t field, uint32_t item, bool to_change) {
  return fetch(field, to_change, item);
}

int32_t OB_OBJECT_REMOTE::setItem(uint32_t field, uint32_t item, const OBDATA& value) {
  return store(field, item, value);
}

OBDATA OB_OBJECT_REMOTE::getUpperBound(uint32_t field) {
  OBDATA bound;
  const Waiting waiting(this);
  const RemoteCall get{.kind = RemoteCall::get_field, .number = uint16_t(field), .item = RemoteCall::upper_bound};
  const int32_t status = send(get, /*arguments=*/{}, bound);
  if (reported(session, RemoteCall::get_field, status) >= 0) return bound;
  return node_null(type_long);
}

void ob_send_changed_values(ObThis* s) {
  if (proxies_of(s)) send_changed(s, /*in_call=*/true);
}

// ---- Calls

// Runs or posts a function or event of the object. The arguments are taken over, whatever happens. A proxy that nobody
// holds ends with its call.
CallResult OB_OBJECT_REMOTE::invoke(RemoteCall call, std::span<OBDATA> arguments, OBDATA& result) {
  ObThis* const s = session;
  result = node_null(type_any);
  CallResult status = call_failed;
  std::vector<OBDATA> sent(arguments.begin(), arguments.end());
  if (prepare_arguments(s, call, sent)) {
    trace_call(s, *class_, call);
    const Waiting waiting(this);
    status = CallResult(send(std::move(call), sent, result));
  }
  reported(s, RemoteCall::call, status);
  OBDATA keep;  // holds the result's object, which may be one of the arguments or this proxy, until these are let go
  ob_insert_outside_ref(s, &keep, result.is_object() ? result.object : nullptr);
  for (OBDATA& argument : arguments) drop_value(s, argument);
  ob_let_go(s, this);
  if (result.is_object()) result.object = keep.object;
  ob_clear_instance_ref_no_del(s, &keep);
  return status;
}

CallResult OB_OBJECT_REMOTE::invokeStatic(OB_RUNTIME_CLASS*, uint16_t slot, uint32_t count, OBDATA* arguments,
                                          OBDATA& result) {
  const TraceSpan traced(session, Activity::routine, class_->handle(), slot, trace_identity(this));
  return invoke({.number = slot}, {arguments, count}, result);
}

CallResult OB_OBJECT_REMOTE::invokeDynamic(OB_RUNTIME_CLASS*, bool event, std::u16string_view name, uint32_t count,
                                           OBDATA* arguments, OBDATA& result) {
  return invoke({.name = std::u16string(name), .caller = caller_of(session, *class_), .event = event},
                {arguments, count}, result);
}

CallResult OB_OBJECT_REMOTE::invokeStaticAsync(OB_RUNTIME_CLASS*, uint16_t slot, uint32_t count, OBDATA* arguments) {
  OBDATA nothing;
  return invoke({.number = slot, .reply_wanted = false}, {arguments, count}, nothing);
}

CallResult OB_OBJECT_REMOTE::invokeDynamicAsync(OB_RUNTIME_CLASS*, bool event, std::u16string_view name, uint32_t count,
                                                OBDATA* arguments) {
  OBDATA nothing;
  return invoke(
      {.name = std::u16string(name), .caller = caller_of(session, *class_), .event = event, .reply_wanted = false},
      {arguments, count}, nothing);
}

// ---- All proxies of a session

std::vector<OB_OBJECT_BASE*> ob_get_proxies(ObThis* s) {
  std::vector<OB_OBJECT_BASE*> live;
  const Proxies* proxies = proxies_of(s);
  if (!proxies) return live;
  for (const auto& proxy : proxies->all)
    if (proxy->live) live.push_back(proxy.get());
  return live;
}

void ob_mark_fetched_values(ObThis* s) {
  const Proxies* proxies = proxies_of(s);
  if (!proxies) return;
  for (const auto& copy : proxies->replaced) ob_mark_value_references(s, copy->value);
  for (const auto& proxy : proxies->all)
    for (const auto& copy : proxy->fetched_)
      if (copy) ob_mark_value_references(s, copy->value);
}

void ob_collect_proxies(ObThis* s) {
  for (OB_OBJECT_BASE* proxy : ob_get_proxies(s)) ob_let_go(s, proxy);
  if (proxies_of(s)) free_replaced(s, /*all=*/false);
}

void ob_discard_proxies(ObThis* s, uint16_t group) {
  const bool all = group == no_group;
  for (OB_OBJECT_BASE* proxy : ob_get_proxies(s)) {
    if (!proxy->live) continue;  // the end of another proxy has ended this one
    if (all || proxy->getClassInfo()->group->id == group) proxy->discard();
  }
  if (!proxies_of(s)) return;
  if (all) proxies_of(s)->changeable.clear();
  free_replaced(s, all);
}

// The link has ended, so changed values of its objects can't be sent back any more: they are forgotten first.
void ob_discard_proxies(ObThis* s, const ObInterfaceBase& link) {
  if (!proxies_of(s)) return;
  std::vector<std::shared_ptr<Fetched>>& changeable = proxies_of(s)->changeable;
  for (const std::shared_ptr<Fetched>& copy : changeable)
    if (copy->link.get() == &link) copy->link.reset();
  std::erase_if(changeable, [](const std::shared_ptr<Fetched>& copy) { return !copy->link; });
  for (OB_OBJECT_BASE* object : ob_get_proxies(s)) {
    const auto* const proxy = static_cast<OB_OBJECT_REMOTE*>(object);
    if (proxy->live && proxy->getRemoteInterface().get() == &link) object->discard();
  }
}

void ob_discard_orphans(ObThis* s) {
  for (OB_OBJECT_BASE* object : ob_get_proxies(s)) {
    const auto* proxy = static_cast<OB_OBJECT_REMOTE*>(object);
    if (!proxy->live) continue;
    const std::shared_ptr<ObExport> exported = proxy->getRemoteInterface()->exported();
    if (exported && exported->home->isClosed()) object->discard();
  }
}

}  // namespace kx
