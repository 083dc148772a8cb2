// Type codes: keywords, names, the empty value of a declared type, and which types fit together.
#include <algorithm>

#include "runtime/values/internal.h"

namespace kx {
namespace {

// Translates between type codes and their keywords and names, builds the node with which a
// declared type begins, and decides which types fit together or combine. Codes below
// `first_class_type` are simple types and are answered here from constant tables and switches.
// Higher codes are classes, which mean something only together with a group, so they go as a
// handle through lookups such as `class_place`. Declaring a variable goes from `ot_type_srch` to a
// code, and from there to `ot_init_node_for_type`; assignments and arguments are judged by
// `ot_check_types`.
struct Keyword {
  std::u16string_view name;
  uint16_t type;
};
// Sorted by name. U+0001 begins the names that no script can write.
// clang-format off
constexpr Keyword type_keywords[] = {
    {u"\1basictype", type_basictype}, {u"\1cursor", type_cursor}, {u"\1dbproc", type_dbproc}, {u"\1void", type_void},
    {u"any", type_any}, {u"blob", type_blob}, {u"boolean", type_boolean}, {u"char", type_character},
    {u"character", type_character}, {u"date", type_date}, {u"datetime", type_datetime}, {u"dec", type_decimal},
    {u"decimal", type_decimal}, {u"double", type_double}, {u"int", type_integer}, {u"integer", type_integer},
    {u"long", type_long}, {u"longlong", type_longlong}, {u"objhandle", type_objhandle}, {u"real", type_real},
    {u"string", type_string}, {u"time", type_time}, {u"uint", type_uint}, {u"ulong", type_ulong},
    {u"unsignedint", type_uint}, {u"unsignedinteger", type_uint}, {u"unsignedlong", type_ulong},
    {u"vartype", type_any}};
// clang-format on

// The name of each type, by type code.
constexpr std::u16string_view type_names[type_code_count] = {
    u"\1void",   u"integer",         u"long",         u"real",      u"double",  u"decimal", u"string",   u"boolean",
    u"any",      u"unsignedinteger", u"unsignedlong", u"blob",      u"date",    u"time",    u"datetime", u"\1cursor",
    u"\1dbproc", u"\1basictype",     u"character",    u"objhandle", u"longlong"};

constexpr uint16_t style_flags(StorageStyle style) { return uint16_t(style << style_shift); }

// True only for the mixed pair. Two strings give false, so a caller has to accept equal types
// itself, as `scalars_fit` does.
bool are_texts(uint16_t a, uint16_t b) {
  if (a == type_string) return b == type_character;
  return a == type_character && b == type_string;
}

// The default also covers double and longlong, whose 8 bytes lie in the node in spite of
// `style_heap`. So the style alone doesn't prove that there is a payload to free; `owns_payload`
// asks `held_by_pointer`, too.
uint16_t simple_type_flags(uint16_t type) {
  switch (type) {
    case type_integer:
    case type_boolean:
    case type_any:
    case type_uint:
    case type_character: return style_flags(style_word);
    case type_long:
    case type_ulong:
    case type_objhandle: return style_flags(style_long);
    case type_real: return style_flags(style_real);
    case type_decimal: return style_flags(style_heap) | places_mask;  // with any number of decimal places
    case type_cursor:
    case type_dbproc: return style_flags(style_constant);
    default: return style_flags(style_heap);
  }
}

}  // namespace

uint16_t ot_type_srch(std::u16string_view keyword) {
  const auto* end = std::end(type_keywords);
  // The binary search relies on the table's order: a keyword that is added in the wrong place may
  // not be found, or may hide others. The comparison is exact, so capitals don't match.
  const auto* found = std::lower_bound(std::begin(type_keywords), end, keyword,
                                       [](const Keyword& k, std::u16string_view name) { return k.name < name; });
  // The search stops at the first name that isn't less than the keyword. For "in" that is "int",
  // so the name has to be compared once more.
  if (found == end || found->name != keyword) return 0xFFFF;
  return found->type;
}

bool object_is_a(ObThis* s, OB_OBJECT_BASE* object, OB_CLASS_HNDL type) {
  if (class_kind(handle_class(type)) == ClassKind::system) {  // built-in classes have one number everywhere
    const OB_RUNTIME_CLASS* own = object->getClassInfo();
    while (own && own->id != handle_class(type)) own = own->parent;
    return own;
  }
  // Other classes are numbered by group, so the same number can mean different classes. Therefore
  // the handle is resolved first, and the class records are compared by address.
  const ClassPlace place = class_place(s, type);
  const OB_RUNTIME_CLASS* wanted = place ? ob_get_runtime_class(s, place.group, place.id()) : nullptr;
  const OB_RUNTIME_CLASS* own = object->getClassInfo();
  while (own && own != wanted) own = own->parent;
  // If the class can't be found, `wanted` is null, the walk runs to the end of the ancestors, and
  // the answer is false.
  return wanted && own;
}

std::u16string_view ot_get_class_name(ObThis* s, uint16_t type, uint16_t group) {
  if (type >= first_class_type) return ob_class_name(s, class_handle(group, type));
  return type < type_code_count ? type_names[type] : std::u16string_view();
}

std::u16string_view ot_get_class_name(ObThis* s, const OBDATA& n) {
  // An object answers with its own class, which may descend from the declared one. Without an
  // object, the declared type is all there is to name.
  if (n.is_object() && n.object) return n.object->getClassName();
  return ot_get_class_name(s, n.type, n.group);
}

OBDATA class_name_value(ObThis* s, const OBDATA& n) {
  if (n.is_null()) return node_null(type_string);
  // This must come before the name is looked up, since `ot_get_class_name` would answer the
  // declared class for a missing object.
  if (n.is_object() && !n.object) {
    rt_error(s, err_null_object);
    return node_empty(type_string);
  }
  if (n.is_class() && !n.is_object()) return node_empty(type_string);  // an enumerated value, or an array of objects
  return node_string(s, ot_get_class_name(s, n));
}

uint16_t ot_type_node_flags(ObThis* s, OB_CLASS_HNDL type) {
  const uint16_t id = handle_class(type);
  if (id < first_class_type) return simple_type_flags(id);
  const ClassPlace place = class_place(s, type);
  if (place.is_enum()) return style_flags(style_word) | flag_enumerated;
  // `is_structure` looks for this flag later, and `ot_init_var_node` then makes the object. A
  // class that isn't found counts as an ordinary one.
  const bool structure = place && place.entry->descriptor.autoinstantiate();
  return uint16_t(style_flags(style_heap) | (structure ? flag_autoinstantiate : 0));
}

OBDATA ot_init_node_for_type(ObThis* s, OB_CLASS_HNDL type) {
  const uint16_t id = handle_class(type);
  // A simple type gets `no_group`, whatever group the handle names.
  const uint16_t group = id < first_class_type ? no_group : handle_group(type);
  return make_node(0, ot_type_node_flags(s, type), id, group);
}

bool ot_class_compare(ObThis* s, OB_CLASS_HNDL a, OB_CLASS_HNDL b) {
  const ClassPlace place = class_place(s, a);
  // Different handles can lead to one class, so the places are compared. A handle that leads
  // nowhere equals nothing, not even itself.
  return place && place == class_place(s, b);
}

bool ot_is_same_type(ObThis* s, const DeclaredType& a, const DeclaredType& b) {
  // A simple type never equals a class. Whether either is an array plays no part here.
  if (a.type < first_class_type || b.type < first_class_type) return a.type == b.type;
  return ot_class_compare(s, class_handle(a.group, a.type), class_handle(b.group, b.type));
}

// Each case lists the types `b` for which `a` decides the result: `a` itself, or long or ulong. For all other types `b`
// is the result.
uint16_t ot_math_type_convert(uint16_t a, uint16_t b) {
  if (!ot_type_attr(a)) return b;
  if (!ot_type_attr(b)) return a;
  const auto is_one_of = [b](auto... types) { return ((b == types) || ...); };
  switch (a) {
    case type_integer:
    case type_long:
      // Integers have 16 bits, so two of them are combined as long: 30000 + 30000 gives 60000,
      // which an integer couldn't hold.
      if (b == type_integer) return type_long;
      if (b == type_uint) return type_ulong;
      break;
    case type_uint:
    case type_ulong:
      if (is_one_of(type_integer, type_long, type_uint)) return type_ulong;
      break;
    case type_longlong:
      if (is_one_of(type_integer, type_long, type_uint, type_ulong)) return type_longlong;
      break;
    case type_decimal:
      if (is_one_of(type_integer, type_long, type_uint, type_ulong, type_longlong)) return type_decimal;
      break;
    case type_real:
      if (is_one_of(type_integer, type_long, type_decimal, type_uint, type_ulong, type_longlong)) return type_real;
      break;
    case type_double: return type_double;
  }
  return b;
}

namespace {

// Whether a value of type b may go to a place of type a, both without regard to arrays.
bool scalars_fit(ObThis* s, const DeclaredType& a, const DeclaredType& b) {
  if (!ot_type_attr(a.type) || !ot_type_attr(b.type)) return true;  // one is any, or the like
  // The kind of the receiving type chooses the rule. Among numbers the range doesn't matter, so a
  // long fits an integer place.
  switch (ot_type_attr(a.type)) {
    case 1: return is_numeric(b.type);                             // a number
    case 3: return a.type == b.type || are_texts(a.type, b.type);  // a text, date or time
    default:
      if (a.type < first_class_type || b.type < first_class_type) return a.type == b.type;
      // The same class, or one is an ancestor of the other.
      return ob_find_type_ancestor(s, class_handle(a.group, a.type), class_handle(b.group, b.type)) >= 1;
  }
}

}  // namespace

int ot_check_types(ObThis* s, const DeclaredType& a, const DeclaredType& b) {
  // The position of each name is the answer that callers get, 0 to 4, so the order must stay.
  enum Answer { fitting, other_item_types, other_types, array_against_single, no_type };
  if (a.type == no_class || b.type == no_class) return no_type;
  if (a.array != b.array) {
    const DeclaredType& array = a.array ? a : b;
    const DeclaredType& single = a.array ? b : a;
    // This holds in both directions, but only for an array of characters and a single string. An
    // array of strings against a character gives 3.
    const bool are_one_text = array.type == type_character && single.type == type_string;
    // Only the single side may be any: a place of type any takes an integer array, but an array of
    // any against an integer gives 3.
    if (are_one_text || single.type == type_any) return fitting;
    return array_against_single;
  }
  if (a.array && are_texts(a.type, b.type)) return fitting;
  if (scalars_fit(s, a, b)) return fitting;
  return a.array ? other_item_types : other_types;
}

}  // namespace kx
