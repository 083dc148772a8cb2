// Palettes: drop-downs whose choices are kept in the registry, by a program with tools of its own (a host).
#pragma once
#include "platform/toolkit/bars/tools.h"

namespace kx {
class Registry;
}

namespace kx::ui {

// Adds the button and its choices. The choices are the values "000", "001" ... of the key "Palettes\Palette1" below
// `host_key`, up to the first that is missing. Each value has the form "2,picture,command,tip".
Ref<ToolItem> add_palette(ToolGroup&, uint16_t command, Registry&, std::u16string_view host_key);

}  // namespace kx::ui
