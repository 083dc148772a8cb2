// The changes of one store, applied to another as edits.
#include <algorithm>
#include <unordered_set>

#include "features/ravelin/state/state.h"

namespace kx::ravelin {
namespace {

// ---- Sending

uint64_t arrived_from(db::Bytes cookie, uint64_t sender) {
  if (cookie.empty()) return 0;
  BlobReader in(cookie, BlobKind::cookie);
  uint64_t arrived = 0;
  for (size_t left = in.count(16); left; --left) {
    const uint64_t who = in.number(8), edits = in.number(8);
    if (who == sender) arrived = edits;
  }
  in.finish();
  return arrived;
}

// ---- Receiving

struct Sent {
  bool deleted;
  uint64_t edit;
  RowImage row;
  RowSlot target = no_slot;
  int32_t restores = 0;  // the row in the buffer `deleted` that comes back
};

// All is read and judged before anything changes.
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
  bool wants(const Sent& sent, size_t column) const;
  bool by_sender(RowSlot, size_t column) const;
  bool conflicts(const Sent&) const;
  void set_items(const Sent&);
  void remove(const std::unordered_set<RowSlot>&);

  Store& store_;
  Rows& rows_;
  Exchange& exchange_;
  const std::span<const Field> columns_ = store_.definition().columns();
  uint64_t sender_ = 0, edits_ = 0;
  std::vector<Sent> sent_;
  std::unordered_map<int32_t, RowSlot> by_id_;
  std::multimap<std::u16string, RowSlot> by_key_;  // those that no row has claimed
};

bool Merge::read(db::Bytes bytes) {
  BlobReader in(bytes, BlobKind::changes);
  sender_ = in.number(8);
  edits_ = in.number(8);
  in.expect(sender_);
  std::vector<uint16_t> types(in.count(2));
  for (uint16_t& type : types) type = uint16_t(in.number(2));
  if (types != rows_.types()) return store_.fail(u"the columns have other types");
  const auto known = exchange_.arrived.find(sender_);
  std::unordered_set<int32_t> ids;
  for (size_t left = in.count(14); left; --left) {
    Sent sent{in.number(1) != 0, in.number(8), RowImage(in, columns_)};
    in.expect(ids.insert(sent.row.id).second && (sent.deleted || is_changed(sent.row.status)));
    if (known == exchange_.arrived.end() || sent.edit > known->second) sent_.push_back(std::move(sent));
  }
  in.finish();
  return true;
}

// Without a key, all columns are one.
template <class Original>
std::u16string Merge::key_of(Original&& original) const {
  const bool has_key = std::ranges::any_of(columns_, &Field::key);
  std::u16string key;
  for (size_t index = 0; index < columns_.size(); ++index) {
    if (has_key ? !columns_[index].key : columns_[index].type == type_blob) continue;
    const Value value = original(index);
    const std::u16string text = equality_text(value, columns_[index].type);
    key += is_null(value) ? u"-" : format_text(u"%d:%s", text.size(), text);
  }
  return key;
}

void Merge::index_rows() {
  for (const Buffer buffer : {Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows_.count(buffer); ++row) {
      const RowSlot slot = rows_.slot(buffer, row);
      by_id_.emplace(rows_.id(slot), slot);
      if (!is_new(rows_.status(slot)))
        by_key_.emplace(key_of([&](size_t i) { return rows_.original(slot, int(i)); }), slot);
    }
  }
}

// A row that this sender has sent before is found again even if its key is another by now.
void Merge::find_target(Sent& sent) {
  if (const auto known = exchange_.known.find({sender_, sent.row.id}); known != exchange_.known.end()) {
    if (const auto there = by_id_.find(known->second); there != by_id_.end()) {
      sent.target = there->second;
    } else if (const auto by = exchange_.authors.find({known->second, Exchange::deletion});
               !sent.deleted && by != exchange_.authors.end() && by->second == sender_) {
      sent.restores = rows_.row_of_id(Buffer::deleted, known->second);
      if (sent.restores) sent.target = rows_.slot(Buffer::deleted, sent.restores);
    }
  } else if (!is_new(sent.row.status)) {
    const std::u16string key = key_of([&](size_t i) { return sent.row.original(i); });
    if (const auto there = by_key_.lower_bound(key); there != by_key_.end() && there->first == key) {
      sent.target = there->second;
      by_key_.erase(there);
    }
  }
}

// As an UPDATE or INSERT would name it.
bool Merge::wants(const Sent& sent, size_t column) const {
  return sent.row.originals[column] || (is_new(sent.row.status) && !is_null(sent.row.values[column]));
}

bool Merge::by_sender(RowSlot slot, size_t column) const {
  auto author = exchange_.authors.find({rows_.id(slot), int(column)});
  if (author == exchange_.authors.end()) author = exchange_.authors.find({rows_.id(slot), Exchange::whole_row});
  return author != exchange_.authors.end() && author->second == sender_;
}

bool Merge::conflicts(const Sent& sent) const {
  if (sent.target == no_slot)
    return !sent.deleted && (!is_new(sent.row.status) || exchange_.known.contains({sender_, sent.row.id}));
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (!sent.deleted && !wants(sent, column)) continue;
    const Value ours = rows_.get(sent.target, int(column));
    if (!same(ours, sent.row.original(column)) && !same(ours, sent.row.values[column]) &&
        !by_sender(sent.target, column))
      return true;
  }
  return false;
}

void Merge::set_items(const Sent& sent) {
  const bool appends = sent.target == no_slot;
  const RowSlot slot = appends ? rows_.make(Status::new_changed) : sent.target;
  if (appends) {
    rows_.append_quietly(Buffer::primary, slot);
    exchange_.authors[{rows_.id(slot), Exchange::whole_row}] = sender_;
  }
  exchange_.known[{sender_, sent.row.id}] = rows_.id(slot);
  std::u16string unused;
  for (size_t column = 0; column < columns_.size(); ++column) {
    if (!wants(sent, column)) continue;
    Value value = sent.row.values[column];
    fit(value, columns_[column], unused);
    if (!appends && same(value, rows_.get(slot, int(column)))) continue;
    rows_.set(slot, int(column), value, 0);
    if (appends && is_null(value)) rows_.mark_changed(slot, int(column), value);
    if (appends) exchange_.authors.erase({rows_.id(slot), int(column)});
    else exchange_.authors[{rows_.id(slot), int(column)}] = sender_;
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

int32_t Merge::apply(bool skip_conflicts) {
  if (!sent_.empty()) index_rows();
  for (Sent& sent : sent_) find_target(sent);
  const auto left_out = int32_t(std::erase_if(sent_, [&](const Sent& sent) { return conflicts(sent); }));
  if (left_out) store_.fail(u"%d rows were changed or deleted here, too", left_out);
  if (left_out && !skip_conflicts) return -2;
  std::unordered_set<RowSlot> deleted;
  std::ranges::stable_sort(sent_, std::greater(), &Sent::restores);  // each leaves the places of those before it
  for (const Sent& sent : sent_) {
    if (sent.restores) rows_.put(Buffer::primary, 0, rows_.take(Buffer::deleted, sent.restores, sent.restores));
    if (!sent.deleted) set_items(sent);
    else if (sent.target != no_slot) {
      deleted.insert(sent.target);
      exchange_.known[{sender_, sent.row.id}] = rows_.id(sent.target);
      exchange_.authors[{rows_.id(sent.target), Exchange::deletion}] = sender_;
    }
  }
  rows_.tell({Change::rows});
  remove(deleted);
  if (!left_out) exchange_.arrived[sender_] = std::max(exchange_.arrived[sender_], edits_);
  return 1 + left_out;
}

}  // namespace

int32_t get_changes(Store& store, db::Bytes cookie, Bytes& bytes) try {
  Rows& rows = store.rows();
  const uint64_t arrived = arrived_from(cookie, rows.exchange.sender);
  std::vector<std::pair<bool, RowSlot>> changed;
  for (const Buffer buffer : {Buffer::deleted, Buffer::primary, Buffer::filtered}) {
    for (int32_t row = 1; row <= rows.count(buffer); ++row) {
      const RowSlot slot = rows.slot(buffer, row);
      const bool written = buffer == Buffer::deleted
                               ? !is_new(rows.status(slot))
                               : is_changed(rows.status(slot)) || rows.exchange.restored.contains(rows.id(slot));
      if (written && rows.last_edit(slot) > arrived) changed.emplace_back(buffer == Buffer::deleted, slot);
    }
  }
  // New rows that have gone since the receiver may have got them.
  std::vector<std::pair<int32_t, uint64_t>> withdrawn;
  for (const auto& row : rows.exchange.withdrawn)
    if (row.second > arrived) withdrawn.push_back(row);
  BlobWriter out(BlobKind::changes);
  out.number(rows.exchange.sender, 8);
  out.number(rows.edits(), 8);
  out.number(uint64_t(rows.columns()), 4);
  for (const uint16_t type : rows.types()) out.number(type, 2);
  out.number(changed.size() + withdrawn.size(), 4);
  for (const auto& [deleted, slot] : changed) {
    out.number(deleted, 1);
    out.number(rows.last_edit(slot), 8);
    write_row(out, rows, slot, deleted ? rows.status(slot) : as_changed(rows.status(slot)));
  }
  for (const auto& [id, edit] : withdrawn) {
    out.number(true, 1);
    out.number(edit, 8);
    write_dropped_row(out, rows, id);
  }
  bytes = out.finish();
  rows.note_sending();
  return int32_t(changed.size() + withdrawn.size());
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
  if (!store.may_move_rows()) return -1;
  Merge merge(store);
  const int32_t result = merge.read(bytes) ? merge.apply(skip_conflicts) : -1;
  store.announce_row();
  return result;
} catch (const DamagedBlob&) {
  store.fail(u"these are no changes of a store, or damaged ones");
  return -1;
}

}  // namespace kx::ravelin
