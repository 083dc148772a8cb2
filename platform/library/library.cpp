// The directory of a library: lookups, changes, and the current entry.
//
// In the file, the directory is {u32 entries, u32 length of the comment, the comment}, then for each entry, in the
// order of the names: {u64 offset, u64 length, u64 checksum, i64 time, u32 length of the name, u32 length of the
// comment, both texts in UTF-16}. Every part is padded to 8 bytes.
#include "platform/library/library.h"

#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstring>
#include <deque>
#include <map>
#include <mutex>

#include "platform/file/in_place.h"
#include "platform/library/container.h"
#include "platform/text/text.h"
#include "platform/thread/thread.h"

namespace kx {
namespace {

// What the directory has of an entry, in front of the entry's name and comment.
struct Record {
  uint64_t offset;
  uint64_t length;
  uint64_t checksum;
  int64_t time;
  uint32_t name_length;     // in characters
  uint32_t comment_length;  // in characters
};

// Throws an error where a damaged directory would lead beyond its bytes.
class DirectoryReader {
 public:
  DirectoryReader(std::span<const std::byte> rest, const std::string& path) : rest_(rest), path_(path) {}

  template <class T>
  T take() {
    T value;
    std::memcpy(&value, take(sizeof value), sizeof value);
    return value;
  }
  std::u16string_view text(uint32_t length) {
    return {reinterpret_cast<const char16_t*>(take(uint64_t(length) * 2)), length};
  }
  void pad() { take(rest_.size() % 8); }  // skips the padding: a whole directory is a multiple of 8 bytes
  bool at_end() const { return rest_.empty(); }
  [[noreturn]] void damaged() const {
    throw LibraryError(LibraryStatus::damaged, path_ + ": the library's directory is damaged");
  }

 private:
  const std::byte* take(uint64_t count) {
    if (count > rest_.size()) damaged();
    const std::byte* at = rest_.data();
    rest_ = rest_.subspan(count);
    return at;
  }
  std::span<const std::byte> rest_;
  const std::string& path_;
};

class DirectoryWriter {
 public:
  template <class T>
  void put(const T& value) {
    const auto bytes = std::as_bytes(std::span(&value, 1));
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  }
  void text(std::u16string_view text) {
    const auto bytes = std::as_bytes(std::span(text));
    bytes_.insert(bytes_.end(), bytes.begin(), bytes.end());
  }
  void pad() { bytes_.resize((bytes_.size() + 7) / 8 * 8); }  // up to a multiple of 8
  std::vector<std::byte> finish() { return std::move(bytes_); }

 private:
  std::vector<std::byte> bytes_;
};

// The libraries that are part of the program, by their names.
std::mutex published_mutex;
std::map<std::u16string, std::span<const std::byte>, NameLess>& published() {
  static std::map<std::u16string, std::span<const std::byte>, NameLess> images;
  return images;
}

// A published library is found by its name alone, and can only be read.
std::unique_ptr<LibraryFile> open_container(const std::string& path, bool writing) {
  if (!writing) {
    const std::lock_guard lock(published_mutex);
    const auto image = published().find(to_utf16(path));
    if (image != published().end()) return std::make_unique<LibraryFile>(image->second, /*published=*/true);
  }
  return std::make_unique<LibraryFile>(path, writing);
}

}  // namespace

struct Library::Item : LibraryEntry {
  uint64_t offset = 0;  // in the container
  uint64_t checksum = 0;
  std::unique_ptr<std::vector<std::byte>> changed;  // data not yet in the file
  bool removed = false;
};

// What an open library knows. Once loaded for reading, it never changes.
struct Library::Contents {
  Contents(const LibraryFile& file, const std::string& path);
  size_t slot(std::u16string_view name, uint32_t hash) const;
  Item* lookup(std::u16string_view name);
  Item& add(std::u16string_view name);

  const LibraryFile::Root root;  // differs for each state of the file
  std::u16string comment;
  // The items have views of their names and comments. The texts themselves lie in the directory as it was read. Those
  // of changed entries lie in `texts`, which is a deque since that never moves its elements.
  std::vector<std::byte> directory;
  std::deque<std::u16string> texts;
  std::vector<Item> items;
  // A hash table with open addressing. The upper half of a slot has the hash of a name, and the lower half has the
  // number of the item, counted from 1. A free slot is 0.
  std::vector<uint64_t> index;
};

struct Library::Current {
  bool writing;
  // If it is being read: all its data, and how much of it has been handed out.
  LibraryData data;
  size_t position = 0;
  // If it is being written.
  std::u16string name;
  std::u16string comment;
  std::vector<std::byte> written;
};

// A library that is open for writing changes its contents, so it gets contents of its own.
Library::Library(const std::string& path, std::unique_ptr<LibraryFile> file, bool writing)
    : path_(path), writing_(writing), file_(std::move(file)),
      contents_(writing ? std::make_shared<Contents>(*file_, path) : load(*file_, path)) {}

Library::Library(const std::string& path, Mode mode)
    : Library(path, open_container(path, mode == read_write), mode == read_write) {}

Library::Library(std::span<const std::byte> image)
    : Library("library", std::make_unique<LibraryFile>(image), /*writing=*/false) {}

Library::~Library() = default;

// Callers often open a library anew for each entry that they load. So the directory is kept here, and read again only
// when it has changed.
std::shared_ptr<Library::Contents> Library::load(const LibraryFile& file, const std::string& path) {
  static std::mutex mutex;
  static std::vector<std::pair<std::string, std::shared_ptr<Contents>>> recent;
  constexpr size_t most_recent = 32;
  if (file.in_memory()) return std::make_shared<Contents>(file, path);
  const std::lock_guard lock(mutex);
  const auto known = std::find_if(recent.begin(), recent.end(), [&](const auto& one) { return one.first == path; });
  if (known != recent.end()) {
    if (known->second->root == file.root()) return known->second;
    recent.erase(known);
  }
  auto contents = std::make_shared<Contents>(file, path);
  if (recent.size() == most_recent) recent.erase(recent.begin());
  recent.emplace_back(path, contents);
  return contents;
}

Library::Contents::Contents(const LibraryFile& file, const std::string& path)
    : root(file.root()), directory(file.directory()) {
  DirectoryReader reader(directory, path);
  if (directory.size() % 8) reader.damaged();  // the parts of such a directory wouldn't be aligned

  const auto count = reader.take<uint32_t>();
  comment = reader.text(reader.take<uint32_t>());
  reader.pad();
  // Checked before memory is taken for so many entries.
  if (count > directory.size() / sizeof(Record)) reader.damaged();
  items.reserve(count);
  index.assign(std::bit_ceil(size_t(count) * 2 + 2), 0);  // a power of two, and at most half full

  for (uint32_t i = 0; i < count; ++i) {
    const auto record = reader.take<Record>();
    const std::u16string_view name = reader.text(record.name_length);
    const std::u16string_view note = reader.text(record.comment_length);
    reader.pad();

    // Nothing that a damaged directory says may lead out of the file.
    const bool begins_inside =
        record.offset % 16 == 0 && record.offset >= LibraryFile::first_data && record.offset <= file.end();
    if (!begins_inside || record.length > file.end() - record.offset) reader.damaged();
    if (name.empty()) reader.damaged();

    Item& item = add(name);
    if (items.size() == i) reader.damaged();  // that name was there already
    item.comment = note;
    item.time = record.time;
    item.length = record.length;
    item.offset = record.offset;
    item.checksum = record.checksum;
  }
  if (!reader.at_end()) reader.damaged();
}

// The slot of a name in the index: the one that holds it, or the empty one where it belongs.
size_t Library::Contents::slot(std::u16string_view name, uint32_t hash) const {
  const size_t mask = index.size() - 1;
  for (size_t at = hash & mask;; at = (at + 1) & mask) {
    if (!index[at]) return at;
    if (index[at] >> 32 == hash && same_name(items[uint32_t(index[at]) - 1].name, name)) return at;
  }
}

Library::Item* Library::Contents::lookup(std::u16string_view name) {
  const uint64_t found = index[slot(name, uint32_t(hash_name(name)))];
  if (!found) return nullptr;
  return &items[uint32_t(found) - 1];
}

// Answers the item of that name, and makes it if there is none. A new item keeps `name`, which has to live as long as
// the contents.
Library::Item& Library::Contents::add(std::u16string_view name) {
  // At most half of the index is in use.
  if ((items.size() + 1) * 2 > index.size()) {
    std::vector<uint64_t> entries(index.size() * 2);
    entries.swap(index);
    for (const uint64_t entry : entries) {
      if (entry) index[slot(items[uint32_t(entry) - 1].name, uint32_t(entry >> 32))] = entry;
    }
  }
  const uint32_t hash = uint32_t(hash_name(name));
  uint64_t& entry = index[slot(name, hash)];
  if (entry) return items[uint32_t(entry) - 1];
  Item& item = items.emplace_back();
  item.name = name;
  entry = uint64_t(hash) << 32 | items.size();
  return item;
}

// After commit() the library is closed, and has no contents any more.
Library::Item* Library::lookup(std::u16string_view name) const {
  Item* item = contents_ ? contents_->lookup(name) : nullptr;
  if (item && !item->removed) return item;
  return nullptr;
}

const std::u16string& Library::comment() const {
  static const std::u16string none;
  if (!contents_) return none;
  return contents_->comment;
}

const LibraryEntry* Library::find(std::u16string_view name) const { return lookup(name); }

LibraryData Library::read(std::u16string_view name) const {
  const Item* item = lookup(name);
  if (!item) throw LibraryError(LibraryStatus::missing, path_ + ": no entry " + to_utf8(name));
  LibraryData data;
  if (file_->in_memory()) {
    data.bytes = file_->view(item->offset, item->length);
  } else {
    data.storage = std::make_unique_for_overwrite<std::byte[]>(item->length);
    const std::span bytes(data.storage.get(), item->length);
    data.bytes = bytes;
    // What was written since the library was opened isn't in the file yet.
    if (item->changed) {
      std::ranges::copy(*item->changed, bytes.begin());
      return data;
    }
    file_->read(item->offset, bytes);
  }
  const bool is_sound = file_->published() || checksum(data.bytes) == item->checksum;
  if (!is_sound) throw LibraryError(LibraryStatus::damaged, path_ + ": entry " + to_utf8(name) + " is damaged");
  return data;
}

std::vector<const Library::Item*> Library::sorted() const {
  std::vector<const Item*> list;
  if (!contents_) return list;
  list.reserve(contents_->items.size());
  for (const Item& item : contents_->items) {
    if (!item.removed) list.push_back(&item);
  }
  // A library is stored in this order, so only one with new entries needs sorting.
  const auto before = [](const Item* a, const Item* b) { return compare_names(a->name, b->name) < 0; };
  if (!std::is_sorted(list.begin(), list.end(), before)) std::sort(list.begin(), list.end(), before);
  return list;
}

std::vector<LibraryEntry> Library::entries() const {
  std::vector<LibraryEntry> list;
  for (const Item* item : sorted()) list.push_back(*item);
  return list;
}

void Library::start_change() {
  if (!writing_) throw LibraryError(LibraryStatus::failed, path_ + ": this library is open for reading only");
  changed_ = true;
}

void Library::write(std::u16string_view name, std::span<const std::byte> data, std::u16string_view comment,
                    int64_t time) {
  start_change();
  if (name.empty()) throw LibraryError(LibraryStatus::failed, path_ + ": an entry needs a name");

  auto bytes = std::make_unique<std::vector<std::byte>>(data.begin(), data.end());
  const std::u16string_view kept_comment = contents_->texts.emplace_back(comment);
  Item* item = contents_->lookup(name);
  if (!item) item = &contents_->add(contents_->texts.emplace_back(name));
  item->comment = kept_comment;
  item->time = time ? time : current_clock().utc_micro() / 1'000'000;
  item->length = data.size();
  item->changed = std::move(bytes);
  item->removed = false;
}

bool Library::remove(std::u16string_view name) {
  Item* item = lookup(name);
  if (!item) return false;
  start_change();
  item->removed = true;
  item->changed.reset();
  return true;
}

void Library::copy(const Library& from, std::span<const std::u16string> names) {
  for (const std::u16string& name : names) {
    const LibraryData data = from.read(name);
    const LibraryEntry* entry = from.find(name);
    write(entry->name, data.bytes, entry->comment, entry->time);
  }
}

std::vector<std::byte> Library::save(LibraryOutput& out, bool all) const {
  const std::vector<const Item*> items = sorted();
  DirectoryWriter directory;
  directory.put(uint32_t(items.size()));
  directory.put(uint32_t(comment().size()));
  directory.text(comment());
  directory.pad();
  std::vector<std::byte> data;  // of one entry after the other
  for (const Item* item : items) {
    Record record{.offset = item->offset,
                  .length = item->length,
                  .checksum = item->checksum,
                  .time = item->time,
                  .name_length = uint32_t(item->name.size()),
                  .comment_length = uint32_t(item->comment.size())};
    if (item->changed) {
      record.offset = out.append(*item->changed);
      record.checksum = kx::checksum(*item->changed);
    } else if (all) {
      data.resize(item->length);
      file_->read(item->offset, data);
      record.offset = out.append(data);
    }
    directory.put(record);
    directory.text(item->name);
    directory.text(item->comment);
    directory.pad();
  }
  return directory.finish();
}

bool Library::wasteful() const {
  constexpr uint64_t tolerated = 64 << 10;  // bytes
  uint64_t kept = 0;                        // live bytes that are in the file already
  uint64_t added = 0;                       // live bytes that still have to be written
  for (const Item& item : contents_->items) {
    if (item.removed) continue;
    if (item.changed) added += item.length;
    else kept += item.length;
  }
  const uint64_t dead = file_->end() - LibraryFile::first_data - kept;
  return dead > kept + added + tolerated;
}

void Library::commit() {
  if (changed_) {
    LibraryFile& file = *file_;
    const auto save_to = [this](LibraryOutput& out, bool all) { return save(out, all); };

    // A new file gets rid of the data that nobody needs any more. It has to replace the old file at one stroke, since
    // others read the old file piece by piece. is_replaceable() tells whether it can.
    bool is_saved = false;
    const bool is_worth_it = file.appendable() && wasteful() && is_replaceable(path());
    if (is_worth_it) {
      try {
        file.rewrite(save_to);
        is_saved = true;
      } catch (const LibraryError&) {
        // Appending needs less room, and no right to create files.
      }
    }

    if (!is_saved) {
      if (file.appendable()) file.append(save_to);
      else file.rewrite(save_to);
    }
  }

  contents_.reset();
  file_.reset();
  writing_ = false;
  changed_ = false;
}

void Library::create(const std::string& path, std::u16string_view comment, const std::string& host) {
  DirectoryWriter directory;
  directory.put(uint32_t(0));
  directory.put(uint32_t(comment.size()));
  directory.text(comment);
  directory.pad();
  LibraryFile::create(path, directory.finish(), host);
}

LibraryStatus Library::open_entry(std::u16string_view name, Mode mode, std::u16string_view comment) {
  current_.reset();
  auto current = std::make_unique<Current>();
  current->writing = mode == read_write;
  if (current->writing) {
    start_change();
    current->name = name;
    current->comment = comment;
  } else {
    if (!find(name)) return LibraryStatus::missing;
    current->data = read(name);
  }
  current_ = std::move(current);
  return LibraryStatus::ok;
}

size_t Library::read_entry(std::span<std::byte> buffer) {
  if (!current_ || current_->writing) return 0;
  const auto rest = current_->data.bytes.subspan(current_->position);
  const size_t count = std::min(rest.size(), buffer.size());
  std::copy_n(rest.begin(), count, buffer.begin());
  current_->position += count;
  return count;
}

size_t Library::write_entry(std::span<const std::byte> data) {
  if (!current_ || !current_->writing) return 0;
  current_->written.insert(current_->written.end(), data.begin(), data.end());
  return data.size();
}

void Library::close_entry() {
  const std::unique_ptr<Current> current = std::move(current_);
  if (current && current->writing) write(current->name, current->written, current->comment);
}

void publish_library(const std::string& name, std::span<const std::byte> image) {
  std::lock_guard lock(published_mutex);
  published()[to_utf16(name)] = image;
}

// Opening the file shows whether it is a library. A damaged library is still one, and can be deleted.
bool delete_library(const std::string& path) {
  try {
    const LibraryFile file(path, /*writing=*/true);
  } catch (const LibraryError& error) {
    if (error.status != LibraryStatus::damaged) return false;
  }
  return ::unlink(path.c_str()) == 0;
}

}  // namespace kx
