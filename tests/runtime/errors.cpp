// Runtime errors: the objects that scripts catch, the texts that people read, and what happens when nobody catches one.
#include <gtest/gtest.h>

#include "runtime/classes/groups.h"
#include "runtime/objmgr/objmgr.h"
#include "runtime/events/dialogs.h"
#include "platform/message/queue.h"
#include "tests/runtime/machine.h"

namespace kx {
namespace {

// Provokes runtime errors and checks how they come out: as an exception object in the engine, as a
// text in a message box, or not at all while a run is ending. The fixture answers dialogs with a
// responder that adds title and text to boxes and returns OK, and it names the group w_main for
// the texts that say where. add_raiser() supplies a class whose function divides 1.0 by 0.0.
class Errors : public testing::Test {
 protected:
  Errors() {
    s->current_group->name = add_text(s->current_group->constants, u"w_main");
    set_dialog_responder([this](ObThis*, std::u16string_view title, std::u16string_view text, uint32_t style) {
      boxes += to_utf8(title) + ": " + to_utf8(text) + "\n";
      EXPECT_EQ(style, uint32_t(box_stop | box_task_modal));
      return id_ok;
    });
  }
  // The responder holds a pointer to this fixture and must not outlive it.
  ~Errors() override { set_dialog_responder({}); }

  // A class whose first function raises the error in line 12.
  uint16_t add_raiser(std::u16string_view name, bool is_event) {
    const uint16_t type = s.add_class(name, {node_long(0)}, 3);
    s.script(type, 2, u"of_check", type_long, 0, {},
             Code()({SM_PUSH_CONST_DOUBLE, int(s.number(1.0) & 0xFFFF), int(s.number(1.0) >> 16)})(
                 {SM_PUSH_CONST_DOUBLE, int(s.number(0.0) & 0xFFFF), int(s.number(0.0) >> 16), SM_DIV_DOUBLE})(
                 {SM_CNV_DOUBLE_TO_LONG, 1, SM_RETURN, 1, 0}));
    // The low 14 bits of the type are its index in the group's classes: 0x8001 gives 1.
    OB_CLASS_ENTRY& entry = *s->current_group->types.classes[type & 0x3FFF];
    if (is_event) entry.prototypes[0].bits |= 0x100;
    entry.routines[0].code.lines = {{12, 0}};
    return type;
  }

  Machine s;
  std::string boxes;
};

TEST_F(Errors, TextsSayWhere) {
  // The second class has the same name as its group but for the case, so "of w_main" is left out.
  const struct {
    std::u16string_view type;
    bool is_event;
    std::string_view text;
  } cases[] = {
      {u"u_cust", false, "Divide by zero at line 12 in function of_check of object u_cust of w_main."},
      {u"W_Main", false, "Divide by zero at line 12 in function of_check of object W_Main."},
      {u"u_event", true, "Divide by zero at line 12 in of_check event of object u_event of w_main."},
  };
  s->host_error_callback = nullptr;
  for (const auto& c : cases) {
    s.run(s.create(add_raiser(c.type, c.is_event)), 2);
    EXPECT_EQ(boxes, "Quarvelstone Application Execution Error (R0001): Application terminated.\n\nError: " +
                         std::string(c.text) + "\n");
    EXPECT_TRUE(s->ended_by_error);
    EXPECT_TRUE(s->engine.halt_flag());
    // The error has ended the application, and the flag would keep the next case from running.
    s->engine.set_halt_flag(false);
    boxes.clear();
  }
}

TEST_F(Errors, BecomeExceptionObjects) {
  const struct {
    uint32_t id;
    std::u16string_view type;
    int32_t number;
  } cases[] = {{err_divide_by_zero, u"dividebyzeroerror", 1}, {err_null_object, u"nullobjecterror", 2},
               {err_secured_function, u"zqruntimeerror", 69}, {err_overflow, u"runtimeerror", 25},
               {err_no_application, u"dividebyzeroerror", 1}, {err_damaged_code, u"runtimeerror", 11}};
  for (const auto& c : cases) {
    EXPECT_EQ(rt_error(s, c.id, u"f"), 1);
    OB_OBJECT_BASE* const error = s->engine.pending_exception;
    ASSERT_TRUE(error);
    EXPECT_EQ(error->getClassName(), c.type);
    // Field 1 holds the message and field 2 the place, which has no group here because rt_error()
    // is called outside of a script.
    EXPECT_EQ(string_field(error, 1), format_message(int(c.id), u"f"));
    EXPECT_EQ(string_field(error, 2), u"<no group>");
    EXPECT_EQ(s.error(), uint32_t(c.number));
  }
}

TEST_F(Errors, ArentRaisedWhileTheRunEnds) {
  s->engine.set_halt_flag(true);
  EXPECT_EQ(rt_error(s, err_null_object), 0);
  EXPECT_EQ(s->engine.pending_exception, nullptr);
  // Has to be off before the second half: a halted run gives 0 and would hide that error_quiet
  // gives 1, though neither leaves an exception.
  s->engine.set_halt_flag(false);
  s->engine.error_quiet = true;
  EXPECT_EQ(rt_error(s, err_null_object), 1);
  EXPECT_EQ(s->engine.pending_exception, nullptr);
}

// The host may keep the message to itself and let the application go on; a request to quit survives the box.
TEST_F(Errors, HostDecides) {
  const uint16_t type = add_raiser(u"u_cust", false);
  s.run(s.create(type), 2);
  EXPECT_EQ(s.error(), 1u);
  EXPECT_EQ(boxes, "");
  MessageQueue::of_thread()->post_quit(5);
  rt_error_message_box(s, u"text", u"title");
  EXPECT_EQ(boxes, "title: Application terminated.\n\nError: text\n");
  EXPECT_EQ(MessageQueue::of_thread()->take_quit(), 5);
}

}  // namespace
}  // namespace kx
