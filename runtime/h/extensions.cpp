// Loading the library that runs extensions.
#include "runtime/h/extensions.h"

#include "platform/library/modules.h"
#include "runtime/h/error.h"

namespace kx {

bool rt_call_extension(ObThis* s, const ExtensionRoutine& routine, OB_OBJECT_BASE* object,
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

void ob_watch_object(OBDATA& place, OB_OBJECT_BASE& object) {
  place = node_object(&object, no_class, no_group);
  place.mark = mark_watcher;
  object.holders.add({&place, false, false});
}

void ob_stop_watching(OBDATA& place) {
  OB_OBJECT_BASE* const watched = std::exchange(place.object, nullptr);
  if (watched) watched->holders.remove(&place);
}

bool ob_has_unlisted_holders(const OB_OBJECT_BASE& object, const HolderList& listed) {
  int32_t count = 0;
  listed.each([&count](const Holder& h) { count += h.counted || h.inside || h.place->mark != mark_watcher; });
  return object.holder_count > count;
}

}  // namespace kx

// The runtime tells its version as an extension does.
extern "C" uint32_t KXX_GetVersion() { return 0x10A00; }
