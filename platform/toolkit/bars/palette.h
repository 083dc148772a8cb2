// Palettes: drop-downs whose choices are kept in the registry, by a program with tools of its own (a host).
#pragma once
#include "platform/toolkit/bars/tools.h"

namespace kx {
class Registry;
}

namespace kx::ui {

// Makes a button of the group a palette, and adds its choices. They are the values "000", "001" ... of the key
// "Palettes\Palette1" below `host_key`, up to the first that is missing. Each value has the form
// "2,picture,command,tip".
void add_choices(ToolGroup&, const Ref<ToolItem>& button, Registry&, std::u16string_view host_key);

}  // namespace kx::ui
