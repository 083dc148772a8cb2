// The toolbars of frames and sheets. They aren't declared: each menu item with a picture is a button in one of the
// sixteen bars of its window. A frame has the set in which its own bars and those of its sheets lie.
#pragma once
#include "features/windows/window.h"
#include "platform/toolkit/bars/tool_set.h"

namespace kx {

class MenuItemData;

Ref<ui::ToolSet> FN_ToolBarOfWindow(WindowRecord&);  // null unless it is a frame or a sheet
Ref<ui::ToolGroup> tool_group(WindowRecord&, int32_t slot);
ui::Rect floating_bounds(const WindowRecord&);  // as its fields have them, in pixels

// ---- The set

void FN_ToolBarAttach(WindowRecord&);  // when a window is made, before its constructors
void FN_ToolBarDetach(WindowRecord&);
void FN_ToolSetActivate(WindowRecord& source);               // the frame, or the sheet whose bars it shows
bool FN_ToolBarFrameCommand(WindowRecord&, const Message&);  // false: that WM_COMMAND isn't from a toolbar
void FN_ToolBarReportMoved(WindowRecord& frame, const ui::ToolGroup&);

// Of a frame whose script places the client: what the bars leave of its client area. Else nothing.
std::optional<ui::Rect> FN_ToolBarWorkSpace(WindowRecord&);

// ---- Buttons

bool FN_ToolBarHasButtons(WindowRecord&);
Ref<ui::ToolGroup> FN_ToolGroupCreate(WindowRecord&, ui::ToolSet&, int32_t slot);  // or the one that there is; or null
void FN_ToolBarArrange(WindowRecord&, ui::ToolSet&);  // after changes to the window's buttons
draw::ImageRef missing_tool_picture(ObThis*);         // for names that lead nowhere
void FN_ToolBarBuildFromMenu(WindowRecord&);          // in place of the buttons that it had
void FN_ToolItemMenuFieldChanged(const Ref<MenuItemData>&, uint16_t field);

// ---- Fields

void FN_FieldSetToolbar(CtlData&, const Field&);  // those of a window
void FN_ApplicationFieldUpdate(ObThis*, OB_OBJECT_BASE*, uint16_t field);

}  // namespace kx
