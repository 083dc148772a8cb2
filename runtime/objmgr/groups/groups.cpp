// A session's groups: from the loader into its slots and out again, the built-in classes, and groups in the making,
// which are those that the session compiles or edits.
#include <algorithm>

#include "platform/thread/thread.h"
#include "platform/trace/levels.h"
#include "runtime/classes/classes.h"
#include "runtime/classes/properties.h"
#include "runtime/classes/stored/statistics.h"
#include "runtime/engine/rebind.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/group_loader.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/typedef/binding.h"

namespace kx {

GroupSlot& group_slot(ObThis* s, uint16_t group) {
  if (group >= s->group_table.size()) s->group_table.resize(group + size_t(1));
  return s->group_table[group];
}

namespace {

// While one of these lives, the session loads groups, and nobody else can use the loader. Loads lie within each other,
// since a group needs those of its ancestors. Variables may begin with objects, whose scripts run only when the
// outermost load is done and the loader is free again.
class Loading {
 public:
  explicit Loading(ObThis* s) : s_(s), list_(library_list(s)), lock_(s->group_loader->mutex) { ++list_.loading; }
  ~Loading() {
    --list_.loading;
    lock_.unlock();
    if (s_->native_mode && !list_.loading) ob_bind_group_classes(s_);  // to their machine code
    while (!list_.loading && !list_.fresh.empty()) {                   // the scripts may load further groups
      const uint16_t group = list_.fresh.back();
      list_.fresh.pop_back();
      if (OB_GROUP_DATA* data = s_->group_table[group].data) ob_init_group_objects(s_, *data);
    }
  }

 private:
  ObThis* const s_;
  LibraryList& list_;
  std::unique_lock<std::recursive_mutex> lock_;
};

void put_in_slot(ObThis* s, const std::shared_ptr<OB_GROUP_DATA>& group, std::u16string_view name) {
  GroupSlot& slot = group_slot(s, group->id);
  slot.name = name;
  slot.data = group.get();
  slot.share = group;
  s->liblist->faces.add(*group);  // notes which versions of other groups' classes this one was compiled against
  if (s->native_mode) await_binding(s, group->id);
}

void make_variables(ObThis* s, OB_GROUP_DATA& group) {
  if (s->mode == SessionMode::building || s->mode == SessionMode::compile_planning) return;
  init_shared_variables(s, group);
  check_binding(s, group);  // finds the classes that have changed since this group was compiled
  // The objects of an application's variables wait for its start: their constructors may use sqlca and the like.
  const bool is_application = same_name(entry_extension(s->group_table[group.id].name), u".apl");
  if (s->running && !is_application) s->liblist->fresh.push_back(group.id);
}

// Notes a group for which settle() still has to do the last steps.
void arrive(ObThis* s, uint16_t group) {
  if (!std::ranges::count(s->liblist->arrived, group)) s->liblist->arrived.push_back(group);
}

// Publishes a group, so that other sessions can use it, too. This is only possible if the other sessions have, or will
// get, the same groups for its ancestors. This session may have different ones, which it is making itself or has kept
// from before a change.
void offer(ObThis* s, const std::shared_ptr<OB_GROUP_DATA>& group) {
  GroupLoader& loader = *s->group_loader;
  const LibraryList& list = *s->liblist;
  const auto is_published = [&](const auto& one) { return loader.info(one->id)->data.lock() == one; };
  const auto can_be_common = [&](const auto& one) {
    if (is_published(one)) return true;
    const bool is_new = std::ranges::count(list.arrived, one->id) && !list.making.contains(one->id);
    return is_new && loader.info(one->id)->data.expired();
  };
  if (is_published(group)) return;
  if (std::ranges::all_of(with_ancestors(group), can_be_common)) loader.publish(group);
}

// The last steps for groups that have come into their slots, when all of them are complete.
void settle(ObThis* s) {
  LibraryList& list = *s->liblist;
  if (list.completion) return;  // a load around this one is completing groups, and settles all of them
  std::erase_if(list.arrived, [s](uint16_t group) { return !s->group_table[group].data; });
  for (const uint16_t group : list.arrived) offer(s, s->group_table[group].share);
  for (const uint16_t group : std::exchange(list.arrived, {})) {
    ob_dump_group(s, *s->group_table[group].data, dump_when_loaded);
    make_variables(s, *s->group_table[group].data);
  }
}

// Takes the group as another session has loaded it, with all groups from which its classes descend. False when no
// session has loaded the group, or when this session already has another version of one of these groups.
bool take_loaded(ObThis* s, const GroupInfo& info) {
  const std::shared_ptr<OB_GROUP_DATA> loaded = info.data.lock();
  if (!loaded) return false;
  const auto groups = with_ancestors(loaded);
  const auto fits = [s](const auto& group) {
    const OB_GROUP_DATA* own = group_slot(s, group->id).data;
    return !own || own == group.get();
  };
  if (!std::ranges::all_of(groups, fits)) return false;
  for (const auto& group : groups) {
    if (s->group_table[group->id].data) continue;
    const GroupInfo& found = *s->group_loader->info(group->id);
    s->debug_trace.write(debug_groups, u"Sharing group %s of %s", found.name, found.library->path);
    library_node(s, found.library->path);  // adds the library to the session's list if it isn't there
    put_in_slot(s, group, found.name);
    arrive(s, group->id);
  }
  return true;
}

// Null, with last_error, when it can't be read.
std::shared_ptr<OB_GROUP_DATA> read(ObThis* s, const GroupInfo& info) {
  s->debug_trace.write(debug_groups, u"Loading group %s of %s", info.name, info.library->path);
  const Library* library = info.library->open();
  GroupResult result;
  ReadStatistics statistics;
  const bool counts = s->debug_trace.on(debug_reading);
  if (counts) s->debug_trace.write(debug_reading, u"Reading Object Group: %s", info.name);
  if (library) result = ob_read_group(*library, info.name, s->mode, counts ? &statistics : nullptr);
  if (counts)
    for (const std::u16string& line : statistics.lines()) s->debug_trace.write(debug_reading, u"%s", line);
  s->last_error = library ? result.code : group_not_opened;
  return std::move(result.group);
}

// Gets the group from another session that has it, or else from its library. Null, with last_error, when it can't be
// used.
OB_GROUP_DATA* load(ObThis* s, uint16_t group) {
  const GroupInfo info = *s->group_loader->info(group);  // a copy, since further groups may get numbers meanwhile
  if (!take_loaded(s, info)) {
    const std::shared_ptr<OB_GROUP_DATA> data = read(s, info);
    if (!data) return nullptr;
    data->id = group;
    library_node(s, info.library->path);
    put_in_slot(s, data, info.name);
    arrive(s, group);
    ob_group_complete(s, *data);  // empties the slot when that fails
  }
  settle(s);
  OB_GROUP_DATA* const loaded = s->group_table[group].data;
  s->last_error = loaded ? group_read : group_damaged;
  return loaded;
}

}  // namespace

OB_GROUP_DATA* load_group(ObThis* s, uint16_t group) {
  s->last_error = group_read;
  if (!s->group_loader) return nullptr;
  const Loading loading(s);
  if (!s->group_loader->info(group)) {
    s->last_error = group_missing;
    return nullptr;
  }
  OB_GROUP_DATA* const own = group_slot(s, group).data;
  if (own) return own;
  return load(s, group);
}

bool has_entry(ObThis* s, GroupLibrary& library, std::u16string_view entry) {
  std::lock_guard lock(s->group_loader->mutex);
  const Library* file = library.open();
  if (file) return file->find(entry) != nullptr;
  return library.is_pending();  // no file descriptor was free: the library may have the entry
}

OB_GROUP_DATA* find_own_group(ObThis* s, const GroupLibrary& library, std::u16string_view entry) {
  const std::unordered_set<uint16_t>& making = s->liblist->making;
  if (making.empty()) return nullptr;
  std::lock_guard lock(s->group_loader->mutex);
  const uint16_t group = s->group_loader->find(library, entry);
  return making.contains(group) ? s->group_table[group].data : nullptr;
}

OB_GROUP_DATA* open_entry(ObThis* s, GroupLibrary& library, std::u16string_view entry) {
  const Loading loading(s);
  uint16_t group = s->group_loader->find(library, entry);
  s->last_error = group_read;
  if (group < s->group_table.size() && s->group_table[group].data) return s->group_table[group].data;
  const Library* const file = library.open();
  if (!file) {
    s->last_error = group_not_opened;
    return nullptr;
  }
  if (!file->find(entry)) {
    s->last_error = group_missing;
    return nullptr;
  }
  group = s->group_loader->number(library, entry);
  if (group == no_group) {
    s->last_error = group_without_number;
    return nullptr;
  }
  return load(s, group);
}

OB_GROUP_DATA* ob_loader_open_group(ObThis* s, std::u16string_view library, std::u16string_view entry) {
  return open_entry(s, *library_node(s, library).library, entry);
}

void ob_remove_group(ObThis* s, uint16_t group) {
  if (group >= s->group_table.size()) return;
  if (s->group_table[group].data) s->debug_trace.write(debug_groups, u"Removing group %s", s->group_table[group].name);
  empty_group_slot(s, group);
  GroupSlot& slot = s->group_table[group];
  slot.data = nullptr;
  slot.validated = false;
  if (!slot.linked) slot.globals.clear();  // a build needs the references of groups that it no longer has in memory
  if (s->liblist) {
    s->liblist->making.erase(group);
    s->liblist->belongings.erase(group);  // the source of a copy that wasn't saved
  }
  slot.share.reset();  // last, since the group may end with this
}

void close_groups(ObThis* s) {
  for (uint32_t group = uint32_t(s->group_table.size()); group-- > 0;) ob_remove_group(s, uint16_t(group));
  s->typedef_group = nullptr;
  s->liblist.reset();
  s->group_loader.reset();
}

std::vector<uint16_t> ob_get_groups(const ObThis* s) {
  std::vector<uint16_t> groups;
  for (size_t i = 0; i < s->group_table.size(); ++i)
    if (s->group_table[i].data) groups.push_back(uint16_t(i));
  return groups;
}

std::u16string ob_get_group_lib(ObThis* s, uint16_t group) {
  if (!s->group_loader) return {};
  std::lock_guard lock(s->group_loader->mutex);
  const GroupInfo* info = s->group_loader->info(group);
  return info ? info->library->path : std::u16string();
}

std::vector<uint8_t> read_entry_beside(ObThis* s, uint16_t group, std::u16string_view entry) {
  if (!s->group_loader) return {};
  std::lock_guard lock(s->group_loader->mutex);
  const GroupInfo* info = s->group_loader->info(group);
  const Library* library = info ? info->library->open() : nullptr;
  if (!library || !library->find(entry)) return {};
  try {
    const LibraryData data = library->read(entry);
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(data.bytes.data());
    return {bytes, bytes + data.bytes.size()};
  } catch (const LibraryError&) {
    return {};
  }
}

std::optional<std::vector<uint8_t>> read_entry_along_list(ObThis* s, std::u16string_view entry) try {
  if (!s->group_loader) return {};
  const std::vector<LibraryNode> nodes = library_list(s).nodes;
  std::lock_guard lock(s->group_loader->mutex);
  for (const LibraryNode& node : nodes) {
    const Library* library = node.library->open();
    if (!library || !library->find(entry)) continue;
    const LibraryData data = library->read(entry);
    const uint8_t* bytes = reinterpret_cast<const uint8_t*>(data.bytes.data());
    return std::vector<uint8_t>(bytes, bytes + data.bytes.size());
  }
  return {};
} catch (const LibraryError&) {
  return {};
}

uint16_t ob_find_group_id(ObThis* s, std::u16string_view library, std::u16string_view entry) {
  if (!s->group_loader) return no_group;
  std::lock_guard lock(s->group_loader->mutex);
  const GroupLibrary* known = s->group_loader->findLibrary(library);
  const uint16_t group = known ? s->group_loader->find(*known, entry) : no_group;
  const bool is_in_slot = group < s->group_table.size() && !s->group_table[group].name.empty();
  return is_in_slot ? group : no_group;
}

// ---- The built-in classes, one copy for the process

namespace {

// The first session that needs the built-in classes reads them for all others.
std::shared_ptr<OB_GROUP_DATA> built_in_group(ObThis* s, GroupInfo& info) {
  static std::mutex mutex;
  static auto* const known = new std::vector<std::pair<std::u16string, std::shared_ptr<OB_GROUP_DATA>>>;
  std::lock_guard lock(mutex);
  for (const auto& [library, group] : *known)
    if (same_name(library, info.library->path)) return group;
  std::shared_ptr<OB_GROUP_DATA> group = read(s, info);
  if (!group) return nullptr;
  group->id = 0;
  put_in_slot(s, group, info.name);  // where ob_group_complete expects it
  s->typedef_group = group.get();
  if (!ob_group_complete(s, *group)) return nullptr;
  known->emplace_back(info.library->path, group);
  return group;
}

}  // namespace

bool ob_open_typedef_group(ObThis* s) {
  const Loading loading(s);
  GroupInfo& info = *s->group_loader->info(0);
  const std::shared_ptr<OB_GROUP_DATA> group = built_in_group(s, info);
  if (!group) return false;
  info.data = group;
  put_in_slot(s, group, info.name);
  s->group_table[0].lock = GroupSlot::pinned;
  s->typedef_group = s->current_group = group.get();
  s->typedef_group_id = 0;
  return true;
}

bool ob_share_typedef_group(ObThis* s, ObThis* from) {
  std::u16string library;
  {
    const SessionLock lock(from);  // another thread may run that session
    if (!from->typedef_group) return false;
    library = from->system_library;
  }
  if (!same_name(s->system_library, library)) {
    const std::vector<std::u16string> libraries = ob_get_liblist(s);
    s->system_library = library;
    ob_set_liblist(s, libraries);  // the same list, which now begins with the other system library
  }
  if (!ob_open_typedef_group(s)) return false;
  s->parent = from;
  return true;
}

void ob_unshare_typedef_group(ObThis* s) {
  if (!s->parent) return;
  destroy_group_instances(s, s->typedef_group_id);
  s->parent = nullptr;
}

// ---- Groups in the making

std::unique_ptr<OB_GROUP_DATA> ob_create_group_structure(std::u16string_view name) {
  auto group = std::make_unique<OB_GROUP_DATA>();
  group->name = add_text(group->constants, name);
  group->properties = std::make_shared<PropertyTable>();  // not those of an earlier object of that name
  return group;
}

OB_GROUP_DATA* ob_new_group(ObThis* s, std::u16string_view library, std::u16string_view entry) {
  const Loading loading(s);
  const uint16_t group = s->group_loader->number(*library_node(s, library).library, entry);
  if (group == no_group) return nullptr;
  if (group < s->group_table.size()) ob_remove_group(s, group);
  std::shared_ptr<OB_GROUP_DATA> data = ob_create_group_structure(object_name(entry));
  data->id = group;
  data->entry_name = entry;
  data->modified = true;
  ob_stamp_group_time(*data);
  put_in_slot(s, data, entry);
  s->liblist->making.insert(group);
  return data.get();
}

void ob_replace_group(ObThis* s, uint16_t group, std::shared_ptr<OB_GROUP_DATA> data) {
  const Loading loading(s);
  const std::u16string name = group_slot(s, group).name;
  ob_remove_group(s, group);
  data->id = group;
  data->entry_name = name;
  put_in_slot(s, data, name);
  s->liblist->making.insert(group);
  const auto is_complete = [](const auto& type) { return type->runtime != nullptr; };
  const bool lacks_all = std::ranges::none_of(data->types.classes, is_complete);  // like a group that was just read
  if (lacks_all) ob_group_complete(s, *data);
  arrive(s, group);
  settle(s);
}

void ob_stamp_group_time(OB_GROUP_DATA& group) {
  group.face = {};  // the next compile makes a new one
  group.edit_time = uint32_t(current_clock().utc_micro() / 1'000'000);
}

}  // namespace kx
