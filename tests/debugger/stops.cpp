// Where a debugger stops an application, and what it can do there.
#include "runtime/engine/debug/debugger.h"

#include <gtest/gtest.h>

#include <functional>

#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/classes/classes.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/values/values.h"
#include "runtime/events/dialogs.h"
#include "tests/bundle.h"

using namespace kx;

namespace {

constexpr const char* source = R"(
-- demo.sra --
global type demo from application
end type

event open
   long i, sum
   string text
   for i = 1 to 5
      sum = this.twice(sum + i)
   end for
   text = "done"
   sum = 0
   sum = this.twice(21)
   text = string(sum)
   messagebox("", text)
end event

function long twice (long n)
   long result
   result = n * 2

   return result
end function
)";

class Debugger : public testing::Test {
 protected:
  Debugger() : libraries_{folder_.file("demo.kxl")} {
    compile(source);
    set_dialog_responder([this](ObThis*, std::u16string_view, std::u16string_view text, uint32_t) {
      stops.push_back("'" + to_utf8(text) + "'");
      return default_button;
    });
  }
  ~Debugger() override { set_dialog_responder({}); }

  void compile(const char* text) { compile_bundle(libraries_, text); }

  struct At {
    std::u16string_view routine;
    uint32_t line, pass_count = 0;
    std::u16string_view condition = {};
  };

  // The stops in order, as "routine line". Each takes the next answer; then the run goes on.
  std::vector<std::string> run(std::vector<At> breakpoints, std::vector<DebugAnswer> answers = {}) {
    stops.clear();
    answers_ = std::move(answers);
    ObThis* const s = ob_mgr_init();
    FN_Init(s, false);
    EXPECT_TRUE(ob_set_liblist(s, libraries_) && ob_open_typedef_group(s));
    rt_start_debug(s, {on_break, on_watch, this});
    const OB_CLASS_HNDL type = ob_classhndl_of_entry(s, libraries_.front(), u"demo.apl");
    for (const At& at : breakpoints)
      EXPECT_TRUE(rt_breakpoint(s, {type, routine(s, type, at.routine), at.line, at.pass_count, at.condition}));
    FN_RunApplication(s, {.application = u"demo"});
    rt_stop_debug(s);
    FN_Uninit(s);
    ob_mgr_terminate(s);
    return stops;
  }

  std::vector<std::string> stops;
  std::function<void(ObThis*)> at_first_stop;

 private:
  static uint16_t routine(ObThis* s, OB_CLASS_HNDL type, std::u16string_view name) {
    const ClassPlace place = class_place(s, type);
    for (const OB_PROTOTYPE& p : place.is_object() ? place.entry->prototypes : std::vector<OB_PROTOTYPE>())
      if (p.routine != 0xFFFF && same_name(prototype_name(*place.group, p), name)) return p.routine;
    ADD_FAILURE() << to_utf8(name);
    return 0;
  }

  static DebugAnswer on_break(const RT_BREAK& stop, void* data) {
    Debugger& test = *static_cast<Debugger*>(data);
    if (stop.left_script()) {
      test.stops.push_back("left");
      return DebugAnswer::go_on;
    }
    const CodePlace place = *code_place(stop.session);
    EXPECT_EQ(place.line, stop.line);
    test.stops.push_back(to_utf8(place.routine_name()) + " " + std::to_string(stop.line) +
                         (stop.watchpoint ? " changed" : ""));
    if (const auto work = std::exchange(test.at_first_stop, nullptr)) work(stop.session);
    if (test.answers_.empty()) return DebugAnswer::go_on;
    const DebugAnswer answer = test.answers_.front();
    test.answers_.erase(test.answers_.begin());
    return answer;
  }
  static void on_watch(const RT_WATCHPOINT&, void* data) { static_cast<Debugger*>(data)->stops.push_back("expired"); }

  const TemporaryFolder folder_;
  const LibraryNames libraries_;
  std::vector<DebugAnswer> answers_;
};

using Stops = std::vector<std::string>;
constexpr auto into = DebugAnswer::step_into, over = DebugAnswer::step_over, out = DebugAnswer::step_out;

TEST_F(Debugger, StopsAtBreakpoints) {
  EXPECT_EQ(run({{u"twice", 4, 2}}), (Stops{"twice 3", "twice 3", "twice 3", "'42'"}));  // line 4 has no code
  EXPECT_EQ(run({{u"twice", 3, 0, u"n = 26"}}), (Stops{"twice 3", "'42'"}));
  EXPECT_EQ(run({{u"open", 7}}, {DebugAnswer::stop}), (Stops{"open 7"}));
}

TEST_F(Debugger, Steps) {
  EXPECT_EQ(run({{u"open", 9}}, {into, out, over, over, over}),
            (Stops{"open 9", "twice 3", "open 9", "open 10", "open 11", "'42'", "left"}));
  EXPECT_EQ(run({{u"twice", 5, 6}}, {over, over}), (Stops{"twice 5", "open 9", "open 10", "'42'"}));
  EXPECT_EQ(run({{u"open", 8}}, {over, over, over}), (Stops{"open 8", "open 9", "open 10", "open 11", "'42'"}));
  // The next line has a breakpoint whose condition doesn't hold.
  EXPECT_EQ(run({{u"open", 9}, {u"open", 10, 0, u"sum = 1"}}, {over, over}),
            (Stops{"open 9", "open 10", "open 11", "'42'"}));
  at_first_stop = [](ObThis* s) { rt_set_run_to_line(s, 10); };
  EXPECT_EQ(run({{u"open", 8}}, {DebugAnswer::run_to_line}), (Stops{"open 8", "open 10", "'42'"}));
}

TEST_F(Debugger, FollowsOneCallThroughErrorsAndLooksChangeNothing) {
  compile(R"(
-- demo.sra --
global type demo from application
end type

event open
   long a
   try
      a = this.fails(2)
   catch (exception e)
      a = 100
   finally
      a = a + 1
   end try
   messagebox("", string(a))
end event

function long fails (long n)
   long more
   if n > 0 then more = this.fails(n - 1)
   throw create exception
   return more
end function

function long safe ()
   try
      return 3
   catch (runtimeerror e)
   end try
   return 4
end function
)");
  EXPECT_EQ(run({{u"open", 4}}), (Stops{"open 4", "'101'"}));
  EXPECT_EQ(run({{u"open", 5, 0, u"this.safe() = 9"}}), (Stops{"'101'"}));
  EXPECT_EQ(run({{u"fails", 4}}, {out}), (Stops{"fails 4", "open 5", "'101'"}));
  // The called functions pass line 4, but the one that was to get there ends by their error.
  at_first_stop = [](ObThis* s) { rt_set_run_to_line(s, 4); };
  EXPECT_EQ(run({{u"fails", 3, 0, u"n = 2"}}, {DebugAnswer::run_to_line}), (Stops{"fails 3", "'101'"}));
}

TEST_F(Debugger, TakesCallsOffAndPutsThemBack) {
  at_first_stop = [](ObThis* s) {
    EXPECT_FALSE(ob_dbg_push_call_stack_ntimes(s, 1));
    EXPECT_TRUE(ob_dbg_pop_call_stack_ntimes(s, 1));
    EXPECT_EQ(ob_get_current_stack_location(s).value().line, 9u);
    EXPECT_FALSE(ob_dbg_pop_call_stack_ntimes(s, 2));
    EXPECT_FALSE(ob_get_current_stack_location(s));
    EXPECT_TRUE(ob_dbg_push_call_stack_ntimes(s, 2));
    EXPECT_EQ(ob_get_current_stack_location(s).value().line, 5u);
  };
  EXPECT_EQ(run({{u"twice", 5, 6}}), (Stops{"twice 5", "'42'"}));
}

TEST_F(Debugger, WatchesAndChanges) {
  at_first_stop = [](ObThis* s) { EXPECT_TRUE(rt_create_watchpoint(s, {.frame = 0, .index = 3})); };
  EXPECT_EQ(run({{u"open", 7}}), (Stops{"open 7", "open 8 changed", "open 11 changed", "'42'", "expired"}));
  at_first_stop = [](ObThis* s) {
    EXPECT_TRUE(rt_set_pcode_to_line(s, 10));
    frame_variable(s, 0, 2)->u = 7;
  };
  EXPECT_EQ(run({{u"open", 8}}), (Stops{"open 8", "'7'"}));
}

TEST_F(Debugger, ExpressionsThatFailLeaveATextAndNoOtherTrace) {
  at_first_stop = [](ObThis* s) {
    const CompilerEntries& compiler = *load_compiler();
    OBDATA value;
    for (const auto& [expression, text] : {std::pair{u"1 / (sum - sum)", u"Divide by zero"},
                                           {u"nobody + 1", u"nobody"},
                                           {u"\"a~", u"this text has no end"}}) {
      EXPECT_FALSE(compiler.evaluate(s, expression, value));
      EXPECT_NE(compiler.errors(s).at(0).text.find(text), std::u16string::npos);
    }
    EXPECT_TRUE(compiler.evaluate(s, u"this.twice(1000) = 2000", value) && value.u);
    EXPECT_TRUE(compiler.errors(s).empty());
  };
  EXPECT_EQ(run({{u"open", 8}, {u"twice", 3, 0, u"n = 1000"}}), (Stops{"open 8", "'42'"}));
}

TEST_F(Debugger, WatchesAFieldUntilItsObjectEnds) {
  compile(R"(-- demo.sra --
global type demo from application
end type
event open
   n_note note
   note = create n_note
   debugbreak()
   note.text = lower("SAME")
   note.text += "!"
   destroy note
   messagebox("", "end")
end event
-- n_note.sru --
global type n_note from nonvisualobject
   string text = "same"
end type)");
  at_first_stop = [](ObThis* s) {
    OBDATA value;
    EXPECT_TRUE(load_compiler()->evaluate(s, u"len(note.text) * 2.5", value));
    EXPECT_EQ(ot_get_double_value(value), 10);
    ot_free_out_node(s, value);
    OB_OBJECT_BASE* note = frame_variable(s, 0, 1)->object;
    EXPECT_TRUE(rt_create_watchpoint(s, {.object = note, .index = note->getFirstUserField()}));
  };
  EXPECT_EQ(run({}), (Stops{"open 4", "open 7 changed", "expired", "'end'"}));
}

}  // namespace
