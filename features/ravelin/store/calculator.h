// Runs expressions on the rows of a store. While it lives, it holds the definition and the rows.
#pragma once
#include <forward_list>

#include "features/ravelin/expression/expression.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

struct Place {
  RowSlot slot = no_slot;  // without one, all columns are null
  int32_t row = 0;         // in the primary buffer; 0: it lies elsewhere
};

// What the values added so far come to.
class Total {
 public:
  explicit Total(const Expression& e) : op_(e.op), type_(e.type) {}
  void add(const Value&);
  void add(const Total&);
  Value result() const;

 private:
  bool chooses() const { return op_ == Op::lowest || op_ == Op::highest; }
  void take(const Value&, int64_t count);  // that many values have come to this one

  Op op_;
  uint16_t type_;
  int64_t count_ = 0;
  Value sum_;
  Kept best_;
};

// What a sum or the like comes to: for each group, or for each row if it is running.
struct Sums {
  static constexpr int32_t stretch = 200;  // rows
  bool outlives(const Change&);

  std::shared_ptr<const std::vector<int32_t>> starts;
  Column values;
  ColumnsRead columns;
  // A total of all rows is made of those of stretches, if it can be: when an item changes, only its own is made anew.
  std::vector<Total> stretches;
  std::vector<size_t> outdated;
};

class Calculator {
 public:
  explicit Calculator(Store&);
  const Definition& definition() const { return *definition_; }
  Rows& rows() const { return *rows_; }
  Place place(int32_t row, Buffer buffer = Buffer::primary) const;  // no slot when there is no such row

  // A text that these two answer lives until the next call.
  Value operator()(const Expression&, Place);
  Value field(int index, Place);  // a column or formula, from 0
  std::u16string shown(int index, Place);

  // What people type there (platform/format/typed.h), as plain text; nothing when it can't be told what they mean.
  std::optional<std::u16string> read(int index, Place, Text typed);
  std::u16string text_to_edit(int index, Place, const Value&);  // the value as they find it in an edit
  std::u16string example(int index, Place);                     // of what would be taken; "" where anything is
  void prefetch(const Expression&, RowSlot) const;              // for a row that comes soon

  // An attribute for one row: by its formula, or as the definition has it when there is none or that gives null.
  double number(const Block&, Text path, Place);
  std::u16string text(const Block&, Text path, Place);

  bool originals = false;                          // columns are read as they were
  std::optional<std::pair<int, Value>> candidate;  // this column, from 0, has this value
  std::span<const Value> variables;                // those of the Scope
  std::optional<std::span<const int32_t>> subset;  // the rows of sums that name no group: a crossing of a graph
  int32_t page = 0;                                // what @page is; 0: that of the row
  int32_t page_of_sums = 0;                        // the same for sums by page, which sheets side by side have together
  bool begun_before = false;                       // the row stands on an earlier page: see sum()

 private:
  void begin(Place);
  Value run(const Expression&);
  Value column(int index);
  Value formula(int index);
  Value argument(const Expression&);
  Value of_row(Op);
  Value comparison(const Expression&);
  Value among(const Expression&);
  Value logic(const Expression&);
  Value call(const Expression&);
  Text keep(std::u16string text) { return texts_.emplace_front(std::move(text)); }
  Value keep_value(const Value& value) { return kept_.emplace_front(value); }
  std::u16string format(int index);
  DisplayFormat look(int index);

  Value sum(const Expression&);
  std::shared_ptr<const Sums> all_sums(const Expression&);
  void renew_stretches(const Expression&, Sums&);
  Total total_of_rows(const Expression&, int32_t first, int32_t last, Column* running = nullptr);
  std::shared_ptr<const std::vector<int32_t>> page_starts();

  Store& store_;
  const DefinitionPtr definition_;
  const Rows::Hold rows_;
  Place at_;
  const Block* element_ = nullptr;  // the formula that is being calculated
  std::forward_list<std::u16string> texts_;
  std::forward_list<Kept> kept_;
};

}  // namespace kx::ravelin
