// Objects in places: who holds them, when they end, and what the collector finds.
#include <algorithm>

#include <gtest/gtest.h>

#include "runtime/classes/classes.h"
#include "runtime/model/array.h"
#include "runtime/objmgr/objects/search.h"
#include "runtime/objmgr/objmgr.h"
#include "tests/runtime/machine.h"

namespace kx {
namespace {

class Objects : public testing::Test {
 protected:
  Objects() { s->running = true; }
  OB_OBJECT_LOCAL* create(uint16_t type) { return static_cast<OB_OBJECT_LOCAL*>(s.create(type)); }
  void hold(OBDATA& place, OB_OBJECT_BASE* object) { ot_assign_lvalue_obinst(s, place, object); }
  void collect() { ob_run_garbage_collection(s); }

  Machine s;
  const OBDATA reference = object_of(0x8000);  // to the first class that a test makes
  const uint16_t node = s.add_class(u"n_node", {reference, reference, node_empty(type_string)}, 2);
};

TEST_F(Objects, EndWithTheirLastPlace) {
  std::vector<OBDATA> places(20'000, reference);
  OB_OBJECT_LOCAL* o = create(node);
  for (OBDATA& place : places) hold(place, o);
  for (size_t i = 0; i + 1 < places.size(); i += 2) ob_clear_instance_ref(s, &places[i]);
  EXPECT_EQ(o->holder_count, 10'000);
  o->destroy();  // empties the others
  EXPECT_TRUE(std::all_of(places.begin(), places.end(), [](const OBDATA& n) { return !n.object; }));
  hold(places[0], create(node));
  hold(places[0], create(node));
  EXPECT_EQ(s.live(node), 1u);
  ob_clear_instance_ref(s, &places[0]);
  EXPECT_EQ(s.live(node), 0u);
}

TEST_F(Objects, LongChainsEndWithoutDeepCalls) {
  OBDATA first = reference;
  for (int i = 0; i < 300'000; ++i) {
    OB_OBJECT_LOCAL* o = create(node);
    hold(o->fields()[0], first.object);
    hold(first, o);
  }
  ob_clear_instance_ref(s, &first);
  EXPECT_EQ(s.live(node), 0u);
}

TEST_F(Objects, RingsAreCollectedAndTheirMemoryIsUsedAgain) {
  const SessionClass& type = *session_class(s, s->current_group, node);
  size_t slabs = 0;
  for (int round = 0; round < 10; ++round) {
    OB_OBJECT_LOCAL* first = create(node);
    OB_OBJECT_LOCAL* last = first;
    for (int i = 0; i < 20'000; ++i) {
      OB_OBJECT_LOCAL* next = create(node);
      hold(last->fields()[0], next);
      hold(next->fields()[1], last);
      set_string_field(next, 2, u"text");
      last = next;
    }
    hold(last->fields()[0], first);
    EXPECT_EQ(s.live(node), 20'001u);
    collect();
    EXPECT_EQ(s.live(node), 0u);
    if (!round) slabs = type.slabs.size();
  }
  EXPECT_EQ(type.slabs.size(), slabs);
}

// Between calls, too, but only when something may have come loose.
TEST_F(Objects, RingsAreCollectedUnasked) {
  RingSearch& search = state_of<RingSearch>(s);
  const auto left_by_a_pause = [&] {
    s->objects.gc_last_tick = tick_count() - 1000;
    s->gc_interval = 500;
    search.duration = 0;
    collect_garbage_if_due(s);
    return s.live(node);
  };
  const auto ring = [this] {
    OB_OBJECT_LOCAL *a = create(node), *b = create(node);
    hold(a->fields()[0], b);
    hold(b->fields()[0], a);
    return a;
  };
  OBDATA old;
  refer_from_outside(s, &old, ring());
  ring();
  EXPECT_EQ(left_by_a_pause(), 2u);
  EXPECT_FALSE(search.needed);
  ob_clear_instance_ref(s, &old);  // one that was there at the last search
  EXPECT_EQ(left_by_a_pause(), 0u);
  ring();  // nothing listed lets go of this one
  EXPECT_EQ(left_by_a_pause(), 0u);
  EXPECT_FALSE(search.needed);
}

// What may hold a ring: variables of the group, arrays, places outside, the value stack, native code, requests.
TEST_F(Objects, InUseAreNotCollected) {
  const auto ring = [this] {
    OB_OBJECT_LOCAL *a = create(node), *b = create(node);
    hold(a->fields()[0], b);
    hold(b->fields()[0], a);
    return a;
  };
  s->group_table[0].shared.resize(2);
  for (LookupEntry& variable : s->group_table[0].shared) variable.node = reference;
  OBDATA& shared = s->group_table[0].shared[0].node;
  shared.flags |= flag_in_use;
  hold(shared, ring());
  OBDATA& array = s->group_table[0].shared[1].node;
  array = node_array(ot_array_create_unbounded(s, class_handle(0, node), 0, 5), node, 0);
  array.flags |= flag_in_use;
  hold(*array.array->at(3), ring());
  OBDATA outside;
  refer_from_outside(s, &outside, ring());
  OT_EXPR_STACK_SLOT& slot = *s->engine.expr_stack_top++;
  slot.node = reference;
  slot.node.object = ring();
  OB_OBJECT_LOCAL* native = ring();
  ++native->holder_count;
  ring();
  EXPECT_EQ(s.live(node), 12u);
  collect();
  EXPECT_EQ(s.live(node), 10u);
  --s->engine.expr_stack_top;
  --native->holder_count;
  ob_clear_instance_ref(s, &outside);
  ot_free_out_node(s, array);
  ot_free_out_node(s, shared);
  collect();
  EXPECT_EQ(s.live(node), 0u);
}

// Each destructor adds 1 to the first field of the object in its own first field.
TEST_F(Objects, DestructorsRunOnceAndMayMakeObjects) {
  const uint16_t counter = s.add_class(u"n_counter", {node_long(0)}, 2);
  const uint16_t noisy = s.add_class(u"n_noisy", {object_of(counter), object_of(0x8002), object_of(0x8002)}, 2);
  ASSERT_EQ(noisy, 0x8002);
  const uint32_t count = s.field(0), own = s.field(0);
  const auto low = [](uint32_t v) { return int(v & 0xFFFF); };
  const auto high = [](uint32_t v) { return int(v >> 16); };
  s.script(noisy, 1, u"destructor", type_void, 0, {object_of(noisy)},
           Code()({SM_PUSH_THIS, SM_PUSH_CONST_REF, low(own), high(own), SM_DOT, 0})(
               {SM_PUSH_CONST_REF, low(count), high(count), SM_DOT_LV, 1, SM_PUSH_CONST_LONG, 1, 0})(
               {SM_ADDASSIGN_LONG, 1, 0, SM_RETURN, 0, 0}));
  OBDATA total;
  refer_from_outside(s, &total, create(counter));
  for (int i = 0; i < 3; ++i) {
    OB_OBJECT_LOCAL *a = create(noisy), *b = create(noisy);
    for (OB_OBJECT_LOCAL* o : {a, b}) hold(o->fields()[0], total.object);
    hold(a->fields()[1], b);
    hold(b->fields()[1], a);
  }
  collect();
  EXPECT_EQ(s.live(noisy), 0u);
  EXPECT_EQ(ob_get_long_field(total.object, 0), 6);
  ob_clear_instance_ref(s, &total);
}

TEST_F(Objects, StructureWithinItselfIsAnError) {
  OBDATA inner = object_of(0x8001);
  inner.flags |= flag_autoinstantiate;
  const OB_CLASS_HNDL type = s.TestSession::add_class(u"s_ring", {inner}, true);
  ASSERT_EQ(handle_class(type), 0x8001);
  EXPECT_EQ(ob_create_object(s, type), nullptr);
  EXPECT_EQ(s.error(), 97u);
  EXPECT_EQ(s.live(0x8001), 0u);
}

}  // namespace
}  // namespace kx
