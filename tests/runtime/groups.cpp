// Compiled groups: the stored form, live values on their way into it, and bytes that are damaged.
#include "runtime/classes/groups.h"
#include "runtime/classes/stored/stored.h"

#include <gtest/gtest.h>

#include <cstring>
#include <thread>

#include "platform/date/date.h"
#include "platform/library/library.h"
#include "platform/number/number.h"
#include "runtime/engine/opcodes.h"
#include "runtime/engine/references.h"
#include "runtime/model/object.h"
#include "runtime/model/session.h"
#include "runtime/typedef/typedef.h"
#include "tests/runtime/test_session.h"

using namespace kx;

namespace {

using Bytes = std::vector<uint8_t>;

// An application with a shared variable, an event and a function, section by section.
const char* const demo_group =
    "ee00030077400100"                  // version, object type application, complete
    "10000000000000600000006000000000"  // name, times, flags
    "010010000000ffff774000808901"      // one global symbol: the declaration of class demo
    // group pool: "demo", "of_add", the record of a call
    "300000000800000020002000200020002000200020000000640065006d006f0000006f0066005f006100640064000000"
    "1b0000c01a000080280000000d000100"
    // shared variables: long gl_result
    "10003200080024000000000000002000200020002000200020002000000067006c005f0072006500730075006c007400"
    "0000140000000000ffff00001000000000000000001f0200"
    "01000100"  // one type, one class
    // name pool: "+open", "of_add"
    "2a00000000000000200020002000200020002000200000002b006f00700065006e0000006f0066005f00610064006400"
    "0000"
    // argument pool: signatures and parameter lists
    "440000001000000020002000200020002000200020000000ffff000000000000060000005100530000000000ffff0000"
    "0000000002000000ffff000000000000020000004c004c004c00000010000000070001002400000007000200"
    // type directory: demo
    "0a00780011001a0000000000000020002000200020002000200020000000640065006d006f000000140000000000ffff"
    "0000100000000000000000150000"
    "1400f00011001000000000000000200020002000200020002000200000000000"  // no enumerated values
    "01000080000000000000000000000000"                                  // type descriptor
    "774000c00200010001000000000001001c00140008000000020000000d000d00"  // class header
    // two routines: the event with its code, parameter and constants, and the function
    "0200010000000100"
    "01002a00010004001d01000020003300020000003300030000002b0028000080020000003a0103008100000000000000"
    "00000100000010006400080028000000000000002000200020002000200020002000000063006f006d006d0061006e00"
    "64006c0069006e0065000000140000000000ffff00001000000000000000000d06001000000000000000200020002000"
    "200020002000200000001000010002001d0000001d000100540000000100000001000000100064000800180000000000"
    "0000200020002000200020002000200000006100000062000000280000000000ffff00001000000000000000001d0200"
    "00000000ffff00001400000000000000001d0200100000000000000020002000200020002000200020000000"
    "1500000000801b0001000080"  // vtable records: slots 21 and 27
    // names of the routines
    "100032000b002a00000000000000200020002000200020002000200000002b006f00700065006e0000006f0066005f00"
    "6100640064000000280000000000ffff00001000000000000000001500c000000000ffff00001c000000010000000015"
    "00c0"
    "100032000b001000000000000000200020002000200020002000200000000000"  // no fields of its own
    // first values of 13 inherited fields
    "00000000000d06000000000000050700000000000005070000000000000d060000000000000d060000000000000d0600"
    "000000000005070000000000000d060000000000000d0600000000000005010000000000000d06000000000000050700"
    "0000000000050700"
    // prototypes: +open, of_add
    "100000001c00000010000000ffff0000ffff0000150000000080000000000101ffff00000000000000000000ffff0000"
    "1c0000003c00000024000000ffff0000ffff00001b0001000100000002000200ffff00000000000000000000ffff0000";

// Takes compiled groups from memory to bytes and back. They come from the hex text above, which
// this function decodes two digits at a time, from groups built in memory, and from the built-in
// library. An undamaged group that is read and written again has to give the same bytes.
// try_bytes() takes cut and changed bytes through reading, use and writing, where they may be
// refused but must do no harm. Other tests look at dumps, headers, symbol tables and limits.
Bytes demo_bytes() {
  Bytes bytes;
  for (const char* at = demo_group; *at; at += 2) bytes.push_back(uint8_t(std::stoi(std::string(at, 2), nullptr, 16)));
  return bytes;
}

// ---- A group with live values of every kind, as a compile leaves it

OBDATA make_array(SubPool& memory, uint16_t type, std::vector<ArrayBound> bounds, std::vector<OBDATA> items) {
  // No bounds means an unbounded array. It gets one dimension and a first size of 16, while a
  // fixed one is as large as its list of items.
  const bool unbounded = bounds.empty();
  // Header, bounds and items lie one behind the other in a single block, so items points just past
  // the last bound. The caller must pass as many items as the bounds ask for: {0, 1} and {5, 6}
  // need 2 * 2 = 4.
  const size_t head = sizeof(ScriptArray) + bounds.size() * sizeof(ArrayBound);
  char* block = static_cast<char*>(memory.alloc(head + items.size() * sizeof(OBDATA)));
  auto* array = new (block) ScriptArray;
  array->empty = make_node(0, flags_of_type(type), type);
  array->items = reinterpret_cast<OBDATA*>(block + head);
  array->count = uint32_t(items.size());
  array->first_size = unbounded ? 16 : array->count;
  array->dimensions = unbounded ? 1 : uint16_t(bounds.size());
  array->unbounded = unbounded;
  std::copy(bounds.begin(), bounds.end(), array->bounds().begin());
  std::copy(items.begin(), items.end(), array->items);
  return node_array(array, type);
}

// Copies the bare bytes, which does for Decimal and DateTime here but not for a type that owns
// memory.
void* copied(SubPool& memory, const auto& value) { return memory.dup(&value, sizeof value); }

// The order matters: a test picks the two arrays by their places, 14 for the strings and 15 for
// the doubles. The payloads lie in the pool that is passed in, which has to outlive the values.
std::vector<OBDATA> live_values(SubPool& m) {
  DateTime date;
  datetime_set(date, 2024, 2, 29, 13, 5, 6, 7);
  const uint8_t blob[] = {3, 0, 0, 0, 0, 0, 7, 0};  // like the text of another blob of the same length
  // The two differ only in the last byte of their content, behind zeros. A search for an equal
  // constant that stopped at a zero would take one for the other.
  const uint8_t other_blob[] = {3, 0, 0, 0, 0, 0, 8, 0};
  return {
      node_integer(-5),
      node_long(-70000),
      node_real(1.5f),
      node_double(0.1),
      node_longlong(int64_t(1) << 40),
      node_decimal(static_cast<Decimal*>(copied(m, Decimal::make(true, 2, 1250)))),
      node_string(m.dup(u"Grüße")),
      node_string(m.dup(u"")),
      node_blob(static_cast<uint8_t*>(m.dup(blob, sizeof blob))),
      node_blob(static_cast<uint8_t*>(m.dup(other_blob, sizeof other_blob))),
      node_date(static_cast<DateTime*>(copied(m, date)), type_datetime),
      node_null(type_string),
      node_enumerated(3, 0x8001, 0),
      node_object(reinterpret_cast<OB_OBJECT_BASE*>(m.alloc(8)), 0x8000, 0),
      make_array(m, type_string, {}, {node_string(m.dup(u"a")), node_string(m.dup(u"b"))}),
      make_array(m, type_double, {{0, 1}, {5, 6}}, {node_double(1), node_double(0), node_double(3), node_double(4)})};
}

void add_prototype(OB_GROUP_DATA& group, OB_CLASS_ENTRY& type, OB_PROTOTYPE::Kind kind, bool event) {
  // The number of prototypes so far serves as slot and as letter of the name: the second one gets
  // slot 1 and, being an event in full_group(), the name +e_b.
  const uint16_t i = uint16_t(type.prototypes.size());
  const std::u16string name = (event ? u"+e_" : u"f_") + std::u16string(1, char16_t(u'a' + i));
  OB_PROTOTYPE& p = type.prototypes.emplace_back();
  p.name = add_text(group.types.names, name);
  p.signature = add_text(group.types.arguments, u"LRSR[]");
  const uint32_t bounds = add_array_bounds(group.types.names, {});
  const Parameter parameters[] = {{add_text(group.types.names, u"as_text"), no_offset, type_string, 2},
                                  {no_offset, bounds, type_long, 3}};
  p.parameters = ob_add_const_data(group.types.arguments, parameters, pool_parameters, 2, sizeof parameters);
  p.alias = add_text(group.types.names, u"alias");
  p.library = add_text(group.types.names, u"some.dll");
  p.return_type = type_long;
  // The event flag goes to bit 8 and the kind to bit 9 and up. For the event of kind 1 that makes
  // 2 + 0x100 + 0x200 + 0x1000 = 0x1302.
  p.bits = uint16_t(2 | event << 8 | kind << 9 | 1 << 12);
  const uint16_t exceptions[] = {0x8000, 0x4010};
  p.exceptions = ob_add_const_data(group.types.names, exceptions, pool_u16_list, 2, sizeof exceptions);
  p.exception_count = 2;
  p.slot = i;
  p.module = ob_looksym_dup_declare(type.modules, name);
  type.modules.entries[p.module].node = make_node(i, 0x1500, no_class);
  if (kind <= OB_PROTOTYPE::script1) p.routine = ob_add_routine(type, event, i);
}

uint16_t add_type(OB_GROUP_DATA& group, std::u16string_view name, OB_TYPE_DESCRIPT::Kind kind) {
  const uint16_t index = ob_looksym_declare(group.types.types, name);
  // The node gets the place that the next line fills, so the size has to be taken before the slot
  // is added.
  group.types.types.entries[index].node = make_node(group.types.classes.size(), 0x1500, 0);
  ob_type_descript_add_slot(group.types, kind).descriptor.id = uint16_t(0x8000 | index);
  return index;
}

std::unique_ptr<OB_GROUP_DATA> full_group() {
  auto made = std::make_unique<OB_GROUP_DATA>();
  OB_GROUP_DATA& g = *made;
  g.id = 7;
  g.name = add_text(g.constants, u"w_full");
  ob_add_glbsym_class(g, u"w_full", GlobalSymbol::declared, 7, 0x8000, 0x407F);
  ob_add_glbsym_var(g, u"gs_name", GlobalSymbol::reference, type_string, 0xFFFF);
  ob_add_glbsym_func(g, u"f_global", GlobalSymbol::reference, 0xFFFF, 0xFFFF);
  add_type(g, u"w_full", OB_TYPE_DESCRIPT::a_class);
  add_type(g, u"colour", OB_TYPE_DESCRIPT::an_enum);
  add_type(g, u"w_base`cb_ok", OB_TYPE_DESCRIPT::inherited);
  g.types.classes[1]->values = {{add_text(g.types.enum_values.names, u"blue"), 1}};

  OB_CLASS_ENTRY& c = *g.types.classes[0];
  c.header.ancestor = 0x407F;
  c.header.slots = 12;
  // One prototype of each kind, in order, with kind 1 as the event.
  for (int kind = 0; kind <= OB_PROTOTYPE::extension; ++kind) add_prototype(g, c, OB_PROTOTYPE::Kind(kind), kind == 1);
  // The deleted routine leaves its place behind with kind 0, so the numbers of later routines stay
  // valid.
  ob_del_routine(c.routines[1]);
  c.vtable.resize(13);
  // Slot 2 is the class's own and slot 3 comes from its ancestor; only the first may turn up in
  // compiled after reading.
  c.vtable[2] = {0, 0, g.id, 0x8000};
  c.vtable[3] = {0, 4, 0, 0x407F};  // inherited
  c.event_map = {{100, 2}, {101, 3}};
  c.indirect_attributes = {{add_text(c.fields.names, u"of_get"), 0, 1, 0, 0}};
  c.image = live_values(g.values);
  // Each value becomes the first value of a field and of a shared variable with the same name. i
  // is used for both tables, which works because both start empty and grow together.
  for (const OBDATA& value : c.image) {
    const std::u16string name = u"field" + std::u16string(1, char16_t(u'a' + c.fields.entries.size()));
    const uint16_t i = ob_var_declare(c.fields, name, value.flags, 0x10, value.type);
    c.fields.entries[i].node = value;
    ob_var_declare(g.shared, name, value.flags, 0, value.type);
    g.shared.entries[i].node = value;
  }
  ob_array_declare(c.fields, u"grid", flags_long, 0, type_long, {false, 0, {{1, 3}, {-1, 1}}});
  // Takes fieldb away after grid was declared; grid keeps its number 16.
  ob_looksym_delete(c.fields, 1);

  Routine& r = c.routines[0];
  r.code = {4, {0, 0, 0}, {{1, 0}, {2, 4}}};
  ob_var_declare(r.locals, u"ls_text", flags_heap, 0, type_string);
  // The text lies in the group's pool but belongs to a routine's variable, and is expected in the
  // routine's own constants once stored.
  r.locals.entries[0].node = node_string(g.values.dup(u"local"));
  return made;
}

TEST(Groups, StoredFormIsKept) {
  const Bytes demo = demo_bytes();
  const GroupResult read = ob_group_read(demo, SessionMode::deployed);
  ASSERT_EQ(read.code, group_read);
  const OB_GROUP_DATA& g = *read.group;
  EXPECT_EQ(g.group_name(), u"demo");
  const OB_CLASS_ENTRY& type = *g.types.classes.at(0);
  ASSERT_EQ(type.prototypes.size(), 2u);
  EXPECT_EQ(prototype_name(g, type.prototypes[0]), u"open");
  EXPECT_EQ(get_parameter(g, type.prototypes[1], 1).type, type_long);
  EXPECT_EQ(ob_looksym_reference(type.modules, u"OF_ADD"), 1);
  EXPECT_EQ(ob_group_write(g), demo);
}

TEST(Groups, LiveValuesBecomeConstants) {
  const auto group = full_group();
  const Bytes bytes = ob_group_write(*group);
  EXPECT_EQ(ob_group_write(*group), bytes) << "writing changes nothing in the group";
  const GroupResult read = ob_group_read(bytes, SessionMode::deployed);
  ASSERT_EQ(read.code, group_read);
  const OB_GROUP_DATA& g = *read.group;
  EXPECT_EQ(ob_group_write(g), bytes);

  const OB_CLASS_ENTRY& c = *g.types.classes[0];
  const std::vector<OBDATA>& live = group->types.classes[0]->image;
  ASSERT_EQ(c.image.size(), live.size());
  for (size_t i = 0; i < live.size(); ++i) {
    const OBDATA& now = c.image[i];
    EXPECT_EQ(now.type, live[i].type) << i;
    // Values that fit into a node are stored in place and must be equal, except that a reference
    // to an object becomes 0, since an address means nothing in stored bytes.
    if (now.style() != style_constant) {
      EXPECT_EQ(now.u, now.is_object() ? 0 : live[i].u) << i;
      continue;
    }
    EXPECT_TRUE(now.u & pool_of_group);
    if (now.is_array()) continue;
    // These two hold their 8 bytes in the live node itself, while the kinds handled below point to
    // a block.
    if (now.type == type_double || now.type == type_longlong) {
      EXPECT_EQ(std::memcmp(g.constants.at(uint32_t(now.u), 8), &live[i].u, 8), 0) << i;
    } else {
      const void* payload = payload_constant(g.constants, uint32_t(now.u), now.type);
      ASSERT_TRUE(payload) << i;
      // Checked first, so that the comparison stays within both blocks.
      ASSERT_EQ(pool_block_size(payload), pool_block_size(live[i].p)) << i;
      EXPECT_EQ(std::memcmp(payload, live[i].p, pool_block_size(payload)), 0) << i;
    }
  }
  const auto texts = get_array_constant(g.constants, uint32_t(c.image[14].u));
  ASSERT_TRUE(texts && texts->unbounded && texts->items.size() == 2);
  EXPECT_EQ(std::u16string_view(text_constant(g.constants, uint32_t(texts->items[1].u))), u"b");
  const auto grid = get_array_constant(g.constants, uint32_t(c.image[15].u));
  ASSERT_TRUE(grid && grid->bounds.size() == 2 && grid->items.size() == 4);
  EXPECT_EQ(grid->bounds[1].upper, 6);

  ASSERT_EQ(c.compiled.size(), 1u);
  EXPECT_EQ(c.compiled[0].slot, 2);
  EXPECT_EQ(c.routines[1].kind, 0);
  const OBDATA& local = c.routines[0].locals.entries[0].node;
  EXPECT_EQ(std::u16string_view(text_constant(c.routines[0].constants, uint32_t(local.u))), u"local");
  EXPECT_EQ(get_array_bounds(c.fields.names, c.fields.entries.back().extra)->bounds[1].lower, -1);
  EXPECT_EQ(ob_looksym_reference(c.fields, u"fieldb"), 0xFFFF);
}

// The built-in classes: a line of descendants, each with a function of its own.
Bytes built_in_bytes(int count) {
  OB_GROUP_DATA g;
  for (int i = 0; i < count; ++i) {
    const uint16_t index = add_type(g, u"c" + std::u16string(1, char16_t(0x4E00 + i)), OB_TYPE_DESCRIPT::a_class);
    OB_CLASS_ENTRY& type = *g.types.classes[index];
    // Built-in classes have ids from 0x4000, not from 0x8000 as add_type() gives them, and the
    // ancestor is the id before: 0x4002 descends from 0x4001. The first has none.
    type.descriptor.id = uint16_t(0x4000 | index);
    type.header.ancestor = i ? type.descriptor.id - 1 : no_class;
    type.header.slots = uint16_t(i + 1);
    add_prototype(g, type, OB_PROTOTYPE::native, false);
    // add_prototype() has given slot 0, as this is the first prototype of its class; the new
    // function belongs in the slot behind the inherited ones.
    type.prototypes[0].slot = uint16_t(i);
    type.compiled = {{uint16_t(i), 0, type.descriptor.id}};
    type.image.assign(size_t(i) + 1, node_double(0.5));
  }
  return ob_group_write(g);
}

// They are read when they are first asked for, by whatever thread comes first.
TEST(Groups, ThreadsShareBuiltInClasses) {
  constexpr int count = 40;
  const Bytes bytes = built_in_bytes(count);
  EXPECT_EQ(ob_group_write(*ob_group_read(bytes, SessionMode::deployed, true).group), bytes);
  // Read afresh, so that the threads start with classes nobody has asked for yet.
  const GroupResult read = ob_group_read(bytes, SessionMode::deployed, true);
  read.group->id = 0;
  OB_CLASS_ENTRY* found[4][count];
  TestSession sessions[4];
  std::vector<std::thread> threads;
  for (int t = 0; t < 4; ++t) {
    threads.emplace_back([&, t] {
      TestSession& session = sessions[t];
      session->typedef_group = read.group.get();
      for (int i = 0; i < count; ++i) {
        // Even threads begin with the deepest class, which needs its whole line of ancestors, and
        // odd ones with the root, so that their requests meet.
        const int c = t % 2 ? i : count - 1 - i;
        OB_GROUP_DATA* group = read.group.get();
        found[t][c] = ob_get_class_entry(session, group, uint16_t(0x4000 + c));
        EXPECT_EQ(found[t][c]->vtable.size(), size_t(c + 1));
        EXPECT_EQ(found[t][c]->vtable.front().type, 0x4000);
        EXPECT_EQ(found[t][c]->image.back().d, 0.5);
        EXPECT_EQ(found[t][c]->runtime->depth, c);
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  // Compares addresses: the threads must have been given the same entries, not equal copies.
  for (int t = 1; t < 4; ++t) EXPECT_TRUE(std::equal(found[0], found[0] + count, found[t]));
}

// The machine's own library: 302 types with everything that a class can have.
TEST(Groups, BuiltInLibraryIsWrittenAsItWasRead) {
  const Library library(builtin_library_image());
  for (const LibraryEntry& entry : library.entries()) {
    if (entry.name.ends_with(class_sizes_suffix)) continue;
    const LibraryData data = library.read(entry.name);
    const auto* first = reinterpret_cast<const uint8_t*>(data.bytes.data());
    const Bytes bytes(first, first + data.bytes.size());
    for (const bool lasting : {false, true}) {
      const GroupResult read = ob_group_read(bytes, SessionMode::deployed, lasting);
      ASSERT_EQ(read.code, group_read) << to_utf8(entry.name);
      EXPECT_TRUE(ob_group_write(*read.group) == bytes) << to_utf8(entry.name) << (lasting ? ", on demand" : "");
    }
  }
}

// What a user of the group does without further checks.
void use(const OB_GROUP_DATA& g) {
  for (const auto& type : g.types.classes) {
    for (const OB_PROTOTYPE& p : type->prototypes) {
      prototype_name(g, p);
      for (int i = 0; i < p.parameter_count(); ++i) get_parameter(g, p, i);
      get_exceptions(g, p);
    }
    for (const OBDATA& node : type->image) {
      // A number read from bytes must not be taken for an address, so an object can only be null
      // here.
      ASSERT_TRUE(!node.is_object() || !node.u);
      if (node.style() != style_constant) continue;
      // The answers don't matter; the calls only have to get by with whatever the reader let
      // through.
      if (node.is_array()) get_array_constant(g.constants, uint32_t(node.u));
      else payload_constant(g.constants, uint32_t(node.u), node.type);
    }
  }
}

// Gives the reader's code if there is no group. Otherwise the group is used and written again, and
// the answer is group_read.
uint32_t try_bytes(const Bytes& bytes) {
  static int count = 0;
  const GroupResult read = ob_group_read(bytes, SessionMode::deployed);
  if (!read.group) return read.code;
  use(*read.group);
  ob_group_write(*read.group);
  if (++count % 64 == 0) dump_group(*read.group, DumpLevel::code, nullptr, true);
  return group_read;
}

TEST(Groups, DamagedBytesDoNoHarm) {
  for (const Bytes& whole : {demo_bytes(), ob_group_write(*full_group())}) {
    // Each shorter beginning, the empty one included, has to be recognized as cut off.
    for (size_t size = 0; size < whole.size(); ++size) {
      EXPECT_EQ(try_bytes({whole.begin(), whole.begin() + ptrdiff_t(size)}), group_damaged) << size;
    }
    Bytes bytes = whole;
    size_t refused = 0;
    for (size_t i = 0; i < whole.size(); ++i) {
      for (const uint8_t change : {0x01, 0x80, 0xFF}) {
        // The change starts from the whole bytes, not from the previous change, and an exclusive
        // or with a number other than 0 gives a different byte for sure.
        bytes[i] = whole[i] ^ change;
        const uint32_t code = try_bytes(bytes);
        refused += code != group_read;
        // The first 24 bytes are the header, 8 + 16, where a change may also mean another version
        // or an incomplete group, so other codes are allowed there.
        EXPECT_TRUE(code == group_read || code == group_damaged || i < 24) << i << " gives " << code;
      }
      bytes[i] = whole[i];
    }
    // Guards against a reader that accepts everything, with which the loop would prove little.
    EXPECT_GT(refused, 0u);
  }
}

TEST(Groups, DumpSaysWhatNumbersMean) {
  const GroupResult demo = ob_group_read(demo_bytes(), SessionMode::deployed);
  const std::string text = dump_group(*demo.group, DumpLevel::code);
  for (const char* line : {"\n    of_add RoutId(1) vtab(27) mod(1) proto(1) args(2) LLL  ; long of_add(long, long)\n",
                           "\n      @000 (SM_PUSH_SHARED_VAR_LV 0), opcode: 285  ; gl_result  ; line 1\n",
                           "\n      @018 (SM_DOTFUNCCALL 40 32768 2 0), opcode: 43  ; of_add\n"}) {
    EXPECT_NE(text.find(line), text.npos) << line << text;
  }
  EXPECT_EQ(dump_group(*demo.group, DumpLevel::classes).find("opcode"), text.npos);
  const auto group = full_group();
  Routine& routine = group->types.classes[0]->routines[0];
  // The record names no field, so the dump has to fall back on its index, 5. Its offset follows
  // the opcode as two words, low one first.
  const FieldRef nameless{.name = no_offset, .index = 5};
  const uint32_t record = ob_add_const_data(routine.constants, &nameless, pool_field_ref, 1, sizeof nameless);
  routine.code.code = {SM_PUSH_CONST_REF, uint16_t(record), uint16_t(record >> 16)};
  // The group goes in without being stored first, so its values are still live: the negative
  // decimal made of 1250 with 2 places prints as -12.50.
  const std::string full = dump_group(*group, DumpLevel::code, nullptr, true);
  for (const char* line : {"opcode: 31  ; number 5", "string = \"Gr\u00fc\u00dfe\"", "{1, 0, 3, 4}", "-12.50",
                           "2024-02-29 13:05:06.000007",
                           "private event long e_b(ref string as_text, ref long[]) throws w_full, class 4010",
                           "grid, field id: 16  ; long[3, -1 to 1]", "Enum colour  ; blue = 1"}) {
    EXPECT_NE(full.find(line), full.npos) << line << full;
  }
}

TEST(Groups, HeadersDecideWhatIsRead) {
  const Bytes demo = demo_bytes();
  const struct {
    size_t at;
    uint8_t value;
    SessionMode mode;
    uint32_t code;
  } cases[] = {
      {0, 0xED, SessionMode::deployed, group_too_old},    {6, 0, SessionMode::deployed, group_incomplete},
      {20, 4, SessionMode::deployed, group_not_for_mode}, {20, 4, SessionMode::extension_import, group_read},
      {20, 4, SessionMode::compile_planning, group_read}, {0, 0xEF, SessionMode::deployed, group_too_new},
      {7, 0x80, SessionMode::deployed, group_too_new},
  };
  // Byte 0 is the low byte of the version: 0xEE is accepted, one less is too old and one more too
  // new. Byte 6 says whether the group is complete, and a 4 in byte 20 is refused in one of the
  // three modes tried.
  for (const auto& c : cases) {
    Bytes bytes = demo;
    bytes[c.at] = c.value;
    EXPECT_EQ(ob_group_read(bytes, c.mode).code, c.code) << c.at << ' ' << int(c.value);
    // Reading just the global symbols is less strict: of these headers it refuses only the ones
    // that are too new.
    EXPECT_EQ(ob_group_glbsym_read(bytes).code, c.code == group_too_new ? c.code : group_read);
  }
  EXPECT_EQ(read_group_header(demo)->object_type, 0x4077);
}

// Groups made by earlier versions still tell what they declare.
TEST(Groups, OldGlobalSymbolsAreRead) {
  const struct {
    uint32_t version;
    Bytes bytes;
  } cases[] = {
      {0x30000,
       {4, 0, 1, 0, 0, 0, 2, 0, 0, 0, 0, 0, 1, 0, 4, 0, 9, 0, 2, 0, 5, 0, 8, 0, 8, 0, 0, 0, 0, 0, 0, 0, 'x', 0, 0, 0}},
      {0x30003, {4, 0, 0, 0, 1, 0, 0, 0, 2, 0, 0, 0, 0, 0, 1,   0, 4, 0, 0, 0, 9, 0, 2, 0, 5, 0,
                 8, 0, 8, 0, 0, 0, 8, 0, 0, 0, 0, 0, 0, 0, 'x', 0, 0, 0, 1, 0, 4, 0, 0, 0, 1, 0}},
  };
  for (const auto& c : cases) {
    Bytes bytes(8);
    std::memcpy(bytes.data(), &c.version, 4);
    bytes.insert(bytes.end(), c.bytes.begin(), c.bytes.end());
    const GroupResult read = ob_group_glbsym_read(bytes);
    ASSERT_EQ(read.code, group_read) << std::hex << c.version;
    EXPECT_EQ(read.group->group_name(), u"x");
    const GlobalSymbol* symbol = ob_glbsym_decl_search(*read.group, u"X", GlobalSymbol::variable);
    ASSERT_TRUE(symbol);
    EXPECT_EQ(symbol->index, 5);
    if (c.version < 0x30001) continue;
    EXPECT_EQ(read.group->constants.mappings.at(0).offset, 4u);
  }
}

TEST(Groups, NamesKeepTheirIndexes) {
  SymbolTable table;
  EXPECT_EQ(ob_looksym_declare(table, u"first"), 0);
  EXPECT_EQ(ob_looksym_declare(table, u"second"), 1);
  EXPECT_EQ(ob_looksym_declare(table, u"FIRST"), 0);
  // Unlike the declaration before it, which finds the name in spite of its case, this adds a
  // second entry with the same name. The search from entry 0 onward then finds it at 2.
  EXPECT_EQ(ob_looksym_dup_declare(table, u"first"), 2);
  EXPECT_EQ(ob_looksym_next_reference(table, u"First", 0), 2);
  EXPECT_EQ(ob_looksym_next_reference(table, u"First", 2), 0xFFFF);
  // Deleting leaves the entry and its name in place, so later indexes stay the same; the name is
  // no longer found, and declaring it again gives 3.
  ob_looksym_delete(table, 1);
  EXPECT_EQ(ob_looksym_declare(table, u"second"), 3);
  EXPECT_EQ(table.name(1), u"second");
  // Renames entry 3, the only "second" still in use, which becomes the third "first". The next
  // call finds nothing to rename.
  EXPECT_TRUE(ob_looksym_rename(table, u"second", u"first"));
  EXPECT_FALSE(ob_looksym_rename(table, u"second", u"third"));
  EXPECT_EQ(ob_looksym_next_reference(table, u"first", 2), 3);
  // 4 entries exist, so 3272 of these names fit before the table is full at 3276. Character 0x4E64
  // is number 100 in the loop and gets index 104.
  for (int i = 0; i < 4000; ++i) ob_looksym_declare(table, u"n" + std::u16string(1, char16_t(0x4E00 + i)));
  EXPECT_EQ(table.entries.size(), 3276u);
  EXPECT_EQ(ob_looksym_reference(table, u"n\x4E64"), 104);
  EXPECT_EQ(ob_looksym_declare(table, u"one more"), 0xFFFF);
  EXPECT_EQ(ob_looksym_reference(table, u"first"), 0);
}

TEST(Groups, ClassReferencesKeepTheLowestLevel) {
  OB_GROUP_DATA g;
  EXPECT_EQ(ob_add_glbsym_class(g, u"n_a", GlobalSymbol::used, 1, 0x8000, 0x4000), 0);
  EXPECT_EQ(ob_add_glbsym_class(g, u"N_A", GlobalSymbol::ancestor, 2, 0x8001, 0x4000), 0);
  EXPECT_EQ(ob_add_glbsym_class(g, u"n_a", GlobalSymbol::used, 2, 0x8001, 0x4000), 0);
  // The second call changed the entry from used to ancestor, and the third, with used again,
  // didn't take that back.
  EXPECT_EQ(g.globals[0].level(), GlobalSymbol::ancestor);
  // A declaration gets an entry of its own and isn't merged with the reference.
  EXPECT_EQ(ob_add_glbsym_class(g, u"n_a", GlobalSymbol::declared, 2, 0x8001, 0x4000), 1);
  EXPECT_EQ(ob_glbsym_decl_search(g, u"n_a", GlobalSymbol::type), &g.globals[1]);
}

TEST(Groups, TooLargeForTheStoredFormIsRefused) {
  const auto group = full_group();
  // 0x8000 words are 65536 bytes, one more than 16 bits can count. Writing must refuse this rather
  // than cut the size off.
  group->types.classes[0]->routines[0].code.code.resize(0x8000);
  EXPECT_THROW(ob_group_write(*group), std::length_error);
}

}  // namespace

// Stands outside the unnamed namespace, so other test files can link to it by declaring it.
std::vector<uint8_t> demo_application() { return demo_bytes(); }
