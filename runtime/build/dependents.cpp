#include "runtime/build/dependents.h"

#include <algorithm>
#include <functional>
#include <unordered_set>

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "runtime/build/compile.h"
#include "runtime/classes/faces.h"
#include "runtime/classes/groups.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/typedef/typedef.h"

namespace kx {

Dependents::Dependents(ObThis* s) : libraries_(ob_get_liblist(s)) {
  for (const std::u16string& path : libraries_) add_library(path);
  for (const Object& object : objects_)
    if (object.head && object.entry.ends_with(u".apl")) applications_.push_back(&object);
  const auto importance = [&](const Object* application) {
    const auto uses_it = [&](const Object& one) { return one.head && group_knows(*one.head, *application->head); };
    const bool is_chosen = same_name(application->entry, library_list(s).appl_entry);
    return std::pair(std::ranges::count_if(objects_, uses_it), is_chosen);
  };
  std::ranges::stable_sort(applications_, std::greater(), importance);
}

void Dependents::add_library(const std::u16string& path) try {
  const Library library(native_path(path));
  const size_t place = size_t(std::ranges::find(libraries_, path) - libraries_.begin());
  for (const LibraryEntry& entry : library.entries()) {
    if (same_name(entry_extension(entry.name), u".srd")) {
      const LibraryEntry* const compiled =
          library.find(ob_get_qualified_name(object_name(entry.name), kind_data_object));
      definitions_.push_back({{path, std::u16string(entry.name)}, std::u16string(compiled ? compiled->comment : u"")});
      continue;
    }
    // An object is met at its source, or at its compiled entry if that is all there is.
    const std::u16string compiled = compiled_entry_name(entry.name);
    const bool is_source = !compiled.empty();
    const std::u16string source = is_source ? std::u16string(entry.name) : ob_src_entry_name(entry.name);
    if (!is_source && (library.find(source) || !same_name(compiled_entry_name(source), entry.name))) continue;
    Object& object = objects_.emplace_back(
        Object{{path, source}, is_source ? compiled : std::u16string(entry.name), is_source, nullptr});
    if (library.find(object.entry)) object.head = ob_read_group_globals(library, object.entry).group;
    by_name_.emplace(std::u16string(object_name(object.entry)), &object);
    if (object.head) provide(place, object_name(object.entry), object.head->face);
  }
} catch (const LibraryError&) {
  // There is no such library yet. If it exists but can't be read, whoever wants to write it says so.
}

// If several libraries have objects of one name, the first one counts.
void Dependents::provide(size_t library, std::u16string_view name, const Face& face) {
  if (!face) return;
  const auto [known, is_new] = providers_.try_emplace(face.key, Provider{library, std::u16string(name), face.hash});
  if (!is_new && library <= known->second.library) known->second = {library, std::u16string(name), face.hash};
}

const Dependents::Object* Dependents::find(std::u16string_view name) const {
  const auto found = by_name_.find(name.substr(0, name.find(u'`')));
  return found == by_name_.end() ? nullptr : found->second;
}

std::u16string_view Dependents::application_of(std::u16string_view name, std::u16string_view otherwise) const {
  const Object* const object = find(name);
  for (const Object* application : applications_) {
    if (!object || !object->head) break;
    if (application == object || group_knows(*object->head, *application->head)) return object_name(application->entry);
  }
  if (!otherwise.empty()) return otherwise;
  return object_name(applications_.empty() ? default_application : applications_.front()->entry);
}

void Dependents::declare(const LibraryObject& object, const OB_GROUP_DATA& group) {
  const auto has_path = [&](const std::u16string& path) { return same_path(path, object.library); };
  const size_t place = size_t(std::ranges::find_if(libraries_, has_path) - libraries_.begin());
  provide(place, object_name(object.source), group.face);
}

std::u16string_view Dependents::changed_for(const OB_GROUP_DATA& user) const {
  for (const Face& known : user.known_faces) {
    const auto now = providers_.find(known.key);
    if (now != providers_.end() && now->second.face != known.hash) return now->second.name;
  }
  return {};
}

std::vector<LibraryObject> Dependents::descendants(std::span<const LibraryObject> objects) const {
  std::unordered_set<std::u16string, NameHash, NameEqual> names;
  for (const LibraryObject& object : objects) names.emplace(object_name(object.source));
  const auto descends = [&](const Object& object) {
    return std::ranges::any_of(object.head->globals, [&](const GlobalSymbol& symbol) {
      if (!symbol.refers_to_ancestor()) return false;
      const std::u16string_view name = object.head->constants.text(symbol.name);
      return names.contains(name.substr(0, name.find(u'`')));
    });
  };
  std::vector<LibraryObject> found;
  std::unordered_set<const Object*> seen;
  for (bool more = true; more;) {  // until no further generation is found
    more = false;
    for (const Object& object : objects_) {
      if (!object.has_source || !object.head || seen.contains(&object) || !descends(object)) continue;
      seen.insert(&object);
      names.emplace(object_name(object.source));
      found.push_back(object);
      more = true;
    }
  }
  return found;
}

// "uses f_gross 8c2a45e01b3344f0". Never empty, so that a definition without functions can be told from one that was
// compiled before there was such a text.
std::u16string Dependents::uses_of(std::span<const std::u16string> functions) const {
  std::u16string text = u"uses";
  for (const std::u16string& function : functions) text += u" " + function + u" " + face_text(function);
  return text;
}

std::u16string Dependents::face_text(std::u16string_view function) const {
  const auto known = providers_.find(ob_face_key(function));
  const uint64_t face = known == providers_.end() ? 0 : known->second.face;
  return format_text(u"%08x%08x", uint32_t(face >> 32), uint32_t(face));
}

std::u16string Dependents::changed_for(const Definition& definition) const {
  std::u16string_view rest = definition.uses;
  const auto take_word = [&] {
    const std::u16string_view word = rest.substr(0, rest.find(u' '));
    rest.remove_prefix(std::min(word.size() + 1, rest.size()));
    return word;
  };
  take_word();  // "uses"
  while (!rest.empty()) {
    const std::u16string_view function = take_word();
    if (take_word() != face_text(function)) return std::u16string(function);
  }
  return {};
}

}  // namespace kx
