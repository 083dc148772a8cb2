#include "runtime/build/compile.h"

#include <dlfcn.h>

#include <algorithm>
#include <filesystem>
#include <memory>
#include <vector>

#include "platform/file/paths.h"
#include "platform/library/library.h"
#include "platform/text/text.h"
#include "runtime/classes/groups.h"
#include "runtime/h/hooks.h"
#include "runtime/objmgr/entries.h"
#include "runtime/objmgr/group_loader.h"
#include "runtime/objmgr/loader.h"

namespace kx {

// It stands beside this library, wherever the program is, and fills in the hook when it is loaded.
const CompilerEntries* ob_load_compiler() {
  [[maybe_unused]] static void* const library = hooks.compiler ? nullptr : ::dlopen("libkxcmp100.so", RTLD_LAZY);
  return hooks.compiler;
}

std::u16string ob_compiled_entry_name(std::u16string_view source) {
  for (const std::u16string_view entry : {u".apl", u".fun", u".men", u".str", u".udo", u".win", u".xxy"})
    if (same_name(entry_extension(source), ob_src_entry_name(entry)))
      return std::u16string(object_name(source)).append(entry);
  return {};
}

namespace {

class Compilation {
 public:
  Compilation(ObThis* s, std::span<const ObjectSource> sources) : s_(s), compiler_(*hooks.compiler) {
    for (const ObjectSource& source : sources)
      objects_.push_back({&source, to_lower(ob_compiled_entry_name(source.name)), compiler_.source_blocks(source.text)});
  }
  bool run();
  void save();

 private:
  struct Object {
    const ObjectSource* source;
    std::u16string entry;
    std::vector<SourceBlock> blocks;
    uint16_t group = no_group;
    bool declared = false;
  };

  void choose_application();
  void declare_ancestors_first();
  bool compile(Object&, CompilePass);

  ObThis* const s_;
  const CompilerEntries& compiler_;
  std::vector<Object> objects_;
  std::vector<std::shared_ptr<OB_GROUP_DATA>> outdated_;  // others may refer to them until they are compiled again
};

// Its global variables are known everywhere.
void Compilation::choose_application() {
  for (const Object& object : objects_)
    if (object.entry.ends_with(u".apl")) return ob_set_default_appl(s_, object.source->library, object_name(object.entry));
  if (!s_->liblist->appl_entry.empty()) return;
  const std::vector<std::u16string> names = ob_get_objnames_of_class(s_, kind_application);
  if (!names.empty()) ob_set_default_appl(s_, {}, names.front());
}

bool Compilation::compile(Object& object, CompilePass pass) {
  const uint16_t known = ob_find_group_id(s_, object.source->library, object.entry);
  if (known != no_group) outdated_.push_back(s_->group_table[known].share);
  const OB_GROUP_DATA* group = ob_new_group(s_, object.source->library, object.entry);
  if (!group) return compiler_.error(s_, compile_overflow, {}), false;
  object.group = group->id;
  const std::u16string& text = object.source->text;
  if (compiler_.compile_blocks(s_, object.group, object.source->name, text, object.blocks, pass) == 1) return true;
  ob_remove_group(s_, object.group);
  return false;
}

// An object can only be declared when its ancestors are.
void Compilation::declare_ancestors_first() {
  auto next = objects_.begin();
  for (bool more = true; more;) {
    const auto begin = next;
    for (Object& object : std::span(begin, objects_.end())) object.declared = compile(object, CompilePass::declarations);
    next = std::stable_partition(begin, objects_.end(), [](const Object& object) { return object.declared; });
    more = next != begin && next != objects_.end();
  }
  compiler_.free_error_list(s_);
}

bool Compilation::run() {
  choose_application();
  declare_ancestors_first();
  for (Object& object : objects_)                       // now that all types are known, for the members
    if (object.declared) compile(object, CompilePass::declarations);
  compiler_.free_error_list(s_);
  bool all = true;
  for (Object& object : objects_) all &= compile(object, CompilePass::full);
  return all;
}

std::span<const std::byte> bytes_of(std::u16string_view text) { return std::as_bytes(std::span(text)); }

void Compilation::save() {
  std::vector<std::u16string> libraries;
  for (const Object& object : objects_)
    if (std::ranges::find(libraries, object.source->library) == libraries.end()) libraries.push_back(object.source->library);
  for (const std::u16string& name : libraries) {
    const std::string path = native_path(name);
    if (!std::filesystem::exists(path)) Library::create(path);
    Library library(path, Library::read_write);
    for (const Object& object : objects_) {
      if (object.source->library != name) continue;
      const std::vector<uint8_t> group = write_group(*s_->group_table[object.group].data);
      library.write(object.entry, std::as_bytes(std::span(group)));
      library.write(ob_src_entry_name(object.entry), bytes_of(object.source->text));
    }
    library.commit();
  }
}

}  // namespace

bool ob_compile_sources(ObThis* s, std::span<const ObjectSource> sources) {
  const CompilerEntries* compiler = ob_load_compiler();
  if (!compiler) return false;
  std::lock_guard lock(compiler->lock());
  Compilation compilation(s, sources);
  if (!compilation.run()) return false;
  compilation.save();
  return true;
}

}  // namespace kx
