// Finds out what has to be compiled again after a change, in which order, and which class descends from which.
#pragma once
#include <span>
#include <string>
#include <vector>

#include "runtime/model/session.h"

namespace kx {

struct LibraryObject {
  std::u16string library;
  std::u16string source;  // the entry with its source: "w_main.srw"
};

enum class CompileReason : uint8_t {
  up_to_date,
  inherited,       // an ancestor has changed
  reference,       // something that the object mentions has changed
  version,         // the object is new, changed, or compiled by an old version, or everything is to be compiled
  partially_built  // something that the object mentions was missing
};

struct CompileList {
  struct Entry : LibraryObject {
    CompileReason reason;
  };
  std::vector<Entry> entries;    // ancestors first
  bool old_versions = false;     // an entry has the reason `version`
  bool partially_built = false;  // an entry has the reason `partially_built`
};

// Which objects a CompileList has. `changed`: the objects that have changed, and all objects that must be compiled
// because of them. Data objects are the definitions of data stores (.srd), which `everything` includes, too.
enum class CompileExtent : uint8_t { changed, everything, changed_and_data_objects };

// Looks at the compiled entries of the session's libraries. The objects in `edited` count as changed.
CompileList ob_build_ordered_compile_list(ObThis*, CompileExtent, std::span<const LibraryObject> edited = {});
// What is out of date without any change. Whatever lacks something isn't: it may belong to another list of libraries.
CompileList ob_outdated_objects(ObThis*, const class Dependents&);

// All windows, menus, user objects or applications (an ObjectKind) of the session's libraries, each with the place of
// its ancestor in the same list.
struct HierarchyEntry {
  static constexpr uint32_t no_parent = 0xFFFF'FFFF;
  std::u16string name;
  OB_CLASS_HNDL type;
  uint32_t parent;  // no_parent: the object descends from a built-in class
};
std::vector<HierarchyEntry> ob_build_hierarchy_list(ObThis*, uint16_t kind);

}  // namespace kx
