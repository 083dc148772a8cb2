#include "runtime/build/generate.h"

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "runtime/build/compile.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/entries.h"
#include "runtime/objmgr/loader.h"
#include "runtime/sysfuncs/format.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

std::u16string text_literal(std::u16string_view text) {
  static constexpr std::pair<char16_t, char16_t> escapes[] = {{u'\b', u'b'}, {u'\t', u't'}, {u'\n', u'n'},
                                                              {u'\v', u'v'}, {u'\f', u'f'}, {u'\r', u'r'},
                                                              {u'~', u'~'},  {u'"', u'"'}};
  std::u16string literal = u"\"";
  for (const char16_t c : text) {
    const auto escape = std::ranges::find(escapes, c, &std::pair<char16_t, char16_t>::first);
    if (escape != std::end(escapes)) literal.append({u'~', escape->second});
    else literal += c;
  }
  return literal + u"\"";
}

std::u16string date_literal(const DateTime& d) {
  return format_text(u"date(\"%d-%d-%d\")", int(d.year) + 1900, int(d.month) + 1, int(d.day));
}

// Fractions have six digits, as they are read.
std::u16string time_literal(const DateTime& t) {
  std::u16string text = format_text(u"time(\"%d:%d:%d", int(t.hour), int(t.minute), int(t.second));
  if (t.microseconds) text += u"." + to_utf16(std::to_string(1000000 + t.microseconds).substr(1));
  return text + u"\")";
}

}  // namespace

std::u16string source_literal(const OBDATA& value) {
  if (value.is_array() || value.is_class()) return {};
  switch (value.type) {
    case type_integer: case type_long: case type_uint: case type_ulong: case type_longlong:
      return FN_FormatLongLong({}, ot_get_longlong_value(value));
    case type_real: case type_double: return FN_FormatDouble({}, ot_get_double_value(value));
    case type_decimal: return FN_FormatDecimal({}, decimal_of(value));
    case type_string: return text_literal(text_of(value));
    case type_character: return text_literal(std::u16string(1, char16_t(value.u)));
    case type_boolean: return value.u ? u"true" : u"false";
    case type_date: return date_literal(date_of(value));
    case type_time: return time_literal(date_of(value));
    case type_datetime: return u"datetime(" + date_literal(date_of(value)) + u"," + time_literal(date_of(value)) + u")";
    default: return {};
  }
}

// ---- Declarations

namespace {

class FaceWriter {
 public:
  FaceWriter(ObThis* s, const ClassPlace& type) : s_(s), type_(type) {}

  std::u16string fields(const ClassPlace& without) {
    std::u16string text;
    for (const FieldInfo& field : ob_get_type_field_info(s_, type_))
      if (field.access() == access_public && !field.owner.is_system() && !has_field(without, field.name))
        text += line(field);
    return text;
  }
  std::u16string events(uint16_t first) {
    std::u16string text;
    each(first, [&](const PrototypePlace& found) {
      if (found.prototype->is_event()) text += u"   event " + line(found);
    });
    return text;
  }
  std::u16string functions(uint16_t first) {
    std::u16string text;
    each(first, [&](const PrototypePlace& found) {
      const bool open = !found.prototype->is_event() && found.prototype->access() == access_public;
      if (open) text += (found.prototype->return_type ? u"public function " : u"public subroutine ") + line(found);
    });
    return text;
  }

 private:
  template <class Work>
  void each(uint16_t first, Work&& work) {
    for (uint16_t slot = first; slot < type_.entry->vtable.size(); ++slot) {
      const PrototypePlace found = ob_type_vtable_module_srch(s_, type_, slot);
      if (found && found.owner.group != s_->typedef_group) work(found);
    }
  }
  bool has_field(const ClassPlace& type, std::u16string_view name) {
    return type && ob_type_field_ref(s_, type, name);
  }
  std::u16string type_name(const OB_GROUP_DATA& group, uint16_t type) {
    return std::u16string(ot_get_class_name(s_, type, type < 0x4000 ? no_group : group.id));
  }

  std::u16string first_value(const FieldInfo& field) {
    const OBDATA& value = field.value->node;
    const bool stored = value.style() == style_constant;
    return source_literal(stored ? ot_resolve_const(s_, field.value_owner.group->constants, value) : value);
  }

  std::u16string line(const FieldInfo& field) {
    std::u16string text = field.constant() ? u"   constant " : u"   ";
    text += type_name(*field.owner.group, field.entry->node.type) + u" " + std::u16string(field.name);
    if (field.bounds) text += ob_format_array_bounds(*field.bounds);
    if (field.constant()) text += u" = " + first_value(field);
    return text + u"\r\n";
  }

  std::u16string line(const PrototypePlace& found) {
    const OB_PROTOTYPE& prototype = *found.prototype;
    const OB_GROUP_DATA& group = *found.owner.group;
    std::u16string text;
    if (prototype.return_type && prototype.is_event()) text += u"type ";
    if (prototype.return_type) text += type_name(group, prototype.return_type) + u" ";
    text += std::u16string(prototype_name(group, prototype)) + u" (";
    for (int i = 0; i < prototype.parameter_count(); ++i) {
      const Parameter parameter = get_parameter(group, prototype, i);
      if (i) text += u", ";
      if (parameter.mode() == Parameter::open_list) {
        text += u"...";
        continue;
      }
      if (parameter.mode() == Parameter::by_reference) text += u"ref ";
      if (parameter.mode() == Parameter::readonly) text += u"readonly ";
      text += type_name(group, parameter.type) + u" " + std::u16string(group.types.names.text(parameter.name));
      if (const auto bounds =
              parameter.is_array() ? get_array_bounds(group.types.names, parameter.bounds) : std::nullopt)
        text += ob_format_array_bounds(*bounds);
    }
    return text + u")\r\n";
  }

  ObThis* const s_;
  const ClassPlace type_;
};

uint16_t slots_of(const ClassPlace& type) { return type ? uint16_t(type.entry->vtable.size()) : 0; }

std::u16string with_functions(std::u16string text, const std::u16string& functions) {
  if (functions.empty()) return text;
  return text + u"\r\nforward prototypes\r\n" + functions + u"end prototypes\r\n";
}

}  // namespace

std::u16string interface_source(ObThis* s, OB_CLASS_HNDL handle) {
  const ClassPlace type = ob_find_class(s, handle), ancestor = ob_get_parent_class(s, type);
  if (!type || !ancestor) return {};
  FaceWriter face(s, type);
  const uint16_t first = slots_of(ancestor);
  return with_functions(u"global type " + std::u16string(type.name()) + u" from " + std::u16string(ancestor.name()) +
                            u"\r\npublic:\r\n" + face.fields(ancestor) + face.events(first) + u"end type\r\n",
                        face.functions(first));
}

std::u16string proxy_source(ObThis* s, OB_CLASS_HNDL handle, std::u16string_view name, std::u16string_view proxy_name) {
  const ClassPlace type = ob_find_class(s, handle);
  if (!type) return {};
  FaceWriter face(s, type);
  const uint16_t first = slots_of(ob_get_ancestor_system_class(s, type));
  const std::u16string_view known_as = proxy_name.empty() ? type.name() : proxy_name;
  return with_functions(u"global type " + std::u16string(name) + u" from nonvisualobject\r\n   proxyname = " +
                            text_literal(known_as) + u"\r\npublic:\r\n" + face.fields({}) + face.events(first) +
                            u"end type\r\n",
                        face.functions(first)) +
         u"\r\npublic function long setconnect (connection theconnection)\r\n"
         u"   return theconnection.createinstancefromproxy(this)\r\nend function\r\n";
}

// ---- Into a library

namespace {

bool is_name(std::u16string_view name) {
  for (const char16_t c : name)
    if (c < 128 && !(c >= u'0' && c <= u'9') && !((c | 32) >= u'a' && (c | 32) <= u'z') && c != u'_' && c != u'#' &&
        c != u'%' && c != u'$' && c != u'-')
      return false;
  return !name.empty() && !(name[0] >= u'0' && name[0] <= u'9') && name[0] != u'-';
}

bool write_class(ObThis* s, std::u16string_view name, const std::u16string& library, std::u16string text) {
  if (!is_name(name) || text.empty()) return false;
  const ObjectSource source{{library, std::u16string(name) + u".srx"}, std::move(text)};
  return ob_compile_sources(s, {&source, 1});
}

}  // namespace

bool ob_create_interface_class(ObThis* s, OB_CLASS_HNDL type, std::u16string_view name, const std::u16string& library,
                               std::u16string_view proxy_name) {
  return write_class(s, name, library, proxy_source(s, type, name, proxy_name));
}

bool ob_create_interface_in_library(ObThis* s, std::span<const OB_CLASS_HNDL> types, const std::u16string& library,
                                    bool renew) {
  std::vector<ObjectSource> sources;
  for (const OB_CLASS_HNDL type : types) {
    const std::u16string name(ob_class_name(s, type));
    if (!is_name(name)) return false;
    sources.push_back({{library, name + u".srx"}, interface_source(s, type)});
  }
  if (renew) delete_library(native_path(library));
  // The interfaces stand in for the classes themselves, so their library comes first.
  const std::vector<std::u16string> before = ob_get_liblist(s);
  std::vector<std::u16string> libraries{library};
  libraries.insert(libraries.end(), before.begin(), before.end());
  ob_set_liblist(s, libraries);
  const bool written = ob_compile_sources(s, sources);
  ob_set_liblist(s, before);
  return written;
}

bool ob_create_nvo_proxy(ObThis* s, uint16_t group, const std::u16string& library) {
  OB_GROUP_DATA* const data = ob_group_data_srch(s, group);
  const ClassPlace type = data ? ob_find_class(s, data, ob_type_reference(*data, data->group_name())) : ClassPlace();
  const uint16_t kind = type.is_object() ? ob_get_ancestor_system_class(s, type).id() : no_class;
  const bool remote = same_name(entry_extension(s->group_table[group].name), u".xxy");
  if (kind != (remote ? uint16_t(kind_proxy) : ids::type::nonvisualobject)) return true;
  const uint16_t slot = ob_type_field_ref(s, type, u"proxyname").slot;
  if (slot >= type.entry->image.size()) return true;
  const std::u16string value(text_of(type.entry->image[slot])), own(type.name());
  if (value.empty()) return true;
  return remote ? ob_create_interface_class(s, type.handle(), own, library, value)
                : ob_create_interface_class(s, type.handle(), value, library);
}

}  // namespace kx
