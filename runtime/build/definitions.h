// Sources that have no scripts, but a definition: pipelines (.srp) and the definitions of data stores (.srd). Each is
// checked by the feature that reads it.
#pragma once
#include <span>

#include "runtime/build/compile.h"
#include "runtime/build/dependents.h"

namespace kx {

bool is_definition(std::u16string_view source);

// False when a definition is wrong; the compiler's list of errors then tells where. Definitions of data stores have
// expressions, which can call global functions, so they are only checked when the scripts have compiled.
bool check_definitions(ObThis*, std::span<const ObjectSource>, bool scripts_compiled);
// The entry of a data store's definition notes which functions it calls.
void write_group_definition(ObThis*, Library&, const ObjectSource&, const Dependents&);

}  // namespace kx
