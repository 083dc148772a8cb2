#include "features/inspect/binding.h"

#include <algorithm>
#include <unordered_map>

#include "runtime/model/feature.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/kxtocppobject.h"
#include "runtime/values/values.h"

namespace kx::inspect {
namespace {

constexpr uint32_t handle_field = ids::kxtocppobject::__native;

// The native object of a script object, and the number that the script object's field must still have for the native
// object to be found.
struct Binding {
  uint32_t handle;
  std::shared_ptr<ObNativeObject> native;
};

// The native objects of one session, by the script objects that have them. At the end the map is emptied first, and
// then the native objects are told, since they may bind and unbind other objects when they hear of it.
struct Bindings : FeatureState {
  std::unordered_map<const OB_OBJECT_BASE*, Binding> by_object;
  uint32_t last_handle = 0;

  void run_ends(ObThis* s) override {
    const auto ended = std::exchange(by_object, {});
    for (const auto& [object, binding] : ended) binding.native->unbound(s);
  }
};

}  // namespace

void NativeObject_Set(ObThis* s, OB_OBJECT_BASE* object, std::shared_ptr<ObNativeObject> native) {
  if (!object || object->isNonLocal()) return;
  Bindings& all = state_of<Bindings>(s);
  const auto old = all.by_object.extract(object);  // keeps the old native object until it is told, below
  uint32_t handle = 0;
  if (native) {
    ++all.last_handle;
    if (all.last_handle == 0) ++all.last_handle;  // 0 stands for no native object
    handle = all.last_handle;
    all.by_object[object] = {handle, std::move(native)};
  }
  ob_set_ulong_field(object, handle_field, handle);
  if (old) old.mapped().native->unbound(s);
}

std::shared_ptr<ObNativeObject> NativeObject_Get(ObThis* s, OB_OBJECT_BASE* object) {
  const Bindings& all = state_of<Bindings>(s);
  const auto found = all.by_object.find(object);
  if (found == all.by_object.end()) return {};
  const Binding& binding = found->second;
  if (binding.handle != ob_get_ulong_field(object, handle_field)) return {};
  return binding.native;
}

int32_t answer(ObThis* s, const OBDATA& value) {
  ot_set_return_val(s, value);
  return 1;
}

OBDATA as_null(OBDATA value) {
  ot_free_val_ptr(value);
  value.flags |= flag_null;
  return value;
}

OBDATA enumerated(ObThis* s, uint16_t type, uint16_t value) {
  return node_enumerated(value, type, s->typedef_group_id);
}

OBDATA object_value(ObThis* s, uint16_t type, OB_OBJECT_BASE* object) {
  return node_object(object, type, s->typedef_group_id);
}

ScriptArray* new_list(ObThis* s, uint16_t type, size_t count) {
  const OB_CLASS_HNDL item = class_handle(s->typedef_group_id, type);
  return ot_array_create_unbounded(s, item, ot_type_node_flags(s, item), uint32_t(count));
}

void set_item(ObThis* s, ScriptArray& list, size_t index, OB_OBJECT_BASE* object) {
  ot_assign_lvalue_obinst(s, *list.at(uint32_t(index)), object);
}

PrivateSession::PrivateSession(ObThis* owner, std::span<const std::u16string> libraries) {
  // A new session becomes the current one of the thread. At the end of this function, the thread gets back its present
  // session.
  const ThreadBinding back_to(rt_get_current_this());
  session_.reset(ob_mgr_init(owner->system_library));
  ObThis* const s = session_.get();
  ob_set_mode(s, SessionMode::no_scripts);
  s->engine.error_quiet = true;
  s->restrictions = owner->restrictions;
  // If the libraries are the owner's, its loader is used, too. Their files may have been replaced since the owner
  // opened them, or lie elsewhere than their names say.
  const bool same = std::ranges::equal(libraries, ob_get_liblist(owner));
  std::shared_ptr<GroupLoader> loader;
  if (same) loader = common_loader(owner);
  if (!ob_set_liblist(s, libraries, loader) || !ob_share_typedef_group(s, owner)) session_.reset();
}

}  // namespace kx::inspect
