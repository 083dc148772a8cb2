// The buffers of rows, and the statuses of rows and items.
#include "features/ravelin/rows/rows.h"

#include <sys/random.h>

#include <stdexcept>

namespace kx::ravelin {

Exchange::Exchange() {
  while (getrandom(&sender, sizeof sender, 0) != sizeof sender) {}
}

// Rows keep their ids when a store is saved and read again, so the first store that has given the id has made the row.
uint64_t Exchange::maker_of(int32_t id) const {
  const auto maker = std::ranges::lower_bound(ancestors, id, {}, &Name::second);
  return maker == ancestors.end() ? sender : maker->first;
}

std::vector<Exchange::Name> Exchange::names_of(int32_t id) const {
  const auto row = rows.find(id);
  if (row != rows.end() && !row->second.names.empty()) return row->second.names;
  return {{maker_of(id), id}};
}

int32_t Exchange::id_of(const Name& name) const {
  const auto known = ids.find(name);
  if (known != ids.end()) return known->second;
  return maker_of(name.second) == name.first ? name.second : 0;
}

void Exchange::learn(int32_t id, std::span<const Name> names) {
  for (const Name& name : names) {
    if (id_of(name)) continue;
    std::vector<Name> all = names_of(id);
    all.push_back(name);
    rows[id].names = std::move(all);
    ids.emplace(name, id);
  }
}

void Exchange::adopt(int32_t id, Row known) {
  for (const Name& name : known.names) ids.emplace(name, id);
  rows[id] = std::move(known);
}

const Exchange::Stamp* Exchange::Version::by(uint64_t store) const {
  const auto stamp = std::ranges::find(stamps, store, &Stamp::store);
  return stamp == stamps.end() ? nullptr : &*stamp;
}

bool Exchange::Version::knows(const Version& other) const {
  return std::ranges::all_of(other.stamps, [this](const Stamp& stamp) {
    const Stamp* const known = by(stamp.store);
    return !stamp.stands || (known && known->edit >= stamp.edit);
  });
}

bool Exchange::Version::shares(const Version& other) const {
  return std::ranges::any_of(other.stamps, [this](const Stamp& stamp) { return by(stamp.store); });
}

bool Exchange::Version::has_been_read() const {
  return std::ranges::any_of(stamps, [this](const Stamp& stamp) { return by(~stamp.store); });
}

void Exchange::Version::replace() {
  for (Stamp& stamp : stamps) stamp.stands = false;
}

// What one side has replaced doesn't stand, though the other may not know that yet.
void Exchange::Version::add(const Version& other) {
  for (const Stamp& theirs : other.stamps) {
    const auto ours = std::ranges::find(stamps, theirs.store, &Stamp::store);
    if (ours == stamps.end()) stamps.push_back(theirs);
    else if (ours->edit < theirs.edit) *ours = theirs;
    else if (ours->edit == theirs.edit) ours->stands &= theirs.stands;
  }
}

Exchange::Version Exchange::version(int32_t id, int column) const {
  const auto row = rows.find(id);
  if (row != rows.end()) {
    const auto version = row->second.versions.find(column);
    if (version != row->second.versions.end()) return version->second;
  }
  return {{{names_of(id).front().first, 0, true}}};
}

// The database is one more who sets items, with a number of its own. What a store has set itself and stored, it doesn't
// tell others, since these may have read something newer from the database. But what comes from there now is newer than
// what any store had read before we heard of its row.
void Exchange::set_here(int32_t id, int column, uint64_t edit, bool by_database) {
  Version version = this->version(id, column);
  if (by_database) {
    version.add({{{sender, 0, true}}});  // by which the other number is recognized
    for (const Name& name : names_of(id)) version.add({{{name.first, 0, true}}});
  }
  version.replace();
  version.add({{{by_database ? ~sender : sender, edit, true}}});
  rows[id].versions[column] = std::move(version);
}

Rows::Rows(std::span<const uint16_t> types) : columns_(types.begin(), types.end()) {}

Rows::~Rows() {
  for (const auto& [slot, known] : bookmarks_) {
    if (const Bookmark bookmark = known.lock()) bookmark->rows = nullptr;
  }
}

std::vector<uint16_t> Rows::types() const {
  std::vector<uint16_t> types;
  for (const Column& column : columns_) types.push_back(column.type());
  return types;
}

int32_t Rows::row_of_id(Buffer buffer, int32_t wanted) {
  if (buffer > last_buffer || wanted < 1) return 0;
  // As long as no row has moved, its number is its id.
  if (has(buffer, wanted) && id(slot(buffer, wanted)) == wanted) return wanted;

  // The first searches look at each row. Then a table of all ids is worth its room.
  constexpr int most_without_table = 16;
  if (slots_of_ids_.empty() && id_searches_ < most_without_table) {
    ++id_searches_;
    for (int32_t row = 1; row <= count(buffer); ++row) {
      if (id(slot(buffer, row)) == wanted) return row;
    }
    return 0;
  }
  if (slots_of_ids_.empty()) {
    for (RowSlot slot = 0; slot < slots(); ++slot) {
      if (id(slot)) slots_of_ids_.emplace(id(slot), slot);
    }
  }
  const auto found = slots_of_ids_.find(wanted);
  if (found == slots_of_ids_.end()) return 0;
  const size_t index = buffers_[size_t(buffer)].index_of(found->second);
  return index < list(buffer).size() ? int32_t(index + 1) : 0;  // else the row is in another buffer
}

// ---- Bookmarks

Bookmark Rows::bookmark(RowSlot slot) {
  const auto [first, last] = bookmarks_.equal_range(slot);
  for (auto known = first; known != last; ++known) {
    if (const Bookmark bookmark = known->second.lock()) return bookmark;
  }
  bookmarks_.erase(first, last);
  const auto bookmark = std::make_shared<RowIdentity>(RowIdentity{this, slot});
  bookmarks_.emplace(slot, bookmark);
  records_[slot].bookmarked = true;
  return bookmark;
}

int32_t Rows::row_of(const Bookmark& bookmark, Buffer buffer, int32_t likely) {
  if (!bookmark || bookmark->rows != this || bookmark->slot == no_slot) return 0;
  if (has(buffer, likely) && slot(buffer, likely) == bookmark->slot) return likely;
  return row_of_id(buffer, id(bookmark->slot));
}

// The row is about to go. If it is stored in the database, it may be fetched anew, and has the same key then. Where all
// rows go, a script may also fill in the same ones again.
void Rows::lift(RowSlot slot, bool with_all) {
  std::vector<Kept> key;
  const bool was_new = is_new(status(slot));
  if ((!was_new || with_all) && !users.empty()) {
    for (const int column : users.front()->key_columns())
      key.emplace_back(was_new ? get(slot, column) : original(slot, column));
  }
  if (std::ranges::any_of(key, &Kept::null)) key.clear();
  const auto [first, last] = bookmarks_.equal_range(slot);
  for (auto known = first; known != last; ++known) {
    const Bookmark bookmark = known->second.lock();
    if (!bookmark) continue;
    bookmark->slot = no_slot;
    bookmark->key = key;
    bookmark->was_new = was_new;
    if (key.empty()) continue;
    const bool is_full = lifted_.size() == lifted_.capacity();
    if (is_full) std::erase_if(lifted_, [](const auto& other) { return other.expired(); });
    lifted_.push_back(bookmark);
  }
  bookmarks_.erase(first, last);
}

void Rows::return_bookmarks() {
  if (users.empty()) return;  // a script has given the store other rows meanwhile
  const std::vector<int> columns = users.front()->key_columns();
  const auto search_key = [&](const auto& value_of) {
    SearchKey all = key_of(value_of(0));
    for (size_t i = 1; i < columns.size(); ++i) all = joined_key(all, key_of(value_of(i)));
    return all;
  };
  std::unordered_multimap<SearchKey, Bookmark> lifted;
  for (const auto& known : lifted_) {
    const Bookmark bookmark = known.lock();
    if (!bookmark || bookmark->key.size() != columns.size()) continue;
    lifted.emplace(search_key([&](size_t i) -> Value { return bookmark->key[i]; }), bookmark);
  }
  if (lifted.empty()) return;
  for (RowSlot slot = 0; slot < slots(); ++slot) {
    if (!id(slot)) continue;
    const auto value_of = [&](size_t i) { return get(slot, columns[i]); };
    const auto [first, last] = lifted.equal_range(search_key(value_of));
    for (auto found = first; found != last; ++found) {
      RowIdentity& row = *found->second;
      const bool is_other = row.was_new && !is_new(status(slot));
      bool has_key = row.slot == no_slot && !is_other;  // else another row with this key has the bookmark already
      for (size_t i = 0; has_key && i < columns.size(); ++i) has_key = same(row.key[i], value_of(i));
      if (!has_key) continue;
      row.slot = slot;
      row.key.clear();
      bookmarks_.emplace(slot, found->second);
      records_[slot].bookmarked = true;
    }
  }
  std::erase_if(lifted_, [](const auto& known) {
    const Bookmark bookmark = known.lock();
    return !bookmark || bookmark->slot != no_slot;
  });
}

// ---- Searching

void Rows::note_search(KeyColumns columns, int32_t looked_at) {
  Searched* known = searched(columns);
  if (!known) {
    constexpr size_t most = 16;  // each index costs time when an item changes; indexes still in use are soon made again
    if (searched_.size() == most) searched_.clear();
    SlotList& order = buffers_[size_t(Buffer::primary)];  // tells the index which of its rows comes first
    searched_.push_back({columns, KeyIndex(order)});
    known = &searched_.back();
  }
  known->looked_at += looked_at;
}

const KeyIndex* Rows::keys(KeyColumns columns) try {
  Searched* const known = searched(columns);
  if (!known) return nullptr;
  // Making an index takes as long as looking at each row some 16 times.
  constexpr int worth = 16;
  const int32_t rows = count(Buffer::primary);
  if (!known->indexed && known->looked_at < int64_t(rows) * worth) return nullptr;
  for (; known->indexed < rows; ++known->indexed) {
    const RowSlot slot = this->slot(Buffer::primary, known->indexed + 1);
    known->index.add(key_at(slot, columns), slot);
  }
  return &known->index;
} catch (const std::bad_alloc&) {
  searched_.clear();  // searches can do without an index
  return nullptr;
}

// When memory runs out, some indexes may have missed the change, so all are given up. They can be made again.
template <class ChangeOne>
void Rows::change_indexes(const ChangeOne& change) try {
  for (Searched& known : searched_) {
    if (known.indexed) change(known);
  }
} catch (const std::bad_alloc&) {
  searched_.clear();
}

// An index has the first `indexed` rows. If the new ones lie after these, keys() adds them when it is next called.
void Rows::add_to_indexes(int32_t before, std::span<const RowSlot> slots) {
  change_indexes([&](Searched& known) {
    if (before > known.indexed) return;
    for (const RowSlot slot : slots) known.index.add(key_at(slot, known.columns), slot);
    known.indexed += int32_t(slots.size());
  });
}

void Rows::take_from_indexes(int32_t first, std::span<const RowSlot> slots) {
  change_indexes([&](Searched& known) {
    if (first > known.indexed) return;
    const size_t count = std::min(size_t(known.indexed - first + 1), slots.size());  // the index may end among them
    for (const RowSlot slot : slots.first(count)) known.index.remove(key_at(slot, known.columns), slot);
    known.indexed -= int32_t(count);
  });
}

void Rows::change_in_indexes(RowSlot slot, int column, const Value& before, int32_t row) {
  if (!row) return forget_searches(column);  // nobody knows whether an index has the row
  change_indexes([&](Searched& known) {
    if (row > known.indexed || !known.columns.has(column)) return;
    const SearchKey old = known.columns.key([&](int each) { return each == column ? before : get(slot, each); });
    const SearchKey now = key_at(slot, known.columns);
    if (old == now) return;
    known.index.remove(old, slot);
    known.index.add(now, slot);
  });
}

// ---- Making and moving rows

RowSlot Rows::make(Status status) {
  RowSlot slot = slots();
  if (free_.empty()) {
    if (slot == INT32_MAX) throw std::length_error("too many rows");
    if (slot % 1024 == 0) {  // columns grow by 1024 cells at a time
      for (Column& column : columns_) column.reserve(slot + 1);
    }
    records_.emplace_back();
  } else {
    slot = free_.back();
    free_.pop_back();
  }
  records_[slot].status = status;
  records_[slot].inserted = is_new(status);
  note_edit(slot);
  return slot;
}

void Rows::set_id(RowSlot slot, int32_t id) {
  records_[slot].id = id;
  if (!slots_of_ids_.empty()) slots_of_ids_.emplace(id, slot);
  last_id_ = std::max(last_id_, id);
}

int32_t Rows::next_id() {
  if (last_id_ == INT32_MAX) throw std::length_error("the row ids are used up");
  return ++last_id_;
}

void Rows::reserve_ids(int32_t last) { last_id_ = std::max(last_id_, last); }

void Rows::give_id(RowSlot slot) {
  if (!records_[slot].id) set_id(slot, next_id());
}

// Other stores that exchange changes are to hear of a deletion, even if the row had come back from an earlier one.
void Rows::put(Buffer buffer, int32_t before, std::span<const RowSlot> slots) {
  if (slots.empty()) return;
  if (!has(buffer, before)) before = count(buffer) + 1;
  for (const RowSlot slot : slots) {
    give_id(slot);
    if (buffer != Buffer::deleted) continue;
    note_setting(slot, Exchange::there);
    note_edit(slot);
  }
  buffers_[size_t(buffer)].insert(size_t(before - 1), slots);
  if (buffer != Buffer::primary) return;
  add_to_indexes(before, slots);
  tell({Change::inserted, before, int32_t(slots.size())});
}

void Rows::append_quietly(Buffer buffer, RowSlot slot) {
  give_id(slot);
  buffers_[size_t(buffer)].insert(list(buffer).size(), {&slot, 1});
}

std::vector<RowSlot> Rows::take(Buffer buffer, int32_t first, int32_t last) {
  std::vector<RowSlot> slots = list(buffer).part(size_t(first - 1), size_t(last - first + 1));
  take_out(buffer, first, slots);
  return slots;
}

// Rows that are no longer deleted are noted for an exchange of changes.
void Rows::take_out(Buffer buffer, int32_t first, std::span<const RowSlot> slots) {
  if (buffer == Buffer::primary) take_from_indexes(first, slots);
  if (buffer == Buffer::deleted) {
    for (const RowSlot slot : slots) {
      if (!exchange.is_shared(id(slot))) continue;
      note_setting(slot, Exchange::there);
      Exchange::Row& known = exchange.rows[id(slot)];
      known.told = known.pending = true;
      note_edit(slot);
    }
  }
  buffers_[size_t(buffer)].erase(size_t(first - 1), slots.size());
  if (buffer == Buffer::primary) tell({Change::removed, first, int32_t(slots.size())});
}

// An item gets another value, or the row comes or goes. Until others have the row, nobody needs to know.
void Rows::note_setting(RowSlot slot, int column, bool by_database) {
  if (exchange.is_shared(id(slot))) exchange.set_here(id(slot), column, ++edits_, by_database);
}

// Other stores may have the row as a new one, and would still insert it into the database.
void Rows::note_deletion(RowSlot slot) {
  Exchange::Row& known = exchange.rows[id(slot)];
  known.stored = !is_new(status(slot));
  known.deleted = ++edits_;
}

// A new row is deleted by this. One that is stored is only taken out of this store.
void Rows::drop(std::span<const RowSlot> slots) {
  for (const RowSlot slot : slots) {
    if (!is_new(status(slot)) || !exchange.is_shared(id(slot))) continue;
    note_setting(slot, Exchange::there);
    note_deletion(slot);
    exchange.rows[id(slot)].pending = true;
  }
  forget(slots);
}

void Rows::forget(std::span<const RowSlot> slots) {
  for (const RowSlot slot : slots) {
    if (records_[slot].bookmarked) lift(slot, /*with_all=*/false);
    for (Column& column : columns_) column.set(slot, {});
    forget_originals(slot);
    slots_of_ids_.erase(id(slot));
    records_[slot] = {};
    free_.push_back(slot);
  }
  if (holds_) return;  // whoever holds the rows may have texts in hand
  for (Column& column : columns_) column.tidy();
}

void Rows::remove(Buffer buffer, int32_t row) {
  const RowSlot taken = slot(buffer, row);
  take_out(buffer, row, {&taken, 1});
  select(taken, false);
  note_edit(taken);
  if (is_new(status(taken))) drop({&taken, 1});
  else put(Buffer::deleted, /*before=*/0, {&taken, 1});
}

void Rows::arrange(std::vector<RowSlot> primary, std::vector<RowSlot> filtered) {
  buffers_[size_t(Buffer::primary)].assign(std::move(primary));
  buffers_[size_t(Buffer::filtered)].assign(std::move(filtered));
  searched_.clear();
  id_searches_ = 0;  // each store now looks for its current row, which alone isn't worth a table of ids
  tell({Change::rows});
}

void Rows::clear() {
  while (!bookmarks_.empty()) lift(bookmarks_.begin()->first, /*with_all=*/true);
  for (Column& column : columns_) column = Column(column.type());
  records_ = std::vector<Record>();
  free_ = std::vector<RowSlot>();
  originals_.clear();
  searched_.clear();
  slots_of_ids_.clear();
  for (SlotList& buffer : buffers_) buffer = {};
  last_id_ = 0;
  exchange = {};  // with another number, since ids begin anew
  tell({Change::rows});
}

// ---- Items

Value Rows::original(RowSlot slot, int column) const {
  if (!changed(slot, column)) return get(slot, column);
  const auto all = originals_.find(slot);
  if (all == originals_.end()) return {};
  const auto found = std::ranges::find(all->second, column, &Original::column);
  return found == all->second.end() ? Value() : Value(found->value);
}

void Rows::prefetch(RowSlot slot) const {
  for (const Column& column : columns_) column.prefetch(slot);
}

// The journal and the exchange note a change before anything is different.
void Rows::set(RowSlot slot, int column, const Value& value, int32_t row) {
  const Value before = get(slot, column);
  if (same(before, value)) return;
  if (journal) journal->push_back({slot, column, before});
  note_setting(slot, column);
  columns_[size_t(column)].set(slot, value);  // before marking, which moves originals: the value may be an original
  if (!searched_.empty()) change_in_indexes(slot, column, before, row);
  mark_changed(slot, column, before);
  if (!holds_) columns_[size_t(column)].tidy();
  tell({Change::item, row, 1, column + 1});
}

// Others learn what the database has made of a value. A key or default that completes a new row replaces nothing that
// anybody has set.
void Rows::fill_from_database(RowSlot slot, int column, const Value& value) {
  const bool completes = is_new(status(slot)) && is_null(get(slot, column));
  if (!completes && !same(get(slot, column), value)) {
    note_setting(slot, column, /*by_database=*/true);
    tell_other_stores(slot);
  }
  fill(slot, column, value);
}

void Rows::forget_originals(RowSlot slot) {
  if (!records_[slot].has_marks) return;
  originals_.erase(slot);
  for (Column& column : columns_) column.mark(slot, false);
  records_[slot].has_marks = false;
}

// Those that have the row lack something of it, perhaps that it is stored by now: they would store it again.
void Rows::tell_other_stores(RowSlot slot) {
  if (!exchange.is_shared(id(slot))) return;
  exchange.rows[id(slot)].told = true;
  note_edit(slot);
}

void Rows::set_status(RowSlot slot, Status status) {
  if (is_new(this->status(slot)) && !is_new(status)) tell_other_stores(slot);
  records_[slot].status = status;
  if (is_changed(status)) note_edit(slot);
  else forget_originals(slot);
}

void Rows::mark_changed(RowSlot slot, int column, const Value& original) {
  if (!changed(slot, column)) {
    if (!is_null(original)) originals_[slot].push_back({column, original});
    columns_[size_t(column)].mark(slot, true);
  }
  note_change(slot);
}

void Rows::mark_unchanged(RowSlot slot, int column) {
  if (!changed(slot, column)) return;
  columns_[size_t(column)].mark(slot, false);
  const auto all = originals_.find(slot);
  if (all == originals_.end()) return;
  std::erase_if(all->second, [&](const Original& original) { return original.column == column; });
}

// A new row in which nothing was set wasn't inserted, and stays new.
void Rows::reset_statuses() {
  const std::vector<RowSlot> deleted = list(Buffer::deleted).all();
  buffers_[size_t(Buffer::deleted)] = {};
  for (const RowSlot slot : deleted) {
    const auto known = exchange.rows.find(id(slot));
    const bool is_new_elsewhere = known != exchange.rows.end() && (known->second.told || is_new(status(slot)));
    if (is_new_elsewhere) note_deletion(slot);
  }
  if (!deleted.empty()) forget(deleted);
  for (RowSlot slot = 0; slot < slots(); ++slot) {
    Record& record = records_[slot];
    if (record.status == Status::new_changed) tell_other_stores(slot);
    if (is_changed(record.status)) record.status = Status::unchanged;
    record.has_marks = false;
  }
  originals_.clear();
  for (Column& column : columns_) column.remove_marks();
  for (auto& [id, known] : exchange.rows) known.pending = false;
  tell({Change::rows});
}

void Rows::tell(const Change& change) {
  for (RowsUser* user : users) user->rows_changed(change);
}

}  // namespace kx::ravelin
