#include "runtime/build/definitions.h"

#include "platform/library/library.h"
#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/h/hooks.h"
#include "runtime/h/pipelines.h"
#include "runtime/objmgr/groups/entries.h"

namespace kx {
namespace {

bool check_pipeline(ObThis* s, const ObjectSource& source) {
  const auto check =
      reinterpret_cast<decltype(&kx_check_pipeline)>(lasting_function(u"kxpipeline", "kx_check_pipeline"));
  PipelineProblem problem{.reason = u"libkxpipeline.so, which reads pipelines, can't be loaded"};
  if (check && check(source.text, problem)) return true;
  const std::u16string text = check ? format_text(u"column %d: %s", problem.column, problem.reason) : problem.reason;
  hooks.compiler->report(s, {.file = source.source, .line = problem.line, .text = text});
  return false;
}

}  // namespace

bool ob_is_definition(std::u16string_view source) {
  return !object_name(source).empty() && same_name(source.substr(object_name(source).size()), u".srp");
}

bool ob_check_definitions(ObThis* s, std::span<const ObjectSource> sources) {
  bool all = true;
  for (const ObjectSource& source : sources) all &= check_pipeline(s, source);
  return all;
}

// A pipeline has no compiled form: it is read when it runs.
void ob_write_definition(Library& library, const ObjectSource& source) {
  library.write(to_lower(source.source), std::as_bytes(std::span(source.text)));
}

}  // namespace kx
