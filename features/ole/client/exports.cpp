// Connections that a host has without an oleobject: the second half of include/kx/automation.h.
#include "features/ole/client/dispatcher.h"
#include "platform/memory/lent.h"

using namespace kx;
using namespace kx::ole;

namespace {

// It may outlive its session, and then does nothing any more.
struct Connection {
  ObThis* session;
  Dispatcher dispatcher;

  int32_t call(const char16_t* name, uint16_t way, std::span<const VARIANT> given, VARIANT* out) {
    const Ref object(dispatcher.object());
    if (!object) return RPC_E_DISCONNECTED;
    if (!name) return E_POINTER;
    std::vector<Variant> arguments;
    for (const VARIANT& one : given) {
      Variant& argument = arguments.emplace_back();
      if (one.vt & VT_BYREF) static_cast<VARIANT&>(argument) = one;  // the component may change what lies there
      else argument = Variant::copy(one);
    }
    Variant result;
    HRESULT outcome = E_UNEXPECTED;
    guarded(session, [&] { outcome = com::invoke(object.get(), name, way, arguments, result); });
    if (out) *out = result.take();
    return outcome;
  }
};

// Never destroyed: a program may end with connections.
LentObjects<KXDispatcher, Connection>& connections() {
  static auto* const all = new LentObjects<KXDispatcher, Connection>;
  return *all;
}

// Null for one that has ended, or whose session the thread can't use.
std::shared_ptr<Connection> find(const KXDispatcher* d) {
  std::shared_ptr<Connection> found = connections().find(d);
  return found && is_usable(found->session) ? found : nullptr;
}

}  // namespace

KXDispatcher* KXROI_DispatcherCreate(KXOleSession* s) {
  return is_usable(s) ? connections().add(std::make_shared<Connection>(s)) : nullptr;
}
void KXROI_DispatcherDestroy(KXDispatcher* d) { connections().end(d); }

int32_t KXROI_DispatcherOpenNew(KXDispatcher* d, const char16_t* class_name) {
  const auto c = find(d);
  if (!c || !class_name) return no_such_class;
  return c->dispatcher.OpenNew(class_name, false);
}
int32_t KXROI_DispatcherOpen(KXDispatcher* d, const char16_t* file, const char16_t* class_name) {
  const auto c = find(d);
  if (!c) return no_such_class;
  return c->dispatcher.Open(file ? file : u"", class_name ? class_name : u"");
}
int32_t KXROI_DispatcherAssign(KXDispatcher* d, IDispatch* object) {
  const auto c = find(d);
  if (!c) return E_POINTER;
  c->dispatcher.Attach(object);
  return S_OK;
}
int32_t KXROI_DispatcherClear(KXDispatcher* d) { return KXROI_DispatcherAssign(d, nullptr); }

int32_t KXROI_DispatcherGetProperty(KXDispatcher* d, const char16_t* name, VARIANT* out) {
  const auto c = find(d);
  if (!c || !out) return E_POINTER;
  return c->call(name, DISPATCH_PROPERTYGET, {}, out);
}
int32_t KXROI_DispatcherSetProperty(KXDispatcher* d, const char16_t* name, const VARIANT* value) {
  const auto c = find(d);
  if (!c || !value) return E_POINTER;
  return c->call(name, DISPATCH_PROPERTYPUT, {value, 1}, nullptr);
}
int32_t KXROI_DispatcherCallMethod(KXDispatcher* d, const char16_t* name, const VARIANT* arguments, uint32_t count,
                                   VARIANT* out) {
  const auto c = find(d);
  if (!c || (count && !arguments)) return E_POINTER;
  return c->call(name, DISPATCH_METHOD, {arguments, count}, out);
}
int32_t KXROI_DispatcherCreateObInst(KXDispatcher* d, KXOleObject** out) {
  const auto c = find(d);
  if (!c || !out) return E_POINTER;
  *out = create_oleobject(c->session, c->dispatcher.object().get());
  return *out ? S_OK : E_FAIL;
}
