// Windows that a host opens: one alone, that of a plug-in, and a form in a frame.
#include <gtest/gtest.h>

#include "platform/message/endpoint.h"
#include "runtime/events/desktop_services.h"
#include "runtime/events/host_windows.h"
#include "runtime/objmgr/sessions/hosted.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/typedef/ids/types.h"
#include "tests/hosts/hosted.h"

namespace kx {
namespace {

class HostedWindows : public Hosted {
 protected:
  HostedWindows() {
    ::unsetenv("DISPLAY");
    ::unsetenv("WAYLAND_DISPLAY");
    create(R"(
global variables
   n_guard guard
end variables
event open
   messagebox("", "application")
end event
-- w_part.srw --
global type w_part from window
   windowtype = child
   event tell kxm_custom01
end type
event open
   messagebox("", "open " + string(windowtype = popup) + " " + string(w_part = this))
   if commandparm() = "leave" then post close(this)
end event
event tell
   messagebox("", string(workspacewidth()) + " " + string(wparam))
end event
event close
   messagebox("", "close")
end event
-- n_guard.sru --
global type n_guard from nonvisualobject autoinstantiate
end type
event constructor
   if commandparm() = "refused" then halt
end event
-- w_host.srw --
global type w_host from window
end type
-- w_frame.srw --
global type w_frame from window
   windowtype = mdi
end type
event open
   opensheet(w_host, this)
end event
-- w_form.srw --
global type w_form from window
end type
event resize
   messagebox("", "resize " + string(x = w_host.x and width = w_host.width and parentwindow() = w_host.parentwindow()))
end event
event activate
   messagebox("", "active " + string(visible and getactivesheet() = this))
end event
)");
  }
};

TEST_F(HostedWindows, OneWindowRunsWithoutItsApplication) {
  const ApplicationRun run{.application = u"demo", .command_line = u"leave"};
  EXPECT_EQ(FN_RunWindow(s, run, u"w_part"), 1);
  EXPECT_EQ(std::exchange(seen, {}), "open true true\nclose\n");
  EXPECT_EQ(FN_RunWindow(s, run, u"w_nothing"), -1);
  EXPECT_EQ(FN_RunWindow(s, run, u"demo"), -1);
  EXPECT_EQ(FN_RunWindow(s, {.application = u"nothing"}, u"w_part"), 0);
  EXPECT_EQ(FN_RunWindow(s, {.application = u"demo", .command_line = u"refused"}, u"w_part"), -1);
  EXPECT_EQ(seen, "");
}

// Also when it has run already, since the host has named the application for its own calls.
TEST_F(HostedWindows, AConstructorThatHaltsEndsTheFirstRun) {
  create(R"(
global variables
   n_guard guard
end variables
event open
   messagebox("", "never")
end event
-- n_guard.sru --
global type n_guard from nonvisualobject autoinstantiate
end type
event constructor
   halt
end event
)");
  run();
  EXPECT_EQ(seen, "");
}

TEST_F(HostedWindows, APluginFillsItsAreaInTheHostsWindow) {
  OB_OBJECT_BASE* const host = rt_create_obinst(s, u"w_host");
  ASSERT_EQ(desktop_services(s)->open_window(s, host, 0), 1);
  const RuntimeOptions runtime{.application = u"demo", .libraries = libraries};
  PluginOptions options{runtime, {}, u"w_part", true, window_of(host), 72, 50};
  Plugin plugin;
  ASSERT_EQ(FN_PluginStart(options, plugin), plugin_started);
  EXPECT_EQ(FN_RtActiveWnd(plugin.runtime), plugin.window);
  EXPECT_FALSE(FN_RtHandle(s, plugin.window));
  FN_RtBroadcast(plugin.runtime, ids::type::window, WM_USER, 5, 0);
  const uint32_t window = plugin.window;
  FN_PluginStop(plugin);
  EXPECT_EQ(seen, "application\nopen false false\n320 5\nclose\n");
  EXPECT_FALSE(Endpoint::exists(window));

  options.object_class = u"w_host";  // a plug-in has no windows of the desktop
  EXPECT_EQ(FN_PluginStart(options, plugin), plugin_no_window);
  FN_PluginStop(plugin);
}

TEST_F(HostedWindows, AFormTakesThePlaceOfASheet) {
  OB_OBJECT_BASE* const frame = rt_create_obinst(s, u"w_frame");
  ASSERT_EQ(desktop_services(s)->open_window(s, frame, 0), 1);
  const uint32_t sheet = window_of(global_object(s, u"w_host"));
  EXPECT_FALSE(FN_RunForm(s, u"w_form", window_of(frame)));
  EXPECT_FALSE(FN_RunForm(s, u"w_nothing", sheet));
  EXPECT_FALSE(FN_RunForm(s, u"demo", sheet));
  EXPECT_TRUE(FN_RunForm(s, u"w_form", sheet));
  EXPECT_EQ(seen, "resize true\nactive true\n");
}

}  // namespace
}  // namespace kx
