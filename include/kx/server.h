/* Servers of your own: what `kx serve` and `kx host` do, within your program. The rules are in run.h; docs/servers.md
 * and docs/components.md have the addresses and settings. Components need no runtime. */
#ifndef KX_SERVER_H
#define KX_SERVER_H
#include <stddef.h>
#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

typedef struct FNRuntime FNRuntime;
typedef struct OBValue OBValue;   /* values.h */
typedef struct KXServer KXServer; /* used by any thread, one at a time */

/* Accepts clients: each gets a session of the runtime's application, on a thread of its own. What clients post to the
 * runtime itself waits until it runs a loop (run.h). Port 0 takes a free one. */
KXServer* KX_Listen(FNRuntime*, const char* address, const char* settings);
/* Serves the components of a folder. Only one can run at a time, and the program can't start another one after it has
 * ended. */
KXServer* KX_HostComponents(const char* address, const char* folder, const char* settings);

const char* KX_GetServerAddress(KXServer*); /* "127.0.0.1:4711"; "" while it ends */

typedef struct KXServerCounters {
  uint32_t connections; /* now */
  uint32_t connections_opened, messages_received, messages_sent;
  uint64_t bytes_received, bytes_sent;
  int stop_asked; /* an administrator wants the server to end */
} KXServerCounters;
/* Of a host of components only `connections` is counted. */
int KX_GetServerCounters(KXServer*, KXServerCounters*);

/* Clients and their sessions end in an orderly way. A script that still runs after five seconds is halted. Returns 0 if
 * a call hangs outside of scripts, for example in a database: the server then still exists, and the program has to end
 * with it. A listener ends before its runtime. */
int KX_EndServer(KXServer*);

/* ---- A library that debugs components
 *
 * For a component with the setting `debug`, the host loads "kxvek100.dll", libkxvek100.so, which has these functions;
 * one that is missing isn't called. The runtime and the value are those of one object, and last as long as that. Each
 * call is made on the thread that is working in the object. So are the calls of a debugger that the library sets there
 * (debug.h). */

enum KXDebugEvent { KX_OBJECT_CHANGED, KX_OBJECT_ENDS }; /* it has been activated or deactivated */
typedef void KXDebugNotify(const char* package, const char* component, FNRuntime*, OBValue* object);
typedef void KXDebugNotifyEvent(FNRuntime*, OBValue* object, int event);
KXDebugNotify DebugNotify; /* the object is about to be activated for a client */
KXDebugNotifyEvent DebugNotifyEvent;

#ifdef __cplusplus
}
#endif
#endif
