// The entries of the compiler, and the errors of a session's compiles.
#include <algorithm>
#include <set>
#include <unordered_map>

#include "compiler/compiler.h"
#include "compiler/declare/declare.h"
#include "compiler/generate/build.h"
#include "runtime/h/hooks.h"

namespace kx {

using namespace compiler;

namespace {

struct Context {
  std::vector<CompileError> errors;
  std::vector<std::u16string> about;  // for each error
  std::set<std::u16string> lost;
  std::set<std::tuple<std::u16string, uint32_t, std::u16string>> seen;
  std::u16string file;  // being compiled
  std::vector<CompileError> told;
};

// Sessions are told apart by address only; a session's errors stay until they are freed.
std::unordered_map<ObThis*, Context> contexts;

// What is read twice, such as the header of a script, is told once.
void keep_errors(Context& context, Errors& errors) {
  std::ranges::stable_sort(errors.items, {}, &Errors::Item::line);
  for (Errors::Item& e : errors.items) {
    if (!context.seen.emplace(context.file, e.line, e.text).second) continue;
    context.errors.push_back({context.file, e.line, 0, e.warning, std::move(e.text)});
    context.about.push_back(std::move(e.about));
  }
}

}  // namespace

std::recursive_mutex& cm_compile_lock() {
  static std::recursive_mutex lock;
  return lock;
}

int32_t cm_src_block_compile(ObThis* session, uint16_t group, std::u16string_view file, std::u16string_view text,
                             std::span<const SourceBlock> blocks, CompilePass pass) {
  std::lock_guard lock(cm_compile_lock());
  OB_GROUP_DATA* data = ob_group_data_srch(session, group);
  if (!data) return 0;
  contexts[session].file = file;
  NameTable names;
  Errors errors;
  GroupCompiler compiler(session, *data, names, errors, file.substr(0, file.rfind(u'.')), text, blocks);
  const bool declared = compiler.declare();
  if (compiler.check_room() && pass != CompilePass::declarations) {
    compiler.scripts();
    compiler.check_room();
  }
  const bool ok = declared && (pass == CompilePass::declarations || errors.count() == 0);
  keep_errors(contexts[session], errors);
  if (pass != CompilePass::declarations) contexts[session].lost.insert(errors.lost.begin(), errors.lost.end());
  return ok;
}

void cm_compiler_error(ObThis* session, uint32_t message, std::u16string_view argument) {
  std::lock_guard lock(cm_compile_lock());
  static const struct {
    uint32_t number;
    const char16_t* text;
  } texts[] = {{compile_overflow, u"there is no room for another object"},
               {compile_no_file, u"'%s' can't be opened, read or written"},
               {compile_no_scan, u"the source of '%s' can't be read"},
               {compile_reference_argument, u"'%s' is passed by reference and has no value before it runs"},
               {compile_not_declared, u"'%s' is declared by no ancestor"}};
  Context& context = contexts[session];
  CompileError e{context.file, 0, message, message == compile_not_declared, {}};
  for (const auto& t : texts)
    if (t.number == message) e.text = format_text(t.text, argument);
  context.errors.push_back(std::move(e));
  context.about.emplace_back();
}

void cm_report_error(ObThis* session, CompileError error) {
  std::lock_guard lock(cm_compile_lock());
  Context& context = contexts[session];
  context.errors.push_back(std::move(error));
  context.about.emplace_back();
}

// Where every error follows from another, they form a ring.
const std::vector<CompileError>& cm_errors(ObThis* session) {
  std::lock_guard lock(cm_compile_lock());
  Context& context = contexts[session];
  context.told.clear();
  for (size_t i = 0; i < context.errors.size(); ++i)
    if (!context.lost.contains(context.about[i])) context.told.push_back(context.errors[i]);
  if (!std::ranges::all_of(context.told, &CompileError::warning)) return context.told;
  context.told = context.errors;
  for (size_t i = 0; i < context.errors.size(); ++i)
    if (context.lost.contains(context.about[i])) context.told[i].text += u": its declaration depends on this one";
  return context.told;
}

void cm_replace_errors(ObThis* session, Errors& errors) {
  std::lock_guard lock(cm_compile_lock());
  contexts.erase(session);
  if (errors.count()) keep_errors(contexts[session], errors);
}

void cm_free_error_list(ObThis* session) {
  std::lock_guard lock(cm_compile_lock());
  contexts.erase(session);
}

// The runtime finds the compiler here as soon as its library is loaded.
namespace {
const CompilerEntries entries = {cm_compile_lock,        cm_split_bundle,   scn_source,       cm_src_block_compile,
                                 cm_evaluate_expression, cm_compiler_error, cm_errors,        cm_free_error_list,
                                 cm_is_word_reserved,    cm_report_error,   cm_gen_exe_setup, cm_gen_group_code,
                                 cm_gen_finish_up};
[[maybe_unused]] const CompilerEntries* const offered = hooks.compiler = &entries;
}  // namespace

}  // namespace kx
