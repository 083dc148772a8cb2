// The record of an olecontrol or olecustomcontrol. The functions of these two classes are written as those of every
// control (features/windows/method.h), and get this record as their first parameter:
//
//   int32_t fnOLECopy(ObThis* s, uint32_t) {
//     return method<int16_t>(s, [](OleRecord& c) { ... c.control->object() ... }, not_shown);
//   }
#pragma once
#include "features/ole/containers/control.h"
#include "features/windows/control.h"

namespace kx::ole {

constexpr int16_t not_shown = -99;

class OleRecord : public CtlData, public ControlSite {
 public:
  // Posted to the control's widget, for work that has to wait until the running call has returned. lparam:
  // kxm_omndatachange runs that event, kxm_omnrename asks a person where a link's file is, and 0 opens a document that
  // is to fill the control.
  static constexpr uint32_t notice_message = WM_USER + 0x101;
  // Posted to the control's widget when a component has refused to be deactivated, so that it is asked again. wparam:
  // the window; lparam: a message that the window gets if the component agrees.
  static constexpr uint32_t deactivate_again = WM_USER + 0x100;
  static constexpr uint32_t component_timer = 21;

  const std::shared_ptr<KXOLEIP> control = std::make_shared<KXOLEIP>(*this);
  // The class that the window names for this control, if no component of that class could be made. An empty control
  // shows this name.
  std::u16string missing_class;
  bool shows_focus = false;
  bool activates_on_focus = false;
  bool activates_on_double_click = false;

  // ---- What every control's record has (features/windows/control.h)

  int32_t procedure(const Message&) override;
  void created() override;
  void ending() override;
  bool set_visible(bool) override;
  void add_tab_stops(std::vector<ui::Ref<CtlData>>&) override;
  bool take_mnemonic(char16_t) override;
  bool show_default(bool) override;
  bool translate(const Message&) override;
  bool deactivate_in_place(uint32_t message_to_repeat) override;
  // In dragging.cpp
  std::optional<int16_t> drag_content(int16_t mode) override;  // `drag` without a mode drags the component
  bool wants(const ui::Cargo&) const override;
  ui::Drop dragged_over(const ui::Cargo&, ui::Drop by_keys, bool first) override;
  void dragged_away(const ui::Cargo&) override;
  void dropped(const ui::Cargo&, ui::Drop by_keys, const std::function<void(ui::Drop)>& taken) override;

  // ---- For the component (ControlSite in control.h)

  ObThis* session() const override { return runtime; }
  ui::Widget& shown_on() const override { return *widget; }
  OB_OBJECT_BASE* script() const override { return obj(); }
  int32_t notify(SystemEvent event) override { return trigger(event).value_or(0); }
  void replaced() override;
  void place_changed(ui::Rect) override;
  com::Variant ambient(DISPID) const override;
  std::u16string application_name() const override;

  // ---- For the functions of scripts

  bool is_drag_target() const;  // a person may drop components on it
  void tell_ambient_change(DISPID);
  // A selected component has a frame.
  void select(bool on) {
    selected_ = on;
    widget->invalidate();
  }
  bool selected() const { return selected_; }

 private:
  std::optional<int32_t> offer(Component&, const Message&);
  bool invisible_at_run_time() const;
  LCID locale() const;
  void load_stored_data();
  bool tell_of_drag(SystemEvent, const ui::Cargo&);  // false: the script refuses
  bool is_default_ = false;                          // the component is the button that Enter presses
  bool selected_ = false;
  bool is_willing_ = false;  // the script takes the component that is being dragged over the control
};

}  // namespace kx::ole
