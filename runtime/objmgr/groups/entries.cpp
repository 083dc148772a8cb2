/*
 * Turns kinds of objects into entry extensions and back into lists of object names, and finds the
 * class that an entry is named after. To list a kind, its extension is looked up in a table, the
 * entries of a library are filtered by it, and the matches are cut to bare names. Listing opens
 * the library files directly and loads no groups, while the class lookup goes through the
 * session's loader.
 */
#include "runtime/objmgr/groups/entries.h"

#include <algorithm>

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/groups.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

struct KindExtension {
  uint16_t kind;
  std::u16string_view extension;
};
constexpr KindExtension extensions[] = {
    {kind_function, u".fun"},    {kind_structure, u".str"}, {kind_user_object, u".udo"}, {kind_application, u".apl"},
    {kind_data_object, u".zqo"}, {kind_window, u".win"},    {kind_menu, u".men"},        {kind_proxy, u".xxy"}};

std::vector<std::u16string> entries_with(const std::u16string& library, std::u16string_view extension) {
  std::vector<std::u16string> names;
  try {
    for (const LibraryEntry& entry : Library(native_path(library)).entries())
      if (same_name(entry_extension(entry.name), extension)) names.emplace_back(entry.name);
  } catch (const LibraryError&) {
    // A library that can't be read counts as empty.
  }
  return names;
}

// Cuts the extensions off.
std::vector<std::u16string> cut(std::vector<std::u16string> entries) {
  // Only the size of the returned view is used, so it doesn't matter that the view points into the
  // string being shortened: "w_main.win" shrinks to 6 characters.
  for (std::u16string& entry : entries) entry.resize(object_name(entry).size());
  return entries;
}

std::u16string_view extension_of(uint16_t kind) {
  const auto found = std::ranges::find(extensions, kind, &KindExtension::kind);
  if (found == std::end(extensions)) return u".grp";  // such as "_typedef.grp", which has the built-in classes
  return found->extension;
}

}  // namespace

// Cuts at the first dot, but entry_extension looks for the last: "a.b.win" gives "a" here and
// ".win" there. Without a dot, the whole entry is the name.
std::u16string_view object_name(std::u16string_view entry) { return entry.substr(0, entry.find(u'.')); }

std::u16string_view entry_extension(std::u16string_view entry) {
  const size_t dot = entry.rfind(u'.');
  if (dot == entry.npos) return {};
  return entry.substr(dot);
}

std::u16string ob_get_qualified_name(std::u16string_view name, uint16_t kind) {
  return std::u16string(name).append(extension_of(kind));
}

std::u16string ob_src_entry_name(std::u16string_view entry) {
  const std::u16string_view extension = entry_extension(entry);
  // An entry without an extension stays whole here, so "w_main" becomes "w_main.sr".
  std::u16string source(entry.substr(0, entry.size() - extension.size()));
  source += u".sr";
  if (extension.size() > 1) source += extension[1];  // the letter after the dot: ".win" becomes ".srw"
  return source;
}

std::vector<std::u16string> ob_get_objnames_of_class_in_lib(ObThis*, uint16_t kind, std::u16string_view library) {
  return cut(entries_with(std::u16string(library), extension_of(kind)));
}

std::vector<std::u16string> ob_get_objnames_of_class(ObThis* s, uint16_t kind) {
  std::vector<std::u16string> names;
  // Names follow the order of the list, and one that lies in two libraries appears twice.
  for (const std::u16string& library : ob_get_liblist(s))
    std::ranges::move(cut(entries_with(library, extension_of(kind))), std::back_inserter(names));
  return names;
}

// Opening the group can load it and add its library to the session's list. If the group opens but
// lacks a type of that name, the handle still carries the group's number, with no_class.
OB_CLASS_HNDL ob_classhndl_of_entry(ObThis* s, std::u16string_view library, std::u16string_view entry) {
  const OB_GROUP_DATA* const group = ob_loader_open_group(s, library, entry);
  if (!group) return class_handle(no_group, no_class);
  const GlobalSymbol* const type = ob_glbsym_decl_search(*group, object_name(entry), GlobalSymbol::type);
  return class_handle(group->id, type ? type->index : no_class);
}

}  // namespace kx
