// What rows know of each other survives whatever happens to them: each search must agree with a look at all rows.
#include "features/ravelin/rows/rows.h"

#include <gtest/gtest.h>

#include <random>

namespace kx::ravelin {
namespace {

class Shuffled {
 public:
  Shuffled() : rows_(std::vector<uint16_t>{type_long, type_string}) {}

  void change() {
    const int32_t count = rows_.count(Buffer::primary);
    // Many changes happen at one place, as when somebody works there.
    const int32_t row = count && pick(3) ? int32_t(pick(size_t(count))) + 1 : std::min(count, 5);
    switch (count < 300 ? 0 : pick(20)) {
      case 0: return insert(0, 1 + pick(40));
      case 1:
      case 2:
      case 3:
      case 4:
      case 5: return insert(row, 1);
      case 6: return insert(row, 1 + pick(9));
      case 7:
      case 8:
      case 9: return rows_.drop(rows_.take(Buffer::primary, row, row));
      case 10: return rows_.drop(rows_.take(Buffer::primary, row, std::min(count, row + int32_t(pick(20)))));
      case 11: return rows_.put(Buffer::primary, int32_t(pick(300)), rows_.take(Buffer::primary, row, row));
      case 12: return rows_.put(Buffer::filtered, 1, rows_.take(Buffer::primary, row, row));
      case 13: return pick(20) ? void() : arrange();
      default: {
        const int column = int(pick(2));
        rows_.set(rows_.slot(Buffer::primary, row), column, value(column), row);
      }
    }
  }

  void check() {
    const int32_t count = rows_.count(Buffer::primary), from = int32_t(pick(size_t(count))) + 1;
    const int step = pick(2) ? 1 : -1;
    for (const std::vector<int>& searched : {std::vector{0}, {1}, {1, 0}}) {
      KeyColumns columns;
      for (const int column : searched) columns.add(column);
      const SearchKey wanted = columns.key([this](int column) { return value(column); });
      rows_.note_search(columns, count);
      const KeyIndex* const index = wanted > any_key ? rows_.keys(columns) : nullptr;
      if (!index) continue;
      ++searches;
      const auto fits = [&](int32_t row) {
        const SearchKey known = columns.key([&](int c) { return rows_.get(rows_.slot(Buffer::primary, row), c); });
        return known == wanted || known == any_key;
      };
      int32_t row = from;
      while (rows_.has(Buffer::primary, row) && !fits(row)) row += step;
      ASSERT_EQ(index->next(wanted, from, step), rows_.has(Buffer::primary, row) ? row : 0);
    }
    const int32_t id = rows_.id(rows_.slot(Buffer::primary, from));
    ASSERT_EQ(rows_.row_of_id(Buffer::primary, id), from);
    ASSERT_EQ(rows_.row_of_id(Buffer::filtered, id), 0);
  }

  int searches = 0;

 private:
  size_t pick(size_t count) { return random_() % count; }
  // The text with an accent can only be found by a look at it.
  Value value(int column) {
    static constexpr Text texts[] = {u"a", u"b", u"", u"\u00E9"};
    if (!pick(20)) return {};
    return column ? Value(texts[pick(20) ? pick(3) : 3]) : Value(int64_t(pick(200)));
  }
  void insert(int32_t before, size_t count) {
    std::vector<RowSlot> slots;
    for (size_t i = 0; i < count; ++i) {
      slots.push_back(rows_.make(Status::new_row));
      for (int column = 0; column < 2; ++column) rows_.fill(slots.back(), column, value(column));
    }
    rows_.put(Buffer::primary, before, slots);
  }
  void arrange() {
    std::vector<RowSlot> primary = rows_.list(Buffer::primary).all();
    std::ranges::shuffle(primary, random_);
    rows_.arrange(std::move(primary), rows_.list(Buffer::filtered).all());
  }

  Rows rows_;
  std::mt19937 random_{5};
};

// Much at both ends, as in a queue, and some in between.
TEST(RowsTest, ListIsInOrderWhereverItGrowsAndShrinks) {
  std::minstd_rand random(7);
  std::vector<RowSlot> all;
  SlotList list;
  RowSlot next = 0;
  for (int step = 0; step < 20000; ++step) {
    const size_t places[] = {0, all.size(), random() % (all.size() + 1)};
    const size_t habit = size_t(step) / 1000;  // where it grows and where it shrinks, for a while
    const size_t at = places[habit % 3];
    if (random() % 2 || all.size() < 50) {
      std::vector<RowSlot> more(1 + random() % 3);
      for (RowSlot& slot : more) slot = next++;
      list.insert(at, more);
      all.insert(all.begin() + ptrdiff_t(at), more.begin(), more.end());
    } else {
      const size_t count = 1 + random() % 4;
      const size_t first = std::min(places[habit / 3 % 3], all.size() - count);
      list.erase(first, count);
      all.erase(all.begin() + ptrdiff_t(first), all.begin() + ptrdiff_t(first + count));
    }
    const size_t index = random() % all.size();
    ASSERT_EQ(list.index_of(all[index]), index);
    if (step % 100 == 0) {
      ASSERT_EQ(list.all(), all);
    }
  }
}

TEST(Rows, AreFoundByValuesAndIdsThroughAllChanges) {
  Shuffled rows;
  for (int i = 0; i < 30000 && !testing::Test::HasFatalFailure(); ++i) {
    rows.change();
    rows.check();
  }
  EXPECT_GT(rows.searches, 20000);
}

// Lines of orders. An order's number and the line's together are the key.
struct Lines final : RowsUser {
  Lines() { rows.users.push_back(this); }
  void rows_changed(const Change&) override {}
  void sharing_ends() override {}
  std::vector<int> key_columns() const override { return {0, 1}; }

  RowSlot make(Status status, int64_t order, int64_t line) {
    const RowSlot slot = rows.make(status);
    rows.fill(slot, 0, order);
    rows.fill(slot, 1, line);
    return slot;
  }
  void fetch(int64_t lines) {
    rows.clear();
    for (const int64_t order : {3, 2, 1})
      for (int64_t line = 1; line <= lines; ++line)
        rows.append_quietly(Buffer::primary, make(Status::unchanged, order, line));
    rows.return_bookmarks();
  }

  Rows rows{std::vector<uint16_t>{type_long, type_long}};
};

TEST(Rows, KeepTheirBookmarksWhenTheyAreFetchedAnew) {
  Lines lines;
  Rows& rows = lines.rows;
  lines.fetch(3);
  const Bookmark second_of_two = rows.bookmark(rows.slot(Buffer::primary, 5));
  const RowSlot added = lines.make(Status::new_changed, 1, 1);
  rows.put(Buffer::primary, 1, {&added, 1});
  const Bookmark of_new = rows.bookmark(added);
  EXPECT_EQ(rows.row_of(second_of_two, Buffer::primary), 6);
  rows.set(rows.slot(Buffer::primary, 6), 1, int64_t(1), 6);  // the database doesn't know this key yet

  const auto where = [&](int64_t count) {
    lines.fetch(count);
    return rows.row_of(second_of_two, Buffer::primary);
  };
  EXPECT_EQ(where(2), 4);
  EXPECT_EQ(where(1), 0);
  EXPECT_EQ(where(4), 6);
  EXPECT_EQ(rows.row_of(of_new, Buffer::primary), 0);  // the database has another row with this key
  rows.drop(rows.take(Buffer::primary, 6, 6));
  const RowSlot successor = lines.make(Status::unchanged, 2, 2);  // in the same slot
  rows.put(Buffer::primary, 6, {&successor, 1});
  EXPECT_EQ(rows.row_of(second_of_two, Buffer::primary), 0);
}

}  // namespace
}  // namespace kx::ravelin
