// The entries of libraries and their names, which consist of an object's name and an extension that tells its kind.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "runtime/model/session.h"
#include "runtime/typedef/ids/types.h"

namespace kx {

// The built-in classes from which the kinds of objects descend.
enum ObjectKind : uint16_t {
  kind_function = ids::type::function_object,
  kind_structure = ids::type::structure,
  kind_user_object = ids::type::userobject,
  kind_application = ids::type::application,
  kind_data_object = ids::type::ravelin,
  kind_window = ids::type::window,
  kind_menu = ids::type::menu,
  kind_proxy = ids::type::remoteobject
};

std::u16string ob_get_qualified_name(std::u16string_view name, uint16_t kind);  // "w_main.win"
std::u16string ob_src_entry_name(std::u16string_view entry);                    // "w_main.srw"
std::u16string_view object_name(std::u16string_view entry);                     // "w_main"
std::u16string_view entry_extension(std::u16string_view entry);                 // ".win"

// The names of all objects of a kind, without extensions, in the listed libraries or in one. A library that can't be
// read counts as empty.
std::vector<std::u16string> ob_get_objnames_of_class(ObThis*, uint16_t kind);
std::vector<std::u16string> ob_get_objnames_of_class_in_lib(ObThis*, uint16_t kind, std::u16string_view library);
// The class that an entry is named after.
OB_CLASS_HNDL ob_classhndl_of_entry(ObThis*, std::u16string_view library, std::u16string_view entry);

}  // namespace kx
