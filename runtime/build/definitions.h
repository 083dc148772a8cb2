// Sources that are no scripts but definitions: pipelines (.srp) and those of data stores (.srd). The feature that reads
// them checks them.
#pragma once
#include <span>

#include "runtime/build/compile.h"

namespace kx {

bool ob_is_definition(std::u16string_view source);

// False when a definition is wrong; the compiler's list of errors then tells where. Definitions of data stores have
// expressions, which can call global functions, so they are only checked when the scripts have compiled.
bool ob_check_definitions(ObThis*, std::span<const ObjectSource>, bool scripts_compiled);
void ob_write_definition(Library&, const ObjectSource&);

}  // namespace kx
