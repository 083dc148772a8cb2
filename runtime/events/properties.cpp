// Carries what a script assigns to a field of a built-in class over to what the object stands for.
#include "runtime/h/hooks.h"
#include "runtime/h/object.h"
#include "runtime/sql/sql.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

uint16_t system_class(const OB_OBJECT_BASE* object) {
  const OB_RUNTIME_CLASS* type = object->getClassInfo();
  while (type && class_kind(type->id) != ClassKind::system) type = type->parent;
  return type ? type->id : no_class;
}

int32_t FN_FieldUpdate(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, uint32_t) {
  if (system_class(object) == ids::type::transaction) FN_TransactionFieldUpdate(s, object, field);
  return 1;
}

[[maybe_unused]] const bool installed = (hooks.field_update = FN_FieldUpdate, true);

}  // namespace
}  // namespace kx
