// The records of a compound file, little-endian as this machine is. Behind the header come sectors. The allocation
// table (FAT) tells for each sector which one follows it in its chain. Small streams lie in 64-byte pieces of the
// root's own stream, chained by a second table. The members of a storage form a red-black tree of directory entries.
#pragma once
#include <array>
#include <cstdint>

namespace kx::com::format {

constexpr uint64_t signature = 0xE11AB1A1E011CFD0;  // the first eight bytes of every compound file

// What the FAT says of a sector that isn't followed by another one.
constexpr uint32_t free_sector = 0xFFFFFFFF;
constexpr uint32_t end_of_chain = 0xFFFFFFFE;
constexpr uint32_t fat_sector = 0xFFFFFFFD;  // the sector holds a part of the FAT
// The sector names sectors of the FAT for which the header has no room.
constexpr uint32_t fat_list_sector = 0xFFFFFFFC;

constexpr uint32_t no_entry = 0xFFFFFFFF;       // stands for no directory entry
constexpr uint32_t piece_size = 64;             // bytes
constexpr uint32_t smallest_in_sectors = 4096;  // bytes; shorter streams lie in pieces

// The header as we write it, with sectors of 512 bytes. Files with sectors of 4096 bytes are read as well.
struct Header {
  uint64_t signature = format::signature;
  uint8_t unused_class[16] = {};
  uint16_t minor = 62;  // the version of the format
  uint16_t major = 3;
  uint16_t byte_order = 0xFFFE;  // little-endian
  uint16_t sector_shift = 9;     // a sector has 2^9 bytes
  uint16_t piece_shift = 6;      // a piece has 2^6
  uint16_t reserved[3] = {};
  uint32_t directory_sectors = 0;  // isn't used
  uint32_t fat_sectors = 0;
  // The first sector of the directory, which has the entries of all elements.
  uint32_t first_directory = 0;
  uint32_t transaction = 0;                   // isn't used
  uint32_t limit = smallest_in_sectors;       // files with another limit aren't read
  uint32_t first_piece_table = end_of_chain;  // the first sector of the table that chains pieces
  uint32_t piece_table_sectors = 0;
  uint32_t first_fat_list = end_of_chain;
  uint32_t fat_list_sectors = 0;
  std::array<uint32_t, 109> fat{};  // the first sectors of the FAT; the FAT list names the further ones
};
static_assert(sizeof(Header) == 512);

// The directory's entry for a storage or a stream. `left` and `right` are its neighbours in the tree of its storage,
// `child` is the top of the tree of its own members. The times aren't aligned to 8 bytes in the file, hence the
// packing.
#pragma pack(push, 4)
struct Entry {
  enum Kind : uint8_t { unused = 0, storage = 1, stream = 2, root = 5 };
  char16_t name[32] = {};
  uint16_t name_bytes = 0;  // with its terminator
  Kind kind = unused;
  uint8_t black = 0;  // 1: black, 0: red
  uint32_t left = no_entry;
  uint32_t right = no_entry;
  uint32_t child = no_entry;
  std::array<uint8_t, 16> class_id{};
  uint32_t state_bits = 0;
  uint64_t created = 0;   // in 100 ns since 1601
  uint64_t modified = 0;  // likewise
  uint32_t first = 0;     // where the bytes begin: the number of a sector, or of a piece for a small stream
  uint64_t size = 0;      // bytes
};
#pragma pack(pop)
static_assert(sizeof(Entry) == 128);

}  // namespace kx::com::format
