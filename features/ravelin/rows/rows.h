// Rows in their three buffers, with ids, statuses and originals. They know nothing of definitions or scripts, and
// several stores may work on them.
#pragma once
#include <map>
#include <set>
#include <unordered_map>

#include "features/ravelin/rows/key_index.h"
#include "features/ravelin/rows/slot_list.h"

namespace kx::ravelin {

// Both by the values of the script's enumerations.
enum class Buffer : uint8_t { primary, deleted, filtered };
enum class Status : uint8_t { unchanged, changed, new_row, new_changed };
constexpr Buffer all_buffers[] = {Buffer::primary, Buffer::deleted, Buffer::filtered};
constexpr bool is_new(Status status) { return uint8_t(status) & 2; }
constexpr bool is_changed(Status status) { return uint8_t(status) & 1; }
constexpr Status as_changed(Status status) { return is_new(status) ? Status::new_changed : Status::changed; }

// What a store and its view are told, after it has happened. Rows are those of the primary buffer.
struct Change {
  enum Kind {
    definition,  // an attribute was modified
    rows,        // anything may be different
    inserted,    // `count` rows from `row` on
    removed,
    item,       // `column` of `row`, or its status; row 0: in another buffer; column 0: any
    selection,  // of `row`; 0: of any
    current,    // another item is the current one; `row` and `column` were
    text,       // the pending text was set, accepted or dropped
    heights
  } kind;
  int32_t row = 0;
  int32_t count = 0;
  int column = 0;
};

// A store that works on the rows, perhaps with others.
class RowsUser {
 public:
  virtual void rows_changed(const Change&) = 0;  // runs no script
  virtual void sharing_ends() = 0;

 protected:
  ~RowsUser() = default;
};

// What stores that exchange changes remember of each other. Senders are known by random numbers.
struct Exchange {
  using Name = std::pair<uint64_t, int32_t>;  // what a store calls a row: the store, and the row's id there
  struct Withdrawn {
    uint64_t edit;
    std::vector<Kept> values;
  };

  Exchange();
  static constexpr int whole_row = -1;                  // as a column
  static constexpr int deletion = -2;                   // as a column, too
  uint64_t sender;                                      // these rows, as long as their ids hold
  std::map<uint64_t, uint64_t> arrived;                 // by sender: its last edit that was applied here
  std::map<Name, int32_t> known;                        // a row by other names: ours, which may have had another id
  std::multimap<int32_t, Name> names;                   // the same by our rows
  std::map<std::pair<int32_t, int>, uint64_t> authors;  // who last set an item of the row with this id; 0: not a sender
  std::set<std::pair<int32_t, int>> emptied;            // items that were set to null while others had the row
  int32_t last_sent = 0;                                // the highest row id when changes were given away
  std::map<int32_t, Withdrawn> withdrawn;               // new rows that others have, too, and that were dropped here
  std::set<int32_t> restored;                           // rows that are no longer deleted, as they may be elsewhere
  std::set<int32_t> stored;                             // rows that are no longer new, as they may be elsewhere
  uint64_t settled = 0;                                 // the last edit before an update

  bool has_begun() const { return last_sent || !names.empty(); }  // else nobody knows any of these rows
  bool is_shared(int32_t id) const { return id > 0 && (id <= last_sent || names.contains(id)); }
  int32_t id_of(const Name&) const;  // our row, which may be gone; 0: we have never had it
  void learn(const Name&, int32_t id);
};

// All rows of one or more stores: their items by column, and in which buffer and place each row is.
class Rows {
 public:
  explicit Rows(std::span<const uint16_t> types);
  std::vector<uint16_t> types() const;
  // Columns count from 0 here, and rows from 1.
  int columns() const { return int(columns_.size()); }
  int32_t count(Buffer buffer) const { return int32_t(list(buffer).size()); }
  bool has(Buffer buffer, int64_t row) const { return buffer <= Buffer::filtered && row >= 1 && row <= count(buffer); }
  RowSlot slot(Buffer buffer, int32_t row) const { return list(buffer)[size_t(row - 1)]; }
  const SlotList& list(Buffer buffer) const { return buffers_[size_t(buffer)]; }
  RowSlot slots() const { return RowSlot(records_.size()); }
  int32_t id(RowSlot slot) const { return records_[slot].id; }
  int32_t row_of_id(Buffer, int32_t id);  // 0: it isn't there

  // ---- Making and moving rows. A row that was made or taken lies in no buffer until it is put or dropped.

  RowSlot make(Status);  // all null
  void fill(RowSlot slot, int column, const Value& value) {
    if (id(slot)) forget_searches(column);
    columns_[size_t(column)].set(slot, value);
  }
  void refill(RowSlot, int column, const Value&);              // with what the database has there by now
  void set_id(RowSlot, int32_t id);                            // else it gets the next one when it is put
  void put(Buffer, int32_t before, std::span<const RowSlot>);  // at the end for 0 and what lies beyond
  void append_quietly(Buffer, RowSlot);                        // whoever does tells of it afterwards
  std::vector<RowSlot> take(Buffer, int32_t first, int32_t last);
  void drop(std::span<const RowSlot>);
  void note_sending() { exchange.last_sent = last_id_; }
  void remove(Buffer, int32_t row);                                           // to the deleted ones, unless it is new
  void arrange(std::vector<RowSlot> primary, std::vector<RowSlot> filtered);  // the rows of both, anew
  void clear();

  // ---- Items. Texts live until the next change, and as long as the rows are held.

  Value get(RowSlot slot, int column) const { return columns_[size_t(column)].get(slot); }
  const Column& column(int number) const { return columns_[size_t(number)]; }
  Value original(RowSlot, int column) const;
  void prefetch(RowSlot) const;
  void prefetch(RowSlot slot, int column) const { columns_[size_t(column)].prefetch(slot); }
  // Another value makes the item and its row changed. `row` is for those who are told.
  void set(RowSlot, int column, const Value&, int32_t row);
  // The same for an item as the column keeps it. Of most nobody asks what was there: a new row had nothing, and others
  // are set again and again.
  template <class Item>
  void put(RowSlot slot, int column, const Item& value, int32_t row) {
    Column& cells = columns_[size_t(column)];
    if (cells.holds(slot, value)) return;
    const bool has_original = cells.filled(slot) && !cells.marked(slot);
    if (has_original || holds_ || remembers(column, row)) return set(slot, column, as_value(value), row);
    cells.put(slot, value);
    cells.tidy();
    cells.mark(slot, true);
    note_change(slot);
    tell({Change::item, row, 1, column + 1});
  }

  Status status(RowSlot slot) const { return records_[slot].status; }
  void set_status(RowSlot, Status);  // `unchanged` and `new_row` forget the originals
  bool changed(RowSlot slot, int column) const { return columns_[size_t(column)].marked(slot); }
  void mark_changed(RowSlot, int column, const Value& original);  // one that is changed keeps its original
  void mark_unchanged(RowSlot, int column);
  void reset_statuses();  // as after an update

  bool selected(RowSlot slot) const { return records_[slot].selected; }
  void select(RowSlot slot, bool on) { records_[slot].selected = on; }

  // ---- Searching the primary buffer for values of some columns

  void note_search(KeyColumns, int32_t looked_at);  // how many rows it took
  const KeyIndex* keys(KeyColumns);                 // null unless searches have taken more than making it would

  // ---- Those who work on them

  void tell(const Change&);
  std::vector<RowsUser*> users;  // the first one owns them

  // While somebody who runs scripts has rows in hand, none may be added, dropped or moved.
  class Hold {
   public:
    explicit Hold(std::shared_ptr<Rows> rows) : rows_(std::move(rows)) { ++rows_->holds_; }
    ~Hold() { --rows_->holds_; }
    Hold(const Hold&) = delete;
    Hold& operator=(const Hold&) = delete;
    Rows* operator->() const { return rows_.get(); }
    Rows& operator*() const { return *rows_; }
    std::weak_ptr<Rows> watch() const { return rows_; }

   private:
    const std::shared_ptr<Rows> rows_;
  };
  bool held() const { return holds_; }

  // What scripts set while an update runs: it must stay changed unless it was written.
  struct Edit {
    RowSlot slot;
    int column;
    Kept before;
  };
  std::vector<Edit>* journal = nullptr;

  // Edits are counted, and each row knows its last one.
  uint64_t edits() const { return edits_; }
  uint64_t last_edit(RowSlot slot) const { return records_[slot].last_edit; }
  void touch(RowSlot slot) { records_[slot].last_edit = ++edits_; }
  Exchange exchange;

 private:
  // What is known of each slot. Packed, since there may be millions.
  struct Record {
    uint64_t last_edit : 48 = 0;
    Status status : 8 = Status::unchanged;
    bool selected : 1 = false;
    bool has_originals : 1 = false;
    int32_t id = 0;
  } __attribute__((packed));
  struct Original {
    int column;
    Kept value;
  };
  template <class Item>
  static Value as_value(const Item& item) {
    if constexpr (std::is_same_v<Item, int32_t>) return int64_t(item);
    else return item;
  }
  // Whether somebody asks what the item was before: a journal, an exchange of changes, or an index with the row.
  bool remembers(int column, int32_t row) const {
    const auto finds_by_it = [&](const Searched& known) { return row <= known.indexed && known.columns.has(column); };
    return journal || !exchange.authors.empty() || std::ranges::any_of(searched_, finds_by_it);
  }
  void note_change(RowSlot slot) {
    records_[slot].has_originals = true;
    records_[slot].status = as_changed(status(slot));
    touch(slot);
  }
  void take_out(Buffer, int32_t first, std::span<const RowSlot>);
  void withdraw(RowSlot);
  void forget_originals(RowSlot);
  void note_storing(RowSlot);
  void give_id(RowSlot);

  std::vector<Column> columns_;
  std::vector<Record> records_;
  std::vector<RowSlot> free_;
  std::unordered_map<RowSlot, std::vector<Original>> originals_;  // of those that weren't null, as most of new rows are
  SlotList buffers_[3];
  int32_t last_id_ = 0;
  uint64_t edits_ = 0;
  int holds_ = 0;

  // Columns that were searched together since rows were last arranged.
  struct Searched {
    KeyColumns columns;
    KeyIndex index;
    int64_t looked_at = 0;
    int32_t indexed = 0;  // so many rows from the first one on
  };
  // Null if these columns weren't searched together yet.
  Searched* searched(KeyColumns columns) {
    for (Searched& known : searched_) {
      if (known.columns == columns) return &known;
    }
    return nullptr;
  }
  SearchKey key_at(RowSlot slot, KeyColumns columns) const {
    return columns.key([&](int column) { return get(slot, column); });
  }
  template <class Change>
  void change_indexes(const Change&);
  void add_to_indexes(int32_t before, std::span<const RowSlot>);
  void take_from_indexes(int32_t first, std::span<const RowSlot>);
  void change_in_indexes(RowSlot, int column, const Value& before, int32_t row);
  void forget_searches(int column) {
    if (!searched_.empty()) std::erase_if(searched_, [&](const Searched& known) { return known.columns.has(column); });
  }
  std::vector<Searched> searched_;

  // Where a row with a given id is. The table is empty until there were some searches.
  int id_searches_ = 0;
  std::unordered_map<int32_t, RowSlot> slots_of_ids_;
};

}  // namespace kx::ravelin
