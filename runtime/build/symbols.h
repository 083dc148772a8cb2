// What an editor asks about a compiled class: what a name means, which slots there are, where their scripts stand.
#pragma once
#include "runtime/build/source.h"
#include "runtime/classes/declare.h"

namespace kx {

// What a name means in the scripts of a class.
struct Symbol {
  enum Scope : uint8_t { global = 1, shared = 2, field = 3, enclosing_field = 4 };
  Scope scope;
  ClassPlace owner = {};  // of a field
  bool is_private = false;
  bool is_object = false;
};
// Looks for a shared variable, a global one, a field of the class, then a field of the classes around it. Without a
// class only global variables are found. `fields_only` leaves out both kinds of variables, `from_ancestor` the fields
// that the class itself declares.
std::optional<Symbol> ob_symbol_search_extended(ObThis*, const ClassPlace&, std::u16string_view name, bool fields_only,
                                                bool from_ancestor);

std::vector<uint16_t> slots_of(const std::vector<PrototypePlace>&);  // each once, in order of their first mention
// The slots of the class's functions or events. Without `all` only those that have or can have a script. Stored
// procedures are only listed with `all`, and without ancestors.
std::vector<uint16_t> ob_get_function_vtable_ids(ObThis*, const ClassPlace&, bool all, bool with_ancestors);
std::vector<uint16_t> ob_get_event_vtable_ids(ObThis*, const ClassPlace&, bool all);

// The piece of the class's source that has its script for the slot, or would have it; nothing for an empty slot.
std::optional<SourceKey> ob_script_key(ObThis*, const ClassPlace&, uint16_t slot);

// Notes in a compiled entry which script of a class was edited last. Its times stay, so nothing is out of date for it.
// False when there is no such class; throws a LibraryError.
bool obUpdateSrcLastEdit(const std::u16string& library, std::u16string_view entry, std::u16string_view type,
                         uint16_t slot);

}  // namespace kx
