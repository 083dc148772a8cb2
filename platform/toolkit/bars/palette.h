// Palettes: drop-downs whose choices a host keeps in the registry.
#pragma once
#include "platform/toolkit/bars/tools.h"

namespace kx {
class Registry;
}

namespace kx::ui {

// Adds the button and its choices. They are the values "000", "001" ... of the key "Palettes\Palette1" below
// `host_key`, up to the first that is missing, each "2,picture,command,tip".
Ref<ToolItem> add_palette(ToolGroup&, uint16_t command, Registry&, std::u16string_view host_key);

}  // namespace kx::ui
