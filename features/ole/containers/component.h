// One component in a control: the interfaces that it has, and the sites through which it reaches its control.
//
// The component may keep references to its sites for ever. They only know the Component weakly, and once that has been
// closed they answer E_FAIL and do nothing.
#pragma once
#include "features/ole/containers/control.h"
#include "features/windows/window.h"
#include "runtime/engine/engine.h"

namespace kx::ole {

class ClientSite;
class EventSink;

inline bool is_mouse(uint32_t message) { return message >= WM_MOUSEMOVE && message <= WM_MOUSEHWHEEL; }

// Our calls into the component go through `ask`, and its own calls come in through its sites.
class Component final : public std::enable_shared_from_this<Component> {
 public:
  explicit Component(KXOLEIP& owner);
  ~Component();

  HRESULT Open(const KXOLEIP::Make&);
  void CloseOleObject();
  KXOLEIP* owner() const { return owner_; }  // null once it has been closed
  ControlSite* site() const { return owner_ ? owner_->site() : nullptr; }
  ObThis* session() const { return s_; }

  // Calls into the component. E_UNEXPECTED when it has faulted or thrown; it may be closed afterwards.
  HRESULT ask(const std::function<HRESULT()>&);
  // Calls one of its interfaces, which stays until the call has returned. S_FALSE without that interface. A fault loses
  // what the function itself holds, so that should be nothing.
  template <class Interface, class Call>
  HRESULT ask(const Ref<Interface>& member, const Call& call) {
    Ref<Interface> target = member;
    if (!target) return S_FALSE;
    const HRESULT result = ask([&] { return call(*target.get()); });
    ask([&] {
      target = {};
      return S_OK;
    });
    return result;
  }

  // Calls an interface that paints. Meanwhile it may call nobody but its canvas.
  template <class Interface, class Call>
  HRESULT paint(const Ref<Interface>& member, const Call& call) {
    const bool outer = std::exchange(drawing, true);
    const HRESULT result = ask(member, call);
    drawing = outer;
    return result;
  }

  Ref<IOleObject> object;
  Ref<IViewObject2> view;       // null: it has no picture
  Ref<IOleControl> control;     // null: it is a document
  Ref<IOleLink> link;           // null: it is embedded
  Ref<IOleDocumentView> pages;  // of a document that fills the control
  uint32_t misc_status = 0;
  bool keeps_size = false;  // its class is registered as one that doesn't choose its own place
  CONTROLINFO control_info{};

  // ---- Activity in place

  Ref<IOleInPlaceObject> in_place;         // while it takes input
  Ref<IOleInPlaceActiveObject> ui_object;  // while it has given the frame one
  ui::Ref<const Guest> guest;              // what its window knows of it meanwhile, and of its menus
  bool ui_active = false;
  bool blocks_window = false;
  bool InPlaceDeactivate();  // false: it refuses
  void UIDeactivate();
  bool OnMessage(uint32_t message, uint32_t wparam, int32_t lparam);  // true: used up
  void SizeChanged(SIZE);
  void Show(ui::Canvas&, SIZE, const ui::Font&);

  // ---- Its bars at the edges of the frame (border.cpp)

  ui::Size BorderArea() const;
  bool RequestBorderSpace(ui::Insets) const;
  HRESULT SetBorderSpace(ui::Insets);
  void ResizeBorder();  // the frame has another size
  void InvalidateBars();
  void DrawBar(uint32_t border, ui::Canvas&, SIZE, const ui::Font&);
  void OnBarMessage(uint32_t border, const Message&);

  // ---- For the sites

  bool drawing = false;        // nothing may run a script now
  int32_t in_place_locks = 0;  // the component wants to stay active
  bool deactivation_waits = false;
  void ReadControlInfo();
  HRESULT DispatchEvent(DISPID, DISPPARAMS*, VARIANT* result, EXCEPINFO*);
  HRESULT PropertyNotice(DISPID, bool asks);
  bool is_event_interface(const IID& id) const { return id == event_interface_; }

 private:
  struct Event {
    DISPID id;
    uint16_t slot;
    RT_ROUTINE_INFO routine;
  };
  void InitOCX();
  void BuildOCXEventMap(ITypeInfo&);
  uint16_t event_taking(std::u16string_view name, const FUNCDESC&) const;
  uint16_t event_named(std::u16string_view name, size_t arguments) const;
  HRESULT error_event(DISPPARAMS*);
  void unadvise(const IID&, uint32_t& cookie);
  void place_bars();

  KXOLEIP* owner_;
  ObThis* const s_;
  Ref<ClientSite> sites_;
  Ref<EventSink> event_sink_;
  std::vector<Event> events_;
  std::vector<std::pair<DISPID, std::u16string>> properties_;
  IID event_interface_ = IID_NULL;
  uint32_t advised_ = 0;
  uint32_t events_advised_ = 0;
  uint32_t properties_advised_ = 0;
  Ref<IOleInPlaceBars> bars_;  // who paints and works them
  ui::Insets border_;
  std::array<ui::Ref<ui::Widget>, 4> strips_;  // that show them, by BORDER_
  bool faulty_view_ = false;
};

}  // namespace kx::ole
