// Answers what an editor asks about a compiled class: what a name means, which slots there are, and where their scripts
// stand.
#pragma once
#include "runtime/build/source.h"
#include "runtime/classes/declare.h"

namespace kx {

// What a name means in the scripts of a class.
struct Symbol {
  enum Scope : uint8_t { global = 1, shared = 2, field = 3, enclosing_field = 4 };
  Scope scope;
  ClassPlace owner = {};  // the class that declares the field
  bool is_private = false;
  bool is_object = false;
};
// Looks first for a shared variable, then for a global variable, then for a field of the class, and then for a field of
// the classes around it. Without a class only global variables are found. `fields_only` leaves out shared and global
// variables, and `from_ancestor` leaves out the fields that the class itself declares.
std::optional<Symbol> ob_symbol_search_extended(ObThis*, const ClassPlace&, std::u16string_view name, bool fields_only,
                                                bool from_ancestor);

// Each slot once, in the order in which they are first mentioned.
std::vector<uint16_t> slots_of(const std::vector<PrototypePlace>&);
// The slots of the class's functions or events. Without `all` only those that have or can have a script. Stored
// procedures are listed only if `all` is true and `with_ancestors` is false.
std::vector<uint16_t> ob_get_function_vtable_ids(ObThis*, const ClassPlace&, bool all, bool with_ancestors);
std::vector<uint16_t> ob_get_event_vtable_ids(ObThis*, const ClassPlace&, bool all);

// The piece of the class's source in which the script for the slot stands, or would stand if there were one. Nothing
// for an empty slot.
std::optional<SourceKey> script_key(ObThis*, const ClassPlace&, uint16_t slot);

// Notes in a compiled entry which script of a class was edited last. The times of the entry stay the same, so nothing
// has to be compiled because of this. False when there is no such class; throws a LibraryError.
bool obUpdateSrcLastEdit(const std::u16string& library, std::u16string_view entry, std::u16string_view type,
                         uint16_t slot);

}  // namespace kx
