// From names to groups, classes, methods and enumerated values.
#include <algorithm>

#include "features/extension/session/operations.h"
#include "runtime/events/events.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx::extension {
namespace {

// Reads "ref long, readonly string[], integer[2 to 5, -1 to 1]".
class TypeList {
 public:
  TypeList(ObThis* s, OB_GROUP_DATA& group, std::u16string_view text) : s_(s), group_(group), rest_(text) {}

  std::optional<std::vector<CallArgument>> read() {
    std::vector<CallArgument> all;
    if (at_end()) return all;
    do {
      if (!argument(all.emplace_back())) return {};
    } while (take(u','));
    return at_end() ? std::optional(all) : std::nullopt;
  }

 private:
  bool at_end() {
    rest_.remove_prefix(std::min(rest_.find_first_not_of(u" \t\r\n"), rest_.size()));
    return rest_.empty();
  }
  bool take(char16_t sign) {
    if (at_end() || rest_[0] != sign) return false;
    rest_.remove_prefix(1);
    return true;
  }
  std::u16string_view word() {
    at_end();
    const std::u16string_view found = rest_.substr(0, rest_.find_first_of(u" \t\r\n,[]"));
    rest_.remove_prefix(found.size());
    return found;
  }
  bool number(int32_t& value) {
    const std::u16string_view text = word();
    size_t used = 0;
    const int64_t whole = parse_longlong(text, &used);
    value = int32_t(whole);
    return used && used == text.size() && value == whole;
  }

  bool argument(CallArgument& a) {
    std::u16string_view name = word();
    a.assignable = name == u"ref";
    if (a.assignable || name == u"readonly") name = word();
    a.type = ot_type_srch(name);
    if (a.type == 0xFFFF) {
      const ClassPlace type = name.empty() ? ClassPlace() : ob_find_class(s_, group_, name);
      if (!type) return false;
      a.type = type.id();
      a.group = type.group->id;
    }
    a.is_array = take(u'[');
    if (!a.is_array || take(u']')) return true;
    std::vector<ArrayBound>& bounds = bounds_.emplace_back();
    do {
      if (!dimension(bounds.emplace_back())) return false;
    } while (take(u','));
    a.bounds = bounds;
    return take(u']');
  }

  bool dimension(ArrayBound& bound) {
    bound.lower = 1;
    if (!number(bound.upper)) return false;
    const std::u16string_view next = word();
    if (next.empty()) return true;
    bound.lower = bound.upper;
    return next == u"to" && number(bound.upper);
  }

  ObThis* const s_;
  OB_GROUP_DATA& group_;
  std::u16string_view rest_;
  std::deque<std::vector<ArrayBound>> bounds_;
};

OB_CLASS_HNDL find_enumeration(Context& c, std::u16string_view name) {
  const ClassPlace type = name.empty() ? ClassPlace() : ob_find_class(c.s, to_lower(name));
  return (type.is_enum() ? type : ClassPlace()).handle();
}

}  // namespace

KXId find_method(Context& c, KXClass* handle, std::u16string_view name, bool event, std::u16string_view signature,
                 bool public_only) {
  const ClassPlace type = c.type(handle);
  if (!type) return KX_NO_ID;
  const RoutineFilter filter = event ? RoutineFilter::events : RoutineFilter::functions;
  for (const PrototypePlace& p : ob_lookup_routine_by_name(c.s, type, to_lower(name), filter)) {
    if (public_only && p.prototype->access() != access_public) continue;
    if (signature.empty() || p.owner.group->types.arguments.text(p.prototype->signature) == signature) return p.slot;
  }
  return KX_NO_ID;
}

KXId find_method_by_types(Context& c, KXClass* handle, std::u16string_view name, bool event,
                          std::u16string_view types) {
  const ClassPlace type = c.type(handle);
  if (!type) return KX_NO_ID;
  const std::u16string text = to_lower(types);
  TypeList list(c.s, *type.group, text);
  const auto arguments = list.read();
  CallMatch match;
  return arguments ? ob_type_proto_search(c.s, type, to_lower(name), event, MemberAccess::open, *arguments, match).slot
                   : KX_NO_ID;
}

// Also an event that has no script in this class: a descendant may have one.
KXId find_event(Context& c, KXClass* handle, std::u16string_view system_event) {
  const ClassPlace type = c.type(handle);
  const uint16_t id = FN_SysEvtSrch(system_event);
  if (!type || id == no_system_event) return KX_NO_ID;
  if (const uint16_t slot = ob_get_event_id_from_token(*type.entry, id); slot != KX_NO_ID) return slot;
  for (const PrototypePlace& p : ob_get_type_proto_names(c.s, type, RoutineFilter::events, true))
    if (p.prototype->event_id == id) return p.prototype->slot;
  return KX_NO_ID;
}

KXGroup* find_group(Context& c, std::u16string_view name, int32_t kind) {
  constexpr uint16_t kinds[] = {kind_application, kind_data_object, kind_function,    kind_menu,
                                kind_proxy,       kind_structure,   kind_user_object, kind_window};
  const std::u16string entry =
      to_lower(ob_get_qualified_name(name, uint32_t(kind) < std::size(kinds) ? kinds[kind] : uint16_t(kind)));
  const std::u16string library = ob_find_lib_of_group(c.s, entry);
  return library.empty() ? nullptr : Context::handle(ob_loader_open_group(c.s, library, entry));
}

KXClass* find_class(Context& c, KXGroup* handle, std::u16string_view name) {
  OB_GROUP_DATA* const group = c.group(handle);
  const ClassPlace type = group ? ob_find_class(c.s, group, ob_type_reference(*group, to_lower(name))) : ClassPlace();
  return same_name(type.name(), name) ? Context::handle(type) : nullptr;
}

int32_t enum_value(Context& c, std::u16string_view enumeration, std::u16string_view name) {
  for (const EnumValueInfo& item : ob_get_enum_info(c.s, find_enumeration(c, enumeration)))
    if (same_name(item.name, name)) return item.value;
  return -1;
}

std::u16string_view enum_name(Context& c, std::u16string_view enumeration, int32_t value) {
  for (const EnumValueInfo& item : ob_get_enum_info(c.s, find_enumeration(c, enumeration)))
    if (item.value == value) return item.name;
  return {};
}

}  // namespace kx::extension
