// User objects, the tab control whose pages they can be, and controls that scripts open into a window or a tab.
#pragma once
#include "features/windows/held_value.h"
#include "features/windows/window.h"
#include "platform/toolkit/tabs/tab_control.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {

class TabRecord;

class UserObject : public CtlData {
 public:
  bool has_controls = false;  // a page may wait for them until it is shown
  draw::ImageRef picture;     // of its tab
  ui::Size designed_size;     // what its scroll bars reach
  // What `opentabwithparm` gave to a page whose constructor has to wait.
  std::optional<HeldValue> parameter;

  Ref<TabRecord> tab() const;  // null unless it is a page
  bool custom() const;         // else it stands for a control from outside, and is an empty box
  void create_late();          // the controls that it has waited for; the constructors run

  int32_t procedure(const Message&) override;
  bool create_children() override;
  void trigger_on_controls(SystemEvent) override;
  bool set_visible(bool) override;
  void add_tab_stops(std::vector<Ref<CtlData>>& stops) override { FN_TabStopsWithin(*this, stops); }
  void ended() override;

 private:
  enum class Stage : uint8_t { made, constructed, destructed } stage_ = Stage::made;
};

// Its children are the pages, in the order of their tabs.
class TabRecord final : public CtlData {
 public:
  ui::TabControl& tabs() const { return as<ui::TabControl>(); }
  std::vector<Ref<UserObject>> pages() const;
  Ref<UserObject> selected_page() const { return selected_.lock(); }
  int32_t index_of(const CtlData* page) const;  // -1: it is none of them

  void pages_changed();  // their number, their order, or what their tabs show
  void palette_changed() override {
    CtlData::palette_changed();
    pages_changed();
  }
  void restyle();
  void restyle(ui::TabControl::Style);
  void show_selected();             // the page of the widget's selected tab
  void select_near(int32_t index);  // unless one is selected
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
  bool told_ = false;  // scripts have heard of a selection
};

// ---- Controls that are opened and closed by scripts

// Reads (variable [, parameter] [, class name]); what follows is the native's to read.
class OpenControlRequest {
 public:
  OpenControlRequest(ObThis*, uint32_t count, bool with_parameter);
  int16_t number();  // the next argument; 0 when there is none

  // The variable's object, or a new one in the variable. It isn't shown yet.
  OB_OBJECT_BASE* object(CtlData& container, bool always_new);
  void store_parameter();
  const std::optional<OBDATA>& parameter() const { return parameter_; }
  int32_t answer(bool opened);  // ends the native

 private:
  ObThis* const s_;
  Arguments arguments_;
  RefPackage* variable_;
  std::optional<OBDATA> parameter_;
  std::optional<OBDATA> next_;
  std::optional<std::u16string> class_name_;
};

Ref<CtlData> FN_AttachOpenedControl(OB_OBJECT_BASE*, CtlData& container);  // its constructor is the caller's to run
bool FN_CloseOpenedControl(CtlData&);
void FN_RebuildControlArray(CtlData& container);

}  // namespace kx
