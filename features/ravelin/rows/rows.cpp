// The buffers of rows, and the statuses of rows and items.
#include "features/ravelin/rows/rows.h"

#include <sys/random.h>

#include <stdexcept>

namespace kx::ravelin {

Exchange::Exchange() {
  while (getrandom(&sender, sizeof sender, 0) != sizeof sender) {}
  sender |= 1;  // never 0: as an item's author, that says that the item was set here
}

// Our own name for a row is its id.
int32_t Exchange::id_of(const Name& name) const {
  const auto found = known.find(name);
  if (found != known.end()) return found->second;
  return name.first == sender ? name.second : 0;
}

// From now on the name stands for our row with this id. If it stood for another row, that loses the name.
void Exchange::learn(const Name& name, int32_t id) {
  if (name == Name{sender, id}) return;
  const auto [entry, is_new] = known.try_emplace(name, id);
  if (!is_new) {
    int32_t& named_id = entry->second;
    if (named_id == id) return;
    const auto [begin, end] = names.equal_range(named_id);
    names.erase(std::ranges::find(begin, end, name, [](const auto& known_name) { return known_name.second; }));
    named_id = id;
  }
  names.emplace(id, name);
}

// A draft of which ever more clients get the state, and which nobody stores, mustn't collect names without end.
void Exchange::learn_from_state(uint64_t state, int32_t id) {
  constexpr int most_states = 100;
  const auto is_of_state = [](const auto& name) { return name.second.first % 2 == 0; };  // senders have odd numbers
  const auto [begin, end] = names.equal_range(id);
  if (std::count_if(begin, end, is_of_state) >= most_states) {
    const auto oldest = std::find_if(begin, end, is_of_state);
    known.erase(oldest->second);
    names.erase(oldest);
  }
  learn({state & ~uint64_t(1), id}, id);
}

uint64_t Exchange::author_of(int32_t id, int column) const {
  auto author = authors.find({id, column});
  if (author == authors.end()) author = authors.find({id, whole_row});
  if (author != authors.end()) return author->second;
  return of_state_rows.contains(id) ? of_state : 0;
}

void Exchange::note_own_value(int32_t id, int column, const Value& before) {
  if (const uint64_t author = author_of(id, column)) overtaken[{id, column}][author] = before;
  authors[{id, column}] = 0;
}

Rows::Rows(std::span<const uint16_t> types) : columns_(types.begin(), types.end()) {}

Rows::~Rows() {
  each_bookmark([](const Bookmark& bookmark) { bookmark->rows = nullptr; });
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

template <class Visit>
void Rows::each_bookmark(const Visit& visit) {
  for (const std::weak_ptr<RowIdentity>& known : bookmarks_) {
    if (const Bookmark bookmark = known.lock()) visit(bookmark);
  }
}

Bookmark Rows::bookmark(RowSlot slot) {
  const bool is_full = bookmarks_.size() == bookmarks_.capacity();
  if (is_full) std::erase_if(bookmarks_, [](const auto& known) { return known.expired(); });
  const auto bookmark = std::make_shared<RowIdentity>(RowIdentity{this, slot});
  bookmarks_.push_back(bookmark);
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
void Rows::lift(RowIdentity& row, bool with_all) {
  row.was_new = is_new(status(row.slot));
  if ((!row.was_new || with_all) && !users.empty()) {
    for (const int column : users.front()->key_columns())
      row.key.emplace_back(row.was_new ? get(row.slot, column) : original(row.slot, column));
  }
  if (std::ranges::any_of(row.key, &Kept::null)) row.key.clear();
  row.slot = no_slot;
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
  each_bookmark([&](const Bookmark& bookmark) {
    const std::vector<Kept>& key = bookmark->key;
    if (key.empty() || key.size() != columns.size()) return;
    lifted.emplace(search_key([&](size_t i) -> Value { return key[i]; }), bookmark);
  });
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
      records_[slot].bookmarked = true;
    }
  }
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

// An index has the first `indexed` rows. If the new ones lie behind these, keys() adds them when it is next called.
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
  note_edit(slot);
  return slot;
}

void Rows::set_id(RowSlot slot, int32_t id) {
  records_[slot].id = id;
  if (!slots_of_ids_.empty()) slots_of_ids_.emplace(id, slot);
  last_id_ = std::max(last_id_, id);
}

void Rows::give_id(RowSlot slot) {
  if (records_[slot].id) return;
  if (last_id_ == INT32_MAX) throw std::length_error("the row ids are used up");
  set_id(slot, last_id_ + 1);
}

// Other stores that exchange changes are to hear of a deletion, even if the row had come back from an earlier one.
void Rows::put(Buffer buffer, int32_t before, std::span<const RowSlot> slots) {
  if (slots.empty()) return;
  if (!has(buffer, before)) before = count(buffer) + 1;
  for (const RowSlot slot : slots) {
    give_id(slot);
    if (buffer == Buffer::deleted) {
      exchange.restored.erase(id(slot));
      note_edit(slot);
    }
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
      exchange.authors.erase({id(slot), Exchange::deletion});
      if (!exchange.is_shared(id(slot))) continue;
      if (!is_new(status(slot))) exchange.restored.insert(id(slot));
      note_edit(slot);
    }
  }
  buffers_[size_t(buffer)].erase(size_t(first - 1), slots.size());
  if (buffer == Buffer::primary) tell({Change::removed, first, int32_t(slots.size())});
}

// The row is about to be dropped. Other stores may have it as a new row, and would still insert it into the database:
// so it is noted for them, with its last values.
void Rows::withdraw(RowSlot slot) {
  const bool was_stored = exchange.stored.erase(id(slot));
  const bool is_new_elsewhere = exchange.is_shared(id(slot)) && (was_stored || is_new(status(slot)));
  if (is_new_elsewhere) {
    std::vector<Kept> values;
    for (const Column& column : columns_) values.emplace_back(column.get(slot));
    ++edits_;
    exchange.withdrawn[id(slot)] = {edits_, std::move(values)};
  }
  exchange.restored.erase(id(slot));
}

void Rows::drop(std::span<const RowSlot> slots) {
  for (const RowSlot slot : slots) {
    if (exchange.has_begun()) withdraw(slot);
    if (records_[slot].bookmarked) {
      each_bookmark([&](const Bookmark& bookmark) {
        if (bookmark->slot == slot) lift(*bookmark, /*with_all=*/false);
      });
    }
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
  each_bookmark([this](const Bookmark& bookmark) {
    if (bookmark->slot != no_slot) lift(*bookmark, /*with_all=*/true);
  });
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
  if (exchange.has_authors()) exchange.note_own_value(id(slot), column, before);
  // This is noted, so that a null which another store has had all along isn't taken for this null.
  if (is_null(value) && exchange.is_shared(id(slot))) exchange.emptied.emplace(id(slot), column);
  columns_[size_t(column)].set(slot, value);  // before marking, which moves originals: the value may be an original
  if (!searched_.empty()) change_in_indexes(slot, column, before, row);
  mark_changed(slot, column, before);
  if (!holds_) columns_[size_t(column)].tidy();
  tell({Change::item, row, 1, column + 1});
}

// If the database has made something else of a value, no sender is its author any more. A key or default that completes
// a new row replaces nothing that anybody has set.
void Rows::fill_from_database(RowSlot slot, int column, const Value& value) {
  const bool completes = is_new(status(slot)) && !changed(slot, column);
  const bool has_authors = exchange.has_authors();
  if (has_authors && !completes && !same(get(slot, column), value)) {
    exchange.note_own_value(id(slot), column, get(slot, column));
    note_edit(slot);  // the others are to learn of it
  }
  fill(slot, column, value);
}

void Rows::forget_originals(RowSlot slot) {
  if (!records_[slot].has_marks) return;
  originals_.erase(slot);
  for (Column& column : columns_) column.mark(slot, false);
  records_[slot].has_marks = false;
}

// The row is stored by now. Other stores that have it as a new one would store it again, so they are to learn of it.
void Rows::note_storing(RowSlot slot) {
  if (!exchange.is_shared(id(slot))) return;
  exchange.stored.insert(id(slot));
  note_edit(slot);
}

void Rows::set_status(RowSlot slot, Status status) {
  if (is_new(this->status(slot)) && !is_new(status)) note_storing(slot);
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
  if (!deleted.empty()) drop(deleted);
  for (RowSlot slot = 0; slot < slots(); ++slot) {
    Record& record = records_[slot];
    if (record.status == Status::new_changed) note_storing(slot);
    if (is_changed(record.status)) record.status = Status::unchanged;
    record.has_marks = false;
  }
  originals_.clear();
  for (Column& column : columns_) column.remove_marks();
  exchange.settled = edits_;
  tell({Change::rows});
}

void Rows::tell(const Change& change) {
  for (RowsUser* user : users) user->rows_changed(change);
}

}  // namespace kx::ravelin
