#include "features/ole/storages/storage.h"

#include <algorithm>
#include <filesystem>
#include <system_error>

#include "runtime/typedef/ids/enums.h"

namespace kx::ole {
namespace {

using namespace ids::stgreadmode;
using namespace ids::stgsharemode;

constexpr int16_t nothing_open = -1;  // the storage or stream itself is closed
constexpr int16_t not_possible = -2;  // a stream is open only to read or only to write, was deleted, or the disk failed
constexpr int16_t no_right = -4;      // a storage is only open for reading, or somebody has the member open

// What `work` answers, or `failed` if it throws: for a damaged file, a full disk, or when there is no memory left.
template <class Work>
auto attempt(int16_t failed, Work&& work) -> decltype(work()) {
  try {
    return work();
  } catch (const std::exception&) {
    return failed;
  }
}

}  // namespace

// ---- Opening and closing storages

void KXROISTORAGE::take(std::shared_ptr<com::Document> document, std::shared_ptr<com::Element> element,
                        std::shared_ptr<KXROISTORAGE> parent) {
  let_go();
  document_ = std::move(document);
  element_ = std::move(element);
  element_->in_use = true;
  parent_ = std::move(parent);
  if (parent_) parent_->children_.push_back(this);
}

void KXROISTORAGE::let_go() {
  if (element_) element_->in_use = false;
  if (parent_) std::erase(parent_->children_, this);
  element_.reset();
  document_.reset();
  parent_.reset();
}

// A file that doesn't exist is made, unless the storage is only to be read.
int16_t KXROISTORAGE::open_file(std::u16string_view name, uint16_t share_mode) {
  constexpr int16_t no_storage = -1;
  constexpr int16_t not_opened = -3;
  const std::optional<std::string> path = full_path(name);
  if (!path) return no_storage;
  std::error_code error;
  const bool exists = std::filesystem::exists(*path, error);
  if (!exists && !writable_) return no_storage;
  if (exists && !std::filesystem::is_regular_file(*path, error)) return no_storage;
  const bool others_read = share_mode == stgdenynone || share_mode == stgdenywrite;
  const bool others_write = share_mode == stgdenynone || share_mode == stgdenyread;
  return attempt(not_opened, [&]() -> int16_t {
    const auto document = com::Document::open(
        *path, {.write = writable_, .create = writable_, .others_read = others_read, .others_write = others_write});
    if (!document) return no_storage;
    take(document, document->root, nullptr);
    return 0;
  });
}

// A member that doesn't exist is made, but only for somebody who writes to it and shares it with nobody.
int16_t KXROISTORAGE::open_member(std::u16string_view name, uint16_t share_mode,
                                  const std::shared_ptr<KXROISTORAGE>& parent) {
  constexpr int16_t parent_closed = -2;
  constexpr int16_t not_opened = -3;
  if (!parent->element_) return parent_closed;
  if (parent->element_->removed) return not_opened;
  if (writable_ && !parent->writable_) return not_opened;
  std::shared_ptr<com::Element> member = parent->element_->find(name);
  if (!member) {
    if (!writable_ || share_mode != stgexclusive) return not_opened;
    member = std::make_shared<com::Element>();  // an empty storage
    if (!parent->element_->add(name, member)) return not_opened;
    parent->document_->changed = true;
  }
  if (!member->is_storage || member->in_use) return not_opened;
  take(parent->document_, member, parent);
  return 0;
}

int16_t KXROISTORAGE::Open(std::u16string_view name, uint16_t read_mode, uint16_t share_mode,
                           std::shared_ptr<KXROISTORAGE> parent) {
  if (Clear() != 0) return other_failure;  // closes what was open before
  if (read_mode > stgwrite || share_mode > stgdenywrite) return other_failure;
  writable_ = read_mode != stgread;
  int16_t code = 0;
  if (parent) code = open_member(name, share_mode, parent);
  else code = open_file(name, share_mode);
  if (code == 0) name_ = name;
  return code;
}

// Saves the controls in this storage and in those within it, and closes their streams. False: a control couldn't be
// saved.
//
// Saving a control runs its component, which may close other controls and storages, also this one. So copies of the
// lists are gone through, and each control or storage is looked for in its list before its turn.
bool KXROISTORAGE::save_members() {
  const auto keep = shared_from_this();
  bool all = true;
  for (StoredControl* control : std::vector(controls)) {
    if (!std::ranges::count(controls, control)) continue;
    if (!control->save_in_storage()) all = false;
  }
  for (KXROISTORAGE* child : std::vector(children_)) {
    if (!std::ranges::count(children_, child)) continue;
    if (!child->save_members()) all = false;
  }
  while (!streams_.empty()) streams_.back()->Close();
  return all;
}

// Only the outermost storage writes the file. The whole file is written each time, and there may be thousands of
// storages within it. If a control couldn't be saved, everything else is written all the same.
int16_t KXROISTORAGE::Save() {
  if (!element_) return nothing_open;
  const auto keep = shared_from_this();
  const bool has_all = save_members();
  if (!element_ || element_->removed) return other_failure;
  return attempt(other_failure, [&] {
    if (!parent_) document_->flush();
    return has_all ? int16_t(0) : other_failure;
  });
}

int16_t KXROISTORAGE::Close() {
  const int16_t code = Save();
  if (code) return code;
  return Clear();
}

// Everything that is open within the storage closes with it, and so leaves these lists.
int16_t KXROISTORAGE::Clear() {
  const auto keep = shared_from_this();
  while (!controls.empty()) controls.back()->storage_cleared();
  while (!streams_.empty()) streams_.back()->Close();
  while (!children_.empty()) children_.back()->Clear();
  int16_t code = 0;
  if (document_ && !parent_) {
    code = attempt(other_failure, [&]() -> int16_t {
      document_->flush();
      return 0;
    });
  }
  let_go();
  name_.clear();
  writable_ = false;
  return code;
}

// ---- Saving under another name

namespace {
constexpr int16_t wrong_name = -2;
constexpr int16_t denied = -7;
}  // namespace

int16_t KXROISTORAGE::copy_into(const KXROISTORAGE& parent, std::u16string_view name,
                                const std::shared_ptr<com::Element>& copy) {
  constexpr int16_t parent_closed = -3;
  if (!parent.element_) return parent_closed;
  if (!com::is_member_name(name)) return wrong_name;
  // A storage can't lie within itself.
  for (const KXROISTORAGE* above = &parent; above; above = above->parent_.get())
    if (above == this) return denied;
  const std::shared_ptr<com::Element> old = parent.element_->find(name);
  if (!parent.writable_ || parent.element_->removed) return denied;
  const bool is_needed = old && (old->in_use || old->contains(*element_));  // this storage may lie in it
  if (is_needed) return denied;
  parent.element_->remove(name);
  if (parent.element_->add(name, copy)) {
    parent.document_->changed = true;
    for (StoredControl* control : parent.controls) control->member_moved(name, u"");  // the copy is there now
    return 0;
  }
  if (old) parent.element_->add(name, old);  // the copy would lie too deep, so the old member returns
  return other_failure;
}

// After a move into a copy: nothing may go on writing to the old place. So storages and controls that were opened from
// this one move along, and streams close as at a save.
void KXROISTORAGE::move_dependents() {
  const std::shared_ptr<com::Document> document = document_;
  while (!streams_.empty()) streams_.back()->Close();
  for (KXROISTORAGE* child : std::vector(children_)) {
    if (!std::ranges::count(children_, child)) continue;  // it has closed together with a child before it
    const auto held = child->shared_from_this();
    std::shared_ptr<com::Element> twin;  // what the child is in the copy; null if it was deleted while open
    if (!child->element_->removed) twin = element_->find(child->name_);
    if (!twin) {
      child->Clear();
      continue;
    }
    child->take(document, twin, shared_from_this());
    child->move_dependents();
  }
  for (StoredControl* control : std::vector(controls)) {
    if (std::ranges::count(controls, control)) control->storage_moved();
  }
}

// From now on this storage is the new one. What was changed and not saved yet gets into the old file, too: its document
// writes that when the last storage lets go of it.
int16_t KXROISTORAGE::SaveAs(std::u16string_view name, std::shared_ptr<KXROISTORAGE> parent) try {
  if (!element_) return nothing_open;
  const std::optional<std::string> path = full_path(name);
  if (!parent && !path) return wrong_name;
  const auto keep = shared_from_this();
  const std::shared_ptr<com::Element> copy = element_->copy();
  std::shared_ptr<com::Document> document;
  if (parent) {
    const int16_t code = copy_into(*parent, name, copy);
    if (code) return code;
    document = parent->document_;
  } else {
    document = com::Document::create(*path, copy);
  }
  take(document, copy, parent);
  name_ = name;
  writable_ = true;
  move_dependents();
  if (!parent) document->flush();
  return 0;
} catch (const std::bad_alloc&) {
  return -5;
} catch (const std::system_error& error) {
  if (error.code() == std::errc::file_exists) return -4;
  if (error.code() == std::errc::too_many_files_open) return -6;
  if (error.code() == std::errc::permission_denied) return denied;
  return other_failure;
}

// ---- Members

int16_t KXROISTORAGE::MemberExists(std::u16string_view name, bool& exists) const {
  if (!element_) return nothing_open;
  exists = element_->find(name) != nullptr;
  return element_->removed ? other_failure : 0;
}

// Why the member can't be deleted or renamed; 0 if it can.
int16_t KXROISTORAGE::refusal_to_change(std::u16string_view member) const {
  constexpr int16_t missing = -1;
  constexpr int16_t storage_closed = -2;
  constexpr int16_t storage_deleted = -5;
  if (!element_) return storage_closed;
  if (element_->removed) return storage_deleted;
  if (!writable_) return no_right;
  if (element_->find(member)) return 0;
  return com::is_member_name(member) ? missing : other_failure;
}

int16_t KXROISTORAGE::MemberDelete(std::u16string_view name) {
  if (const int16_t code = refusal_to_change(name)) return code;
  element_->remove(name);
  document_->changed = true;
  for (StoredControl* control : controls) control->member_moved(name, u"");
  return 0;
}

int16_t KXROISTORAGE::MemberRename(std::u16string_view from, std::u16string_view to) {
  constexpr int16_t name_taken = -6;
  if (const int16_t code = refusal_to_change(from)) return code;
  if (!com::is_member_name(to)) return other_failure;
  if (element_->find(to)) return name_taken;
  if (element_->find(from)->in_use) return no_right;
  auto member = element_->members.extract(element_->members.find(from));
  member.key() = to;
  element_->members.insert(std::move(member));
  document_->changed = true;
  for (StoredControl* control : controls) control->member_moved(from, to);
  return 0;
}

// ---- Streams

int16_t KXROISTREAM::Open(const std::shared_ptr<KXROISTORAGE>& storage, std::u16string_view name, uint16_t read_mode,
                          uint16_t share_mode) {
  constexpr int16_t missing = -1;
  constexpr int16_t already_open = -3;
  constexpr int16_t storage_closed = -4;
  constexpr int16_t no_access = -5;
  constexpr int16_t bad_name = -6;
  if (element_) return already_open;
  if (storage && !storage->element_) return storage_closed;
  if (!storage || storage->element_->removed) return other_failure;
  if (read_mode > stgwrite || share_mode != stgexclusive) return other_failure;
  std::shared_ptr<com::Element> member = storage->element_->find(name);
  if (!member && !com::is_member_name(name)) return bad_name;
  if (read_mode != stgread && !storage->writable_) return no_access;
  if (!member) {
    if (read_mode == stgread) return missing;
    member = std::make_shared<com::Element>(com::Element{.is_storage = false});
    if (!storage->element_->add(name, member)) return missing;
    storage->document_->changed = true;
  }
  if (member->is_storage) return missing;
  if (member->in_use) return no_access;
  member->in_use = true;
  storage_ = storage;
  storage->streams_.push_back(this);
  document_ = storage->document_;
  element_ = member;
  name_ = name;
  read_mode_ = read_mode;
  position_ = 0;
  return 0;
}

int16_t KXROISTREAM::Close() {
  if (!element_) return nothing_open;
  element_->in_use = false;
  element_.reset();
  std::erase(storage_->streams_, this);
  document_.reset();
  storage_.reset();
  return 0;
}

int32_t KXROISTREAM::Read(std::span<std::byte> into) {
  if (!element_) return nothing_open;
  if (read_mode_ == stgwrite || element_->removed) return not_possible;
  return attempt(not_possible, [&] {
    const size_t count = element_->data.read(uint64_t(position_), into);
    position_ += int64_t(count);
    return int32_t(count);
  });
}

int32_t KXROISTREAM::Write(std::span<const std::byte> bytes) {
  if (!element_) return nothing_open;
  if (read_mode_ == stgread || element_->removed) return not_possible;
  return attempt(not_possible, [&] {
    element_->data.write(uint64_t(position_), bytes);
    document_->changed |= !bytes.empty();
    position_ += int64_t(bytes.size());
    return int32_t(bytes.size());
  });
}

// `origin` is one of ids::seektype, by which `origins` is ordered: the beginning, the position, the end.
int16_t KXROISTREAM::Seek(int32_t distance, uint16_t origin) {
  if (!element_) return nothing_open;
  const int64_t origins[] = {0, position_, int64_t(element_->data.size())};
  if (origin >= std::size(origins)) return other_failure;
  const int64_t wanted = origins[origin] + distance;
  if (wanted < 0) return other_failure;
  position_ = wanted;
  return 0;
}

int16_t KXROISTREAM::Length(int32_t& length) const {
  if (!element_) return nothing_open;
  length = int32_t(element_->data.size());
  return 0;
}

}  // namespace kx::ole
