// The menus of script windows. A frame shows that of its active sheet, if the sheet has one.
#pragma once
#include "features/windows/sheets.h"

namespace kx {

class MenuItemData;

// ---- A window's menu

void FN_MenuAttach(WindowRecord&);  // when it is made, before any event
void FN_MenuDetach(WindowRecord&);  // when it ends
// `window_list`: which title of the bar, from 0, lists the sheets; -1: the last but one; nothing: the same as before.
void FN_WindowChangeMenu(WindowRecord&, OB_OBJECT_BASE* menu, std::optional<int32_t> window_list);
void FN_MenuShowCurrent(WindowRecord&);  // after the active sheet has changed
// The window must be a sheet or top-level window; null gives it its own menu and toolbars back.
void FN_SetGuest(WindowRecord&, Ref<const Guest>);
void FN_FieldSetMenuName(CtlData&, const Field&);
void FN_FieldSetMenuDirection(CtlData&, const Field&);

void list_sheets(WindowRecord& frame, const MenuItemData& opening);  // if it is the popup for that
bool activate_listed_sheet(WindowRecord& frame, uint16_t command);

// ---- Messages

// WM_COMMAND without a control, WM_INITMENUPOPUP and WM_MENUSELECT. 1: it was about an item.
int32_t FN_MenuCommand(WindowRecord&, const Message&);
bool FN_MenuHelp(WindowRecord&, const Message&);  // true: an item's help event has answered
bool FN_MenuShortcut(WindowRecord& top_level, const Message&);

// ---- What the functions and fields of all objects do for menus

bool is_menu(ObThis*, const OB_OBJECT_BASE*);
void FN_MenuFieldUpdate(ObThis*, OB_OBJECT_BASE*, uint16_t field);
std::optional<int16_t> FN_MenuShow(ObThis*, OB_OBJECT_BASE*, bool);  // nothing: it isn't in a menu
uint32_t FN_MenuHandle(ObThis*, OB_OBJECT_BASE*);

}  // namespace kx
