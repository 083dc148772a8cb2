#include "runtime/build/definitions.h"

#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/model/hooks.h"
#include "runtime/model/pipelines.h"
#include "runtime/model/ravelin.h"
#include "runtime/objmgr/groups/entries.h"

namespace kx {
namespace {

// The library that will read the pipeline checks it. A mistake goes into the compiler's list of errors.
bool check_pipeline(ObThis* s, const ObjectSource& source) {
  const auto check =
      reinterpret_cast<decltype(&kx_check_pipeline)>(lasting_function(u"kxpipeline", "kx_check_pipeline"));
  PipelineProblem problem{.reason = u"libkxpipeline.so, which reads pipelines, can't be loaded"};
  if (check && check(source.text, problem)) return true;
  const std::u16string text = check ? format_text(u"column %d: %s", problem.column, problem.reason) : problem.reason;
  hooks.compiler->report(s, {.library = source.library, .file = source.source, .line = problem.line, .text = text});
  return false;
}

bool is_data_object(std::u16string_view source) { return same_name(entry_extension(source), u".srd"); }

bool check_data_object(ObThis* s, const ObjectSource& source) {
  RavelinEngine* const engine = FN_ZQBindEngine();  // the engine of data stores; this loads its library
  if (!engine) {
    const std::u16string text = u"libkxzqe100.so, which reads definitions, can't be loaded";
    hooks.compiler->report(s, {.library = source.library, .file = source.source, .line = 1, .text = text});
    return false;
  }
  const std::optional<RavelinProblem> problem = engine->check(s, source.text);
  if (!problem) return true;
  const std::u16string text = format_text(u"column %d: %s", problem->column, problem->reason);
  hooks.compiler->report(s, {.library = source.library, .file = source.source, .line = problem->line, .text = text});
  return false;
}

}  // namespace

bool is_definition(std::u16string_view source) {
  if (object_name(source).empty()) return false;
  const std::u16string_view extension = source.substr(object_name(source).size());
  return same_name(extension, u".srp") || same_name(extension, u".srd");
}

bool check_definitions(ObThis* s, std::span<const ObjectSource> sources, bool scripts_compiled) {
  bool all = true;
  for (const ObjectSource& source : sources) {
    if (!is_data_object(source.source)) all &= check_pipeline(s, source);
    else if (scripts_compiled) all &= check_data_object(s, source);
  }
  return all;
}

// A pipeline has no compiled form: its source is read when it runs. The definition of a data store gets a compiled form
// from the engine that has checked it.
void write_group_definition(ObThis* s, Library& library, const ObjectSource& source, const Dependents& dependents) {
  library.write(to_lower(source.source), std::as_bytes(std::span(source.text)));
  if (!is_data_object(source.source)) return;
  const std::u16string entry = ob_get_qualified_name(to_lower(object_name(source.source)), kind_data_object);
  const std::vector<std::byte> compiled = FN_ZQBindEngine()->entry_for(source.text);
  std::vector<std::u16string> functions;
  for (const std::u16string& name : FN_ZQBindEngine()->names_used(s, compiled))
    if (name.ends_with(u".fun")) functions.emplace_back(object_name(name));
  library.write(entry, compiled, dependents.uses_of(functions));
}

}  // namespace kx
