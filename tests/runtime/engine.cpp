// What scripts can't reach of the interpreter: damaged code, stops from other threads, exceptions and memory at the
// edges. Small programs of p-code stand in for scripts.
#include <gtest/gtest.h>

#include <random>
#include <thread>

#include "platform/thread/thread.h"
#include "runtime/engine/engine.h"
#include "tests/runtime/machine.h"

namespace kx {
namespace {

// Runs small hand-assembled programs on one object of a class and compares their results, errors
// and leftovers. The fixture writes the scripts into numbered slots before it creates the object
// they run on. run() starts a slot and turns its result into text, and expect_quiet() tells
// whether stacks, frames, exceptions and objects are back where they were. Further tests stop
// scripts from a second thread or feed the engine words that no sound program contains.
const OBDATA a_long = node_long(0), a_double = node_double(0), a_string = node_empty(type_string);
OBDATA array_of(OBDATA item) {
  item.flags |= flag_array;
  return item;
}
constexpr uint16_t error_class = 0x4102;
// Operands are 16-bit words, so a 32-bit reference is written as two of them, low word first:
// 0x80000028 becomes 40 and 32768.
int low(uint32_t v) { return int(v & 0xFFFF); }
int high(uint32_t v) { return int(v >> 16); }

// Scripts of one class that call each other and do most kinds of work.
class Programs : public testing::Test {
 protected:
  enum Slot : uint16_t {
    fib = 2,
    forever,
    deep,
    thrower,
    catcher,
    text,
    items,
    suicide,
    temporary,
    change,
    changer,
    slots
  };

  Programs() {
    type = m.add_class(u"n_test", {node_long(0), node_long(0), node_empty(type_string)}, slots);
    write_calls();
    write_exceptions();
    write_values();
    object = m.create(type);
    // The fixture's own hold, taken by hand and given back in the destructor. It is the 1 that
    // expect_quiet() compares with, so a script that keeps or drops a hold shows up there.
    ++object->holder_count;
  }
  ~Programs() override { --object->holder_count; }

  void script(uint16_t slot, uint16_t result, int parameters, std::vector<OBDATA> variables, const Code& code) {
    m.script(type, slot, u"f" + longlong_text(slot), result, parameters, std::move(variables), code);
  }
  // this.slot(arguments that are on the stack already behind this)
  Code& call(Code& c, uint16_t slot, int arguments) {
    const uint32_t ref = m.call(slot);
    // The object and its arguments have to leave the stack after the call, so arguments + 1 values
    // are popped, 2 for fib. The result remains for the next instruction.
    return c({SM_DOTFUNCCALL, low(ref), high(ref), arguments, 0, SM_POP_N_TIMES, arguments + 1});
  }

  void write_calls() {
    Code f, d, s, t;
    f({SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_LONG, 2, 0, SM_LT_LONG})
        .jump(SM_JUMPFALSE, {"more"})({SM_PUSH_LOCAL_VAR, 0, SM_RETURN, 1, 0})
        .here("more");
    // Each pass leaves one result on the stack, fib(n - 1) and then fib(n - 2), for the
    // SM_ADD_LONG that follows the loop.
    for (int less : {1, 2})
      call(f({SM_PUSH_THIS, SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_LONG, less, 0, SM_SUB_LONG}), fib, 1);
    script(fib, type_long, 1, {a_long}, f({SM_ADD_LONG, SM_RETURN, 1, 0}));
    script(forever, type_long, 0, {a_long},
           Code().here("top")({SM_PUSH_LOCAL_VAR_LV, 0, SM_INCR_LONG, 0, 0}).jump(SM_JUMP, {"top"}));
    script(deep, type_long, 0, {a_string},
           call(d({SM_PUSH_THIS}), deep, 0)({SM_PUSH_CONST_LONG, 1, 0, SM_ADD_LONG, SM_RETURN, 1, 0}));
    // destroy o; return this.fib(1)
    call(s({SM_PUSH_LOCAL_VAR, 0, SM_DESTROY, SM_PUSH_THIS, SM_PUSH_CONST_LONG, 1, 0}), fib, 1);
    script(suicide, type_long, 1, {object_of(type)}, s({SM_RETURN, 1, 0}));
    const uint32_t class_ref = m.class_ref(type);
    // The new object takes the place that `this` has in other calls. Only the stack refers to it,
    // so it must be gone afterwards for expect_quiet() to count one live object. fib(9) gives 34.
    call(t({SM_CREATE_EXT_OBJ, low(class_ref), high(class_ref), SM_PUSH_CONST_LONG, 9, 0}), fib, 1);
    script(temporary, type_long, 0, {}, t({SM_RETURN, 1, 0}));
  }

  void write_exceptions() {
    const uint32_t error = m.class_ref(error_class);
    script(thrower, type_long, 0, {a_string}, Code()({SM_CREATE_EXT_OBJ, low(error), high(error), SM_THROW_EXCEPTION}));
    // try  r = 10 + this.thrower()  catch (runtimeerror e)  r = 42  finally  r++  end try;  return r
    Code c;
    // The exception arrives in the middle of an expression, with the place of r, the 10 and `this`
    // on the stack, and these have to be dropped. r gets 42 in the catch part, and at "leave" the
    // finally part runs once as a subroutine, which makes 43.
    c.jump(SM_PUSH_TRY, {"catch", "leave"})({SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_CONST_LONG, 10, 0, SM_PUSH_THIS});
    call(c, thrower, 0)({SM_ADD_LONG, SM_ASSIGN_LONG, 0})
        .jump(SM_JUMP, {"leave"})
        .here("catch")({SM_PUSH_LOCAL_VAR_RP, 1, SM_CATCH_EXCEPTION})
        .jump(SM_JUMPFALSE, {"leave"})({SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_CONST_LONG, 42, 0, SM_ASSIGN_LONG, 0})
        .here("leave")
        .jump(SM_GOSUB, {"finally"})({SM_POP_TRY, SM_PUSH_LOCAL_VAR, 0, SM_RETURN, 1, 0})
        .here("finally")({SM_PUSH_LOCAL_VAR_LV, 0, SM_INCR_LONG, 0, 0, SM_RETURN_SUB});
    script(catcher, type_long, 0, {a_long, object_of(error_class)}, c);
  }

  // The loop in items compares i with n before it counts i up and jumps on that answer, so its
  // body runs at least once. For n = 100 it stores 10000 in a[100], and the upper bound of 100
  // makes that 10100.
  void write_values() {
    // s = s + "ab"; s = s + s; return s + s
    const uint32_t ab = m.text(u"ab");
    script(
        text, type_string, 1, {a_string},
        Code()({SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_LOCAL_VAR, 0, SM_PUSH_CONST_STRING, low(ab), high(ab), SM_CAT_STRING,
                SM_POP_POP, SM_ASSIGN_STRING, 0})({SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_LOCAL_VAR, 0, SM_PUSH_LOCAL_VAR, 0,
                                                   SM_CAT_STRING, SM_POP_POP, SM_ASSIGN_STRING, 0})(
            {SM_PUSH_LOCAL_VAR, 0, SM_PUSH_LOCAL_VAR, 0, SM_CAT_STRING, SM_POP_POP, SM_RETURN, 1, 0}));
    // long a[]; for i = 1 to n  a[i] = i * i  next;  return a[n] + upperbound(a)
    script(
        items, type_long, 1, {a_long, array_of(a_long), a_long},
        Code()({SM_PUSH_LOCAL_VAR_LV, 2, SM_PUSH_CONST_LONG, 1, 0, SM_ASSIGN_LONG, 0})
            .here("body")({SM_PUSH_LOCAL_VAR, 1, SM_PUSH_LOCAL_VAR, 2, SM_CALC_UNBOUNDED_ARRAY_BOUND, SM_INDEX_LV})(
                {SM_PUSH_LOCAL_VAR, 2, SM_PUSH_LOCAL_VAR, 2, SM_MULT_LONG, SM_ASSIGN_LONG, 0})(
                {SM_PUSH_LOCAL_VAR, 2, SM_PUSH_LOCAL_VAR, 0, SM_LT_LONG, SM_PUSH_LOCAL_VAR_LV, 2, SM_INCR_LONG, 0, 0})
            .jump(SM_JUMPTRUE, {"body"})(
                {SM_PUSH_LOCAL_VAR, 1, SM_PUSH_LOCAL_VAR, 0, SM_CALC_UNBOUNDED_ARRAY_BOUND, SM_INDEX_ERR_CHK})(
                {SM_PUSH_LOCAL_VAR, 1, SM_UPPERBOUND, 1, 0, SM_ADD_LONG, SM_RETURN, 1, 0}));
    // subroutine changer(ref long by): by = by + 5;  change(): long n = 1; this.changer(n); return n
    script(changer, type_void, 1, {reference_to(type_long)},
           Code()({SM_PUSH_LOCAL_ARGREF_LV, 0, SM_PUSH_LOCAL_ARGREF, 0, SM_PUSH_CONST_LONG, 5, 0, SM_ADD_LONG,
                   SM_ASSIGN_LONG, 0, SM_RETURN, 0, 0}));
    const uint32_t ref = m.call(changer);
    // This call is written out instead of using call(), because the reference made for the
    // argument is given up with SM_FREE_REF_PAK_N between the call and the pops. n is 1 before and
    // 6 after.
    script(change, type_long, 0, {a_long},
           Code()({SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_CONST_LONG, 1, 0, SM_ASSIGN_LONG, 0, SM_PUSH_THIS,
                   SM_PUSH_LOCAL_VAR_RP,
                   0})({SM_DOTFUNCCALL, low(ref), high(ref), 1, 0, SM_FREE_REF_PAK_N, 1, SM_POP_N_TIMES, 2,
                        SM_LVALUE_EXPR})({SM_PUSH_LOCAL_VAR, 0, SM_RETURN, 1, 0}));
  }

  std::string run(uint16_t slot, std::vector<OBDATA> arguments = {}) {
    OBDATA result = m.run(object, slot, std::move(arguments));
    const std::string text = show(result);
    ot_free_out_node(m, result);
    return text;
  }
  // Has to hold after an error or a stop as well as after a normal return. The one live object is
  // the fixture's own, so temporary ones must be gone.
  void expect_quiet() {
    const EngineState& e = m->engine;
    EXPECT_EQ(e.expr_stack_top, e.expr_stack);
    EXPECT_EQ(e.frame, e.frames);
    EXPECT_TRUE(e.tries.empty() && e.gosubs.empty() && !e.pending_exception && !e.last_exception);
    EXPECT_EQ(object->holder_count, 1);
    EXPECT_EQ(m.live(type), 1u);
  }

  Machine m;
  uint16_t type = 0;
  OB_OBJECT_BASE* object = nullptr;
};

TEST_F(Programs, Work) {
  for (bool watched : {false, true}) {
    if (watched) m->engine.request(attention_debugger);  // the code with hooks
    EXPECT_EQ(run(fib, {node_long(20)}), "long 6765");
    EXPECT_EQ(run(catcher), "long 43");
    EXPECT_EQ(run(text, {node_string(m, u"x")}), "string xabxabxabxab");
    EXPECT_EQ(run(items, {node_long(100)}), "long 10100");
    EXPECT_EQ(run(change), "long 6");
    EXPECT_EQ(run(temporary), "long 34");
    expect_quiet();
  }
}

TEST_F(Programs, EndlessRecursionIsAnError) {
  run(deep);
  EXPECT_EQ(m.error(), 108u);
  expect_quiet();
}

TEST_F(Programs, AnObjectDiesInItsOwnFunction) {
  OB_OBJECT_BASE* victim = m.create(type);
  // The victim is both the target and the argument, so SM_DESTROY removes the object whose
  // function is running, and the next call through `this` fails.
  m.run(victim, suicide, {node_object(victim, type, 0)});
  EXPECT_EQ(m.error(), 2u);  // `this` is gone
  EXPECT_EQ(m.live(type), 1u);
}

using ProgramsThread = Programs;
TEST_F(ProgramsThread, AnotherThreadStopsThem) {
  // One is a loop within a single script, the other consists of nested calls; fib(60) would need
  // about 5 million million of them.
  for (uint16_t slot : {forever, fib}) {
    // A stop that comes too early refuses the call: the runner's own time tells that it is under way.
    std::thread stopper([this, under_way = process_cpu_nano() + 100'000'000] {
      // Process time less the stopper's own is what the runner has used; the stop is sent once
      // that has grown by 100 ms.
      while (process_cpu_nano() - thread_cpu_nano() < under_way)
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
      m->engine.request(attention_stop);
    });
    run(slot, slot == fib ? std::vector{node_long(60)} : std::vector<OBDATA>());
    stopper.join();
    EXPECT_EQ(m.status, call_stopped);
    // The flag outlasts the stopped run and would refuse the next round's call.
    m->engine.set_halt_flag(false);
    expect_quiet();
  }
}

TEST_F(Programs, DamagedCodeIsRefused) {
  const std::vector<uint16_t> codes[] = {{600},                    // no such instruction
                                         {SM_PUSH_CONST_LONG, 1},  // cut off
                                         {SM_JUMP, 3},             // into an instruction
                                         {SM_JUMP, 100},
                                         {SM_ADD_LONG},                            // nothing on the stack
                                         {SM_PUSH_LOCAL_VAR, 9, SM_RETURN, 1, 0},  // no such variable
                                         {SM_PUSH_CONST_STRING, 0xFFF0, 0xFFFF, SM_RETURN, 1, 0},  // no such constant
                                         {SM_PUSH_LOCAL_VAR_LV, 0, SM_RETURN, 1, 0},  // a place isn't a value
                                         {SM_PUSH_LOCAL_VAR, 0, SM_PUSH_LOCAL_VAR, 0, SM_ASSIGN_LONG, 0},
                                         {SM_PUSH_LOCAL_VAR, 0, SM_JUMP, 0},  // the stack grows with every round
                                         {SM_PUSH_LOCAL_VAR_LV, 0, SM_PUSH_CONST_LONG, 1, 0, SM_ASSIGN_STRING, 0},
                                         {SM_PUSH_RESULT, SM_RETURN, 1, 0},  // of no call
                                         {SM_POP_TRY},
                                         {SM_NOOP}};
  uint16_t slot = 2;
  const uint16_t damaged = m.add_class(u"n_damaged", {}, uint16_t(std::size(codes) + slot));
  for (const auto& code : codes) {
    Code c;
    for (uint16_t word : code) c({word});
    m.script(damaged, slot, u"f", type_long, 0, {a_long}, c);
    m.run(m.create(damaged), slot++);
    // slot began at 2 and has moved on already, so slot - 3 is the index in the table.
    EXPECT_EQ(m.error(), 11u) << "program " << slot - 3;
  }
}

// Whatever words a script consists of, it may only end in an error. KX_ROUNDS asks for more than a moment of this.
TEST_F(Programs, ChangedCodeDoesNoHarm) {
  const char* wanted = std::getenv("KX_ROUNDS");
  const int rounds = wanted ? std::atoi(wanted) : 300;
  // Without KX_ROUNDS the seed is 1 and the same changes are made each time; with it they differ
  // from run to run.
  std::mt19937 random(wanted ? std::random_device()() : 1);
  const auto any = [&](size_t below) { return size_t(random() % below); };
  std::atomic<int> round = 0;
  std::thread stopper([&] {  // endless loops
    // A round that is still the same after the 2 ms pause gets a stop. When round has become -1,
    // the comparison fails and the loop ends.
    for (int seen = 0; round >= 0; seen = round) {
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
      if (seen == round) m->engine.request(attention_stop);
    }
  });
  std::vector<std::vector<uint16_t>> codes;
  for (const Routine& r : m.entry(type).routines) codes.push_back(r.code.code);
  for (int i = 1; i <= rounds; round = i++) {
    const size_t chosen = any(codes.size());
    Routine& routine = m.entry(type).routines[chosen];
    // Starting from the kept original prevents the changes of earlier rounds from adding up.
    routine.code.code = codes[chosen];
    for (size_t changes = 1 + any(3); changes--;) {
      const auto& other = codes[any(codes.size())];
      // Two times in three the new word comes from one of the original scripts, so it often looks
      // plausible; otherwise it is some opcode.
      routine.code.code[any(codes[chosen].size())] = any(3) ? other[any(other.size())] : uint16_t(any(opcode_count));
    }
    m.forget_code(type);
    // A stop meant for the previous round may have come after its end and would refuse this call.
    m->engine.set_halt_flag(false);
    OB_OBJECT_BASE* target = m.create(type);
    std::vector<OBDATA> arguments(m.entry(type).prototypes[chosen].parameter_count(), node_long(3));
    ot_free_out_node(m, *std::make_unique<OBDATA>(m.run(target, uint16_t(fib + chosen), arguments)));
    m.error();
  }
  // Must come before join(), which would otherwise wait forever for the stopper's loop.
  round = -1;
  stopper.join();
  m->engine.set_halt_flag(false);
}

}  // namespace
}  // namespace kx
