// The desktop's own dialogs, for built-in functions of scripts. They need a display.
#pragma once
#include "runtime/events/dialogs.h"

namespace kx {

FileAnswer choose_files_on_desktop(const FileQuestion&);
bool choose_color_on_desktop(ColorChoice&);  // false: cancelled

}  // namespace kx
