// The rows of a buffer in their order. A gap lies where the last change was, so that work at one place moves little.
// The end grows and shrinks by itself and leaves the gap where it is, so neither does a queue move the others.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "features/ravelin/rows/column.h"

namespace kx::ravelin {

// The slots of the rows, each at the row's place.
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
    mark_between(index, more);
    if (index == size() && index != gap_) return append(more);
    move_gap(index);
    if (gap_size_ < more.size()) {
      const size_t room = std::max<size_t>(more.size() + size() / 2, 4);
      slots_.insert(slots_.begin() + ptrdiff_t(gap_), room, no_slot);
      gap_size_ += room;
    }
    std::ranges::copy(more, slots_.begin() + ptrdiff_t(gap_));
    gap_ += more.size();
    gap_size_ -= more.size();
  }
  void erase(size_t index, size_t count) {
    shifted_ -= ptrdiff_t(count);
    moved_ += count;
    if (index + count == size() && index >= gap_) return slots_.resize(slots_.size() - count);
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

  // ---- For those who know rows by their slots, which must be in the list

  // Grows from one row to the next. It may become another number, but never changes sides with that of another row.
  uint64_t mark_of(RowSlot slot) {
    if (marks_.empty()) mark_all();
    return marks_[slot];
  }
  // Where the row is; size() if it isn't there after all.
  size_t index_of(RowSlot slot) {
    if (marks_.empty()) mark_all();
    const size_t likely = index_by_mark(slot);
    if (likely < size()) return likely;
    // After few changes the row is near its old place. After many, marking all rows anew is quicker than looking there.
    if (moved_ * moved_ > size() + 1000) {
      mark_all();
      return index_by_mark(slot);
    }
    const size_t marked = marked_index(slot);
    const size_t first = marked - std::min(marked, moved_);
    const size_t last = std::min(marked + moved_ + 1, size());
    for (size_t index = first; index < last; ++index) {
      if ((*this)[index] == slot) return index;
    }
    return size();
  }

 private:
  // Where the row was when all were marked.
  size_t marked_index(RowSlot slot) const {
    return slot < marks_.size() ? std::max(marks_[slot] / spacing, uint64_t(1)) - 1 : size();
  }
  // Where the row is, if all changes since then were on one side of it, as they mostly are; else size().
  size_t index_by_mark(RowSlot slot) const {
    const size_t marked = marked_index(slot);
    for (const size_t index : {marked, marked + size_t(shifted_)}) {
      if (index < size() && (*this)[index] == slot) return index;
    }
    return size();
  }
  void append(std::span<const RowSlot> more) {
    if (gap_size_ > size()) {  // a queue has left it behind
      slots_.erase(slots_.begin() + ptrdiff_t(gap_), slots_.begin() + ptrdiff_t(gap_ + gap_size_));
      gap_size_ = 0;
    }
    slots_.insert(slots_.end(), more.begin(), more.end());
  }
  // What lies between the gap and the index changes sides.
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
    shifted_ = 0;
    moved_ = 0;
  }
  // Rows are about to lie at this index, and get marks between those of their neighbours.
  void mark_between(size_t index, std::span<const RowSlot> slots) {
    if (marks_.empty()) return;  // nobody has asked
    uint64_t before = index ? marks_[(*this)[index - 1]] : 0;
    uint64_t step = spacing;
    if (index < size()) {
      shifted_ += ptrdiff_t(slots.size());
      moved_ += slots.size();
      step = (marks_[(*this)[index]] - before) / (slots.size() + 1);
    }
    if (!step) return marks_.clear();  // there is no room between the two
    for (const RowSlot slot : slots) {
      before += step;
      mark(slot, before);
    }
  }

  static constexpr uint64_t spacing = uint64_t(1) << 32;
  std::vector<RowSlot> slots_;
  size_t gap_ = 0;
  size_t gap_size_ = 0;
  std::vector<uint64_t> marks_;  // by slot; empty until somebody asks
  ptrdiff_t shifted_ = 0;        // how far the last row has moved since all were marked
  size_t moved_ = 0;             // and any row at most
};

}  // namespace kx::ravelin
