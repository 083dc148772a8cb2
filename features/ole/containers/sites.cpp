// What a component asks of its control, and tells it. While the component is painting (`drawing`), nothing may run a
// script, so calls that could run one are refused.
#include "features/ole/containers/sites.h"

#include "features/ole/containers/record.h"
#include "features/windows/window.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/omcustomcontrol.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ole {
namespace {

// Stands for a member that has no slot in the record: writing it is refused, and reading it works
// only for the members that call() answers before it looks at the slot.
constexpr uint16_t no_field = 0xFFFF;

// All components in one window. A component of that window asks for them one by one, and finds itself among them.
class Neighbours final : public com::Object<IOleContainer> {
 public:
  explicit Neighbours(const std::shared_ptr<Component>& component) : link_(component) {}
  HRESULT GetObject(uint32_t index, IUnknown** out) override {
    // The component can be gone while somebody still holds this container, so the link is locked
    // anew for each call and may give null.
    const std::shared_ptr<Component> component = link_.lock();
    *out = nullptr;
    if (!component) return E_FAIL;
    const ui::Ref<CtlData> record = FN_FindRecordOfWindowOrParent(&component->site()->shown_on());
    const ui::Ref<WindowRecord> window = record ? record->window() : nullptr;
    // The list is built again on each call and no position is remembered, so an index can mean
    // another component once components have come or gone in between.
    std::vector<Ref<IOleObject>> found;
    if (window) collect(*window, found);
    // Indexes start at 0. With two components found, 0 and 1 give objects and 2 gives S_FALSE with
    // a null result, which tells the caller to stop asking. Without a window the list is empty, so
    // index 0 ends it already.
    if (index >= found.size()) return S_FALSE;
    *out = found[index].take();
    return S_OK;
  }

 private:
  // Walks the tree depth first: a control's own component comes before those of its children, and
  // siblings keep the order of `children`.
  static void collect(const CtlData& container, std::vector<Ref<IOleObject>>& found) {
    for (const ui::Ref<CtlData>& child : container.children) {
      const auto* const record = dynamic_cast<OleRecord*>(child.get());
      if (record && record->control->object()) found.push_back(record->control->object());
      // Runs for every kind of child, not just for OLE controls, so that components nested in
      // other containers are found too.
      collect(*child, found);
    }
  }
  const ComponentLink link_;
};

// The control as a component: its name, place and size as the script has them, which the component in it can read and
// set.
class ExtendedControl final : public com::Members {
 public:
  explicit ExtendedControl(const std::shared_ptr<Component>& component) : link_(component) {}

 private:
  // The enumerators stand in the same order as the texts in names(); a new member has to go into
  // both at the same position.
  enum Member { name, visible, parent, cancel, default_, x, left, y, top, width, height, hwnd };
  std::span<const OLECHAR* const> names() const override {
    static constexpr const OLECHAR* all[] = {u"name", u"visible", u"parent", u"cancel", u"default", u"x",
                                             u"left", u"y",       u"top",    u"width",  u"height",  u"hwnd"};
    return all;
  }
  // Enter and Escape only press an olecustomcontrol (`custom`).
  static uint16_t field_of(DISPID id, bool custom) {
    // x and left share one slot, as do y and top, so a value written by one name is read back by
    // the other.
    switch (id) {
      case visible: return ids::omcustomcontrol::visible;
      case x:
      case left: return ids::omcustomcontrol::x;
      case y:
      case top: return ids::omcustomcontrol::y;
      case width: return ids::omcustomcontrol::width;
      case height: return ids::omcustomcontrol::height;
      case cancel: return custom ? ids::omcustomcontrol::cancel : no_field;
      case default_: return custom ? ids::omcustomcontrol::default_ : no_field;
      // name, parent and hwnd end here. call() answers them itself when they are read, and this
      // result makes them read-only.
      default: return no_field;
    }
  }
  HRESULT call(DISPID id, Call& call) override {
    const std::shared_ptr<Component> component = link_.lock();
    const ui::Ref<CtlData> record = component ? FN_GetWindowRecord(&component->site()->shown_on()) : nullptr;
    // The record can outlast or lack its script object, and without that object there is nothing
    // to read from or store into.
    if (!record || !record->obj()) return E_FAIL;
    const bool custom = record->classId == ids::type::olecustomcontrol;
    const bool is_flag = id == visible || id == cancel || id == default_;
    const uint16_t slot = field_of(id, custom);
    if (call.put) {
      if (call.arguments.size() != 1) return DISP_E_BADPARAMCOUNT;
      if (slot == no_field) return DISP_E_MEMBERNOTFOUND;
      // The value is converted before anything is stored, so a value of an unsuitable type leaves
      // the slot as it was.
      const std::optional<Variant> value = com::converted(call.arguments[0], is_flag ? VT_BOOL : VT_I4);
      if (!value) return DISP_E_TYPEMISMATCH;
      // A true VARIANT_BOOL is -1; the comparison makes it 1 before it goes into the slot.
      if (is_flag) record->store_number(slot, value->boolVal != 0);
      else record->store_number(slot, value->lVal);
      // Comes after the store, so that whatever reacts to the assignment finds the new value in
      // the slot.
      record->field_assigned(slot);
      return S_OK;
    }
    // These three have no slot and must be answered before the test for no_field. The name is the
    // class name of the script object, and the parent is an empty object reference.
    if (id == name) return call.answer(Variant(record->obj()->getClassName()));
    if (id == parent) return call.answer(Variant(Ref<IDispatch>()));
    if (id == hwnd) return call.answer(Variant(int32_t(record->widget->handle())));
    // On reading, this is reached by cancel and default of a plain olecontrol, and by ids that are
    // no member.
    if (slot == no_field) return DISP_E_MEMBERNOTFOUND;
    if (is_flag) return call.answer(Variant::boolean(record->flag(slot)));
    return call.answer(Variant(record->number(slot)));
  }
  const ComponentLink link_;
};

}  // namespace

// Only a document that fills its control finds the interface by which it shows its pages.
HRESULT ClientSite::QueryInterface(const IID* id, void** out) {
  // A null id or out skips this test and is left to the base class. A component that is gone
  // counts as one that is no document.
  if (id && out && *id == IOleDocumentSite::iid) {
    const std::shared_ptr<Component> component = link_.lock();
    if (!component || component->owner()->display_type() != ids::omdisplaytype::displayasactivexdocument) {
      *out = nullptr;
      return E_NOINTERFACE;
    }
  }
  return Object::QueryInterface(id, out);
}

// ---- IAdviseSink

// The script hears of the change when the message arrives, not in the middle of what the component does.
void ClientSite::OnDataChange() {
  if (const auto component = link_.lock())
    component->site()->shown_on().post(OleRecord::notice_message, /*wparam=*/0, kxm_omndatachange);
}

void ClientSite::OnViewChange() {
  const auto component = link_.lock();
  if (!component || component->drawing) return;
  // A negative result means that the script refuses the repaint. Without a script for the event
  // notify() gives 0, and the control is painted again.
  const bool refused = component->site()->notify(kxm_omnviewchange) < 0;
  if (!refused) Invalidate(/*part=*/nullptr);
}

void ClientSite::OnRename() {
  if (const auto component = link_.lock()) component->site()->notify(kxm_omnrename);
}
void ClientSite::OnSave() {
  if (const auto component = link_.lock()) component->site()->notify(kxm_omnsave);
}
void ClientSite::OnClose() {
  if (const auto component = link_.lock()) component->site()->notify(kxm_omnclose);
}

// ---- IOleClientSite

HRESULT ClientSite::SaveObject() {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // Keeps the owner alive while the script runs, since the event may close the window and the
  // owner is still needed for Save().
  const auto owner = component->owner()->shared_from_this();
  component->site()->notify(kxm_omnsaveobject);
  if (!component->site()) return S_OK;  // the script has closed the window
  // The event comes first, so the script can prepare before the component is saved. Any error
  // number other than 0 reaches the component as a plain E_FAIL.
  const int16_t error = owner->Save();
  return error ? E_FAIL : S_OK;
}

HRESULT ClientSite::GetContainer(IOleContainer** out) {
  const auto component = link_.lock();
  *out = nullptr;
  // The result has been set to null by now, so a caller never finds an old pointer after a
  // failure. On success take() hands the reference over, and the caller has to release it.
  if (!component) return E_FAIL;
  *out = Ref<IOleContainer>(new Neighbours(component)).take();
  return S_OK;
}

HRESULT ClientSite::ShowObject() { return Invalidate(/*part=*/nullptr); }
// The argument tells whether the component's own window opens or closes. Both cases need the same
// full repaint, so it is not looked at.
HRESULT ClientSite::OnShowWindow(int32_t) { return Invalidate(/*part=*/nullptr); }

HRESULT ClientSite::RequestNewObjectLayout() {
  const auto component = link_.lock();
  if (!component || !component->object) return E_FAIL;
  SIZE size{};
  // The Ref holds the component's object during the call, which may close the component.
  const HRESULT known = Ref(component->object)->GetExtent(&size);
  if (FAILED(known)) return known;
  // RECT holds a position and a size here, not two corners: an extent of 200 by 100 becomes {0, 0,
  // 200, 100}. The request then takes the same path as one that the component makes itself.
  const RECT wanted{0, 0, size.width, size.height};
  return OnPosRectChange(&wanted);
}

// ---- IOleInPlaceSite

HRESULT ClientSite::GetWindow(uint32_t* handle) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  *handle = component->site()->shown_on().handle();
  return S_OK;
}

// S_FALSE: the component is to open a window instead, as for links and icons.
HRESULT ClientSite::CanInPlaceActivate() {
  const auto component = link_.lock();
  // A widget that has ended can still be reached through the site, but nothing may be activated in
  // it any more.
  if (!component || component->site()->shown_on().ended()) return E_FAIL;
  if (component->link) return S_FALSE;
  // The icon setting counts only for components that are not controls; a control is activated in
  // place whatever the display type says.
  const bool is_icon = !component->control && component->owner()->display_type() == ids::omdisplaytype::displayasicon;
  return is_icon ? S_FALSE : S_OK;
}

HRESULT ClientSite::OnInPlaceActivate() {
  const auto component = link_.lock();
  if (!component || !component->object) return E_FAIL;
  // OnUIActivate() fails while in_place is empty, so this call has to come first. An object
  // without the interface leaves it empty, and the activation fails.
  component->in_place = com::query<IOleInPlaceObject>(component->object.get());
  return component->in_place ? S_OK : E_FAIL;
}

HRESULT ClientSite::OnUIActivate() {
  const auto component = link_.lock();
  if (!component || !component->in_place) return E_FAIL;
  component->ui_active = true;
  if (!component->control) enter_frame(component, /*menus=*/{});  // the document gives its menus later
  // The site is looked at again because it may be gone after enter_frame(); the activation then
  // counts as failed.
  return component->site() ? S_OK : E_FAIL;
}

// The component may paint on the whole control.
HRESULT ClientSite::GetWindowContext(IOleInPlaceFrame** frame, RECT* position, RECT* clip) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  const ui::Rect area = component->site()->shown_on().client();
  if (frame) *frame = in_place_frame(component).take();
  // Both rectangles are optional and get the same area: a control of 300 by 200 gives {0, 0, 300,
  // 200} for each.
  for (RECT* const rect : {position, clip})
    if (rect) *rect = {0, 0, area.width, area.height};
  return S_OK;
}

HRESULT ClientSite::OnUIDeactivate() {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // Only the user interface is given up. in_place stays set, so the component can become UI active
  // again without another OnInPlaceActivate().
  component->ui_active = false;
  leave_frame(*component);
  return Invalidate(/*part=*/nullptr);
}

HRESULT ClientSite::OnInPlaceDeactivate() {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // leave_frame() also runs for controls, which OnUIActivate() never puts into the frame, and a
  // second time if OnUIDeactivate() came before. It has to accept a component that is not in the
  // frame.
  leave_frame(*component);
  component->ui_active = false;
  component->in_place = {};
  component->ui_object = {};
  // The copy holds the view during both calls. `pages` itself stays set, so that ActivateMe() can
  // show the same view again when it is given none.
  if (const Ref view = component->pages) {
    view->Show(/*show=*/0);
    view->UIActivate(/*active=*/0);
  }
  ui::Widget& widget = component->site()->shown_on();
  widget.set_caret({});
  widget.invalidate();
  return S_OK;
}

HRESULT ClientSite::OnPosRectChange(const RECT* wanted) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  if (!wanted) return E_POINTER;
  component->site()->place_changed({wanted->x, wanted->y, wanted->width, wanted->height});
  return S_OK;
}

HRESULT ClientSite::DeactivateAndUndo() {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  return component->InPlaceDeactivate() ? S_OK : E_FAIL;
}

// Without a part everything is painted again, the component's bars too.
HRESULT ClientSite::Invalidate(const RECT* part) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // Left empty, this stands for the whole control. With a part only that rectangle is painted
  // again, and the bars are left alone.
  std::optional<ui::Rect> damage;
  if (part) damage = {part->x, part->y, part->width, part->height};
  else component->InvalidateBars();
  component->site()->shown_on().invalidate(damage);
  return S_OK;
}

HRESULT ClientSite::SetFocus(int32_t focus) {
  const auto component = link_.lock();
  if (!component || component->drawing) return E_FAIL;
  // Moving the focus can run other code that closes the control, so the widget is held until its
  // focus has been read.
  const ui::Ref<ui::Widget> widget = component->site()->shown_on().ref();
  // Giving up the focus is accepted without doing anything; the focus stays where it is.
  if (!focus) return S_OK;
  widget->focus();
  // The focus may not have arrived or may have moved on, so the outcome is read from the widget,
  // and S_FALSE tells the component that it does not have it.
  return widget->focused() ? S_OK : S_FALSE;
}

HRESULT ClientSite::SetCapture(int32_t capture) {
  const auto component = link_.lock();
  if (!component || component->drawing) return E_FAIL;
  ui::Widget& widget = component->site()->shown_on();
  if (capture) widget.capture_mouse();
  else widget.release_mouse();
  return S_OK;
}

HRESULT ClientSite::SetCaret(const RECT* at) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  std::optional<ui::Rect> caret;
  // Without a rectangle `caret` stays empty, which removes the caret.
  if (at) caret = {at->x, at->y, at->width, at->height};
  component->site()->shown_on().set_caret(caret);
  return S_OK;
}

HRESULT ClientSite::SetTimer(uint32_t milliseconds) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  ui::Widget& widget = component->site()->shown_on();
  // An interval of 0 stops the timer. Both calls use the same id, so they concern the same timer
  // of the control.
  if (milliseconds) widget.start_timer(OleRecord::component_timer, milliseconds);
  else widget.stop_timer(OleRecord::component_timer);
  return S_OK;
}

// ---- IOleControlSite

HRESULT ClientSite::OnControlInfoChanged() {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  component->ReadControlInfo();
  return S_OK;
}

HRESULT ClientSite::LockInPlaceActive(int32_t lock) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  if (lock) {
    ++component->in_place_locks;
    return S_OK;
  }
  // An unlock without a lock is ignored; the count would otherwise fall below zero.
  if (component->in_place_locks == 0) return S_OK;
  --component->in_place_locks;
  // Locks nest, and a deactivation that was held back runs at the last unlock: after two locks the
  // first unlock leaves 1 and does nothing, the second leaves 0 and deactivates.
  if (component->in_place_locks == 0 && component->deactivation_waits) {
    // Cleared before the call, so that a lock and unlock made during the deactivation do not start
    // it a second time.
    component->deactivation_waits = false;
    component->InPlaceDeactivate();
  }
  return S_OK;
}

HRESULT ClientSite::GetExtendedControl(IDispatch** out) {
  const auto component = link_.lock();
  *out = nullptr;
  if (!component) return E_FAIL;
  *out = Ref<IDispatch>(new ExtendedControl(component)).take();
  return S_OK;
}

HRESULT ClientSite::TransformCoords(POINT* point, uint32_t to) {
  if (!point) return E_POINTER;
  // XFORMCOORDS_UNITS is the highest accepted value; every lower one means pixels.
  if (to > XFORMCOORDS_UNITS) return E_INVALIDARG;
  // The point is converted in place, and each axis has its own conversion, so x and y must not be
  // swapped.
  if (to == XFORMCOORDS_UNITS) *point = POINT{units_x(point->x), units_y(point->y)};
  else *point = POINT{pixels_x(point->x), pixels_y(point->y)};
  return S_OK;
}

HRESULT ClientSite::ShowPropertyFrame() {
  const auto component = link_.lock();
  if (!component || component->drawing) return E_FAIL;
  return component->owner()->ShowPropertyFrame();
}

// ---- IPropertyNotifySink

HRESULT ClientSite::OnChanged(DISPID id) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // The change has already happened, so the answer of PropertyNotice() does not matter here.
  component->PropertyNotice(id, /*asks=*/false);
  return S_OK;
}
HRESULT ClientSite::OnRequestEdit(DISPID id) {
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  // Here the answer goes back to the component, which asks before it changes the property.
  return component->PropertyNotice(id, /*asks=*/true);
}

// ---- IOleDocumentSite

// The document's pages fill the control, and are scrolled as they were when the document was saved.
HRESULT ClientSite::ActivateMe(IOleDocumentView* given) {
  const auto component = link_.lock();
  if (!component || !component->object) return E_FAIL;
  // A view given by the document wins over the one kept from an earlier activation. If there is
  // neither, one is created below.
  Ref view(given ? given : component->pages.get());
  Ref<IStream> state = component->owner()->view_state();
  if (view) {
    // An existing view must learn its site and gets the saved state separately; CreateView() takes
    // both at once, and its state may be null.
    view->SetInPlaceSite(this);
    if (state) view->ApplyViewState(state.get());
  } else if (const Ref document = com::query<IOleDocument>(component->object.get())) {
    document->CreateView(this, state.get(), view.out());
  }
  if (!view) return E_FAIL;
  component->pages = view;
  const ui::Rect area = component->site()->shown_on().client();
  const RECT whole{0, 0, area.width, area.height};
  view->UIActivate(/*active=*/1);
  // The rectangle is set before the view is shown, so that the pages appear at the size of the
  // control straight away.
  view->SetRect(&whole);
  view->Show(/*show=*/1);
  return S_OK;
}

// ---- IDispatch: the ambient properties, by which a component fits in with its surroundings. They can only be read.

HRESULT ClientSite::Invoke(DISPID id, const IID* reserved, LCID, uint16_t flags, DISPPARAMS*, VARIANT* result,
                           EXCEPINFO*, uint32_t*) {
  // COM reserves this parameter for IID_NULL; a null pointer is accepted as well.
  if (reserved && *reserved != IID_NULL) return E_INVALIDARG;
  if (flags & DISPATCH_METHOD || !result) return DISP_E_MEMBERNOTFOUND;
  const auto component = link_.lock();
  if (!component) return E_FAIL;
  Variant value = component->site()->ambient(id);
  // An empty value is how ambient() says that it does not know the property, so a known property
  // cannot have an empty value.
  if (value.vt == VT_EMPTY) return DISP_E_MEMBERNOTFOUND;
  *result = value.take();
  return S_OK;
}

}  // namespace kx::ole
