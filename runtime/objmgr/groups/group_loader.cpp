#include "runtime/objmgr/groups/group_loader.h"

#include <algorithm>
#include <cstdio>
#include <filesystem>
#include <unordered_set>

#include "platform/file/paths.h"
#include "runtime/engine/links.h"
#include "runtime/typedef/typedef.h"

namespace kx {

// ---- Libraries

namespace {

// The built-in classes have no file, so they keep their name.
std::string file_of(std::u16string_view library) {
  if (same_name(library, builtin_library)) return to_utf8(builtin_library);
  std::error_code unknown;
  return std::filesystem::absolute(native_path(library), unknown);
}

}  // namespace

GroupLibrary::GroupLibrary(std::u16string name) : path(std::move(name)), file_path(file_of(path)) {}

const Library* GroupLibrary::open() {
  if (opened_) return file_.get();
  opened_ = true;
  if (same_name(path, builtin_library)) publish_builtin_library();  // then it can be opened like a file
  state_ = FileState::of(file_path);
  try {
    file_ = std::make_unique<Library>(file_path);
  } catch (const LibraryError& error) {
    file_.reset();  // a library that can't be read counts as one without groups
    opened_ = error.status != LibraryStatus::too_many_open;  // if too many files are open, the next call tries again
    // The user is told, since searches go on to the next library, where an older version of an object may lie. A
    // missing file isn't worth a message.
    if (opened_ && state_ != FileState()) std::fprintf(stderr, "%s; its objects are left out\n", error.what());
  }
  return file_.get();
}

bool GroupLibrary::changed() const { return opened_ && FileState::of(file_path) != state_; }

void GroupLibrary::refresh() {
  if (changed()) opened_ = false;
}

// ---- Loaders

namespace {

std::mutex loaders_guard;
std::vector<std::weak_ptr<GroupLoader>>& loaders() {  // those that sessions share
  static auto* const all = new std::vector<std::weak_ptr<GroupLoader>>;
  return *all;
}

}  // namespace

std::shared_ptr<GroupLoader> GroupLoader::getLoader(const Names& libraries, bool machine_code) {
  std::lock_guard lock(loaders_guard);
  std::vector<std::weak_ptr<GroupLoader>>& all = loaders();
  std::erase_if(all, [](const auto& one) { return one.expired(); });
  for (const std::weak_ptr<GroupLoader>& one : all) {
    std::shared_ptr<GroupLoader> loader = one.lock();
    if (!loader || loader->machine_code_ != machine_code) continue;
    if (loader->serves(libraries)) return loader;
  }
  auto loader = std::make_shared<GroupLoader>(libraries, /*common=*/true, machine_code);
  all.push_back(loader);
  return loader;
}

GroupLoader::GroupLoader(const Names& libraries, bool common, bool machine_code)
    : links(new_link_numbers()), names_(libraries), common_(common), machine_code_(machine_code) {
  for (const std::u16string& path : libraries) library(path);
  // A running application keeps the libraries as they are now. The first one has the built-in classes.
  for (size_t i = 1; common && i < libraries_.size(); ++i) libraries_[i]->open();
  number(*libraries_.front(), builtin_group);  // which makes it group 0
}

// Whether the loader has these libraries as they are now. The same names can stand for other files: in another working
// directory, or in another letter case.
bool GroupLoader::serves(const Names& libraries) {
  if (!std::ranges::equal(names_, libraries, same_name)) return false;
  std::lock_guard lock(mutex);
  for (const std::u16string& name : libraries)
    if (FileState::of(file_of(name)) != FileState::of(library(name).file_path)) return false;
  for (const std::unique_ptr<GroupLibrary>& known : libraries_)
    if (known->changed()) return false;
  return true;
}

GroupLibrary* GroupLoader::findLibrary(std::u16string_view path) {
  const auto at = std::ranges::find_if(libraries_, [&](const auto& library) { return same_path(library->path, path); });
  return at == libraries_.end() ? nullptr : at->get();
}

GroupLibrary& GroupLoader::library(std::u16string_view path) {
  if (GroupLibrary* known = findLibrary(path)) return *known;
  return *libraries_.emplace_back(std::make_unique<GroupLibrary>(std::u16string(path)));
}

GroupInfo* GroupLoader::info(uint16_t group) { return group < groups_.size() ? &groups_[group] : nullptr; }

uint16_t GroupLoader::find(const GroupLibrary& library, std::u16string_view entry) const {
  const auto at = library.numbers.find(entry);
  return at == library.numbers.end() ? no_group : at->second;
}

uint16_t GroupLoader::number(GroupLibrary& library, std::u16string_view entry) {
  const uint16_t known = find(library, entry);
  if (known != no_group || groups_.size() >= no_group) return known;
  const auto made = uint16_t(groups_.size());
  groups_.push_back({.name = std::u16string(entry), .library = &library, .data = {}});
  library.numbers[std::u16string(entry)] = made;
  return made;
}

// A session whose library list has changed gets another loader. Its groups keep their numbers, which values still have.
void GroupLoader::take_over(GroupLoader& old) {
  std::lock_guard lock(old.mutex);
  // A library whose file is still there stays that file, even if the working directory is another one now.
  for (const auto& known : old.libraries_)
    if (FileState::of(known->file_path) != FileState()) library(known->path).file_path = known->file_path;
  // In the old order, from the first one after the built-in classes, so that each group gets its old number.
  for (size_t i = 1; i < old.groups_.size(); ++i) number(library(old.groups_[i].library->path), old.groups_[i].name);
  // The session goes on using its groups. Those in rings must stay whole when the old loader ends, so this loader keeps
  // the old list of rings alive.
  rings_ = old.rings_;
  links = old.links;
}

std::vector<std::shared_ptr<OB_GROUP_DATA>> with_ancestors(const std::shared_ptr<OB_GROUP_DATA>& group) {
  std::vector<std::shared_ptr<OB_GROUP_DATA>> all{group};
  std::unordered_set<const OB_GROUP_DATA*> seen{group.get()};
  for (size_t i = 0; i < all.size(); ++i) {  // the list grows meanwhile
    for (const auto& ancestor : all[i]->ancestors) {
      if (seen.insert(ancestor.get()).second) all.push_back(ancestor);
    }
  }
  return all;
}

void GroupLoader::publish(const std::shared_ptr<OB_GROUP_DATA>& group) {
  groups_[group->id].data = group;
  const auto leads_back = [&](const auto& one) { return std::ranges::count(one->ancestors, group) != 0; };
  const bool is_in_ring = std::ranges::any_of(with_ancestors(group), leads_back);
  // Without an object: only the deleter counts.
  if (is_in_ring) rings_.emplace_back(nullptr, [group](void*) { group->ancestors.clear(); });
}

void GroupLoader::refresh() {
  if (common_) return;
  for (GroupInfo& info : groups_)
    if (info.library->changed()) info.data.reset();
  for (const auto& library : libraries_) library->refresh();
}

}  // namespace kx
