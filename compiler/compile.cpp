// The functions that others call in the compiler (compiler.h), and the errors that it has found for each session.
#include <algorithm>
#include <map>
#include <set>
#include <unordered_map>

#include "compiler/compiler.h"
#include "compiler/declare/declare.h"
#include "compiler/generate/build.h"
#include "runtime/model/hooks.h"

namespace kx {

using namespace compiler;

namespace {

// What the compiles of a session have reported so far.
struct Context {
  std::vector<CompileError> errors;
  std::vector<std::u16string> about;           // for each error, the name that it is about; or ""
  std::multimap<std::u16string, size_t> lost;  // names that couldn't be declared, each with the error that says why
  // The errors by library, file, line and text.
  std::map<std::tuple<std::u16string, std::u16string, uint32_t, std::u16string>, size_t> seen;
  std::u16string file;             // the file being compiled
  std::u16string library;          // which gets that file
  std::vector<CompileError> told;  // the latest answer of last_compile_errors
};

// A session's errors stay until cm_free_error_list() is called.
std::unordered_map<ObThis*, Context> contexts;

// Adds the errors of one file. Some parts of a file are read twice, such as the header of a script, but each error is
// kept once.
void keep_errors(Context& context, Errors& errors) {
  std::ranges::stable_sort(errors.items, {}, &Errors::Item::line);
  for (Errors::Item& e : errors.items) {
    const auto [known, is_new] =
        context.seen.try_emplace({context.library, context.file, e.line, e.text}, context.errors.size());
    for (std::u16string& name : e.loses) context.lost.emplace(std::move(name), known->second);
    if (!is_new) continue;
    context.errors.push_back({context.library, context.file, e.line, /*number=*/0, e.warning, std::move(e.text)});
    context.about.push_back(std::move(e.about));
  }
}

}  // namespace

std::recursive_mutex& compile_lock() {
  static std::recursive_mutex lock;
  return lock;
}

namespace {

// The names of all sources that are in work at present, which mostly use the same ones.
std::shared_ptr<NameTable> common_names() {
  static std::weak_ptr<NameTable> common;
  std::shared_ptr<NameTable> names = common.lock();
  if (!names) common = names = std::make_shared<NameTable>();
  return names;
}

class Source final : public DeclaredSource {
 public:
  Source(ObThis* session, OB_GROUP_DATA& group, std::u16string_view file, std::u16string_view text,
         std::span<const SourceBlock> blocks)
      : session_(session), library_(ob_get_group_lib(session, group.id)), file_(file),
        compiler_(session, group, *names_, errors_, object_name(file), text, blocks), is_declared_(compiler_.declare()),
        has_room_(compiler_.check_room()) {}

  bool is_declared() const override { return is_declared_; }
  size_t error_count() const override { return errors_.count(); }
  bool write_scripts() override {
    const std::lock_guard lock(compile_lock());
    if (has_room_) {  // the scripts add names, too
      compiler_.write_scripts();
      compiler_.check_room();
    }
    Context& context = contexts[session_];
    context.library = library_;
    context.file = file_;
    keep_errors(context, errors_);
    return is_declared_ && errors_.count() == 0;
  }
  const std::unordered_set<uint16_t>& consulted() const override { return compiler_.model().consulted(); }
  const std::unordered_set<std::u16string>& constants_from() const override {
    return compiler_.model().constants_from();
  }

 private:
  // n_order.sru has the object n_order.
  static std::u16string_view object_name(std::u16string_view file) { return file.substr(0, file.rfind(u'.')); }

  ObThis* const session_;
  const std::u16string library_;
  const std::u16string file_;
  const std::shared_ptr<NameTable> names_ = common_names();
  Errors errors_;
  GroupCompiler compiler_;
  const bool is_declared_;
  const bool has_room_;
};

}  // namespace

std::unique_ptr<DeclaredSource> cm_declare_source(ObThis* session, uint16_t group, std::u16string_view file,
                                                  std::u16string_view text, std::span<const SourceBlock> blocks) {
  const std::lock_guard lock(compile_lock());
  OB_GROUP_DATA* const data = ob_group_data_srch(session, group);
  if (!data) return nullptr;
  return std::make_unique<Source>(session, *data, file, text, blocks);
}

void add_compile_error(ObThis* session, uint32_t message, std::u16string_view argument) {
  std::lock_guard lock(compile_lock());
  static const struct {
    uint32_t number;
    const char16_t* text;
  } texts[] = {{compile_overflow, u"there is no room for another object"},
               {compile_no_file, u"'%s' can't be opened, read or written"},
               {compile_no_scan, u"the source of '%s' can't be read"},
               {compile_reference_argument, u"'%s' is passed by reference and has no value before it runs"},
               {compile_not_declared, u"no ancestor declares '%s'"}};
  Context& context = contexts[session];
  CompileError error{
      .library = context.library, .file = context.file, .number = message, .warning = message == compile_not_declared};
  for (const auto& known : texts)
    if (known.number == message) error.text = format_text(known.text, argument);
  context.errors.push_back(std::move(error));
  context.about.emplace_back();
}

void report_compile_error(ObThis* session, CompileError error) {
  std::lock_guard lock(compile_lock());
  Context& context = contexts[session];
  context.errors.push_back(std::move(error));
  context.about.emplace_back();
}

// Whether the error only follows from itself, through others.
static bool is_in_ring(const Context& context, size_t error) {
  std::set<size_t> reasons;
  for (std::vector<size_t> open{error}; !open.empty();) {
    const auto [first, last] = context.lost.equal_range(context.about[open.back()]);
    open.pop_back();
    for (auto lost = first; lost != last; ++lost)
      if (reasons.insert(lost->second).second) open.push_back(lost->second);
  }
  return reasons.contains(error);
}

// An error about a name that couldn't be declared only follows from the error in its declaration, so it is left out. If
// that leaves no error at all, some errors follow from each other in a ring, and these are told.
const std::vector<CompileError>& last_compile_errors(ObThis* session) {
  std::lock_guard lock(compile_lock());
  Context& context = contexts[session];
  context.told.clear();
  for (size_t i = 0; i < context.errors.size(); ++i)
    if (!context.lost.contains(context.about[i])) context.told.push_back(context.errors[i]);
  const bool only_warnings = std::ranges::all_of(context.told, &CompileError::warning);
  if (!only_warnings) return context.told;
  for (size_t i = 0; i < context.errors.size(); ++i) {
    if (!is_in_ring(context, i)) continue;
    context.told.push_back(context.errors[i]);
    context.told.back().text += u": its declaration depends on this one";
  }
  return context.told;
}

void replace_compile_errors(ObThis* session, Errors& errors) {
  std::lock_guard lock(compile_lock());
  contexts.erase(session);
  if (errors.count()) keep_errors(contexts[session], errors);
}

void cm_free_error_list(ObThis* session) {
  std::lock_guard lock(compile_lock());
  contexts.erase(session);
}

// The runtime finds the compiler as soon as its library is loaded, which initializes `offered`.
namespace {
const CompilerEntries entries = {compile_lock,           split_bundle_text,    scn_source,          cm_declare_source,
                                 cm_evaluate_expression, add_compile_error,    last_compile_errors, cm_free_error_list,
                                 cm_is_word_reserved,    report_compile_error, cm_gen_exe_setup,    cm_gen_group_code,
                                 cm_gen_finish_up};
[[maybe_unused]] const CompilerEntries* const offered = hooks.compiler = &entries;
}  // namespace

}  // namespace kx
