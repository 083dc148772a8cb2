// Loading the Ravelin engine: data stores, grids and reports.
#include "runtime/model/ravelin.h"

#include <dlfcn.h>

#include <atomic>

#include "platform/library/modules.h"
#include "platform/text/text.h"

namespace kx {

std::u16string RavelinProblem::text() const { return format_text(u"line %d, column %d: %s", line, column, reason); }

RavelinEngine* FN_ZQBindEngine() {
  static std::atomic<RavelinEngine*> bound;
  if (RavelinEngine* engine = bound) return engine;
  void* const library = load_own_library("libkxzqe100.so");
  void* const entry = library ? dlsym(library, "kx_ravelin_engine") : nullptr;
  if (!entry) return nullptr;
  const auto get_engine = reinterpret_cast<RavelinEngine* (*)()>(entry);
  RavelinEngine* const engine = get_engine();  // the same one each time, so two threads may come here at once
  bound = engine;
  return engine;
}

}  // namespace kx
