// What the object model takes from automation (features/ole). Most hosts need no automation, so its library isn't
// linked, but looked up when one of its functions is wanted.
#include <dlfcn.h>

#include "features/extension/model/model.h"
#include "platform/library/modules.h"
#include "runtime/model/result_set.h"

namespace kx::model {
namespace {

constexpr char library_name[] = "libkxole.so";

// A function of the library; null when the library or the function is missing.
template <class Function>
Function* entry(void* library, const char* name) {
  if (!library) return nullptr;
  return reinterpret_cast<Function*>(dlsym(library, name));
}

}  // namespace

// A host that uses automation itself has loaded the library, which counts each thread's uses.
void enter_automation() {
  void* const library = dlopen(library_name, RTLD_NOW | RTLD_NOLOAD);  // null unless it is loaded already
  if (const auto init = entry<int32_t()>(library, "KXROI_Init")) init();
  if (library) dlclose(library);
}

KXRESULT new_recordset(ObThis* s, OB_OBJECT_BASE* object, void** out) {
  *out = nullptr;
  if (!result_set_of(s, object)) return fail;
  using Convert = int32_t(ObThis*, OB_OBJECT_BASE*, void**);
  const auto convert = entry<Convert>(load_own_library(library_name), "KXADO_ResultSetToDispatch");
  if (!convert) return fail;
  return convert(s, object, out) >= 0 ? 0 : fail;
}

}  // namespace kx::model
