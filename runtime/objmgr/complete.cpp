// A group that was just read gets what its stored form leaves out: tables of slots, live first values, run-time
// classes. Classes are completed ancestors first, which can lead into other groups and back.
#include <algorithm>

#include "runtime/classes/classes.h"
#include "runtime/objmgr/group_loader.h"
#include "runtime/objmgr/loader.h"

namespace kx {
namespace {

constexpr int deepest_line = 1000;                       // damaged libraries can make circles

// Everybody relies on the class that the group is named after.
bool has_main_class(ObThis* s, OB_GROUP_DATA& group) {
  const ClassPlace main = ob_find_class(s, &group, ob_type_reference(group, group.group_name()));
  if (!main || main.group != &group) return false;
  return !main.is_object() || (main.entry->header.enclosing == no_class && ob_get_parent_class(s, main));
}

// Classes within classes of other files are found by name: their numbers may have changed.
bool find_inherited(ObThis* s, OB_GROUP_DATA& group) {
  bool all = true;
  for (const auto& entry : group.types.classes)
    if (entry->descriptor.in_use() && entry->descriptor.kind() == OB_TYPE_DESCRIPT::inherited)
      all &= ob_resolve_inherited_slot(s, group, *entry);
  return all || !s->image_rebuild;
}

// False when the class can't be used. What it has stored of its ancestor counts while that is the one it was compiled
// with. A class within the group may have lost its ancestor, as long as no application wants to run it.
bool finish(ObThis* s, const ClassPlace& type, int depth = 0) {
  const std::vector<const OB_GROUP_DATA*>& unfinished = s->group_loader->unfinished;
  if (!type.is_object() || type.entry->runtime || std::ranges::find(unfinished, type.group) == unfinished.end()) return true;
  const ClassPlace ancestor = ob_get_parent_class(s, type);
  if (depth == deepest_line || (ancestor && !(ancestor.is_object() && finish(s, ancestor, depth + 1)))) return false;
  if (type.entry->runtime) return true;                  // a group that it led to has asked for it
  if (type.entry->vtable.empty()) {                      // else it was declared here, with all its tables
    const StoredTables stored = ob_is_ancestor_group_newer(s, type) ? StoredTables::of_other_ancestor
                                                                    : ob_check_stored_tables(s, type, ancestor);
    if (stored == StoredTables::damaged) return false;
    if (stored == StoredTables::usable) {
      ob_build_class_vtab(s, *type.group, *type.entry);
      ob_load_instance_image(s, *type.group, *type.entry);
    } else {
      if (!ob_build_proto_vtable(s, *type.group, *type.entry) && s->running && s->image_rebuild) return false;
      type.entry->image.clear();                         // stored values own nothing
      ob_build_instance_image(s, *type.group, type.id());
    }
  }
  type.entry->runtime = ob_new_runtime_class(s, *type.group, *type.entry);
  return true;
}

void keep_ancestors(ObThis* s, OB_GROUP_DATA& group) {
  for (const auto& entry : group.types.classes) {
    const OB_RUNTIME_CLASS* above = entry->runtime ? entry->runtime->parent : nullptr;
    if (!above || above->group == &group || above->group == s->typedef_group) continue;
    const std::shared_ptr<OB_GROUP_DATA>& share = s->group_table[above->group->id].share;
    if (std::ranges::find(group.ancestors, share) == group.ancestors.end()) group.ancestors.push_back(share);
  }
}

}  // namespace

bool complete_group(ObThis* s, OB_GROUP_DATA& group) {
  if (group.types.stored) return true;                   // its classes are read and completed one by one
  const bool built_in = &group == s->typedef_group;
  if (!ob_check_group(group, built_in)) return false;
  std::vector<const OB_GROUP_DATA*>& unfinished = s->group_loader->unfinished;
  unfinished.push_back(&group);
  bool usable = built_in || (find_inherited(s, group) && has_main_class(s, group));
  for (size_t i = 0; usable && i < group.types.classes.size(); ++i)              // images can declare more
    if (OB_CLASS_ENTRY* entry = group.types.classes[i].get(); entry->descriptor.in_use()) usable = finish(s, {&group, entry});
  unfinished.pop_back();
  if (!usable) return false;
  keep_ancestors(s, group);
  if (s->debug_trace.on(trace_loaded_groups)) ob_dump_group(s->debug_trace, group, to_utf8(ob_get_group_lib(s, group.id)));
  return true;
}

}  // namespace kx
