// Proxies: each operation on a proxy becomes a call to the session of the object for which it stands. What links,
// channels and proxies are is in distrib.h.
//
// When a script reads a field, it gets a copy (FieldCopy), and may change that: `far.list[2] = 9`. Nobody tells us when
// it does so. So before the session sends anything else, the copies that can have changed are compared with what was
// fetched, and sent back if they differ.
//
// As long as a running script can change something in a field, there is one copy of it, which each read brings up to
// date. So does every answer and every call from outside, since the other session may have changed the field meanwhile.
// The value is changed in place, for scripts refer to its parts. All other copies are freed when no script shows them.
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
  // These are used as long as a script can change the copy. After that, `link` is null.
  std::shared_ptr<ObInterfaceBase> link;  // of the proxy
  OBDATA proxy;                           // holds the proxy, so that the other session keeps the object
  RemoteCall store;                       // the call that sends the changed value back
  Parcel known;                           // the value as the other side has it
};

struct Proxies {
  std::vector<std::unique_ptr<OB_OBJECT_REMOTE>> all;
  std::vector<OB_OBJECT_REMOTE*> spare;  // those of `all` that have ended, to be used again
  std::map<ObInterfaceBase::Identity, OB_OBJECT_REMOTE*> by_identity;  // the newest proxy for each object
  std::vector<std::shared_ptr<FieldCopy>> replaced;                    // old copies, to be freed
  std::vector<std::shared_ptr<FieldCopy>> changeable;                  // copies that scripts can change
  uint32_t waits = 0;      // how many round trips wait, one within the other
  uint64_t changes = 0;    // how many calls have been sent that may have changed fields
  bool overtaken = false;  // such calls were sent while the last round trip waited, so its answer may be out of date
};

namespace {

std::u16string called_name(ObThis* s, const RemoteCall& call) {
  const ClassPlace type = class_place(s, call.type);
  return call.name.empty() ? full_name(s, type, call.number) : std::u16string(type.name()) + u"." + call.name;
}

constexpr uint32_t most_waits = 200;  // each of them takes room on the thread's C++ stack

Proxies* proxies_of(ObThis* s) { return s->links->proxies.get(); }

// Sends a call and waits for its answer, unless none is wanted. While the session waits, it carries out nested requests
// (queue.h), so scripts can run. Answers a CallResult or QueueStatus. `before_result`: what is to be done when the
// answer has come, before the variables change that were passed by reference.
int32_t round_trip(ObThis* s, ObInterfaceBase& link, RemoteCall call, std::span<const OBDATA> arguments, OBDATA& result,
                   void (*before_result)(ObThis*) = nullptr) {
  const ExceptionAside aside(s);  // the calls that are served meanwhile have nothing to do with it
  Proxies& proxies = *proxies_of(s);
  if (call.kind != RemoteCall::get_field) ++proxies.changes;
  const uint64_t changes = proxies.changes;
  if (proxies.waits == most_waits) {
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
    ++proxies.waits;
    status = send_and_wait(
        s, *request, [&] { return link.addRequest(request); }, reply, link.thread(), channel->link);
    --proxies.waits;
    const bool overtaken = proxies.changes != changes;
    if (status >= 0 && before_result) before_result(s);
    status = channel->receiveReply(s, status, reply, arguments, result);
    proxies.overtaken = overtaken;
  } while (status == queue_retry);  // after a failure, a script can ask for another try
  return status;
}

// Answers the status as it is. If it is a failure for which no exception is pending, raises the error for such calls.
int32_t reported(ObThis* s, RemoteCall::Kind kind, int32_t status) {
  if (status < 0 && !s->engine.pending_exception) rt_error(s, remote_failure(kind), unknown_member);
  return status;
}

// ---- Values that were fetched from fields

// Addresses to which running scripts refer.
struct Addresses {
  enum Use : uint8_t {
    to_show,    // of all that they look at
    to_change,  // of what they can change: places, arrays and structures
    to_assign   // of a place that is just getting its value
  };
  Use use;
  std::vector<const void*> all;  // sorted

  bool has(const void* address) const { return std::ranges::binary_search(all, address); }
  // Whether one of them is that of the value or of any part of it.
  bool lead_to(const OBDATA& value) const {
    if (has(&value)) return true;
    if (!value.u || !ot_type_loc(value)) return false;  // all of the value lies in its node
    const bool has_parts = value.is_array() || brings_structure(value);
    if ((has_parts || use == to_show) && has(value.p)) return true;
    if (value.is_array()) {
      for (uint32_t i = 0; i < value.array->count; ++i)
        if (lead_to(*value.array->at(i))) return true;
    } else if (has_parts) {
      if (use != to_assign && value.object->holder_count > 1) return true;  // one of its fields is passed by reference
      for (uint32_t i = 0; i < value.object->getNumFields(); ++i)
        if (lead_to(*value.object->getFieldRef(i))) return true;
    }
    return false;
  }
};

// All that the value stack shows, also in slots that aren't in use any more.
Addresses shown_addresses(ObThis* s) {
  const EngineState& e = s->engine;
  const Slot* end = stack_top(e);
  if (e.frame->routine) end = std::max<const Slot*>(end, e.frame->base + e.frame->routine->frame.bytes / sizeof(Slot));
  Addresses shown{Addresses::to_show, {}};
  for (const Slot* slot = e.expr_stack; slot < end; ++slot) shown.all.push_back(slot->node.p);
  std::ranges::sort(shown.all);
  return shown;
}

// Where running scripts can still change something: the places, arrays and objects in slots that are in use. `passed`:
// values that are just being sent to another session, for which nothing has to be kept here.
Addresses changeable_addresses(ObThis* s, std::span<const OBDATA> passed) {
  std::vector<const OBDATA*> used;
  visit_stack(s, [&used](const OBDATA& n) { used.push_back(&n); });
  // Scripts that wait within an expression may have further slots in use.
  const EngineState& e = s->engine;
  for (const Frame* f = e.frames; f <= e.frame; ++f) {
    const bool waits = f->routine && (f == e.frame || !f[1].routine);
    if (!waits || !f->ip) continue;
    const DecodedCode& code = f->routine->code_of(f->ip);
    for (const uint16_t number : code.shown[code.where(f->ip).shown])
      used.push_back(&f->base[number & ~uncounted_slot].node);
  }
  std::ranges::sort(used);
  used.erase(std::unique(used.begin(), used.end()), used.end());

  std::vector<const void*> all;
  for (const OBDATA* n : used) {
    if (n->mark == mark_place) all.push_back(n->place);
    else if (n->is_reference() && n->mark == mark_owned && n->ref) all.push_back(n->ref->target.p);
    else if (n->is_array() || n->is_object()) all.push_back(n->p);
  }
  for (const OBDATA& value : passed) {
    const auto found = value.is_reference() ? all.end() : std::ranges::find(all, value.p);
    if (found != all.end()) all.erase(found);
  }
  std::ranges::sort(all);
  return {Addresses::to_change, std::move(all)};
}

// Whether something is just being stored in the value or in a part of it, which isn't whole then.
bool is_being_assigned(ObThis* s, const OBDATA& value) {
  bool found = false;
  WatchedPlace::visit_all(s, [&](const OBDATA& place) {
    found |= Addresses{Addresses::to_assign, {&place}}.lead_to(value);
  });
  return found;
}

// The copy can't change any more. Without it, the proxy may end.
void let_go(ObThis* s, FieldCopy& copy) {
  copy.known = {};
  copy.link.reset();
  ob_clear_instance_ref(s, &copy.proxy);
}

// Sends back the copies that have changed since they were fetched. Then only those count as changeable in which a
// script can still change something. `passed`: the values that the session is just going to send.
int32_t send_changed(ObThis* s, std::span<const OBDATA> passed = {}) {
  std::vector<std::shared_ptr<FieldCopy>>& changeable = proxies_of(s)->changeable;
  if (changeable.empty()) return call_done;
  int32_t status = call_done;
  // While the session waits for an answer, it can carry out calls that come here again, and change the list.
  for (const std::shared_ptr<FieldCopy>& copy : std::vector(changeable)) {
    if (!copy->link || is_being_assigned(s, copy->value)) continue;
    Parcel now;
    OBDATA nothing;
    if (!now.pack(s, copy->value)) {
      status = call_failed;
    } else if (!now.same(copy->known)) {
      copy->known = std::move(now);
      const std::shared_ptr<ObInterfaceBase> link = copy->link;
      const int32_t sent = round_trip(s, *link, copy->store, {&copy->value, 1}, nothing);
      status = std::min(status, sent);  // failures are negative, and the others are sent all the same
    }
  }
  const Addresses in_use = changeable_addresses(s, passed);
  std::vector<std::shared_ptr<FieldCopy>> done;
  std::erase_if(changeable, [&](const std::shared_ptr<FieldCopy>& copy) {
    const bool stays = in_use.lead_to(copy->value) || is_being_assigned(s, copy->value);
    if (!stays) done.push_back(copy);
    return !stays;
  });
  for (const std::shared_ptr<FieldCopy>& copy : done) let_go(s, *copy);
  return reported(s, RemoteCall::set_field, status);
}

// Gives the value what `now` has. Its structures, arrays and their items stay where they are, since scripts refer to
// them.
void change_in_place(ObThis* s, OBDATA& value, const OBDATA& now) {
  const bool have_structures = brings_structure(value) && brings_structure(now);
  if (have_structures && value.object->getClassInfo() == now.object->getClassInfo()) {
    for (uint32_t i = 0; i < value.object->getNumFields(); ++i)
      change_in_place(s, *value.object->getFieldRef(i), *now.object->getFieldRef(i));
    value.flags = uint16_t((value.flags & ~flag_null) | (now.flags & flag_null));
    return;
  }
  ScriptArray* const array = value.is_array() ? value.array : nullptr;
  const ScriptArray* const given = now.is_array() ? now.array : nullptr;
  const bool have_items = array && given && ot_is_same_type(s, DeclaredType(array->empty), DeclaredType(given->empty));
  const bool can_have_as_many = have_items && (array->count == given->count || (array->unbounded && given->unbounded));
  if (!can_have_as_many) {
    ot_set_lvalue(s, value, node_borrowed(now));
    return;
  }
  while (array->count > given->count) {
    OBDATA& last = *array->at(--array->count);
    WatchedPlace::ends(s, last);
    ot_free_out_node(s, last);
  }
  if (!grow_array(s, *array, given->count)) return;
  for (uint32_t i = 0; i < given->count; ++i) change_in_place(s, *array->at(i), *given->at(i));
}

// Brings the copy up to date. `now` is what has come from the other side, and is freed.
void update(ObThis* s, FieldCopy& copy, OBDATA& now) {
  if (now.is_object()) ob_insert_instance_ref(s, &now);
  Parcel packed;
  if (packed.pack(s, now) && !packed.same(copy.known)) {
    change_in_place(s, copy.value, now);
    copy.known = {};
    copy.known.pack(s, copy.value);
  }
  ot_free_out_node(s, now);
}

// Reads all fields anew in which running scripts can change something. If that fails, the copy stays as it is, and the
// script hears of the failure when it has changed something.
void update_changeable(ObThis* s) {
  const std::vector<std::shared_ptr<FieldCopy>> all = proxies_of(s)->changeable;
  for (const std::shared_ptr<FieldCopy>& copy : all) {
    const ExceptionAside aside(s);
    OBDATA now;
    int32_t status = call_done;
    do {
      drop_value(s, now);
      const bool is_only_shown = copy->value.is_array() && copy->value.array && copy->value.array->further_owners;
      if (!copy->link || is_only_shown || is_being_assigned(s, copy->value)) break;
      const std::shared_ptr<ObInterfaceBase> link = copy->link;
      RemoteCall get = copy->store;
      get.kind = RemoteCall::get_field;
      status = round_trip(s, *link, get, /*arguments=*/{}, now);
    } while (status >= 0 && proxies_of(s)->overtaken);
    if (status >= 0 && copy->link && now.type != type_void) update(s, *copy, now);
    else drop_value(s, now);
    if (OB_OBJECT_BASE* const failure = std::exchange(s->engine.pending_exception, nullptr)) release_object(s, failure);
  }
}

// Frees those copies in `replaced` that nobody uses any more. They couldn't be freed at once: a script borrows what it
// has read from a field, and may read the field twice in one expression. `all`: the run is over, so nobody uses any.
void free_unused_copies(ObThis* s, bool all) {
  std::vector<std::shared_ptr<FieldCopy>>& replaced = proxies_of(s)->replaced;
  if (replaced.empty()) return;
  const Addresses shown = shown_addresses(s);
  size_t i = 0;
  while (i < replaced.size()) {  // freeing a value may end a proxy, which adds its own copies to the list
    const bool may_have_changes = replaced[i]->link != nullptr;  // which send_changed() still has to send
    const auto is_in_use = [&] { return may_have_changes || shown.lead_to(replaced[i]->value); };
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
    if (number & uncounted_slot) continue;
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
    if (!call.name.empty() && is_missing_item(s, argument)) {
      rt_error(s, err_array_boundary);
      return false;
    }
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
  // Scripts may still use the copies of its fields.
  const size_t before = proxies.replaced.size();
  for (std::shared_ptr<FieldCopy>& copy : copies_)
    if (copy) proxies.replaced.push_back(std::move(copy));
  proxies.spare.push_back(this);
  if (proxies.replaced.size() == before) return;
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
  if (call.kind == RemoteCall::destroy) send_waiting_posts(s, *link);
  if (call.kind == RemoteCall::get_field) keep_shown_values(s);
  if (send_changed(s, arguments) < 0) return call_failed;
  return round_trip(s, *link, std::move(call), arguments, result, update_changeable);
}

// ---- Fields

// After an item was asked for or set: raises an error if the array has no such item. The other side says so by an
// answer without a type.
static bool item_is_there(ObThis* s, uint32_t item, const OBDATA& answer) {
  if (item == RemoteCall::whole_field || answer.type != type_void) return true;
  rt_error(s, err_array_boundary);
  return false;
}

// Reads the field, or one item of it, and answers the copy's value. Null after an error. `to_change`: the caller is
// going to change the copy.
OBDATA* OB_OBJECT_REMOTE::fetch(uint32_t field, bool to_change, uint32_t item) {
  if (field >= getNumFields()) return nullptr;
  ObThis* const s = session;
  const KeptProxy self(this);
  const RemoteCall get{.kind = RemoteCall::get_field, .number = uint16_t(field), .item = item, .to_change = to_change};
  OBDATA value;
  bool may_change = to_change;
  do {
    drop_value(s, value);
    if (reported(s, get.kind, send(get, /*arguments=*/{}, value)) < 0) return nullptr;
    may_change |= value.is_array() || brings_structure(value);
  } while (may_change && proxies_of(s)->overtaken);
  if (!item_is_there(s, item, value)) return nullptr;
  // The value doesn't say how many places the field has, nor whether it can take another type.
  const OBDATA& declared = class_->image()[field];
  const bool is_any = declared.flags & flag_any || declared.type == type_any;
  if (is_any && (!declared.is_array() || item != RemoteCall::whole_field)) value.flags |= flag_any;
  if (!value.is_object()) fit_argument(s, value, declared);

  // A script that can still change something in the field goes on with the copy that it has.
  const RemoteCall store{.kind = RemoteCall::set_field,
                         .number = uint16_t(field),
                         .target = handle_,
                         .type = class_->handle(),
                         .item = item};
  std::vector<std::shared_ptr<FieldCopy>>& changeable = proxies_of(s)->changeable;
  const auto held = std::ranges::find_if(changeable, [&](const std::shared_ptr<FieldCopy>& copy) {
    const bool of_same_field = copy->store.number == store.number && copy->store.item == item;
    const bool is_usable = of_same_field && copy->link && !self.destroyed() && !is_being_assigned(s, copy->value);
    return is_usable && copy->link->identityOf(copy->store.target) == link_->identityOf(handle_);
  });
  std::shared_ptr<FieldCopy> copy;
  if (held != changeable.end()) {
    copy = *held;
    update(s, *copy, value);
  } else {
    copy = std::make_shared<FieldCopy>(FieldCopy{.value = value});
    if (value.is_object()) ob_insert_instance_ref(s, &copy->value);
  }

  // The copy takes the place of the old one, which is to be freed. If the proxy has ended meanwhile, the copy has no
  // place, and is itself to be freed.
  std::vector<std::shared_ptr<FieldCopy>>& replaced = proxies_of(s)->replaced;
  if (copy->link) std::erase(replaced, copy);
  std::shared_ptr<FieldCopy> old = copy;
  if (!self.destroyed()) {
    copies_.resize(std::max<size_t>(copies_.size(), field + 1));
    old.swap(copies_[field]);
  }
  if (old && (old != copy || self.destroyed())) replaced.push_back(std::move(old));
  free_unused_copies(s, /*all=*/false);
  if (self.destroyed()) return nullptr;
  // If a script can change the copy, what is needed to find and send the changes is noted.
  if (copy->link || !may_change || !copy->known.pack(s, copy->value)) return &copy->value;
  copy->link = link_;
  copy->store = store;
  refer_from_outside(s, &copy->proxy, this);
  proxies_of(s)->changeable.push_back(copy);
  return &copy->value;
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
  if (proxies_of(s)) send_changed(s);
}

void send_waiting_posts(ObThis* s, const ObInterfaceBase& link) {
  const ExceptionAside aside(s);
  ObRequestQueue& queue = *s->request_queue;
  for (size_t left = queue.waiting().size(); left > 0; --left) {  // others may go on posting for ever
    const RequestPtr post = queue.takePostVia(link);
    if (!post) return;
    post->execute(s);
  }
}

void update_held_fields(ObThis* s) {
  if (proxies_of(s)) update_changeable(s);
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
  if (all) proxies_of(s)->changeable.clear();  // the proxies have ended, so the copies hold none any more
  free_unused_copies(s, all);
}

// The link has ended, so changed values of its objects can't be sent back any more: they are forgotten first.
void discard_proxies_of(ObThis* s, const ObInterfaceBase& link) {
  if (!proxies_of(s)) return;
  for (const std::shared_ptr<FieldCopy>& copy : std::vector(proxies_of(s)->changeable))
    if (copy->link.get() == &link) let_go(s, *copy);
  std::erase_if(proxies_of(s)->changeable, [](const std::shared_ptr<FieldCopy>& copy) { return !copy->link; });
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
