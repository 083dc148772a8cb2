// The items that are made of menu objects, and an application's registry of them. One object can have several: in
// a bar, and in a popup that a script shows.
#pragma once
#include "features/windows/window.h"
#include "platform/toolkit/menus/menu.h"
#include "runtime/h/feature.h"

namespace kx {

namespace ui {
struct ToolItem;
}

// An item as the toolkit shows it, and the object that it is made of.
class MenuItemData final : public ui::MenuItem {
 public:
  std::weak_ptr<WindowRecord> window;  // whose bar has it; none in a popup
  std::weak_ptr<MenuItemData> parent;
  std::weak_ptr<ui::ToolItem> tool;

  OB_OBJECT_BASE* obj() const { return object_.object; }  // null once it is destroyed, or the menu is gone
  int16_t number(uint16_t field) const { return obj() ? ob_get_int_field(obj(), field) : 0; }
  bool flag(uint16_t field) const { return number(field) != 0; }
  std::u16string string(uint16_t field) const;
  void store_flag(uint16_t field, bool);
  void read_state();  // text, visible, enabled, checked and default
  void read_picture(ObThis*);

 private:
  friend class MenuRegistry;
  OBDATA object_;  // a holder
};

using MenuItems = std::vector<Ref<MenuItemData>>;

// All menus that an application has in bars or popups, in the order in which they were made.
class MenuRegistry final : public FeatureState {
 public:
  static constexpr int first_command = 10001;
  explicit MenuRegistry(ObThis* s) : s_(s) {}
  static MenuRegistry& of(ObThis* s) { return state_of<MenuRegistry>(s); }

  // The root stands for the object itself, and can't be found.
  Ref<MenuItemData> build(OB_OBJECT_BASE* menu, const Ref<WindowRecord>& window = {});
  void release(const Ref<MenuItemData>& root);

  MenuItems items_of(const OB_OBJECT_BASE*) const;  // the oldest first
  Ref<MenuItemData> by_command(uint16_t) const;
  Ref<MenuItemData> by_popup(uint32_t handle) const;

  bool popup_opening = false;  // the event of a popup runs, and the menu must stay

  void application_ends(ObThis*) override;
  void run_ends(ObThis* s) override { application_ends(s); }

 private:
  class Commands;
  void add_children(const Ref<MenuItemData>&, bool inherited, Commands&);

  ObThis* const s_;
  MenuItems all_;
};

MenuItems FN_CollectMenuItems(const ui::MenuItem& root);  // all below it, each popup behind its items

}  // namespace kx
