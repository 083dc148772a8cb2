// Compound files in memory.
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <system_error>

#include "platform/com/compound/compound.h"
#include "platform/file/in_place.h"
#include "platform/file/safe_update.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

[[noreturn]] void fail(std::errc why, const std::string& what) {
  throw std::system_error(std::make_error_code(why), what);
}

// A path that leads to the open file itself, even if the file was renamed or removed.
std::string path_of(int file) { return "/proc/self/fd/" + std::to_string(file); }

// Opens the file. As long as it is open, others can only do with it what `use` allows. If it can't be opened, the error
// says that somebody else has it open, unless the file doesn't exist or this process has too many open files.
FileDescriptor claim(const std::string& path, const FileUse& use) {
  errno = 0;
  FileDescriptor file = open_shared(path, use);
  if (file) return file;
  const bool has_reason = errno == EMFILE || errno == ENOENT;
  fail(has_reason ? std::errc(errno) : std::errc::permission_denied, path);
}

// How many storages lie within each other below this element.
uint32_t height(const Element& element) {
  uint32_t most = 0;
  for (const auto& [name, member] : element.members) most = std::max(most, height(*member) + 1);
  return most;
}

// Notes where an element is now, and also for all elements below it, which have moved with it.
void set_place(Element& element, uint32_t depth, bool removed) {
  element.depth = depth;
  element.removed = removed;
  for (const auto& [name, member] : element.members) set_place(*member, depth + 1, removed);
}

void make_empty(const std::string& path) try {
  FileReplacement fresh(path);
  write_compound({}, fresh.fd());
  fresh.commit();
} catch (const std::system_error& error) {
  if (error.code() != std::errc::file_exists) throw;  // else somebody has made it at the same moment
}

}  // namespace

// ---- Streams

void Source::read(uint64_t at, std::span<std::byte> into) const {
  if (at > size || into.size() > size - at) throw DamagedFile("it ends too early");
  if (!file_) {
    std::ranges::copy_n(bytes_.begin() + ptrdiff_t(at), ptrdiff_t(into.size()), into.begin());
    return;
  }
  if (read_at(file_.get(), into, at) != into.size()) fail(std::errc::io_error, "the file has been cut");
}

void Source::load() {
  if (!file_) return;
  std::vector<std::byte> all(size);
  read(0, all);
  bytes_ = std::move(all);
  file_ = FileDescriptor();
}

size_t StreamData::read(uint64_t at, std::span<std::byte> into) const {
  if (at >= size()) return 0;
  into = into.first(std::min<uint64_t>(into.size(), size() - at));
  const size_t count = into.size();
  if (extents_.empty()) {
    std::ranges::copy_n(bytes_.begin() + ptrdiff_t(at), ptrdiff_t(count), into.begin());
    return count;
  }
  auto run = std::ranges::upper_bound(extents_, at, {}, &Extent::end);
  while (!into.empty()) {
    const uint64_t begin = run == extents_.begin() ? 0 : run[-1].end;  // where this run begins in the stream
    const uint64_t length = std::min<uint64_t>(into.size(), run->end - at);
    source_->read(run->at + (at - begin), into.first(length));
    into = into.subspan(length);
    at += length;
    ++run;
  }
  return count;
}

// Also takes the stream into memory if it still lies in the file.
void StreamData::resize(uint64_t wanted) {
  if (wanted > longest) fail(std::errc::file_too_large, "stream");
  if (!extents_.empty()) {
    std::vector<std::byte> bytes(std::min(wanted, size()));
    read(0, bytes);
    *this = {};
    bytes_ = std::move(bytes);
  }
  bytes_.resize(wanted);
}

// `resize` refuses a place after the longest possible stream. `at` is limited before, so that the sum can't overflow.
void StreamData::write(uint64_t at, std::span<const std::byte> bytes) {
  if (bytes.empty()) return;
  resize(std::max(size(), std::min(at, longest) + bytes.size()));
  std::ranges::copy(bytes, bytes_.begin() + ptrdiff_t(at));
}

// ---- Storages

bool MemberOrder::operator()(std::u16string_view a, std::u16string_view b) const {
  if (a.size() != b.size()) return a.size() < b.size();
  const auto upper = [](char16_t c) { return to_upper(c); };
  return std::ranges::lexicographical_compare(a, b, {}, upper, upper);
}

bool is_member_name(std::u16string_view name) {
  return !name.empty() && name.size() < 32 && name.find_first_of(u"/\\:!") == name.npos;
}

std::shared_ptr<Element> Element::find(std::u16string_view name) const {
  const auto found = members.find(name);
  if (found == members.end()) return nullptr;
  return found->second;
}

bool Element::add(std::u16string_view name, const std::shared_ptr<Element>& member) {
  if (!is_member_name(name) || depth + height(*member) >= deepest) return false;
  if (!members.emplace(name, member).second) return false;
  set_place(*member, depth + 1, removed);
  return true;
}

bool Element::remove(std::u16string_view name) {
  const auto found = members.find(name);
  if (found == members.end()) return false;
  set_place(*found->second, /*depth=*/0, /*removed=*/true);
  members.erase(found);
  return true;
}

// The copy belongs to no tree yet, and nobody has it open.
std::shared_ptr<Element> Element::copy() const {
  const auto twin = std::make_shared<Element>(*this);
  twin->in_use = false;
  for (auto& [name, member] : twin->members) member = member->copy();
  set_place(*twin, /*depth=*/0, /*removed=*/false);
  return twin;
}

bool Element::contains(const Element& other) const {
  if (this == &other) return true;
  return std::ranges::any_of(members, [&](const auto& member) { return member.second->contains(other); });
}

// ---- Documents

std::shared_ptr<Document> Document::open(const std::string& path, FileUse use) {
  const bool may_create = use.create;
  use.create = false;  // an empty file would be no compound file, so a missing one is made here
  if (may_create && ::access(path.c_str(), F_OK) != 0) make_empty(path);
  FileDescriptor file = claim(path, use);
  // The source has a descriptor of its own, since copies of the streams may outlive our claim.
  const auto source = std::make_shared<Source>(open_file(path_of(file.get()), O_RDONLY));
  if (!has_signature(*source)) return nullptr;
  const auto document = std::make_shared<Document>(read_compound(source));
  document->path_ = path;
  document->use_ = use;
  document->claim_ = std::move(file);
  document->source_ = source;
  return document;
}

// The old file is claimed first. Otherwise somebody else could have it open, and go on writing into a file that no
// longer has a name.
std::shared_ptr<Document> Document::create(const std::string& path, std::shared_ptr<Element> root) {
  const auto document = std::make_shared<Document>(std::move(root));
  document->path_ = path;
  document->use_ = {.write = true, .others_read = false, .others_write = false};
  if (::access(path.c_str(), F_OK) == 0) document->claim_ = claim(path, document->use_);
  document->replace_file();
  return document;
}

// The new version is claimed before others can see it, so that nobody else can open it first. Answers the old claim, if
// it has ended.
FileDescriptor Document::replace_file() {
  FileReplacement next(path_, /*old=*/claim_.get());
  write_compound(*root, next.fd());
  FileDescriptor next_claim = claim(path_of(next.fd()), use_);
  // Some files can't be replaced, but only overwritten with the new version. A program that reads such a file meanwhile
  // would get parts of both versions, so this is refused if others may read. Our own unchanged streams are loaded into
  // memory first. The old claim stays, since the file is still the same.
  const bool overwrites = claim_ && !is_replaceable(path_);
  if (overwrites && use_.others_read) fail(std::errc::device_or_resource_busy, path_);
  if (overwrites && source_) source_->load();
  next.commit();
  if (!overwrites) std::swap(claim_, next_claim);
  return next_claim;
}

// Of several who have changed the same file, the first one to get the lock replaces it, and the others are refused.
void Document::flush() {
  if (changed && claim_) {
    FileDescriptor old;  // is still open when the lock ends
    const FileLock lock(claim_.get(), path_);
    old = replace_file();
  }
  changed = false;
}

Document::~Document() try { flush(); } catch (const std::exception&) {
  return;  // to hear of a failure, call flush() before
}

}  // namespace kx::com
