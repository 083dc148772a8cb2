// Finds stale objects, and compiles them before they are built into a program or library.
//
// Each compiled object has a face, a hash of all that it declares, and notes the faces that the objects it uses had
// when it was compiled (runtime/classes/faces.h). It is stale when one of these objects has another face now.
#include "runtime/build/stale.h"

#include <algorithm>
#include <unordered_map>
#include <unordered_set>

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/groups.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

struct CompiledObject {
  std::u16string library, entry;  // "w_main.win"
  bool has_source;
  Face face;
  std::vector<Face> known_faces;
};

struct StaleObject : CompiledObject {
  std::u16string changed;  // the entry of an object that it uses, which has another face now
};

// The objects of the session's libraries that have a face. If several objects have the same name, only the first one
// counts. A library that can't be read is passed over here: the build itself reports it.
std::vector<CompiledObject> compiled_objects(ObThis* s) {
  std::vector<CompiledObject> objects;
  std::unordered_set<uint64_t> seen;
  for (const std::u16string& path : ob_get_liblist(s)) try {
      const Library library(native_path(path));
      for (const LibraryEntry& entry : library.entries()) {
        const std::u16string source = ob_src_entry_name(entry.name);
        const bool is_compiled = same_name(ob_compiled_entry_name(source), entry.name);  // not a source or other file
        if (!is_compiled) continue;
        const auto group = ob_read_group_globals(library, entry.name).group;
        if (!group || !group->face) continue;
        const bool is_first = seen.insert(group->face.key).second;  // the key is a hash of the name
        if (!is_first) continue;
        objects.push_back(
            {path, std::u16string(entry.name), library.find(source) != nullptr, group->face, group->known_faces});
      }
    } catch (const LibraryError&) {}
  return objects;
}

std::vector<StaleObject> stale_objects(ObThis* s) {
  const std::vector<CompiledObject> objects = compiled_objects(s);
  std::unordered_map<uint64_t, const CompiledObject*> by_key;
  for (const CompiledObject& object : objects) by_key[object.face.key] = &object;
  std::vector<StaleObject> stale;
  for (const CompiledObject& object : objects) {
    for (const Face& known : object.known_faces) {
      const auto used = by_key.find(known.key);
      if (used == by_key.end() || used->second->face.hash == known.hash) continue;
      stale.push_back({object, used->second->entry});
      break;
    }
  }
  return stale;
}

std::u16string stale_text(const StaleObject& object, const char16_t* ending) {
  return format_text(u"%s in %s was compiled against another version of %s, %s", object_name(object.entry),
                     object.library, object_name(object.changed), ending);
}

// Errors of the compiler become messages of the build.
bool compile(ObThis* s, const std::vector<LibraryObject>& objects, BuildResult& result) {
  if (ob_compile_lib_entries(s, objects)) return true;
  const CompilerEntries* const compiler = ob_load_compiler();
  if (!compiler) {
    result.messages.push_back(u"The compiler isn't there");
    return false;
  }
  for (const CompileError& error : compiler->errors(s))
    result.messages.push_back(format_text(u"%s:%d: %s", error.file, int(error.line), error.text));
  compiler->free_error_list(s);
  return false;
}

}  // namespace

// An object that is compiled again may get another face itself, which makes the objects that use it stale. So this is
// repeated until no object is stale.
bool ob_renew_stale_objects(ObThis* s, std::span<const std::u16string> separate, BuildResult& result) {
  constexpr int most_rounds = 100;  // in case objects make each other stale for ever
  for (int round = 0; round < most_rounds; ++round) {
    std::vector<LibraryObject> to_compile;
    std::vector<std::u16string> warnings;
    for (const StaleObject& object : stale_objects(s)) {
      const bool is_separate = std::ranges::count(separate, object.library) > 0;
      if (is_separate) {  // its library is delivered beside the program
        warnings.push_back(stale_text(object, u"and will look for its fields and functions by name"));
        continue;
      }
      const char16_t* const ending = object.has_source ? u"and is compiled again" : u"and has no source";
      result.messages.push_back(stale_text(object, ending));
      if (!object.has_source) return false;
      to_compile.push_back({object.library, ob_src_entry_name(object.entry)});
    }
    if (to_compile.empty()) {
      result.messages.insert(result.messages.end(), warnings.begin(), warnings.end());
      return true;
    }
    if (!compile(s, to_compile, result)) return false;
  }
  return false;
}

}  // namespace kx
