// The items of a long list. They are stored in many short vectors, called runs. So when an item is inserted among
// 100,000 others, only the items of one run have to move.
#pragma once
#include <algorithm>
#include <cstdint>
#include <iterator>
#include <span>
#include <vector>

namespace kx::ui {

template <class T>
class Sequence {
 public:
  int32_t size() const { return size_; }
  bool has(int32_t index) const { return index >= 0 && index < size_; }

  const T& operator[](int32_t index) const {
    const size_t run = run_of(index);
    return runs_[run][size_t(index - starts_[run])];
  }
  T& operator[](int32_t index) { return const_cast<T&>(static_cast<const Sequence&>(*this)[index]); }

  void insert(int32_t index, T item) {
    // If the last run is full, an item at the end begins a new run. So a list to which items are only appended has full
    // runs, since none is ever split.
    const bool at_end = index == size_;
    if (runs_.empty() || (at_end && runs_.back().size() >= longest)) {
      runs_.emplace_back();
      starts_.push_back(size_);
    }
    const size_t run = run_of(index);
    runs_[run].insert(runs_[run].begin() + (index - starts_[run]), std::move(item));
    shift(run, 1);
    if (runs_[run].size() > longest) split(run);
  }

  T remove(int32_t index) {
    const size_t run = run_of(index);
    const auto place = runs_[run].begin() + (index - starts_[run]);
    T item = std::move(*place);
    runs_[run].erase(place);
    shift(run, -1);
    if (runs_[run].empty()) {
      runs_.erase(runs_.begin() + run);
      starts_.erase(starts_.begin() + run);
    }
    return item;
  }

  std::vector<T> take_all() {
    std::vector<T> all;
    all.reserve(size_t(size_));
    each([&](T& item) { all.push_back(std::move(item)); });
    *this = {};
    return all;
  }

  template <class Visit>
  void each(const Visit& visit) {
    for (std::vector<T>& run : runs_)
      for (T& item : run) visit(item);
  }

  // The index of the first item from `start` on that fits, or -1.
  template <class Test>
  int32_t find(int32_t start, const Test& fits) const {
    if (!has(start)) return -1;
    int32_t index = start;
    for (size_t run = run_of(start); run < runs_.size(); ++run) {
      const std::vector<T>& items = runs_[run];
      for (size_t i = size_t(index - starts_[run]); i < items.size(); ++i) {
        if (fits(items[i])) return index;
        ++index;
      }
    }
    return -1;
  }

  // The index for a new item in a sorted list. The item belongs in front of the first item for which `comes_after` is
  // true.
  template <class Test>
  int32_t place(const Test& comes_after) const {
    const auto before = [&](const T& item) { return !comes_after(item); };
    const auto run = std::ranges::partition_point(runs_, [&](const std::vector<T>& r) { return before(r.back()); });
    if (run == runs_.end()) return size_;
    const auto in_run = std::ranges::partition_point(*run, before) - run->begin();
    return starts_[size_t(run - runs_.begin())] + int32_t(in_run);
  }

 private:
  static constexpr size_t longest = 128;

  size_t run_of(int32_t index) const { return size_t(std::ranges::upper_bound(starts_, index) - starts_.begin()) - 1; }

  // Updates the numbers after items were added to a run or removed from it. All later runs then begin at other indexes.
  void shift(size_t run, int32_t by) {
    for (int32_t& start : std::span(starts_).subspan(run + 1)) start += by;
    size_ += by;
  }

  void split(size_t run) {
    const auto middle = runs_[run].begin() + longest / 2;
    std::vector<T> second(std::make_move_iterator(middle), std::make_move_iterator(runs_[run].end()));
    runs_[run].erase(middle, runs_[run].end());
    runs_[run].shrink_to_fit();
    runs_.insert(runs_.begin() + run + 1, std::move(second));
    starts_.insert(starts_.begin() + run + 1, starts_[run] + int32_t(longest / 2));
  }

  std::vector<std::vector<T>> runs_;  // no run is empty
  std::vector<int32_t> starts_;       // for each run, the index of its first item
  int32_t size_ = 0;
};

}  // namespace kx::ui
