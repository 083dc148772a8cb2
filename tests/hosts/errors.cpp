// Who hears of an error: the script that catches it, the application's event, the host, the person at the screen.
#include <gtest/gtest.h>

#include "runtime/engine/debug/debugger.h"
#include "kx/sources.h"
#include "runtime/values/guard.h"
#include "tests/hosts/hosted.h"

namespace kx {
namespace {

constexpr const char* failing = R"(
event open
   runtimeerror fatal
   post later()
   if commandline = "caught" then
      try
         fail()
      catch (nullobjecterror e)
         messagebox("", "caught " + string(e.number) + " " + e.text)
      end try
   end if
   if commandline = "null" then fail()
   if commandline = "thrown" then throw create exception
   if commandline = "fatal" then
      fatal = create runtimeerror
      fatal.number = 30000
      fatal.text = "The end"
      throw fatal
   end if
   if commandline = "posted" then
      post fail()
      post later()
   end if
   if commandline = "signal" then signalerror(7, "Mine")
end event

subroutine fail ()
   error nothing
   nothing.number = 1
end subroutine

subroutine later ()
   messagebox("", "later")
end subroutine

event close
   messagebox("", "close")
end event
)";
const std::string handler = R"(
event systemerror
   messagebox("", "event " + string(error.number) + " " + error.text + " " + error.windowmenu + "." + error.object + &
                  "." + error.objectevent + "." + string(error.line))
end event
)";
const std::string failing_handler = "event systemerror\n   messagebox('', 'event')\n   fail()\nend event\n";

const std::string null_text = "Null object reference at line 3 in function fail of object demo.";
const std::string terminated = "] Application terminated.\n\nError: ";
const std::string box = "[Quarvelstone Application Execution Error (R0002)" + terminated + null_text + "\n";
const std::string event = "event 2 " + null_text + " demo.demo.fail.3\n", host = "host 2 " + null_text + "\n";

class HostedErrors : public Hosted {
 protected:
  struct Answer {
    int32_t show, action;
  };
  static int32_t callback(ObThis*, const ErrorStruct* e, int32_t& show, int32_t& action) {
    seen += "host " + std::to_string(e->number) + " " + to_utf8(e->text) + "\n";
    show = answer.show;
    action = answer.action;
    return 0;
  }
  static inline Answer answer;
};

TEST_F(HostedErrors, ReachWhoeverIsThere) {
  const struct {
    std::u16string_view line;
    std::string handler;
    std::optional<Answer> host;
    std::string seen;
    int32_t status;
  } cases[] = {
      {u"caught", handler, Answer{1, 1}, "caught 2 " + null_text + "\nlater\nclose\n", 0},
      {u"null", "", {}, box + "close\n", 1},
      {u"null", "", Answer{1, 1}, host + box + "close\n", 1},
      {u"null", "", Answer{0, 2}, host, 1},
      {u"null", handler, {}, event + "later\nclose\n", 0},
      {u"null", handler, Answer{0, 1}, event + host + "later\nclose\n", 0},
      {u"null", handler, Answer{0, 2}, event + host, 0},
      {u"null", handler, Answer{0, 0}, event + host + "close\n", 0},
      {u"null", failing_handler, {}, "event\n" + box + "close\n", 1},
      {u"posted", "", {}, "later\n" + box + "close\n", 1},
      {u"posted", handler, {}, "later\n" + event + "later\nclose\n", 0},
      {u"thrown",
       "",
       {},
       "[Quarvelstone Application Execution Error (R0096)" + terminated +
           "Exception Thrown has not been handled\nexception at line 12 in open event of object demo.\nclose\n",
       1},
      {u"fatal", handler, {}, "[Quarvelstone Fatal Execution Error (R30000)" + terminated + "The end\nclose\n", 1},
      {u"signal", handler, Answer{1, 2}, "host 7 Mine\nevent 7 Mine demo.demo.open.23\nlater\nclose\n", 0},
  };
  for (const auto& c : cases) {
    create(failing + c.handler);
    if (c.host) {
      s->host_error_callback = callback;
      answer = *c.host;
    }
    EXPECT_EQ(run(c.line), c.status) << "case " << &c - cases;
    EXPECT_EQ(seen, c.seen) << "case " << &c - cases;
  }
}

TEST_F(HostedErrors, OfTheSystemInsideAFunctionAreTheScripts) {
  create(R"(
event open
   try
      ask("refused")
   catch (runtimeerror e)
      messagebox("", string(e.number) + " " + e.text)
   end try
   ask("refused")
end event
subroutine ask (string what)
   messagebox("", what)
end subroutine
event close
   messagebox("", "close")
end event
)");
  set_dialog_responder([](ObThis*, std::u16string_view, std::u16string_view text, uint32_t) {
    if (text == u"refused") throw std::runtime_error("no room");
    seen += to_utf8(text) + "\n";
    return default_button;
  });
  const std::string text = "Error calling KX system function (no room) at line 2 in function ask of object demo.\n";
  EXPECT_EQ(run(), 1);
  EXPECT_EQ(seen, "104 " + text + terminated.substr(2) + text + "close\n");
}

TEST_F(HostedErrors, GoToTheLogOfAHostWithoutPeople) {
  create(failing);
  s->server_component = true;
  run(u"null");
  EXPECT_EQ(std::exchange(seen, {}), "close\n");
  set_host_log(
      [](std::u16string_view caption, std::u16string_view text) { seen += to_utf8(caption) + ": " + to_utf8(text); });
  run(u"null");
  set_host_log(nullptr);
  EXPECT_EQ(seen, "Quarvelstone Application Execution Error (R0002): " + null_text + "close\n");
}

TEST_F(HostedErrors, StopInTheDebuggerEvenWhenTheyAreCaught) {
  create(failing);
  rt_start_debug(s, {.on_break = [](const RT_BREAK& stop, void*) {
                   if (!stop.left_script()) seen += "stop " + std::to_string(stop.line) + "\n";
                   return DebugAnswer::go_on;
                 }});
  run(u"caught");
  rt_stop_debug(s);
  EXPECT_EQ(seen, box + "stop 3\ncaught 2 " + null_text + "\nlater\nclose\n");
}

// Else the guard of the foreign code would jump over our destructors. The text is read by the C library, not by ours.
TEST_F(Hosted, AFaultInWhatForeignCodeHasCalledBackEndsTheProcess) {
  create("");
  const auto call_back = [](void* wild_text) {
    size_t count = 0;
    ob_scan_lib_directory(static_cast<const char*>(wild_text), &count);
  };
  EXPECT_DEATH(run_guarded(s, call_back, reinterpret_cast<void*>(8)), "");
}

}  // namespace
}  // namespace kx
