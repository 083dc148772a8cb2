// Connections that a host has without an oleobject: the second half of include/kx/automation.h.
#include "features/ole/client/dispatcher.h"

struct KXDispatcher {
  kx::ObThis* session;
  kx::ole::Dispatcher connection;

  int32_t call(const char16_t* name, uint16_t way, std::span<const VARIANT> given, VARIANT* out) {
    using namespace kx::ole;
    const Ref object(connection.object());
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
    guarded(session, [&] { outcome = kx::com::invoke(object.get(), name, way, arguments, result); });
    if (out) *out = result.take();
    return outcome;
  }
};

KXDispatcher* KXROI_DispatcherCreate(KXOleSession* s) { return new KXDispatcher{s, {}}; }
void KXROI_DispatcherDestroy(KXDispatcher* d) { delete d; }

int32_t KXROI_DispatcherOpenNew(KXDispatcher* d, const char16_t* class_name) {
  return d && class_name ? d->connection.OpenNew(class_name, false) : kx::ole::no_such_class;
}
int32_t KXROI_DispatcherOpen(KXDispatcher* d, const char16_t* file, const char16_t* class_name) {
  return d ? d->connection.Open(file ? file : u"", class_name ? class_name : u"") : kx::ole::no_such_class;
}
int32_t KXROI_DispatcherAssign(KXDispatcher* d, IDispatch* object) {
  if (d) {
    d->connection.Attach(object);
    return S_OK;
  }
  return E_POINTER;
}
int32_t KXROI_DispatcherClear(KXDispatcher* d) { return KXROI_DispatcherAssign(d, nullptr); }

int32_t KXROI_DispatcherGetProperty(KXDispatcher* d, const char16_t* name, VARIANT* out) {
  return d && out ? d->call(name, DISPATCH_PROPERTYGET, {}, out) : E_POINTER;
}
int32_t KXROI_DispatcherSetProperty(KXDispatcher* d, const char16_t* name, const VARIANT* value) {
  return d && value ? d->call(name, DISPATCH_PROPERTYPUT, {value, 1}, nullptr) : E_POINTER;
}
int32_t KXROI_DispatcherCallMethod(KXDispatcher* d, const char16_t* name, const VARIANT* arguments, uint32_t count,
                                   VARIANT* out) {
  return d && (arguments || !count) ? d->call(name, DISPATCH_METHOD, {arguments, count}, out) : E_POINTER;
}
int32_t KXROI_DispatcherCreateObInst(KXDispatcher* d, KXOleObject** out) {
  if (!d || !out || !d->session) return E_POINTER;
  return (*out = kx::ole::create_oleobject(d->session, d->connection.object().get())) ? S_OK : E_FAIL;
}
