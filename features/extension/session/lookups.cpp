// Finds groups, classes, methods and enumerated values by their names.
#include <algorithm>

#include "features/extension/session/operations.h"
#include "runtime/events/events.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx::extension {
namespace {

// Reads the types of parameters as they stand in a declaration: "ref long, readonly string[], integer[2 to 5, -1 to
// 1]".
class TypeList {
 public:
  TypeList(ObThis* s, OB_GROUP_DATA& group, std::u16string_view text) : s_(s), group_(group), rest_(text) {}

  // Nothing when the text isn't such a list, or names an unknown type.
  std::optional<std::vector<CallArgument>> read() {
    std::vector<CallArgument> all;
    if (at_end()) return all;
    do {
      if (!read_argument(all.emplace_back())) return {};
    } while (take(u','));
    if (!at_end()) return {};
    return all;
  }

 private:
  void skip_blanks() { rest_.remove_prefix(std::min(rest_.find_first_not_of(u" \t\r\n"), rest_.size())); }
  bool at_end() {
    skip_blanks();
    return rest_.empty();
  }
  bool take(char16_t sign) {
    if (at_end() || rest_[0] != sign) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::u16string_view take_word() {
    skip_blanks();
    const std::u16string_view found = rest_.substr(0, rest_.find_first_of(u" \t\r\n,[]"));
    rest_.remove_prefix(found.size());
    return found;
  }
  // A whole word that is a number of 32 bits.
  bool read_number(int32_t& value) {
    const std::u16string_view text = take_word();
    size_t used = 0;
    const int64_t whole = parse_longlong(text, &used);
    value = int32_t(whole);
    const bool all_used = used && used == text.size();
    return all_used && value == whole;
  }

  // "readonly string[]" and so on, up to the comma after it.
  bool read_argument(CallArgument& argument) {
    std::u16string_view name = take_word();
    argument.assignable = name == u"ref";
    if (argument.assignable || name == u"readonly") name = take_word();
    argument.type = ot_type_srch(name);
    if (argument.type == no_entry) {  // the name is no simple type, so it should be a class
      const ClassPlace type = name.empty() ? ClassPlace() : class_place(s_, group_, name);
      if (!type) return false;
      argument.type = type.id();
      argument.group = type.group->id;
    }
    argument.is_array = take(u'[');
    if (!argument.is_array) return true;
    if (take(u']')) return true;  // without bounds
    std::vector<ArrayBound>& bounds = bounds_.emplace_back();
    do {
      if (!read_dimension(bounds.emplace_back())) return false;
    } while (take(u','));
    argument.bounds = bounds;
    return take(u']');
  }

  // "2 to 5", or "5", which is from 1 to 5.
  bool read_dimension(ArrayBound& bound) {
    int32_t first = 0;
    if (!read_number(first)) return false;
    const std::u16string_view next = take_word();
    if (next.empty()) {  // a comma or bracket follows
      bound.lower = 1;
      bound.upper = first;
      return true;
    }
    bound.lower = first;
    return next == u"to" && read_number(bound.upper);
  }

  ObThis* const s_;
  OB_GROUP_DATA& group_;
  std::u16string_view rest_;
  std::deque<std::vector<ArrayBound>> bounds_;  // the arguments refer to these vectors, so none may move
};

// No class when there is no enumeration of that name.
OB_CLASS_HNDL find_enumeration(Context& context, std::u16string_view name) {
  const ClassPlace none;
  if (name.empty()) return none.handle();
  const ClassPlace type = class_place(context.s, to_lower(name));
  if (!type.is_enum()) return none.handle();
  return type.handle();
}

}  // namespace

KXId find_method(Context& context, KXClass* handle, std::u16string_view name, bool event, std::u16string_view signature,
                 bool public_only) {
  const ClassPlace type = context.type(handle);
  if (!type) return KX_NO_ID;
  const RoutineFilter filter = event ? RoutineFilter::events : RoutineFilter::functions;
  for (const PrototypePlace& method : ob_lookup_routine_by_name(context.s, type, to_lower(name), filter)) {
    if (public_only && method.prototype->access() != access_public) continue;
    if (signature.empty()) return method.slot;
    if (method.owner.group->types.arguments.text(method.prototype->signature) == signature) return method.slot;
  }
  return KX_NO_ID;
}

// The method that a call with arguments of these types would find, be it public or not.
KXId find_method_by_types(Context& context, KXClass* handle, std::u16string_view name, bool event,
                          std::u16string_view types) {
  const ClassPlace type = context.type(handle);
  if (!type) return KX_NO_ID;
  const std::u16string text = to_lower(types);
  // The list has the bounds of the arguments, so it must outlive the arguments.
  TypeList list(context.s, *type.group, text);
  const auto arguments = list.read();
  if (!arguments) return KX_NO_ID;
  CallMatch match;  // says why there is no such method, but extensions don't ask for that
  return ob_type_proto_search(context.s, type, to_lower(name), event, MemberAccess::open, *arguments, match).slot;
}

// The slot of the script event that a system event runs. ob_get_event_id_from_token() finds it only if the class or an
// ancestor has a script for it. An event without a script is found as well, since a descendant may have a script.
KXId find_event(Context& context, KXClass* handle, std::u16string_view system_event) {
  const ClassPlace type = context.type(handle);
  const uint16_t event_id = FN_SysEvtSrch(system_event);
  if (!type || event_id == no_system_event) return KX_NO_ID;
  const uint16_t scripted_slot = ob_get_event_id_from_token(*type.entry, event_id);
  if (scripted_slot != KX_NO_ID) return scripted_slot;
  for (const PrototypePlace& event : ob_get_type_proto_names(context.s, type, RoutineFilter::events))
    if (event.prototype->event_id == event_id) return event.prototype->slot;
  return KX_NO_ID;
}

// Extensions give the kind as a number from 0, in this order; a higher number is a kind as the machine itself numbers
// it.
KXGroup* find_group(Context& context, std::u16string_view name, int32_t kind) {
  constexpr uint16_t kinds[] = {kind_application, kind_data_object, kind_function,    kind_menu,
                                kind_proxy,       kind_structure,   kind_user_object, kind_window};
  const uint16_t entry_kind = uint32_t(kind) < std::size(kinds) ? kinds[kind] : uint16_t(kind);
  const std::u16string entry = to_lower(ob_get_qualified_name(name, entry_kind));
  const std::u16string library = ob_find_lib_of_group(context.s, entry);
  if (library.empty()) return nullptr;
  return Context::handle(ob_loader_open_group(context.s, library, entry));
}

// A class that the group has itself, or refers to.
KXClass* find_class(Context& context, KXGroup* handle, std::u16string_view name) {
  OB_GROUP_DATA* const group = context.group(handle);
  if (!group) return nullptr;
  const ClassPlace type = class_place(context.s, group, ob_type_reference(*group, to_lower(name)));
  // The group lists a class within another group's class as OUTER`INNER, and such a name isn't taken here.
  if (!same_name(type.name(), name)) return nullptr;
  return Context::handle(type);
}

int32_t enum_value(Context& context, std::u16string_view enumeration, std::u16string_view name) {
  for (const EnumValueInfo& item : ob_get_enum_info(context.s, find_enumeration(context, enumeration)))
    if (same_name(item.name, name)) return item.value;
  return -1;
}

std::u16string_view enum_name(Context& context, std::u16string_view enumeration, int32_t value) {
  for (const EnumValueInfo& item : ob_get_enum_info(context.s, find_enumeration(context, enumeration)))
    if (item.value == value) return item.name;
  return {};
}

}  // namespace kx::extension
