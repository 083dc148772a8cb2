// The functions that others call in the compiler (compiler.h), and the errors that it has found for each session.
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

// What the compiles of a session have reported so far.
struct Context {
  std::vector<CompileError> errors;
  std::vector<std::u16string> about;  // for each error, the name that it is about; or ""
  std::set<std::u16string> lost;      // names that couldn't be declared because of an error
  std::set<std::tuple<std::u16string, std::u16string, uint32_t, std::u16string>> seen;  // library, file, line and text
  std::u16string file;                                                                  // the file being compiled
  std::u16string library;                                                               // which gets that file
  std::vector<CompileError> told;  // the latest answer of cm_errors
};

// A session's errors stay until cm_free_error_list() is called.
std::unordered_map<ObThis*, Context> contexts;

// Adds the errors of one file. Some parts of a file are read twice, such as the header of a script, but each error is
// kept once.
void keep_errors(Context& context, Errors& errors) {
  std::ranges::stable_sort(errors.items, {}, &Errors::Item::line);
  for (Errors::Item& e : errors.items) {
    if (!context.seen.emplace(context.library, context.file, e.line, e.text).second) continue;
    context.errors.push_back({context.library, context.file, e.line, /*number=*/0, e.warning, std::move(e.text)});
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
  contexts[session].library = ob_get_group_lib(session, group);
  contexts[session].file = file;
  NameTable names;
  Errors errors;
  const std::u16string_view object = file.substr(0, file.rfind(u'.'));  // n_order.sru has the object n_order
  GroupCompiler compiler(session, *data, names, errors, object, text, blocks);
  const bool declared = compiler.declare();
  // Declarations and scripts both add names, and check_room() reports an error when a table of names is full.
  if (compiler.check_room() && pass != CompilePass::declarations) {
    compiler.scripts();
    compiler.check_room();
  }
  // The pass for declarations succeeds in spite of errors, if other files can refer to the object.
  const bool ok = declared && (pass == CompilePass::declarations || errors.count() == 0);
  keep_errors(contexts[session], errors);
  // A name that this pass can't declare may still be declared by the next pass.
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
  CompileError error{
      .library = context.library, .file = context.file, .number = message, .warning = message == compile_not_declared};
  for (const auto& known : texts)
    if (known.number == message) error.text = format_text(known.text, argument);
  context.errors.push_back(std::move(error));
  context.about.emplace_back();
}

void cm_report_error(ObThis* session, CompileError error) {
  std::lock_guard lock(cm_compile_lock());
  Context& context = contexts[session];
  context.errors.push_back(std::move(error));
  context.about.emplace_back();
}

// An error about a name that couldn't be declared only follows from the error in its declaration, so it is left out. If
// that leaves no error at all, the errors follow from each other in a ring, and all of them are told.
const std::vector<CompileError>& cm_errors(ObThis* session) {
  std::lock_guard lock(cm_compile_lock());
  Context& context = contexts[session];
  context.told.clear();
  for (size_t i = 0; i < context.errors.size(); ++i)
    if (!context.lost.contains(context.about[i])) context.told.push_back(context.errors[i]);
  const bool only_warnings = std::ranges::all_of(context.told, &CompileError::warning);
  if (!only_warnings) return context.told;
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

// The runtime finds the compiler as soon as its library is loaded, which initializes `offered`.
namespace {
const CompilerEntries entries = {cm_compile_lock,        cm_split_bundle,   scn_source,       cm_src_block_compile,
                                 cm_evaluate_expression, cm_compiler_error, cm_errors,        cm_free_error_list,
                                 cm_is_word_reserved,    cm_report_error,   cm_gen_exe_setup, cm_gen_group_code,
                                 cm_gen_finish_up};
[[maybe_unused]] const CompilerEntries* const offered = hooks.compiler = &entries;
}  // namespace

}  // namespace kx
