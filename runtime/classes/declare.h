// Declaring classes and finding them: from the class that a group mentions to the group that holds it.
#pragma once
#include <memory>
#include <string_view>

#include "runtime/h/group.h"

namespace kx {

// The class as the group that declares it names it; false, no_class and no group when it can't be found.
bool ob_class_indirect(ObThis*, OB_GROUP_DATA*& group, uint16_t& id);
std::u16string_view ob_class_name(ObThis*, OB_CLASS_HNDL);
// The group's own or external class of that name, or no_class.
uint16_t ob_type_reference(const OB_GROUP_DATA&, std::u16string_view name);

bool ob_build_proto_vtable(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);
bool ob_build_instance_image(ObThis*, OB_GROUP_DATA&, uint16_t id);

std::unique_ptr<OB_RUNTIME_CLASS> ob_new_runtime_class(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);

}  // namespace kx
