// Giving a window its menu, exchanging it, and the list of sheets in it.
#include "features/windows/menus/menu_items.h"
#include "features/windows/menus/menus.h"
#include "features/windows/toolbars/toolbars.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "platform/toolkit/menus/menu_bar.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/menu.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;
// The commands of listed sheets: 200 to 399. Those of menu objects begin far above.
constexpr uint16_t first_sheet_command = 200;
constexpr uint16_t most_listed = 200;

bool names_a_menu(const WindowRecord& w) { return w.text(f::menuname).find_first_not_of(u' ') != std::u16string::npos; }

OB_OBJECT_BASE* menu_object(const WindowRecord& w) { return w.obj() ? ob_get_inst_field(w.obj(), f::menuid) : nullptr; }

void destroy_menu_object(WindowRecord& w) {
  if (OB_OBJECT_BASE* const menu = menu_object(w)) menu->destroy(true);
}

// The title under which the sheets are listed: that at `position` among the visible ones, if it has a popup. Else it is
// the last but one, since the last is mostly that of the help.
Ref<MenuItemData> title_for_sheets(const MenuItemData& root, int32_t position) {
  MenuItems titles;
  for (const Ref<ui::MenuItem>& item : root.items)
    if (item->visible) titles.push_back(std::static_pointer_cast<MenuItemData>(item));
  if (position < -1) position = 0;
  const size_t wanted = size_t(position);
  if (wanted < titles.size() && titles[wanted]->has_popup()) return titles[wanted];
  if (titles.empty()) return nullptr;
  if (titles.size() == 1) return titles[0];
  return titles[titles.size() - 2];
}

void build_menu(WindowRecord& w, OB_OBJECT_BASE* menu) {
  w.menu = MenuRegistry::of(w.runtime).build(menu, w.self());
  // A menu that was made where no window is at hand belongs to the one that shows it.
  MenuItems all = FN_CollectMenuItems(*w.menu);
  all.push_back(w.menu);
  for (const Ref<MenuItemData>& item : all)
    if (!ob_get_inst_field(item->obj(), ids::menu::parentwindow))
      ob_set_obinst_field(item->obj(), ids::menu::parentwindow, w.obj());
}

// The sheet whose menu counts: the active one, or while that ends, the sheet that will follow it. Null without any.
Ref<WindowRecord> front_sheet(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = active_sheet(frame);
  if (!sheet || !sheet->widget->ending()) return sheet;
  const std::vector<Ref<ui::Window>> others = frame.frame().mdi_client()->sheets();
  if (others.empty()) return nullptr;
  return std::dynamic_pointer_cast<WindowRecord>(FN_GetWindowRecord(others[0].get()));
}

// The window whose menu the frame shows.
Ref<WindowRecord> menu_source(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = front_sheet(frame);
  if (sheet && sheet->menu) return sheet;
  return frame.self();
}

// The window whose toolbars the frame shows. A sheet without a menu can have buttons of a host.
Ref<WindowRecord> tool_source(WindowRecord& frame) {
  const Ref<WindowRecord> sheet = front_sheet(frame);
  if (sheet && (sheet->menu || FN_ToolBarHasButtons(*sheet))) return sheet;
  return frame.self();
}

// The bar of a window with a guest: the window's titles and the guest's in turn, group by group. The items stay those
// of their own menus. Of the file and the window menus there is one each.
Ref<ui::MenuItem> merged_menu(const MenuItemData* own, const Guest& guest) {
  using namespace ids::menumergeoption;
  auto bar = std::make_shared<ui::MenuItem>();
  for (int32_t group = mergefile; group < mergeexclude; ++group) {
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

// The frame shows the menu of its active sheet, or its own, with the titles of an embedded document merged into it.
void FN_MenuShowCurrent(WindowRecord& any) {
  const Ref<WindowRecord> w = frame_of(any);
  if (w->widget->ending()) return;
  const Ref<WindowRecord> source = menu_source(*w);
  const Ref<WindowRecord> sheet = active_sheet(*w);
  const Ref<const Guest> guest = sheet ? sheet->guest : w->guest;
  Ref<ui::MenuItem> menu = source->menu;
  if (guest && !guest->titles.empty()) menu = merged_menu(source->menu.get(), *guest);

  Ref<ui::MenuBar> bar = std::dynamic_pointer_cast<ui::MenuBar>(w->frame().menu_bar());
  if (menu) {
    if (!bar) bar = std::make_shared<ui::MenuBar>();
    bar->set_right_to_left(source->widget->right_to_left());
    bar->set_menu(menu);
  }

  const bool has_bar = w->frame().menu_bar() != nullptr;
  const bool needs_bar = menu != nullptr;
  if (needs_bar != has_bar && !w->widget->ending()) {
    if (needs_bar) w->frame().set_menu_bar(bar);
    else w->frame().set_menu_bar(nullptr);
  }
  FN_ToolSetActivate(*tool_source(*w));
  if (const Ref<ui::ToolSet> tools = w->tools) tools->show_all(!guest);
}

void FN_SetGuest(WindowRecord& w, Ref<const Guest> guest) {
  if (!guest && !w.guest) return;
  w.guest = std::move(guest);
  FN_MenuShowCurrent(w);
}

void FN_MenuAttach(WindowRecord& w) {
  if (!names_a_menu(w)) destroy_menu_object(w);
  OB_OBJECT_BASE* const menu = menu_object(w);
  if (is_menu(w.runtime, menu)) build_menu(w, menu);
  // A sheet without a menu says under which title of its frame's menu the sheets are listed.
  const Ref<WindowRecord> holder = w.menu ? w.self() : frame_of(w);
  if (holder->menu) holder->window_list = title_for_sheets(*holder->menu, w.window_list_position);
  if (w.menu && w.kind != WindowKind::sheet) FN_MenuShowCurrent(w);
}

void FN_MenuDetach(WindowRecord& w) {
  const Ref<MenuItemData> menu = std::exchange(w.menu, nullptr);
  FN_ToolBarDetach(w);
  if (w.kind == WindowKind::sheet) FN_MenuShowCurrent(w);
  if (menu) MenuRegistry::of(w.runtime).release(menu);
}

void FN_WindowChangeMenu(WindowRecord& w, OB_OBJECT_BASE* menu, std::optional<int32_t> window_list) {
  ObThis* const s = w.runtime;
  const KeptValue kept(s, menu);
  const Ref<MenuItemData> old_list = w.window_list.lock();
  OB_OBJECT_BASE* const list_object = old_list ? old_list->obj() : nullptr;
  if (menu_object(w) != menu) destroy_menu_object(w);
  MenuRegistry::of(s).release(std::exchange(w.menu, nullptr));
  // The old menu's destructors may have destroyed the new one, ended the window, or given it a third.
  if (!kept.value.object || !w.obj()) return;
  if (w.widget->ending() || w.menu) return;

  w.store_text(f::menuname, ot_get_class_name(s, kept.value));
  ob_set_obinst_field(w.obj(), f::menuid, menu);
  build_menu(w, menu);
  w.window_list = title_for_sheets(*w.menu, window_list.value_or(-1));
  if (!window_list) {  // the title of the same object lists the sheets again
    for (const Ref<ui::MenuItem>& item : w.menu->items) {
      const auto title = std::static_pointer_cast<MenuItemData>(item);
      if (title->obj() == list_object) w.window_list = title;
    }
  }
  FN_ToolBarBuildFromMenu(w);
  FN_MenuShowCurrent(w);
}

// An open window can lose its menu this way, but not get another.
void FN_FieldSetMenuName(CtlData& c, const Field&) {
  auto& w = static_cast<WindowRecord&>(c);
  const bool has_sheets_around = w.kind == WindowKind::frame || w.kind == WindowKind::sheet;
  const bool can_lose_menu = w.menu && !has_sheets_around;
  if (names_a_menu(w) || !can_lose_menu) return FN_FieldNotSupported(w.runtime, w.obj(), f::menuname);
  w.store_text(f::menuname, u"");
  const Ref<MenuItemData> menu = std::exchange(w.menu, nullptr);
  FN_MenuShowCurrent(w);
  destroy_menu_object(w);
  MenuRegistry::of(w.runtime).release(menu);
}

void FN_FieldSetMenuDirection(CtlData& c, const Field&) { FN_MenuShowCurrent(static_cast<WindowRecord&>(c)); }

// ---- The list of sheets

// "&3 Orders". In the title itself a "&" would underline a letter, and a tab begin the shortcut's column.
static std::u16string sheet_label(size_t number, std::u16string_view title) {
  std::u16string label = number < 10 ? u"&" : u"";
  label += to_utf16(std::to_string(number)) + u" ";
  for (const char16_t c : title) {
    if (c == u'&') label += u"&&";
    else if (c == u'\t') label += u' ';
    else label += c;
  }
  return label;
}

void list_sheets(WindowRecord& frame, const MenuItemData& opening) {
  const Ref<ui::MdiClient> client = frame.frame().mdi_client();
  const Ref<MenuItemData> title = frame.kind == WindowKind::frame ? menu_source(frame)->window_list.lock() : nullptr;
  const Ref<MenuItemData> root = opening.parent.lock();
  const bool is_title = root && root->parent.expired();
  if (!client || !is_title) return;

  // The list of the last time goes, also from a title that no longer has it.
  const auto lists_sheet = [](const Ref<ui::MenuItem>& item) { return !dynamic_cast<MenuItemData*>(item.get()); };
  for (const Ref<ui::MenuItem>& any : root->items)
    if (any.get() == &opening) std::erase_if(any->items, lists_sheet);
  if (title.get() != &opening) return;

  frame.listed_sheets.clear();
  for (const Ref<ui::Window>& sheet : client->sheets_by_age()) {
    const size_t number = frame.listed_sheets.size() + 1;
    if (!sheet->visible() || number > most_listed) continue;
    if (number == 1 && std::ranges::any_of(title->items, &ui::MenuItem::visible)) title->add_line();
    const std::u16string label = sheet_label(number, sheet->text());
    const auto item = title->add(uint16_t(first_sheet_command + number - 1), label, sheet->enabled());
    item->checked = sheet == client->active();
    frame.listed_sheets.push_back(sheet->handle());
  }
}

bool activate_listed_sheet(WindowRecord& frame, uint16_t command) {
  const size_t index = size_t(command - first_sheet_command);
  if (index >= frame.listed_sheets.size()) return false;
  const auto sheet = std::dynamic_pointer_cast<ui::Window>(ui::Widget::find(frame.listed_sheets[index]));
  const Ref<ui::MdiClient> client = sheet ? sheet->client_around() : nullptr;
  if (!client) return true;  // the sheet has closed while its name was in the menu
  client->activate(*sheet);
  if (sheet->state() == ui::Window::State::minimized) sheet->send(WM_SYSCOMMAND, ui::SC_RESTORE);
  return true;
}

}  // namespace kx
