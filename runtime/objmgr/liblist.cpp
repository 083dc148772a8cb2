// The library list of a session, and what becomes of its groups when the list changes.
#include <algorithm>

#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/engine/links.h"
#include "runtime/objmgr/entries.h"
#include "runtime/objmgr/group_loader.h"
#include "runtime/objmgr/loader.h"
#include "runtime/objmgr/sessions.h"
#include "runtime/typedef/typedef.h"

namespace kx {
namespace {

using Names = GroupLoader::Names;

bool has_name(std::span<const std::u16string> names, std::u16string_view name) {
  return std::ranges::any_of(names, [&](const std::u16string& known) { return same_name(known, name); });
}

Names with_system_library(const ObThis* s, std::span<const std::u16string> libraries) {
  Names names{s->system_library.empty() ? std::u16string(builtin_library) : s->system_library};
  for (const std::u16string& library : libraries)
    if (!has_name(names, library)) names.push_back(library);
  return names;
}

struct NumberedGroup {
  uint16_t id;
  std::u16string library;
};

// Those of libraries that the new list has, too, and what somebody locked in a library that was never listed.
std::vector<NumberedGroup> groups_to_keep(ObThis* s, const Names& names) {
  std::vector<NumberedGroup> kept;
  bool any_loaded = false;
  for (uint32_t id = 1; s->group_loader && id < s->group_table.size(); ++id) {
    const GroupSlot& slot = s->group_table[id];
    NumberedGroup group{uint16_t(id), ob_get_group_lib(s, uint16_t(id))};
    if (slot.name.empty() || !(has_name(names, group.library) || ob_is_group_locked(s, group.id))) continue;
    any_loaded |= slot.data != nullptr;
    kept.push_back(std::move(group));
  }
  if (!any_loaded) kept.clear();                         // numbers without a group are worth nothing
  return kept;
}

// Slot 0 stays: objects of the built-in classes need no library.
void clear_other_slots(ObThis* s, const std::vector<NumberedGroup>& kept) {
  for (uint32_t id = uint32_t(s->group_table.size()); id-- > 1;) {
    if (std::ranges::any_of(kept, [id](const NumberedGroup& group) { return group.id == id; })) continue;
    ob_remove_group(s, uint16_t(id));
    s->group_table[id] = {};
  }
}

void move_groups(ObThis* s, const std::vector<NumberedGroup>& groups, GroupLoader& loader) {
  const std::vector<uint16_t>& making = s->liblist->making;
  for (const NumberedGroup& group : groups) {
    GroupSlot& slot = s->group_table[group.id];
    const bool own = std::ranges::find(making, group.id) != making.end();
    loader.take_over(group.id, loader.library(group.library), slot.name, own ? nullptr : slot.share);
    slot.globals.clear();                                // what they stand for is sought along the new list
  }
  forget_links(s, nullptr);
}

std::vector<LibraryNode> nodes_of(GroupLoader& loader, const Names& names) {
  std::vector<LibraryNode> nodes;
  for (const std::u16string& name : names)
    nodes.push_back({nodes.empty() ? LibraryNode::system : LibraryNode::listed, name, &loader.library(name)});
  return nodes;
}

}  // namespace

LibraryList& library_list(ObThis* s) {
  if (!s->liblist) ob_set_liblist(s, {});
  return *s->liblist;
}

LibraryNode& library_node(ObThis* s, std::u16string_view path) {
  std::vector<LibraryNode>& nodes = library_list(s).nodes;
  const auto known = std::ranges::find_if(nodes, [&](const LibraryNode& node) { return same_name(node.path, path); });
  if (known != nodes.end()) return *known;
  std::lock_guard lock(s->group_loader->mutex);
  return nodes.emplace_back(LibraryNode{LibraryNode::found, std::u16string(path), &s->group_loader->library(path)});
}

bool ob_set_liblist(ObThis* s, std::span<const std::u16string> libraries, std::shared_ptr<GroupLoader> loader) {
  const Names names = with_system_library(s, libraries);
  const std::vector<NumberedGroup> kept = groups_to_keep(s, names);
  clear_other_slots(s, kept);
  const bool common = s->mode == SessionMode::deployed && kept.empty();
  if (!loader) loader = common ? GroupLoader::shared(names) : std::make_shared<GroupLoader>(names, false);
  const std::shared_ptr<GroupLoader> old = s->group_loader;
  {
    std::lock_guard lock(loader->mutex);
    if (!kept.empty()) {
      move_groups(s, kept, *loader);
      old->hand_over();
    }
    if (s->typedef_group) loader->info(0)->data = s->group_table[0].share;
    if (!s->liblist) s->liblist = std::make_shared<LibraryList>();
    s->liblist->nodes = nodes_of(*loader, names);
    s->liblist->program_groups = 0;
  }
  const SessionLock lock(s);
  s->group_loader = loader;
  return true;
}

bool ob_add_liblist(ObThis* s, std::span<const std::u16string> libraries) {
  if (libraries.empty()) return false;
  for (const std::u16string& library : libraries)
    if (LibraryNode& node = library_node(s, library); node.kind == LibraryNode::found) node.kind = LibraryNode::listed;
  return true;
}

bool ob_validate_liblist(ObThis* s, std::span<const std::u16string> libraries) {
  const Names names = with_system_library(s, libraries);
  for (uint32_t id = 1; id < s->group_table.size(); ++id) {
    const auto& classes = s->group_table[id].classes;
    const bool live = std::ranges::any_of(classes, [](const auto& type) { return type && type->live; });
    if (live && !has_name(names, ob_get_group_lib(s, uint16_t(id)))) return false;
  }
  return true;
}

std::vector<std::u16string> ob_get_liblist(const ObThis* s) {
  std::vector<std::u16string> result;
  if (!s->liblist) return result;
  for (const LibraryNode& node : s->liblist->nodes)
    if (node.kind == LibraryNode::listed) result.push_back(node.path);
  return result;
}

void ob_liblist_free_cached_lists(ObThis* s) {
  if (!s->group_loader) return;
  std::lock_guard lock(s->group_loader->mutex);
  s->group_loader->refresh();
}

void ob_set_default_appl(ObThis* s, std::u16string_view library, std::u16string_view name) {
  LibraryList& list = library_list(s);
  list.appl_entry = ob_get_qualified_name(name, kind_application);
  list.appl_library = library.empty() ? ob_find_lib_of_group(s, list.appl_entry) : std::u16string(library);
}

}  // namespace kx
