// Groups and names along a session's library list. A group is loaded when somebody asks for it.
#pragma once
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/h/session.h"

namespace kx {

// ---- Groups by number

OB_GROUP_DATA* ob_load_group(ObThis*, uint16_t group);   // null when it can't be had; last_error tells why
inline OB_GROUP_DATA* ob_group_data_srch(ObThis* s, uint16_t group) {
  if (group < s->group_table.size() && s->group_table[group].data) [[likely]] return s->group_table[group].data;
  return group == no_group ? nullptr : ob_load_group(s, group);
}

// Takes the group from the session, which must have emptied its slot (ob_empty_group_slot) and gives back its reference.
void ob_remove_group(ObThis*, uint16_t group);
void ob_close_groups(ObThis*);                           // all of them, the library list and the loader
void ob_liblist_free_cached_lists(ObThis*);

// ---- The library list and what a run needs of it

bool ob_set_liblist(ObThis*, std::span<const std::u16string> libraries);
std::vector<std::u16string> ob_get_liblist(const ObThis*);
void ob_set_default_appl(ObThis*, std::u16string_view library, std::u16string_view name);
// The built-in classes: opened from the system library, or used together with another session.
bool ob_open_typedef_group(ObThis*);
bool ob_share_typedef_group(ObThis*, ObThis* from);
void ob_unshare_typedef_group(ObThis*);
// The group of an object by its name and the built-in class from which its kind descends; no_group when there is none.
uint16_t ob_group_reference(ObThis*, std::u16string_view library, std::u16string_view name, uint16_t system_class);
bool ob_link_project(ObThis*, uint16_t application);
// Opens the libraries at the end of a program and finds its application; no_class when there is none.
OB_CLASS_HNDL ob_init_executable(ObThis*, std::u16string_view path);

// ---- Names, sought in the order of the library list; groups that are being compiled count too

// Classes, structures and enumerations; no_class when there is none.
OB_CLASS_HNDL ob_find_class_in_liblist(ObThis*, std::u16string_view name);

struct GlobalDeclaration {
  uint16_t group = no_group;                             // no_group: not found
  uint16_t class_id = no_class;                          // of a function: its class
  uint16_t index = 0xFFFF;                               // of the variable in its group's table; a function's number
};
GlobalDeclaration ob_global_decl_search(ObThis*, std::u16string_view name);
GlobalDeclaration ob_global_func_decl_search(ObThis*, std::u16string_view name);

// The class of the running application, or no_class.
OB_CLASS_HNDL ob_get_appl_info(ObThis*);

// ---- References between groups

// Finds what a reference of the group stands for and stores it there. `reference` belongs to this session.
// False after an error; when the failure was only recorded, the answer is true and the reference has no group.
bool ob_resolve_indirect_ref(ObThis*, const OB_GROUP_DATA&, GlobalSymbol& reference);
// Whether all ancestors of the class can be had; raises an error otherwise.
bool ob_validate_class_ancestors(ObThis*, OB_GROUP_DATA&, uint16_t id);

}  // namespace kx
