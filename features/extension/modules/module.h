// Extension modules: shared libraries with the entry points of kx/extension.h, and the calls that go to them. For each
// script object of its classes, a module makes a native object (IKX_Object), which carries out the functions. A Context
// has what extensions need of one session, such as the modules that the session uses.
#pragma once
#include <functional>

#include "features/extension/session/context.h"
#include "platform/text/errors.h"
#include "runtime/model/extensions.h"

namespace kx {
class Module;  // platform/library
}

namespace kx::extension {

// The library of an extension. All sessions share it, and it is unloaded after the last one. Entry points may be null.
class OBExtensionModule {
 public:
  explicit OBExtensionModule(std::shared_ptr<Module>);

  const void* base = nullptr;  // where it is loaded; null: it is no extension
  bool wide = false;           // its texts are UTF-16; else multibyte
  decltype(&KXX_GetDescription) description = nullptr;
  decltype(&KXX_CreateNonVisualObject) create_non_visual = nullptr;
  decltype(&KXX_CreateVisualObject) create_visual = nullptr;
  decltype(&KXX_InvokeGlobalFunction) invoke_global = nullptr;
  decltype(&KXX_DrawVisualObject) draw = nullptr;
  decltype(&KXX_Notify) notify = nullptr;

 private:
  const std::shared_ptr<Module> library_;
};

// ---- module.cpp

std::shared_ptr<OBExtensionModule> open_module(std::u16string_view path, std::string* why = nullptr);
std::shared_ptr<OBExtensionModule> module_at(const void* address);  // null unless the address lies in an open module
// The module that has the routine; null after an error.
Context::ModuleInUse* module_of(Context&, const ExtensionRoutine&);
// Tells a module that the session has begun, before its first object is made. False after an error, which mentions the
// module by `name`.
bool introduce_session(Context&, Context::ModuleInUse&, std::u16string_view name);
bool destroy_now(Context&, NativeObject&);  // false after a fault or an exception
// One of the calls that keep a native object is over. False when destroying the object was due, and has failed.
inline bool end_call(Context& context, NativeObject& native) {
  --native.calls;
  if (native.calls > 0 || !native.doomed) return true;
  return destroy_now(context, native);
}
void destroy_orphans(Context&);  // destroys the native objects whose script objects have gone
void leave_modules(Context&);    // tells all modules that the session ends

// Runs foreign code that gets no session. False after a fault or an exception.
bool run_without_session(const std::function<void()>&);

// ---- methods.cpp

// Reports that a call has failed: an exception of the class kxxruntimeerror, which tells where and why, becomes the
// pending exception.
void report(ObThis*, ErrorNumber failure, const NativeCall&, std::u16string_view module, std::u16string_view type,
            std::u16string_view routine);

// The arguments and the result of a call into an extension, with their declared types.
class CallInfo : public KXCallInfo {
 public:
  CallInfo(Context&, const ExtensionRoutine&);
  ~CallInfo() { context_.end_list(list_); }
  CallInfo(const CallInfo&) = delete;
  CallInfo& operator=(const CallInfo&) = delete;

  bool add(const OBDATA& argument);  // false after a runtime error
  bool is_complete();                // no argument is missing; false after a runtime error
  // Moves the result into the slot. An object in the slot has no holder, so whoever calls this has to hold it.
  void take_result(OT_EXPR_STACK_SLOT&);

 private:
  // If the routine declares no parameter for the argument, `declared` is false and the Parameter is an empty one.
  bool add_converted(const OBDATA& argument, const Parameter&, bool declared);
  Context& context_;
  const ExtensionRoutine& routine_;
  ValueList& list_;
  const uint8_t* const parameters_;  // as the group stores them
};

// ---- proxy.cpp: objects whose functions are all carried out by an extension, through its marshaler

OB_OBJECT_BASE* new_proxy(Context&, const ClassPlace&);
void set_marshaler(Context&, OB_OBJECT_BASE*, IKX_Marshaler*);
IKX_Marshaler* marshaler_of(OB_OBJECT_BASE*);
void mark_proxies(Context&);     // tells the collector which objects the proxies' fields refer to
void discard_proxies(Context&);  // ends all proxies of the session

// ---- vm.cpp

void end_host_session(Context&);  // ends one that CreateSession or RunApplication has made

}  // namespace kx::extension
