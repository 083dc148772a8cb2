// The rows of a buffer in their order. A gap lies where the last change was, so that work at one place moves little.
#pragma once
#include <algorithm>
#include <span>
#include <vector>

#include "features/ravelin/rows/column.h"

namespace kx::ravelin {

class SlotList {
 public:
  size_t size() const { return slots_.size() - gap_size_; }
  RowSlot operator[](size_t index) const { return slots_[index < gap_ ? index : index + gap_size_]; }

  void insert(size_t index, std::span<const RowSlot> more) {
    if (index < size()) moved_ += more.size();
    for (size_t at = index; const RowSlot slot : more) note_place(slot, at++);
    move_gap(index);
    if (gap_size_ < more.size()) {
      const size_t room = more.size() + size() / 2;
      slots_.insert(slots_.begin() + ptrdiff_t(gap_), room, no_slot);
      gap_size_ += room;
    }
    std::ranges::copy(more, slots_.begin() + ptrdiff_t(gap_));
    gap_ += more.size();
    gap_size_ -= more.size();
  }
  void erase(size_t index, size_t count) {
    moved_ += count;
    move_gap(index);
    gap_size_ += count;
  }
  void assign(std::vector<RowSlot> slots) {
    slots_ = std::move(slots);
    gap_ = gap_size_ = 0;
    places_.clear();
  }
  // The index of one that is in the list; else size(). It isn't far from where it was when all were last looked at.
  size_t index_of(RowSlot slot) {
    if (places_.empty() || moved_ * moved_ > size() + 1000) note_places();
    const size_t known = slot < places_.size() ? places_[slot] : size();
    for (size_t away = 0; away <= moved_; ++away) {
      if (known >= away && known - away < size() && (*this)[known - away] == slot) return known - away;
      if (known + away < size() && (*this)[known + away] == slot) return known + away;
    }
    return size();
  }
  std::vector<RowSlot> part(size_t index, size_t count) const {
    std::vector<RowSlot> slots(count);
    for (size_t i = 0; i < count; ++i) slots[i] = (*this)[index + i];
    return slots;
  }
  std::vector<RowSlot> all() const { return part(0, size()); }

 private:
  void move_gap(size_t index) {
    RowSlot* const data = slots_.data();
    if (gap_size_ && index < gap_) std::copy_backward(data + index, data + gap_, data + gap_ + gap_size_);
    else if (gap_size_) std::copy(data + gap_ + gap_size_, data + index + gap_size_, data + gap_);
    gap_ = index;
  }
  void note_place(RowSlot slot, size_t index) {
    if (places_.empty()) return;  // nobody has asked
    if (slot >= places_.size()) places_.resize(slot + slot / 2 + 1);
    places_[slot] = uint32_t(index);
  }
  void note_places() {
    places_.assign(1, 0);
    for (size_t index = 0; index < size(); ++index) note_place((*this)[index], index);
    moved_ = 0;
  }

  std::vector<RowSlot> slots_;
  size_t gap_ = 0, gap_size_ = 0;
  std::vector<uint32_t> places_;  // by slot; since then it has moved by `moved_` at most
  size_t moved_ = 0;
};

}  // namespace kx::ravelin
