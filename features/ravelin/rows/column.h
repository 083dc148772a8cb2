// The items of one column, by the slots of their rows: cells of one width in chunks that never move, a bit for null,
// and an arena for texts and blobs.
#pragma once
#include <cstring>
#include <memory>
#include <vector>

#include "features/ravelin/rows/item.h"

namespace kx::ravelin {

// Where a row's items lie. It stays with the row, and goes to another one when that is dropped.
using RowSlot = uint32_t;
constexpr RowSlot no_slot = UINT32_MAX;

// Texts one behind the other. What was added stays where it is.
class Arena {
 public:
  uint32_t add(const void* data, size_t bytes);
  const char16_t* at(uint32_t place) const { return pages_[place / page] + place % page; }
  size_t bytes() const { return pages_.size() * page * sizeof(char16_t); }

 private:
  static constexpr size_t page = 1024;
  std::vector<std::unique_ptr<char16_t[]>> blocks_;  // of one page or many
  std::vector<char16_t*> pages_;
  size_t used_ = 0;
};

class Column {
 public:
  explicit Column(uint16_t type);
  uint16_t type() const { return type_; }

  void reserve(RowSlot slots);  // new cells are null
  inline Value get(RowSlot) const;
  bool filled(RowSlot slot) const { return filled_[slot / 64] >> slot % 64 & 1; }  // not null
  inline double number(RowSlot) const;                                             // one that is filled
  int32_t whole(RowSlot slot) const { return read<int32_t>(slot); }                // the same of a long
  void set(RowSlot, const Value&);                                                 // of the column's type
  void prefetch(RowSlot slot) const { __builtin_prefetch(cell(slot)); }
  // Gives back the room of replaced texts once they are half of all. Texts that were handed out end here.
  void tidy() {
    if (dead_bytes_) remove_dead();
  }

 private:
  struct Piece {
    uint32_t place, bytes;
  };
  static constexpr RowSlot chunk_cells = 1024;

  void remove_dead();
  std::byte* cell(RowSlot slot) const { return chunks_[slot / chunk_cells].get() + slot % chunk_cells * width_; }
  bool has_pieces() const { return type_ == type_string || type_ == type_blob; }
  template <class T>
  T read(RowSlot slot) const {
    T value;
    std::memcpy(&value, cell(slot), sizeof value);
    return value;
  }
  template <class T>
  void write(RowSlot slot, const T& value) {
    std::memcpy(cell(slot), &value, sizeof value);
  }

  uint16_t type_;
  uint32_t width_;
  std::vector<std::unique_ptr<std::byte[]>> chunks_;
  std::vector<uint64_t> filled_;
  Arena arena_;
  size_t dead_bytes_ = 0;
};

inline double Column::number(RowSlot slot) const {
  switch (type_) {
    case type_long: return read<int32_t>(slot);
    case type_double: return read<double>(slot);
    default: return to_double(get(slot));
  }
}

inline Value Column::get(RowSlot slot) const {
  if (!filled(slot)) return {};
  switch (type_) {
    case type_long: return int64_t(read<int32_t>(slot));
    case type_ulong: return int64_t(read<uint32_t>(slot));
    case type_longlong: return read<int64_t>(slot);
    case type_real: return double(read<float>(slot));
    case type_double: return read<double>(slot);
    case type_decimal: return read<Decimal>(slot);
    case type_string: {
      const Piece piece = read<Piece>(slot);
      return Text(arena_.at(piece.place), piece.bytes / sizeof(char16_t));
    }
    case type_blob: {
      const Piece piece = read<Piece>(slot);
      return db::Bytes(reinterpret_cast<const uint8_t*>(arena_.at(piece.place)), piece.bytes);
    }
    default: return unpack(read<int64_t>(slot), type_);
  }
}

}  // namespace kx::ravelin
