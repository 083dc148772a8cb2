// Makes the buttons of a window's toolbars from the items of its menu, and keeps both alike when a script changes an
// item.
#include "features/windows/menus/menu_items.h"
#include "features/windows/menus/menus.h"
#include "features/windows/resources.h"
#include "features/windows/toolbars/toolbars.h"
#include "runtime/classes/info.h"
#include "runtime/events/app_info.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/menucascade.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::menucascade;  // the fields of a menu item; a plain item has the first of these
namespace window_field = ids::window;
using ui::ToolGroup, ui::ToolItem, ui::ToolSet;

constexpr int32_t slot_count = 16;
constexpr size_t longest_title = 61;  // characters
constexpr std::u16string_view missing_picture = u"NotFound!";

// A button that was made from a menu knows the path to its item. All other buttons were added by the host, the program
// around the application.
bool is_from_menu(const Ref<ToolItem>& tool) { return !tool->path.empty(); }
MenuItemData& item_of(const ToolItem& tool) { return static_cast<MenuItemData&>(*tool.path.back()); }

std::u16string application_text(ObThis* s, uint16_t field) {
  OB_OBJECT_BASE* const application = s->app_info->applicationObject.object;
  return std::u16string(application ? string_field(application, field) : u"");
}

// ---- Groups

// The caption of a floating bar: the application's title for bars, from the second one on with a number.
std::u16string title_for(const WindowRecord& window, int32_t slot) {
  const bool of_frame = window.kind == WindowKind::frame;
  const uint16_t field = of_frame ? ids::application::toolbarframetitle : ids::application::toolbarsheettitle;
  std::u16string title = application_text(window.runtime, field).substr(0, longest_title);
  if (title.empty()) title = of_frame ? u"FrameBar" : u"SheetBar";
  if (slot > 0) title += to_utf16(std::to_string(slot + 1));
  return title;
}

Ref<ToolGroup> group_with(const ToolSet& set, const Ref<ToolItem>& tool) {
  for (const Ref<ToolGroup>& group : set.groups())
    if (std::ranges::count(group->items, tool)) return group;
  return nullptr;
}

// ---- Buttons

// Loads the pictures of a button. If one can't be found, its name in the item's field is replaced, so that scripts can
// tell.
void load_pictures(ObThis* s, ToolItem& tool) {
  const MenuItemData& item = item_of(tool);
  tool.picture = FN_ResCreateBitmap3D(s, item.string(f::toolbaritemname));
  if (!tool.picture) {
    set_string_field(item.obj(), f::toolbaritemname, missing_picture);
    tool.picture = missing_tool_picture(s);
  }
  tool.down_picture = FN_ResCreateBitmap3D(s, item.string(f::toolbaritemdownname));
  if (!tool.down_picture) set_string_field(item.obj(), f::toolbaritemdownname, u"");
}

void read_fields(ToolItem& tool) {
  const MenuItemData& item = item_of(tool);
  tool.text = item.string(f::toolbaritemtext);
  const bool is_in_use = !tool.drops() || item.flag(f::dropdown);  // a script can do without the drop-down
  tool.visible = is_in_use && item.flag(f::toolbaritemvisible);
  tool.enabled = item.flag(f::enabled);
  tool.checked = item.flag(f::checked);
  tool.down = item.flag(f::toolbaritemdown);
  tool.order = uint16_t(item.number(f::toolbaritemorder));
  tool.space = uint16_t(std::max<int16_t>(0, item.number(f::toolbaritemspace)));
  if (tool.drops()) tool.columns = item.number(f::columns);
}

// Tells the item what a person has done to the button: pressed it down, or chosen another one in a drop-down.
void write_fields(const ToolItem& tool) {
  MenuItemData& item = item_of(tool);
  item.store_flag(f::toolbaritemdown, tool.down);
  if (!tool.drops() || !item.obj()) return;
  OB_OBJECT_BASE* const current = tool.current ? item_of(*tool.current).obj() : nullptr;
  ob_set_obinst_field(item.obj(), f::currentitem, current);
}

// Makes the item's button, if it has one: it names a picture for that, or is a cascade, whose button drops down a grid
// with the buttons of the items below it.
void add_button(WindowRecord& window, ToolSet& set, const Ref<MenuItemData>& item) {
  const bool cascade = ob_get_obinst_system_class(window.runtime, item->obj()) == ids::type::menucascade;
  const std::u16string name = item->string(f::toolbaritemname);
  const Ref<MenuItemData> parent = item->parent.lock();
  if (name.empty() && !cascade) return;
  const bool is_title = parent == window.menu;
  if (is_title && name.starts_with(u' ')) return;  // a title whose name begins with a blank has no button
  const Ref<ToolGroup> group = FN_ToolGroupCreate(window, set, item->number(f::toolbaritembarindex) - 1);
  if (!group) return;

  // An item with a popup has no command; its button is known by the item's position.
  const uint16_t id = item->has_popup() ? uint16_t(parent->position_of(*item)) : item->command;
  const Ref<ToolItem> tool = group->add(id, u"");
  tool->kind = cascade ? ToolItem::drop_down : ToolItem::button;
  for (Ref<MenuItemData> step = item; step; step = step->parent.lock()) tool->path.insert(tool->path.begin(), step);
  tool->changed = write_fields;
  item->tool = tool;
  read_fields(*tool);
  load_pictures(window.runtime, *tool);
}

// Finds the choices of all drop-downs in a bar. A drop-down offers the buttons of all items below its own, if they are
// in the same bar. These are then not seen in the bar itself.
void link_choices(ToolGroup& group) {
  for (const Ref<ToolItem>& tool : group.items)
    if (is_from_menu(tool)) tool->offered_by.reset();
  for (const Ref<ToolItem>& tool : group.items) {
    if (!tool->drops() || !is_from_menu(tool)) continue;
    const MenuItemData& cascade = item_of(*tool);
    const Ref<ToolItem> shown_before = std::exchange(tool->current, nullptr);
    if (!cascade.flag(f::dropdown)) continue;

    std::vector<Ref<ToolItem>> choices;
    for (const Ref<MenuItemData>& item : FN_CollectMenuItems(cascade)) {
      const Ref<ToolItem> choice = item->tool.lock();
      if (std::ranges::count(group.items, choice) && !choice->drops()) choices.push_back(choice);
    }

    // The drop-down itself shows the choice that the field `currentitem` names, else the one that it has shown before,
    // else the first.
    for (const Ref<ToolItem>& choice : choices) {
      choice->offered_by = tool;
      if (!tool->current || choice == shown_before) tool->current = choice;
    }
    OB_OBJECT_BASE* const wanted = ob_get_inst_field(cascade.obj(), f::currentitem);
    for (const Ref<ToolItem>& choice : choices)
      if (item_of(*choice).obj() == wanted) tool->current = choice;
    write_fields(*tool);
  }
}

// Moves a button to the bar whose number its item has, from 1. If there can't be such a bar, the field goes back to the
// old number.
void move_to_bar(WindowRecord& window, ToolSet& set, ToolGroup& from, const Ref<ToolItem>& tool) {
  const MenuItemData& item = item_of(*tool);
  const Ref<ToolGroup> to = FN_ToolGroupCreate(window, set, item.number(f::toolbaritembarindex) - 1);
  if (!to) {
    ob_set_int_field(item.obj(), f::toolbaritembarindex, int16_t(from.slot + 1));
    return;
  }
  if (to.get() == &from) return;
  std::erase(from.items, tool);
  to->items.push_back(tool);
}

}  // namespace

draw::ImageRef missing_tool_picture(ObThis* s) { return FN_ResCreateBitmap3D(s, missing_picture); }

bool toolbar_has_buttons(WindowRecord& window) {
  const Ref<ToolSet> set = FN_ToolBarOfWindow(window);
  if (!set) return false;
  for (const Ref<ToolGroup>& group : set->groups())
    if (group->owner == window.widget->handle()) return true;
  return false;
}

Ref<ToolGroup> FN_ToolGroupCreate(WindowRecord& window, ToolSet& set, int32_t slot) {
  if (Ref<ToolGroup> group = tool_group(window, slot)) return group;
  if (slot < 0 || slot >= slot_count) return nullptr;
  ui::BarPlace wanted{
      .visible = window.flag(window_field::toolbarvisible),
      .alignment = ui::Alignment(window.choice(window_field::toolbaralignment, int32_t(ui::Alignment::floating))),
      .floating = floating_bounds(window),
      .title = title_for(window, slot)};
  // A person may have moved the bars of other sheets. The bar of a new sheet joins those of the same title.
  if (window.kind == WindowKind::sheet) {
    for (const Ref<ToolGroup>& other : set.groups()) {
      if (!other->place->visible || other->place->title != wanted.title) continue;
      wanted.alignment = other->place->alignment;
      window.store_number(window_field::toolbaralignment, int32_t(wanted.alignment));
      break;
    }
  }
  const bool of_frame = window.kind == WindowKind::frame;
  return set.add_group(window.widget->handle(), of_frame, uint16_t(slot), wanted);
}

// Takes away the window's empty bars. The others put their buttons in order, with those of a host after those of the
// menu.
void arrange_toolbar(WindowRecord& window, ToolSet& set) {
  const uint32_t owner = window.widget->handle();
  set.remove_groups([&](const ToolGroup& group) { return group.owner == owner && group.items.empty(); });
  for (const Ref<ToolGroup>& group : set.groups()) {
    if (group->owner != owner) continue;
    link_choices(*group);
    group->sort();
    std::stable_partition(group->items.begin(), group->items.end(), is_from_menu);
  }
  set.lay_out();
}

// The buttons of a host stay.
void FN_ToolBarBuildFromMenu(WindowRecord& window) {
  const Ref<ToolSet> set = FN_ToolBarOfWindow(window);
  if (!set || !window.menu) return;
  if (set->groups().empty()) {
    // If the application gives the bars of frames and sheets the same title, a sheet's bars take the places of the
    // frame's.
    const std::u16string of_frame = application_text(window.runtime, ids::application::toolbarframetitle);
    const std::u16string of_sheet = application_text(window.runtime, ids::application::toolbarsheettitle);
    set->shares_places = !of_frame.empty() && of_frame == of_sheet;
  }
  set->close_drop_down();
  for (const Ref<ToolGroup>& group : set->groups())
    if (group->owner == window.widget->handle()) std::erase_if(group->items, is_from_menu);
  for (const Ref<MenuItemData>& item : FN_CollectMenuItems(*window.menu))
    if (item->obj()) add_button(window, *set, item);
  arrange_toolbar(window, *set);
  // This stores in the window's fields where its first bar stands.
  if (const Ref<ToolGroup> first = tool_group(window, 0)) FN_ToolBarReportMoved(*frame_of(window), *first);
}

void FN_ToolItemMenuFieldChanged(const Ref<MenuItemData>& item, uint16_t field) {
  const Ref<WindowRecord> window = item->window.lock();
  if (!window || !item->obj()) return;
  const Ref<ToolSet> set = FN_ToolBarOfWindow(*window);
  if (!set) return;
  const Ref<ToolItem> tool = item->tool.lock();
  const Ref<ToolGroup> group = tool ? group_with(*set, tool) : nullptr;
  if (!group) {  // it has no button yet
    const bool brings_button = field == f::toolbaritemname || field == f::toolbaritembarindex;
    if (!brings_button || item->has_popup()) return;
    add_button(*window, *set, item);
    return arrange_toolbar(*window, *set);
  }

  read_fields(*tool);
  switch (field) {
    case f::toolbaritemname:
    case f::toolbaritemdownname: load_pictures(window->runtime, *tool); return set->repaint();
    case f::currentitem:
      link_choices(*group);
      write_fields(*tool);  // empties `currentitem` if the script does without the drop-down
      return set->repaint();
    case f::toolbaritembarindex: move_to_bar(*window, *set, *group, tool); return arrange_toolbar(*window, *set);
    case f::toolbaritemvisible:
    case f::toolbaritemorder:
    case f::toolbaritemspace:
    case f::dropdown: return arrange_toolbar(*window, *set);
    default: return set->repaint();
  }
}

}  // namespace kx
