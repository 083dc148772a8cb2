// Who holds an object. Places in variables of groups, fields, items and packages are listed with the object, so that it
// can empty them when it dies; the value stack is searched instead.
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects.h"

namespace kx {
namespace {

bool on_value_stack(const ObThis* s, const OBDATA* place) {
  const auto* at = reinterpret_cast<const std::byte*>(place);
  return at >= reinterpret_cast<const std::byte*>(s->engine.expr_stack) && at < s->engine.real_limit;
}

Holder* find(std::vector<Holder>* holders, const OBDATA* place) {
  if (!holders) return nullptr;
  for (Holder& h : *holders)
    if (h.place == place) return &h;
  return nullptr;
}

}  // namespace

int32_t OB_OBJECT_BASE::addHolder(OBDATA* place, bool counted, bool inside) {
  ++holder_count;
  if (on_value_stack(session, place)) return 0;
  counted_holders += counted;
  if (!holders) holders = std::make_unique<std::vector<Holder>>();
  holders->push_back({place, counted, inside});
  return 0;
}

int32_t OB_OBJECT_BASE::removeHolder(OBDATA* place) {
  const bool held = place->object == this;
  if (on_value_stack(session, place)) {
    if (!held) return call_failed;
  } else {
    Holder* holder = find(holders.get(), place);
    if (!holder) return call_failed;
    counted_holders -= holder->counted;
    *holder = holders->back();
    holders->pop_back();
    if (holders->empty()) holders.reset();
  }
  --holder_count;
  if (held) place->object = nullptr;
  return 0;
}

int32_t OB_OBJECT_BASE::updateHolder(OBDATA* from, OBDATA* to) {
  Holder* holder = find(holders.get(), from);
  if (!holder) return call_failed;
  if (from != to && from->object == this) holder->place = to;
  return 0;
}

void OB_OBJECT_BASE::releaseHolders() {
  const auto listed = std::move(holders);
  if (listed) {
    for (const Holder& h : *listed)
      if (h.place->object == this) h.place->object = nullptr;
  }
  stack_forget(session, this);
  holder_count = counted_holders = 0;
}

void OB_OBJECT_BASE::moveHolders(OB_OBJECT_BASE* target) {
  const auto listed = std::move(holders);
  if (listed) {
    for (const Holder& h : *listed) {
      h.place->object = target;
      target->addHolder(h.place, h.counted, h.inside);
    }
  }
  visit_stack(session, [&](OBDATA& value) {
    if (value.object != this || !value.is_object()) return;
    value.object = target;
    ++target->holder_count;
  });
  target->stacked = true;
  holder_count = counted_holders = 0;
}

void ob_insert_instance_ref(ObThis*, OBDATA* place) {
  if (place->object) place->object->addHolder(place, true, true);
}

void ob_clear_instance_ref(ObThis* s, OBDATA* place) {
  OB_OBJECT_BASE* object = place->object;
  if (!object) return;
  object->removeHolder(place);
  place->object = nullptr;
  ob_let_go(s, object);
}

void ob_clear_instance_ref_no_del(ObThis*, OBDATA* place) {
  if (place->object) place->object->removeHolder(place);
  place->object = nullptr;
}

bool ob_rtinst_in_use(ObThis* s, const OB_OBJECT_BASE* object) {
  const EngineState& e = s->engine;
  return object == e.pending_exception || object == e.last_exception || object == s->call.curr_rtinst ||
         (s->call.result.node.is_object() && s->call.result.node.object == object) || stack_holds(s, object);
}

void ob_let_go(ObThis* s, OB_OBJECT_BASE* object) {
  if (object->holder_count || !object->live || ob_rtinst_in_use(s, object)) return;
  if (object->type->light && !object->holders) {
    auto* local = static_cast<OB_OBJECT_LOCAL*>(object);
    ++object->holder_count;                          // its fields may refer to it
    if (!object->type->plain) local->release_fields();
    object->holder_count = 0;
    return recycle_instance(local);
  }
  object->destroy(true);
}

}  // namespace kx
