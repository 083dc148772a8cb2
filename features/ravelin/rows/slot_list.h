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
    move_gap(index);
    gap_size_ += count;
  }
  void assign(std::vector<RowSlot> slots) {
    slots_ = std::move(slots);
    gap_ = gap_size_ = 0;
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

  std::vector<RowSlot> slots_;
  size_t gap_ = 0, gap_size_ = 0;
};

}  // namespace kx::ravelin
