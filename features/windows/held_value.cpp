// Keeps values for controls, and tells the garbage collector that their objects are in use.
#include "features/windows/held_value.h"

#include <unordered_set>

#include "runtime/model/feature.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/sessions.h"

namespace kx {
namespace {

// All values of the session that hold objects.
struct HeldObjects : FeatureState {
  std::unordered_set<const OBDATA*> places;
  void mark(ObThis* s) override {
    for (const OBDATA* place : places) ob_mark_value_references(s, *place);
  }
};

}  // namespace

struct HeldValue::Place {
  ObThis* session;
  OBDATA value;
};

HeldValue::HeldValue(ObThis* s, const OBDATA& to_copy) {
  if (to_copy.type == type_any && to_copy.is_null()) return;
  place_.reset(new Place{s, node_empty(type_any)});
  // The assignment at the end copies a borrowed text or array. But it would share a structure, so that is copied first.
  OBDATA value = node_borrowed(to_copy);
  if (brings_structure(value)) value.object = ob_copy_rtinst(s, value.object);
  if (value.is_object() || value.is_array()) state_of<HeldObjects>(s).places.insert(&place_->value);
  ot_assign_lvalue_any(s, place_->value, value);
}

OBDATA HeldValue::get() const { return place_ ? node_borrowed(place_->value) : node_null(type_any); }

void HeldValue::Release::operator()(Place* place) const {
  const std::unique_ptr<Place> owned(place);
  if (auto* held = find_state<HeldObjects>(place->session)) held->places.erase(&place->value);
  ot_free_out_node(place->session, place->value);
}

}  // namespace kx
