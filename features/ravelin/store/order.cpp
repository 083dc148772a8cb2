// Sorting, filtering, and where groups begin.
#include <algorithm>

#include "features/ravelin/rows/sort.h"
#include "features/ravelin/store/calculator.h"

namespace kx::ravelin {
namespace {

constexpr size_t all_levels = SIZE_MAX;

// What rows are grouped by, from the outermost group, whose level is 1, down to the level `levels`.
std::vector<const Expression*> group_keys(const Definition& definition, size_t levels) {
  std::vector<const Expression*> keys;
  for (const Block* group : std::span(definition.groups()).first(std::min(levels, definition.groups().size()))) {
    for (const Expression& key : group->expression(u"on")->operands) keys.push_back(&key);
  }
  return keys;
}

// The rows of a group stand together, so the keys of groups come before the keys that the definition sorts by.
std::vector<const Expression*> sort_keys(const Definition& definition) {
  std::vector<const Expression*> keys = group_keys(definition, all_levels);
  if (const Expression* sort = definition.root().expression(u"sort"))
    for (const Expression& key : sort->operands) keys.push_back(&key);
  return keys;
}

// Calls `visit` for each row of the list `slots`, to calculate an expression. `uses` says what the expression depends
// on (Expression::Use). If it depends on the order or the selection, the rows come in the order of the list. The first
// `numbered` rows then have their row number; those after them were filtered out, and have none. Otherwise the rows
// come in the order in which they lie in memory, which after a sort is many times quicker.
template <class Visit>
void each_place(const Rows& rows, std::span<const RowSlot> slots, size_t numbered, uint8_t uses, Visit&& visit) {
  if (uses & (Expression::uses_order | Expression::uses_selection)) {
    for (size_t i = 0; i < slots.size(); ++i) visit(Place{slots[i], i < numbered ? int32_t(i + 1) : 0});
    return;
  }
  std::vector<uint8_t> wanted(rows.slots());
  for (const RowSlot slot : slots) wanted[slot] = true;
  for (RowSlot slot = 0; slot < wanted.size(); ++slot) {
    if (wanted[slot]) visit(Place{slot});
  }
}

void sort_slots(Calculator& calculator, std::span<const Expression* const> keys, std::vector<RowSlot>& slots) {
  uint8_t uses = 0;
  for (const Expression* key : keys) uses |= key->uses;
  SortKeys sorter(calculator.rows().slots());
  each_place(calculator.rows(), slots, slots.size(), uses, [&](Place place) {
    sorter.begin_row(place.slot);
    for (const Expression* key : keys) sorter.add(calculator(*key, place), key->type, key->descending);
  });
  sorter.sort(slots);
}

// Ids grow with each new row, so this restores the order in which the rows were added.
void sort_by_id(const Rows& rows, std::vector<RowSlot>& slots) {
  if (std::ranges::is_sorted(slots, {}, [&](RowSlot slot) { return rows.id(slot); })) return;
  SortKeys sorter(rows.slots());
  each_place(rows, slots, /*numbered=*/0, /*uses=*/0, [&](Place place) {
    sorter.begin_row(place.slot);
    sorter.add(int64_t(rows.id(place.slot)), type_long, /*descending=*/false);
  });
  sorter.sort(slots);
}

// Each row that comes back goes in front of the first staying row with a higher id.
std::vector<RowSlot> merge_by_id(const Rows& rows, std::span<const RowSlot> staying, std::vector<RowSlot> returning) {
  sort_by_id(rows, returning);
  std::vector<RowSlot> all;
  all.reserve(staying.size() + returning.size());
  auto next = returning.begin();
  for (const RowSlot slot : staying) {
    for (; next != returning.end() && rows.id(*next) < rows.id(slot); ++next) all.push_back(*next);
    all.push_back(slot);
  }
  all.insert(all.end(), next, returning.end());
  return all;
}

// `passes` has a mark, by slot, for each row that passes the filter so far. This takes the mark from all rows for which
// a condition such as `amount > 100` isn't true. Most filters consist of such comparisons of a column of numbers with a
// constant. They need no walk through the expression for each row. False when the condition is of another form.
template <class Number>
bool strike_by_number(const Rows& rows, const Expression& e, std::span<uint8_t> passes) {
  if (!is_comparison(e.op) || e.operands[0].op != Op::column || e.operands[1].op != Op::constant) return false;
  const Value constant = e.operands[1].constant;
  if (!std::holds_alternative<Number>(constant)) return false;
  const Number limit = std::get<Number>(constant);
  const int column = e.operands[0].index;
  // Whether the condition holds for a number below the limit, equal to it, and above it. So the index is the sign of
  // the comparison, plus 1.
  const bool holds[] = {comparison_holds(e.op, -1), comparison_holds(e.op, 0), comparison_holds(e.op, 1)};
  for (RowSlot slot = 0; slot < passes.size(); ++slot) {
    const Value value = rows.get(slot, column);
    const Number* const number = std::get_if<Number>(&value);
    if (!number) passes[slot] = false;
    else if constexpr (std::is_same_v<Number, Decimal>) passes[slot] &= holds[1 + dec_compare(*number, limit)];
    else passes[slot] &= holds[1 + (*number > limit) - (*number < limit)];
  }
  return true;
}

// Takes the mark in `passes` from each row for which the condition isn't true.
void strike(Calculator& calculator, const Expression& e, std::span<const RowSlot> slots, size_t numbered,
            std::span<uint8_t> passes) {
  const Rows& rows = calculator.rows();
  if (e.op == Op::both) {
    for (const Expression& side : e.operands) strike(calculator, side, slots, numbered, passes);
    return;
  }
  if (strike_by_number<int64_t>(rows, e, passes)) return;
  if (strike_by_number<double>(rows, e, passes)) return;
  if (strike_by_number<Decimal>(rows, e, passes)) return;
  each_place(rows, slots, numbered, e.uses, [&](Place place) { passes[place.slot] &= is_true(calculator(e, place)); });
}

// Moves the rows whose mark is `mark` to the end of `to`. Each row is written into both lists, and only one list keeps
// it. This is quicker than an `if`, at which the processor would guess wrong half of the time.
void move_marked(std::vector<RowSlot>& from, std::vector<RowSlot>& to, std::span<const uint8_t> marks, bool mark) {
  size_t kept = 0;
  size_t moved = to.size();
  to.resize(moved + from.size());
  for (const RowSlot slot : from) {
    const bool moves = marks[slot] == mark;
    from[kept] = slot;
    to[moved] = slot;
    kept += !moves;
    moved += moves;
  }
  from.resize(kept);
  to.resize(moved);
}

// Applies the filter to the rows that are shown, and to those that were filtered out before. Leaves in `primary` the
// rows that stay there, and answers the rows that come back from `filtered`.
std::vector<RowSlot> sift(Calculator& calculator, std::vector<RowSlot>& primary, std::vector<RowSlot>& filtered) {
  const Expression* const filter = calculator.definition().root().expression(u"filter");
  if (!filter) return std::exchange(filtered, {});
  std::vector<RowSlot> all = primary;
  std::vector<RowSlot> returning;
  all.insert(all.end(), filtered.begin(), filtered.end());
  std::vector<uint8_t> passes(calculator.rows().slots(), true);
  strike(calculator, *filter, all, primary.size(), passes);
  move_marked(filtered, returning, passes, /*mark=*/true);
  move_marked(primary, filtered, passes, /*mark=*/false);
  return returning;
}

}  // namespace

// Rows that were filtered out and come back are put in their places by their ids, unless all rows are sorted anyway.
void Store::arrange(Arranging what) {
  Calculator calculator(*this);
  Rows& rows = calculator.rows();
  const std::vector<const Expression*> keys = sort_keys(calculator.definition());
  std::vector<RowSlot> primary = rows.list(Buffer::primary).all();
  std::vector<RowSlot> filtered = rows.list(Buffer::filtered).all();
  std::vector<RowSlot> returning;
  if (what != Arranging::sort) returning = sift(calculator, primary, filtered);
  const bool sorts = !keys.empty() && (what != Arranging::filter || !returning.empty());
  if (!returning.empty()) {
    // Rows with equal keys keep the order that they have before the sort, so they are put in the order of their ids
    // first.
    if (sorts) sort_by_id(rows, primary);
    primary = merge_by_id(rows, primary, std::move(returning));
  }
  if (sorts) sort_slots(calculator, keys, primary);
  // Expressions can call functions of scripts. If such a function has ended the store, the rows aren't needed any more.
  if (!stopped()) rows.arrange(std::move(primary), std::move(filtered));
}

bool Store::sort() {
  if (!can_change_rows()) return false;
  arrange(Arranging::sort);
  return !stopped();
}

bool Store::filter() {
  if (!can_change_rows()) return false;
  const auto goes = [this](int32_t row) {
    Calculator calculator(*this);
    const Expression* const filter = calculator.definition().root().expression(u"filter");
    return filter && !is_true(calculator(*filter, calculator.place(row)));
  };
  if (!accept_if(goes)) return false;
  arrange(Arranging::filter);
  announce_current_row();
  return !stopped();
}

// ---- Groups

std::shared_ptr<const std::vector<int32_t>> Store::group_starts(int level) {
  const size_t index = size_t(level);
  Calculator calculator(*this);
  if (index < group_starts_.size() && group_starts_[index].rows && group_starts_[index].term.holds())
    return group_starts_[index].rows;
  Term term;
  const uint64_t version = data_version_;
  const std::vector<const Expression*> keys = group_keys(calculator.definition(), /*levels=*/index);
  // Without keys all rows are one group, and the first one tells where it begins.
  const int32_t rows = keys.empty() ? std::min(row_count(), 1) : row_count();
  auto starts = std::make_shared<std::vector<int32_t>>();
  std::vector<Kept> previous(keys.size());  // the keys of the row before
  constexpr int32_t ahead = 8;              // how many rows early memory is asked to load a row
  for (int32_t row = 1; row <= rows; ++row) {
    bool begins = row == 1;
    for (size_t i = 0; i < keys.size(); ++i) {
      if (row <= rows - ahead) calculator.prefetch(*keys[i], calculator.place(row + ahead).slot);
      const Value value = calculator(*keys[i], calculator.place(row));
      if (compare(value, previous[i]) != 0) {
        previous[i] = value;
        begins = true;
      }
    }
    if (begins) starts->push_back(row);
  }
  // If a script has changed something meanwhile, the answer is too old to be remembered.
  if (version != data_version_ || stopped()) return starts;
  // A change in one of the columns that the keys read makes the store forget these results.
  for (const Expression* key : keys) group_columns_.add(calculator.definition(), *key);
  group_starts_.resize(std::max(group_starts_.size(), index + 1));
  term.close();
  group_starts_[index] = {starts, term};
  return starts;
}

// The first row, from `row` on, where a group of that level begins; 0 if none does.
int32_t Store::find_group_change(int32_t row, int level) {
  if (level < 1 || size_t(level) > definition_->groups().size()) {
    fail(u"there is no group of level %d", level);
    return -1;
  }
  if (row < 0) {
    fail(u"there is no row %d", row);
    return -1;
  }
  const auto starts = group_starts(level);
  const auto next = std::ranges::lower_bound(*starts, row);
  return next == starts->end() ? 0 : *next;
}

void Store::calculate_groups() {
  // All is painted anew, since values of global functions and of the clock can change unnoticed.
  rows_->tell({Change::rows});
  Calculator calculator(*this);
  const Definition& definition = calculator.definition();
  for (size_t level = 1; level <= definition.groups().size(); ++level) group_starts(int(level));
  // Sums stand in formulas, which follow the columns among the fields. Each sum is computed for all groups at once, so
  // calculating the formulas for the first row is enough. Sums by page wait until somebody needs the pages.
  for (const Field& field : std::span(definition.fields()).subspan(size_t(definition.column_count()))) {
    const bool uses_sums = field.formula->uses & Expression::uses_sums;
    const bool uses_pages = field.formula->uses & Expression::uses_pages;
    if (uses_sums && !uses_pages) calculator(*field.formula, calculator.place(1));
  }
}

}  // namespace kx::ravelin
