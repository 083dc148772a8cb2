// Expressions that a debugger asks for while a script is stopped.
#include "compiler/compiler.h"
#include "compiler/declare/declare.h"
#include "runtime/engine/engine.h"

namespace kx {

using namespace compiler;

int32_t cm_evaluate_expression(ObThis* session, std::u16string_view text, OBDATA& result) {
  std::lock_guard lock(compile_lock());
  const std::optional<CodePlace> place = code_place(session);
  if (!place || !place->group || !place->type) return 0;
  NameTable names;
  Arena arena;
  Errors errors;
  GroupModel model(session, *place->group, names, arena);
  model.set_self({place->group, place->type});
  std::vector<Local> variables;
  const SymbolTable& table = place->type->routines[place->routine].locals;
  for (uint16_t i = 0; i < table.entries.size(); ++i) {
    const LookupEntry& entry = table.entries[i];
    if (!entry.in_use()) continue;
    Local variable;
    variable.name = names.name_of(table.name(i));
    variable.type = model.variable_type(*place->group, table, entry);
    variable.index = i;
    variable.reference = entry.node.is_reference();
    variables.push_back(variable);
  }

  // The expression is compiled into a routine of its own, which knows the variables of the stopped one.
  Expr* expression = Parser(names, errors, arena, text, /*first_line=*/1).single_expression();
  Routine code;
  std::optional<OBDATA> value;
  if (expression &&
      CodeWriter(model, names, arena, errors, code, place->group->constants).expression(expression, variables)) {
    std::u16string failure;
    value = ot_eval_expr(session, place->group, code, &failure);
    if (!value) errors.add(1, u"%s", failure.empty() ? u"the expression has failed" : failure);
  }
  replace_compile_errors(session, errors);  // from now on, last_compile_errors() tells those of this expression
  if (value) result = *value;
  return value.has_value();
}

}  // namespace kx
