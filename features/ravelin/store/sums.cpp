// Sums and their kind. Each is computed for all its groups at once, and remembered until something changes.
#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {

// ---- Totals

void Total::take(const Value& value, int64_t count) {
  const bool first = !count_;
  count_ += count;
  if (op_ == Op::count) return;
  if (chooses()) {
    if (!first) {
      const int order = compare(value, best_);
      const bool is_better = op_ == Op::lowest ? order < 0 : order > 0;
      if (!is_better) return;
    }
    best_ = value;
  } else if (first || !is_null(sum_)) {
    if (first || is_null(value)) sum_ = value;
    else sum_ = calculate(Op::add, type_, sum_, value);
  }
}

void Total::add(const Value& value) {
  if (!is_null(value)) take(value, 1);
}

void Total::add(const Total& other) {
  if (other.count_) take(chooses() ? Value(other.best_) : other.sum_, other.count_);
}

// A sum that has overflowed stays null.
Value Total::result() const {
  if (op_ == Op::count) return count_;
  if (chooses()) return best_;
  if (!count_) return op_ == Op::sum ? convert_number(int64_t(0), type_) : Value();
  if (op_ != Op::average || is_null(sum_)) return sum_;
  return calculate(Op::divide, type_, sum_, convert_number(count_, type_));
}

namespace {

Value share_of(Calculator& calculator, const Expression& e, int32_t row) {
  if (e.operands.empty()) return int64_t(1);
  const Expression& share = e.operands[0];
  const Place place = calculator.place(row);
  if (share.op == Op::column) return calculator.rows().get(place.slot, share.index);
  return calculator(share, place);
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

// Whether the order in which values are added can't be seen in the total.
static bool adds_exactly(const Expression& e) {
  if (e.op == Op::count || e.op == Op::lowest || e.op == Op::highest) return true;
  return (e.op == Op::sum || e.op == Op::average) && (is_whole(e.type) || e.type == type_decimal);
}

// Whether the items of its own row decide what it gives, and nothing else.
static bool is_of_row(const Definition& definition, const Expression& e) {
  if (e.op == Op::formula) return is_of_row(definition, *definition.field(e.index).formula);
  const auto lies_in = [&e](Op first, Op last) { return e.op >= first && e.op <= last; };
  const bool calculates =
      lies_in(Op::convert, Op::among) || lies_in(Op::both, Op::is_null) || lies_in(Op::abs, Op::cut_off);
  if (e.op != Op::constant && e.op != Op::column && !calculates) return false;
  return std::ranges::all_of(e.operands, [&](const Expression& operand) { return is_of_row(definition, operand); });
}

bool Sums::outlives(const Change& change) {
  if (change.kind != Change::item || !change.row || stretches.empty()) return false;
  const size_t changed = size_t((change.row - 1) / stretch);
  if (!std::ranges::count(outdated, changed)) outdated.push_back(changed);
  return true;
}

Total Calculator::total_of_rows(const Expression& e, int32_t first, int32_t last, Column* running) {
  Total total(e);
  Calculator inner(store_);
  const int32_t rows = rows_->count(Buffer::primary);
  for (int32_t row = first; row <= last; ++row) {
    if (row <= rows - 8) prefetch(e, rows_->slot(Buffer::primary, row + 8));
    total.add(share_of(inner, e, row));
    if (running) running->set(RowSlot(row - 1), total.result());
  }
  return total;
}

void Calculator::renew_stretches(const Expression& e, Sums& sums) {
  const int32_t rows = rows_->count(Buffer::primary);
  for (const size_t index : std::exchange(sums.outdated, {})) {
    const int32_t first = int32_t(index) * Sums::stretch + 1;
    sums.stretches[index] = total_of_rows(e, first, std::min(first + Sums::stretch - 1, rows));
  }
  Total all(e);
  for (const Total& stretch : sums.stretches) all.add(stretch);
  sums.values.set(0, all.result());
  sums.values.tidy();
}

std::shared_ptr<const Sums> Calculator::all_sums(const Expression& e) {
  const auto known = store_.sums_.find(e.serial);
  const bool is_known = known != store_.sums_.end();
  if (is_known && known->second->outdated.empty()) return known->second;
  // A global function has changed the store under this calculator's hands.
  if (&store_.rows() != &*rows_ || store_.definition_ != definition_) return nullptr;
  if (is_known) {
    renew_stretches(e, *known->second);
    return known->second;
  }
  const uint64_t version = store_.data_version();
  auto sums = std::make_shared<Sums>(
      Sums{e.index == per_page ? page_starts() : store_.group_starts(e.index), Column(e.type), {}});
  if (!sums->starts) return nullptr;
  sums->columns.add(*definition_, e);
  const std::vector<int32_t>& starts = *sums->starts;
  const int32_t rows = rows_->count(Buffer::primary);
  const bool is_running = e.op == Op::running;
  sums->values.reserve(RowSlot(is_running ? size_t(rows) : starts.size()));
  const bool is_plain = e.operands.empty() || is_of_row(*definition_, e.operands[0]);
  if (e.index == 0 && adds_exactly(e) && is_plain) {
    sums->stretches.assign(size_t((rows - 1) / Sums::stretch + 1), Total(e));
    for (size_t index = 0; index < sums->stretches.size(); ++index) sums->outdated.push_back(index);
    renew_stretches(e, *sums);
  } else {
    for (size_t group = 0; group < starts.size(); ++group) {
      const int32_t last = group + 1 < starts.size() ? std::min(starts[group + 1] - 1, rows) : rows;
      const Total total = total_of_rows(e, starts[group], last, is_running ? &sums->values : nullptr);
      if (!is_running) sums->values.set(RowSlot(group), total.result());
    }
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
