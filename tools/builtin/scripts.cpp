#include "tools/builtin/scripts.h"

#include <filesystem>
#include <fstream>
#include <stdexcept>

#include "compiler/emit/emit.h"
#include "compiler/compiler.h"
#include "compiler/check/model.h"
#include "compiler/parse/parser.h"

namespace kx::typedefs {

using namespace compiler;

// The compiler's usual way begins with a whole source file, which the built-in classes don't have. So the compiler's
// parts are put together here for a single script.
void compile_script(ObThis* s, const ClassPlace& type, uint16_t prototype, const std::u16string& text) {
  NameTable names;
  Errors errors;
  Arena arena;
  GroupModel model(s, *type.group, names, arena);
  model.set_self(type);
  const OB_PROTOTYPE& p = type.entry->prototypes[prototype];
  Routine& routine = *ob_fetch_routine(*type.entry, p.routine);
  Parser parser(names, errors, arena, text, /*first_line=*/1);
  CodeWriter code(model, names, arena, errors, routine, type.group->constants);
  // The routine as the compiler sees it: with the types of its parameters and its result.
  const Target& target = *model.target({type, &p, prototype, p.slot});
  if (p.is_event()) {  // its text has no header, only statements
    code.body(parser.statements(), target.result);
  } else if (const Script* script = parser.script()) {
    code.script(*script, target.arguments, target.result, /*base_line=*/0);
  }
  routine.source = to_utf8(text);
  if (!errors.items.empty()) throw std::runtime_error(to_utf8(errors.items[0].text) + "\n" + routine.source);
}

void compile_object(ObThis* s, OB_GROUP_DATA& group, const std::string& path) {
  std::ifstream file(path);
  const std::u16string text = to_utf16(std::string(std::istreambuf_iterator<char>(file), {}));
  const std::u16string name = std::filesystem::path(path).filename().u16string();
  const std::vector<SourceBlock> blocks = scn_source(text);  // the text in pieces, each up to an `end` line
  if (cm_declare_source(s, group.id, name, text, blocks)->write_scripts()) return;
  std::string messages;
  for (const CompileError& e : last_compile_errors(s))
    messages += path + ":" + std::to_string(e.line) + ": " + to_utf8(e.text) + "\n";
  throw std::runtime_error(messages);
}

}  // namespace kx::typedefs
