// The rows of a buffer in their order. In the vector there is a gap of free places where rows last came or went, so
// that the next change near by moves few of the others. At the end, rows come and go without the gap: so a queue, which
// grows there and shrinks at the beginning, moves none.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "features/ravelin/rows/column.h"

namespace kx::ravelin {

// An index counts from 0, without the gap.
class SlotList {
 public:
  size_t size() const { return slots_.size() - gap_size_; }
  RowSlot operator[](size_t index) const { return slots_[index < gap_ ? index : index + gap_size_]; }

  // no_slot if there is no such row.
  RowSlot find(size_t index) const {
    if (index < gap_) [[likely]]
      return slots_[index];
    return index < size() ? slots_[index + gap_size_] : no_slot;
  }

  void insert(size_t index, std::span<const RowSlot> more) {
    mark_between(index, more);  // while the neighbours are still side by side
    if (index == size() && index != gap_) return append(more);
    move_gap(index);
    if (gap_size_ < more.size()) {
      const size_t room = std::max<size_t>(more.size() + size() / 2, 4);  // so that few insertions make new room
      slots_.insert(slots_.begin() + ptrdiff_t(gap_), room, no_slot);
      gap_size_ += room;
    }
    std::ranges::copy(more, slots_.begin() + ptrdiff_t(gap_));
    gap_ += more.size();
    gap_size_ -= more.size();
  }
  void erase(size_t index, size_t count) {
    shift_of_last_ -= ptrdiff_t(count);
    largest_shift_ += count;
    const bool is_behind_gap = index >= gap_;
    if (index + count == size() && is_behind_gap) return slots_.resize(slots_.size() - count);
    move_gap(index);
    gap_size_ += count;
  }
  void assign(std::vector<RowSlot> slots) {
    slots_ = std::move(slots);
    gap_ = slots_.size();
    gap_size_ = 0;
    marks_.clear();
  }
  std::vector<RowSlot> part(size_t index, size_t count) const {
    std::vector<RowSlot> slots(count);
    for (size_t i = 0; i < count; ++i) slots[i] = (*this)[index + i];
    return slots;
  }
  std::vector<RowSlot> all() const { return part(0, size()); }

  // ---- For those who know a row by its slot. Each row has a mark, a number by which its place is found again.

  // Marks grow from one row of the list to the next. They may all be replaced by others, but stay in that order. The
  // row must be in the list.
  uint64_t mark_of(RowSlot slot) {
    if (marks_.empty()) mark_all();
    return marks_[slot];
  }
  // Where the row is; size() if it isn't there after all.
  size_t index_of(RowSlot slot) {
    if (marks_.empty()) mark_all();
    const size_t likely = index_by_mark(slot);
    if (likely < size()) return likely;
    // After few changes the row is near its old place. Each such search looks at up to 2 * largest_shift_ rows, and
    // there may be one after every change. So after many changes it is quicker to mark all rows anew.
    if (largest_shift_ * largest_shift_ > size() + 1000) {
      mark_all();
      return index_by_mark(slot);
    }
    const size_t marked = marked_index(slot);
    const size_t first = marked - std::min(marked, largest_shift_);
    const size_t last = std::min(marked + largest_shift_ + 1, size());
    for (size_t index = first; index < last; ++index) {
      if ((*this)[index] == slot) return index;
    }
    return size();
  }

 private:
  // Where the row was when all were marked; for one that came later, where a neighbour was.
  size_t marked_index(RowSlot slot) const {
    return slot < marks_.size() ? std::max(marks_[slot] / spacing, uint64_t(1)) - 1 : size();
  }
  // Where the row is, if all changes since then were on one side of it, as they mostly are; else size(). Changes after
  // the row have left it there, and those in front have shifted it as far as the last row.
  size_t index_by_mark(RowSlot slot) const {
    const size_t marked = marked_index(slot);
    for (const size_t index : {marked, marked + size_t(shift_of_last_)}) {
      if (index < size() && (*this)[index] == slot) return index;
    }
    return size();
  }
  void append(std::span<const RowSlot> more) {
    if (gap_size_ > size()) {  // a queue has left this gap at the beginning
      slots_.erase(slots_.begin() + ptrdiff_t(gap_), slots_.begin() + ptrdiff_t(gap_ + gap_size_));
      gap_size_ = 0;
    }
    slots_.insert(slots_.end(), more.begin(), more.end());
  }
  // The rows between the gap and its new place move to the other side of it.
  void move_gap(size_t index) {
    RowSlot* const data = slots_.data();
    if (gap_size_ && index < gap_) std::copy_backward(data + index, data + gap_, data + gap_ + gap_size_);
    else if (gap_size_) std::copy(data + gap_ + gap_size_, data + index + gap_size_, data + gap_);
    gap_ = index;
  }
  void mark(RowSlot slot, uint64_t mark) {
    if (slot >= marks_.size()) marks_.resize(slot + slot / 2 + 1);
    marks_[slot] = mark;
  }
  void mark_all() {
    for (size_t index = 0; index < size(); ++index) mark((*this)[index], (index + 1) * spacing);
    shift_of_last_ = 0;
    largest_shift_ = 0;
  }
  // Rows are about to lie at this index, and get marks between those of their neighbours.
  void mark_between(size_t index, std::span<const RowSlot> slots) {
    if (marks_.empty()) return;  // nobody has asked for a mark yet
    uint64_t last_mark = index ? marks_[(*this)[index - 1]] : 0;
    uint64_t step = spacing;
    if (index < size()) {
      shift_of_last_ += ptrdiff_t(slots.size());
      largest_shift_ += slots.size();
      step = (marks_[(*this)[index]] - last_mark) / (slots.size() + 1);
    }
    if (!step) return marks_.clear();  // no numbers are left between the two: all get new marks when next asked for
    for (const RowSlot slot : slots) {
      last_mark += step;
      mark(slot, last_mark);
    }
  }

  static constexpr uint64_t spacing = uint64_t(1) << 32;  // from mark to mark, with room for rows that come between
  std::vector<RowSlot> slots_;                            // with the gap
  size_t gap_ = 0;                                        // where it begins
  size_t gap_size_ = 0;
  std::vector<uint64_t> marks_;  // by slot; empty until somebody asks for a mark
  ptrdiff_t shift_of_last_ = 0;  // how far the last row has moved since all were marked
  size_t largest_shift_ = 0;     // how far any row can have moved since then
};

}  // namespace kx::ravelin
