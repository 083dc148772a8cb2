#include "runtime/objmgr/run.h"

#include "runtime/classes/classes.h"
#include "runtime/engine/debugger.h"
#include "runtime/engine/engine.h"
#include "runtime/objmgr/loader.h"
#include "runtime/objmgr/objects.h"
#include "runtime/objmgr/queue.h"
#include "runtime/objmgr/sessions.h"
#include "runtime/sysfuncs/files.h"
#include "runtime/values/values.h"
#include "runtime/windows/messages.h"

namespace kx {
namespace {

constexpr uint16_t application_type = 16503;
constexpr uint16_t close_event = 19, open_event = 21;
constexpr uint32_t message_long_field = 4;
constexpr std::u16string_view default_application = u"__kx_default_application";

}  // namespace

// ---- Creating a runtime

namespace {

bool open_application(ObThis* s, std::u16string_view library, std::u16string_view name, OB_CLASS_HNDL& type) {
  const uint16_t group = ob_group_reference(s, library, name, application_type);
  OB_GROUP_DATA* data = group == no_group ? nullptr : ob_group_data_srch(s, group);
  if (!data || !ob_link_project(s, group)) return false;
  type = class_handle(group, ob_type_reference(*data, name));
  return handle_class(type) != no_class;
}

bool set_up(ObThis* s, const RuntimeOptions& options, bool windows) {
  ob_set_mode(s, SessionMode::deployed);
  s->image_rebuild = false;
  s->native_mode = options.native_code;
  s->module_path = options.module_path;
  if (windows) FN_Init(s, true);
  if (!ob_set_liblist(s, options.libraries)) return false;
  rt_start_run(s);
  if (!(options.sharing ? ob_share_typedef_group(s, options.sharing) : ob_open_typedef_group(s))) return false;
  const std::u16string_view name = options.application.empty() ? default_application : options.application;
  OB_CLASS_HNDL type;
  if (!open_application(s, {}, name, type)) return false;
  ob_set_default_appl(s, {}, name);
  return !windows || FN_CreateApplicationObject(s, type);
}

ObThis* create_runtime(const RuntimeOptions& options, bool windows) {
  ObThis* const s = ob_mgr_init();
  if (set_up(s, options, windows)) return s;
  FN_RuntimeDestroy(s);
  return nullptr;
}

}  // namespace

ObThis* FN_RuntimeCreate(const RuntimeOptions& options) { return create_runtime(options, true); }
ObThis* FN_RuntimeCreateMinimum(const RuntimeOptions& options) { return create_runtime(options, false); }

void FN_RuntimeDestroy(ObThis* s) {
  FN_FreeAppInfo(s);
  rt_stop_run(s);
  if (s->parent) ob_unshare_typedef_group(s);
  FN_Uninit(s);
  ob_mgr_terminate(s);
}

// ---- The application object

void rt_set_class_handle(ObThis* s, OB_CLASS_HNDL type, OB_OBJECT_BASE* application) {
  if (application) ++application->holder_count;
  ob_clear_instance_ref(s, &s->appl_object);
  if (application) --application->holder_count;
  s->appl_class = type;
  ob_insert_outside_ref(s, &s->appl_object, application);
}

OB_OBJECT_BASE* ob_get_global_object(ObThis* s, std::u16string_view name) {
  const OBDATA* variable = ob_get_global_var_data(s, name);
  return variable && variable->is_object() ? variable->object : nullptr;
}

namespace {

void release(ObThis* s, OBDATA& place) {
  if (place.object) ob_clear_instance_ref(s, &place);
}

// The old object's destroy script ends the application's global objects, so it must run before the new ones are made.
// An object of another class belongs to the host, who has kept it.
void end_previous(ObThis* s, OB_CLASS_HNDL type) {
  OB_OBJECT_BASE* const previous = FN_GetApplicationObInst(s);
  if (previous && s->app_info->applicationClass == type) previous->destroy(true);
  release(s, s->app_info->applicationObject);
  release(s, s->app_info->messageObject);
}

void prepare_app_info(ObThis* s, OB_CLASS_HNDL type, OB_OBJECT_BASE* application) {
  AppInfo& app = *s->app_info;
  ob_insert_outside_ref(s, &app.applicationObject, application);
  ob_insert_outside_ref(s, &app.messageObject, ob_get_global_object(s, u"message"));
  app.applicationClass = type;
  app.restart = app.suspended = false;
  app.loopDepth = app.responseCount = 0;
  const ObThis* root = s;
  while (root->parent) root = root->parent;
  app.startTicks = root != s && root->app_info ? root->app_info->startTicks : tick_count();
  app.ddeTimeout = 20000;
  app.libraryList = s->mode == SessionMode::deployed ? ob_get_liblist(s) : std::vector<std::u16string>();
}

}  // namespace

bool FN_CreateApplicationObject(ObThis* s, OB_CLASS_HNDL type) {
  AppInfo& app = *s->app_info;
  {
    const RtLevelGuard level(s);
    end_previous(s, type);
    if (app.restart) ob_clear_unlocked_groups(s);
  }
  ob_mgr_restart(s);                                     // whatever the end of the old one has left
  app.active = true;
  OB_OBJECT_BASE* application;
  {
    const RtLevelGuard level(s);
    application = ob_create_object(s, type);
    if (application) ++application->holder_count;
    OBDATA* variable = application ? ob_get_global_var_data(s, application->getClassName()) : nullptr;
    if (variable) ot_assign_lvalue_obinst(s, *variable, application);
  }
  if (!application) {
    app.active = false;
    return false;
  }
  rt_set_class_handle(s, type, application);
  ot_randomize(s, 1);
  prepare_app_info(s, type, application);
  --application->holder_count;
  return true;
}

bool FN_StartApplication(ObThis* s, OB_CLASS_HNDL type) {
  if (!FN_CreateApplicationObject(s, type)) return false;
  FN_DispatchHandler handler;
  ObDispatchHandler* const outer = ob_set_windows_dispatch_handler(s, &handler);
  const OBDATA command_line = node_string(s, s->app_info->commandLine);
  const CallOptions event{.is_event = true};
  const uint32_t status = rtRoutineExec(s, {FN_GetApplicationObInst(s), {}}, open_event, {&command_line, 1}, event);
  rtReturnValFree(s);
  ob_set_windows_dispatch_handler(s, outer);
  return status == call_ran;
}

int32_t FN_CloseApplication(ObThis* s, bool fire_close_event) {
  if (!FN_GetApplicationObInst(s)) return 0;
  int32_t exit_value = 0;
  if (fire_close_event) {
    if (!s->engine.skip_close_event) {
      rtRoutineExec(s, {FN_GetApplicationObInst(s), {}}, close_event, {}, {.is_event = true});
      rtReturnValFree(s);
    }
    if (OB_OBJECT_BASE* message = s->app_info->messageObject.object) exit_value = ob_get_long_field(message, message_long_field);
  }
  if (s->app_info->openWindows && !FN_RtSuspended(s)) FN_CloseAllWindows(s, true);
  release(s, s->app_info->messageObject);
  if (OB_OBJECT_BASE* application = FN_GetApplicationObInst(s)) application->destroy(true);
  FN_FreeAppInfo(s);
  return exit_value;
}

void FN_FreeAppInfo(ObThis* s) {
  FN_FileCloseAll(s);
  if (!s->app_info) return;
  AppInfo& app = *s->app_info;
  release(s, app.applicationObject);
  release(s, app.messageObject);
  app.libraryList.clear();
  if (app.idleTimerOn) MessageQueue::of_thread()->kill_timer(0, app.idleTimerId);
  app.idleTimerOn = app.active = false;
}

// ---- Running

void FN_DoMessageLoop(ObThis* s) {
  AppInfo* const app = s->app_info.get();
  const int32_t outer_exits = app ? std::exchange(app->pendingLoopExits, 0) : 0;
  if (app) {
    app->loopExitFlag = false;
    ++app->loopDepth;
  }
  FN_DispatchHandler handler;
  ObDispatchHandler* const outer = ob_set_windows_dispatch_handler(s, &handler);
  ob_run_dispatch_loop(s, false, false);
  ob_set_windows_dispatch_handler(s, outer);
  if (!app) return;
  --app->loopDepth;
  app->pendingLoopExits += outer_exits;
}

namespace {

// What was posted before the application was halted or restarted doesn't run any more.
void run_until_idle_or_closed(ObThis* s) {
  if (s->app_info->openWindows) FN_DoMessageLoop(s);
  else if (s->engine.halt_flag()) s->request_queue->cancelAll();
  else ob_run_dispatch_loop(s, true, true);
}

int32_t exit_value(const ObThis* s, int32_t value) { return s->ended_by_error ? 1 : value; }

}  // namespace

std::optional<int32_t> FN_RunApplication(ObThis* s, const ApplicationRun& run) {
  s->image_rebuild = !(run.flags & 1);
  s->owner_thread = std::this_thread::get_id();
  rt_start_run(s);
  std::optional<int32_t> result;
  OB_CLASS_HNDL type;
  if (open_application(s, run.library, run.application, type)) {
    // The host's own application object, if it is another one, comes back afterwards.
    const OB_CLASS_HNDL host_class = s->appl_class;
    OBDATA host_object;
    ob_insert_outside_ref(s, &host_object, host_class == type ? nullptr : s->appl_object.object);
    s->app_info->runFlags = run.flags;
    s->app_info->commandLine = run.command_line;
    s->app_info->firstShowCommand = -1;
    do {
      if (!FN_StartApplication(s, type)) break;
      run_until_idle_or_closed(s);
    } while (s->app_info->restart);
    const int32_t value = FN_CloseApplication(s, true);
    result = exit_value(s, value);
    rt_set_class_handle(s, host_class, host_object.object);
    ob_clear_instance_ref(s, &host_object);
  }
  rt_stop_run(s);
  return result;
}

namespace {

// Switches among the application's own arguments: /KXDEBUG, /DEBUG=12. They start the debug trace.
void start_debug_trace(ObThis* s, const ExecutableRecord& record) {
  const std::u16string line = to_upper(record.command_line);
  bool on = line.find(u"/KXDEBUG") != line.npos || line.find(u"-KXDEBUG") != line.npos;
  int level = 0;
  for (size_t i = 0; i + 7 <= line.size(); ++i) {
    if ((line[i] != '/' && line[i] != '-') || line.compare(i + 1, 6, u"DEBUG=") != 0) continue;
    on = true;
    for (i += 7; i < line.size() && line[i] >= '0' && line[i] <= '9'; ++i) level = std::min(level * 10 + line[i] - '0', 127);
    --i;
  }
  if (!on) return;
  std::string path = to_utf8(record.path);
  const size_t dot = path.rfind('.'), slash = path.rfind('/');
  if (dot != path.npos && (slash == path.npos || dot > slash)) path.resize(dot);
  s->debug_trace.open(path + ".dbg");
  for (int l : level ? std::vector<int>{level} : std::vector<int>{30, 31}) s->debug_trace.set_level(l, true);
  s->debug_trace.switch_on(true);
}

}  // namespace

int32_t FN_RunExecutable(const ExecutableRecord& record) {
  ObThis* const s = ob_mgr_init();
  start_debug_trace(s, record);
  ob_set_mode(s, SessionMode::deployed);
  s->image_rebuild = false;
  s->native_mode = record.native_code;
  FN_Init(s, false);
  int32_t result = 1;                                    // unless there is an application
  const OB_CLASS_HNDL type = ob_init_executable(s, record.path);
  if (handle_class(type) != no_class) {
    s->owner_thread = std::this_thread::get_id();
    rt_start_run(s);
    s->app_info->runFlags |= 2;
    s->app_info->commandLine = record.command_line;
    s->app_info->firstShowCommand = record.show_command;
    do {
      FN_StartApplication(s, type);
      run_until_idle_or_closed(s);
    } while (s->app_info->restart);
    ob_run_dispatch_loop(s, true, true);
    const int32_t value = FN_CloseApplication(s, true);
    result = exit_value(s, value);
    rt_stop_run(s);
  }
  FN_Uninit(s);
  ob_mgr_terminate(s);
  return result;
}

}  // namespace kx
