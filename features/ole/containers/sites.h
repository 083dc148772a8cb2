// The interfaces through which a component reaches the control that holds it. Only the files that implement Component
// and these interfaces include this header.
//
// There are two kinds of sites. The component calls its ClientSite. The ClientSite passes the call on to the
// ControlSite, which is the control itself; Component::site() answers the ControlSite.
#pragma once
#include <thread>

#include "features/ole/containers/component.h"

namespace kx::ole {

// The way from one of these interfaces to its Component. lock() answers null once the Component or its control has
// ended, and on any thread but the control's.
class ComponentLink {
 public:
  explicit ComponentLink(const std::shared_ptr<Component>& component) : component_(component) {}
  std::shared_ptr<Component> lock() const {
    if (thread_ != std::this_thread::get_id()) return nullptr;
    std::shared_ptr<Component> component = component_.lock();
    if (!component || !component->site()) return nullptr;  // without a site, the control has ended
    return component;
  }

 private:
  const std::weak_ptr<Component> component_;
  const std::thread::id thread_ = std::this_thread::get_id();
};

// All that a component can ask of its control, except for the frame and the events. Its IDispatch answers the ambient
// properties, such as the colours around the control.
class ClientSite final : public com::Object<IOleClientSite, IAdviseSink, IOleInPlaceSite, IOleControlSite,
                                            IPropertyNotifySink, IOleDocumentSite, com::UntypedDispatch> {
 public:
  explicit ClientSite(const std::shared_ptr<Component>& component) : link_(component) {}
  HRESULT QueryInterface(const IID*, void** out) override;

  // IAdviseSink
  void OnDataChange() override;
  void OnViewChange() override;
  void OnRename() override;
  void OnSave() override;
  void OnClose() override;

  // IOleClientSite
  HRESULT SaveObject() override;
  HRESULT GetContainer(IOleContainer** out) override;
  HRESULT ShowObject() override;
  HRESULT OnShowWindow(int32_t show) override;
  HRESULT RequestNewObjectLayout() override;

  // IOleInPlaceSite
  HRESULT GetWindow(uint32_t* handle) override;
  HRESULT CanInPlaceActivate() override;
  HRESULT OnInPlaceActivate() override;
  HRESULT OnUIActivate() override;
  HRESULT GetWindowContext(IOleInPlaceFrame** frame, RECT* position, RECT* clip) override;
  HRESULT OnUIDeactivate() override;
  HRESULT OnInPlaceDeactivate() override;
  HRESULT OnPosRectChange(const RECT*) override;
  HRESULT Scroll(int32_t, int32_t) override { return E_NOTIMPL; }
  HRESULT DeactivateAndUndo() override;
  HRESULT DiscardUndoState() override { return link_.lock() ? S_OK : E_FAIL; }
  HRESULT Invalidate(const RECT* part) override;
  HRESULT SetFocus(int32_t focus) override;
  HRESULT SetCapture(int32_t capture) override;
  HRESULT SetCaret(const RECT*) override;
  HRESULT SetTimer(uint32_t milliseconds) override;

  // IOleControlSite
  HRESULT OnControlInfoChanged() override;
  HRESULT LockInPlaceActive(int32_t lock) override;
  HRESULT GetExtendedControl(IDispatch** out) override;
  HRESULT OnFocus(int32_t) override { return S_OK; }
  HRESULT TransformCoords(POINT*, uint32_t to) override;
  HRESULT ShowPropertyFrame() override;

  // IPropertyNotifySink
  HRESULT OnChanged(DISPID) override;
  HRESULT OnRequestEdit(DISPID) override;

  // IOleDocumentSite
  HRESULT ActivateMe(IOleDocumentView*) override;

  // IDispatch
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const*, uint32_t, LCID, DISPID*) override { return E_NOTIMPL; }
  HRESULT Invoke(DISPID, const IID*, LCID, uint16_t flags, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override;

 private:
  const ComponentLink link_;
};

// Gets the events of a component, and runs the script's event of the same name (events.cpp).
class EventSink final : public com::Object<com::UntypedDispatch> {
 public:
  explicit EventSink(const std::shared_ptr<Component>& component) : link_(component) {}
  HRESULT QueryInterface(const IID*, void** out) override;
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const*, uint32_t, LCID, DISPID*) override { return E_NOTIMPL; }
  HRESULT Invoke(DISPID, const IID*, LCID, uint16_t flags, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override;

 private:
  const ComponentLink link_;
};

// ---- frame.cpp

// The window whose menu bar shows a component's menus: the sheet that the control is on, else the top-level window.
// Null without a site.
ui::Ref<WindowRecord> menu_window(ControlSite*);
Ref<IOleInPlaceFrame> in_place_frame(const std::shared_ptr<Component>&);
// The frame shows these menus in place of those that the component had in it before. False when there is no frame.
bool enter_frame(const std::shared_ptr<Component>&, std::span<const OLEMENUITEM> menus);
void leave_frame(Component&);  // takes the component's menus and bars out of the frame

}  // namespace kx::ole
