// Makes menu items from a tree of menu objects, and finds them again. Each item that can be chosen has a number, its
// command, which tells the window what a person has chosen.
#include "features/windows/menus/menu_items.h"

#include "features/windows/menus/menus.h"
#include "features/windows/resources.h"
#include "runtime/classes/declare.h"
#include "runtime/classes/info.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/menu.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

namespace f = ids::menu;     // the fields of a menu object
constexpr int deepest = 32;  // levels of menus within each other

// The field `shortcut` has the key in its low byte, and in the next byte the keys that must be held with it.
std::optional<ui::Key> shortcut_of(int16_t word) {
  enum { control = 0x100, alt = 0x200, shift = 0x400 };
  const auto key = uint8_t(word);
  if (!key) return {};
  return ui::Key{key, {.shift = bool(word & shift), .control = bool(word & control), .alt = bool(word & alt)}};
}

// Whether the object may become an item of the menu `above`. A script can put anything into item[], also a menu into
// itself.
bool can_be_below(Ref<MenuItemData> above, const OB_OBJECT_BASE* object) {
  int depth = 0;
  for (; above; above = above->parent.lock()) {
    if (above->obj() == object) return false;
    ++depth;
    if (depth == deepest) return false;
  }
  return true;
}

void collect(const ui::MenuItem& menu, MenuItems& all) {
  for (const Ref<ui::MenuItem>& item : menu.items) {
    collect(*item, all);
    if (auto data = std::dynamic_pointer_cast<MenuItemData>(item)) all.push_back(std::move(data));
  }
}

}  // namespace

bool is_menu(ObThis* s, const OB_OBJECT_BASE* object) {
  if (!object || object->isNonLocal()) return false;  // non-local: a proxy for an object that lives elsewhere
  const uint16_t type = ob_get_obinst_system_class(s, object);
  return type == ids::type::menu || type == ids::type::menucascade;
}

MenuItems FN_CollectMenuItems(const ui::MenuItem& root) {
  MenuItems all;
  collect(root, all);
  return all;
}

// ---- An item's object

std::u16string MenuItemData::string(uint16_t field) const {
  return std::u16string(obj() ? string_field(obj(), field) : u"");
}

void MenuItemData::store_flag(uint16_t field, bool on) {
  if (obj()) ob_set_field(obj(), field, node_boolean(on));
}

void MenuItemData::read_state() {
  text = string(f::text);
  visible = flag(f::visible);
  enabled = flag(f::enabled);
  checked = flag(f::checked) && !has_popup();  // a title or submenu shows no check mark
  is_default = flag(f::default_);
}

// An item shows the picture of its button in the toolbar, with the greys of old pictures adapted to our buttons ("3D").
// For a missing picture, the field may say "NotFound!".
void MenuItemData::read_picture(ObThis* s) {
  const std::u16string name = string(f::toolbaritemname);
  const bool has_picture = !name.empty() && name != u"NotFound!";
  if (has_picture) picture = FN_ResCreateBitmap3D(s, name);
  else picture = nullptr;
}

// ---- Building

// Gives out commands for new items. New commands follow the highest one in use. So if a command is still on its way to
// an item that is gone, no other item gets it.
class MenuRegistry::Commands {
 public:
  explicit Commands(const MenuItems& all) {
    for (const Ref<MenuItemData>& item : all) {
      used_[item->command] = true;  // this may also set used_[0], which next() never reads
      last_ = std::max(last_, item->command);
    }
  }

  // Answers 0 when all commands are in use. An item with the command 0 can be seen, but not chosen.
  uint16_t next() {
    for (int tried = first; tried < end; ++tried) {
      ++last_;
      if (last_ >= end) last_ = first;
      if (used_[last_]) continue;
      used_[last_] = true;
      return last_;
    }
    return 0;
  }

 private:
  static constexpr int first = first_command;
  static constexpr int end = 0xF000;  // the system's commands begin there
  std::vector<bool> used_ = std::vector<bool>(end);
  uint16_t last_ = first - 1;
};

// Makes an item for each object in the menu's item[], with all items below it. `inherited`: the menu's class descends
// from another class of the application, whose items come first in item[].
void MenuRegistry::add_children(const Ref<MenuItemData>& menu, bool inherited, Commands& commands) {
  std::vector<OB_OBJECT_BASE*> objects;
  const ScriptArray* const array = ob_get_array_field(menu->obj(), f::item);
  for (uint32_t i = 0; array && i < array->count; ++i) {
    OB_OBJECT_BASE* const object = array->at(i)->object;
    if (is_menu(s_, object) && can_be_below(menu, object)) objects.push_back(object);
  }
  // The ancestor may want some items, such as "Help", to stay after those that its descendants add.
  const auto keeps_place = [](auto* object) { return !ob_get_int_field(object, f::shifttoright); };
  if (inherited) std::stable_partition(objects.begin(), objects.end(), keeps_place);

  for (OB_OBJECT_BASE* object : objects) {
    const auto item = std::make_shared<MenuItemData>();
    item->window = menu->window;
    item->parent = menu;
    all_.push_back(item);
    refer_from_outside(s_, &item->object_, object);
    menu->items.push_back(item);
    // Called first, since the next lines depend on whether the item has a popup.
    add_children(item, inherited, commands);
    item->read_state();
    item->read_picture(s_);
    item->shortcut = shortcut_of(item->number(f::shortcut));
    // In a window's bar even an item that looks like a line can be chosen.
    const bool menu_is_root = menu->parent.expired();
    const bool in_bar = menu_is_root && !menu->window.expired();
    const bool can_be_chosen = in_bar || !item->is_line();
    if (!item->has_popup() && can_be_chosen) item->command = commands.next();
  }
}

Ref<MenuItemData> MenuRegistry::build(OB_OBJECT_BASE* menu, const Ref<WindowRecord>& window) {
  Commands commands(all_);
  const auto root = std::make_shared<MenuItemData>();
  root->window = window;
  all_.push_back(root);
  refer_from_outside(s_, &root->object_, menu);
  root->text = root->string(f::text);
  add_children(root, ob_is_class_inherited(s_, ob_get_obinst_class_hndl(menu)), commands);
  return root;
}

void MenuRegistry::release(const Ref<MenuItemData>& root) {
  if (!root) return;
  MenuItems leaving = FN_CollectMenuItems(*root);
  leaving.push_back(root);
  // First the items let go of all objects without destroying any, so that no script runs in between.
  for (const Ref<MenuItemData>& item : leaving) {
    item->command = 0;
    if (item != root && item->obj()) ob_clear_instance_ref_no_del(s_, &item->object_);
  }
  // This also removes items of other menus whose objects a script has destroyed.
  std::erase_if(all_, [&](const Ref<MenuItemData>& item) { return item != root && !item->obj(); });
  // This may destroy the whole tree of objects, and run their destructors.
  if (root->obj()) ob_clear_instance_ref(s_, &root->object_);
  std::erase(all_, root);
}

// Lets go of all objects without destroying any, so no destructor runs.
void MenuRegistry::application_ends(ObThis*) {
  for (const Ref<MenuItemData>& item : std::exchange(all_, {}))
    if (item->obj()) ob_clear_instance_ref_no_del(s_, &item->object_);
  popup_opening = false;  // no menu is left that could open
}

// ---- Finding

MenuItems MenuRegistry::items_of(const OB_OBJECT_BASE* object) const {
  MenuItems found;
  if (!object) return found;
  for (const Ref<MenuItemData>& item : all_) {
    const bool is_root = item->parent.expired();
    if (item->obj() == object && !is_root) found.push_back(item);
  }
  return found;
}

Ref<MenuItemData> MenuRegistry::by_command(uint16_t command) const {
  if (!command) return nullptr;  // many items have no command
  for (const Ref<MenuItemData>& item : all_)
    if (item->command == command) return item;
  return nullptr;
}

Ref<MenuItemData> MenuRegistry::by_popup(uint32_t handle) const {
  for (const Ref<MenuItemData>& item : all_)
    if (item->has_handle(handle)) return item;
  return nullptr;
}

}  // namespace kx
