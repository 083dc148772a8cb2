// What a component sees of us. Private to component.cpp, sites.cpp and frame.cpp.
#pragma once
#include <thread>

#include "features/ole/containers/component.h"

namespace kx::ole {

// The Component, as long as there is one and it is asked on its own thread.
class ComponentLink {
 public:
  explicit ComponentLink(const std::shared_ptr<Component>& component) : component_(component) {}
  std::shared_ptr<Component> lock() const {
    if (thread_ != std::this_thread::get_id()) return nullptr;
    std::shared_ptr<Component> component = component_.lock();
    if (!component || !component->site()) return nullptr;
    return component;
  }

 private:
  const std::weak_ptr<Component> component_;
  const std::thread::id thread_ = std::this_thread::get_id();
};

// Everything but the frame and the events. Its IDispatch answers the ambient properties.
class ClientSite final : public com::Object<IOleClientSite, IAdviseSink, IOleInPlaceSite, IOleControlSite,
                                            IPropertyNotifySink, IOleDocumentSite, com::UntypedDispatch> {
 public:
  explicit ClientSite(const std::shared_ptr<Component>& component) : link_(component) {}
  HRESULT QueryInterface(const IID*, void** out) override;

  void OnDataChange() override;
  void OnViewChange() override;
  void OnRename() override;
  void OnSave() override;
  void OnClose() override;

  HRESULT SaveObject() override;
  HRESULT GetContainer(IOleContainer** out) override;
  HRESULT ShowObject() override;
  HRESULT OnShowWindow(int32_t show) override;
  HRESULT RequestNewObjectLayout() override;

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

  HRESULT OnControlInfoChanged() override;
  HRESULT LockInPlaceActive(int32_t lock) override;
  HRESULT GetExtendedControl(IDispatch** out) override;
  HRESULT OnFocus(int32_t) override { return S_OK; }
  HRESULT TransformCoords(POINT*, uint32_t to) override;
  HRESULT ShowPropertyFrame() override;

  HRESULT OnChanged(DISPID) override;
  HRESULT OnRequestEdit(DISPID) override;

  HRESULT ActivateMe(IOleDocumentView*) override;

  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const*, uint32_t, LCID, DISPID*) override { return E_NOTIMPL; }
  HRESULT Invoke(DISPID, const IID*, LCID, uint16_t flags, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override;

 private:
  const ComponentLink link_;
};

// Where a control's events arrive. Each goes on to the event of the script that has its name.
class EventSink final : public com::Object<com::UntypedDispatch> {
 public:
  explicit EventSink(const std::shared_ptr<Component>& component) : link_(component) {}
  HRESULT QueryInterface(const IID*, void** out) override;
  HRESULT GetIDsOfNames(const IID*, const OLECHAR* const*, uint32_t, LCID, DISPID*) override { return E_NOTIMPL; }
  HRESULT Invoke(DISPID, const IID*, LCID, uint16_t flags, DISPPARAMS*, VARIANT*, EXCEPINFO*, uint32_t*) override;

 private:
  const ComponentLink link_;
};

// The window whose bar shows a component's menus: the sheet, else the one without a parent. Null without a site.
ui::Ref<WindowRecord> menu_window(ControlSite*);
Ref<IOleInPlaceFrame> in_place_frame(const std::shared_ptr<Component>&);
// The frame shows these menus in place of those that the component had in it before.
bool enter_frame(const std::shared_ptr<Component>&, std::span<const OLEMENUITEM> menus);
void leave_frame(Component&);  // takes the component's menus and bars out of it

}  // namespace kx::ole
