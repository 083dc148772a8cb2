// What the desktop does for an application besides showing its windows. These functions can also be called without a
// display.
#pragma once
#include "platform/display/display.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// These functions use the display's clipboard. Without a display, the process has a clipboard of its own.
std::optional<std::u16string> clipboard_text();
void set_clipboard_text(std::u16string_view);
std::optional<std::string> clipboard(const std::string& type);  // a MIME type, such as "image/png"
std::vector<std::string> clipboard_types();
void set_clipboard(std::vector<display::Clip>);  // the same thing in several types

void beep();

// The window to which a message box or dialog belongs: the active one or, while another application has the keyboard,
// the one that was active last.
Ref<Widget> owner_of_boxes();

// A usual label of a button, menu or field, such as u"&Copy", in the user's language, if GTK has a translation. The "&"
// marks the letter that works with Alt, which may be another one in the translation. A label without "&" gets none.
std::u16string translated(std::u16string_view label);

// Runs one of the desktop's dialogs, such as that for files, and answers what the person has chosen. `start` opens the
// dialog, and passes the two numbers that it gets to the desktop. Meanwhile the application's windows take no input.
// There is no answer if there is no display or the application halts.
using DialogStart = std::function<void(display::Display&, int32_t request, display::WindowId owner)>;
std::optional<display::Event::Choice> ask_desktop(const DialogStart& start);

// A picture of a widget with its frame and children. It is complete even if other windows cover the widget.
draw::ImageRef picture_of(Widget&, int32_t scale = 1);
// Calls `paint` while all widgets have the colours of a light desktop.
void paint_for_paper(const std::function<void()>& paint);

}  // namespace kx::ui
