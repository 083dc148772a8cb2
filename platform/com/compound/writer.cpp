// Writes compound files from front to back: header, large streams, small streams, the table of their pieces, directory,
// FAT, FAT list. format.h explains these parts.
#include <algorithm>
#include <bit>
#include <functional>

#include "platform/com/compound/compound.h"
#include "platform/com/compound/format.h"

namespace kx::com {
namespace {

using namespace format;
using Output = std::function<void(std::span<const std::byte>)>;

constexpr uint32_t sector_size = 512;  // bytes
constexpr uint32_t numbers_in_sector = sector_size / sizeof(uint32_t);
constexpr uint32_t entries_in_sector = sector_size / sizeof(Entry);

uint32_t units(uint64_t size, uint32_t each) { return uint32_t((size + each - 1) / each); }

// Adds a chain of so many units to a table, and answers the number of its first unit.
uint32_t add_chain(std::vector<uint32_t>& table, uint32_t length) {
  if (!length) return end_of_chain;
  const uint32_t first = uint32_t(table.size());
  for (uint32_t i = 1; i < length; ++i) table.push_back(first + i);
  table.push_back(end_of_chain);
  return first;
}

// The constructor gives every part its place. `write` then writes all parts from front to back, so both must have the
// parts in the same order.
class Writer {
 public:
  Writer(const Element& root, Output output) : output_(std::move(output)) {
    add_entry(u"Root Entry", root);
    entries_[0].kind = Entry::root;
    entries_[0].size = piece_table_.size() * piece_size;  // the root's own stream has the pieces of all small streams
    entries_[0].first = add_chain(fat_, units(entries_[0].size, sector_size));
    header_.piece_table_sectors = units(piece_table_.size(), numbers_in_sector);
    header_.first_piece_table = add_chain(fat_, header_.piece_table_sectors);
    piece_table_.resize(header_.piece_table_sectors * numbers_in_sector, free_sector);
    const uint32_t directory_sectors = units(entries_.size(), entries_in_sector);
    entries_.resize(directory_sectors * entries_in_sector);
    header_.first_directory = add_chain(fat_, directory_sectors);
    place_fat();
  }

  void write() {
    put(std::as_bytes(std::span(&header_, 1)));
    for (const StreamData* data : large_) put_stream(*data, sector_size);
    for (const StreamData* data : small_) put_stream(*data, piece_size);
    pad(sector_size);
    put(std::as_bytes(std::span(piece_table_)));
    put(std::as_bytes(std::span(entries_)));
    put(std::as_bytes(std::span(fat_)));
    put(std::as_bytes(std::span(fat_list_)));
    output_(buffer_);
  }

 private:
  using Member = const std::pair<const std::u16string, std::shared_ptr<Element>>*;

  // Adds the entry of an element and, after it, the entries of its members. Answers the number of the element's entry.
  uint32_t add_entry(std::u16string_view name, const Element& element) {
    Entry entry{.name_bytes = uint16_t(name.size() * 2 + 2),
                .kind = element.is_storage ? Entry::storage : Entry::stream,
                .black = 1,
                .class_id = element.class_id,
                .state_bits = element.state_bits,
                .created = element.created,
                .modified = element.modified,
                .size = element.data.size()};
    name.copy(entry.name, 31);  // names of members are never longer
    if (!element.is_storage && entry.size < smallest_in_sectors) {
      entry.first = add_chain(piece_table_, units(entry.size, piece_size));
      small_.push_back(&element.data);
    } else if (!element.is_storage) {
      entry.first = add_chain(fat_, units(entry.size, sector_size));
      large_.push_back(&element.data);
    }
    const uint32_t number = uint32_t(entries_.size());
    entries_.push_back(entry);
    std::vector<Member> members;
    for (const auto& member : element.members) members.push_back(&member);
    // The levels of the tree that are full: k of them have 2^k - 1 entries.
    const int full_levels = std::bit_width(members.size() + 1) - 1;
    // `entries_` grows here, so the entry is looked up afterwards.
    const uint32_t child = add_siblings(members, full_levels);
    entries_[number].child = child;
    return number;
  }

  // Makes a balanced red-black tree of the members, and answers the number of its top. Entries on full levels are
  // black, and entries below them are red.
  uint32_t add_siblings(std::span<const Member> members, int full_levels) {
    if (members.empty()) return no_entry;
    const size_t middle = members.size() / 2;
    const uint32_t number = add_entry(members[middle]->first, *members[middle]->second);
    const uint32_t left = add_siblings(members.first(middle), full_levels - 1);
    const uint32_t right = add_siblings(members.subspan(middle + 1), full_levels - 1);
    entries_[number].left = left;
    entries_[number].right = right;
    entries_[number].black = full_levels > 0;
    return number;
  }

  // The FAT also has numbers for its own sectors and for those of its list, so it grows until it has room for these,
  // too. The last number in each sector of the list leads to the list's next sector.
  void place_fat() {
    uint32_t& fat_sectors = header_.fat_sectors;
    uint32_t& list_sectors = header_.fat_list_sectors;
    while (uint64_t(fat_sectors) * numbers_in_sector < fat_.size() + fat_sectors + list_sectors) {
      ++fat_sectors;
      if (fat_sectors > header_.fat.size())
        list_sectors = units(fat_sectors - header_.fat.size(), numbers_in_sector - 1);
    }
    const uint32_t first = uint32_t(fat_.size());
    const uint32_t first_of_list = first + fat_sectors;
    fat_.resize(first_of_list, fat_sector);
    fat_.resize(first_of_list + list_sectors, fat_list_sector);
    fat_.resize(fat_sectors * numbers_in_sector, free_sector);
    uint32_t named = 0;
    const auto next = [&] {  // the next sector of the FAT to be named; free_sector after the last
      if (named == fat_sectors) return free_sector;
      const uint32_t sector = first + named;
      ++named;
      return sector;
    };
    std::ranges::generate(header_.fat, next);
    if (list_sectors) header_.first_fat_list = first_of_list;
    for (uint32_t sector = 1; sector <= list_sectors; ++sector) {
      std::generate_n(std::back_inserter(fat_list_), numbers_in_sector - 1, next);
      fat_list_.push_back(sector < list_sectors ? first_of_list + sector : end_of_chain);
    }
  }

  // Writes the buffer out when it is full, then makes room for so many bytes at its end. Only whole sectors are written
  // out, so the buffer's length tells how much of the current sector is full.
  std::span<std::byte> room(size_t size) {
    if (buffer_.size() >= batch && buffer_.size() % sector_size == 0) {
      output_(buffer_);
      buffer_.clear();
    }
    buffer_.resize(buffer_.size() + size);
    return std::span(buffer_).last(size);
  }
  void put(std::span<const std::byte> bytes) { std::ranges::copy(bytes, room(bytes.size()).begin()); }
  // Fills the last unit up with zeros. Units are powers of 2, so the remainder of -size is the number of missing bytes.
  void pad(uint32_t unit) { room(-buffer_.size() % unit); }
  void put_stream(const StreamData& data, uint32_t unit) {
    uint64_t at = 0;
    while (at < data.size()) {
      const auto part = room(std::min<uint64_t>(batch, data.size() - at));
      at += data.read(at, part);
    }
    pad(unit);
  }

  static constexpr size_t batch = 1 << 20;  // about so many bytes are written at once
  const Output output_;
  Header header_;
  std::vector<Entry> entries_;
  std::vector<uint32_t> fat_;
  std::vector<uint32_t> piece_table_;  // chains the pieces of small streams, as the FAT chains sectors
  std::vector<uint32_t> fat_list_;
  std::vector<const StreamData*> large_;  // streams that lie in sectors; `small_` has those that lie in pieces
  std::vector<const StreamData*> small_;
  std::vector<std::byte> buffer_;
};

}  // namespace

std::vector<std::byte> compound_bytes(const Element& root) {
  std::vector<std::byte> all;
  Writer(root, [&](std::span<const std::byte> bytes) { all.insert(all.end(), bytes.begin(), bytes.end()); }).write();
  return all;
}

void write_compound(const Element& root, int file) {
  uint64_t at = 0;
  Writer(root, [&](std::span<const std::byte> bytes) {
    write_at(file, bytes, at);
    at += bytes.size();
  }).write();
}

}  // namespace kx::com
