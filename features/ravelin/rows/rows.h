// The rows of data stores, in three buffers: those that are shown, deleted, and filtered out. A row has an id, which it
// keeps wherever it moves, and a status, by which an update knows what to write. A changed item keeps its original, the
// value from before the change. Rows know nothing of definitions or scripts, and several stores may work on the same
// rows.
#pragma once
#include <map>
#include <set>
#include <unordered_map>

#include "features/ravelin/rows/key_index.h"
#include "features/ravelin/rows/slot_list.h"
#include "runtime/model/ravelin.h"

namespace kx {

namespace ravelin {
class Rows;
}

// What bookmarks point to. Once a row has gone, others may get its number, its id and its slot, but never this.
struct RowIdentity {
  const ravelin::Rows* rows;
  ravelin::RowSlot slot;             // no_slot: the row has gone
  std::vector<ravelin::Kept> key{};  // of a row that has gone
  bool was_new = false;              // the database didn't know it, so a row that is fetched is another one
};

}  // namespace kx

namespace kx::ravelin {

// The values are those of the script's enumerations zqbuffer and zqitemstatus. Of a status, bit 0 says that an item was
// set, and bit 1 that the row isn't in the database yet.
enum class Buffer : uint8_t { primary, deleted, filtered };
enum class Status : uint8_t { unchanged, changed, new_row, new_changed };
constexpr Buffer all_buffers[] = {Buffer::primary, Buffer::deleted, Buffer::filtered};
constexpr Buffer last_buffer = Buffer::filtered;  // a script can give a higher number, which is no buffer
constexpr bool is_new(Status status) { return uint8_t(status) & 2; }
constexpr bool is_changed(Status status) { return uint8_t(status) & 1; }
constexpr Status as_changed(Status status) { return is_new(status) ? Status::new_changed : Status::changed; }

// A change of rows or of their store, as stores and views are told of it after it has happened. Rows are those of the
// primary buffer; they and columns count from 1.
struct Change {
  enum Kind {
    definition,  // the store has another definition
    rows,        // anything may be different
    inserted,    // `count` rows from `row` on
    removed,     // `count` rows from `row` on have gone
    item,        // `column` of `row`, or its status; row 0: any, perhaps in another buffer; column 0: any
    selection,   // of `row`; 0: of any
    current,     // another item is the current one; `row` and `column` tell which it was before
    text,        // what somebody types into the current item was set, accepted or dropped
    heights      // of `count` rows from `row` on
  } kind;
  int32_t row = 0;
  int32_t count = 0;  // means something only where a kind above names it
  int column = 0;
};

// A store that works on the rows, perhaps with others.
class RowsUser {
 public:
  virtual void rows_changed(const Change&) = 0;      // runs no script
  virtual void sharing_ends() = 0;                   // the owner of the rows no longer lends them
  virtual std::vector<int> key_columns() const = 0;  // by which the database knows a row; they count from 0

 protected:
  ~RowsUser() = default;
};

// Stores can send each other their changes (state/changes.cpp). This is what the rows of a store know of such
// exchanges. Each store has a random number, and each of its edits has one, too: see Rows::edits().
struct Exchange {
  using Name = std::pair<uint64_t, int32_t>;  // what a store calls a row: the store's number, and the row's id there

  // The last edit that a store has made of an item.
  struct Stamp {
    uint64_t store;
    uint64_t edit;  // 0: the item is as it was when the store first gave the row away
    bool stands;    // no other edit has replaced it
  };
  // All that has gone into an item, with one stamp for each store. Several of them stand if stores have set the same
  // value without knowing of each other.
  struct Version {
    std::vector<Stamp> stamps;
    const Stamp* by(uint64_t store) const;    // null: that store hasn't set the item
    bool knows(const Version& other) const;   // what stands there has come here, or was replaced here
    bool shares(const Version& other) const;  // some edits of one store have gone into both
    bool has_been_read() const;               // from the database, since others have the row
    void replace();                           // nothing stands any more
    void add(const Version& other);
  };
  static constexpr int there = -1;  // whether a row is there is one more item, beside those of the columns from 0 on

  // What is known of a row. It stays known when the row has gone.
  struct Row {
    std::vector<Name> names;          // the first is from where it was made. None: it was made here
    std::map<int, Version> versions;  // by column; none for items that nobody has set since others have the row
    bool told = false;                // others may lack something of it, also when it is in the database
    bool pending = false;             // since the last update it was dropped or brought back
    bool stored = false;              // of a deleted row: the database has had it
    bool missed = false;              // of a deleted row: it has never been here
    uint64_t deleted = 0;             // the edit that did so, if the row has gone and others are to be told
  };

  Exchange();
  uint64_t sender;                       // the number of these rows; another one when their ids begin anew
  std::vector<Name> ancestors;           // stores that these rows were before, each with the last id that it has given
  int32_t last_sent = 0;                 // the highest row id when changes or the state were given away
  std::map<int32_t, Row> rows;           // by id
  std::map<Name, int32_t> ids;           // by what other stores call a row
  std::map<uint64_t, uint64_t> arrived;  // by sender: its last edit that has come here

  bool has_begun() const { return last_sent || !rows.empty(); }  // else nobody knows any of these rows
  // Whether other stores may have the row.
  bool is_shared(int32_t id) const { return id > 0 && (id <= last_sent || rows.contains(id)); }
  std::vector<Name> names_of(int32_t id) const;
  int32_t id_of(const Name&) const;  // our row, which may be gone; 0: we have never had it
  void learn(int32_t id, std::span<const Name>);
  void adopt(int32_t id, Row);  // what another store knows of its row holds for ours
  Version version(int32_t id, int column) const;
  void set_here(int32_t id, int column, uint64_t edit, bool by_database);

 private:
  uint64_t maker_of(int32_t id) const;
};

// A row's slot stays the same; its number is its place in the buffer.
class Rows {
 public:
  explicit Rows(std::span<const uint16_t> types);
  ~Rows();
  Rows(const Rows&) = delete;
  std::vector<uint16_t> types() const;
  // Columns count from 0 here, and the numbers of rows from 1.
  int columns() const { return int(columns_.size()); }
  int32_t count(Buffer buffer) const { return int32_t(list(buffer).size()); }
  bool has(Buffer buffer, int64_t row) const { return buffer <= last_buffer && row >= 1 && row <= count(buffer); }
  RowSlot slot(Buffer buffer, int32_t row) const { return list(buffer)[size_t(row - 1)]; }
  const SlotList& list(Buffer buffer) const { return buffers_[size_t(buffer)]; }
  // All slots are below this one. Some are free.
  RowSlot slots() const { return RowSlot(records_.size()); }
  int32_t id(RowSlot slot) const { return records_[slot].id; }
  int32_t row_of_id(Buffer, int32_t id);  // 0: it isn't there

  // ---- Making and moving rows. A row that was made or taken lies in no buffer until it is put or dropped.

  RowSlot make(Status);  // all its items are null
  int32_t last_id() const { return last_id_; }
  int32_t next_id();               // for a row that isn't here
  void reserve_ids(int32_t last);  // new rows get higher ones
  // Sets an item that doesn't count as changed.
  void fill(RowSlot slot, int column, const Value& value) {
    if (id(slot)) forget_searches(column);  // a row without an id was never put, so no index has it
    columns_[size_t(column)].set(slot, value);
  }
  void fill_from_database(RowSlot, int column, const Value&);  // the same with what the database has there by now
  void set_id(RowSlot, int32_t id);                            // without it, the row gets the next id when it is put
  void put(Buffer, int32_t before, std::span<const RowSlot>);  // after all others if no row has the number `before`
  void append_quietly(Buffer, RowSlot);                        // the caller has to tell() of the rows afterwards
  std::vector<RowSlot> take(Buffer, int32_t first, int32_t last);
  void drop(std::span<const RowSlot>);
  void note_sending() { exchange.last_sent = last_id_; }  // others know all rows from now on
  void remove(Buffer, int32_t row);                       // it goes to the deleted ones, or is dropped if it is new
  void arrange(std::vector<RowSlot> primary, std::vector<RowSlot> filtered);  // the same rows in another order
  void clear();

  // ---- Bookmarks. Rows without one need no memory for this.

  Bookmark bookmark(RowSlot);
  // 0: the row has gone, or is in another buffer. It is found sooner if it is still at `likely`.
  int32_t row_of(const Bookmark&, Buffer, int32_t likely = 0);
  // Rows were fetched or filled in anew. They get the bookmarks of rows that had their keys and have gone.
  void return_bookmarks();

  // ---- Items. Texts live until the next change, and as long as the rows are held.

  Value get(RowSlot slot, int column) const { return columns_[size_t(column)].get(slot); }
  const Column& column(int number) const { return columns_[size_t(number)]; }
  Value original(RowSlot, int column) const;
  // Has the processor fetch items that are needed soon into its cache.
  void prefetch(RowSlot) const;
  void prefetch(RowSlot slot, int column) const { columns_[size_t(column)].prefetch(slot); }
  // Another value makes the item and its row changed. `row` is the row's number, for those who are told; 0 if it lies
  // in another buffer than the primary one, or isn't known.
  void set(RowSlot, int column, const Value&, int32_t row);
  // The same for an item in the form in which the column keeps it. This is quicker when nobody needs the old value,
  // which then isn't read. While somebody holds the rows, set() does the work, since it leaves out tidy(), which moves
  // texts.
  template <class Item>
  void set_cell(RowSlot slot, int column, const Item& value, int32_t row) {
    Column& cells = columns_[size_t(column)];
    if (cells.holds(slot, value)) return;
    const bool loses_original = cells.filled(slot) && !cells.marked(slot);
    if (loses_original || holds_ || remembers(column, row)) return set(slot, column, as_value(value), row);
    cells.put(slot, value);
    cells.tidy();
    cells.mark(slot, true);
    note_change(slot);
    tell({Change::item, row, 1, column + 1});
  }

  Status status(RowSlot slot) const { return records_[slot].status; }
  void set_status(RowSlot, Status);  // `unchanged` and `new_row` forget the originals
  bool changed(RowSlot slot, int column) const { return columns_[size_t(column)].marked(slot); }
  void mark_changed(RowSlot, int column, const Value& original);  // an item that is changed already keeps its original
  void mark_unchanged(RowSlot, int column);
  void reset_statuses();  // as after an update

  // Whether the row was new here. The database may have given it the key of a deleted one.
  bool inserted(RowSlot slot) const { return records_[slot].inserted; }
  bool selected(RowSlot slot) const { return records_[slot].selected; }
  void select(RowSlot slot, bool on) { records_[slot].selected = on; }
  void select_none() {
    for (Record& record : records_) record.selected = false;
  }

  // ---- Searching the primary buffer for values of some columns

  void note_search(KeyColumns, int32_t looked_at);  // a search without an index has looked at so many rows
  const KeyIndex* keys(KeyColumns);  // null until such searches have taken longer than making an index would

  // ---- The stores that work on the rows

  void tell(const Change&);
  std::vector<RowsUser*> users;  // the first one owns them

  // While code that runs scripts works on the rows, it has a Hold, and no row may be added, dropped or moved.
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

  // An item that a script has set while an update runs: it must stay changed unless it was written.
  struct Edit {
    RowSlot slot;
    int column;
    Kept before;
  };
  std::vector<Edit>* journal = nullptr;  // of the update that runs

  // For an exchange of changes, all edits of rows are counted, and each row knows the number of its last one.
  uint64_t edits() const { return edits_; }
  uint64_t last_edit(RowSlot slot) const { return records_[slot].last_edit; }
  uint64_t next_edit() { return ++edits_; }
  void note_edit(RowSlot slot) { records_[slot].last_edit = next_edit(); }
  Exchange exchange;

 private:
  // Packed, since there may be millions.
  struct Record {
    uint64_t last_edit : 48 = 0;
    Status status : 8 = Status::unchanged;
    bool selected : 1 = false;
    bool has_marks : 1 = false;  // items may be marked as changed
    bool bookmarked : 1 = false;
    bool inserted : 1 = false;  // was new here
    int32_t id = 0;
  } __attribute__((packed));
  struct Original {
    int column;
    Kept value;
  };
  // In a Value, all whole numbers are an int64_t.
  template <class Item>
  static Value as_value(const Item& item) {
    if constexpr (std::is_same_v<Item, int32_t>) return int64_t(item);
    else return item;
  }
  // Whether somebody has to know that an item changes: a journal, an exchange of changes, or an index with the row.
  bool remembers(int column, int32_t row) const {
    const auto has_item = [&](const Searched& known) { return row <= known.indexed && known.columns.has(column); };
    return journal || exchange.has_begun() || std::ranges::any_of(searched_, has_item);
  }
  void note_change(RowSlot slot) {
    records_[slot].has_marks = true;
    records_[slot].status = as_changed(status(slot));
    note_edit(slot);
  }
  void take_out(Buffer, int32_t first, std::span<const RowSlot>);
  void note_setting(RowSlot, int column, bool by_database = false);
  void note_deletion(RowSlot);
  void forget(std::span<const RowSlot>);
  void lift(RowSlot, bool with_all);
  void forget_originals(RowSlot);
  void tell_other_stores(RowSlot);
  void give_id(RowSlot);

  std::vector<Column> columns_;
  std::vector<Record> records_;  // by slot
  std::vector<RowSlot> free_;    // slots of dropped rows
  // The originals of changed items, except those that were null, as most items of new rows were.
  std::unordered_map<RowSlot, std::vector<Original>> originals_;
  std::unordered_multimap<RowSlot, std::weak_ptr<RowIdentity>> bookmarks_;
  std::vector<std::weak_ptr<RowIdentity>> lifted_;  // of rows that have gone, but may be fetched anew
  SlotList buffers_[3];
  int32_t last_id_ = 0;
  uint64_t edits_ = 0;
  int holds_ = 0;  // how many of Hold there are

  // Columns that were searched together since rows were last arranged.
  struct Searched {
    KeyColumns columns;
    KeyIndex index;
    int64_t looked_at = 0;  // rows, by all searches without the index
    int32_t indexed = 0;    // so many rows are in the index, from the first one on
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
  template <class ChangeOne>
  void change_indexes(const ChangeOne&);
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
