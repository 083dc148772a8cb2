// kx proxy: the public faces of a server's classes in a library of their own, for the clients.
#include <algorithm>

#include "hosts/kx/commands.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/build/generate.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/info.h"
#include "runtime/h/compile.h"

namespace kx {
namespace {

// The classes that clients name, and those without which their faces mean nothing: ancestors, and what fields,
// parameters and results are made of.
class Faces {
 public:
  explicit Faces(ObThis* s) : s_(s) {}

  void add(const ClassPlace& type) {
    if (!type || type.is_system() || std::ranges::find(types, type.handle()) != types.end()) return;
    types.push_back(type.handle());
    if (type.is_enum()) return;
    const ClassPlace ancestor = ob_get_parent_class(s_, type);
    add(ancestor);
    for (const FieldInfo& field : ob_get_type_field_info(s_, type))
      if (field.access() == access_public) add(ob_find_class(s_, field.type));
    for (size_t slot = ancestor.entry->vtable.size(); slot < type.entry->vtable.size(); ++slot) {
      const std::optional<PrototypeInfo> p = ob_get_proto_info(s_, type, uint16_t(slot));
      if (!p || !(p->event || p->access == access_public)) continue;
      add(ob_find_class(s_, *type.group, p->return_type));
      for (const ArgumentInfo& argument : p->arguments) add(ob_find_class(s_, *type.group, argument.type_name));
      for (const ClassPlace& exception : p->exceptions) add(exception);
    }
  }

  std::vector<OB_CLASS_HNDL> types;

 private:
  ObThis* const s_;
};

}  // namespace

int proxy_command(Words words) {
  if (words.size() < 4 || std::string_view(words[0]) != "-o")
    throw CommandError("kx proxy: -o OUTPUT, libraries and the names of classes are needed");
  const LibraryNames libraries = library_names(words[2]);
  for (const std::u16string& library : libraries)
    if (!std::filesystem::exists(to_utf8(library))) throw CommandError(to_utf8(library) + ": there is no such library");
  const ApplicationSession session(libraries);
  Faces faces(session.get());
  for (const char* word : words.subspan(3)) {
    const ClassPlace type = ob_find_class(session.get(), to_lower(to_utf16(word)));
    if (!type.is_object() || type.is_system()) throw CommandError(std::string(word) + ": there is no such class");
    faces.add(type);
  }
  if (ob_create_interface_in_library(session.get(), faces.types, to_utf16(words[1]), true)) return 0;
  std::string why = std::string(words[1]) + ": couldn't be written";
  for (const CompileError& error : ob_load_compiler()->errors(session.get()))
    why += to_utf8(format_text(u"\n%s:%u: %s", error.file, error.line, error.text));
  throw CommandError(why);
}

}  // namespace kx
