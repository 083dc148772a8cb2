// Sends the changes of one data store to another, which applies them as if they had been typed there. Each store has a
// number, and an id for each of its rows. The two together are a name of the row. Stores remember the names that other
// stores have for their rows. By such a name the receiver finds its own row for one that was sent, or else by the key.
//
// One rule decides whose value an item gets. If the sender knew ours when it set its own, it gets theirs. If we know
// theirs already, ours stays. If neither is so, that is a conflict. Values are known by their stamps, not by what they
// are, since people also set an item back to what it was. What a store remembers of all this is in `Exchange`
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
  static constexpr uint8_t reads_answers = 4;  // the sender can read BlobKind::answers
  static constexpr uint8_t stamped = 8;        // the sender tells its stamps
};

// Stamps and states are told as the names of this row, which nobody has. Older programs pass over it, since to them it
// is a dropped row that they have never got.
constexpr int32_t row_of_stamps = INT32_MAX;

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

// Whether the row has values that have replaced those of other stores.
bool has_answers(const Exchange& exchange, int32_t id) {
  const auto is_answer = [&](const auto& item) {
    return item.second.made.first == exchange.sender && item.second.known.size() > 1;
  };
  return std::any_of(exchange.versions.lower_bound({id, 0}),
                     exchange.versions.lower_bound({id + 1, Exchange::deletion}), is_answer);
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
  if (has_answers(exchange, id)) return Told::settled;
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

void write_names(BlobWriter& out, std::span<const Exchange::Name> names) {
  out.number(names.size(), 4);
  for (const auto& [store, row] : names) {
    out.number(store, 8);
    out.number(uint64_t(row), 4);
  }
}

// A row that was new in a state can't be found by its key.
std::vector<Exchange::Name> names_of(const Exchange& exchange, int32_t id, bool was_new) {
  std::vector<Exchange::Name> names;
  const auto [first, last] = exchange.names.equal_range(id);
  for (auto name = first; name != last; ++name) names.push_back(name->second);
  for (const auto& [number, state] : exchange.states) {
    if (was_new && id <= state.last_id) names.emplace_back(number, id);
  }
  return names;
}

// The numbers of stores stand there with all bits turned, so that older programs don't take them for names of rows.
void write_stamps(BlobWriter& out, const Rows& rows, std::span<const Telling> told) {
  const Exchange& exchange = rows.exchange;
  std::vector<Exchange::Name> notes{{0, int32_t(exchange.states.size()) + 1}};
  for (const auto& [number, state] : exchange.states) {
    notes.emplace_back(~number, state.last_id + 1);
    notes.emplace_back(0, state.stamp);
  }
  for (const Telling& row : told) {
    const auto end = exchange.versions.lower_bound({row.id + 1, Exchange::deletion});
    for (auto item = exchange.versions.lower_bound({row.id, Exchange::deletion}); item != end; ++item) {
      const auto& [made, known] = item->second;
      const auto column = uint32_t(item->first.second - Exchange::deletion);
      notes.emplace_back(uint64_t(row.id) << 32 | column, int32_t(known.size()) + 1);
      notes.emplace_back(~made.first, made.second);
      for (const auto& [store, stamp] : known) notes.emplace_back(~store, stamp);
    }
  }
  out.number(Told::deleted | Told::settled | Told::reads_answers, 1);
  out.number(rows.edits(), 8);
  write_names(out, notes);
  write_dropped_row(out, row_of_stamps, std::vector<Kept>(size_t(rows.columns())));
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
  bool stamped;
  uint64_t edit;
  std::vector<Exchange::Name> names;  // the sender's own name for the row comes first
  RowImage row;
  int32_t id = 0;            // of our row, which may have gone; 0: we have never had it
  RowSlot target = no_slot;  // our row; no_slot: we don't have it
  int32_t restores = 0;      // the number of our row in the buffer `deleted` that comes back; 0: none does
  bool was_here = false;     // we had the row, and it is gone, which the sender doesn't know
  int32_t ours = 0;          // the sender has had our values up to this stamp, with a state
  int32_t theirs = 0;        // and we its values up to this one
};

class Merge {
 public:
  explicit Merge(Store& store) : store_(store), rows_(store.rows()), exchange_(rows_.exchange) {}
  bool read(db::Bytes);
  int32_t apply(bool skip_conflicts);

 private:
  void read_stamps(std::span<const Exchange::Name> notes);
  void index_rows();
  template <class Original>
  std::u16string key_of(Original&&) const;
  void compare_states(Sent&);
  bool is_same_row(const Sent&, RowSlot) const;
  void find_target(Sent&);
  Exchange::Version version(const Sent&, int column) const;
  bool has_seen_ours(const Sent&, int column) const;
  bool knows_ours(const Sent&, int column) const;
  bool is_news(const Sent&, int column) const;
  bool brings_key(const Sent&) const;
  bool answers(const Sent&, int column) const;
  bool matters(const Sent&) const;
  bool wants(const Sent& sent, int column) const;
  bool is_untouched(const Sent&, int column) const;
  bool conflicts(const Sent&) const;
  void take_key(const Sent&);
  void take_versions(const Sent&, int32_t id);
  void set_items(const Sent&);
  void remove(const std::unordered_set<RowSlot>&);

  Store& store_;
  Rows& rows_;
  Exchange& exchange_;
  const std::span<const Field> columns_ = store_.definition().columns();
  uint64_t sender_ = 0;
  uint64_t edits_ = 0;  // how many edits the sender had made by then
  std::vector<Sent> sent_;
  std::map<Exchange::Item, Exchange::Version> versions_;  // the sender's, by its ids
  std::map<uint64_t, Exchange::Meeting> states_;          // that the sender has taken over or given away
  std::unordered_map<int32_t, RowSlot> by_id_;
  // Our rows that the sender can mean by their keys: it has no name for them yet, and they were there when it read its
  // own.
  std::multimap<std::u16string, RowSlot> by_key_;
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
    Sent sent{bool(told & Told::deleted), bool(told & Told::settled), bool(told & Told::stamped), edit,
              std::move(names),           RowImage(in, columns_)};
    if (sent.row.id == row_of_stamps) {
      read_stamps(sent.names);
      continue;
    }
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

void Merge::read_stamps(std::span<const Exchange::Name> notes) {
  const auto next = [&] {
    BlobReader::expect(!notes.empty());
    const Exchange::Name note = notes.front();
    notes = notes.subspan(1);
    return note;
  };
  for (int32_t left = next().second - 1; left; --left) {
    const auto [number, rows] = next();
    states_[~number] = {rows - 1, next().second};
  }
  while (!notes.empty()) {
    const auto [item, count] = next();
    const auto next_stamp = [&] {
      const auto [store, stamp] = next();
      return Exchange::Stamp{~store, stamp};
    };
    Exchange::Version version{next_stamp()};
    for (int32_t left = count - 1; left; --left) version.add(next_stamp());
    versions_[{int32_t(item >> 32), int(uint32_t(item)) + Exchange::deletion}] = std::move(version);
  }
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
  int32_t in_states = 0;  // rows up to this id have the same one there
  for (const auto& [number, theirs] : states_) {
    if (exchange_.states.contains(number)) in_states = std::max(in_states, theirs.last_id);
  }
  const int32_t last_read = exchange_.senders.at(sender_).last_id;
  for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows_.count(buffer); ++row) {
      const RowSlot slot = rows_.slot(buffer, row);
      const int32_t id = rows_.id(slot);
      by_id_.emplace(id, slot);
      const auto [first, last] = exchange_.names.equal_range(id);
      const bool is_named = std::any_of(first, last, [this](const auto& name) { return name.second.first == sender_; });
      if (is_new(rows_.status(slot)) || is_named || id <= in_states || id > last_read) continue;
      const auto original = [&](size_t column) { return rows_.original(slot, int(column)); };
      by_key_.emplace(key_of(original), slot);
    }
  }
}

// What both stores know from a state is the same row with the same id, and its values up to then.
void Merge::compare_states(Sent& sent) {
  for (const auto& [number, theirs] : states_) {
    const auto ours = exchange_.states.find(number);
    if (ours == exchange_.states.end() || sent.row.id > theirs.last_id) continue;
    sent.names.emplace_back(number, sent.row.id);
    sent.ours = std::max(sent.ours, ours->second.stamp);
    sent.theirs = std::max(sent.theirs, theirs.stamp);
  }
}

// The database may have given a new row the key of a deleted one, which the sender still has. These look different.
bool Merge::is_same_row(const Sent& sent, RowSlot slot) const {
  for (int column = 0; column < rows_.columns() && rows_.inserted(slot); ++column) {
    const bool is_set_since = exchange_.versions.contains({rows_.id(slot), column});
    if (!is_set_since && !same(rows_.original(slot, column), sent.row.original(size_t(column)))) return false;
  }
  return true;
}

// Any name that the row has had in an exchange will do, even if its key has changed since. Only a row without a known
// name is found by its key.
void Merge::find_target(Sent& sent) {
  for (const Exchange::Name& name : sent.names) {
    if (const int32_t known = exchange_.id_of(name)) sent.id = known;
    const auto there = by_id_.find(sent.id);
    if (there != by_id_.end()) {
      sent.target = there->second;
      return;
    }
  }
  if (!sent.id) {
    if (is_new(sent.row.status)) return;
    const std::u16string key = key_of([&](size_t i) { return sent.row.original(i); });
    if (key.empty()) return;
    const auto there = by_key_.find(key);
    if (there == by_key_.end() || !is_same_row(sent, there->second)) return;
    sent.target = there->second;
    sent.id = rows_.id(sent.target);
    by_key_.erase(there);
    return;
  }
  // We had the row, and it has gone. It comes back only if the sender knows that.
  sent.was_here = !has_seen_ours(sent, Exchange::deletion);
  if (sent.deleted || sent.was_here) return;
  sent.restores = rows_.row_of_id(Buffer::deleted, sent.id);
  if (sent.restores) sent.target = rows_.slot(Buffer::deleted, sent.restores);
}

// ---- Whose value is the newer one

// What the sender knows of its item. What others have never had before has no entry.
Exchange::Version Merge::version(const Sent& sent, int column) const {
  auto found = versions_.find({sent.row.id, column});
  if (found == versions_.end() && column >= 0) found = versions_.find({sent.row.id, Exchange::whole_row});
  if (found != versions_.end()) return found->second;
  return {{sender_, sent.stamped ? 1 : int32_t(std::min<uint64_t>(sent.edit, INT32_MAX))}};
}

// Whether the sender's value was set in place of ours, or of a later one. Nobody needs to have seen that a row wasn't
// deleted.
bool Merge::has_seen_ours(const Sent& sent, int column) const {
  const Exchange::Version ours = exchange_.version({sent.id, column});
  const Exchange::Version theirs = version(sent, column);
  const int32_t since = ours.last(exchange_.sender);  // the item has been here as it is since then
  if (since <= sent.ours || theirs.includes(ours.made) || theirs.includes({exchange_.sender, since})) return true;
  return column == Exchange::deletion && !exchange_.versions.contains({sent.id, column});
}

bool Merge::knows_ours(const Sent& sent, int column) const {
  const Value ours = rows_.get(sent.target, column);
  if (same(ours, sent.row.values[size_t(column)]) || has_seen_ours(sent, column)) return true;
  const bool is_original = same(ours, sent.row.original(size_t(column)));
  const auto is_ours = [&](const Kept& value) { return same(value, ours); };
  const bool has_replaced_ours = std::ranges::any_of(sent.row.overtaken[size_t(column)], is_ours);
  if (!sent.stamped) {
    const bool was_theirs = exchange_.version({sent.id, column}).made.first == sender_;
    return is_original || was_theirs || has_replaced_ours;
  }
  // If it has never got the item from here, it may have read our value from the database. Or the two stores have met
  // before one of them was saved as a state, which has no stamps, and read again.
  const int32_t since = exchange_.version({sent.id, column}).last(exchange_.sender);
  const bool is_from_before = since <= exchange_.senders.at(sender_).stamp;
  if (!is_from_before || sent.ours || version(sent, column).last(exchange_.sender)) return false;
  return has_replaced_ours || (is_original && !rows_.changed(sent.target, column));
}

// Whether we have never had the sender's value, nor a later one.
bool Merge::is_news(const Sent& sent, int column) const {
  const Exchange::Version ours = exchange_.version({sent.id, column});
  const Exchange::Version theirs = version(sent, column);
  const int32_t since = theirs.last(sender_);
  if (since <= sent.theirs || ours.includes(theirs.made) || ours.includes({sender_, since})) return false;
  // If the sender was read from a state, it has no stamp for what it had before. We may have replaced that since.
  const auto replaced = exchange_.replaced.find({sent.id, column});
  const bool was_replaced = column >= 0 && sent.stamped && since == 1 && replaced != exchange_.replaced.end() &&
                            same(replaced->second, sent.row.values[size_t(column)]);
  if (was_replaced && !knows_ours(sent, column)) return false;
  return column < 0 || sent.stamped || sent.row.authors[size_t(column)] != exchange_.sender;
}

// Whether the sender knows that the row is stored by now, and we don't.
bool Merge::brings_key(const Sent& sent) const {
  if (sent.target == no_slot || is_new(sent.row.status)) return false;
  const bool has_key = has_given_key(columns_, [&](size_t column) { return rows_.get(sent.target, int(column)); });
  if (has_key && !is_new(rows_.status(sent.target))) return false;
  return has_given_key(columns_, [&](size_t column) { return sent.row.original(column); });
}

// Whether the sender has got our value, and made another one of it.
bool Merge::answers(const Sent& sent, int column) const {
  if (sent.target == no_slot || same(sent.row.values[size_t(column)], rows_.get(sent.target, column))) return false;
  const Exchange::Version ours = exchange_.version({sent.id, column});
  const Exchange::Version theirs = version(sent, column);
  if (sent.stamped && theirs.known.size() == 1) return false;  // it has only replaced its own
  const bool has_got_ours =
      theirs.includes(ours.made) || theirs.includes({exchange_.sender, ours.last(exchange_.sender)});
  const bool is_told = !sent.row.overtaken[size_t(column)].empty() && knows_ours(sent, column);
  return has_got_ours || is_told;
}

// Whether there is anything to do for the row. A settled row only matters if ours is still as it was before the update.
bool Merge::matters(const Sent& sent) const {
  const bool is_here = sent.target != no_slot;
  if (sent.deleted) {
    const bool is_kept = is_here && is_news(sent, Exchange::deletion);
    return is_kept && (!sent.settled || is_new(rows_.status(sent.target)));
  }
  if (sent.restores || brings_key(sent)) return true;
  if (!sent.settled && !sent.was_here) return true;
  for (int column = 0; column < rows_.columns(); ++column) {
    const bool counts = sent.settled ? answers(sent, column) : wants(sent, column);
    if (counts && is_news(sent, column)) return true;
  }
  return false;
}

// Whether the sender has set the item, so that an UPDATE or INSERT would name it, or has named it since. A key that the
// database has given to a new row doesn't count, since a rollback may take it back.
bool Merge::wants(const Sent& sent, int column) const {
  const size_t index = size_t(column);
  if (sent.row.originals[index] || answers(sent, column)) return true;
  return is_new(sent.row.status) && !is_null(sent.row.values[index]) && !columns_[index].automatic;
}

// Whether nobody has put anything into the item yet.
bool Merge::is_untouched(const Sent& sent, int column) const {
  const bool awaits_key = columns_[size_t(column)].automatic && is_null(rows_.get(sent.target, column));
  if (awaits_key) return true;
  const bool is_set = rows_.changed(sent.target, column) || exchange_.versions.contains({sent.id, column});
  return is_new(rows_.status(sent.target)) && !is_set;
}

// Whether both sides have changed the same item, or one of them has lost the row.
bool Merge::conflicts(const Sent& sent) const {
  if (sent.target == no_slot) {
    const bool can_be_added = is_new(sent.row.status) && !sent.was_here;
    return !can_be_added;
  }
  if (sent.deleted && !has_seen_ours(sent, Exchange::deletion)) return true;
  for (int column = 0; column < rows_.columns(); ++column) {
    // An older value doesn't come back where we have emptied an item of a new row, but somebody should look at it.
    const bool is_emptied = is_new(sent.row.status) && is_null(rows_.get(sent.target, column));
    const bool counts = sent.deleted || (wants(sent, column) && (is_emptied || is_news(sent, column)));
    if (counts && !is_untouched(sent, column) && !knows_ours(sent, column)) return true;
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
  for (int column = 0; column < rows_.columns(); ++column) {
    const Field& field = columns_[size_t(column)];
    Value stored = sent.row.original(size_t(column));
    fit(stored, field, text);
    const bool is_stored_one =
        is_untouched(sent, column) || knows_ours(sent, column) || same(rows_.get(slot, column), stored);
    if (field.key || (was_new && is_stored_one)) {
      rows_.mark_unchanged(slot, column);
      rows_.fill(slot, column, stored);  // unlike set(), this doesn't count as a change
    }
    if (was_new && is_stored_one && sent.row.originals[size_t(column)]) {  // the sender has changed it again since
      rows_.mark_changed(slot, column, stored);
      Value value = sent.row.values[size_t(column)];
      fit(value, field, text);
      rows_.fill(slot, column, value);
    }
    changed |= rows_.changed(slot, column);
  }
  rows_.set_status(slot, changed ? Status::changed : Status::unchanged);
}

// For a row that comes or goes as a whole.
void Merge::take_versions(const Sent& sent, int32_t id) {
  exchange_.take_over({id, Exchange::whole_row}, version(sent, Exchange::whole_row));
  const auto end = versions_.lower_bound({sent.row.id + 1, Exchange::deletion});
  for (auto item = versions_.lower_bound({sent.row.id, Exchange::deletion}); item != end; ++item)
    exchange_.take_over({id, item->first.second}, item->second);
}

void Merge::set_items(const Sent& sent) {
  const bool appends = sent.target == no_slot;
  const RowSlot slot = appends ? rows_.make(Status::new_changed) : sent.target;
  if (appends) rows_.append_quietly(Buffer::primary, slot);
  const int32_t id = rows_.id(slot);
  std::u16string text;
  for (int column = 0; column < rows_.columns(); ++column) {
    if (!appends && !is_news(sent, column)) continue;
    Value value = sent.row.values[size_t(column)];
    fit(value, columns_[size_t(column)], text);
    const bool is_same = !appends && same(value, rows_.get(slot, column));
    const bool is_told = is_same && versions_.contains({sent.row.id, column});
    if (!wants(sent, column) && !is_told) continue;
    const bool is_set_here = rows_.changed(slot, column) || exchange_.versions.contains({id, column});
    const bool is_set_by_both = is_same && is_set_here && !has_seen_ours(sent, column);
    const bool is_stored = sent.settled && !rows_.changed(slot, column);
    if (is_stored) rows_.fill_from_database(slot, column, value);
    else rows_.set(slot, column, value, /*row=*/0);
    // Setting null where the item is null already changes nothing, so set() hasn't marked the item as changed.
    if (is_null(value) && is_new(rows_.status(slot))) rows_.mark_changed(slot, column, value);
    if (!appends) exchange_.take_over({id, column}, version(sent, column));
    if (is_set_by_both) exchange_.set_here({id, column});  // a third store may know only one of the two
  }
  if (appends) take_versions(sent, id);
  for (const Exchange::Name& name : sent.names) {
    const int32_t before = exchange_.id_of(name);
    exchange_.learn(name, id);
    if (!appends || !before) continue;
    exchange_.withdrawn.erase(before);                        // the row is back
    const Exchange::Name old_name{exchange_.sender, before};  // our own number, and the id that the row had here
    exchange_.learn(old_name, id);                            // other stores may still use that name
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
  const bool is_first =
      exchange_.senders.try_emplace(sender_, Exchange::Meeting{rows_.last_id(), exchange_.now}).second;
  if (is_first) ++exchange_.now;  // what is set from now on can't be in what the sender has read
  if (!sent_.empty()) index_rows();
  for (Sent& sent : sent_) {
    compare_states(sent);
    find_target(sent);
  }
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
      exchange_.take_over({sent.id, Exchange::deletion}, version(sent, Exchange::deletion));
    }
    if (!sent.deleted) {
      if (brings_key(sent)) take_key(sent);
      set_items(sent);
    } else if (sent.target != no_slot) {
      deleted.insert(sent.target);
      for (const Exchange::Name& name : sent.names) exchange_.learn(name, sent.id);
    }
  }
  rows_.tell({Change::rows});  // before rows are removed, which are told by their numbers
  remove(deleted);
  for (const Sent& sent : sent_) {
    if (!sent.deleted) continue;
    take_versions(sent, sent.id);
    exchange_.take_over({sent.id, Exchange::deletion}, version(sent, Exchange::deletion));
  }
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
  const bool has_stamps = !exchange.versions.empty() || !exchange.states.empty();
  // Machines of an older version can't read names, so names are only written when there are some, or settled rows.
  const bool has_names = settled || !exchange.names.empty() || has_stamps;
  const bool tells_answers = !exchange.versions.empty() && !exchange.has_older_partners;
  BlobKind kind = has_names ? BlobKind::changes : BlobKind::older_changes;
  if (tells_answers) kind = BlobKind::answers;
  BlobWriter out(kind);
  out.number(exchange.sender, 8);
  out.number(rows.edits(), 8);
  out.number(uint64_t(rows.columns()), 4);
  for (const uint16_t type : rows.types()) out.number(type, 2);
  out.number(all.size() + has_stamps, 4);
  for (const Telling& row : all) {
    const Status status = row.values ? Status::new_row : rows.status(row.slot);
    const bool was_new = is_new(status) || exchange.stored.contains(row.id);
    out.number(row.told | Told::reads_answers | Told::stamped, 1);
    out.number(row.edit, 8);
    if (has_names) write_names(out, names_of(exchange, row.id, was_new));
    // A row without a mark is still to be written to the database. If it was deleted and came back, its status may be
    // `unchanged`, so it is sent as changed.
    if (row.values) write_dropped_row(out, row.id, *row.values);
    else write_row(out, rows, row.slot, row.told ? status : as_changed(status), tells_answers);
  }
  if (has_stamps) write_stamps(out, rows, all);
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
