// Scripts describe a menu by a tree of objects: the field item[] of each object has the objects of its items. For the
// toolkit, a menu item is made from each object. One object can have several items: in a menu bar, and in a popup that
// a script shows.
#pragma once
#include "features/windows/window.h"
#include "platform/toolkit/menus/menu.h"
#include "runtime/model/feature.h"

namespace kx {

namespace ui {
struct ToolItem;
}

// An item as the toolkit shows it, and the object that it is made of.
class MenuItemData final : public ui::MenuItem {
 public:
  std::weak_ptr<WindowRecord> window;  // the window whose menu has the item; none for a popup that a script shows
  std::weak_ptr<MenuItemData> parent;  // none: the item is the root, which stands for the whole menu
  std::weak_ptr<ui::ToolItem> tool;    // the item's button in a toolbar

  OB_OBJECT_BASE* obj() const { return object_.object; }  // null once the object is destroyed, or the menu is gone
  int16_t number(uint16_t field) const { return obj() ? ob_get_int_field(obj(), field) : 0; }
  bool flag(uint16_t field) const { return number(field) != 0; }
  std::u16string string(uint16_t field) const;
  void store_flag(uint16_t field, bool);
  void read_state();  // text, visible, enabled, checked and default
  void read_picture(ObThis*);

 private:
  friend class MenuRegistry;
  OBDATA object_;  // the item's object; this reference keeps it alive, unless a script destroys it
};

using MenuItems = std::vector<Ref<MenuItemData>>;

// All menus that an application has in bars or popups, in the order in which they were made.
class MenuRegistry final : public FeatureState {
 public:
  // Lower commands belong to toolbar buttons of the host program, to the menus of components that are active in a
  // window, and to lists of sheets.
  static constexpr int first_command = 10001;
  explicit MenuRegistry(ObThis* s) : s_(s) {}
  static MenuRegistry& of(ObThis* s) { return state_of<MenuRegistry>(s); }

  // Makes the items of a menu, and answers the root. Without a window, the menu is a popup.
  Ref<MenuItemData> build(OB_OBJECT_BASE* menu, const Ref<WindowRecord>& window = {});
  void release(const Ref<MenuItemData>& root);

  MenuItems items_of(const OB_OBJECT_BASE*) const;  // the oldest first, without roots
  Ref<MenuItemData> by_command(uint16_t) const;
  Ref<MenuItemData> by_popup(uint32_t handle) const;

  // True while an event runs after which a popup will be shown. During that event, scripts can't exchange the menu.
  bool popup_opening = false;

  // The application can end before the run does. Both functions let go of all menus.
  void application_ends(ObThis*) override;
  void run_ends(ObThis* s) override { application_ends(s); }

 private:
  class Commands;
  void add_children(const Ref<MenuItemData>&, bool inherited, Commands&);

  ObThis* const s_;
  MenuItems all_;
};

// All items below the root; each item comes after the items below it.
MenuItems FN_CollectMenuItems(const ui::MenuItem& root);

}  // namespace kx
