// When a script assigns to a field of a built-in class: tells the window, connection or data store for which the object
// stands.
#include <array>
#include <atomic>

#include "runtime/events/app_info.h"
#include "runtime/events/dispatch.h"
#include "runtime/events/window_layer.h"
#include "runtime/model/hooks.h"
#include "runtime/sql/sql.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

std::array<std::atomic<FieldListener>, 512> listeners;  // by the class's id

// The built-in class of the object, or the one from which its class descends.
uint16_t system_class(const OB_OBJECT_BASE* object) {
  const OB_RUNTIME_CLASS* type = object->getClassInfo();
  while (type && class_kind(type->id) != ClassKind::system) type = type->parent;
  return type ? type->id : no_class;
}

// Runs after each assignment to a field of a built-in class, also through a class of the application's own.
int32_t FN_FieldUpdate(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, uint32_t /*item*/) {
  const uint16_t type = system_class(object);
  const uint16_t index = type - first_class_type;
  AppInfo* const app = s->app_info.get();
  const bool is_dde_timeout = type == ids::type::application && field == ids::application::ddetimeout;
  if (is_dde_timeout && app) app->ddeTimeout = uint32_t(ob_get_int_field(object, field)) * 1000;  // from seconds
  const FieldListener listener = index < listeners.size() ? listeners[index].load() : nullptr;
  if (type == ids::type::transaction) FN_TransactionFieldUpdate(s, object, field);
  else if (listener) listener(s, object, field);
  else if (app && app->windows) app->windows->field_assigned(object, field);
  return 1;  // less than 0 would be a failure of the assignment
}

[[maybe_unused]] const bool installed = [] {
  hooks.field_update = FN_FieldUpdate;
  return true;
}();

}  // namespace

void listen_to_fields(uint16_t system_class, FieldListener listener) {
  listeners.at(system_class - first_class_type) = listener;
}

}  // namespace kx
