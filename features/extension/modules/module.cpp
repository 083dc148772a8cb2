// Finding and loading modules, and telling them of sessions.
#include "features/extension/modules/module.h"

#include <cxxabi.h>
#include <dlfcn.h>

#include <algorithm>
#include <filesystem>

#include "platform/file/paths.h"
#include "platform/library/modules.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/values/guard.h"

namespace kx::extension {
namespace {

const void* base_of(const void* address) {
  Dl_info info;
  return address && dladdr(address, &info) ? info.dli_fbase : nullptr;
}

struct OBExtensionModuleRegistry {
  std::mutex mutex;
  std::map<const void*, std::weak_ptr<OBExtensionModule>> by_base;
};

OBExtensionModuleRegistry& registry() {
  static auto& all = *new OBExtensionModuleRegistry;  // threads may outlive static objects
  return all;
}

// As it is named, but from the folder of the library that has the class; then in that folder; then wherever external
// functions are sought. Never in the current folder by accident.
std::shared_ptr<OBExtensionModule> find_module(ObThis* s, const OB_GROUP_DATA& group, std::u16string_view name) {
  namespace fs = std::filesystem;
  std::error_code ignored;
  const fs::path folder = fs::absolute(native_path(ob_get_group_lib(s, group.id)), ignored).parent_path();
  std::string text = to_utf8(name);
  std::ranges::replace(text, '\\', '/');
  const fs::path named = text;
  for (const fs::path& path : {folder / named, folder / named.filename(), named.filename()})
    if (auto module = open_module(to_utf16(path.string()))) return module;
  return nullptr;
}

}  // namespace

// Looking for a name also finds those of the libraries that a module links, such as the runtime's own version.
OBExtensionModule::OBExtensionModule(std::shared_ptr<Module> library) : library_(std::move(library)) {
  const auto bind = [this]<class Entry>(Entry*& entry, std::string_view name, bool decides = true) {
    void* const address = library_->find(name);
    if (!base && decides) base = base_of(address);
    if (base && base_of(address) == base) entry = reinterpret_cast<Entry*>(address);
  };
  bind(description, "KXX_GetDescription");
  bind(create_non_visual, "KXX_CreateNonVisualObject");
  bind(create_visual, "KXX_CreateVisualObject");
  bind(invoke_global, "KXX_InvokeGlobalFunction");
  bind(draw, "KXX_DrawVisualObject");
  bind(notify, "KXX_Notify");
  decltype(&KXX_GetVersion) version = nullptr;
  bind(version, "KXX_GetVersion", false);
  if (version) run_without_session([&] { wide = version() > 0xFFFF; });
}

std::shared_ptr<OBExtensionModule> open_module(std::u16string_view path, std::string* why) {
  std::shared_ptr<Module> library = load_module(path, why);
  if (!library) return nullptr;
  auto module = std::make_shared<OBExtensionModule>(std::move(library));
  if (!module->base) return module;
  const std::lock_guard lock(registry().mutex);
  std::weak_ptr<OBExtensionModule>& known = registry().by_base[module->base];
  if (auto other = known.lock()) return other;
  known = module;
  return module;
}

std::shared_ptr<OBExtensionModule> module_at(const void* address) {
  const void* const base = base_of(address);
  const std::lock_guard lock(registry().mutex);
  const auto found = registry().by_base.find(base);
  return found == registry().by_base.end() ? nullptr : found->second.lock();
}

// One that can't be loaded is tried again the next time.
Context::ModuleInUse* module_of(Context& c, const ExtensionRoutine& routine) {
  const std::u16string_view name = routine.group->types.names.text(routine.prototype->library);
  if (c.s->restrictions) {
    rt_error(c.s, err_secured, prototype_name(*routine.group, *routine.prototype));
    return nullptr;
  }
  c.groups.insert(c.s->group_table[routine.group->id].share);
  if (const auto known = c.modules.find(name); known != c.modules.end()) return &known->second;
  std::shared_ptr<OBExtensionModule> module = find_module(c.s, *routine.group, name);
  if (!module) {
    rt_error(c.s, err_external_library, name);
    return nullptr;
  }
  return &(c.modules[std::u16string(name)] = {std::move(module)});
}

// Two names may lead to one module, which hears of a session only once.
bool introduce_session(Context& c, Context::ModuleInUse& used, std::u16string_view name) {
  const auto is_told = [&used](const auto& other) { return other.second.module == used.module && other.second.told; };
  if (!used.module->notify || used.told || std::ranges::any_of(c.modules, is_told)) return true;
  used.told = true;
  NativeCall call(c, used.module->wide, nullptr);
  if (call.run([&] { used.module->notify(call.session(), KXN_SESSION_BEGINS); }) && call.mistake.empty()) return true;
  used.told = false;
  report(c.s, err_extension_loading, call, name, {}, {});
  return false;
}

bool destroy_now(Context& c, NativeObject& native) {
  const NativeObject last = std::exchange(native, {});
  return NativeCall(c, last.module->wide, nullptr).run([&] { last.object->Destroy(); });
}

void destroy_orphans(Context& c, bool all) {
  for (const NativeObject& native : c.handles.take_orphans(all))
    NativeCall(c, native.module->wide, nullptr).run([&] { native.object->Destroy(); });
}

// No script is left that could hear of a failure.
void leave_modules(Context& c) {
  destroy_orphans(c, true);
  for (auto& [name, used] : c.modules) {
    if (!std::exchange(used.told, false)) continue;
    NativeCall call(c, used.module->wide, nullptr);
    if (!call.run([&, &used = used] { used.module->notify(call.session(), KXN_SESSION_ENDS); }))
      std::fprintf(stderr, "%s: %s\n", to_utf8(message_text(err_extension_unloading)).c_str(), to_utf8(name).c_str());
  }
}

bool run_without_session(const std::function<void()>& foreign) {
  const auto run = [](void* p) { (*static_cast<const std::function<void()>*>(p))(); };
  try {
    void* const argument = const_cast<std::function<void()>*>(&foreign);
    return run_guarded(rt_get_current_this(), run, argument) == GuardedEnd::returned;
  } catch (const abi::__forced_unwind&) {
    throw;
  } catch (...) {
    return false;
  }
}

}  // namespace kx::extension
