// Loading the library that runs extensions, and watching objects.
#include "runtime/model/extensions.h"

#include <atomic>
#include <utility>

#include "platform/library/modules.h"
#include "runtime/model/error.h"

namespace kx {

bool call_extension(ObThis* s, const ExtensionRoutine& routine, OB_OBJECT_BASE* object,
                    std::span<OT_EXPR_STACK_SLOT> arguments, OT_EXPR_STACK_SLOT& result) {
  static std::atomic<ExtensionCall*> bound;
  ExtensionCall* call = bound.load(std::memory_order_acquire);
  if (!call) [[unlikely]] {
    constexpr std::u16string_view library = u"libkxextension.so";
    call = reinterpret_cast<ExtensionCall*>(lasting_function(library, "kx_call_extension"));
    bound = call;
    if (!call) {
      rt_error(s, err_external_library, missing_library(library));
      return false;
    }
  }
  return call(s, routine, object, arguments, result);
}

// A watched object lists the place among its holders, and so empties it when it dies.
void watch_object(OBDATA& place, OB_OBJECT_BASE& object) {
  place = node_object(&object, no_class, no_group);
  object.holders.add({&place, Holder::watcher});
}

void stop_watching(OBDATA& place) {
  OB_OBJECT_BASE* const watched = std::exchange(place.object, nullptr);
  if (watched) watched->holders.remove(&place);
}

bool has_unlisted_holders(const OB_OBJECT_BASE& object, const HolderList& listed) {
  int32_t holders = 0;
  listed.each([&holders](const Holder& one) {
    if (one.kind != Holder::watcher) ++holders;  // holder_count leaves them out, too
  });
  return object.holder_count > holders;
}

}  // namespace kx

// The runtime tells its version as an extension does: KX_VERSION of include/kx/extension.h.
extern "C" uint32_t KXX_GetVersion() { return 0x10A00; }
