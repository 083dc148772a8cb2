// Totals of many rows: sums, averages, counts, the lowest and highest value. All of these are called sums in this file.
// Each sum is computed for all groups of rows at once, and remembered until something changes, or only for a moment
// (moment.h). The `index` of its expression tells which groups: it is their level, 0 for one group of all rows, or
// per_page.
#include <algorithm>

#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {

// ---- Totals

void Total::take(const Value& value, int64_t count) {
  const bool is_first = !count_;
  count_ += count;
  if (op_ == Op::count) return;
  if (is_lowest_or_highest()) {
    if (!is_first) {
      const int order = compare(value, best_);
      const bool is_better = op_ == Op::lowest ? order < 0 : order > 0;
      if (!is_better) return;
    }
    best_ = value;
  } else if (is_first) {
    sum_ = value;
  } else if (!too_large_) {
    sum_ = calculate(Op::add, type_, sum_, value, too_large_);
  }
}

void Total::add(const Value& value) {
  if (!is_null(value)) take(value, /*count=*/1);
}

// This has the same result as adding each value of the other total.
void Total::add(const Total& other) {
  too_large_ |= other.too_large_;
  if (other.count_) take(is_lowest_or_highest() ? Value(other.best_) : other.sum_, other.count_);
}

// Without any values, a sum and a count are 0, and an average, lowest or highest value is null.
Value Total::result() const {
  if (too_large_) return {};
  if (op_ == Op::count) return count_;
  if (is_lowest_or_highest()) return best_;
  bool unused = false;  // a count always has room
  if (!count_) return op_ == Op::sum ? convert_number(int64_t(0), type_, unused) : Value();
  Value sum = sum_;
  if (auto* const floating = std::get_if<double>(&sum)) *floating = sum_without_noise(*floating);
  if (op_ != Op::average) return sum;
  return calculate(Op::divide, type_, sum, convert_number(count_, type_, unused), unused);
}

void Sums::set(size_t index, const Total& total) {
  values.set(RowSlot(index), total.result());
  values.mark(RowSlot(index), total.too_large());
}

namespace {

// Adds the value of a row to a total. A total without an operand counts the rows.
void add_share(Total& total, Calculator& calculator, const Expression& e, int32_t row) {
  if (e.operands.empty()) return total.add(int64_t(1));
  const Expression& share = e.operands[0];
  const Place place = calculator.place(row);
  // A quicker way for the usual case.
  if (share.op == Op::column) return total.add(calculator.rows().get(place.slot, share.index));
  total.add(calculator(share, place));
  if (calculator.too_large()) total.give_up();
}

}  // namespace

// The first row of each page; null when the library for pages is missing.
std::shared_ptr<const std::vector<int32_t>> Calculator::page_starts() {
  Pages* const pages = store_.pages();
  if (!pages) return nullptr;
  auto starts = std::make_shared<std::vector<int32_t>>();
  for (int32_t row = 1; row <= rows_->count(Buffer::primary); ++row) {
    const size_t page = size_t(std::max(pages->page_of(row), 1));
    if (page > starts->size()) starts->resize(page, row);  // a page without rows begins where the next page does
  }
  return starts;
}

// Whether the total is the same in whatever order the values are added. With floating numbers it isn't.
static bool adds_exactly(const Expression& e) {
  if (e.op == Op::count || e.op == Op::lowest || e.op == Op::highest) return true;
  const bool adds = e.op == Op::sum || e.op == Op::average;
  const bool is_exact = is_whole(e.type) || e.type == type_decimal;
  return adds && is_exact;
}

// Whether the expression's value depends on the items of its row, and on nothing else.
static bool is_of_row(const Definition& definition, const Expression& e) {
  if (e.op == Op::formula) return is_of_row(definition, *definition.field(e.index).formula);
  // In the enumeration Op, the operations that only calculate stand together in these three ranges.
  const auto lies_in = [&e](Op first, Op last) { return e.op >= first && e.op <= last; };
  const bool calculates =
      lies_in(Op::convert, Op::among) || lies_in(Op::both, Op::is_null) || lies_in(Op::abs, Op::cut_off);
  if (e.op != Op::constant && e.op != Op::column && !calculates) return false;
  return std::ranges::all_of(e.operands, [&](const Expression& operand) { return is_of_row(definition, operand); });
}

// False when more has changed than one item, or when there are no stretches.
bool Sums::follow(const Change& change) {
  if (change.kind != Change::item || !change.row || stretches.empty()) return false;
  const size_t changed = size_t((change.row - 1) / stretch);
  if (!std::ranges::count(outdated, changed)) outdated.push_back(changed);
  return true;
}

// The total of the rows from `first` to `last`. `running`, if given, gets for each row the total up to that row.
Total Calculator::total_of_rows(const Expression& e, int32_t first, int32_t last, Sums* running) {
  Total total(e);
  Calculator inner = this->inner();
  const int32_t rows = rows_->count(Buffer::primary);
  for (int32_t row = first; row <= last; ++row) {
    // Memory is slow, so the row that comes eight steps later is asked for now.
    constexpr int32_t ahead = 8;
    if (row <= rows - ahead) prefetch(e, rows_->slot(Buffer::primary, row + ahead));
    add_share(total, inner, e, row);
    if (running) running->set(size_t(row - 1), total);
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
  sums.set(0, all);
  sums.values.tidy();
}

// All results of the sum `e`, which may be known from earlier. Null when they can't be computed.
std::shared_ptr<const Sums> Calculator::all_sums(const Expression& e) {
  const Term term;
  Pages* const pages = e.index == per_page ? store_.pages() : nullptr;
  const uint64_t edition = pages ? pages->edition() : 0;
  const auto known = store_.sums_.find(e.serial);
  const bool is_known = known != store_.sums_.end() && known->second->edition == edition && known->second->term.holds();
  if (is_known && known->second->outdated.empty()) return known->second;
  // A global function may have given the store other rows or another definition since this calculator was made. Then
  // there is nothing to add up any more.
  if (&store_.rows() != &*rows_ || store_.definition_ != definition_) return nullptr;
  if (is_known) {
    renew_stretches(e, *known->second);
    return known->second;
  }
  const uint64_t version = store_.data_version();
  const auto first_rows = e.index == per_page ? page_starts() : store_.group_starts(e.index);
  if (!first_rows) return nullptr;
  auto sums = std::make_shared<Sums>(
      Sums{.term = term, .edition = edition, .starts = first_rows, .values = Column(e.type), .columns = {}});
  sums->columns.add(*definition_, e);
  const std::vector<int32_t>& starts = *first_rows;
  const int32_t rows = rows_->count(Buffer::primary);
  const bool is_running = e.op == Op::running;
  sums->values.reserve(RowSlot(is_running ? size_t(rows) : starts.size()));
  const bool is_of_all_rows = e.index == 0;
  const bool is_plain = e.operands.empty() || is_of_row(*definition_, e.operands[0]);
  if (is_of_all_rows && adds_exactly(e) && is_plain) {
    sums->stretches.assign(size_t((rows - 1) / Sums::stretch + 1), Total(e));
    for (size_t index = 0; index < sums->stretches.size(); ++index) sums->outdated.push_back(index);
    renew_stretches(e, *sums);
  } else {
    for (size_t group = 0; group < starts.size(); ++group) {
      int32_t last = rows;
      if (group + 1 < starts.size()) last = std::min(starts[group + 1] - 1, rows);
      const Total total = total_of_rows(e, starts[group], last, is_running ? sums.get() : nullptr);
      if (!is_running) sums->set(group, total);
    }
  }

  // The sums are remembered, unless a change during the calculation has made them wrong already. The sums of
  // expressions that are used only once would pile up, so from time to time all sums are forgotten.
  sums->term.close();
  if (store_.sums_.size() > 1000) store_.sums_.clear();
  if (version == store_.data_version() && !store_.stopped()) {
    store_.sums_.insert_or_assign(e.serial, sums);
    store_.columns_of_sums_.add(sums->columns);
  }
  return sums;
}

// The sum of the row's group or page, or a running sum up to the row.
Value Calculator::sum(const Expression& e) {
  Total total(e);  // a total of no rows so far
  const auto result_of = [&] {
    too_large_ |= total.too_large();
    return keep_value(total.result());
  };
  const bool is_of_all_rows = e.index == 0;
  if (subset && is_of_all_rows) {  // a graph's value, which stands for a few rows
    Calculator inner = this->inner();
    for (const int32_t row : *subset) add_share(total, inner, e, row);
    return result_of();
  }
  if (!rows_->count(Buffer::primary)) return result_of();

  const std::shared_ptr<const Sums> sums = all_sums(e);
  if (!sums) return {};
  const std::vector<int32_t>& starts = *sums->starts;
  const bool is_running = e.op == Op::running;
  ptrdiff_t index = 0;  // of the result in `sums->values`
  if (is_running) index = at_.row - 1;
  else if (e.index == per_page && page_of_sums) index = page_of_sums - 1;  // a page was asked for, whatever the row
  else if (e.index != 0) index = std::ranges::upper_bound(starts, at_.row) - starts.begin() - 1;
  if (index < 0) return {};
  const bool has_sum = is_running || size_t(index) < starts.size();  // else the page has no rows
  if (!has_sum) return result_of();
  const Value value = sums->values.get(RowSlot(index));
  if (sums->values.marked(RowSlot(index))) total.give_up();
  if (is_running && begun_before) {
    // In a page's header, a row that has begun on an earlier page is counted once more. So `running(amount) - amount`
    // is always the sum of the earlier pages, even on a page where no row begins.
    Calculator inner = this->inner();
    total.add(value);
    add_share(total, inner, e, at_.row);
    return result_of();
  }
  too_large_ |= total.too_large();
  return keep_value(value);
}

}  // namespace kx::ravelin
