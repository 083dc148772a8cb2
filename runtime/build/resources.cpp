#include "runtime/build/resources.h"

#include <algorithm>
#include <filesystem>

#include "platform/file/paths.h"
#include "platform/text/errors.h"
#include "runtime/classes/classes.h"
#include "runtime/h/ravelin.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// Fields of built-in classes that name files.
constexpr std::u16string_view file_fields[] = {u"animationname",
                                               u"disabledname",
                                               u"dragicon",
                                               u"icon",
                                               u"picturefilename",
                                               u"largepicturename",
                                               u"picturename",
                                               u"pointer",
                                               u"smallpicturename",
                                               u"statepicturename",
                                               u"toolbaritemdownname",
                                               u"toolbaritemname"};

// The files and other definitions that the definition of a data store names. Global functions that it calls are linked,
// so that the program carries them.
void collect_names_used(ObThis* s, std::u16string_view entry, Resources& found) {
  RavelinEngine* const engine = FN_ZQBindEngine();
  if (!engine) return found.messages.push_back(u"libkxzqe100.so, which reads definitions, can't be loaded");
  const std::vector<uint8_t> bytes = read_entry_along_list(s, entry).value_or(std::vector<uint8_t>());
  for (const std::u16string& name : engine->names_used(s, std::as_bytes(std::span(bytes)))) {
    if (same_name(entry_extension(name), u".zqo")) {
      ob_collect_data_object(s, object_name(name), found);
    } else if (same_name(entry_extension(name), u".fun")) {
      ob_link_group_refs(s, ob_group_reference(s, /*library=*/{}, object_name(name), kind_function));
    } else {
      collect_file(s, name, found);
    }
  }
}

// Looks at the values with which the fields of an object begin.
class Collector {
 public:
  Collector(ObThis* s, Resources& found) : s_(s), found_(found) {}

  void object(const ClassPlace& type) {
    for (const FieldInfo& field : fields_with_slots(s_, type)) {
      if (!field.owner.is_system() || field.slot >= type.entry->image.size()) continue;
      const OBDATA& value = type.entry->image[field.slot];  // the first value of the field
      if (value.type != type_string || value.is_null()) continue;
      if (field.name == u"dataobject" && !value.is_array()) data_object(field, text_of(value));
      if (std::ranges::find(file_fields, field.name) == std::end(file_fields)) continue;
      if (!value.is_array()) {
        file(text_of(value));
      } else if (value.array) {
        for (uint32_t i = 0; i < value.array->count; ++i) file(text_of(*value.array->at(i)));
      }
    }
  }

 private:
  // Pipelines have a field `dataobject`, too, with the name of their source. All pipelines are delivered with a
  // program, so this only checks that there is a pipeline of that name.
  void data_object(const FieldInfo& field, std::u16string_view name) {
    if (field.owner.entry->descriptor.id != ids::type::pipeline) return ob_collect_data_object(s_, name, found_);
    if (!name.empty() && ob_find_lib_of_group(s_, std::u16string(name) + u".srp").empty())
      found_.messages.push_back(format_message(err_unresolved_data_object, name));
  }

  void file(std::u16string_view name) { collect_file(s_, name, found_); }

  ObThis* const s_;
  Resources& found_;
};

}  // namespace

std::string resource_path(ObThis* s, std::u16string_view name) {
  const std::string path = native_path(name);
  std::error_code ignored;
  if (std::filesystem::is_regular_file(path, ignored)) return path;
  const std::filesystem::path folder = std::filesystem::path(native_path(library_list(s).appl_library)).parent_path();
  const std::string beside = native_path(to_utf16((folder / path).string()));
  return std::filesystem::is_regular_file(beside, ignored) ? beside : std::string();
}

void collect_file(ObThis* s, std::u16string_view name, Resources& found) {
  const bool is_stock = name.ends_with(u'!');  // a picture or pointer that belongs to the runtime
  if (name.empty() || is_stock) return;
  if (std::ranges::count(found.files, name)) return;
  if (resource_path(s, name).empty()) found.messages.push_back(format_message(err_unresolved_file, name));
  else found.files.emplace_back(name);
}

// A name that ends in .vqr is the name of a file. Any other name is searched for in the session's libraries.
void ob_collect_data_object(ObThis* s, std::u16string_view name, Resources& found) {
  if (name.empty()) return;
  if (same_name(entry_extension(name), u".vqr")) return collect_file(s, name, found);
  const std::u16string entry = ob_get_qualified_name(name, kind_data_object);
  const std::u16string library = ob_find_lib_of_group(s, entry);
  if (library.empty()) return found.messages.push_back(format_message(err_unresolved_data_object, name));
  for (const Resources::DataObject& known : found.data_objects)
    if (same_name(known.entry, entry)) return;
  found.data_objects.push_back({library, entry});
  // A report of what an application uses (report.cpp) lists only the definitions that its objects name. A program that
  // is being built also needs what these definitions name.
  if (s->mode == SessionMode::building) collect_names_used(s, entry, found);
}

void ob_collect_object_resources(ObThis* s, OB_GROUP_DATA& group, Resources& found) {
  Collector collector(s, found);
  for (const ClassSlot& slot : group.types.classes) {
    if (slot->descriptor.is_class()) collector.object({&group, slot.get()});
  }
}

}  // namespace kx
