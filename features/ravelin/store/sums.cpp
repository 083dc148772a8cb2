// Sums and their kind. Each is computed for all its groups at once, and remembered until something changes.
#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {
namespace {

class Total {
 public:
  explicit Total(const Expression& e) : e_(e) {}

  void add(const Value& value) {
    if (is_null(value)) return;
    const bool first = ++count_ == 1;
    if (e_.op == Op::count) return;
    if (e_.op != Op::lowest && e_.op != Op::highest) {
      if (first || !is_null(sum_)) sum_ = first ? value : calculate(Op::add, e_.type, sum_, value);
    } else if (first || compare(value, best_) * (e_.op == Op::lowest ? -1 : 1) > 0) {
      best_ = value;
    }
  }

  // A sum that has overflowed stays null.
  Value result() const {
    if (e_.op == Op::count) return count_;
    if (e_.op == Op::lowest || e_.op == Op::highest) return best_;
    if (!count_) return e_.op == Op::sum ? convert_number(int64_t(0), e_.type) : Value();
    if (e_.op != Op::average || is_null(sum_)) return sum_;
    return calculate(Op::divide, e_.type, sum_, convert_number(count_, e_.type));
  }

 private:
  const Expression& e_;
  int64_t count_ = 0;
  Value sum_;
  Kept best_;
};

Value share_of(Calculator& calculator, const Expression& e, int32_t row) {
  if (e.operands.empty()) return int64_t(1);
  const Expression& share = e.operands[0];
  const Place place = calculator.place(row);
  return share.op == Op::column ? calculator.rows().get(place.slot, share.index) : calculator(share, place);
}

}  // namespace

std::shared_ptr<const std::vector<int32_t>> Calculator::page_starts() {
  Pages* const pages = store_.pages();
  if (!pages) return nullptr;
  auto starts = std::make_shared<std::vector<int32_t>>();  // a page without rows begins where the next one does
  for (int32_t row = 1; row <= rows_->count(Buffer::primary); ++row)
    starts->resize(std::max(starts->size(), size_t(std::max(pages->page_of(row), 1))), row);
  return starts;
}

std::shared_ptr<const Sums> Calculator::all_sums(const Expression& e) {
  if (const auto known = store_.sums_.find(e.serial); known != store_.sums_.end()) return known->second;
  // A global function has changed the store under this calculator's hands.
  if (&store_.rows() != &*rows_ || store_.definition_ != definition_) return nullptr;
  const uint64_t version = store_.data_version();
  Calculator inner(store_);
  auto sums = std::make_shared<Sums>(
      Sums{e.index == per_page ? page_starts() : store_.group_starts(e.index), Column(e.type), {}});
  if (!sums->starts) return nullptr;
  sums->columns.add(*definition_, e);
  const std::vector<int32_t>& starts = *sums->starts;
  const int32_t rows = rows_->count(Buffer::primary);
  sums->values.reserve(RowSlot(e.op == Op::running ? size_t(rows) : starts.size()));
  for (size_t group = 0; group < starts.size(); ++group) {
    Total total(e);
    const int32_t last = group + 1 < starts.size() ? std::min(starts[group + 1] - 1, rows) : rows;
    for (int32_t row = starts[group]; row <= last; ++row) {
      if (row <= rows - 8) prefetch(e, rows_->slot(Buffer::primary, row + 8));
      total.add(share_of(inner, e, row));
      if (e.op == Op::running) sums->values.set(RowSlot(row - 1), total.result());
    }
    if (e.op != Op::running) sums->values.set(RowSlot(group), total.result());
  }
  // Those of conditions that were only searched for once would pile up.
  if (store_.sums_.size() > 1000) store_.sums_.clear();
  if (e.index == per_page && store_.pages() && store_.pages()->is_counting()) return sums;
  if (version == store_.data_version() && !store_.stopped()) {
    store_.sums_.emplace(e.serial, sums);
    store_.columns_of_sums_.add(sums->columns);
  }
  return sums;
}

// For a page's header, what runs counts a row again that has begun before: so `running(amount) - amount` is always what
// earlier pages have, also where no row begins.
Value Calculator::sum(const Expression& e) {
  Total total(e);
  if (subset && e.index == 0 && store_.definition_ == definition_) {
    Calculator inner(store_);
    for (const int32_t row : *subset) total.add(share_of(inner, e, row));
  } else if (rows_->count(Buffer::primary)) {
    const std::shared_ptr<const Sums> sums = all_sums(e);
    if (!sums) return {};
    const std::vector<int32_t>& starts = *sums->starts;
    ptrdiff_t index = std::ranges::upper_bound(starts, at_.row) - starts.begin() - 1;
    if (e.op == Op::running) index = at_.row - 1;
    else if (e.index == 0) index = 0;
    else if (e.index == per_page && page_of_sums) index = page_of_sums - 1;
    if (index < 0) return {};
    const bool again = e.op == Op::running && begun_before;
    if (!again && (e.op == Op::running || size_t(index) < starts.size()))
      return keep_value(sums->values.get(RowSlot(index)));
    if (again) {
      Calculator inner(store_);
      total.add(sums->values.get(RowSlot(index)));
      total.add(share_of(inner, e, at_.row));
    }
  }
  return keep_value(total.result());
}

}  // namespace kx::ravelin
