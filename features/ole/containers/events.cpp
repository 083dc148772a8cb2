// The events of an OLE control run events of the script: `Click` runs `click`, or `OCX_Click` where that name means
// something else.
//
// Any script can close the component, and site() is null after that.
#include <deque>

#include "features/ole/containers/sites.h"
#include "features/ole/server/server.h"
#include "platform/text/messages.h"
#include "runtime/classes/declare.h"
#include "runtime/events/dispatch.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

constexpr std::u16string_view clash_prefix = u"OCX_";

// The control's events as it describes them; null when it has none.
Ref<ITypeInfo> event_description(IUnknown* object) {
  constexpr uint16_t event_flags = IMPLTYPEFLAG_FDEFAULT | IMPLTYPEFLAG_FSOURCE;
  const Ref provider = com::query<IProvideClassInfo>(object);
  if (!provider) return {};
  Ref<ITypeInfo> type;
  if (FAILED(provider->GetClassInfo(type.out())) || !type) return {};
  const TYPEATTR& about = *type->GetTypeAttr();
  for (const IMPLDESC& interface_of_class : std::span(about.rgImplTypes, about.cImplTypes)) {
    if ((interface_of_class.flags & event_flags) != event_flags) continue;
    Ref<ITypeInfo> events;
    type->GetRefTypeInfo(interface_of_class.hreftype, events.out());
    if (events) return events;
  }
  return {};
}

// What the control is told when the script's event has ended with an exception.
HRESULT script_failed(EXCEPINFO* exception, std::u16string_view source) {
  if (!exception) return DISP_E_EXCEPTION;
  *exception = {.wCode = 1006,  // as clients of script objects get it (server/inbound.cpp)
                .bstrSource = com::new_text(source),
                .bstrDescription = com::new_text(message_text(says_script_failed)),
                .bstrHelpFile = com::new_text(u""),
                .dwHelpContext = 0,
                .scode = DISP_E_EXCEPTION};
  return DISP_E_EXCEPTION;
}

}  // namespace

// Runs within ask(), which survives a fault of the control.
void Component::InitOCX() {
  ReadControlInfo();
  const Ref points = com::query<IConnectionPointContainer>(object.get());
  // From now on `sink` gets the calls of this interface; `cookie` is the number by which unadvise() ends that.
  const auto advise = [&](const IID& id, IUnknown* sink, uint32_t& cookie) {
    if (!points) return;
    Ref<IConnectionPoint> point;
    const HRESULT found = points->FindConnectionPoint(&id, point.out());
    if (SUCCEEDED(found) && point) point->Advise(sink, &cookie);
  };
  const Ref events = event_description(object.get());
  if (events) {
    event_interface_ = events->GetTypeAttr()->guid;
    BuildOCXEventMap(*events.get());
    advise(event_interface_, event_sink_.get(), events_advised_);
  }
  // Some controls describe their properties as variables, others as the functions that read and set them.
  Ref<ITypeInfo> members;
  const Ref dispatch = com::query<IDispatch>(object.get());
  if (dispatch) dispatch->GetTypeInfo(0, 0, members.out());
  if (members) {
    const TYPEATTR& about = *members->GetTypeAttr();
    for (const FUNCDESC& member : std::span(about.rgFuncs, about.cFuncs))
      properties_.emplace_back(member.memid, member.name);
    for (const VARDESC& member : std::span(about.rgVars, about.cVars))
      properties_.emplace_back(member.memid, member.name);
  }
  advise(IPropertyNotifySink::iid, static_cast<IPropertyNotifySink*>(sites_.get()), properties_advised_);
}

uint16_t Component::event_named(std::u16string_view name, size_t arguments) const {
  const CallReceiver script{.instance = site() ? site()->script() : nullptr};
  if (!script.instance) return no_entry;
  const uint16_t slots = rtRoutineCount(s_, script).value_or(RoutineCounts{}).slots;
  for (uint16_t slot = 0; slot < slots; ++slot) {
    std::optional<RT_ROUTINE_INFO> routine = rtRoutineInfo(s_, script, slot);
    if (!routine || !routine->is_event) continue;
    if (routine->arguments.size() == arguments && same_name(routine->name, name)) return slot;
  }
  return no_entry;
}

// The search is done with a null value of the right type for each argument.
uint16_t Component::event_taking(std::u16string_view name, const FUNCDESC& event, const TLIBATTR& library) const {
  CallArguments arguments(s_);
  for (const ELEMDESC& parameter : std::span(event.rgParams, event.cParams)) {
    const ParameterType given = parameter_type(library, parameter.tdesc);
    uint16_t type = KXOLE_VarTypeToType(given.type);
    if (!type) type = type_any;
    OBDATA value = node_null(type);
    if (type == ids::type::oleobject) value.group = s_->typedef_group_id;  // that of the built-in classes
    if (given.is_reference) arguments.add_variable(value);
    else arguments.add(value);
  }
  return rtRoutineSearch(s_, {site()->script(), {}}, name, arguments, /*is_event=*/true);
}

void Component::BuildOCXEventMap(ITypeInfo& events) {
  const TYPEATTR& about = *events.GetTypeAttr();
  if (!site() || !site()->script()) return;
  Ref<ITypeLib> containing;
  events.GetContainingTypeLib(containing.out());
  const TLIBATTR* const library = containing ? containing->GetLibAttr() : nullptr;
  if (!library) return;
  for (const FUNCDESC& event : std::span(about.rgFuncs, about.cFuncs)) {
    uint16_t slot = event_taking(event.name, event, *library);
    if (slot == no_entry) slot = event_taking(std::u16string(clash_prefix) + event.name, event, *library);
    if (slot == no_entry) continue;
    std::optional<RT_ROUTINE_INFO> routine = rtRoutineInfo(s_, {site()->script(), {}}, slot);
    if (routine) events_.push_back({event.memid, slot, std::move(*routine)});
  }
}

// Runs the script's event with the control's arguments, which come in reverse order. The control gets back the value
// that the event returns, and the arguments by reference as the script has left them.
HRESULT Component::DispatchEvent(DISPID id, DISPPARAMS* given, VARIANT* result, EXCEPINFO* exception) {
  if (drawing) return S_OK;  // while the component paints, no script runs
  const auto found = std::ranges::find(events_, id, &Event::id);
  if (found == events_.end()) {
    if (id == DISPID_ERROREVENT) return error_event(given);
    return DISP_E_MEMBERNOTFOUND;
  }
  const Event event = *found;  // a copy, since the script may take this component away
  const size_t count = event.routine.arguments.size();
  if (given->cArgs != count) return DISP_E_BADPARAMCOUNT;
  // For script_failed(): the component may have gone by then.
  const std::u16string source = owner_->UserClassName(USERCLASSTYPE_FULL);

  CallArguments arguments(s_);
  for (size_t i = 0; i < count; ++i) {
    const VARIANT& value = given->rgvarg[count - 1 - i];
    const bool by_reference = event.routine.arguments[i].is_reference();
    if (!add_variant(s_, arguments, value, &event.routine, by_reference)) return DISP_E_TYPEMISMATCH;
  }
  // The component was asked for its class and its values. That may have run scripts, which can close the component.
  if (!site()) return E_FAIL;
  std::optional<Variant> returned;
  FN_TriggerVtableEvent(s_, site()->script(), event.slot, arguments,
                        [&](const OBDATA& value) { returned = KXOLE_ObDataToVariant(s_, value); });
  if (s_->engine.pending_exception) return script_failed(exception, source);

  for (size_t i = 0; i < count; ++i) {
    VARIANT& place = given->rgvarg[count - 1 - i];
    if (!event.routine.arguments[i].is_reference() || !(place.vt & VT_BYREF)) continue;
    std::optional<Variant> changed = KXOLE_ObDataToVariant(s_, arguments[i], /*wrap=*/true);
    if (!changed || FAILED(com::store_through(place, std::move(*changed)))) return DISP_E_TYPEMISMATCH;
  }
  if (result && returned) *result = returned->take();
  return S_OK;
}

// The event by which controls report failures: Number, Description, Scode, Source, HelpFile, HelpContext and
// CancelDisplay. Scripts get it as `externalexception`, whose eight arguments stand in another order.
HRESULT Component::error_event(DISPPARAMS* given) {
  enum Given { cancel_display, help_context, help_file, source, scode, description, number };  // in reverse order
  constexpr size_t arguments = 8;
  const uint16_t slot = event_named(u"externalexception", arguments);
  if (slot == no_entry) return DISP_E_MEMBERNOTFOUND;
  const auto value_of = [&](Given which, VARTYPE type) -> std::optional<Variant> {
    if (which >= given->cArgs) return {};
    return com::converted(given->rgvarg[which], type);
  };
  const auto whole = [&](Given which, uint32_t otherwise) {
    const std::optional<Variant> value = value_of(which, VT_I4);
    return node_ulong(value ? value->ulVal : otherwise);
  };
  const auto text = [&](Given which) {
    const std::optional<Variant> value = value_of(which, VT_BSTR);
    if (!value) return node_string(s_, u"");
    return node_string(s_, com::text_of(value->bstrVal));
  };
  constexpr uint32_t unknown = uint16_t(DISPID_ERROREVENT);  // for a control that gives no number
  CallArguments about(s_, {whole(scode, unknown), whole(number, unknown), text(source), text(description),
                           text(help_file), whole(help_context, /*otherwise=*/0)});
  const OBDATA no_action = node_enumerated(0, ids::type::exceptionaction, s_->typedef_group_id);
  const NativeVariable& action = about.add_variable(no_action);
  const NativeVariable& answer = about.add_variable(node_null(type_any));
  if (!site()) return E_FAIL;  // closed by a script that ran when the component was asked for its values
  FN_TriggerVtableEvent(s_, site()->script(), slot, about);
  // If the script has set this action, its last argument says whether the control is kept from showing the error
  // itself.
  const bool has_answer = uint16_t(action.value.u) == ids::exceptionaction::exceptionsubstitutereturnvalue;
  if (!has_answer || !given->cArgs) return DISP_E_EXCEPTION;
  const bool cancels = !answer.value.is_null() && ot_get_long_value(answer.value);
  return com::store_through(given->rgvarg[cancel_display], Variant::boolean(cancels));
}

// With `asks`, the script can refuse the change by its second argument. The answer is then S_FALSE.
HRESULT Component::PropertyNotice(DISPID id, bool asks) {
  const auto property = std::ranges::find(properties_, id, [](const auto& known) { return known.first; });
  if (drawing || property == properties_.end()) return S_OK;
  uint16_t slot = no_entry;
  if (asks) slot = event_named(u"propertyrequestedit", /*arguments=*/2);
  else slot = event_named(u"propertychanged", /*arguments=*/1);
  if (slot == no_entry) return S_OK;
  CallArguments arguments(s_, {node_string(s_, property->second)});
  NativeVariable refused(s_, node_boolean(false));
  if (asks) arguments.add(refused.reference());
  FN_TriggerVtableEvent(s_, site()->script(), slot, arguments);
  return refused.value.u ? S_FALSE : S_OK;
}

// ---- The sink

HRESULT EventSink::QueryInterface(const IID* id, void** out) {
  // Controls ask for their own event interface, whose calls come through IDispatch.
  const std::shared_ptr<Component> component = link_.lock();
  const bool wants_events = id && component && component->is_event_interface(*id);
  return Object::QueryInterface(wants_events ? &IID_IDispatch : id, out);
}

HRESULT EventSink::Invoke(DISPID id, const IID* reserved, LCID, uint16_t, DISPPARAMS* given, VARIANT* result,
                          EXCEPINFO* exception, uint32_t*) {
  if (reserved && *reserved != IID_NULL) return E_INVALIDARG;
  if (!given) return E_INVALIDARG;
  if (given->cArgs > 0 && !given->rgvarg) return E_INVALIDARG;
  const std::shared_ptr<Component> component = link_.lock();
  if (!component) return E_FAIL;
  return component->DispatchEvent(id, given, result, exception);
}

}  // namespace kx::ole
