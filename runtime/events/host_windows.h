// What a host can ask about an application's windows, and do with them, on the application's thread. Nothing here
// loads the window system for an application that has had no window, except for opening one.
#pragma once
#include <string>
#include <vector>

#include "platform/message/message.h"
#include "runtime/model/session.h"

namespace kx {

uint32_t FN_RtActiveWnd(ObThis*);            // the main window's handle; 0 when none is open
bool FN_RtHandle(ObThis*, uint32_t window);  // whether the handle is that of a window or control of the application
// Sends the message to all windows or controls of a built-in class.
void FN_RtBroadcast(ObThis*, uint16_t system_class, uint32_t message, uint32_t wparam, int32_t lparam);
// For a host's own loop, before it dispatches a message. True: a shortcut or a control has taken it.
bool FN_PreTranslateMessage(ObThis*, const Message&);
bool is_key_or_mouse(const Message&);  // shortcuts and controls can only take such messages

std::vector<OB_OBJECT_BASE*> FN_RtWndInfo(ObThis*);      // the open windows
OB_OBJECT_BASE* FN_RtWndMenu(ObThis*, uint32_t window);  // null when the window has no menu
// Opens a window of that class as a sheet, which is a window within a frame window, right over the sheet with that
// handle.
bool FN_RunForm(ObThis*, std::u16string_view window_class, uint32_t sheet);

}  // namespace kx
