// What a host can ask about an application's windows, and do with them, on the application's thread. Nothing here
// loads the window system for an application that has had no window, except for opening one.
#pragma once
#include <string>
#include <vector>

#include "platform/message/message.h"
#include "runtime/h/session.h"

namespace kx {

namespace db {
class Connection;
}

uint32_t FN_RtActiveWnd(ObThis*);            // the main window; 0 when none is open
bool FN_RtHandle(ObThis*, uint32_t window);  // it is one of the application's windows or controls
ObThis* FN_GetWindowRuntime(uint32_t window);
// Sends the message to all windows or controls of a built-in class.
void FN_RtBroadcast(ObThis*, uint16_t system_class, uint32_t message, uint32_t wparam, int32_t lparam);
// For a host's own loop, before it dispatches a message. True: a shortcut or a control has taken it.
bool FN_PreTranslateMessage(ObThis*, const Message&);
bool is_key_or_mouse(const Message&);  // it asks only about these

// Open windows, and their menus, that are held by the global variable with the name of their class.
struct NamedObject {
  std::u16string class_name;
  OB_OBJECT_BASE* object;
};
std::vector<NamedObject> FN_RtWndInfo(ObThis*);
std::vector<NamedObject> FN_RtMenuInfo(ObThis*);
OB_OBJECT_BASE* FN_RtWndMenu(ObThis*, uint32_t window);  // null when it has none
// For a host that has the help line: the micro-help of the item that a WM_MENUSELECT is about, if there is one.
std::optional<std::u16string> FN_RtWndMenuSelect(ObThis*, const Message&);

// A window of the application as a sheet in a frame of the host's, on the host's database connection.
struct FormRecord {
  std::u16string_view window_class;
  uint32_t sheet = 0;                    // whose frame and place it takes
  db::Connection* connection = nullptr;  // for sqlca
  bool autocommit = false;
};
bool FN_RunForm(ObThis*, const FormRecord&);

}  // namespace kx
