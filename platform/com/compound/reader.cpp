// Reads compound files: storages with members, and streams whose bytes lie in chains of sectors. A file counts as
// damaged if two chains share a sector, or if two links lead to the same directory entry. It also does if no link leads
// to an entry, since that entry would be lost when the file is written back.
#include <algorithm>

#include "platform/com/compound/compound.h"
#include "platform/com/compound/format.h"

namespace kx::com {
namespace {

using namespace format;

void check(bool holds, const char* what) {
  if (!holds) throw DamagedFile(what);
}

// The chains of a file's units, which are sectors or pieces. Each unit is handed out once.
struct Chains {
  std::vector<uint32_t> next;  // by unit: which unit follows it
  std::vector<bool> taken;     // by unit

  void take(uint32_t unit) {
    check(unit < taken.size() && !taken[unit], "a chain leads nowhere or into another one");
    taken[unit] = true;
  }
  std::vector<uint32_t> follow(uint32_t unit) {
    std::vector<uint32_t> chain;
    for (; unit != end_of_chain; unit = next[unit]) {
      take(unit);
      check(unit < next.size(), "a chain leaves its table");
      chain.push_back(unit);
    }
    return chain;
  }
};

// The constructor reads the tables. Then tree() reads the tree, and takes each sector and entry that it uses out of the
// tables. Small streams lie in pieces of sectors, and the stream of the root has all these pieces.
class Reader {
 public:
  explicit Reader(std::shared_ptr<const Source> source) : source_(std::move(source)) {
    source_->read(0, std::as_writable_bytes(std::span(&header_, 1)));
    check(header_.signature == signature && header_.byte_order == 0xFFFE, "its header is wrong");
    check(header_.sector_shift == 9 || header_.sector_shift == 12, "its sectors have an unknown size");
    check(header_.piece_shift == 6 && header_.limit == smallest_in_sectors, "its small streams lie elsewhere");
    // The header takes the room of one sector. The file's last sector may be cut off, but counts, too.
    sectors_.taken.resize((source_->size - 1) >> header_.sector_shift);
    sectors_.next = table<uint32_t>(fat_sectors());
    entries_ = table<Entry>(sectors_.follow(header_.first_directory));
    check(!entries_.empty() && entries_[0].kind == Entry::root, "it has no root");
    if (header_.piece_table_sectors) pieces_.next = table<uint32_t>(sectors_.follow(header_.first_piece_table));
    if (size_of(entries_[0])) piece_sectors_ = sectors_.follow(entries_[0].first);
    pieces_.taken.resize((piece_sectors_.size() << header_.sector_shift) / piece_size);
  }

  std::shared_ptr<Element> tree() {
    std::shared_ptr<Element> root = element(take_entry(0), /*depth=*/0);
    check(std::ranges::all_of(entries_, [](const Entry& e) { return e.kind == Entry::unused; }), "a member is lost");
    return root;
  }

 private:
  uint64_t sector_size() const { return uint64_t(1) << header_.sector_shift; }
  // Where a sector or a piece begins in the file. The first sector lies after the header, which takes the room of one
  // sector.
  uint64_t place_of(uint32_t sector) const { return (uint64_t(sector) + 1) << header_.sector_shift; }
  uint64_t place_of_piece(uint32_t piece) const {
    const uint64_t offset = uint64_t(piece) * piece_size;  // in the root's stream
    return place_of(piece_sectors_[offset / sector_size()]) + offset % sector_size();
  }
  // In files with small sectors, only the lower half of the size counts: old writers leave any bits in the upper half.
  uint64_t size_of(const Entry& e) const { return header_.sector_shift == 9 ? uint32_t(e.size) : e.size; }

  template <class Record>
  std::vector<Record> table(const std::vector<uint32_t>& sectors) const {
    const size_t each = sector_size() / sizeof(Record);
    std::vector<Record> records(sectors.size() * each);
    for (size_t i = 0; i < sectors.size(); ++i) {
      const auto part = std::span(records).subspan(i * each, each);
      source_->read(place_of(sectors[i]), std::as_writable_bytes(part));
    }
    return records;
  }

  // The sectors with the FAT. The header names the first of them, and a list names the further ones. Each sector of the
  // list ends with the number of the list's next sector. All these sectors are marked as taken, so no stream can have
  // them.
  std::vector<uint32_t> fat_sectors() {
    std::vector<uint32_t> list(header_.fat.begin(), header_.fat.end());
    uint32_t more = header_.first_fat_list;
    while (list.size() < header_.fat_sectors) {
      sectors_.take(more);
      const std::vector<uint32_t> part = table<uint32_t>({more});
      list.insert(list.end(), part.begin(), part.end() - 1);
      more = part.back();
    }
    list.resize(header_.fat_sectors);
    for (const uint32_t sector : list) sectors_.take(sector);
    return list;
  }

  // Takes an entry out of the directory. Only the first entry may be a root. No entry can be taken twice, since its
  // place counts as unused afterwards.
  Entry take_entry(uint32_t number) {
    check(number < entries_.size(), "a link leads nowhere");
    const Entry entry = std::exchange(entries_[number], {});
    const bool is_member = entry.kind == Entry::storage || entry.kind == Entry::stream;
    const bool is_right = number == 0 ? entry.kind == Entry::root : is_member;
    check(is_right, "a link leads to no member, or to one for the second time");
    return entry;
  }

  // Where the bytes of a stream lie. Units that follow each other in the file become one run.
  StreamData data(const Entry& entry) {
    const uint64_t size = size_of(entry);
    check(size <= StreamData::longest && entry.child == no_entry, "a stream is wrong");
    if (!size) return {};
    const bool is_small = size < smallest_in_sectors;
    Chains& chains = is_small ? pieces_ : sectors_;
    const uint64_t unit_size = is_small ? piece_size : sector_size();
    std::vector<StreamData::Extent> runs;
    uint64_t done = 0;
    uint64_t behind = 0;  // the end of the last run in the file
    for (const uint32_t unit : chains.follow(entry.first)) {
      const uint64_t length = std::min(unit_size, size - done);
      if (!length) break;
      const uint64_t at = is_small ? place_of_piece(unit) : place_of(unit);
      check(at + length <= source_->size, "it ends too early");
      // The first unit always begins a run, since the header lies at 0.
      if (at != behind) runs.push_back({.end = 0, .at = at});
      done += length;
      runs.back().end = done;
      behind = at + length;
    }
    check(done == size, "a stream is shorter than it says");
    return {source_, std::move(runs)};
  }

  std::shared_ptr<Element> element(const Entry& entry, uint32_t depth) {
    check(depth <= Element::deepest, "its storages are nested too deeply");
    const auto made = std::make_shared<Element>(Element{.is_storage = entry.kind != Entry::stream,
                                                        .class_id = entry.class_id,
                                                        .state_bits = entry.state_bits,
                                                        .created = entry.created,
                                                        .modified = entry.modified});
    made->depth = depth;
    if (!made->is_storage) {
      made->data = data(entry);
      return made;
    }

    // Siblings are linked as a tree. The links wait in a list, instead of being followed by nested calls: some writers
    // chain thousands of siblings one after the other.
    std::vector<uint32_t> waiting = {entry.child};
    while (!waiting.empty()) {
      const uint32_t number = waiting.back();
      waiting.pop_back();
      if (number == no_entry) continue;
      const Entry member = take_entry(number);
      waiting.insert(waiting.end(), {member.left, member.right});
      const bool is_named = member.name_bytes >= 2 && member.name_bytes <= 64;  // counted with the zero at the end
      check(is_named && member.name_bytes % 2 == 0, "a name is wrong");
      const std::u16string name(member.name, member.name_bytes / 2 - 1);
      std::shared_ptr<Element> child = element(member, depth + 1);
      const bool is_new = made->members.emplace(name, std::move(child)).second;
      check(is_new, "two members have one name");
    }
    return made;
  }

  const std::shared_ptr<const Source> source_;
  Header header_;
  Chains sectors_;
  Chains pieces_;
  std::vector<uint32_t> piece_sectors_;  // the sectors in which the pieces lie, in their order
  std::vector<Entry> entries_;           // an entry that was taken is unused
};

}  // namespace

bool has_signature(const Source& source) {
  uint64_t first = 0;
  if (source.size >= sizeof first) source.read(0, std::as_writable_bytes(std::span(&first, 1)));
  return first == signature;
}

std::shared_ptr<Element> read_compound(std::shared_ptr<const Source> source) {
  return Reader(std::move(source)).tree();
}

}  // namespace kx::com
