#include "runtime/build/resources.h"

#include <algorithm>
#include <filesystem>
#include <stdexcept>

#include "platform/file/paths.h"
#include "platform/text/errors.h"
#include "runtime/classes/classes.h"
#include "runtime/model/ravelin.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

// Fields of built-in classes that name files.
constexpr std::u16string_view file_fields[] = {
    u"animationname",    u"disabledname",        u"dragicon",       u"icon",    u"init_pointer",
    u"picturefilename",  u"largepicturename",    u"picturename",    u"pointer", u"smallpicturename",
    u"statepicturename", u"toolbaritemdownname", u"toolbaritemname"};

// Looks at the values with which the fields of the class's objects begin.
void add_field_names(ObThis* s, const ClassPlace& type, NamesUsed& names) {
  for (const FieldInfo& field : fields_with_slots(s, type)) {
    if (!field.owner.is_system() || field.slot >= type.entry->image.size()) continue;
    const OBDATA& value = type.entry->image[field.slot];  // the first value of the field
    if (value.type != type_string || value.is_null()) continue;
    if (field.name == u"dataobject" && !value.is_array()) {
      // Pipelines have a field of that name, too, with the name of their source.
      const bool is_pipeline = field.owner.entry->descriptor.id == ids::type::pipeline;
      (is_pipeline ? names.pipelines : names.data_objects).emplace_back(text_of(value));
    }
    if (std::ranges::find(file_fields, field.name) == std::end(file_fields)) continue;
    if (!value.is_array()) {
      names.files.emplace_back(text_of(value));
    } else if (value.array) {
      for (uint32_t i = 0; i < value.array->count; ++i) names.files.emplace_back(text_of(*value.array->at(i)));
    }
  }
}

void add_once(std::vector<std::u16string>& messages, const std::u16string& message) {
  if (!std::ranges::count(messages, message)) messages.push_back(message);
}

// False if there is no such file.
bool take_file(ObThis* s, std::u16string_view name, Resources& found) {
  if (std::ranges::count(found.files, name)) return true;
  if (!resource_path(s, name).empty()) {
    found.files.emplace_back(name);
    return true;
  }
  const std::u16string library = ob_find_lib_of_group(s, name);
  if (!library.empty()) found.carried_files.push_back({library, std::u16string(name)});
  return !library.empty();
}

// Pictures have other names.
bool is_letter(std::u16string_view file) {
  return same_name(entry_extension(file), u".rtf") || same_name(entry_extension(file), u".txt");
}

void collect(ObThis* s, const NamesUsed& names, Resources& found) {
  for (const std::u16string& name : names.files) collect_file(s, name, found);
  for (const std::u16string& name : names.letters)
    if (!take_file(s, name, found)) add_once(found.warnings, format_message(err_unresolved_file, name));
  for (const std::u16string& name : names.data_objects) ob_collect_data_object(s, name, found);
  // Global functions are linked, so that the program carries them.
  for (const std::u16string& name : names.functions)
    ob_link_group_refs(s, ob_group_reference(s, /*library=*/{}, name, kind_function));
  // All pipelines are delivered with a program, so it is enough that there is one of that name.
  for (const std::u16string& name : names.pipelines) find_pipeline(s, name, found);
}

}  // namespace

NamesUsed names_used_by(ObThis* s, OB_GROUP_DATA& group) {
  NamesUsed names;
  for (const ClassSlot& slot : group.types.classes) {
    if (slot->descriptor.is_class()) add_field_names(s, {&group, slot.get()}, names);
  }
  return names;
}

NamesUsed names_used_by(ObThis* s, std::span<const std::byte> definition) {
  RavelinEngine* const engine = FN_ZQBindEngine();
  if (!engine) throw std::runtime_error("libkxzqe100.so, which reads definitions, can't be loaded");
  NamesUsed names;
  for (const std::u16string& name : engine->names_used(s, definition)) {
    if (same_name(entry_extension(name), u".zqo")) names.data_objects.emplace_back(object_name(name));
    else if (same_name(entry_extension(name), u".fun")) names.functions.emplace_back(object_name(name));
    else (is_letter(name) ? names.letters : names.files).push_back(name);
  }
  return names;
}

std::string resource_path(ObThis* s, std::u16string_view name) {
  const std::string path = native_path(name);
  std::error_code ignored;
  if (std::filesystem::is_regular_file(path, ignored)) return path;
  const LibraryList& list = library_list(s);
  std::u16string library = list.appl_library;
  if (library.empty() && list.nodes.size() > 1) library = list.nodes[1].path;  // after the built-in classes
  const std::filesystem::path folder = std::filesystem::path(native_path(library)).parent_path();
  const std::string beside = native_path(to_utf16((folder / path).string()));
  return std::filesystem::is_regular_file(beside, ignored) ? beside : std::string();
}

void collect_file(ObThis* s, std::u16string_view name, Resources& found) {
  const bool is_stock = name.ends_with(u'!');  // a picture or pointer that belongs to the runtime
  if (name.empty() || is_stock) return;
  if (!take_file(s, name, found)) add_once(found.messages, format_message(err_unresolved_file, name));
}

void find_pipeline(ObThis* s, const std::u16string& name, Resources& found) {
  if (!name.empty() && ob_find_lib_of_group(s, name + u".srp").empty())
    add_once(found.messages, format_message(err_unresolved_data_object, name));
}

std::u16string find_data_object(ObThis* s, std::u16string_view name, Resources& found) {
  if (name.empty()) return {};
  if (same_name(entry_extension(name), u".vqr")) {
    collect_file(s, name, found);
    return {};
  }
  const std::u16string library = ob_find_lib_of_group(s, ob_get_qualified_name(name, kind_data_object));
  if (library.empty()) add_once(found.messages, format_message(err_unresolved_data_object, name));
  return library;
}

void ob_collect_data_object(ObThis* s, std::u16string_view name, Resources& found) {
  const std::u16string library = find_data_object(s, name, found);
  if (library.empty()) return;
  const std::u16string entry = ob_get_qualified_name(name, kind_data_object);
  for (const Resources::Entry& known : found.data_objects)
    if (same_name(known.entry, entry)) return;
  found.data_objects.push_back({library, entry});
  // A report of what an application uses (report.cpp) lists only the definitions that its objects name. A program that
  // is being built also needs what these definitions name.
  if (s->mode != SessionMode::building) return;
  const std::vector<uint8_t> bytes = read_entry_along_list(s, entry).value_or(std::vector<uint8_t>());
  collect(s, names_used_by(s, std::as_bytes(std::span(bytes))), found);
}

void ob_collect_object_resources(ObThis* s, OB_GROUP_DATA& group, Resources& found) {
  collect(s, names_used_by(s, group), found);
}

}  // namespace kx
