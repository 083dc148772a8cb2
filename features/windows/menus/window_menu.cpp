// Giving a window its menu, exchanging it, and the list of sheets in it.
#include <algorithm>

#include "features/windows/menus/menu_items.h"
#include "features/windows/menus/menus.h"
#include "features/windows/toolbars/toolbars.h"
#include "platform/text/letters.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "platform/toolkit/menus/menu_bar.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/menu.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;  // the fields of a window
// The items that list a frame's sheets have the commands 200 to 399. The commands of menu objects begin far above.
constexpr uint16_t first_sheet_command = 200;
constexpr uint16_t most_listed = 200;

bool names_a_menu(const WindowRecord& window) {
  return window.text(f::menuname).find_first_not_of(u' ') != std::u16string::npos;
}

OB_OBJECT_BASE* menu_object(const WindowRecord& window) {
  return window.obj() ? ob_get_inst_field(window.obj(), f::menuid) : nullptr;
}

// If the menu is a proxy, it ends even if the object for which it stands can't be destroyed.
void destroy_menu_object(WindowRecord& window) {
  if (OB_OBJECT_BASE* const menu = menu_object(window)) menu->destroy();
}

// The title below which the sheets are listed: the one at `position` among the visible titles, from 0, if it has a
// popup. Otherwise, and for -1, it is the last but one, since the last title is mostly that of the help.
Ref<MenuItemData> title_for_sheets(const MenuItemData& root, int32_t position) {
  MenuItems titles;
  for (const Ref<ui::MenuItem>& item : root.items)
    if (item->visible) titles.push_back(std::static_pointer_cast<MenuItemData>(item));
  if (position < -1) position = 0;
  const size_t wanted = size_t(position);  // -1 becomes a number that no title has
  if (wanted < titles.size() && titles[wanted]->has_popup()) return titles[wanted];
  if (titles.empty()) return nullptr;
  if (titles.size() == 1) return titles[0];
  return titles[titles.size() - 2];
}

void build_menu(WindowRecord& window, OB_OBJECT_BASE* menu) {
  window.menu = MenuRegistry::of(window.runtime).build(menu, window.self());
  // `parentwindow` is the window whose script has made the menu. If there was none, it is the one that shows the menu.
  MenuItems all = FN_CollectMenuItems(*window.menu);
  all.push_back(window.menu);
  for (const Ref<MenuItemData>& item : all)
    if (!ob_get_inst_field(item->obj(), ids::menu::parentwindow))
      ob_set_obinst_field(item->obj(), ids::menu::parentwindow, window.obj());
}

// The sheet whose menu the frame shows: the active one, or while that ends, the sheet that will follow it. Null if
// there is no sheet.
Ref<WindowRecord> front_sheet(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = active_sheet(frame);
  if (!sheet || !sheet->widget->ending()) return sheet;
  const std::vector<Ref<ui::Window>> others = frame.window_widget().mdi_client()->sheets();
  if (others.empty()) return nullptr;
  return std::dynamic_pointer_cast<WindowRecord>(FN_GetWindowRecord(others[0].get()));
}

Ref<WindowRecord> menu_source(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = front_sheet(frame);
  if (sheet && sheet->menu) return sheet;
  return frame.self();
}

// The window whose toolbars the frame shows. A sheet without a menu can have buttons, too: those that the program which
// runs the application has added.
Ref<WindowRecord> tool_source(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = front_sheet(frame);
  if (sheet && (sheet->menu || toolbar_has_buttons(*sheet))) return sheet;
  return frame.self();
}

// The bar of a window with a guest. Titles come in groups, and each group is either the window's or the guest's. File,
// container and window are the window's, of which the first and the last get only one visible title each.
Ref<ui::MenuItem> merged_menu(const MenuItemData* own, const Guest& guest) {
  using namespace ids::menumergeoption;
  auto bar = std::make_shared<ui::MenuItem>();
  for (int32_t group = mergefile; group < mergeexclude; ++group) {  // titles of mergeexclude aren't shown
    const bool of_window = group == mergefile || group == mergecontainer || group == mergewindow;
    if (!of_window) {
      for (const auto& [wanted, title] : guest.titles)
        if (wanted == group) bar->items.push_back(title);
      continue;
    }
    if (!own) continue;
    for (const Ref<ui::MenuItem>& title : own->items) {
      const int32_t own_group = static_cast<MenuItemData&>(*title).number(ids::menu::mergeoption);
      if (own_group != group || !title->has_popup()) continue;
      bar->items.push_back(title);
      if (group != mergecontainer && title->visible) break;
    }
  }
  return bar;
}

}  // namespace

void show_current_menu(WindowRecord& frame_or_sheet) {
  const Ref<WindowRecord> window = frame_of(frame_or_sheet);
  if (window->widget->ending()) return;
  const Ref<WindowRecord> source = menu_source(*window);
  const Ref<WindowRecord> sheet = active_sheet(*window);
  const Ref<const Guest> guest = sheet ? sheet->guest : window->guest;
  Ref<ui::MenuItem> menu = source->menu;
  if (guest && !guest->titles.empty()) menu = merged_menu(source->menu.get(), *guest);

  Ref<ui::MenuBar> bar = std::dynamic_pointer_cast<ui::MenuBar>(window->window_widget().menu_bar());
  if (menu) {
    if (!bar) bar = std::make_shared<ui::MenuBar>();
    bar->set_right_to_left(source->widget->right_to_left());
    bar->set_menu(menu);  // may change the bar's height, and the event `resize` for that may close the window
  }

  const bool has_bar = window->window_widget().menu_bar() != nullptr;
  const bool needs_bar = menu != nullptr;
  if (needs_bar != has_bar && !window->widget->ending()) {
    if (needs_bar) window->window_widget().set_menu_bar(bar);
    else window->window_widget().set_menu_bar(nullptr);
  }
  FN_ToolSetActivate(*tool_source(*window));
  if (const Ref<ui::ToolSet> tools = window->tools) tools->show_all(!guest);
}

void set_menu_guest(WindowRecord& window, Ref<const Guest> guest) {
  if (!guest && !window.guest) return;
  window.guest = std::move(guest);
  show_current_menu(window);
}

void attach_menu(WindowRecord& window) {
  // Without a name in `menuname` the window has no menu, even if there is an object in `menuid`.
  if (!names_a_menu(window)) destroy_menu_object(window);
  OB_OBJECT_BASE* const menu = menu_object(window);
  if (is_menu(window.runtime, menu)) build_menu(window, menu);
  // A sheet without a menu says under which title of its frame's menu the sheets are listed.
  const Ref<WindowRecord> holder = window.menu ? window.self() : frame_of(window);
  if (holder->menu) holder->window_list = title_for_sheets(*holder->menu, window.window_list_position);
  const bool is_sheet = window.kind == WindowKind::sheet;  // the frame shows its menu when the sheet is activated
  if (window.menu && !is_sheet) show_current_menu(window);
}

void detach_menu(WindowRecord& window) {
  const Ref<MenuItemData> menu = std::exchange(window.menu, nullptr);
  detach_toolbar(window);
  if (window.kind == WindowKind::sheet) show_current_menu(window);
  if (menu) MenuRegistry::of(window.runtime).release(menu);
}

void FN_WindowChangeMenu(WindowRecord& window, OB_OBJECT_BASE* menu, std::optional<int32_t> window_list) {
  ObThis* const s = window.runtime;
  const KeptValue kept(s, menu);  // becomes null if a script destroys the object
  const Ref<MenuItemData> old_list = window.window_list.lock();
  OB_OBJECT_BASE* const list_object = old_list ? old_list->obj() : nullptr;
  if (menu_object(window) != menu) destroy_menu_object(window);
  MenuRegistry::of(s).release(std::exchange(window.menu, nullptr));
  // The old menu's destructors may have destroyed the new menu, ended the window, or given the window a third menu.
  if (!kept.value.object || !window.obj()) return;
  if (window.widget->ending() || window.menu) return;

  window.store_text(f::menuname, ot_get_class_name(s, kept.value));
  ob_set_obinst_field(window.obj(), f::menuid, menu);
  build_menu(window, menu);
  window.window_list = title_for_sheets(*window.menu, window_list.value_or(-1));
  if (!window_list) {  // as before: the sheets are listed below the title of the same object
    for (const Ref<ui::MenuItem>& item : window.menu->items) {
      const auto title = std::static_pointer_cast<MenuItemData>(item);
      if (title->obj() == list_object) window.window_list = title;
    }
  }
  FN_ToolBarBuildFromMenu(window);
  show_current_menu(window);
}

// By assigning to `menuname`, an open window can lose its menu, but not get another.
void set_menu_name(CtlData& control, const Field&) {
  auto& window = static_cast<WindowRecord&>(control);
  const bool is_frame_or_sheet = window.kind == WindowKind::frame || window.kind == WindowKind::sheet;
  const bool can_lose_menu = window.menu && !is_frame_or_sheet;
  if (names_a_menu(window) || !can_lose_menu) return FN_FieldNotSupported(window.runtime, window.obj(), f::menuname);
  window.store_text(f::menuname, u"");
  const Ref<MenuItemData> menu = std::exchange(window.menu, nullptr);
  show_current_menu(window);
  destroy_menu_object(window);
  MenuRegistry::of(window.runtime).release(menu);
}

void set_menu_direction(CtlData& control, const Field&) { show_current_menu(static_cast<WindowRecord&>(control)); }

// ---- The list of sheets

// The text of an item that lists a sheet, such as "&3 Orders". A tab would begin the column for shortcuts.
static std::u16string sheet_label(size_t number, std::u16string_view title) {
  std::u16string label = number < 10 ? u"&" : u"";
  label += to_utf16(std::to_string(number)) + u" " + as_label(title);
  std::ranges::replace(label, u'\t', u' ');
  return label;
}

void list_sheets(WindowRecord& frame, const MenuItemData& opening) {
  const Ref<ui::MdiClient> client = frame.window_widget().mdi_client();
  // The title below which the sheets are listed now.
  const Ref<MenuItemData> title = frame.kind == WindowKind::frame ? menu_source(frame)->window_list.lock() : nullptr;
  const Ref<MenuItemData> root = opening.parent.lock();
  const bool is_title = root && root->parent.expired();
  if (!client || !is_title) return;

  // The list of the last time goes, also from a title that is no longer the one for it. Unlike all other items, those
  // of the list aren't made of a script's object.
  const auto lists_sheet = [](const Ref<ui::MenuItem>& item) { return !dynamic_cast<MenuItemData*>(item.get()); };
  for (const Ref<ui::MenuItem>& item : root->items)  // finds `opening` as an item that can be changed
    if (item.get() == &opening) std::erase_if(item->items, lists_sheet);
  if (title.get() != &opening) return;

  frame.listed_sheets.clear();
  for (const Ref<ui::Window>& sheet : client->sheets_by_age()) {
    const size_t number = frame.listed_sheets.size() + 1;
    if (!sheet->visible() || number > most_listed) continue;
    const bool has_other_items = std::ranges::any_of(title->items, &ui::MenuItem::visible);
    if (number == 1 && has_other_items) title->add_line();
    const std::u16string label = sheet_label(number, sheet->text());
    const auto item = title->add(uint16_t(first_sheet_command + number - 1), label, sheet->enabled());
    item->checked = sheet == client->active();
    frame.listed_sheets.push_back(sheet->handle());
  }
}

bool activate_listed_sheet(WindowRecord& frame, uint16_t command) {
  const size_t index = size_t(command - first_sheet_command);  // a smaller command gives an index beyond any list
  if (index >= frame.listed_sheets.size()) return false;
  const auto sheet = std::dynamic_pointer_cast<ui::Window>(ui::Widget::find(frame.listed_sheets[index]));
  const Ref<ui::MdiClient> client = sheet ? sheet->client_around() : nullptr;
  if (!client) return true;  // the sheet has closed while its name was in the menu
  client->activate(*sheet);
  if (sheet->state() == ui::Window::State::minimized) sheet->send(WM_SYSCOMMAND, ui::SC_RESTORE);
  return true;
}

}  // namespace kx
