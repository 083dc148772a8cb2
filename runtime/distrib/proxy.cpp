// Proxies: each operation on a proxy becomes a call to the session of the object for which it stands. What links,
// channels and proxies are is in distrib.h.
//
// When a script reads a field, it gets a copy (FieldCopy), and may change that: `far.list[2] = 9`. Nobody tells us when
// it does so. So before the session sends anything else, the copies that can have changed are compared with what was
// fetched, and sent back if they differ. Each read makes a new copy. The old copy is freed when the running script
// doesn't refer to it any more.
#include <algorithm>
#include <map>

#include "platform/text/errors.h"
#include "platform/trace/levels.h"
#include "runtime/distrib/distrib.h"
#include "runtime/distrib/parcel.h"
#include "runtime/engine/calls/from_runtime.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/slow.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/trace/trace.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {

// A copy of a field, or of one item of an array field.
struct FieldCopy {
  OBDATA value;
  // These three are used as long as a script can change the copy. After that, `link` is null.
  std::shared_ptr<ObInterfaceBase> link;  // of the proxy
  RemoteCall store;                       // the call that sends the changed value back
  Parcel known;                           // the value as the other side has it
};

struct Proxies {
  std::vector<std::unique_ptr<OB_OBJECT_REMOTE>> all;
  std::vector<OB_OBJECT_REMOTE*> spare;  // those of `all` that have ended, to be used again
  std::map<ObInterfaceBase::Identity, OB_OBJECT_REMOTE*> by_identity;  // the newest proxy for each object
  std::vector<std::shared_ptr<FieldCopy>> replaced;                    // old copies, to be freed
  std::vector<std::shared_ptr<FieldCopy>> changeable;                  // copies that scripts can change
  uint32_t waits = 0;  // how many round trips wait, one within the other
};

namespace {

std::u16string called_name(ObThis* s, const RemoteCall& call) {
  const ClassPlace type = class_place(s, call.type);
  return call.name.empty() ? full_name(s, type, call.number) : std::u16string(type.name()) + u"." + call.name;
}

constexpr uint32_t most_waits = 200;  // each of them takes room on the thread's C++ stack

Proxies* proxies_of(ObThis* s) { return s->links->proxies.get(); }

// Sends a call and waits for its answer, unless none is wanted. While the session waits, it carries out nested requests
// (queue.h), so scripts can run. Answers a CallResult or QueueStatus.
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
  if (!channel->call.reply_wanted) {
    status = link.addRequest(request);
    // What is posted to a session of this process after its end is told on standard error, but whoever has posted it
    // goes on: it may have something to finish.
    const bool has_ended = status < 0 && link.exported();
    if (!has_ended) return status;
    if (tell_refused_post(s, called_name(s, channel->call))) return queue_done;
    rt_error(s, err_null_object);
    return status;
  }
  do {
    RequestPtr reply;
    ++waits;
    status = send_and_wait(
        s, *request, [&] { return link.addRequest(request); }, reply, link.thread(), channel->link);
    --waits;
    status = channel->receiveReply(s, status, reply, arguments, result);
  } while (status == queue_retry);  // after a failure, a script can ask for another try
  return status;
}

// Answers the status as it is. If it is a failure for which no exception is pending, raises the error for such calls.
int32_t reported(ObThis* s, RemoteCall::Kind kind, int32_t status) {
  if (status < 0 && !s->engine.pending_exception) rt_error(s, remote_failure(kind), unknown_member);
  return status;
}

// ---- Values that were fetched from fields

bool holds_structure(const OBDATA& value) {
  return value.is_object() && value.object && ob_is_rtinst_autoinstantiate(*value.object);
}

// The addresses to which the value stack points: what lies there may still be used by a running script. `in_call`: the
// script is calling a function, so it is known which slots are in use. Otherwise all slots of the script's frame count.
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
  bool refers_to(const OBDATA& value) const {
    if (has(&value)) return true;
    if (!value.u || !ot_type_loc(value)) return false;  // all of the value lies in its node
    if (has(value.p)) return true;
    if (value.is_array()) {
      for (uint32_t i = 0; i < value.array->count; ++i)
        if (refers_to(*value.array->at(i))) return true;
    } else if (holds_structure(value)) {
      if (value.object->holder_count > 1) return true;  // one of its fields is passed by reference
      for (uint32_t i = 0; i < value.object->getNumFields(); ++i)
        if (refers_to(*value.object->getFieldRef(i))) return true;
    }
    return false;
  }

 private:
  bool has(const void* address) const { return std::ranges::binary_search(addresses_, address); }
  std::vector<const void*> addresses_;  // sorted
};

// Sends back the copies that have changed since they were fetched. Each use of a field fetches a new copy, so a copy to
// which the stack doesn't refer any more can't change again.
int32_t send_changed(ObThis* s, bool in_call) {
  std::vector<std::shared_ptr<FieldCopy>>& changeable = proxies_of(s)->changeable;
  if (changeable.empty()) return call_done;
  const StackView stack(s, in_call);
  int32_t status = call_done;
  // The list is emptied first: while the session waits for an answer, it can carry out calls that come here again.
  for (const std::shared_ptr<FieldCopy>& copy : std::exchange(changeable, {})) {
    Parcel now;
    OBDATA nothing;
    if (!now.pack(s, copy->value)) {
      status = call_failed;
    } else if (!now.same(copy->known)) {
      const int32_t sent = round_trip(s, *copy->link, copy->store, {&copy->value, 1}, nothing);
      status = std::min(status, sent);  // failures are negative, and the others are sent all the same
    }
    if (stack.refers_to(copy->value)) {
      copy->known = std::move(now);
      changeable.push_back(copy);
    } else {
      copy->known = {};
      copy->link.reset();
    }
  }
  return reported(s, RemoteCall::set_field, status);
}

// Frees those copies in `replaced` that nobody uses any more. They couldn't be freed at once: a script borrows what it
// has read from a field, and may read the field twice in one expression. `all`: the run is over, so nobody uses any.
void free_unused_copies(ObThis* s, bool all) {
  std::vector<std::shared_ptr<FieldCopy>>& replaced = proxies_of(s)->replaced;
  if (replaced.empty()) return;
  const StackView stack(s, /*in_call=*/false);
  size_t i = 0;
  while (i < replaced.size()) {  // freeing a value may end a proxy, which adds its own copies to the list
    const bool may_have_changes = replaced[i]->link != nullptr;  // which send_changed() still has to send
    const auto is_in_use = [&] { return may_have_changes || stack.refers_to(replaced[i]->value); };
    if (!all && is_in_use()) {
      ++i;
      continue;
    }
    std::swap(replaced[i], replaced.back());
    const std::shared_ptr<FieldCopy> copy = std::move(replaced.back());
    replaced.pop_back();
    ot_free_out_node(s, copy->value);
  }
}

// While the session waits for an answer, scripts can change the variables whose values the running expression has read:
// `title + far.name`. So these values get another owner, until the expression is done with them.
void keep_shown_values(ObThis* s) {
  const Frame& frame = *s->engine.frame;
  if (!frame.routine) return;
  const DecodedCode& code = frame.routine->code_of(frame.ip);
  std::vector<std::shared_ptr<FieldCopy>>& kept = proxies_of(s)->replaced;
  for (const uint16_t number : code.shown[code.where(frame.ip).shown]) {
    Slot& slot = frame.base[number];
    OBDATA value = slot.node;
    if (value.mark != mark_borrowed || !value.u || !ot_type_loc(value) || value.is_object()) continue;
    if (value.type == type_decimal && !value.is_array()) {
      slot.set(value);  // which copies it
      continue;
    }
    // In a loop, the value of the round before is mostly still there: the slot shows it until it is used again.
    const auto has_it = [&](const auto& copy) {
      return !copy->link && ot_type_loc(copy->value) && copy->value.u == value.u;
    };
    if (std::ranges::any_of(kept, has_it)) continue;
    keep_value(s, value, /*objects=*/false);
    if (value.mark != mark_owned) continue;  // a constant
    slot.node.u = value.u;
    kept.push_back(std::make_shared<FieldCopy>(FieldCopy{.value = value}));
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
  return may_be_shared(s, place) || ob_get_ancestor_system_class(s, place).id() == ids::type::corbaunion;
}

// An array gets a missing item when that is passed by reference. This has to come before any argument is sent, since
// the array, or a structure around it, may be another argument. False after an error.
bool make_missing_item(ObThis* s, RefPackage& ref) {
  const bool is_item = ref.kind == RefPackage::an_item || ref.kind == RefPackage::a_field_item;
  if (!is_item) return true;
  const bool is_far = ref.kind == RefPackage::a_field_item && ref.target.object && ref.target.object->isNonLocal();
  return is_far || referred_place(s, ref);
}

// Checks the arguments, and makes references of a post into values. A post can't pass anything by reference, since
// nobody waits for its end. But a call by name passes all variables by reference, since the compiler doesn't know the
// parameters: if such a call is posted, the values of the variables are sent. False after an error.
bool prepare_arguments(ObThis* s, const RemoteCall& call, std::vector<OBDATA>& arguments) {
  const bool is_post = !call.reply_wanted;
  for (OBDATA& argument : arguments) {
    if (argument.is_reference() && is_post) {
      if (call.name.empty()) {
        rt_error(s, err_reference_posted);
        return false;
      }
      const OBDATA* place = referred_place(s, *argument.ref);
      if (!place) return false;
      argument = *place;
    }
    if (argument.is_reference() && !make_missing_item(s, *argument.ref)) return false;
    const bool has_object = argument.is_object() && argument.object;
    if (has_object && !may_travel(s, *argument.object)) {
      rt_error(s, err_not_nonvisual);
      return false;
    }
  }
  return true;
}

// How the running script is related to the class, which decides what it may call. It can be a script of the class
// itself, of a descendant, or of any other class.
MemberAccess caller_of(ObThis* s, const OB_RUNTIME_CLASS& type) {
  const auto here = code_place(s);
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

// Keeps a proxy while it waits for an answer, and tells whether a script has destroyed it meanwhile.
class KeptProxy {
 public:
  explicit KeptProxy(OB_OBJECT_BASE* proxy) : session_(proxy->session) {
    refer_from_outside(session_, &holder_, proxy);
  }
  ~KeptProxy() { ob_clear_instance_ref_no_del(session_, &holder_); }
  bool destroyed() const { return !holder_.object; }

 private:
  ObThis* const session_;
  OBDATA holder_;
};

}  // namespace

bool may_be_shared(ObThis* s, const ClassPlace& type) {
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
  proxy->stacked = true;  // perhaps only a temporary of a script will have it
  proxy->link_ = std::move(link);
  proxy->handle_ = handle;
  proxy->class_ = &type;
  proxies.by_identity[proxy->link_->identityOf(handle)] = proxy;
  const TraceSpan traced(Activity::create, *proxy);
  return proxy;
}

OB_OBJECT_REMOTE* OB_OBJECT_REMOTE::find(ObThis* s, const ObInterfaceBase& link, uint32_t handle,
                                         const OB_RUNTIME_CLASS& type) {
  if (!proxies_of(s)) return nullptr;
  const auto& all = proxies_of(s)->by_identity;
  const auto found = all.find(link.identityOf(handle));
  if (found == all.end() || found->second->class_ != &type) return nullptr;
  found->second->stacked = true;
  return found->second;
}

int32_t OB_OBJECT_REMOTE::destroy() {
  if (!live) return call_failed;
  const KeptProxy self(this);
  const int32_t status = destroyUnlessItFails();
  if (!self.destroyed()) discard();
  return status;
}

int32_t OB_OBJECT_REMOTE::destroyUnlessItFails() {
  if (!live) return call_failed;
  const KeptProxy self(this);
  OBDATA nothing;
  const int32_t status = send({.kind = RemoteCall::destroy}, /*arguments=*/{}, nothing);
  if (status >= 0 && !self.destroyed()) discard();
  return status;
}

void OB_OBJECT_REMOTE::discard() {
  if (!live) return;
  live = false;
  const TraceSpan traced(Activity::destroy, *this);
  Proxies& proxies = *proxies_of(session);
  const auto found = proxies.by_identity.find(link_->identityOf(handle_));
  if (found != proxies.by_identity.end() && found->second == this) proxies.by_identity.erase(found);
  std::exchange(link_, nullptr)->detachProxy(*this);
  releaseHolders();
  // Scripts may still use the copies of its fields, and may have changed them.
  const size_t before = proxies.replaced.size();
  for (std::shared_ptr<FieldCopy>& copy : copies_)
    if (copy) proxies.replaced.push_back(std::move(copy));
  proxies.spare.push_back(this);
  if (proxies.replaced.size() == before) return;
  send_changed(session, /*in_call=*/false);
  free_unused_copies(session, /*all=*/false);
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
  const std::shared_ptr<ObInterfaceBase> link = link_;  // a script that runs meanwhile may end the proxy
  if (call.kind == RemoteCall::get_field) keep_shown_values(s);
  if (send_changed(s, /*in_call=*/call.kind == RemoteCall::call) < 0) return call_failed;
  return round_trip(s, *link, std::move(call), arguments, result);
}

// ---- Fields

// After an item was asked for or set: raises an error if the array has no such item. The other side says so by an
// answer without a type.
static bool item_is_there(ObThis* s, uint32_t item, const OBDATA& answer) {
  if (item == RemoteCall::whole_field || answer.type != type_void) return true;
  rt_error(s, err_array_boundary);
  return false;
}

// Makes a new copy of the field, or of one item, and answers the copy's value. Null after an error. `to_change`: the
// caller is going to change the copy.
OBDATA* OB_OBJECT_REMOTE::fetch(uint32_t field, bool to_change, uint32_t item) {
  if (field >= getNumFields()) return nullptr;
  ObThis* const s = session;
  const KeptProxy self(this);
  auto copy = std::make_shared<FieldCopy>();
  OBDATA& value = copy->value;
  const RemoteCall get{.kind = RemoteCall::get_field, .number = uint16_t(field), .item = item, .to_change = to_change};
  if (reported(s, get.kind, send(get, /*arguments=*/{}, value)) < 0) return nullptr;
  if (!item_is_there(s, item, value)) return nullptr;
  if (value.is_object()) ob_insert_instance_ref(s, &value);
  else fit_argument(s, value, class_->image()[field]);  // the value doesn't say how many places the field has
  // The new copy takes the place of the old one, which is to be freed. If the proxy has ended meanwhile, the new copy
  // has no place, and is itself to be freed.
  std::shared_ptr<FieldCopy> old = copy;
  if (!self.destroyed()) {
    copies_.resize(std::max<size_t>(copies_.size(), field + 1));
    old.swap(copies_[field]);
  }
  if (old) proxies_of(s)->replaced.push_back(std::move(old));
  free_unused_copies(s, /*all=*/false);
  if (self.destroyed()) return nullptr;
  // If a script can change the copy, what is needed to find and send the changes is noted.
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

// Sets the field, or one item of it. The function takes the value over, whatever happens.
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
    const KeptProxy self(this);
    status = send({.kind = RemoteCall::set_field, .number = uint16_t(field), .item = item}, {&value, 1}, answer);
    if (status >= 0 && !item_is_there(s, item, answer)) status = call_failed;
  }
  if (value.is_object()) value.mark = mark_owned;  // so that drop_value() ends the object if nobody holds it
  drop_value(s, value);
  return reported(s, RemoteCall::set_field, status);
}

// ---- Items of array fields

OB_OBJECT_REMOTE* proxy_of_items(OB_OBJECT_BASE* object, uint32_t field) {
  if (!object || !object->isNonLocal()) return nullptr;
  auto* const proxy = dynamic_cast<OB_OBJECT_REMOTE*>(object);
  if (!proxy || !proxy->live) return nullptr;
  if (!proxy->getRemoteInterface()->sendsItems()) return nullptr;
  if (field >= proxy->getNumFields()) return nullptr;
  return proxy->getClassInfo()->image()[field].is_array() ? proxy : nullptr;
}

OBDATA* OB_OBJECT_REMOTE::getItemRef(uint32_t field, uint32_t item, bool to_change) {
  return fetch(field, to_change, item);
}

int32_t OB_OBJECT_REMOTE::setItem(uint32_t field, uint32_t item, const OBDATA& value) {
  return store(field, item, value);
}

OBDATA OB_OBJECT_REMOTE::getUpperBound(uint32_t field) {
  OBDATA bound;
  const KeptProxy self(this);
  const RemoteCall get{.kind = RemoteCall::get_field, .number = uint16_t(field), .item = RemoteCall::upper_bound};
  const int32_t status = send(get, /*arguments=*/{}, bound);
  if (reported(session, RemoteCall::get_field, status) >= 0) return bound;
  return node_null(type_long);
}

void send_changed_values(ObThis* s) {
  if (proxies_of(s)) send_changed(s, /*in_call=*/true);
}

// ---- Calls

// Runs or posts a function or event of the object. The function takes the arguments over, whatever happens. If nobody
// holds the proxy, it ends after the call.
CallResult OB_OBJECT_REMOTE::invoke(RemoteCall call, std::span<OBDATA> arguments, OBDATA& result) {
  ObThis* const s = session;
  result = node_null(type_any);
  CallResult status = call_failed;
  std::vector<OBDATA> sent(arguments.begin(), arguments.end());
  if (prepare_arguments(s, call, sent)) {
    trace_call(s, *class_, call);
    const KeptProxy self(this);
    status = CallResult(send(std::move(call), sent, result));
  }
  reported(s, RemoteCall::call, status);
  // The result may be an object that comes with the arguments, or this proxy. It is kept while these are let go.
  OBDATA keep;
  refer_from_outside(s, &keep, result.is_object() ? result.object : nullptr);
  for (OBDATA& argument : arguments) drop_value(s, argument);
  release_object(s, this);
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

std::vector<OB_OBJECT_BASE*> proxies_in_use(ObThis* s) {
  std::vector<OB_OBJECT_BASE*> live;
  const Proxies* proxies = proxies_of(s);
  if (!proxies) return live;
  for (const auto& proxy : proxies->all)
    if (proxy->live) live.push_back(proxy.get());
  return live;
}

void mark_fetched_values(ObThis* s) {
  const Proxies* proxies = proxies_of(s);
  if (!proxies) return;
  for (const auto& copy : proxies->replaced) ob_mark_value_references(s, copy->value);
  for (const auto& proxy : proxies->all)
    for (const auto& copy : proxy->copies_)
      if (copy) ob_mark_value_references(s, copy->value);
}

void collect_proxies(ObThis* s) {
  for (OB_OBJECT_BASE* proxy : proxies_in_use(s)) release_object(s, proxy);
  if (proxies_of(s)) free_unused_copies(s, /*all=*/false);
}

void discard_proxies_of(ObThis* s, uint16_t group) {
  const bool all = group == no_group;
  for (OB_OBJECT_BASE* proxy : proxies_in_use(s)) {
    if (!proxy->live) continue;  // the end of another proxy has ended this one
    if (all || proxy->getClassInfo()->group->id == group) proxy->discard();
  }
  if (!proxies_of(s)) return;
  if (all) proxies_of(s)->changeable.clear();
  free_unused_copies(s, all);
}

// The link has ended, so changed values of its objects can't be sent back any more: they are forgotten first.
void discard_proxies_of(ObThis* s, const ObInterfaceBase& link) {
  if (!proxies_of(s)) return;
  std::vector<std::shared_ptr<FieldCopy>>& changeable = proxies_of(s)->changeable;
  for (const std::shared_ptr<FieldCopy>& copy : changeable)
    if (copy->link.get() == &link) copy->link.reset();
  std::erase_if(changeable, [](const std::shared_ptr<FieldCopy>& copy) { return !copy->link; });
  for (OB_OBJECT_BASE* object : proxies_in_use(s)) {
    const auto* const proxy = static_cast<OB_OBJECT_REMOTE*>(object);
    if (proxy->live && proxy->getRemoteInterface().get() == &link) object->discard();
  }
}

void discard_orphans(ObThis* s) {
  for (OB_OBJECT_BASE* object : proxies_in_use(s)) {
    const auto* proxy = static_cast<OB_OBJECT_REMOTE*>(object);
    if (!proxy->live) continue;
    const std::shared_ptr<ObExport> exported = proxy->getRemoteInterface()->exported();
    if (exported && exported->home->isClosed()) object->discard();
  }
}

}  // namespace kx
