// One component in a control: the interfaces that it has, and the sites through which it reaches its control. Its
// owner, a KXOLEIP, is what scripts work; the owner's ControlSite is what shows it: a control, or the cell of a grid.
//
// The component may keep references to its sites for ever. A site only has a weak pointer to the Component; once that
// has been closed, the site answers E_FAIL and does nothing.
#pragma once
#include "features/ole/containers/control.h"
#include "features/windows/window.h"
#include "runtime/engine/engine.h"

namespace kx::ole {

class ClientSite;  // sites.h: gets the component's calls
class EventSink;   // and its events

inline bool is_mouse(uint32_t message) { return message >= WM_MOUSEMOVE && message <= WM_MOUSEHWHEEL; }

// Our calls into the component go through `ask`, and its own calls come in through its sites.
class Component final : public std::enable_shared_from_this<Component> {
 public:
  explicit Component(KXOLEIP& owner);
  ~Component();

  HRESULT Open(const KXOLEIP::Make&);  // which makes or loads the component
  void CloseOleObject();
  KXOLEIP* owner() const { return owner_; }  // null once it has been closed
  ControlSite* site() const { return owner_ ? owner_->site() : nullptr; }
  ObThis* session() const { return s_; }

  // Calls into the component. E_UNEXPECTED when it has faulted or thrown; it may be closed afterwards.
  HRESULT ask(const std::function<HRESULT()>&);
  // Calls one of its interfaces, which stays until the call has returned. S_FALSE without that interface. A fault jumps
  // out of `call` without a destructor, so `call` should hold nothing that has to be freed.
  template <class Interface, class Call>
  HRESULT ask(const Ref<Interface>& member, const Call& call) {
    Ref<Interface> target = member;
    if (!target) return S_FALSE;
    const HRESULT result = ask([&] { return call(*target.get()); });
    ask([&] {
      target = {};  // guarded, too: with its last reference the component runs code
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
  bool keeps_size = false;     // its class is registered as one that doesn't choose its own place
  CONTROLINFO control_info{};  // its mnemonics, and which keys it wants for itself

  // ---- Activity in place

  // A component is active in place when people work with it right in its control; when it is also `ui_active`, the
  // window around the control, its frame, may show menus and bars of the component.
  Ref<IOleInPlaceObject> in_place;         // null unless it is active in place
  Ref<IOleInPlaceActiveObject> ui_object;  // hears of the frame's commands; null unless the component has named it
  ui::Ref<const Guest> guest;              // what the frame knows of the component meanwhile, and of its menus
  bool ui_active = false;
  bool blocks_window = false;  // it has had its window disabled
  bool InPlaceDeactivate();    // false: it refuses
  void UIDeactivate();
  bool OnMessage(uint32_t message, uint32_t wparam, int32_t lparam);  // true: used up
  void SizeChanged(SIZE);
  void Show(ui::Canvas&, SIZE, const ui::Font&);

  // ---- Its bars at the edges of the frame (border.cpp). `border` is one of the numbers BORDER_.

  ui::Size BorderArea() const;
  bool RequestBorderSpace(ui::Insets) const;
  HRESULT SetBorderSpace(ui::Insets);
  void ResizeBorder();  // the frame has another size
  void InvalidateBars();
  void DrawBar(uint32_t border, ui::Canvas&, SIZE, const ui::Font&);
  void OnBarMessage(uint32_t border, const Message&);

  // ---- For the sites

  bool drawing = false;             // nothing may run a script now
  int32_t in_place_locks = 0;       // how often the component has asked to stay active
  bool deactivation_waits = false;  // until the last of these locks has gone
  void ReadControlInfo();
  HRESULT DispatchEvent(DISPID, DISPPARAMS*, VARIANT* result, EXCEPINFO*);
  HRESULT PropertyNotice(DISPID, bool asks);  // a property has changed; `asks`: may it change?
  bool is_event_interface(const IID& id) const { return id == event_interface_; }

 private:
  // An event of the component, and the script's that it runs.
  struct Event {
    DISPID id;
    uint16_t slot;
    RT_ROUTINE_INFO routine;
  };
  void InitOCX();
  void BuildOCXEventMap(ITypeInfo&);
  // The slot of the script's event of that name, which takes what the component's event gives, or so many arguments.
  uint16_t event_taking(std::u16string_view name, const FUNCDESC&, const TLIBATTR&) const;
  uint16_t event_named(std::u16string_view name, size_t arguments) const;
  HRESULT error_event(DISPPARAMS*);  // the component reports a failure
  void unadvise(const IID&, uint32_t& cookie);
  void place_bars();

  KXOLEIP* owner_;
  ObThis* const s_;
  Ref<ClientSite> sites_;
  Ref<EventSink> event_sink_;
  std::vector<Event> events_;
  std::vector<std::pair<DISPID, std::u16string>> properties_;  // their names, for notices that have only the numbers
  IID event_interface_ = IID_NULL;
  // The numbers under which the component has noted whom it tells of changes, events and properties; 0: it tells
  // nobody.
  uint32_t advised_ = 0;
  uint32_t events_advised_ = 0;
  uint32_t properties_advised_ = 0;
  Ref<IOleInPlaceBars> bars_;                  // the component's side of its bars: paints them and gets the mouse
  ui::Insets border_;                          // how wide they are
  std::array<ui::Ref<ui::Widget>, 4> strips_;  // the widgets that show them, by BORDER_
  bool faulty_view_ = false;                   // it has faulted while it painted, and isn't asked to again
};

}  // namespace kx::ole
