#include "runtime/build/stale.h"

#include <algorithm>

#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/build/dependents.h"
#include "runtime/objmgr/groups/entries.h"

namespace kx {
namespace {

struct StaleObject : LibraryObject {
  bool has_source;
  std::u16string changed;  // the name of an object that it uses, which has another face now
};

// If several objects have the same name, only the first one counts.
std::vector<StaleObject> stale_objects(ObThis* s) {
  const Dependents dependents(s);
  std::vector<StaleObject> stale;
  for (const Dependents::Object& object : dependents.objects()) {
    const bool counts = object.head && object.head->face && dependents.find(object_name(object.entry)) == &object;
    const std::u16string_view changed = counts ? dependents.changed_for(*object.head) : std::u16string_view();
    if (!changed.empty()) stale.push_back({object, object.has_source, std::u16string(changed)});
  }
  for (const Dependents::Definition& definition : dependents.definitions()) {
    const std::u16string changed = dependents.changed_for(definition);
    if (!changed.empty()) stale.push_back({definition, /*has_source=*/true, changed});
  }
  return stale;
}

std::u16string stale_text(const StaleObject& object, const char16_t* ending) {
  return format_text(u"%s in %s was compiled against another version of %s, %s", object_name(object.source),
                     object.library, object.changed, ending);
}

// Errors of the compiler become messages of the build.
bool compile(ObThis* s, const std::vector<LibraryObject>& objects, BuildResult& result) {
  if (ob_compile_lib_entries(s, objects)) return true;
  const CompilerEntries* const compiler = load_compiler();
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
bool renew_stale_objects(ObThis* s, std::span<const std::u16string> separate, BuildResult& result) {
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
      to_compile.push_back(object);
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
