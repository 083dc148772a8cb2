// Changes the objects in libraries, one object with all its entries at a time: the compiled group, its source,
// properties.
#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "runtime/classes/properties.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {

class Library;

// ---- Objects that lie in libraries, named by their compiled entry or their source. If the library `to` already has
// the object, it is replaced. False when there is no such object or a library can't be changed; then everything is as
// before.

bool ob_copy_group_with_name(std::u16string_view entry, std::u16string_view from, std::u16string_view to);
bool ob_move_group_with_name(std::u16string_view entry, std::u16string_view from, std::u16string_view to);
bool ob_delete_group_with_name(ObThis*, std::u16string_view library, std::u16string_view name, uint16_t kind);

// Is called after the object's entries have changed. The session drops what it has loaded of them.
void forget_object(ObThis*, std::u16string_view library, std::u16string_view entry);

// Gives an object another name, in its own source and in all other sources that mention it. This includes names in
// quotes, as `open` and `create using` take them. Then everything is compiled. If that fails, all sources stay as
// before, and the compiler's errors tell why.
enum class Renaming { done, name_in_use, not_compiled };
Renaming ob_rename_group(ObThis*, uint16_t group, std::u16string_view name);

// ---- Groups of a session

// Writes the group with its properties and, when it is given, its source. The caller commits the library.
void ob_group_write_entries(ObThis*, Library&, OB_GROUP_DATA&, std::optional<std::u16string_view> source = {},
                            std::u16string_view comment = {});
// Writes the group into that library, to which it belongs from then on.
bool ob_group_save(ObThis*, uint16_t group, std::u16string_view library, std::u16string_view comment = {});

// Stores another named text for the class or one of its members.
bool ob_add_property(ObThis*, OB_CLASS_HNDL, PropertyOwner, std::u16string_view name, std::u16string_view value);

// Makes a copy of the object under another name or in another library. The copy exists only in the session until it is
// saved. Its source has the new name, too. Null when it can't be loaded, when it uses a type of that name, or when
// there are too many groups.
OB_GROUP_DATA* ob_copy_group(ObThis*, uint16_t group, std::u16string_view name, std::u16string_view library);
OB_GROUP_DATA* ob_move_group(ObThis*, uint16_t group, std::u16string_view library);  // the copy replaces the old group

// ---- Menus whose ancestor has lost items that they changed. The classes of these items are orphans

enum class Orphans { none, own, of_ancestor };  // of_ancestor: the ancestor has orphans, too
Orphans ob_find_orphan_class(ObThis*, std::u16string_view library, std::u16string_view entry, bool check_ancestor);
// Takes the orphans out of the menu's source and compiles it. False when there are none or it doesn't compile.
bool ob_nuke_orphan_class(ObThis*, std::u16string_view library, std::u16string_view entry);

}  // namespace kx
