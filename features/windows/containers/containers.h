// User objects, the tab control whose pages they can be, and controls that scripts open into a window or a tab.
#pragma once
#include "features/windows/held_value.h"
#include "features/windows/window.h"
#include "platform/toolkit/tabs/tab_control.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {

class TabRecord;

// A group of controls in a window, or a page of a tab control (user_object.cpp).
class UserObject : public CtlData {
 public:
  bool has_controls = false;  // false: this page gets its controls when it is first shown
  draw::ImageRef picture;     // of its tab
  ui::Size designed_size;     // the area that its scroll bars reach
  const uint32_t tab_number = ui::new_item_number();
  // What `opentabwithparm` gave to a page whose constructor has to wait.
  std::optional<HeldValue> parameter;

  Ref<TabRecord> tab() const;        // null unless it is a page
  bool stands_for_outsider() const;  // an empty box, in place of a control from outside
  void create_late();                // makes the page's controls now, and runs the constructors

  int32_t procedure(const Message&) override;
  bool create_children() override;
  void trigger_on_controls(SystemEvent) override;
  bool set_visible(bool) override;
  void add_tab_stops(std::vector<Ref<CtlData>>& stops) override { add_tab_stops_within(*this, stops); }
  void ended() override;

 private:
  // Which of its events have run last.
  enum class Stage : uint8_t { made, constructed, destructed } stage_ = Stage::made;
};

// The record of a tab control (tab.cpp). Its children are the pages, in the order of their tabs.
class TabRecord final : public CtlData {
 public:
  ui::TabControl& tabs() const { return as<ui::TabControl>(); }
  std::vector<Ref<UserObject>> pages() const;
  Ref<UserObject> selected_page() const { return selected_.lock(); }
  int32_t index_of(const CtlData* page) const;  // -1: it is none of them

  void pages_changed();  // call it after a change in the number of pages, their order, or what their tabs show
  void palette_changed() override {
    CtlData::palette_changed();
    pages_changed();
  }
  void restyle();  // with the style that the fields say
  void restyle(ui::TabControl::Style);
  void show_selected();             // the page of the widget's selected tab
  void select_near(int32_t index);  // selects the page there or the next one, unless a page is selected
  bool select_by_letter(char16_t mnemonic);
  void focus_page();
  bool move(int32_t from, int32_t to);

  int32_t procedure(const Message&) override;
  void created() override;
  void add_tab_stops(std::vector<Ref<CtlData>>&) override;
  bool cycle_pages(bool backward) override;

 private:
  void fit_pages();
  void first_selection();

  std::weak_ptr<UserObject> selected_;
  bool told_ = false;  // scripts have heard which page is selected
};

// ---- Controls that are opened and closed by scripts (opened.cpp)

// The arguments of a native that opens a control, such as `openuserobject`:
//   (variable [, parameter] [, class name] [, numbers])
// Only natives such as `openuserobjectwithparm` have a parameter. The native reads the numbers one after the other, by
// `number`.
class OpenControlRequest {
 public:
  OpenControlRequest(ObThis*, uint32_t count, bool with_parameter);
  int16_t number();  // the next argument; 0 when there is none

  // The variable's object, or a new one in the variable. Null if there can be none, or if it is shown already.
  OB_OBJECT_BASE* object(CtlData& container, bool always_new);
  void store_parameter();  // where the control's events find it: in the object `message`
  const std::optional<OBDATA>& parameter() const { return parameter_; }
  int32_t answer(bool opened);  // ends the native

 private:
  ObThis* const s_;
  Arguments arguments_;
  RefPackage* variable_;
  std::optional<OBDATA> parameter_;
  std::optional<OBDATA> next_;  // an argument that was read already, but is no class name
  std::optional<std::u16string> class_name_;
};

Ref<CtlData> FN_AttachOpenedControl(OB_OBJECT_BASE*, CtlData& container);  // the caller then runs its constructor
bool FN_CloseOpenedControl(CtlData&);
// Makes the array field anew in which scripts find the container's controls.
void FN_RebuildControlArray(CtlData& container);

}  // namespace kx
