/*
 * Finds or makes the loader for a library list, opens libraries on demand and numbers groups as
 * they are asked for. A group's number is its index in the loader's table, and its library maps
 * the entry name back to that number. Loaders and group data are held weakly here, so they last
 * only while somebody else holds them. A change is noticed by comparing a file's state with the
 * one taken at opening.
 */
#include "runtime/objmgr/group_loader.h"

#include <sys/stat.h>

#include <algorithm>

#include "platform/file/paths.h"
#include "runtime/typedef/typedef.h"

namespace kx {

// ---- Libraries

FileState FileState::of(const std::string& path) {
  struct stat file;
  if (::stat(path.c_str(), &file)) return {};
  const int64_t changed = file.st_mtim.tv_sec * 1'000'000'000LL + file.st_mtim.tv_nsec;
  return {file.st_dev, file.st_ino, uint64_t(file.st_size), changed};
}

const Library* GroupLibrary::open() {
  // One try per opening: a failure is remembered as null, too, until refresh() finds that the file
  // has changed, for example because it exists now.
  if (std::exchange(opened_, true)) return file_.get();
  const bool built_in = same_name(path, builtin_library);
  if (built_in) publish_builtin_library();
  file_path_ = built_in ? to_utf8(path) : native_path(path);
  // Taken before the file is opened, so that a write in between counts as a change later.
  state_ = FileState::of(file_path_);
  try {
    file_ = std::make_unique<Library>(file_path_);
  } catch (const LibraryError&) {
    file_.reset();                                       // it has no groups
  }
  return file_.get();
}

bool GroupLibrary::changed() const { return opened_ && FileState::of(file_path_) != state_; }

void GroupLibrary::refresh() {
  if (changed()) opened_ = false;
}

// ---- Loaders

namespace {

std::mutex loaders_guard;
std::vector<std::weak_ptr<GroupLoader>>& loaders() {
  static auto* const all = new std::vector<std::weak_ptr<GroupLoader>>;
  return *all;
}

}  // namespace

std::shared_ptr<GroupLoader> GroupLoader::shared(const Names& libraries) {
  std::lock_guard lock(loaders_guard);
  std::vector<std::weak_ptr<GroupLoader>>& all = loaders();
  std::erase_if(all, [](const auto& one) { return one.expired(); });
  for (const std::weak_ptr<GroupLoader>& one : all)
    if (std::shared_ptr<GroupLoader> loader = one.lock(); loader && loader->serves(libraries)) return loader;
  auto loader = std::make_shared<GroupLoader>(libraries, true);
  all.push_back(loader);
  return loader;
}

GroupLoader::GroupLoader(const Names& libraries, bool common) : names_(libraries), common_(common) {
  for (const std::u16string& path : libraries) library(path);
  number(*libraries_.front(), builtin_group);
}

// Groups that need each other would keep each other for ever.
GroupLoader::~GroupLoader() {
  // The locked pointer keeps a group alive while its list is cleared, which may drop the last
  // other reference to it.
  for (const GroupInfo& info : groups_)
    if (const std::shared_ptr<OB_GROUP_DATA> group = info.data.lock(); group && !handed_over_) group->ancestors.clear();
}

bool GroupLoader::serves(const Names& libraries) {
  if (!std::ranges::equal(names_, libraries, same_name)) return false;
  std::lock_guard lock(mutex);
  // Libraries that were added after the loader was made count as well; one that isn't open never
  // counts as changed.
  return std::ranges::none_of(libraries_, [](const auto& library) { return library->changed(); });
}

GroupLibrary* GroupLoader::find_library(std::u16string_view path) {
  const auto at = std::ranges::find_if(libraries_, [&](const auto& library) { return same_name(library->path, path); });
  return at == libraries_.end() ? nullptr : at->get();
}

GroupLibrary& GroupLoader::library(std::u16string_view path) {
  if (GroupLibrary* known = find_library(path)) return *known;
  // Each library has its own allocation, so pointers to it stay valid when the list grows.
  return *libraries_.emplace_back(std::make_unique<GroupLibrary>(std::u16string(path)));
}

GroupInfo* GroupLoader::info(uint16_t group) {
  // The pointer holds only until the table grows.
  return group < groups_.size() && groups_[group].library ? &groups_[group] : nullptr;
}

uint16_t GroupLoader::find(const GroupLibrary& library, std::u16string_view entry) const {
  const auto at = library.numbers.find(entry);
  return at == library.numbers.end() ? no_group : at->second;
}

uint16_t GroupLoader::number(GroupLibrary& library, std::u16string_view entry) {
  const uint16_t known = find(library, entry);
  if (known != no_group || groups_.size() >= no_group) return known;
  const uint16_t group = uint16_t(groups_.size());
  take_over(group, library, entry, nullptr);
  return group;
}

void GroupLoader::take_over(uint16_t group, GroupLibrary& library, std::u16string_view entry,
                            const std::shared_ptr<OB_GROUP_DATA>& data) {
  // With 3 groups, taking over number 7 makes 8 places; 3 to 6 have no library, and info() answers
  // null for them.
  if (group >= groups_.size()) groups_.resize(group + size_t(1));
  groups_[group] = {std::u16string(entry), &library, data};
  library.numbers[std::u16string(entry)] = group;
}

void GroupLoader::refresh() {
  if (common_) return;
  // Must come before the libraries are refreshed, after which changed() answers false. Numbers
  // stay as they are.
  for (GroupInfo& info : groups_)
    if (info.library && info.library->changed()) info.data.reset();
  for (const auto& library : libraries_) library->refresh();
}

}  // namespace kx
