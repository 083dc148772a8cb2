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

// Where the library that has this address is loaded.
const void* base_of(const void* address) {
  Dl_info info;
  if (!address || !dladdr(address, &info)) return nullptr;
  return info.dli_fbase;
}

// The modules that are open in this process, so that all sessions share them.
struct OBExtensionModuleRegistry {
  std::mutex mutex;
  std::map<const void*, std::weak_ptr<OBExtensionModule>> by_base;
};

OBExtensionModuleRegistry& registry() {
  static auto& all = *new OBExtensionModuleRegistry;  // threads may outlive static objects
  return all;
}

// Looks for the path that the class names, from the folder of the library that has the class. Looks then for the file
// in that folder, and last wherever external functions are sought. The current folder is never searched by accident.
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

// Looking for an entry point also finds functions of the libraries that a module links, such as the runtime's own
// KXX_GetVersion. So the first entry point that is found says which library is meant, and all others have to lie in
// that library.
OBExtensionModule::OBExtensionModule(std::shared_ptr<Module> library) : library_(std::move(library)) {
  const auto bind = [this]<class Entry>(Entry*& entry, std::string_view name, bool may_be_first = true) {
    void* const address = library_->find(name);
    if (!base && may_be_first) base = base_of(address);
    if (base && base_of(address) == base) entry = reinterpret_cast<Entry*>(address);
  };
  bind(description, "KXX_GetDescription");
  bind(create_non_visual, "KXX_CreateNonVisualObject");
  bind(create_visual, "KXX_CreateVisualObject");
  bind(invoke_global, "KXX_InvokeGlobalFunction");
  bind(draw, "KXX_DrawVisualObject");
  bind(notify, "KXX_Notify");
  decltype(&KXX_GetVersion) version = nullptr;
  // The runtime has a function of this name, too, so it doesn't show which library is meant.
  bind(version, "KXX_GetVersion", /*may_be_first=*/false);
  if (version) run_without_session([&] { wide = version() > 0xFFFF; });  // modules for UTF-16 have higher numbers
}

// The same file under two names is one module.
std::shared_ptr<OBExtensionModule> open_module(std::u16string_view path, std::string* why) {
  std::shared_ptr<Module> library = load_module(path, why);
  if (!library) return nullptr;
  auto module = std::make_shared<OBExtensionModule>(std::move(library));
  if (!module->base) return module;  // no extension, so no session will use it
  const std::lock_guard lock(registry().mutex);
  std::weak_ptr<OBExtensionModule>& known = registry().by_base[module->base];
  if (auto earlier = known.lock()) return earlier;
  known = module;
  return module;
}

std::shared_ptr<OBExtensionModule> module_at(const void* address) {
  const void* const base = base_of(address);
  const std::lock_guard lock(registry().mutex);
  const auto found = registry().by_base.find(base);
  return found == registry().by_base.end() ? nullptr : found->second.lock();
}

// A module that can't be loaded is tried again the next time.
Context::ModuleInUse* module_of(Context& context, const ExtensionRoutine& routine) {
  const std::u16string_view name = routine.group->types.names.text(routine.prototype->library);
  if (context.s->restrictions) {
    rt_error(context.s, err_secured, prototype_name(*routine.group, *routine.prototype));
    return nullptr;
  }
  context.groups.insert(context.s->group_table[routine.group->id].share);  // keeps the group loaded during the call
  const auto known = context.modules.find(name);
  if (known != context.modules.end()) return &known->second;
  std::shared_ptr<OBExtensionModule> module = find_module(context.s, *routine.group, name);
  if (!module) {
    rt_error(context.s, err_external_library, name);
    return nullptr;
  }
  Context::ModuleInUse& used = context.modules[std::u16string(name)];
  used.module = std::move(module);
  return &used;
}

// Two names may lead to one module, which hears of a session only once.
bool introduce_session(Context& context, Context::ModuleInUse& used, std::u16string_view name) {
  if (!used.module->notify) return true;
  for (const auto& [other_name, other] : context.modules)
    if (other.module == used.module && other.told) return true;
  used.told = true;  // before the call, in which a script may use the module again
  NativeCall call(context, used.module->wide, /*group=*/nullptr);
  const bool returned = call.run([&] { used.module->notify(call.session(), KXN_SESSION_BEGINS); });
  if (returned && call.mistake.empty()) return true;
  used.told = false;
  report(context.s, err_extension_loading, call, name, /*type=*/{}, /*routine=*/{});
  return false;
}

// `native` is emptied before Destroy is called, which may run scripts that look for the native object.
bool destroy_now(Context& context, NativeObject& native) {
  const NativeObject last = std::exchange(native, {});
  return NativeCall(context, last.module->wide, /*group=*/nullptr).run([&] { last.object->Destroy(); });
}

void destroy_orphans(Context& context) {
  for (NativeObject native : context.handles.take_orphans()) destroy_now(context, native);
}

// No script is left that could hear of a failure, so it is printed.
void leave_modules(Context& context) {
  context.handles.orphan_all();
  destroy_orphans(context);
  for (auto& [name, used] : context.modules) {
    if (!used.told) continue;
    used.told = false;
    const OBExtensionModule& module = *used.module;
    NativeCall call(context, module.wide, /*group=*/nullptr);
    const bool returned = call.run([&] { module.notify(call.session(), KXN_SESSION_ENDS); });
    if (returned) continue;
    std::fprintf(stderr, "%s: %s\n", to_utf8(message_text(err_extension_unloading)).c_str(), to_utf8(name).c_str());
  }
}

// A fault or exception ends the foreign code, not the program. But the exception by which the system cancels a thread
// has to travel on.
bool run_without_session(const std::function<void()>& foreign) {
  // run_guarded() is made for C: it takes a plain function, and hands it one pointer.
  const auto run = [](void* given) {
    const auto& function = *static_cast<const std::function<void()>*>(given);
    function();
  };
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
