// Finds the native functions behind the built-in classes by library and alias.
#include <algorithm>
#include <iterator>
#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/library/modules.h"
#include "platform/text/text.h"
#include "runtime/engine/debug/remote_debug.h"
#include "runtime/h/error.h"
#include "runtime/typedef/typedef.h"

namespace kx {

// Natives that don't exist yet have the address 0.
#define NATIVE(name) [[gnu::weak]] int32_t name(ObThis*, uint32_t);
#include "runtime/typedef/natives.inc"
#undef NATIVE

namespace {

struct Native {
  const char* name;
  NativeFunction function;
};

const Native natives[] = {
#define NATIVE(name) {#name, name},
#include "runtime/typedef/natives.inc"
#undef NATIVE
};

NativeFunction find_own(const std::string& alias) {
  const auto name = [](const Native& n) { return std::string_view(n.name); };
  const Native* found = std::ranges::lower_bound(natives, alias, {}, name);
  return found != std::end(natives) && found->name == alias ? found->function : find_remote_debug_native(alias);
}

}  // namespace

NativeFunction find_native(std::u16string_view library, std::u16string_view alias) {
  const std::string name = to_utf8(alias);
  if (same_name(library, builtin_library)) return find_own(name);
  std::shared_ptr<Module> module = load_module(library);
  if (!module) return nullptr;
  // The sibling libraries define their natives as this one does: int32_t kx::NAME(ObThis*, uint32_t).
  void* found = module->find("_ZN2kx" + std::to_string(name.size()) + name + "EPNS_6ObThisEj");
  if (!found) found = module->find(name);
  if (found) keep_loaded(module);
  return reinterpret_cast<NativeFunction>(found);
}

NativeFunction ot_get_dll_funcptr_by_name(ObThis* s, std::u16string_view library, std::u16string_view alias) {
  if (const NativeFunction function = find_native(library, alias)) return function;
  if (same_name(library, builtin_library) || load_module(library)) rt_error(s, err_external_call, alias);
  else rt_error(s, err_external_library, library);
  return nullptr;
}

}  // namespace kx
