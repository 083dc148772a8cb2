/* For programs that host the runtime and exchange VARIANTs with its scripts. The functions are in libkxole, and are
 * called on the session's own thread. A session is what GetRuntime of object_model.h returns, an object what
 * GetRuntimeInstance does: cast them. One that has ended, or is something else, is refused.
 * docs/automation.md has more. */
#ifndef KX_AUTOMATION_H
#define KX_AUTOMATION_H
#include <stdint.h>
#ifndef __cplusplus
#include <uchar.h>
#endif

/* These types are declared in com.h. Results are the same as there: negative ones are failures. */
struct GUID;
struct VARIANT;
struct IUnknown;
struct IDispatch;

/* KX_ANSWER is a variable that a callback fills in: C++ passes a reference, C a pointer. */
#ifdef __cplusplus
namespace kx {
struct ObThis;
struct ErrorStruct;
class OB_OBJECT_BASE;
}  // namespace kx
typedef kx::ObThis KXOleSession;
typedef kx::OB_OBJECT_BASE KXOleObject;
typedef kx::ErrorStruct KXOleError;
#define KX_ANSWER(Type) Type&
extern "C" {
#else
typedef struct KXOleSession KXOleSession;
typedef struct KXOleObject KXOleObject;
typedef struct KXOleError KXOleError;
#define KX_ANSWER(Type) Type*
#endif

/* A thread's uses of automation are counted. KXROI_Term ends one, and returns 0 if it was the last, otherwise (uses
 * left << 16) | 99. An oleobject is an object of the script class of this name, which stands for a component. */
int32_t KXROI_Init(void);
int32_t KXROI_Term(void);
int32_t KXROI_GetActiveObjectCount(void); /* the thread's oleobjects that are connected */
/* The text for an error code of this interface, which stays valid as long as the program runs; "" if there is none. */
const char16_t* KXROI_ErrorText(int32_t code);

/* Runs a function or event. `arguments` is one VARIANT with a SAFEARRAY of VT_VARIANT; its first `count` elements are
 * passed, and get what the script has changed.
 * Returns S_OK whatever the script did: `result` is only set if it has run, and the session handles errors as usual. */
int32_t KXOLE_InvokeKXFunction(KXOleSession*, KXOleObject*, void* reserved, int32_t is_event, const char16_t* name,
                               int32_t count, struct VARIANT* arguments, struct VARIANT* result);
/* Starts a window's timer, in seconds. Returns 1, or -1 on failure. */
int32_t KXOLE_InvokeKXTimer(KXOleSession*, KXOleObject* window, void* reserved, int32_t interval);
/* Whether the library has an application of one of these names. */
int32_t KXOLE_ObGlobalRefInLib(KXOleSession*, const char16_t* library, const char16_t* const* names, int32_t count);
/* Creates an oleobject that stands for the host's own object. Nothing refers to it yet. */
int32_t KXOLE_CreateHostObject(KXOleSession*, KXOleObject** out, struct IDispatch*);

/* Lets the host decide about an error of a script. show: 1 for a message box. action: 1 to go on, 2 to halt, any other
 * to halt after the application's close event. */
typedef int32_t (*KXOleErrorCallback)(KXOleSession*, const KXOleError*, KX_ANSWER(int32_t) show,
                                      KX_ANSWER(int32_t) action);
/* With `set`, makes this the session's callback for errors, and returns null. Otherwise returns the current
 * callback. */
KXOleErrorCallback KXOLE_AccessErrCallBack(KXOleSession*, KXOleErrorCallback, int32_t set);
/* Sets whether scripts are kept from files, programs, libraries and components. Returns the session's restrictions, a
 * bit for each; 0 is none. */
int32_t KXOLE_SetSecureMode(KXOleSession*, int32_t on);

/* For arguments in the order of DISPPARAMS, the last one first: flags[i] becomes 1 where an array of bytes meets a blob
 * parameter. */
int32_t KXOLE_CheckFuncConvertToBlob(KXOleSession*, KXOleObject*, const char16_t* name, const struct VARIANT* arguments,
                                     int32_t count, int32_t* flags);
/* Fills in the error code and the handle of an object of class contextinformation. The functions for the two other
 * classes always return E_FAIL. */
int32_t KXOLE_InitContextInfo(KXOleSession*, void* reserved, KXOleObject** object, int16_t error_code, uint32_t handle);
int32_t KXOLE_InitContextKeyword(KXOleSession*, void* reserved, KXOleObject** object, uint32_t handle);
int32_t KXOLE_InitContextInet(KXOleSession*, void* reserved, KXOleObject** object, uint32_t handle);

/* The component for a number from getautomationnativepointer, in the session that called that. The script still owns
 * it. */
struct IUnknown* KXOLE_NativePointer(uint32_t number);
/* The default property of an oleobject, if that is a text; the BSTR is the caller's. */
int32_t KXOLE_GetDefaultPropertyString(KXOleSession*, KXOleObject*, char16_t** out);
/* From a recordset, a component with rows, to an object of class resultset, and back. */
KXOleObject* KXADO_CreateResultSetFromDISPATCH(KXOleSession*, struct IDispatch* recordset);
int32_t KXADO_ResultSetToDispatch(KXOleSession*, KXOleObject* result_set, struct IDispatch** out);

/* Lists the members of a registered class, one line each, for people to read. The last kind gives the events as a
 * script of an olecustomcontrol declares them; names that scripts can't use get the prefix OCX_. Returns 0, or a code
 * for KXROI_ErrorText. */
enum { KXOLE_FUNCTIONS, KXOLE_EVENTS, KXOLE_PROPERTIES, KXOLE_EVENT_DECLARATIONS };
int32_t KXOLE_EnumTypeInfoOfCLSID(const struct GUID*, int32_t kind, void (*each)(const char16_t* line, void* context),
                                  void* context);

/* ---- Connections of the host's own, like those of an oleobject. Connecting returns the same as `connecttonewobject`
 * and `connecttoobject`; calls return the component's result. One of the two names of Open may be null. */
typedef struct KXDispatcher KXDispatcher;
KXDispatcher* KXROI_DispatcherCreate(KXOleSession*);
void KXROI_DispatcherDestroy(KXDispatcher*);
int32_t KXROI_DispatcherOpenNew(KXDispatcher*, const char16_t* class_name);
int32_t KXROI_DispatcherOpen(KXDispatcher*, const char16_t* file, const char16_t* class_name);
int32_t KXROI_DispatcherAssign(KXDispatcher*, struct IDispatch*);
int32_t KXROI_DispatcherClear(KXDispatcher*);
int32_t KXROI_DispatcherGetProperty(KXDispatcher*, const char16_t* name, struct VARIANT* out);
int32_t KXROI_DispatcherSetProperty(KXDispatcher*, const char16_t* name, const struct VARIANT* value);
/* The arguments are in the order of the call, which can change those with VT_BYREF. `out` may be null. */
int32_t KXROI_DispatcherCallMethod(KXDispatcher*, const char16_t* name, const struct VARIANT* arguments, uint32_t count,
                                   struct VARIANT* out);
/* Creates an oleobject with the same connection. Nothing refers to it yet. */
int32_t KXROI_DispatcherCreateObInst(KXDispatcher*, KXOleObject** out);

#ifdef __cplusplus
}
#endif
#endif
