// Sends the changes of one data store to another, which applies them as if they had been typed there. Each store has a
// number, and an id for each of its rows. The two together are a name of the row. Stores remember the names that other
// stores have for their rows. By such a name the receiver finds its own row for one that was sent, or else by the key.
// If both sides have changed the same item, that is a conflict. What a store remembers of all this is in `Exchange`
// (rows/rows.h).
#include <algorithm>
#include <unordered_set>

#include "features/ravelin/state/state.h"

namespace kx::ravelin {
namespace {

// Marks that are sent with a row. `deleted`: the sender has deleted or dropped the row. `settled`: an update has since
// written the sender's change to the database. So the change only matters to a receiver who still takes the row for
// new.
struct Told {
  static constexpr uint8_t deleted = 1;
  static constexpr uint8_t settled = 2;
  static constexpr uint8_t reads_answers = 4;  // the sender can read BlobKind::answers; older ones pass over this mark
};

// Whether the row has a key that the database has given it. If so, the row is stored there.
template <class GetValue>
bool has_given_key(std::span<const Field> columns, GetValue&& value_of) {
  for (size_t column = 0; column < columns.size(); ++column) {
    const bool is_given = columns[column].key && columns[column].automatic;
    if (is_given && !is_null(value_of(column))) return true;
  }
  return false;
}

// ---- Sending. `out.number(edit, 8)` writes a number with 8 bytes, and `in.number(8)` reads it.

// One row of which other stores are told.
struct Telling {
  uint8_t told;   // marks of Told
  uint64_t edit;  // the number of its last edit
  int32_t id;
  RowSlot slot = no_slot;
  const std::vector<Kept>* values = nullptr;  // of a row that has no slot any more
};

// Whether the row has other values by now than some that came from other stores.
bool has_answers(const Rows& rows, RowSlot slot) {
  const auto& overtaken = rows.exchange.overtaken;
  const int32_t id = rows.id(slot);
  for (auto item = overtaken.lower_bound({id, 0}); item != overtaken.end() && item->first.first == id; ++item) {
    const Value ours = rows.get(slot, item->first.second);
    const auto is_another = [&](const auto& theirs) { return !same(theirs.second, ours); };
    if (std::ranges::any_of(item->second, is_another)) return true;
  }
  return false;
}

// Other stores are told of rows that `update` would write, and of rows that they may still take for new or deleted.
// Answers the marks to send with the row, or nothing if other stores needn't hear of it.
std::optional<uint8_t> what_to_tell(Store& store, Buffer buffer, RowSlot slot) {
  const Rows& rows = store.rows();
  const Exchange& exchange = rows.exchange;
  const int32_t id = rows.id(slot);
  const Status status = rows.status(slot);
  if (buffer == Buffer::deleted) {
    if (is_new(status) && !exchange.is_shared(id)) return {};  // nobody else has ever had the row
    return Told::deleted;
  }
  if (is_changed(status)) return 0;      // no mark is needed
  if (exchange.restored.contains(id)) {  // the row was deleted and came back
    // Edits up to `settled` are in the database.
    const bool is_settled = rows.last_edit(slot) <= exchange.settled;
    return is_settled ? Told::settled : 0;
  }
  const auto value_of = [&](size_t column) { return rows.get(slot, int(column)); };
  // An update has stored this new row since. Stores that still have it as new learn its key, and don't store it again.
  if (exchange.stored.contains(id) && has_given_key(store.definition().columns(), value_of)) return Told::settled;
  if (has_answers(rows, slot)) return Told::settled;
  return {};
}

// `arrived` is the last edit that the receiver knows.
std::vector<Telling> all_to_tell(Store& store, uint64_t arrived) {
  const Rows& rows = store.rows();
  std::vector<Telling> all;
  for (const Buffer buffer : {Buffer::deleted, Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows.count(buffer); ++row) {
      const RowSlot slot = rows.slot(buffer, row);
      if (rows.last_edit(slot) <= arrived) continue;
      if (const auto told = what_to_tell(store, buffer, slot))
        all.push_back({*told, rows.last_edit(slot), rows.id(slot), slot});
    }
  }
  for (const auto& [id, row] : rows.exchange.withdrawn) {
    if (row.edit <= arrived) continue;
    const bool is_settled = row.edit <= rows.exchange.settled;
    const uint8_t told = is_settled ? Told::deleted | Told::settled : Told::deleted;
    all.push_back({told, row.edit, id, no_slot, &row.values});
  }
  return all;
}

void write_names(BlobWriter& out, const Exchange& exchange, int32_t id) {
  const auto [first, last] = exchange.names.equal_range(id);
  out.number(uint64_t(std::distance(first, last)), 4);
  for (auto name = first; name != last; ++name) {
    const auto& [store, row] = name->second;
    out.number(store, 8);
    out.number(uint64_t(row), 4);
  }
}

// The cookie tells for each sender up to which edit its changes have arrived. The answer is 0 if none have.
uint64_t arrived_from(db::Bytes cookie, uint64_t sender) {
  if (cookie.empty()) return 0;
  BlobReader in(cookie, BlobKind::cookie);
  uint64_t arrived = 0;
  for (size_t left = in.count(/*least_bytes_each=*/16); left; --left) {
    const uint64_t who = in.number(8);
    const uint64_t edits = in.number(8);
    if (who == sender) arrived = edits;
  }
  in.finish();
  return arrived;
}

// ---- Receiving

// A row as it has arrived, and what is found out about our own row for it.
struct Sent {
  bool deleted;
  bool settled;
  uint64_t edit;
  std::vector<Exchange::Name> names;  // the sender's own name for the row comes first
  RowImage row;
  RowSlot target = no_slot;  // our row; no_slot: we don't have it
  int32_t restores = 0;      // the number of our row in the buffer `deleted` that comes back; 0: none does
  bool was_here = false;     // we had the row, and it is gone by our own doing
};

class Merge {
 public:
  explicit Merge(Store& store) : store_(store), rows_(store.rows()), exchange_(rows_.exchange) {}
  bool read(db::Bytes);
  int32_t apply(bool skip_conflicts);

 private:
  void index_rows();
  template <class Original>
  std::u16string key_of(Original&&) const;
  void find_target(Sent&);
  bool brings_key(const Sent&) const;
  bool answers(const Sent&, size_t column) const;
  bool matters(const Sent&) const;
  bool wants(const Sent& sent, size_t column) const;
  bool by_sender(RowSlot, size_t column) const;
  bool is_untouched(RowSlot, size_t column) const;
  bool knows_ours(const Sent&, size_t column) const;
  bool was_emptied(const Sent&, size_t column) const;
  bool is_outdated(const Sent&, size_t column) const;
  bool conflicts(const Sent&) const;
  void take_key(const Sent&);
  void set_items(const Sent&);
  void remove(const std::unordered_set<RowSlot>&);

  Store& store_;
  Rows& rows_;
  Exchange& exchange_;
  const std::span<const Field> columns_ = store_.definition().columns();
  uint64_t sender_ = 0;
  uint64_t edits_ = 0;  // how many edits the sender had made by then
  std::vector<Sent> sent_;
  std::unordered_map<int32_t, RowSlot> by_id_;
  std::multimap<std::u16string, RowSlot> by_key_;  // our rows that no row from the sender has claimed yet
};

// Takes only the rows that are news to us.
bool Merge::read(db::Bytes bytes) {
  const bool has_names = !BlobReader::is_kind(bytes, BlobKind::older_changes);
  BlobKind kind = has_names ? BlobKind::changes : BlobKind::older_changes;
  if (BlobReader::is_kind(bytes, BlobKind::answers)) kind = BlobKind::answers;
  BlobReader in(bytes, kind);
  sender_ = in.number(8);
  edits_ = in.number(8);
  in.expect(sender_);
  std::vector<uint16_t> types(in.count(/*least_bytes_each=*/2));
  for (uint16_t& type : types) type = uint16_t(in.number(2));
  if (types != rows_.types()) return store_.fail(u"the columns have other types");
  const auto known = exchange_.arrived.find(sender_);  // up to which edit we have its changes
  std::unordered_set<int32_t> ids;
  for (size_t left = in.count(/*least_bytes_each=*/14); left; --left) {
    const uint64_t told = in.number(1);
    if (!(told & Told::reads_answers)) exchange_.has_older_partners = true;
    const uint64_t edit = in.number(8);
    std::vector<Exchange::Name> names(has_names ? in.count(/*least_bytes_each=*/12) : 0);
    for (auto& [store, id] : names) {
      store = in.number(8);
      id = int32_t(in.number(4));
      in.expect(id > 0);
    }
    Sent sent{bool(told & Told::deleted), bool(told & Told::settled), edit, std::move(names), RowImage(in, columns_)};
    sent.names.insert(sent.names.begin(), {sender_, sent.row.id});
    const bool comes_once = ids.insert(sent.row.id).second;
    const bool has_reason = sent.deleted || sent.settled || is_changed(sent.row.status);
    in.expect(comes_once && has_reason);
    const bool is_news = known == exchange_.arrived.end() || sent.edit > known->second;
    if (is_news) sent_.push_back(std::move(sent));
  }
  in.finish();
  return true;
}

// The text by which a row is found in another store. It is made of the key columns; without any, of all columns. The
// text is empty for a row that still waits for its key.
template <class Original>
std::u16string Merge::key_of(Original&& original) const {
  const bool has_key = std::ranges::any_of(columns_, &Field::key);
  std::u16string key;
  for (size_t index = 0; index < columns_.size(); ++index) {
    const bool counts = has_key ? columns_[index].key : columns_[index].type != type_blob;
    if (!counts) continue;
    const Value value = original(index);
    if (has_key && is_null(value)) return {};
    const std::u16string text = equality_text(value, columns_[index].type);
    // The lengths tell where each text ends, or "a" and "bc" would give the same key as "ab" and "c".
    key += is_null(value) ? u"-" : format_text(u"%d:%s", text.size(), text);
  }
  return key;
}

void Merge::index_rows() {
  for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows_.count(buffer); ++row) {
      const RowSlot slot = rows_.slot(buffer, row);
      by_id_.emplace(rows_.id(slot), slot);
      if (is_new(rows_.status(slot))) continue;
      const auto original = [&](size_t column) { return rows_.original(slot, int(column)); };
      by_key_.emplace(key_of(original), slot);
    }
  }
}

// Any name that the row has had in an exchange will do, even if its key has changed since. Only a row without a known
// name is found by its key.
void Merge::find_target(Sent& sent) {
  int32_t id = 0;  // our id for the row, even if our row has gone
  for (const Exchange::Name& name : sent.names) {
    if (const int32_t known = exchange_.id_of(name)) id = known;
    const auto there = by_id_.find(id);
    if (there != by_id_.end()) {
      sent.target = there->second;
      return;
    }
  }
  if (!id) {
    if (is_new(sent.row.status)) return;
    const std::u16string key = key_of([&](size_t i) { return sent.row.original(i); });
    if (key.empty()) return;
    const auto there = by_key_.lower_bound(key);
    if (there != by_key_.end() && there->first == key) {
      sent.target = there->second;
      by_key_.erase(there);
    }
    return;
  }
  // We had the row, and it has gone. It comes back only if this sender had deleted it. `authors` tells that: a deletion
  // is noted there under a column of its own, `Exchange::deletion`.
  const auto by = exchange_.authors.find({id, Exchange::deletion});
  const bool sender_deleted_it = by != exchange_.authors.end() && by->second == sender_;
  sent.was_here = !sender_deleted_it;
  if (sent.deleted || !sender_deleted_it) return;
  sent.restores = rows_.row_of_id(Buffer::deleted, id);
  if (sent.restores) sent.target = rows_.slot(Buffer::deleted, sent.restores);
}

// Whether the sender knows that the row is stored by now, and we don't.
bool Merge::brings_key(const Sent& sent) const {
  if (sent.target == no_slot || is_new(sent.row.status)) return false;
  const bool has_key = has_given_key(columns_, [&](size_t column) { return rows_.get(sent.target, int(column)); });
  if (has_key && !is_new(rows_.status(sent.target))) return false;
  return has_given_key(columns_, [&](size_t column) { return sent.row.original(column); });
}

// Whether the sender has got our value, or has given it to us, and made another one of it.
bool Merge::answers(const Sent& sent, size_t column) const {
  const std::vector<Kept>& overtaken = sent.row.overtaken[column];
  if (sent.target == no_slot || overtaken.empty()) return false;
  const Value ours = rows_.get(sent.target, int(column));
  if (same(sent.row.values[column], ours)) return false;
  const auto is_ours = [&](const Kept& value) { return same(value, ours); };
  return by_sender(sent.target, column) || std::ranges::any_of(overtaken, is_ours);
}

// Whether there is anything to do for the row. A settled row only matters if ours is still as it was before the update.
bool Merge::matters(const Sent& sent) const {
  if (!sent.settled || sent.restores) return true;
  const bool is_new_here = sent.target != no_slot && is_new(rows_.status(sent.target));
  if (sent.deleted) return is_new_here;
  if (brings_key(sent)) return true;
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (answers(sent, column)) return true;
  }
  return false;
}

// Whether the sender has set the item, so that an UPDATE or INSERT would name it, or has named it since. A key that the
// database has given to a new row doesn't count, since a rollback may take it back.
bool Merge::wants(const Sent& sent, size_t column) const {
  if (sent.row.originals[column] || answers(sent, column)) return true;
  const bool has_value = !is_null(sent.row.values[column]) && !columns_[column].automatic;
  return is_new(sent.row.status) && has_value;
}

// Whether our item still has the value that the sender has set there earlier.
bool Merge::by_sender(RowSlot slot, size_t column) const {
  const uint64_t author = exchange_.author_of(rows_.id(slot), int(column));
  return author == sender_ || author == Exchange::of_state;
}

// Whether nobody has put anything into the item yet.
bool Merge::is_untouched(RowSlot slot, size_t column) const {
  const bool awaits_key = columns_[column].automatic && is_null(rows_.get(slot, int(column)));
  if (awaits_key) return true;
  return is_new(rows_.status(slot)) && !rows_.changed(slot, int(column));
}

// Whether our item of a new row was set to null after the sender had got the row.
bool Merge::was_emptied(const Sent& sent, size_t column) const {
  const bool null = is_null(rows_.get(sent.target, int(column)));
  return null && is_new(sent.row.status) && exchange_.emptied.contains({rows_.id(sent.target), int(column)});
}

// Whether the sender has seen our value: it has the same value now, or had it earlier. All items of a new row were null
// originally. So if our item was emptied later, a null in the sender's original doesn't show that the sender knows of
// it.
bool Merge::knows_ours(const Sent& sent, size_t column) const {
  const Value ours = rows_.get(sent.target, int(column));
  if (same(ours, sent.row.values[column]) || answers(sent, column)) return true;
  return !was_emptied(sent, column) && same(ours, sent.row.original(column));
}

// Whether the sender's value was here already, and ours is the newer one: it came from here, or we have replaced it.
bool Merge::is_outdated(const Sent& sent, size_t column) const {
  if (sent.target == no_slot || is_untouched(sent.target, column)) return false;
  if (knows_ours(sent, column) || by_sender(sent.target, column) || was_emptied(sent, column)) return false;
  const uint64_t author = sent.row.authors[column];
  if (author == exchange_.sender || author == Exchange::of_state) return true;
  const auto known = exchange_.overtaken.find({rows_.id(sent.target), int(column)});
  if (known == exchange_.overtaken.end()) return false;
  const auto is_sent = [&](const auto& theirs) { return same(theirs.second, sent.row.values[column]); };
  return std::ranges::any_of(known->second, is_sent);
}

// Whether both sides have changed the same item, or one of them has lost the row.
bool Merge::conflicts(const Sent& sent) const {
  if (sent.target == no_slot) {
    const bool can_be_added = is_new(sent.row.status) && !sent.was_here;
    return !sent.deleted && !can_be_added;
  }
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (!sent.deleted && !wants(sent, column)) continue;
    if (is_untouched(sent.target, column)) continue;
    if (!sent.deleted && is_outdated(sent, column)) continue;
    if (!knows_ours(sent, column) && !by_sender(sent.target, column)) return true;
  }
  return false;
}

// The sender's row is stored by now, so ours isn't new any more. It takes over the key and the other stored values.
// Items that were changed only here are still to be written.
void Merge::take_key(const Sent& sent) {
  const RowSlot slot = sent.target;
  const bool was_new = is_new(rows_.status(slot));
  std::u16string text;
  bool changed = false;
  for (size_t column = 0; column < columns_.size(); ++column) {
    Value stored = sent.row.original(column);
    fit(stored, columns_[column], text);
    const bool is_stored_one = is_untouched(slot, column) || by_sender(slot, column) || answers(sent, column) ||
                               same(rows_.get(slot, int(column)), stored);
    if (columns_[column].key || (was_new && is_stored_one)) {
      rows_.mark_unchanged(slot, int(column));
      rows_.fill(slot, int(column), stored);  // unlike set(), this doesn't count as a change
    }
    changed |= rows_.changed(slot, int(column));
  }
  rows_.set_status(slot, changed ? Status::changed : Status::unchanged);
}

void Merge::set_items(const Sent& sent) {
  const bool appends = sent.target == no_slot;
  const RowSlot slot = appends ? rows_.make(Status::new_changed) : sent.target;
  if (appends) {
    rows_.append_quietly(Buffer::primary, slot);
  }
  std::u16string text;
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (!wants(sent, column) || is_outdated(sent, column)) continue;
    Value value = sent.row.values[column];
    fit(value, columns_[column], text);
    // An item that was emptied elsewhere may never have had a value here. Then the null is news, although the item is
    // null already.
    bool is_emptied = false;
    if (sent.row.emptied[column]) is_emptied = exchange_.emptied.emplace(rows_.id(slot), int(column)).second;
    const bool is_news = is_emptied && is_new(rows_.status(slot)) && !rows_.changed(slot, int(column));
    if (!appends && !is_news && same(value, rows_.get(slot, int(column)))) {
      // The sender has it, too, and is to learn what becomes of it here; unless it only gives back what came from here.
      const bool is_theirs = sent.row.authors[column] != exchange_.sender && !by_sender(slot, column);
      if (is_theirs) exchange_.overtaken[{rows_.id(slot), int(column)}][sender_] = value;
      continue;
    }
    const bool is_stored = sent.settled && !rows_.changed(slot, int(column));
    if (is_stored) rows_.fill_from_database(slot, int(column), value);
    else rows_.set(slot, int(column), value, /*row=*/0);
    // Setting null where the item is null already changes nothing, so set() hasn't marked the item as changed.
    const bool counts_as_set = appends || is_news;
    if (counts_as_set && is_null(value)) rows_.mark_changed(slot, int(column), value);
    // set() has noted us as the author. If the row was added here, the sender is already noted for the whole row.
    if (appends) exchange_.authors.erase({rows_.id(slot), int(column)});
    else exchange_.authors[{rows_.id(slot), int(column)}] = sender_;
  }
  if (appends) exchange_.authors[{rows_.id(slot), Exchange::whole_row}] = sender_;
  for (const Exchange::Name& name : sent.names) {
    const int32_t before = exchange_.id_of(name);
    exchange_.learn(name, rows_.id(slot));
    if (!appends || !before) continue;
    exchange_.withdrawn.erase(before);                        // the row is back
    const Exchange::Name old_name{exchange_.sender, before};  // our own number, and the id that the row had here
    exchange_.learn(old_name, rows_.id(slot));                // other stores may still use that name
  }
}

void Merge::remove(const std::unordered_set<RowSlot>& slots) {
  for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows_.count(buffer) && !slots.empty();) {
      if (slots.contains(rows_.slot(buffer, row))) rows_.remove(buffer, row);
      else ++row;
    }
  }
}

// All rows are judged before any is applied, since they are compared with our rows as they were.
int32_t Merge::apply(bool skip_conflicts) {
  if (!sent_.empty()) index_rows();
  for (Sent& sent : sent_) find_target(sent);
  std::erase_if(sent_, [&](const Sent& sent) { return !matters(sent); });
  const auto left_out = int32_t(std::erase_if(sent_, [&](const Sent& sent) { return conflicts(sent); }));
  if (left_out) store_.fail(u"%d rows were changed or deleted here, too", left_out);
  if (left_out && !skip_conflicts) return -2;

  std::unordered_set<RowSlot> deleted;
  // The last row in the buffer `deleted` comes back first, so that the numbers of the others there stay right.
  std::ranges::stable_sort(sent_, std::greater(), &Sent::restores);
  for (const Sent& sent : sent_) {
    if (sent.restores) {
      const std::vector<RowSlot> back = rows_.take(Buffer::deleted, /*first=*/sent.restores, /*last=*/sent.restores);
      rows_.put(Buffer::primary, /*before=*/0, back);
    }
    if (!sent.deleted) {
      if (brings_key(sent)) take_key(sent);
      set_items(sent);
    } else if (sent.target != no_slot) {
      deleted.insert(sent.target);
      for (const Exchange::Name& name : sent.names) exchange_.learn(name, rows_.id(sent.target));
      exchange_.authors[{rows_.id(sent.target), Exchange::deletion}] = sender_;
    }
  }
  rows_.tell({Change::rows});  // before rows are removed, which are told by their numbers
  remove(deleted);
  // After conflicts, the sender shall send all changes again.
  if (!left_out) exchange_.arrived[sender_] = std::max(exchange_.arrived[sender_], edits_);
  return 1 + left_out;
}

}  // namespace

// Settled rows are sent, too, but don't count in the answer.
int32_t get_changes(Store& store, db::Bytes cookie, Bytes& bytes) try {
  Rows& rows = store.rows();
  const Exchange& exchange = rows.exchange;
  const std::vector<Telling> all = all_to_tell(store, arrived_from(cookie, exchange.sender));
  const auto is_settled = [](const Telling& row) { return (row.told & Told::settled) != 0; };
  const auto settled = std::ranges::count_if(all, is_settled);
  // Machines of an older version can't read names, so names are only written when there are some, or settled rows.
  const bool has_names = settled || !exchange.names.empty();
  // The same goes for answers. Who has got nothing from others has none.
  const bool has_answers = exchange.has_authors() || !exchange.overtaken.empty();
  BlobKind kind = has_names ? BlobKind::changes : BlobKind::older_changes;
  if (has_answers && !exchange.has_older_partners) kind = BlobKind::answers;
  BlobWriter out(kind);
  out.number(exchange.sender, 8);
  out.number(rows.edits(), 8);
  out.number(uint64_t(rows.columns()), 4);
  for (const uint16_t type : rows.types()) out.number(type, 2);
  out.number(all.size(), 4);
  for (const Telling& row : all) {
    out.number(row.told | Told::reads_answers, 1);
    out.number(row.edit, 8);
    if (kind != BlobKind::older_changes) write_names(out, exchange, row.id);
    if (row.values) {
      write_dropped_row(out, row.id, *row.values);
      continue;
    }
    // A row without a mark is still to be written to the database. If it was deleted and came back, its status may be
    // `unchanged`, so it is sent as changed.
    const Status status = rows.status(row.slot);
    write_row(out, rows, row.slot, row.told ? status : as_changed(status), kind == BlobKind::answers);
  }
  bytes = out.finish();
  rows.note_sending();
  return int32_t(int64_t(all.size()) - settled);
} catch (const DamagedBlob&) {
  store.fail(u"this is no cookie, or a damaged one");
  return -1;
}

Bytes get_cookie(Store& store) {
  BlobWriter out(BlobKind::cookie);
  out.number(store.rows().exchange.arrived.size(), 4);
  for (const auto& [sender, edits] : store.rows().exchange.arrived) {
    out.number(sender, 8);
    out.number(edits, 8);
  }
  return out.finish();
}

int32_t set_changes(Store& store, db::Bytes bytes, bool skip_conflicts) try {
  if (!store.can_change_rows()) return -1;
  Merge merge(store);
  const int32_t result = merge.read(bytes) ? merge.apply(skip_conflicts) : -1;
  store.announce_current_row();
  return result;
} catch (const DamagedBlob&) {
  store.fail(u"these are no changes of a store, or damaged ones");
  return -1;
}

}  // namespace kx::ravelin
