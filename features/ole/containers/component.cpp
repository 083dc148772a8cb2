// Connecting a component, calling it, and letting it go.
#include "features/ole/containers/component.h"

#include "features/ole/containers/sites.h"
#include "features/windows/painter.h"
#include "platform/com/embedding/embedding.h"

namespace kx::ole {
namespace {

// The platform, which knows no scripts, calls components through a function that is set here when the library is
// loaded.
[[maybe_unused]] const bool platform_guards_calls = [] {
  com::run_component = [](const std::function<void()>& work) { return guarded(rt_get_current_this(), work); };
  return true;
}();

}  // namespace

Component::Component(KXOLEIP& owner) : owner_(&owner), s_(owner.site()->session()) {}
Component::~Component() = default;

// Any call may close the component, so `self` and `keep` hold it until the call has returned.
HRESULT Component::ask(const std::function<HRESULT()>& work) {
  const auto self = shared_from_this();
  Ref<IOleObject> keep = object;
  HRESULT result = E_UNEXPECTED;
  if (!guarded(s_, [&] { result = work(); })) result = E_UNEXPECTED;
  guarded(s_, [&] { keep = {}; });  // with the last reference, the component runs its destructor
  return result;
}

HRESULT Component::Open(const KXOLEIP::Make& make) {
  sites_ = new ClientSite(shared_from_this());
  event_sink_ = new EventSink(shared_from_this());
  const HRESULT made = ask([&] { return make(sites_.get(), object.out()); });
  if (FAILED(made)) return made;
  if (!object) return E_NOINTERFACE;
  ask([this] {
    object->GetMiscStatus(&misc_status);
    view = com::query<IViewObject2>(object.get());
    control = com::query<IOleControl>(object.get());
    link = com::query<IOleLink>(object.get());
    return object->Advise(sites_.get(), &advised_);
  });
  if (control) {
    CLSID id{};
    ask(object, [&](auto& target) { return target.GetUserClassID(&id); });
    keeps_size = com::class_value(com::class_key(id) + u"\\DisplayMode", u"SizeMode").value_or(u"").starts_with(u'1');
    ask([this] {
      InitOCX();
      return S_OK;
    });
  }
  return site() ? made : E_UNEXPECTED;  // null: the control has ended meanwhile
}

// Ends the calls that the component makes to us on the interface `events`. `cookie` is the number that the component
// has given for them.
void Component::unadvise(const IID& events, uint32_t& cookie) {
  const uint32_t given = std::exchange(cookie, 0);
  if (!given) return;
  ask([&]() -> HRESULT {
    const Ref points = com::query<IConnectionPointContainer>(object.get());
    Ref<IConnectionPoint> point;
    if (points) points->FindConnectionPoint(&events, point.out());
    if (!point) return S_OK;
    return point->Unadvise(given);
  });
}

// Each step is a guarded call of its own, so that the next steps run even if the component faults in one.
void Component::CloseOleObject() {
  const auto self = shared_from_this();
  if (!owner_) return;
  in_place_locks = 0;  // or the component would stay active
  InPlaceDeactivate();
  leave_frame(*this);
  if (!owner_) return;  // a script has closed it meanwhile
  owner_ = nullptr;
  if (!object) return;
  unadvise(IPropertyNotifySink::iid, properties_advised_);
  unadvise(event_interface_, events_advised_);
  const uint32_t given = std::exchange(advised_, 0);
  if (given) ask(object, [&](auto& target) { return target.Unadvise(given); });
  ask(object, [](auto& target) { return target.Close(OLECLOSE_NOSAVE); });
  ask(object, [](auto& target) { return target.SetClientSite(nullptr); });
  ask([this] {
    ui_object = {};
    bars_ = {};
    in_place = {};
    pages = {};
    return S_OK;
  });
  ask([this] {
    control = {};
    link = {};
    view = {};
    return S_OK;
  });
  ask([this] {
    object = {};
    return S_OK;
  });
}

void Component::ReadControlInfo() {
  if (!control) return;
  CONTROLINFO info{};
  const HRESULT answer = ask(control, [&](auto& target) { return target.GetControlInfo(&info); });
  if (SUCCEEDED(answer)) control_info = info;
}

// ---- In place

// A component can refuse to be deactivated, and then keeps its menus. So UIDeactivate() is called only when it has
// agreed.
bool Component::InPlaceDeactivate() {
  if (!in_place) return true;
  if (in_place_locks) {
    deactivation_waits = true;
    return false;
  }
  const HRESULT result = ask(in_place, [](auto& target) { return target.InPlaceDeactivate(); });
  if (FAILED(result) && result != E_UNEXPECTED) return false;  // a component that faults can't refuse
  UIDeactivate();
  ask([this] {
    in_place = {};
    return S_OK;
  });
  // A document that fills the control (it has `pages`) is saved and closed when a person leaves it. If the control has
  // let go of the document already, CloseOleObject() closes it.
  const bool stays = owner_ && owner_->component().get() == this;
  if (pages && stays) ask(object, [](auto& target) { return target.Close(OLECLOSE_SAVEIFDIRTY); });
  return true;
}

void Component::UIDeactivate() {
  if (ui_active) ask(in_place, [](auto& target) { return target.UIDeactivate(); });
  ui_active = false;
  leave_frame(*this);
}

bool Component::OnMessage(uint32_t message, uint32_t wparam, int32_t lparam) {
  return ask(in_place, [&](auto& target) { return target.OnMessage(message, wparam, lparam); }) == S_OK;
}

void Component::SizeChanged(SIZE size) {
  const RECT whole{0, 0, size.width, size.height};
  ask(object, [&](auto& target) { return target.SetExtent(size); });
  ask(pages, [&](auto& target) { return target.SetRect(&whole); });
  ask(in_place, [&](auto& target) { return target.SetObjectRects(&whole, &whole); });
}

// A component that can't paint itself, or has faulted while painting, is shown by the name of its class.
void Component::Show(ui::Canvas& canvas, SIZE size, const ui::Font& font) {
  Painter painter(canvas, font);
  HRESULT result = E_FAIL;
  if (view && !faulty_view_) {
    result = paint(view, [&](auto& target) { return target.Draw(&painter, size); });
    faulty_view_ = result == E_UNEXPECTED;
  }
  if (FAILED(result) && owner_) com::draw_labelled(painter, size, owner_->UserClassName(USERCLASSTYPE_FULL));
}

}  // namespace kx::ole
