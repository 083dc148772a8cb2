// Running an application out of its library, on tables of functions, as a built program and under a debugger.
#include "tests/scripts/ways.h"

#include <map>

#include "platform/library/library.h"
#include "platform/message/queue.h"
#include "platform/text/text.h"
#include "runtime/build/compile.h"
#include "runtime/build/deliver.h"
#include "runtime/engine/debug/debugger.h"
#include "runtime/engine/machine/machine.h"
#include "runtime/events/desktop_services.h"
#include "runtime/events/dispatch.h"
#include "runtime/events/window_layer.h"
#include "runtime/model/error.h"
#include "runtime/objmgr/groups/entries.h"
#include "runtime/objmgr/groups/loader.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "tests/places.h"

namespace kx {
namespace {

std::optional<int> plain(const CompiledApplication& app) {
  return run_application({app.library}, app.name, app.command_line);
}

// The built-in classes run through their tables of functions.
std::optional<int> on_machine_code(const CompiledApplication& app) {
  return run_application({app.library}, app.name, app.command_line, true);
}

// ---- Built programs. They get no launcher in front, and run in this process.

void require(const BuildResult& result) {
  if (!result) throw CommandError("can't be built: " + (result.messages.empty() ? "" : to_utf8(result.messages[0])));
}

std::optional<int> build_and_run(const CompiledApplication& app, const std::u16string& library,
                                 OB_BUILD_REQUEST request) {
  request.output = app.folder.file("program");
  {
    const ApplicationSession session({library});
    ob_set_default_appl(session.get(), {}, app.name);
    require(ob_create_executable(session.get(), request));
  }
  return FN_RunExecutableEx({.path = request.output, .command_line = app.command_line});
}

// It carries all objects, since scripts may put their names together.
std::optional<int> built(const CompiledApplication& app) {
  OB_BUILD_REQUEST request;
  const Library library(to_utf8(app.library));
  for (const LibraryEntry& entry : library.entries())
    if (!compiled_entry_name(entry.name).empty()) request.objects.emplace_back(object_name(entry.name));
  return build_and_run(app, app.library, request);
}

std::optional<int> built_with_kxd(const CompiledApplication& app) {
  OB_BUILD_REQUEST library, program;
  library.output = app.folder.file("test.kxd");
  require(ob_create_library(ApplicationSession({app.library}).get(), library, app.library));
  program.separate = {library.output};
  return build_and_run(app, library.output, program);
}

// As machine code, which another process has made: what belongs to a process must not get into it.
std::optional<int> generated(const CompiledApplication& app) {
  const std::u16string program = app.folder.file("program");
  std::string command = "'" KX_BINARIES "/kx' build --machine-code -o '" + to_utf8(program) + "' '" +
                        to_utf8(app.library) + "' " + to_utf8(app.name);
  const Library library(to_utf8(app.library));
  for (const LibraryEntry& entry : library.entries())
    if (!compiled_entry_name(entry.name).empty()) command += " " + to_utf8(object_name(entry.name));
  if (std::system(command.c_str()) != 0) throw CommandError("can't be built");
  const size_t before = routines_without_function();
  const std::optional<int> status = FN_RunExecutableEx({.path = program, .command_line = app.command_line});
  if (const size_t missed = routines_without_function() - before)
    throw CommandError(std::to_string(missed) + " routines have no function");
  return status;
}

// ---- Under a debugger that steps into everything

// A debugger is shown every error, also those that are going to be caught. Scripts expect only the one that ends them.
int32_t show_last_error(ObThis* s, const ErrorStruct*, int32_t& show, int32_t& action) {
  constexpr int32_t go_on = 1;
  show = FN_RtSuspended(s);
  action = go_on;
  return 0;
}

std::optional<int> debugged(const CompiledApplication& app) {
  const ApplicationSession session({app.library});
  ObThis* const s = session.get();
  rt_init();
  FN_Init(s, false);
  s->host_error_callback = show_last_error;
  rt_start_debug(s, {.on_break = [](const RT_BREAK&, void*) { return DebugAnswer::step_into; }});
  rt_stop_at_next_line(s);
  const std::optional<int> status = FN_RunApplication(s, {.application = app.name, .command_line = app.command_line});
  rt_stop_debug(s);
  FN_Uninit(s);
  return status;
}

// ---- Under attack: the application is run again and again, and each time another of its windows' events ends
// something that the code around it may still want. The sanitizers judge.

void close_its_window(OB_OBJECT_BASE* object) {
  ObThis* const s = object->session;
  if (any_window_open(s)) desktop_services(s)->close_window(s->app_info->windows->window_around(object));
}
void destroy_it(OB_OBJECT_BASE* object) { object->destroy(); }
void halt_it(OB_OBJECT_BASE* object) { FN_RtTerminate(object->session); }

// A window that nobody closes any more may have a timer that runs for ever. The clock is held, so that nobody waits.
void run_for_a_while(const CompiledApplication& app) {
  MessageQueue& queue = *MessageQueue::of_thread();
  queue.advance_clock({});
  const uint32_t limit =
      queue.set_timer(0, 0, 100'000, [](uint32_t, uint32_t, uint32_t) { FN_RtTerminate(rt_get_current_this()); });
  plain(app);
  queue.kill_timer(0, limit);
}

std::optional<int> attacked(const CompiledApplication& app) {
  constexpr size_t repeats = 3;  // of an event that has run so often, in the same class, nothing new is expected
  std::vector<size_t> chances;
  std::map<std::pair<std::u16string, uint16_t>, size_t> seen;
  size_t count = 0;
  set_event_epilogue([&](OB_OBJECT_BASE* object, uint16_t slot) {
    if (++seen[{std::u16string(object->getClassName()), slot}] <= repeats) chances.push_back(count);
    ++count;
  });
  const std::optional<int> status = plain(app);
  for (const size_t chance : chances) {
    for (const auto attack : {close_its_window, destroy_it, halt_it}) {
      count = 0;
      set_event_epilogue([&](OB_OBJECT_BASE* object, uint16_t) {
        if (count++ == chance) attack(object);
      });
      run_for_a_while(app);
    }
  }
  set_event_epilogue({});
  return status;
}

// Compiled by another version of the machine, and run by this one.
constexpr std::u16string_view other_classes = u"" KX_BINARIES "/../generated/other_classes.kxl";

constexpr Way all[] = {{"plain", plain},
                       {"machine-code", on_machine_code},
                       {"built", built},
                       {"kxd", built_with_kxd},
                       {"debugger", debugged},
                       {"generated", generated, true},
                       {"hostile", attacked, true, true},
                       {"updated", plain, true, false, other_classes},
                       {"updated-program", built_with_kxd, true, false, other_classes}};

}  // namespace

std::span<const Way> ways() { return all; }

}  // namespace kx
