// The toolbars of frames and sheets. Scripts don't declare them: each menu item that names a picture has a button in
// one of the sixteen bars of its window. `slot` is the number of such a bar, from 0. The buttons of one bar are a
// ToolGroup. A frame has a ToolSet, which shows its own bars and those of its active sheet.
#pragma once
#include "features/windows/window.h"
#include "platform/toolkit/bars/tool_set.h"

namespace kx {

class MenuItemData;

Ref<ui::ToolSet> FN_ToolBarOfWindow(WindowRecord&);          // null unless it is a frame or a sheet
Ref<ui::ToolGroup> tool_group(WindowRecord&, int32_t slot);  // null if the window has no such bar
// Where the window's fields want a floating bar, in pixels.
ui::Rect floating_bounds(const WindowRecord&);

// ---- The set (frame_tools.cpp)

void attach_toolbar(WindowRecord&);  // when a window is made, before its constructors
void detach_toolbar(WindowRecord&);
// Shows the bars of this sheet beside those of its frame. For a frame: only its own.
void FN_ToolSetActivate(WindowRecord&);
bool FN_ToolBarFrameCommand(WindowRecord&, const Message&);             // false: that WM_COMMAND isn't from a toolbar
void FN_ToolBarReportMoved(WindowRecord& frame, const ui::ToolGroup&);  // to scripts

// If a script places the frame's sheets: the room that the bars leave for them. Else nothing.
std::optional<ui::Rect> toolbar_work_space(WindowRecord&);

// ---- Buttons (buttons.cpp)

bool toolbar_has_buttons(WindowRecord&);
// The window's bar of that number, which is made if there is none yet. Null if there can't be one.
Ref<ui::ToolGroup> FN_ToolGroupCreate(WindowRecord&, ui::ToolSet&, int32_t slot);
void arrange_toolbar(WindowRecord&, ui::ToolSet&);  // after changes to the window's buttons
draw::ImageRef missing_tool_picture(ObThis*);       // stands in for a picture that can't be found
void FN_ToolBarBuildFromMenu(WindowRecord&);        // replaces the buttons of the window's last menu
void FN_ToolItemMenuFieldChanged(const Ref<MenuItemData>&, uint16_t field);

// ---- Fields (frame_tools.cpp)

void set_toolbar_fields(CtlData&, const Field&);  // the toolbar fields of a window
// A script has assigned a field of the application object. If the field is about toolbars, the toolbars of all frames
// follow.
void FN_ApplicationFieldUpdate(ObThis*, OB_OBJECT_BASE* application, uint16_t field);

}  // namespace kx
