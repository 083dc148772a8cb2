// The menus of script windows. A frame shows the menu of its active sheet, if the sheet has one.
//
// A title is an item of the menu bar, and a popup the menu that opens below it. A guest is an embedded object that is
// active in a window, and brings titles of its own (window.h).
#pragma once
#include "features/windows/sheets.h"

namespace kx {

class MenuItemData;

// ---- A window's menu

void attach_menu(WindowRecord&);  // when the window is made, before any event
void detach_menu(WindowRecord&);  // when the window ends
// `window_list`: the title below which the sheets are listed, from 0; -1: the last but one; nothing: the same as
// before.
void FN_WindowChangeMenu(WindowRecord&, OB_OBJECT_BASE* menu, std::optional<int32_t> window_list);
void show_current_menu(WindowRecord&);  // after a change of the active sheet, a menu or a guest
// The window must be a sheet or top-level window; null gives it its own menu and toolbars back.
void set_menu_guest(WindowRecord&, Ref<const Guest>);
void set_menu_name(CtlData&, const Field&);
void set_menu_direction(CtlData&, const Field&);  // from left to right, or the other way

// Called before the popup of `opening` is shown. If that is the title for the list of sheets, the popup gets the list.
void list_sheets(WindowRecord& frame, const MenuItemData& opening);
bool activate_listed_sheet(WindowRecord& frame, uint16_t command);

// ---- Messages

// For WM_COMMAND that comes from no control, WM_INITMENUPOPUP and WM_MENUSELECT. 1: the message was about an item.
int32_t FN_MenuCommand(WindowRecord&, const Message&);
bool run_menu_help(WindowRecord&, const Message&);  // true: an item's help event has answered
bool run_menu_shortcut(WindowRecord& top_level, const Message&);

// ---- What the functions and fields of all objects do for menus

bool is_menu(ObThis*, const OB_OBJECT_BASE*);
void FN_MenuFieldUpdate(ObThis*, OB_OBJECT_BASE*, uint16_t field);  // shows the new value that a script has assigned
// The functions `show` and `hide`. Nothing: the object isn't an item of a menu that some window has.
std::optional<int16_t> set_menu_shown(ObThis*, OB_OBJECT_BASE*, bool on);
uint32_t menu_handle(ObThis*, OB_OBJECT_BASE*);  // the function `handle`; 0 if it has none

}  // namespace kx
