// The classes menu and menucascade: what their fields and functions do. Also changemenu, a function of windows.
#include "features/windows/menus/menu_items.h"
#include "features/windows/menus/menus.h"
#include "features/windows/method.h"
#include "features/windows/toolbars/toolbars.h"
#include "platform/toolkit/desktop.h"
#include "runtime/events/app_info.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/ids/menu.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::menu;  // the fields of a menu object

// The functions `check` and `uncheck`. They answer 1, or -1 for an item that shows no check mark. If the object has
// items in several menus, the oldest one decides.
int32_t set_checked(ObThis* s, bool on) {
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const MenuItems items = MenuRegistry::of(s).items_of(object);
  const bool can_be_checked = !items.empty() && items[0]->visible && !items[0]->has_popup();
  if (!can_be_checked) return Arguments(s).answer(node_integer(-1));
  items[0]->store_flag(f::checked, on);
  FN_MenuFieldUpdate(s, object, f::checked);
  return Arguments(s).answer(node_integer(1));
}

// The functions `enable` and `disable`. The field changes in any case; the answer -1 only says that no window's menu
// has the item.
int32_t set_enabled(ObThis* s, bool on) {
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const bool shown = !MenuRegistry::of(s).items_of(object).empty();
  ob_set_field(object, f::enabled, node_boolean(on));
  FN_MenuFieldUpdate(s, object, f::enabled);
  return Arguments(s).answer(node_integer(shown ? 1 : -1));
}

// The window to which a popup menu sends its commands: the application's active window, else the window that was opened
// or activated last.
Ref<ui::Widget> popup_owner(ObThis* s) {
  const Ref<CtlData> active = FN_GetWindowRecord(ui::desktop().active().get());
  if (active && active->runtime == s) return active->widget;
  const Ref<CtlData> latest = s->app_info ? FN_GetWindowRecord(s->app_info->mainWindow) : nullptr;
  return latest ? latest->widget : nullptr;
}

bool can_carry_menu(const WindowRecord& window) {
  return window.flag(ids::window::border) || window.flag(ids::window::titlebar) || window.kind == WindowKind::response;
}

}  // namespace

void FN_MenuFieldUpdate(ObThis* s, OB_OBJECT_BASE* object, uint16_t field) {
  for (const Ref<MenuItemData>& item : MenuRegistry::of(s).items_of(object)) {
    if (!item->obj()) continue;
    const bool is_state = field >= f::visible && field <= f::default_;  // their numbers follow each other
    if (is_state) item->read_state();
    if (field == f::toolbaritemname) item->read_picture(s);
    item->changed();
    FN_ToolItemMenuFieldChanged(item, field);
  }
}

// Makes the menus of windows anew, since scripts also call `show` and `hide` after they have changed item[] or a
// shortcut. While an event runs after which a popup opens, menus can't be exchanged, so this does nothing.
std::optional<int16_t> set_menu_shown(ObThis* s, OB_OBJECT_BASE* object, bool on) {
  if (!is_menu(s, object)) return {};  // then the caller shows or hides a control
  const MenuItems items = MenuRegistry::of(s).items_of(object);
  if (items.empty()) return {};
  if (MenuRegistry::of(s).popup_opening || items[0]->visible == on) return 1;
  items[0]->store_flag(f::visible, on);
  for (const Ref<MenuItemData>& item : items) {
    const Ref<WindowRecord> window = item->window.lock();
    if (!item->obj()) continue;
    if (window && window->menu && window->menu->obj()) {
      FN_WindowChangeMenu(*window, window->menu->obj(), /*window_list=*/{});
    } else {
      item->read_state();
      item->changed();
    }
  }
  return 1;
}

// The handle of the menu in which scripts find the item: they find it by its position if it has a popup, else by its
// command.
uint32_t menu_handle(ObThis* s, OB_OBJECT_BASE* object) {
  if (!is_menu(s, object)) return 0;
  const MenuItems items = MenuRegistry::of(s).items_of(object);
  if (items.empty()) return 0;
  Ref<MenuItemData> menu = items[0]->parent.lock();
  if (!items[0]->has_popup()) {  // by the root's handle, all commands below the root can be found
    while (menu && !menu->parent.expired()) menu = menu->parent.lock();
  }
  return menu ? menu->handle() : 0;
}

int32_t fnCheck(ObThis* s, uint32_t) { return set_checked(s, true); }
int32_t fnUnCheck(ObThis* s, uint32_t) { return set_checked(s, false); }
int32_t fnEnable(ObThis* s, uint32_t) { return set_enabled(s, true); }
int32_t fnDisable(ObThis* s, uint32_t) { return set_enabled(s, false); }

// popmenu(x, y), in units of the window that owns the popup. Returns when a person has chosen or cancelled.
int32_t fnPopMenu(ObThis* s, uint32_t) {
  Arguments arguments(s);
  OB_OBJECT_BASE* const object = ot_get_curr_obinst_expr(s);
  const int16_t x = arguments.integer();
  const int16_t y = arguments.integer();
  if (arguments.null) return arguments.answer(node_integer(-1));
  const ScriptArray* const items = ob_get_array_field(object, f::item);
  if (!items || !items->count) {
    rt_error(s, err_null_object);
    return 0;
  }
  const Ref<ui::Widget> owner = popup_owner(s);
  if (!owner) return arguments.answer(node_integer(-1));

  MenuRegistry& registry = MenuRegistry::of(s);
  const Ref<MenuItemData> menu = registry.build(object);
  const Ref<ui::MenuItem> chosen = ui::track_popup(*owner, menu, owner->to_screen({pixels_x(x), pixels_y(y)}));
  if (chosen && chosen->visible && chosen->enabled) owner->send(WM_COMMAND, chosen->command);
  registry.release(menu);
  return arguments.answer(node_integer(1));
}

// changemenu(variable [, position]): gives the window a new menu, of the variable's class. `position` is the title
// below which the sheets are listed, from 1.
int32_t fnChangeMenu(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const Ref<WindowRecord> window = window_of_object(ot_get_curr_obinst_expr(s));
  RefPackage* const variable = arguments.variable();
  int16_t position = 0;
  if (arguments.more()) position = arguments.integer();
  // An object of a built-in class has no items.
  const bool has_no_items = !variable || variable->type == ids::type::menu || variable->type == ids::type::menucascade;
  const bool may_change = window && can_carry_menu(*window) && !MenuRegistry::of(s).popup_opening;
  if (arguments.null || has_no_items) return arguments.answer(node_integer(-1));
  if (!may_change) return arguments.answer(node_integer(-1));
  OB_OBJECT_BASE* const menu = ot_create_obinst_at_lval(s, variable);
  if (!menu) return 0;
  FN_WindowChangeMenu(*window, menu, position - 1);
  return arguments.answer(node_integer(1));
}

}  // namespace kx
