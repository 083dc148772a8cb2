// The functions of omobject and of oletxnobject. oleobject and other classes descend from omobject. An object's field
// `__handle` has the number under which the session keeps its Dispatcher, the connection to a component.
#include <unistd.h>

#include <map>
#include <set>

#include "features/ole/client/dispatcher.h"
#include "runtime/model/feature.h"
#include "runtime/model/hooks.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/extobject.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

using namespace ole;
constexpr uint32_t handle_field = ids::extobject::__handle;

struct Dispatchers : FeatureState {
  ~Dispatchers() override {
    while (!lent.empty()) give_back(*lent.begin());
  }
  bool give_back(uint32_t handle) {
    if (!lent.erase(handle)) return false;
    static_cast<IUnknown*>(handle_free(HandleKind::object, handle))->Release();
    return true;
  }
  std::map<uint32_t, std::shared_ptr<Dispatcher>> all;
  uint32_t last = 0;        // the number that was given last
  std::set<uint32_t> lent;  // handles that scripts have got in place of addresses
};

// The last step of a native. `failure` is the result if there is no connection or the component has faulted. When an
// argument was null, the result is null.
template <class Work>
int32_t answer(ObThis* s, Arguments& arguments, int16_t failure, Work&& work) {
  const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s, ot_get_curr_obinst_expr(s));
  int16_t code = failure;
  if (dispatcher && !arguments.null) guarded(s, [&] { code = int16_t(work(*dispatcher)); });
  return arguments.answer(node_integer(code));
}

bool in_transaction(ObThis* s) { return is_a(s, ot_get_curr_obinst_expr(s), ids::type::oletxnobject); }

// `connected` if `host` is the machine on which we run, else the code for the script.
Connected check_host(ObThis* s, std::u16string_view host) {
  char own[256] = "";
  gethostname(own, sizeof own - 1);
  if (in_transaction(s)) return not_for_transactions;
  if (host.empty()) return no_machine_name;
  if (host.starts_with(u"\\\\")) host.remove_prefix(2);  // as in \\machine
  const bool here = host == u"." || host == u"127.0.0.1" || same_name(host, u"localhost");
  if (here || same_name(host, to_utf16(own))) return connected;
  return machine_unavailable;
}

// When a script uses a component as a text, the runtime calls this function. It is registered when the library is
// loaded.
std::u16string component_text(ObThis* s, OB_OBJECT_BASE* object) { return default_text(s, object).value_or(u""); }
[[maybe_unused]] const bool text_is_offered = [] {
  hooks.component_text = component_text;
  return true;
}();

int32_t end_transaction(ObThis* s, HRESULT (ITransactionContextEx::*how)()) {
  Arguments arguments(s);
  return answer(s, arguments, /*failure=*/-1, [how](Dispatcher& dispatcher) {
    if (!dispatcher.transaction) return -1;
    return (dispatcher.transaction.get()->*how)() == S_OK ? 1 : -1;
  });
}

}  // namespace

int16_t ole::lend_pointer(ObThis* s, IUnknown* object, RefPackage* variable) {
  const uint32_t handle = handle_create(HandleKind::object, com::query<IUnknown>(object).take());
  if (!handle) return -1;
  state_of<Dispatchers>(s).lent.insert(handle);
  ot_assign_ref_ulong(s, variable, handle);
  return 0;
}

// A variable without a number has nothing to give back.
int16_t ole::give_back_pointer(ObThis* s, RefPackage* variable) {
  const OBDATA* const place = variable ? referred_place(s, *variable) : nullptr;
  const uint32_t handle = place ? ot_get_ulong_value(*place) : 0;
  if (!handle) return 0;
  if (!state_of<Dispatchers>(s).give_back(handle)) return -1;
  ot_assign_ref_ulong(s, variable, 0);
  return 0;
}

std::shared_ptr<Dispatcher> ole::dispatcher_of(ObThis* s, OB_OBJECT_BASE* object) {
  if (!is_a(s, object, ids::type::omobject)) return nullptr;
  const auto& all = state_of<Dispatchers>(s).all;
  const auto found = all.find(ob_get_ulong_field(object, handle_field));
  return found == all.end() ? nullptr : found->second;
}

std::optional<std::u16string> ole::default_text(ObThis* s, OB_OBJECT_BASE* object) {
  const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s, object);
  const Ref<IDispatch> component = dispatcher ? dispatcher->object() : nullptr;
  if (!component) return {};
  Variant value;
  DISPPARAMS none{};
  guarded(s, [&] {
    component->Invoke(DISPID_VALUE, &IID_NULL, system_locale, DISPATCH_PROPERTYGET, &none, &value, nullptr, nullptr);
  });
  const VARIANT text = com::dereferenced(value);
  if (text.vt != VT_BSTR) return {};
  return std::u16string(com::text_of(text.bstrVal));
}

// Works while the application is ending, too: its last scripts may still call components.
OB_OBJECT_BASE* ole::create_oleobject(ObThis* s, IDispatch* given) {
  const RunsAllTheSame runs(s);
  OB_OBJECT_BASE* const object = ob_create_object(s, class_handle(s->typedef_group_id, ids::type::oleobject));
  const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s, object);  // made by the object's event `create`
  if (!dispatcher) return nullptr;
  dispatcher->Attach(given);
  return object;
}

// The event `create` of a new object calls this. The number 0 means that an object has no dispatcher.
int32_t KXROI_Create_Object(ObThis* s, uint32_t) {
  Dispatchers& state = state_of<Dispatchers>(s);
  do {
    ++state.last;
  } while (state.last == 0 || state.all.contains(state.last));
  state.all[state.last] = std::make_shared<Dispatcher>();
  ob_set_field(ot_get_curr_obinst_expr(s), handle_field, node_objhandle(state.last));
  ot_no_return_val(s);
  return 1;
}

int32_t KXROI_Destroy_Object(ObThis* s, uint32_t) {
  auto gone = state_of<Dispatchers>(s).all.extract(ob_get_ulong_field(ot_get_curr_obinst_expr(s), handle_field));
  // The component may fault when its last reference is released.
  guarded(s, [&] { const auto ends = std::move(gone); });
  ot_no_return_val(s);
  return 1;
}

// ---- Connecting

int32_t KXROI_New_Object(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view type = arguments.text();
  return answer(s, arguments, not_created,
                [&](Dispatcher& dispatcher) { return dispatcher.OpenNew(type, in_transaction(s)); });
}

int32_t KXROI_Open_Object(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view file = arguments.text();
  const std::u16string_view type = arguments.more() ? arguments.text() : u"";
  return answer(s, arguments, other_connect_failure, [&](Dispatcher& dispatcher) {
    if (in_transaction(s)) return not_for_transactions;
    return dispatcher.Open(file, type);
  });
}

int32_t KXROI_New_RemoteObject(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view host = arguments.text();
  const std::u16string_view type = arguments.text();
  Connected reached = no_such_class;
  if (!type.empty()) reached = check_host(s, host);
  return answer(s, arguments, not_created, [&](Dispatcher& dispatcher) {
    if (reached != connected) return reached;
    return dispatcher.OpenNew(type, /*in_transaction=*/false);
  });
}

int32_t KXROI_Open_RemoteObject(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view host = arguments.text();
  const std::u16string_view file = arguments.text();
  const std::u16string_view type = arguments.more() ? arguments.text() : u"";
  // For an object in a transaction, check_host() gives the code for that, even if the file is missing, too.
  const bool has_no_file = file.empty() && !in_transaction(s);
  Connected reached = no_such_file;
  if (!has_no_file) reached = check_host(s, host);
  return answer(s, arguments, other_connect_failure, [&](Dispatcher& dispatcher) {
    if (reached != connected) return reached;
    return dispatcher.Open(file, type);
  });
}

int32_t KXROI_Clear_Object(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return answer(s, arguments, /*failure=*/-1, [](Dispatcher& dispatcher) {
    if (dispatcher.fixed()) return of_a_control;
    dispatcher.Attach({});
    return connected;
  });
}

int32_t KXROI_DispatchersysSetAutomationPointer(ObThis* s, uint32_t) {
  const std::shared_ptr<Dispatcher> source = dispatcher_of(s, Arguments(s).object());
  Arguments none(s);  // so that a null object is answered with -1, not with null
  return answer(s, none, /*failure=*/-1, [&](Dispatcher& dispatcher) {
    if (!source || !source->object()) return -1;
    dispatcher.Attach(source->object());
    return 0;
  });
}

// A component that answers at all is alive.
int32_t KXROI_IsAlive(ObThis* s, uint32_t) {
  static constexpr IID nobodys = KX_GUID(0xFF);  // no component has this interface
  const std::shared_ptr<Dispatcher> dispatcher = dispatcher_of(s, ot_get_curr_obinst_expr(s));
  HRESULT result = E_FAIL;
  if (dispatcher && dispatcher->object()) {
    Ref<IUnknown> unused;
    guarded(s, [&] { result = Ref(dispatcher->object())->QueryInterface(&nobodys, unused.out_any()); });
  }
  return Arguments(s).answer(node_boolean(SUCCEEDED(result) || result == E_NOINTERFACE));
}

// ---- Settings

int32_t KXROI_DispatchersysSetAutomationTimeOut(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const int32_t milliseconds = arguments.whole();
  return answer(s, arguments, /*failure=*/-1, [&](Dispatcher&) {
    CoSetCallTimeout(milliseconds);
    return 0;
  });
}

int32_t KXROI_DispatchersysSetLocale(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const uint16_t language = arguments.choice();
  const uint16_t sort_order = arguments.more() ? arguments.choice() : 0;
  return answer(s, arguments, /*failure=*/-1, [&](Dispatcher& dispatcher) {
    dispatcher.locale = LCID(sort_order) << 16 | language;
    return 0;
  });
}

int32_t KXROI_DispatchersysGetNativePointer(ObThis* s, uint32_t) {
  Arguments arguments(s);
  RefPackage* const variable = arguments.place();
  return answer(s, arguments, /*failure=*/-1,
                [&](Dispatcher& dispatcher) { return lend_pointer(s, dispatcher.object().get(), variable); });
}

int32_t KXROI_DispatchersysReleaseNativePointer(ObThis* s, uint32_t) {
  Arguments arguments(s);
  RefPackage* const variable = arguments.place();
  return answer(s, arguments, /*failure=*/-1, [&](Dispatcher&) { return give_back_pointer(s, variable); });
}

int32_t KXROI_ClientTxnCommit(ObThis* s, uint32_t) { return end_transaction(s, &ITransactionContextEx::Commit); }
int32_t KXROI_ClientTxnAbort(ObThis* s, uint32_t) { return end_transaction(s, &ITransactionContextEx::Abort); }

}  // namespace kx

IUnknown* KXOLE_NativePointer(uint32_t handle) {
  kx::ObThis* const s = kx::rt_get_current_this();
  if (!s || !kx::state_of<kx::Dispatchers>(s).lent.contains(handle)) return nullptr;
  return kx::handle_find<IUnknown>(kx::HandleKind::object, handle);
}
