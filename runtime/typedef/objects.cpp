// The objects that come with the machine: their scripts as machine code, which must do what the sources in objects/ do,
// and the functions by which a host makes the objects that tell about it.
#include "runtime/objmgr/objects/objects.h"

#include "runtime/classes/class_ids.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/faces.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/binding.h"
#include "runtime/typedef/host_context.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/contextinformation.h"
#include "runtime/typedef/ids/contextkeyword.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/typedef.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// The default application, and what tells scripts about the program around them: a plug-in or a control of another
// program, and the keywords that this program has set.
enum Object { application, plug_in, control, keywords, object_count };
// Each is the only class of a group, which is found by its index here, whatever number a session gives it.
GroupIndex indexes[object_count];

std::u16string_view name_of(Object object) {
  switch (object) {
    case application: return object_name(default_application);
    case plug_in: return u"plugincontextinformation";
    case control: return u"rtxcontextinformation";
    default: return u"plugincontextkeyword";
  }
}

// ---- The default application

// A global variable of the application; null when it has none of that name.
OBDATA* global(ObThis* s, const RoutineFrame& frame, std::u16string_view name) {
  const OB_GROUP_DATA* group = ob_group_data_srch(s, frame.group());
  if (!group) return nullptr;
  return ot_get_shared_var(s, frame.group(), ob_looksym_reference(group->shared, name));
}

// Makes the objects of the global variables that every application has, in the same order as compiled applications do.
int32_t create_application(ObThis* s, uint32_t) {
  RoutineFrame frame(s, indexes[application]);
  if (!frame.self()) return frame.error_tail();
  set_string_field(frame.self(), ids::application::appname, name_of(application));
  for (const std::u16string_view name : {u"message", u"sqlca", u"sqlda", u"sqlsa", u"error"}) {
    OBDATA* const variable = global(s, frame, name);
    if (!frame.check(variable) || !frame.create(variable->type)) return frame.error_tail();
    ot_assign_lvalue_obinst(s, *variable, frame.result().object);
  }
  return frame.finish();
}

int32_t destroy_application(ObThis* s, uint32_t) {
  RoutineFrame frame(s, indexes[application]);
  for (const std::u16string_view name : globals_of_every_application) {
    const OBDATA* variable = global(s, frame, name);
    if (!variable || variable->is_null() || !variable->object) continue;
    if (!frame.check(variable->object->destroy() >= 0)) return frame.error_tail();
  }
  return frame.finish();
}

// ---- The program around

// Fields that these objects add to those of their built-in ancestors, in the order of their sources.
enum class ContextField : uint16_t { issecuremode, snames, svalues };
using enum ContextField;

// The number of the field among all fields of the object.
uint32_t field_number(const OB_OBJECT_BASE* object, ContextField field) {
  return object->getClassInfo()->entry->header.first_user_field + uint32_t(field);
}

// What `getname` and `getshortname` do: they put a name into their only parameter, and return 1.
int32_t answer_name(ObThis* s, Object object, std::u16string_view plain, std::u16string_view secure) {
  RoutineFrame frame(s, indexes[object]);
  if (!frame.self()) return frame.error_tail();
  const OBDATA mode = ob_get_field(frame.self(), field_number(frame.self(), issecuremode));
  const bool is_secure = !mode.is_null() && mode.u == 1;
  constexpr uint32_t name_parameter = 0;
  ot_set_local_var(s, name_parameter, node_string(s, is_secure ? secure : plain));
  return frame.finish(node_integer(1));
}

int32_t plug_in_name(ObThis* s, uint32_t) {
  return answer_name(s, plug_in, u"Quarvelstone Window Plug-in", u"Quarvelstone Window Plug-in Secure");
}
int32_t plug_in_short_name(ObThis* s, uint32_t) { return answer_name(s, plug_in, u"KXWinPlugin", u"KXWinPluginScr"); }
int32_t control_name(ObThis* s, uint32_t) {
  return answer_name(s, control, u"Quarvelstone Window ActiveX", u"Quarvelstone Window ActiveX Secure");
}
int32_t control_short_name(ObThis* s, uint32_t) { return answer_name(s, control, u"KXRX70", u"KXRXS70"); }

// An item of an array, counted from 0; nothing beyond the end.
std::optional<OBDATA> item_of(OB_OBJECT_BASE* object, ContextField field, uint32_t index) {
  const ScriptArray* list = ob_get_array_field(object, field_number(object, field));
  if (!list || index >= list->count) return {};
  return node_borrowed(*list->at(index));
}

// Puts all values of a keyword into an array: those that the host has given, or if there are none, what the built-in
// ancestor finds. Returns 1, or -1 for an unknown keyword.
int32_t get_keywords(ObThis* s, uint32_t count) {
  enum Variable : uint32_t { name, values };
  RoutineFrame frame(s, indexes[keywords]);
  if (!frame.check(count == 2) || !frame.self()) return frame.error_tail();
  const OBDATA& wanted = *frame.variable(name);
  uint32_t hits = 0;
  for (uint32_t i = 0; const std::optional<OBDATA> known = item_of(frame.self(), snames, i); ++i) {
    if (wanted.is_null() || known->is_null()) continue;
    if (to_lower(text_of(*known)) != to_lower(text_of(wanted))) continue;
    const OBDATA value = item_of(frame.self(), svalues, i).value_or(node_null(type_string));
    ++hits;
    if (!frame.check(ot_set_local_array_item(s, values, hits, value))) return frame.error_tail();
  }
  if (hits) return frame.finish(node_integer(1));
  OBDATA arguments[] = {node_borrowed(wanted), node_borrowed(*frame.variable(values))};
  if (!frame.invoke_as(ids::type::contextkeyword, frame.self(), ids::contextkeyword::function::getcontextkeywords,
                       arguments))
    return frame.error_tail();
  const bool has_answer = !frame.result().is_null() && ot_get_int_value(frame.result()) != -1;
  return frame.finish(node_integer(has_answer ? 1 : -1));
}

// ---- The tables of these objects, by which their groups find the functions above

using Methods = NativeMethodRecord[];  // the first is empty, as in every TypedefGroupDescriptor
constexpr Methods application_methods = {
    {}, {ids::application::event::create, create_application}, {ids::application::event::destroy, destroy_application}};
constexpr Methods plug_in_methods = {{},
                                     {ids::contextinformation::function::getname, plug_in_name},
                                     {ids::contextinformation::function::getshortname, plug_in_short_name}};
constexpr Methods control_methods = {{},
                                     {ids::contextinformation::function::getname, control_name},
                                     {ids::contextinformation::function::getshortname, control_short_name}};
constexpr Methods keyword_methods = {{}, {ids::contextkeyword::function::getcontextkeywords, get_keywords}};

template <Object object, const auto& methods>
void getVtableInfo(ObThis* s, uint16_t group, const TypedefGroupDescriptor** answer) {
  constexpr uint16_t only_class = group_class(/*index=*/0);
  static const NativeClassRecord type{.class_id = only_class, .count = std::size(methods) - 1, .first = 1};
  static const TypedefGroupDescriptor descriptor{.methods = methods, .classes = {&type, 1}};
  *answer = &descriptor;
  register_machine_code_group(s, indexes[object], group);
}

OB_OBJECT_BASE* create_context(ObThis* s, Object object, bool secure) {
  const ClassPlace type = class_place(s, name_of(object));
  if (!type.is_object()) return nullptr;
  OB_OBJECT_BASE* const made = ob_create_object(s, type.handle());
  if (made) ob_set_int_field(made, field_number(made, issecuremode), secure ? 1 : 0);
  return made;
}

}  // namespace

GroupEntry builtin_object_entry(std::u16string_view name) {
  if (same_name(name, name_of(application))) return getVtableInfo<application, application_methods>;
  if (same_name(name, name_of(plug_in))) return getVtableInfo<plug_in, plug_in_methods>;
  if (same_name(name, name_of(control))) return getVtableInfo<control, control_methods>;
  if (same_name(name, name_of(keywords))) return getVtableInfo<keywords, keyword_methods>;
  return nullptr;
}

OB_OBJECT_BASE* create_context_information(ObThis* s, HostKind host, bool secure) {
  return create_context(s, host == HostKind::plug_in ? plug_in : control, secure);
}

OB_OBJECT_BASE* create_context_keywords(ObThis* s, std::span<const ContextKeyword> given, bool secure) {
  OB_OBJECT_BASE* const made = create_context(s, keywords, secure);
  if (!made) return nullptr;
  for (uint32_t i = 0; i < given.size(); ++i) {
    const uint32_t item = i + 1;
    ot_set_obinst_array_item(s, made, field_number(made, snames), item, node_string(s, given[i].name));
    ot_set_obinst_array_item(s, made, field_number(made, svalues), item, node_string(s, given[i].value));
  }
  return made;
}

}  // namespace kx
