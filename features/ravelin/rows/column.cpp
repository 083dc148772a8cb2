// The arena is allocated in blocks of one page or more, and a text lies within one block. Replaced texts stay there as
// dead bytes until there are enough of them to make a new arena worth while.
#include "features/ravelin/rows/column.h"

#include <algorithm>
#include <stdexcept>

namespace kx::ravelin {

uint32_t Arena::add(const void* data, size_t bytes) {
  const size_t length = (bytes + 1) / sizeof(char16_t);  // a blob can have half a character more
  // One character always stays free, so that an empty text, too, has a place within the arena.
  if (used_ + length >= pages_.size() * page) {
    // Blocks grow with the arena, so that small stores stay small.
    constexpr size_t most_ahead = 128;
    const size_t count = std::max(length / page + 1, std::min(pages_.size(), most_ahead));  // of pages
    if (bytes > INT32_MAX || (pages_.size() + count) * page > UINT32_MAX)
      throw std::length_error("a column holds at most 8 GB");
    used_ = pages_.size() * page;  // a text never begins in one block and ends in the next
    char16_t* const block = blocks_.emplace_back(new char16_t[count * page]).get();
    for (size_t i = 0; i < count; ++i) pages_.push_back(block + i * page);
  }
  if (bytes) std::memcpy(pages_[used_ / page] + used_ % page, data, bytes);
  const size_t place = used_;
  used_ += length;
  return uint32_t(place);
}

static uint32_t width_of_cells(uint16_t type) {
  switch (type) {
    case type_decimal: return sizeof(Decimal);
    case type_long:
    case type_ulong:
    case type_real: return 4;
    default: return 8;
  }
}

Column::Column(uint16_t type) : type_(type), width_(width_of_cells(type)) {}

void Column::reserve(RowSlot slots) {
  while (chunks_.size() * chunk_cells < slots) {
    filled_.resize((chunks_.size() + 1) * chunk_cells / 64);
    marked_.resize(filled_.size());
    chunks_.emplace_back(new std::byte[chunk_cells * width_]);
  }
}

void Column::set(RowSlot slot, const Value& value) {
  using std::get;
  if (has_pieces() && filled(slot)) dead_bytes_ += read<Piece>(slot).bytes;
  if (is_null(value)) {
    filled_[slot / 64] &= ~bit(slot);
    return;
  }
  const auto add_piece = [&](const void* data, size_t bytes, bool is_text = false) {
    write(slot, Piece{.place = arena_.add(data, bytes), .bytes = uint32_t(bytes), .is_text = is_text});
  };
  switch (type_) {
    case type_long:
    case type_ulong: write(slot, uint32_t(get<int64_t>(value))); break;
    case type_longlong: write(slot, get<int64_t>(value)); break;
    case type_real: write(slot, float(get<double>(value))); break;
    case type_double: write(slot, get<double>(value)); break;
    case type_decimal: write(slot, get<Decimal>(value)); break;
    case type_string: add_piece(get<Text>(value).data(), get<Text>(value).size() * sizeof(char16_t)); break;
    case type_blob:
      if (const auto* text = std::get_if<Text>(&value))
        add_piece(text->data(), text->size() * sizeof(char16_t), /*is_text=*/true);
      else add_piece(get<db::Bytes>(value).data(), get<db::Bytes>(value).size());
      break;
    default: write(slot, pack(get<DateTime>(value)));  // a date, a time or both
  }
  filled_[slot / 64] |= bit(slot);
}

// Writes over the old text if the new one isn't longer.
void Column::put(RowSlot slot, Text text) {
  const size_t bytes = text.size() * sizeof(char16_t);
  Piece piece = filled(slot) ? read<Piece>(slot) : Piece{.place = 0, .bytes = 0};
  const bool fits = bytes > 0 && bytes <= piece.bytes;
  if (!fits) return set(slot, text);
  std::memmove(arena_.at(piece.place), text.data(), bytes);  // the new text may be a part of the old one
  dead_bytes_ += piece.bytes - bytes;
  piece.bytes = uint32_t(bytes);
  write(slot, piece);
}

void Column::remove_dead() {
  // This takes a look at every cell, which a few dead bytes aren't worth. So there must be half an arena of them, and
  // four for each cell.
  const size_t cells = chunks_.size() * chunk_cells;
  most_dead_ = std::max({arena_.bytes() / 2, cells * 4, size_t(1)});
  if (dead_bytes_ < most_dead_) return;
  Arena fresh;
  std::vector<uint32_t> places;  // the cells change only when nothing can fail any more
  for (RowSlot slot = 0; slot < cells; ++slot) {
    if (!filled(slot)) continue;
    const Piece piece = read<Piece>(slot);
    places.push_back(fresh.add(arena_.at(piece.place), piece.bytes));
  }
  size_t next = 0;
  for (RowSlot slot = 0; slot < cells; ++slot) {
    if (!filled(slot)) continue;
    Piece piece = read<Piece>(slot);
    piece.place = places[next];
    write(slot, piece);
    ++next;
  }
  arena_ = std::move(fresh);
  dead_bytes_ = 0;
}

}  // namespace kx::ravelin
