// How the runtime and other features reach the desktop: windows, dialogs, the clipboard. The library of windows isn't
// linked with its callers, but loaded when one of them first asks for it. Everything concerns the windows of the
// calling thread.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/message/clipboard.h"
#include "runtime/events/dialogs.h"
#include "runtime/model/session.h"

namespace kx {

struct ScreenSize {
  // In pixels. These are the values when there is no display.
  int32_t width = 1280;
  int32_t height = 800;
};

// A picture of a window.
struct WindowPixels {
  int32_t width = 0;
  int32_t height = 0;
  std::vector<uint8_t> png;
};

// What the library of windows does for other libraries. It implements this class, and exports one function that answers
// the object.
class DesktopServices {
 public:
  // ---- Windows that a host program opens. They are named by their handles.
  // Opens a window as the script function `open` does. Answers 1, or -1 when that fails.
  virtual int32_t open_window(ObThis*, OB_OBJECT_BASE*, uint32_t parent) = 0;
  // Shows a plug-in's window. It fills the area that the host has given to it, whose size is in pixels.
  virtual void fill_area(uint32_t window, int32_t width, int32_t height) = 0;
  // Opens a window as a sheet of the frame that has `sheet`, right over that sheet.
  virtual bool open_form(ObThis*, OB_OBJECT_BASE*, uint32_t sheet) = 0;
  virtual void close_window(uint32_t window) = 0;  // runs its event `close`, but doesn't ask whether it may close
  virtual std::optional<WindowPixels> pixels(uint32_t window) = 0;

  // ---- The person at the screen
  virtual bool has_display() = 0;
  virtual ScreenSize screen() = 0;
  virtual void set_pointer(uint16_t pointer) = 0;  // a value of the enumeration `pointer`; until the next input
  virtual void beep() = 0;
  virtual void cancel_modes() = 0;  // before a box: whatever is pressed, dropped down or dragged is let go
  // Answers the button that the person has pressed; nothing without a display.
  virtual std::optional<MessageBoxButton> message_box(std::u16string_view title, std::u16string_view text,
                                                      uint32_t style) = 0;
  virtual void error_box(std::u16string_view title, std::u16string_view text) = 0;
  virtual void show_popup_help(uint32_t control, std::u16string_view text) = 0;
  // choose_files() and choose_color() may only be called with a display.
  virtual FileAnswer choose_files(const FileQuestion&) = 0;
  virtual bool choose_color(ColorChoice&) = 0;

  // ---- The desktop's clipboard, for the functions with such names below
  virtual std::vector<std::string> clipboard_types() = 0;
  virtual std::optional<std::string> clipboard(const std::string& type) = 0;
  virtual void set_clipboard(const Clips&) = 0;

 protected:
  ~DesktopServices() = default;
};

// Null when the window system can't be loaded. If a session is given, this also raises error 14 in the session.
DesktopServices* desktop_services(ObThis*);
// For callers that can do without a desktop. Null, without loading anything, unless the application has had a window or
// the environment names a display.
DesktopServices* desktop_in_use(ObThis*);

// The desktop's clipboard or, without a desktop, that of the process. It has bytes under MIME types.
std::vector<std::string> clipboard_types(ObThis*);
std::optional<std::string> clipboard_bytes(ObThis*, const std::string& type);
void set_clipboard(ObThis*, const Clips&);

// The address of a variable or function that a feature's library exports with C linkage. The library stays loaded. Null
// when it can't be loaded, which raises error 14.
void* feature_symbol(ObThis*, std::u16string_view library, std::string_view name);

}  // namespace kx
