/*
 * Turns the table of a group's properties into bytes and back, and answers who has which
 * properties. Writing and reading are mirror images: what the writer puts, the reader must get in
 * the same order and width, so the two change together. Lookups and additions start at
 * ob_get_property_table(), which loads a group's table on first use and then keeps it at the
 * group. From there they go down by id, from the class to its fields or routines, and from a
 * routine to its arguments. For a class with ancestors, the sets found in each class's own group
 * are joined into one copy.
 */
#include "runtime/classes/properties.h"

#include <algorithm>
#include <mutex>

#include "platform/trace/trace.h"
#include "runtime/classes/internal.h"
#include "runtime/classes/stored/bytes.h"
#include "runtime/objmgr/groups/loader.h"

namespace kx {
namespace {

constexpr int trace_level = 54;  // of the debug trace: reading and writing properties

// While a list of the table is written or read, its lines in the trace stand one step deeper.
class TraceStep {
 public:
  // The destructor takes the step back, so the depth is also right again when Damaged is thrown in
  // the middle of a list.
  explicit TraceStep(DebugTrace& trace) : trace_(trace) { trace_.indent(1); }
  ~TraceStep() { trace_.indent(-1); }

 private:
  DebugTrace& trace_;
};

// Searches from the front and compares ids as 32 bits, since those of classes and routines have 16
// bits and the others 32. The result points into the container, and is const if the container is;
// it is null when no set has the id.
template <class Sets>
auto* find_id(Sets& sets, uint32_t id) {
  const auto at = std::ranges::find(sets, id, [](const auto& set) { return uint32_t(set.id); });
  return at == sets.end() ? nullptr : &*at;
}

// Sets that were found before stay where they are: they lie in deques.
template <class Sets>
auto& find_or_add(Sets& sets, uint32_t id) {
  if (auto* known = find_id(sets, id)) return *known;
  auto& set = sets.emplace_back();
  // The cast goes back to the width of the set's own id. Callers pass 16-bit values where that id
  // has 16 bits, so nothing is cut off.
  set.id = decltype(set.id)(id);
  return set;
}

}  // namespace

// The result points into `items`, a vector: adding another property can move the texts and leave
// the pointer dangling.
const std::u16string* PropertySet::Find(std::u16string_view name) const {
  const auto at = std::ranges::find(items, name, &std::pair<std::u16string, std::u16string>::first);
  return at == items.end() ? nullptr : &at->second;
}

// ---- The stored form: a pool of texts, then counts, ids and pairs of offsets

namespace {

// Good for one table only, because the pool and the records gather in members that are never
// emptied. Records go to `out_` while their texts go to `pool_`, and write() joins the two at the
// end.
class PropertyWriter {
 public:
  explicit PropertyWriter(DebugTrace& trace) : trace_(trace) {}
  std::vector<uint8_t> write(const PropertyTable&, std::u16string_view group);

 private:
  void pairs(const PropertySet&);
  void routines(const ClassPropertySet&);
  void fields(const ClassPropertySet&);

  DebugTrace& trace_;
  ConstPool pool_;
  ByteWriter out_;
};

void PropertyWriter::pairs(const PropertySet& set) {
  const TraceStep step(trace_);
  out_.put(uint32_t(set.items.size()));
  for (const auto& [name, value] : set.items) {
    trace_.write(trace_level, u"Write property: '%s' = '%s'", name, value);
    // The name's offset comes before the value's; PropertyReader::pairs() relies on that.
    out_.put(add_text(pool_, name));
    out_.put(add_text(pool_, value));
  }
}

void PropertyWriter::routines(const ClassPropertySet& type) {
  trace_.write(trace_level, u"Write routine properties (class id:%d) : %d routine props", type.id,
               type.routines.size());
  const TraceStep step(trace_);
  out_.put(uint32_t(type.routines.size()));
  for (const RoutinePropertySet& routine : type.routines) {
    trace_.write(trace_level, u"Write routine properties (vtableID:%d)", routine.id);
    // Two bytes, as the id is a uint16_t, while the ids of arguments and fields take four. The
    // type of the member decides the stored width.
    out_.put(routine.id);
    pairs(routine.properties);
    trace_.write(trace_level, u"Write routine arg properties (vtableID:%d) : %d arg properties", routine.id,
                 routine.arguments.size());
    out_.put(uint32_t(routine.arguments.size()));
    for (const RoutineArgPropertySet& argument : routine.arguments) {
      trace_.write(trace_level, u"Write routine arg properties (arg id:%d)", argument.id);
      out_.put(argument.id);
      pairs(argument.properties);
    }
  }
}

void PropertyWriter::fields(const ClassPropertySet& type) {
  trace_.write(trace_level, u"Write field properties   (class id:%d) : %d field props", type.id, type.fields.size());
  const TraceStep step(trace_);
  out_.put(uint32_t(type.fields.size()));
  for (const FieldPropertySet& field : type.fields) {
    trace_.write(trace_level, u"Write field properties (field id:%d)", field.id);
    out_.put(field.id);
    pairs(field.properties);
  }
}

std::vector<uint8_t> PropertyWriter::write(const PropertyTable& table, std::u16string_view group) {
  trace_.write(trace_level, u"Write group properties (%s) : %d class entries", group, table.classes.size());
  out_.put(uint32_t(table.classes.size()));
  for (const ClassPropertySet& type : table.classes) {
    const TraceStep step(trace_);
    trace_.write(trace_level, u"Write class properties (class id:%d)", type.id);
    out_.put(type.id);
    pairs(type.properties);
    routines(type);
    fields(type);
  }

  // The texts stand in front, and are complete only now.
  ByteWriter entry;
  // The size of the pool tells the reader where the texts end and the count of classes begins.
  entry.put(uint32_t(pool_.bytes().size()));
  entry.put(uint32_t(0));  // no mappings, which only other constants than texts need
  entry.array(pool_.bytes());
  entry.append(out_);
  return std::move(entry.out);
}

// Reads what PropertyWriter writes. Throws Damaged when the bytes make no table.
class PropertyReader {
 public:
  PropertyReader(std::span<const uint8_t> bytes, DebugTrace& trace) : in_(bytes), trace_(trace) {}
  PropertyTable read(std::u16string_view group);

 private:
  // Reads a number of records. Each has at least `smallest` bytes, so no count can ask for more than there is.
  uint32_t count(size_t smallest) {
    // The rest is divided, rather than the count multiplied, so that a huge count can't overflow.
    // With 40 bytes left and records of at least 8, a count of 5 passes and 6 throws. Lists inside
    // a record are checked again when their own counts are read.
    const uint32_t records = in_.get<uint32_t>();
    require(records <= in_.left() / smallest);
    return records;
  }
  std::u16string text() {
    const std::u16string_view text = pool_.text(in_.get<uint32_t>());
    // A view without data means that the offset leads to no text. An empty text that does lie in
    // the pool passes.
    require(text.data());
    // A copy, since the table lives on after the reader and its pool are gone.
    return std::u16string(text);
  }
  void pairs(PropertySet&);
  void routines(ClassPropertySet&);
  void fields(ClassPropertySet&);

  // The smallest records, in bytes: ids, and counts of 0.
  static constexpr size_t smallest_pair = 8;  // the offsets of a name and its text
  static constexpr size_t smallest_field = 8;
  static constexpr size_t smallest_argument = 8;
  // An id of 2 bytes, then the counts of properties and of arguments, 4 each: 2 + 4 + 4 = 10.
  static constexpr size_t smallest_routine = 10;
  // An id of 2 bytes and three counts, of properties, routines and fields: 2 + 3 * 4 = 14. If a
  // record changes in the writer, its number here must follow: one that is too large would refuse
  // good tables.
  static constexpr size_t smallest_class = 14;

  ByteReader in_;
  DebugTrace& trace_;
  ConstPool pool_;
};

void PropertyReader::pairs(PropertySet& set) {
  const TraceStep step(trace_);
  for (uint32_t left = count(smallest_pair); left; --left) {
    // Name and value are read in statements of their own, because C++ leaves open in which order
    // the arguments of one call are evaluated.
    std::u16string name = text();
    std::u16string value = text();
    trace_.write(trace_level, u"Read property: '%s' = '%s'", name, value);
    set.items.emplace_back(std::move(name), std::move(value));
  }
}

void PropertyReader::routines(ClassPropertySet& type) {
  uint32_t left = count(smallest_routine);
  trace_.write(trace_level, u"Read routine properties (class id:%d) : %d routine props", type.id, left);
  const TraceStep step(trace_);
  for (; left; --left) {
    RoutinePropertySet& routine = type.routines.emplace_back();
    routine.id = in_.get<uint16_t>();
    trace_.write(trace_level, u"Read routine properties (vtableID:%d)", routine.id);
    pairs(routine.properties);
    // The count of arguments stands behind the routine's own properties, so it can be read only
    // after pairs() has consumed those.
    for (uint32_t arguments = count(smallest_argument); arguments; --arguments) {
      RoutineArgPropertySet& argument = routine.arguments.emplace_back();
      argument.id = in_.get<uint32_t>();
      pairs(argument.properties);
    }
  }
}

void PropertyReader::fields(ClassPropertySet& type) {
  uint32_t left = count(smallest_field);
  trace_.write(trace_level, u"Read field properties   (class id:%d) : %d field props", type.id, left);
  const TraceStep step(trace_);
  for (; left; --left) {
    FieldPropertySet& field = type.fields.emplace_back();
    field.id = in_.get<uint32_t>();
    trace_.write(trace_level, u"Read field properties (field id:%d)", field.id);
    pairs(field.properties);
  }
}

PropertyTable PropertyReader::read(std::u16string_view group) {
  const uint32_t pool_size = in_.get<uint32_t>();  // in bytes
  const uint32_t mappings_size = in_.get<uint32_t>();
  // The pool has to be filled before any record is read, since text() looks up its offsets there.
  in_.array(pool_.data, pool_size);
  in_.take(mappings_size);  // which texts don't need
  PropertyTable table;
  uint32_t left = count(smallest_class);
  trace_.write(trace_level, u"Read group properties (%s) : %d entries", group, left);
  for (; left; --left) {
    const TraceStep step(trace_);
    ClassPropertySet& type = table.classes.emplace_back();
    type.id = in_.get<uint16_t>();
    trace_.write(trace_level, u"Read class properties (class id:%d)", type.id);
    pairs(type.properties);
    routines(type);
    fields(type);
  }
  return table;
}

}  // namespace

// Each call gets a new writer, so that no texts or records of an earlier table get into this one.
std::vector<uint8_t> PropertyTable::Write(DebugTrace& trace, std::u16string_view group) const {
  return PropertyWriter(trace).write(*this, group);
}

std::optional<PropertyTable> PropertyTable::Read(std::span<const uint8_t> bytes, DebugTrace& trace,
                                                 std::u16string_view group) {
  // Only Damaged becomes an empty result; other exceptions go on to the caller. What had been read
  // up to the damage is dropped, so nobody sees half a table.
  try {
    return PropertyReader(bytes, trace).read(group);
  } catch (const Damaged&) {
    return std::nullopt;
  }
}

// ---- A group's table

PropertyTable& ob_get_property_table(ObThis* s, OB_GROUP_DATA& group) {
  // One mutex serves all groups. It guards the pointer to the table, not what the table contains.
  static std::mutex mutex;
  {
    std::lock_guard lock(mutex);
    // A table that is set is not replaced here, so the reference stays good after the lock is
    // released.
    if (group.properties) return *group.properties;
  }

  // Read without the lock. When another session was faster, its table stays.
  const std::u16string name(group.group_name());
  const std::vector<uint8_t> bytes = read_entry_beside(s, group.id, name + u".prp");  // an entry of the same library
  auto table = std::make_shared<PropertyTable>();
  // A missing entry and a damaged one both give an empty table. It is kept like any other, so the
  // library isn't read again at the next call.
  if (!bytes.empty()) *table = PropertyTable::Read(bytes, s->debug_trace, name).value_or(PropertyTable());
  std::lock_guard lock(mutex);
  if (!group.properties) group.properties = std::move(table);
  return *group.properties;
}

// Goes down one level at a time and stops with null at the first that is missing. For the argument
// 2 of the routine in slot 5 it finds the class, then routine 5, then argument 2. It adds no sets,
// though it may cause the table to be loaded.
const PropertySet* find_property_set(ObThis* s, OB_GROUP_DATA& group, uint16_t class_id, PropertyOwner owner) {
  // Passes null on, as the address of a member must not be taken through a null pointer.
  const auto properties_of = [](const auto* set) { return set ? &set->properties : nullptr; };
  const ClassPropertySet* type = find_id(ob_get_property_table(s, group).classes, class_id);
  if (!type || owner.kind == PropertyOwner::type) return properties_of(type);
  if (owner.kind == PropertyOwner::field) return properties_of(find_id(type->fields, owner.id));
  const RoutinePropertySet* routine = find_id(type->routines, uint16_t(owner.id));
  if (!routine || owner.kind == PropertyOwner::routine) return properties_of(routine);
  return properties_of(find_id(routine->arguments, owner.argument_id));
}

// The set is added after ob_get_property_table() has released its mutex. That is why the group
// must belong to this session alone.
ClassPropertySet& ob_create_class_properties(ObThis* s, OB_GROUP_DATA& group, uint16_t class_id) {
  return find_or_add(ob_get_property_table(s, group).classes, class_id);
}

FieldPropertySet& ob_create_field_properties(ObThis* s, OB_GROUP_DATA& group, uint16_t class_id, uint32_t field) {
  return find_or_add(ob_create_class_properties(s, group, class_id).fields, field);
}

RoutinePropertySet& ob_create_routine_properties(ObThis* s, OB_GROUP_DATA& group, uint16_t class_id, uint16_t slot) {
  return find_or_add(ob_create_class_properties(s, group, class_id).routines, slot);
}

// Each of these functions calls the one for the level above, so this one also makes the sets of
// the class and the routine when they are missing. Those then exist with no properties of their
// own.
RoutineArgPropertySet& ob_create_routine_arg_properties(ObThis* s, OB_GROUP_DATA& group, uint16_t class_id,
                                                        uint16_t slot, uint32_t argument) {
  return find_or_add(ob_create_routine_properties(s, group, class_id, slot).arguments, argument);
}

PropertySet ob_get_property_set(ObThis* s, OB_CLASS_HNDL type, PropertyOwner owner) {
  PropertySet all;
  const ClassPlace place = class_place(s, type);
  if (!place) return all;
  // The class and its ancestors, but for a field only the class: each class numbers its own fields.
  std::vector<ClassPlace> line;
  // ancestors_of() gives the nearest ancestor first. Routines can be looked up by the same slot in
  // the whole line, because a class's table of slots begins as a copy of its ancestor's.
  if (owner.kind != PropertyOwner::field) line = ancestors_of(s, place);
  line.insert(line.begin(), place);
  // Walked backwards to begin at the top: if C descends from B and B from A, `line` is C, B, A and
  // the properties come as A, B, C. Find() on the result therefore gives the text of the topmost
  // class that has the name, not that of the class itself.
  for (auto c = line.rbegin(); c != line.rend(); ++c) {
    // An ancestor can be in another group, so its own group and id are used, and that group's
    // table may be loaded now.
    const PropertySet* set = find_property_set(s, *c->group, c->id(), owner);
    if (set) all.items.insert(all.items.end(), set->items.begin(), set->items.end());
  }
  return all;
}

}  // namespace kx
