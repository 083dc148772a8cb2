// The table of handles, and the functions that find what a handle stands for. A handle (Token) has two halves. For an
// entry of the table they are its generation, which no other handle of the session has, and the entry's number; for a
// group or class the upper half is its own number. The lowest two bits are a Tag, which tells these apart.
#include <algorithm>

#include "features/extension/session/context.h"
#include "runtime/model/extensions.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/objects/objects.h"

namespace kx::extension {

// The generations of sessions begin far apart, so that one session doesn't take the handles of another.
Handles::Handles() {
  constexpr uint32_t distance = 0x9E3779B9;  // multiples of it are spread evenly over all numbers
  static std::atomic<uint32_t> last{0};
  generation_ = last.fetch_add(distance) + distance;
}

Handles::~Handles() {
  for (Entry& entry : entries_) stop_watching(entry.watcher);
}

Handles::Entry& Handles::add(Entry::Kind kind) {
  if (unused_.empty() && entries_.size() >= sweep_at_) sweep();
  if (unused_.empty()) {
    entries_.emplace_back();
    unused_.push_back(uint32_t(entries_.size()));
  }
  const uint32_t number = unused_.back();
  unused_.pop_back();
  ++generation_;
  Entry& entry = *at(number);
  entry.kind = kind;
  entry.token = Token(generation_) << 32 | number << 2 | tag_entry;
  return entry;
}

void Handles::drop(Entry& entry) {
  // What an extension has made for the object is ended later, by destroy_orphans().
  if (entry.native.object) orphans_.push_back(entry.native);
  unused_.push_back(number_of(entry.token));
  entry = {};
}

// An object has one handle as long as it lives.
Handles::Entry& Handles::of(OB_OBJECT_BASE& object) {
  const auto known = objects_.find(&object);
  if (known != objects_.end()) {
    // An earlier object may have had the same address.
    Entry* const entry = find(known->second);
    if (entry && entry->watcher.object) return *entry;
  }
  Entry& entry = add(Entry::an_object);
  watch_object(entry.watcher, object);
  objects_[&object] = entry.token;
  return entry;
}

Token Handles::of(const Part& part) {
  if (const auto known = parts_.find(part); known != parts_.end()) return known->second;
  Entry& entry = add(Entry::a_part);
  entry.part = part;
  parts_[part] = entry.token;
  return entry.token;
}

Token Handles::of(Value& value) {
  if (value.handle) return value.handle;
  Entry& entry = add(Entry::a_value);
  entry.value = &value;
  value.handle = entry.token;
  return entry.token;
}

bool Handles::exists(Token token) {
  const Entry* entry = find(token);
  // A part exists as long as its whole, which may be a part itself.
  while (entry && entry->kind == Entry::a_part) {
    token = entry->part.whole;
    entry = find(token);
  }
  if (!entry) return (token & tag_mask) == tag_group;  // the whole is a group, which has no entry and stays
  if (entry->kind != Entry::an_object) return true;
  return entry->watcher.object || entry->native.calls;  // a native object stays until its calls have returned
}

// Ends the handles whose objects have died, since nobody tells the table when an object dies. This is done only when
// twice as many entries are in use as after the last time.
void Handles::sweep() {
  for (Entry& entry : entries_)
    if (entry.kind != Entry::unused && !exists(entry.token)) drop(entry);
  std::erase_if(objects_, [this](const auto& known) { return !find(known.second); });
  std::erase_if(parts_, [this](const auto& known) { return !find(known.second); });
  sweep_at_ = std::max(sweep_at_, 2 * (entries_.size() - unused_.size()));
}

std::vector<NativeObject> Handles::take_orphans() { return std::exchange(orphans_, {}); }

void Handles::orphan_all() {
  for (Entry& entry : entries_) {
    if (!entry.native.object) continue;
    orphans_.push_back(entry.native);
    entry.native = {};
  }
}

// ---- Handles for the machine's data, and the data for a handle

KXGroup* Context::handle(const OB_GROUP_DATA* group) {
  if (!group) return nullptr;
  return as<KXGroup>(Token(group->id) << 32 | Handles::tag_group);
}

KXClass* Context::handle(const ClassPlace& type) {
  if (!type.is_object()) return nullptr;
  return as<KXClass>(Token(type.handle()) << 32 | Handles::tag_class);
}

Token Context::handle(const Place& place) {
  if (place.value) return handles.of(*place.value);
  return handles.of(place.part);
}

OB_OBJECT_BASE* Context::object(KXObject* handle) {
  const Handles::Entry* const entry = handles.find(token(handle));
  if (entry && entry->watcher.object) return entry->watcher.object;
  if (handle) refuse(u"it has used an object that doesn't exist");
  return nullptr;
}

OB_GROUP_DATA* Context::group(KXGroup* handle) {
  const Token number = token(handle);
  const bool is_group = uint32_t(number) == Handles::tag_group && number >> 48 == 0;  // a group's number has 16 bits
  OB_GROUP_DATA* const found = is_group ? ob_group_data_srch(s, uint16_t(number >> 32)) : nullptr;
  if (!found && handle) refuse(u"it has used a group that doesn't exist");
  return found;
}

ClassPlace Context::type(KXClass* handle) {
  const Token number = token(handle);
  const bool is_class = uint32_t(number) == Handles::tag_class;
  const ClassPlace found = is_class ? class_place(s, OB_CLASS_HNDL(number >> 32)) : ClassPlace();
  if (found.is_object()) return found;
  if (handle) refuse(u"it has used a class that doesn't exist");
  return {};
}

Place Context::place(Token handle) {
  const Handles::Entry* const entry = handles.find(handle);
  Place found;
  // The part is copied: looking for a variable may run constructors, and these may change the table.
  if (entry && entry->value) found = entry->value->place();
  else if (entry && entry->kind == Handles::Entry::a_part) found = place(Part(entry->part));
  if (!found && handle) refuse(u"it has used a value that doesn't exist");
  return found;
}

// Finds a variable, field or item where it lies now, since a script may have moved it.
Place Context::place(const Part& part) {
  // A variable of a group.
  if ((part.whole & Handles::tag_mask) == Handles::tag_group) {
    const uint16_t group = uint16_t(part.whole >> 32);
    OBDATA* const variable = ob_shared_lv(s, group, uint16_t(part.index));
    const bool exists = variable && s->group_table[group].shared[part.index].in_use();
    return {.node = exists ? variable : nullptr, .part = part};
  }
  // A field of an object.
  const Handles::Entry* const entry = handles.find(part.whole);
  if (entry && entry->watcher.object) return {.node = entry->watcher.object->getFieldRef(part.index), .part = part};
  // An item of an array.
  const Place whole = place(part.whole);
  ScriptArray* const array = whole && whole.node->is_array() ? whole.node->array : nullptr;
  if (!array || part.index >= array->count) return {};
  return {.node = array->at(part.index), .part = part, .readonly = whole.readonly};
}

// Foreign code may give any address here. The address is only compared until it is known to be the address of a value
// object.
Value* Context::value(IKX_Value* given) {
  if (all_values_.contains(given)) {
    Value* const value = static_cast<Value*>(given);
    if (value->owner) return value;
  }
  if (given) refuse(u"it has used a value that doesn't exist");
  return nullptr;
}

ValueList* Context::list(const KXCallInfo* info) {
  if (!info || !info->args) return nullptr;
  const auto found = lists_.find(info->args);
  if (found != lists_.end() && found->second->use != ValueList::none) return found->second;
  refuse(u"it has used the arguments of a call that is over");
  return nullptr;
}

}  // namespace kx::extension
