// Runs expressions on the rows of a store. While it lives, it holds the definition and the rows. What has to do with
// sums is in sums.cpp.
#pragma once
#include <forward_list>

#include "features/ravelin/expression/expression.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

// The row that an expression is calculated for.
struct Place {
  RowSlot slot = no_slot;  // without a slot, all columns are null
  int32_t row = 0;         // its number, from 1; 0 for a deleted or filtered row, or if nobody needs the number
};

// Makes a sum, count, average, lowest or highest value. Values are added one by one, and nulls don't count. If one of
// the values, or their sum, was too large to be calculated, there is no result: it would be that of the other values.
class Total {
 public:
  explicit Total(const Expression& e) : op_(e.op), type_(e.type) {}
  void add(const Value&);
  void add(const Total&);
  void give_up() { too_large_ = true; }
  bool too_large() const { return too_large_; }
  Value result() const;

 private:
  bool is_lowest_or_highest() const { return op_ == Op::lowest || op_ == Op::highest; }
  void take(const Value&, int64_t count);  // the value is the sum of so many, or the best of them

  Op op_;
  uint16_t type_;  // of the result
  bool too_large_ = false;
  int64_t count_ = 0;
  Value sum_;
  Kept best_;  // the lowest or highest value so far
};

// The results of one sum, average or the like in an expression: one for each group or page of rows, or one for each row
// if the sum is running.
struct Sums {
  static constexpr int32_t stretch = 200;  // rows
  bool follow(const Change&);              // false: the change has made all results wrong

  void set(size_t index, const Total&);

  Term term;
  uint64_t edition = 0;                                // of the pages, for sums by page
  std::shared_ptr<const std::vector<int32_t>> starts;  // the first row of each group or page
  // The results in the order of `starts`; of a running sum, by row. Marked are those that would be too large.
  Column values;
  ColumnsRead columns;  // the columns on which the results depend
  // Where possible, a total of all rows is made of the totals of stretches of rows. When an item changes, only the
  // total of its stretch is made anew.
  std::vector<Total> stretches;
  std::vector<size_t> outdated;  // which of the stretches have to be made anew
};

class Calculator {
 public:
  explicit Calculator(Store& store) : Calculator(store, store.hold_definition(), store.rows_) {}
  const Definition& definition() const { return *definition_; }
  Rows& rows() const { return *rows_; }
  Place place(int32_t row, Buffer buffer = Buffer::primary) const;  // no slot when there is no such row

  // A text that one of these two functions answers lives until the next call.
  Value operator()(const Expression&, Place);
  Value field(int index, Place);           // a column or formula, from 0
  std::u16string shown(int index, Place);  // the text that people see

  // Whether something in the last calculation was too large, or a global function has failed, so that the value, or a
  // part of it, isn't known.
  bool too_large() const { return too_large_; }
  // Whether the column's `check` allows the value there. A rule that gives null does, but not one that fails.
  bool allows(const Block& column, Place);

  // What somebody has typed into a column (platform/format/typed.h), as plain text; nothing when the meaning isn't
  // clear.
  std::optional<std::u16string> read(int index, Place, Text typed);
  std::u16string text_to_edit(int index, Place, const Value&);  // the value as people find it in an edit
  // How many percent signs the column's numbers are typed with: each makes a typed number 100 times as large as the
  // value.
  int percents(int index, Place);
  // A text that `read` accepts; "" where it accepts any text.
  std::u16string example(int index, Place);
  void prefetch(const Expression&, RowSlot) const;  // for a row that will be needed soon

  // The attribute `path` of a block, for one row. (A block is a piece of the definition, such as a column or a text.)
  // The attribute's formula decides. Without a formula, or if that gives null, the attribute has the value that stands
  // in the definition; but a condition that gives null doesn't hold.
  double number(const Block&, Text path, Place);
  std::u16string text(const Block&, Text path, Place);

  // ---- What can be set before calculating

  bool originals = false;  // columns have their original values, from before any change
  // A new value that is being checked, and its column, from 0. Expressions see this value in the column.
  std::optional<std::pair<int, Value>> candidate;
  bool tells_each_error = false;     // of a global function, not only new ones: the value is about to be stored
  std::span<const Value> variables;  // the values of Scope::variables, in the same order
  // The rows that a graph shows in one value. Sums of all rows then only count these rows.
  std::optional<std::span<const int32_t>> subset;
  int32_t page = 0;  // the value of @page; 0: the page of the row
  // The page whose sums are wanted; 0: the page of the row. This isn't `page` where a report is wider than the paper:
  // the sheets that belong side by side have the same rows, and count as one page here.
  int32_t page_of_sums = 0;
  bool begun_before = false;  // in a page's header: the row has begun on an earlier page, which matters to running sums

 private:
  Calculator(Store& store, DefinitionPtr definition, std::shared_ptr<Rows> rows)
      : store_(store), definition_(std::move(definition)), rows_(std::move(rows)) {}
  // Another calculator for the same definition and rows, even if a script has given the store others since. It is for
  // use in the middle of an expression, whose texts this one has to keep.
  Calculator inner() const { return {store_, definition_, rows_.watch().lock()}; }
  void begin(Place);
  Value run(const Expression&);
  Value column(int index);
  Value computed_field(int index);
  Value argument(const Expression&);
  Value of_row(Op);
  Value comparison(const Expression&);
  Value among(const Expression&);
  Value logic(const Expression&);
  Value call(const Expression&);
  Text keep(std::u16string text) { return texts_.emplace_front(std::move(text)); }
  Value keep_value(const Value& value) { return kept_.emplace_front(value); }
  std::u16string displayed(int index);
  DisplayFormat format_of(int index);

  Value sum(const Expression&);
  std::shared_ptr<const Sums> all_sums(const Expression&);
  void renew_stretches(const Expression&, Sums&);
  Total total_of_rows(const Expression&, int32_t first, int32_t last, Sums* running = nullptr);
  std::shared_ptr<const std::vector<int32_t>> page_starts();

  Store& store_;
  const Moment moment_;
  const DefinitionPtr definition_;
  const Rows::Hold rows_;
  Place at_;  // the row in hand
  bool too_large_ = false;
  const Block* element_ = nullptr;  // the formula being calculated; the outermost one if formulas use each other
  // What the texts in values refer to, until the next calculation begins.
  std::forward_list<std::u16string> texts_;
  std::forward_list<Kept> kept_;
};

}  // namespace kx::ravelin
