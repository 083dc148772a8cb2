// The items of one column, by the slots of their rows: cells of one width in chunks that never move, a bit for null,
// and an arena for texts and blobs.
#pragma once
#include <algorithm>
#include <cstring>
#include <memory>
#include <vector>

#include "features/ravelin/rows/item.h"
#include "platform/number/floating.h"

namespace kx::ravelin {

// The number of a row's cell in every column. A row keeps its slot wherever it is moved; when it is dropped, another
// row can get the slot.
using RowSlot = uint32_t;
constexpr RowSlot no_slot = UINT32_MAX;

// Texts and blobs, one after the other. What was added stays where it is. All numbers count characters of two bytes,
// unless they say `bytes`.
class Arena {
 public:
  uint32_t add(const void* data, size_t bytes);
  char16_t* at(uint32_t place) const { return pages_[place / page] + place % page; }
  size_t bytes() const { return pages_.size() * page * sizeof(char16_t); }

 private:
  static constexpr size_t page = 1024;
  std::vector<std::unique_ptr<char16_t[]>> blocks_;  // each of one page or many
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
  // Only for items that are filled. number() is for any column of numbers, whole() for one of longs, text() for
  // strings.
  inline double number(RowSlot) const;
  int32_t whole(RowSlot slot) const { return read<int32_t>(slot); }
  Text text(RowSlot slot) const {
    const Piece piece = read<Piece>(slot);
    return Text(arena_.at(piece.place), piece.bytes / sizeof(char16_t));
  }
  void set(RowSlot, const Value&);  // null, or of the column's type
  // holds() and put() compare and set an item in the form in which the column keeps it: an int32_t, a double, a Decimal
  // or a Text. That is the quickest way.
  template <class Item>
  bool holds(RowSlot slot, const Item& value) const {
    if (!filled(slot)) return false;
    if constexpr (std::is_same_v<Item, Decimal>) return dec_compare(read<Decimal>(slot), value) == 0;
    else return read<Item>(slot) == value;
  }
  bool holds(RowSlot slot, Text text) const { return filled(slot) && is_same(this->text(slot), text); }
  template <class Item>
  void put(RowSlot slot, const Item& value) {
    write(slot, value);
    filled_[slot / 64] |= bit(slot);
  }
  void put(RowSlot, Text);

  // Each item can be marked. The class Rows marks the items that have changed.
  bool marked(RowSlot slot) const { return marked_[slot / 64] & bit(slot); }
  void mark(RowSlot slot, bool on) { marked_[slot / 64] = (marked_[slot / 64] & ~bit(slot)) | (on ? bit(slot) : 0); }
  void remove_marks() { std::ranges::fill(marked_, 0); }

  void prefetch(RowSlot slot) const { __builtin_prefetch(cell(slot)); }
  // Frees the room of replaced texts once they are half of all texts. A text that was got from here before can't be
  // used any more.
  void tidy() {
    if (dead_bytes_ >= most_dead_) remove_dead();
  }

 private:
  // The cell of a text or blob: where that lies in the arena.
  struct Piece {
    uint32_t place;
    uint32_t bytes : 31;
    uint32_t is_text : 1 = false;  // among blobs, as SQLite can have it
  };
  static constexpr RowSlot chunk_cells = 1024;

  static uint64_t bit(RowSlot slot) { return uint64_t(1) << slot % 64; }
  void remove_dead();
  std::byte* cell(RowSlot slot) const { return chunks_[slot / chunk_cells].get() + slot % chunk_cells * width_; }
  bool has_pieces() const { return type_ == type_string || type_ == type_blob; }
  // These two find the cell as cell() does, but with a width that the compiler knows: T is as wide as the cells.
  template <class T>
  T read(RowSlot slot) const {
    T value;
    std::memcpy(&value, chunks_[slot / chunk_cells].get() + slot % chunk_cells * sizeof value, sizeof value);
    return value;
  }
  template <class T>
  void write(RowSlot slot, const T& value) {
    std::memcpy(chunks_[slot / chunk_cells].get() + slot % chunk_cells * sizeof value, &value, sizeof value);
  }

  uint16_t type_;
  uint32_t width_;  // of a cell, in bytes
  std::vector<std::unique_ptr<std::byte[]>> chunks_;
  std::vector<uint64_t> filled_;  // a bit for each cell
  std::vector<uint64_t> marked_;  // a second bit for each cell
  Arena arena_;
  size_t dead_bytes_ = 0;  // of the arena: replaced texts and blobs
  size_t most_dead_ = 1;   // with so many, tidy() looks whether it is worth while to remove them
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
    case type_real: return widened(read<float>(slot));
    case type_double: return read<double>(slot);
    case type_decimal: return read<Decimal>(slot);
    case type_string: return text(slot);
    case type_blob: {
      const Piece piece = read<Piece>(slot);
      if (piece.is_text) return text(slot);
      return db::Bytes(reinterpret_cast<const uint8_t*>(arena_.at(piece.place)), piece.bytes);
    }
    default: return unpack(read<int64_t>(slot), type_);
  }
}

}  // namespace kx::ravelin
