// What the desktop does for an application besides showing its windows. All of it works without a display too.
#pragma once
#include "platform/display/display.h"
#include "platform/toolkit/desktop.h"

namespace kx::ui {

// The display's clipboard, else that of the process.
std::optional<std::u16string> clipboard_text();
void set_clipboard_text(std::u16string_view);
std::optional<std::string> clipboard(const std::string& type);
std::vector<std::string> clipboard_types();
void set_clipboard(std::vector<display::Clip>);

void beep();

// What a box belongs to: the active window; while another application has the keyboard, the one that was worked last.
Ref<Widget> owner_of_boxes();

// A usual label of a button, menu or field, such as u"&Copy", in the user's language, if GTK has it there. The letter
// behind "&" may be another; without one there is none.
std::u16string translated(std::u16string_view label);

// Runs one of the desktop's dialogs, which `start` opens with the numbers that it is given. The application's windows
// take no input meanwhile. Nothing when there is no display, or the application halts.
using DialogStart = std::function<void(display::Display&, int32_t request, display::WindowId owner)>;
std::optional<display::Event::Choice> ask_desktop(const DialogStart& start);

// What a widget shows, with its frame and children; covered parts too.
draw::ImageRef picture_of(Widget&, int32_t scale = 1);
// Meanwhile all widgets have the colours of a light desktop.
void paint_for_paper(const std::function<void()>& paint);

}  // namespace kx::ui
