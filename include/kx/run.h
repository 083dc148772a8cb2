/* Running applications from a program of your own: link with libkxvm100. docs/embedding.md is the guide.
 *
 * These rules apply to the headers run, values, debug, classes, sources and build:
 * - Texts are UTF-8, and a null text is an empty one.
 * - A function that fails returns 0 or null, unless stated otherwise, and FN_GetLastError says why.
 * - The caller owns the texts, records and lists that a function returns, and frees each with one call of
 *   ob_free_memory. An empty list isn't null.
 * - A runtime, with everything that it has returned, can be used by one thread at a time. While it runs an application,
 *   as a plug-in, and from its first window, timer, shared object or message loop of yours on, only that thread can use
 *   it, and calls from others fail. Any thread can call ob_free_memory.
 * - Runtimes, values and variables that have ended are refused, and ob_free_memory ignores what no function has
 *   returned. */
#ifndef KX_RUN_H
#define KX_RUN_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
typedef struct OBValue OBValue; /* values.h */

/* ---- Errors */

typedef struct FNError {
  int32_t number; /* of a script's runtime error; 0 for all others */
  const char* text;
  const char *group, *class_name, *routine; /* where a script has failed, or "" */
  uint32_t line;
} FNError;

/* Of the thread's last call, until its next one; null if it succeeded. Freeing something doesn't change it. */
const FNError* FN_GetLastError(void);
void ob_free_memory(const void* answer); /* null is allowed */

enum FNErrorAnswer { FN_ERROR_QUIET = 0, FN_ERROR_SHOW = 1, FN_ERROR_HALT = 2 }; /* the last two can be combined */
/* Called for errors that no script has caught, and for those that scripts signal; under a debugger, for all. Without a
 * handler, an error that ends the application goes to standard error, and into a message box if there is a display. */
typedef int FNErrorHandler(FNRuntime*, const FNError*, void* context);
int rt_set_error_handler(FNRuntime*, FNErrorHandler*, void* context); /* null removes it */

/* ---- Message boxes */

enum FNBoxButton {
  FN_BOX_ASK = -1, /* from a handler: ask the user, as if there were none */
  FN_BOX_DEFAULT,
  FN_BOX_OK,
  FN_BOX_CANCEL,
  FN_BOX_ABORT,
  FN_BOX_RETRY,
  FN_BOX_IGNORE,
  FN_BOX_YES,
  FN_BOX_NO
};
enum FNBoxIcon { FN_BOX_PLAIN, FN_BOX_STOP, FN_BOX_QUESTION, FN_BOX_EXCLAMATION, FN_BOX_INFORMATION };
typedef struct FNMessageBox {
  const char *title, *text;
  int icon;
  const int* buttons;
  size_t button_count;
  int default_button;
} FNMessageBox;
/* Answers the boxes of the whole process, each on the thread of its session, with one of their buttons; any other
 * number means the default one. The runtime is null for sessions that the host hasn't created, such as those of shared
 * objects. The message of an error that ends an application comes here, too. */
typedef int FNMessageBoxHandler(FNRuntime*, const FNMessageBox*, void* context);
void FN_SetMessageBoxHandler(FNMessageBoxHandler*, void* context); /* null removes it */

/* ---- Runtimes */

typedef struct FNOptions {
  const char* const* libraries;
  size_t library_count;
  const char* application; /* its global variables exist from the start; null: an empty one */
  int machine_code;        /* docs/machine-code.md */
} FNOptions;

/* With an application object, whose open event hasn't run. Scripts can be called at once: see values.h. */
FNRuntime* FN_RuntimeCreate(const FNOptions*);
FNRuntime* FN_RuntimeCreateMinimum(const FNOptions*); /* without windows and application object */
/* For tools that look at libraries, compile and build. It runs nothing, and the libraries need not exist yet. The
 * global variables are those of their first application. */
FNRuntime* ob_mgr_init(const char* const* libraries, size_t count);
/* Any kind, with its objects and values. Refused from within a call of that runtime. */
int FN_RuntimeDestroy(FNRuntime*);

/* ---- Running. These return when the application has ended. They fail if an error ended it. */

/* `exit_value`, which may be null, gets what the program's exit status would be. */
int FN_RunApplication(FNRuntime*, const char* application, const char* command_line, int32_t* exit_value);
/* One window, without the application's open and close events. With `suspend` its scripts don't run. If it closes
 * itself in its open event, this fails, as for scripts. */
int FN_RunWindow(FNRuntime*, const char* application, const char* window_class, int suspend);
/* The application of a program that `kx build` has made, in a runtime of its own: its exit status. */
int32_t FN_RunExecutable(const char* path, const char* command_line);

/* Handles what is waiting: posts of scripts, timers that are due, and what has happened to windows. */
int ob_run_dispatch_loop(FNRuntime*);
/* For a host with a loop of its own: a file descriptor that can be read as soon as the function above has something to
 * do. Give it to poll, or to what your loop has for that; don't read or close it. It serves all runtimes of the thread
 * that ask for it, and lasts as long as the thread. -1 on failure. */
int ob_set_external_message_loop(FNRuntime*);
/* Serves windows, timers and posts until the last window is closed. */
int FN_RunMessageLoop(FNRuntime*);

/* ---- The state of a run. For these, 0 is also a normal result. */

int FN_RtActive(FNRuntime*); /* there is an application object, which isn't terminated */
int FN_RtSuspended(FNRuntime*);
int FN_RtSuspend(FNRuntime*, int on); /* the events of windows don't run meanwhile */
int32_t FN_RtRespCnt(FNRuntime*);     /* open response windows */
int FN_RtTerminate(FNRuntime*);       /* closes all windows, which ends the application */
/* For handlers: halts the application when they return, without its close event. No script runs until the next run. */
int rt_external_halt(FNRuntime*);
OBValue* FN_GetApplicationObInst(FNRuntime*);

/* ---- Its windows, by the numbers that handle() gives scripts */

uint32_t FN_RtActiveWnd(FNRuntime*);                     /* the main window, or 0 */
int FN_RtHandle(FNRuntime*, uint32_t window);            /* whether it is one of the application's */
OBValue* const* FN_RtWndInfo(FNRuntime*, size_t* count); /* all open ones. The list and each value are to be freed */
OBValue* FN_RtWndMenu(FNRuntime*, uint32_t window);      /* the menu object */
/* Sends a message to all open windows: 1024 runs their event kxm_custom01, 1025 kxm_custom02. */
int FN_RtBroadcast(FNRuntime*, uint32_t message, uint32_t wparam, int32_t lparam);
/* Opens a window as a sheet, in the frame and the place of another sheet. */
int FN_RunForm(FNRuntime*, const char* window_class, uint32_t sheet);
/* Makes the application's windows belong to this one, of another runtime in the same thread: they stay in front of it.
 * Call it before the run; 0 undoes it. */
int FN_RunSetHelperWindow(FNRuntime*, uint32_t window);

/* ---- Services
 *
 * What scripts get from getcontextservice can come from the host. Any function can be null. The runtime takes over the
 * values that they return. If one returns null, the runtime answers itself. */

enum FNInformation {
  FN_NAME, /* these four are texts */
  FN_SHORT_NAME,
  FN_COMPANY_NAME,
  FN_VERSION_NAME,
  FN_MAJOR_VERSION, /* these three are numbers */
  FN_MINOR_VERSION,
  FN_FIXES_VERSION,
  FN_HOST_OBJECT /* any object through which scripts reach more of the host */
};
typedef struct FNFetch {
  const char* url;
  int post; /* 1: what follows is sent there; 0: only the address is used */
  const void* data;
  size_t size;
  const char* headers;
} FNFetch;

typedef struct FNServices {
  void* context; /* for all of them */
  /* A new object for a name, such as one that the runtime doesn't know. Its class descends from `service`. */
  OBValue* (*service)(FNRuntime*, const char* name, void* context);
  OBValue* (*information)(FNRuntime*, int which, void* context);    /* for "ContextInformation" */
  OBValue* (*keyword)(FNRuntime*, const char* name, void* context); /* for "Keyword": a text, or an array of them */
  /* For "Internet", which plug-ins have only through these two. Return 0 on failure. Pass what has arrived, now or
   * later, as a blob to the function `internetdata` of `result`. The host must free that value. */
  int (*fetch)(FNRuntime*, const FNFetch*, OBValue* result, void* context);
  int (*show)(FNRuntime*, const char* url, void* context); /* opens the address for the user */
} FNServices;

int ob_set_session_icontext(FNRuntime*, const FNServices*); /* which is copied; null removes them */

/* ---- Alongside the host's own work */

/* Starts the application on a thread of its own; if one of that name has a window, that comes to the top instead. */
int FN_RunHelperApp(const FNOptions*, const char* command_line);
/* The first ten finish what they have been asked to do, and end: each of their scripts within five seconds, as with
 * FN_RuntimeDestroy. Any others run as long as the process. */
void FN_TerminateHelperApps(void);

typedef struct FNPluginOptions {
  FNOptions runtime;
  const char* command_line;
  const char* object_class; /* of an object to be created after the open event, or null */
  int create_window;        /* that object is a child or popup window, to be opened with this size in pixels */
  uint32_t parent;
  int32_t width, height;
  const FNServices* services; /* already for the open event; or null */
} FNPluginOptions;

/* An application on the host's thread whose scripts can't reach files, settings, mail or other libraries. Its open
 * event has run. `object`, which may be null, gets the object that was asked for. */
FNRuntime* FN_PluginStart(const FNPluginOptions*, OBValue** object);
int FN_PluginPollLoop(FNRuntime*);      /* lends it the thread, until the next function is called */
int FN_PluginLeavePollLoop(FNRuntime*); /* from any thread; when no loop runs, the next one ends at once */
int FN_PluginStop(FNRuntime*);          /* runs what is waiting and the close event, and destroys the runtime */

#ifdef __cplusplus
}
#endif
#endif
