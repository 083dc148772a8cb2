// The entries of the compiler, and the errors of a session's compiles.
#include <unordered_map>

#include "compiler/compiler.h"
#include "compiler/declare.h"
#include "runtime/h/hooks.h"

namespace kx {

using namespace compiler;

namespace {

struct Context {
  std::vector<CompileError> errors;
  std::u16string file;                      // being compiled
};

// Sessions are told apart by address only; a session's errors stay until they are freed.
Context& context(ObThis* session) {
  static std::unordered_map<ObThis*, Context> all;
  return all[session];
}

void keep_errors(ObThis* session, std::u16string_view file, Errors& errors) {
  std::stable_sort(errors.items.begin(), errors.items.end(),
                   [](const Errors::Item& a, const Errors::Item& b) { return a.line < b.line; });
  for (Errors::Item& e : errors.items)
    context(session).errors.push_back({std::u16string(file), e.line, 0, e.warning, std::move(e.text)});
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
  context(session).file = file;
  NameTable names;
  Errors errors;
  GroupCompiler compiler(session, *data, names, errors, file.substr(0, file.rfind(u'.')), text, blocks);
  const bool declared = compiler.declare(pass != CompilePass::declarations);
  if (declared && pass == CompilePass::declarations) return 1;       // its other errors are told by the last pass
  if (declared) compiler.scripts();
  const bool ok = declared && errors.count() == 0;
  keep_errors(session, file, errors);
  return ok;
}

void cm_compiler_error(ObThis* session, uint32_t message, std::u16string_view argument) {
  std::lock_guard lock(cm_compile_lock());
  static const struct { uint32_t number; const char16_t* text; } texts[] = {
      {compile_overflow, u"there is no room for another object"},
      {compile_no_file, u"'%s' can't be opened, read or written"},
      {compile_no_scan, u"the source of '%s' can't be read"},
      {compile_reference_argument, u"'%s' is passed by reference and has no value before it runs"},
      {compile_not_declared, u"'%s' is declared by no ancestor"}};
  CompileError e{context(session).file, 0, message, message == compile_not_declared, {}};
  for (const auto& t : texts)
    if (t.number == message) e.text = format_text(t.text, argument);
  context(session).errors.push_back(std::move(e));
}

const std::vector<CompileError>& cm_errors(ObThis* session) {
  std::lock_guard lock(cm_compile_lock());
  return context(session).errors;
}

void cm_free_error_list(ObThis* session) {
  std::lock_guard lock(cm_compile_lock());
  context(session).errors.clear();
}

// The runtime finds the compiler here as soon as its library is loaded.
namespace {
const CompilerEntries entries = {cm_compile_lock, cm_split_bundle, scn_source, cm_src_block_compile,
                                 cm_evaluate_expression, cm_compiler_error, cm_errors, cm_free_error_list,
                                 cm_is_word_reserved};
[[maybe_unused]] const bool offered = (hooks.compiler = &entries, true);
}  // namespace

}  // namespace kx
