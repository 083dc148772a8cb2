/*
 * Compiles the text of one script straight into the routine that a class's prototype refers to:
 * the parser reads the text, the code writer fills the routine, and both collect their errors in
 * one list.
 */
#include "runtime/typedef/generator/scripts.h"

#include <stdexcept>

#include "compiler/code.h"
#include "compiler/model.h"
#include "compiler/parser.h"

namespace kx::typedefs {

using namespace compiler;

void compile_script(ObThis* s, const ClassPlace& type, uint16_t prototype, const std::u16string& text) {
  NameTable names;
  Errors errors;
  Arena arena;
  GroupModel model(s, *type.group, names, arena);
  model.set_self(type);
  const OB_PROTOTYPE& p = type.entry->prototypes[prototype];
  Routine& routine = *ob_fetch_routine(*type.entry, p.routine);
  Parser parser(names, errors, arena, text, 1);
  CodeWriter code(model, names, arena, errors, routine, type.group->constants);
  const Target& target = *model.target({type, &p, prototype, p.slot});
  // An event's text is parsed as bare statements, other text as a whole script; if that gives
  // null, no code is written.
  if (p.is_event()) code.body(parser.statements(), target.result);
  else if (const Script* script = parser.script(true)) code.script(*script, target.arguments, target.result, 0);
  routine.source = to_utf8(text);
  // Checked last, so the routine already holds the new source when this throws. Only the first
  // error is reported.
  if (!errors.items.empty()) throw std::runtime_error(to_utf8(errors.items[0].text) + "\n" + routine.source);
}

}  // namespace kx::typedefs
