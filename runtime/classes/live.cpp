// What debuggers ask about live objects beyond their fields: who they are, and what indirect fields have.
#include <algorithm>

#include "runtime/classes/info.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx {
namespace {

// Whoever may see the field has it read for him, so the function may be private.
bool run_field_function(ObThis* s, OB_OBJECT_BASE* object, std::u16string_view name, FieldFunction::Kind kind,
                        std::span<const OBDATA> arguments) {
  const ClassPlace type = ob_get_obinst_class_hndl(object);
  const FieldPlace field = type ? ob_type_field_ref(s, type, name) : FieldPlace();
  if (!field) return false;
  const std::vector<FieldFunction> functions = ob_field_get_indattr_funcs(field.owner, field.index);
  const auto function = std::ranges::find(functions, kind, &FieldFunction::kind);
  if (function == functions.end()) return false;
  std::vector<CallArgument> types;
  for (const OBDATA& a : arguments) types.push_back({a.type, a.group, a.is_array()});
  CallMatch match;
  const PrototypePlace found =
      ob_type_proto_search(s, field.owner, function->name, false, MemberAccess::open, types, match);
  return found && rtRoutineExec(s, {object, {}}, found.slot, arguments, {.check_arguments = true}) == call_ran;
}

}  // namespace

const OBDATA* ob_get_indirect_obdata(ObThis* s, OB_OBJECT_BASE* object, std::u16string_view field) {
  return run_field_function(s, object, field, FieldFunction::get, {}) ? rtReturnValGet(s) : nullptr;
}

bool ob_set_indirect_obdata(ObThis* s, OB_OBJECT_BASE* object, std::u16string_view field, const OBDATA& value) {
  OBDATA lent = node_borrowed(value);
  lent.flags |= mode_readonly;
  const bool ran = run_field_function(s, object, field, FieldFunction::set, {&lent, 1});
  rtReturnValFree(s);
  return ran;
}

std::vector<OB_OBJECT_BASE*> ob_get_group_instlist_as_shlist(ObThis* s, uint16_t group) {
  std::vector<OB_OBJECT_BASE*> all;
  if (group >= s->group_table.size()) return all;
  for (const auto& type : s->group_table[group].classes)
    if (type) each_instance(*type, [&](OB_OBJECT_LOCAL* o) { all.push_back(o); });
  return all;
}

}  // namespace kx
