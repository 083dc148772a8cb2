// The client steers a Session through its members, such as CreateObject.
#include "features/ole/server/server.h"
#include "features/ole/type_tables.h"
#include "platform/message/queue.h"
#include "platform/text/messages.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/sessions/errors.h"
#include "runtime/objmgr/sessions/process.h"
#include "runtime/objmgr/sessions/queue.h"
#include "runtime/objmgr/sessions/run.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/sysfuncs/services.h"
#include "runtime/values/guard.h"
#include "runtime/version.h"

namespace kx::ole {
namespace {

// What a runtime that works for clients knows of its Session; null once that has ended.
struct Served : FeatureState {
  Session* session = nullptr;
};

// ---- The members of a Session for clients: what they are called, what they take, and the type library that says so

// clang-format off
enum Member { library_list, machine_code, create_object, generate_guid, generate_reg_file, generate_type_lib,
              get_version, get_version_info, set_library_list, get_library_list, set_machine_code, get_machine_code };
constexpr const OLECHAR* member_names[] = {u"LibraryList", u"MachineCode", u"CreateObject", u"GenerateGUID",
    u"GenerateRegFile", u"GenerateTypeLib", u"GetVersion", u"GetVersionInfo", u"SetLibraryList", u"GetLibraryList",
    u"SetMachineCode", u"GetMachineCode"};

constexpr ELEMDESC a_text[] = {in(u"text", VT_BSTR)}, a_flag[] = {in(u"on", VT_BOOL)}, an_id[] = {out(u"id", VT_BSTR)},
    a_version[] = {out(u"version", VT_R4)},
    reg_file[] = {in(u"clsid", VT_BSTR), in(u"classname", VT_BSTR), in(u"progid", VT_BSTR), in(u"major", VT_I2),
                  in(u"minor", VT_I4), in(u"description", VT_BSTR), in(u"file", VT_BSTR)},
    type_lib[] = {in(u"clsid", VT_BSTR), in(u"classname", VT_BSTR), in(u"progid", VT_BSTR), in(u"locale", VT_I4),
                  in(u"major", VT_I2), in(u"minor", VT_I4), in(u"description", VT_BSTR), in(u"helpcontext", VT_I4),
                  in(u"helpfile", VT_BSTR), in(u"libid", VT_BSTR), in(u"file", VT_BSTR), in(u"regfile", VT_BSTR)},
    versions[] = {out(u"major", VT_I4), out(u"minor", VT_I4), out(u"fix", VT_I4), out(u"build", VT_I4),
                  out(u"flags", VT_I4)};

constexpr FUNCDESC row(Member id, uint16_t kind, std::span<const ELEMDESC> parameters, VARTYPE result) {
  return member(member_names[id], id, parameters, result, kind);
}
constexpr FUNCDESC session_members[] = {
    row(library_list, INVOKE_PROPERTYGET, {}, VT_BSTR),    row(library_list, INVOKE_PROPERTYPUT, a_text, VT_VOID),
    row(machine_code, INVOKE_PROPERTYGET, {}, VT_BOOL),    row(machine_code, INVOKE_PROPERTYPUT, a_flag, VT_VOID),
    row(create_object, INVOKE_FUNC, a_text, VT_DISPATCH),  row(generate_guid, INVOKE_FUNC, an_id, VT_I4),
    row(generate_reg_file, INVOKE_FUNC, reg_file, VT_I4),  row(generate_type_lib, INVOKE_FUNC, type_lib, VT_I4),
    row(get_version, INVOKE_FUNC, a_version, VT_VOID),     row(get_version_info, INVOKE_FUNC, versions, VT_VOID),
    row(set_library_list, INVOKE_FUNC, a_text, VT_I4),     row(get_library_list, INVOKE_FUNC, {}, VT_BSTR),
    row(set_machine_code, INVOKE_FUNC, a_flag, VT_BOOL),   row(get_machine_code, INVOKE_FUNC, {}, VT_BOOL)};

// The two types of the library: an interface with the members above, and the class that has it.
constexpr IMPLDESC on_first[] = {{0, IMPLTYPEFLAG_FDEFAULT}};  // the class has the interface that is type 0
constexpr TYPEATTR types[] = {
    {.name = u"IApplication", .documentation = u"", .guid = KX_GUID(0x104), .typekind = TKIND_DISPATCH,
     .cFuncs = std::size(session_members), .rgFuncs = session_members, .cImplTypes = 1, .rgImplTypes = on_dispatch},
    {.name = u"Application", .documentation = u"", .guid = CLSID_QuarvelstoneApplication, .typekind = TKIND_COCLASS,
     .cImplTypes = 1, .rgImplTypes = on_first}};
constexpr TLIBATTR tables{.name = u"Quarvelstone", .documentation = u"Quarvelstone Automation Type Library",
                          .guid = session_library_id, .wMajorVerNum = 1, .cTypes = std::size(types), .rgTypes = types};
// clang-format on

// ---- What the scripts of such a runtime learn through getcontextservice

// The scripts are told that their host is of kind `mts` if it offers objects to other processes, else `activex`. Its
// log is the error output.
struct ServerContext final : HostContext, ComponentHost {
  OB_OBJECT_BASE* getService(ObThis* s, std::u16string_view name, OB_OBJECT_BASE*) override {
    if (same_name(name, u"Keyword")) return rt_create_obinst(s, u"ContextKeyword");
    if (!same_name(name, u"ContextInformation")) return nullptr;
    OB_OBJECT_BASE* const service = rt_create_obinst(s, name);
    // The functions of the new object tell the names of the host.
    if (service) set_host_service(s, service, host_information(kind()));
    return service;
  }
  ComponentHost* componentHost() override { return this; }
  Kind kind() const override { return com::serves_others() ? mts : activex; }
  void log(ObThis*, std::u16string_view text) override { std::fprintf(stderr, "%s\n", to_utf8(text).c_str()); }
};

// For errors outside of `run`, as those of posted events. Nobody is there to look at a message box, so `show` is 0.
int32_t on_error(ObThis* s, const ErrorStruct* error, int32_t& show, int32_t& action) {
  show = 0;
  action = error_go_on;
  Session* const session = session_of(s);
  if (!session) return 0;
  if (error) session->report(*error);
  else
    session->report(
        ErrorStruct{.session = s, .text = std::u16string(message_text(says_unknown_automation_error)), .number = 1});
  return 0;
}

// The last client may let go while a posted event or a timer's script runs. The runtime is only destroyed when that
// script has returned, which a timer finds out.
void end_runtime(ObThis* s) {
  thread_local std::map<uint32_t, ObThis*> busy;  // by timer
  if (!nesting_level(s)) {
    const ThreadBinding binding(s);
    return FN_RuntimeDestroy(s);
  }
  const TimerProc try_again = [](uint32_t, uint32_t timer, uint32_t) {
    MessageQueue::of_thread()->kill_timer(0, timer);
    const auto waiting = busy.extract(timer);
    if (waiting) end_runtime(waiting.mapped());
  };
  constexpr uint32_t interval = 50;  // milliseconds
  const uint32_t timer = MessageQueue::of_thread()->set_timer(/*window=*/0, /*id=*/0, interval, try_again);
  busy[timer] = s;
}

}  // namespace

Ref<ITypeLib> session_type_library() { return com::read_type_library(com::type_library_bytes(tables)); }

Session* session_of(ObThis* s) {
  const Served* const served = find_state<Served>(s);
  return served ? served->session : nullptr;
}

Session::~Session() {
  queue_->cancel_calls(this);
  --thread_counts().sessions;
  if (!runtime_) return;
  state_of<Served>(runtime_).session = nullptr;
  end_runtime(runtime_);
}

// Starts the runtime with the first object. If a session of this program is the client, its restrictions hold here,
// too: else its scripts could reach files by way of a server.
bool Session::StartRuntime() {
  if (runtime_) return true;
  std::vector<std::u16string> list;
  for (size_t at = 0; at < libraries_.size();) {
    const std::u16string library = libraries_.substr(at, libraries_.find(u';', at) - at);
    const bool is_runtime = same_name(library, u"kxvm100.dll");  // no library of scripts
    if (!library.empty() && !is_runtime) list.push_back(library);
    at += library.size() + 1;
  }
  ObThis* const caller = rt_get_current_this();
  const ThreadBinding gives_back(caller);  // the new runtime takes the thread, which goes back to the caller in the end
  runtime_ = FN_RuntimeCreate(
      {.libraries = list, .native_code = machine_code_, .restrictions = caller ? caller->restrictions : 0});
  if (!runtime_) return false;
  state_of<Served>(runtime_).session = this;
  object_sessions().add(ob_get_session_object(runtime_));
  runtime_->host_error_callback = on_error;
  ob_set_external_message_loop(runtime_, true);  // what its scripts post runs when the client dispatches messages
  ob_set_session_icontext(runtime_, std::make_shared<ServerContext>());
  return true;
}

bool Session::hand_over(IDispatch* object) {
  if (on_own_thread()) return false;
  const std::lock_guard lock(mutex_);  // from its end on, the session may be gone
  handed_over_.push_back(object);
  queue_->post_call([](void* session) { static_cast<Session*>(session)->release_handed_over(); }, this);
  return true;
}

void Session::release_handed_over() {
  const Ref keep(this);
  std::unique_lock lock(mutex_);
  const std::vector<IDispatch*> all = std::exchange(handed_over_, {});
  lock.unlock();
  for (IDispatch* const object : all) object->Release();
}

HRESULT Session::run(const std::function<HRESULT()>& work) {
  const CalledBack scope;
  const Ref keep(this);
  release_handed_over();
  const ThreadBinding binding(runtime_);
  const HRESULT outer = std::exchange(script_error_, S_OK);  // of the call inside which this one is made
  // An earlier call may have halted the runtime. This call mustn't notice that.
  if (!nesting_level(runtime_)) {
    runtime_->engine.set_halt_flag(false);
    FN_RtSuspend(runtime_, /*on=*/false);
  }
  HRESULT result;
  {
    const RtLevelGuard outside(runtime_);  // collects garbage when the outermost call from outside ends
    try {
      result = work();
    } catch (const std::bad_alloc&) {
      result = E_OUTOFMEMORY;
    }
    if (runtime_->engine.pending_exception) report(take_thrown_error(runtime_));
  }
  const HRESULT script_failure = std::exchange(script_error_, outer);
  if (FAILED(result)) return result;
  if (FAILED(script_failure)) return script_failure;
  return result;
}

// The client gets the error's number as the result of its call, and a text with all that is known of the error.
void Session::report(const ErrorStruct& error) {
  std::u16string text;
  for (const std::u16string& part :
       {error.text, error.details, longlong_text(error.number), error.group_name, error.class_name, error.routine_name})
    if (!part.empty()) text += part + u" : ";
  com::set_error_texts({std::u16string(message_text(says_own_automation)), text + longlong_text(error.line)});
  constexpr int32_t room = 0xFFF;  // for the number, in a result
  script_error_ = KX_E_SCRIPT_ERROR + (error.number & room);
}

// ---- Objects

OB_OBJECT_BASE* Session::create(std::u16string_view class_name) {
  OB_OBJECT_BASE* const object = rt_create_obinst(runtime_, class_name);
  if (runtime_->engine.pending_exception) return nullptr;
  return object;
}

Ref<IDispatch> Session::CreateObjectInstance(std::u16string_view class_name, const CLSID& id) {
  if (!StartRuntime()) return {};
  // A client that makes all its objects by createobject() can name the session itself, by the identifier of its class.
  if (same_name(class_name, com::text_of(CLSID_QuarvelstoneApplication))) return this;
  Ref<IDispatch> made;
  run([&] {
    OB_OBJECT_BASE* const object = create(class_name);
    if (object) made = inbound_object(*this, object, id, /*made_for_client=*/true);
    return S_OK;
  });
  return made;
}

Ref<IDispatch> Session::CreateObjectInstance(const CLSID& id) {
  const auto value = [&](const char16_t* name) {
    return com::class_value(com::class_key(id) + u"\\Quarvelstone\\" + name);
  };
  const std::u16string kind = value(u"BinaryType").value_or(u"PCODE");
  machine_code_ = same_name(kind, u"MCODE");
  libraries_ = value(u"LibraryList").value_or(u"");
  const bool is_known_kind = machine_code_ || same_name(kind, u"PCODE");
  if (libraries_.empty() || !is_known_kind) return {};
  return CreateObjectInstance(value(u"ClassName").value_or(u""), id);
}

Ref<IDispatch> Session::WrapobInst(OB_OBJECT_BASE* object) {
  return inbound_object(*this, object, IID_NULL, /*made_for_client=*/false);
}

// ---- Calls of clients

std::span<const OLECHAR* const> Session::names() const { return member_names; }
HRESULT Session::GetTypeInfo(uint32_t, LCID, ITypeInfo** out) { return session_type_library()->GetTypeInfo(0, out); }

// Checks and converts the arguments as the table above declares them.
HRESULT Session::call(DISPID id, Call& call) {
  if (!on_own_thread()) return RPC_E_WRONG_THREAD;
  const auto is_called = [&](const FUNCDESC& member) {
    const bool puts = member.invkind == INVOKE_PROPERTYPUT;
    return member.memid == id && puts == call.put;
  };
  const auto member = std::ranges::find_if(session_members, is_called);
  if (member == std::end(session_members)) return DISP_E_MEMBERNOTFOUND;
  if (call.arguments.size() != member->cParams) return DISP_E_BADPARAMCOUNT;
  std::vector<Variant> arguments(member->cParams);
  for (size_t i = 0; i < arguments.size(); ++i) {
    const VARTYPE type = member->rgParams[i].tdesc.vt;
    const bool is_answer = type == VT_PTR;  // the client's variable, in which it expects something
    if (is_answer) {
      if (!(call.place(i).vt & VT_BYREF)) return DISP_E_TYPEMISMATCH;
      continue;
    }
    const HRESULT result = VariantChangeType(&arguments[i], &call.arguments[i], type);
    if (FAILED(result)) return result;
  }
  return call_function(id, call, arguments);
}

// A property and the functions that do the same share a case.
HRESULT Session::call_function(DISPID id, Call& call, std::span<const Variant> arguments) {
  const Ref keep(this);
  switch (id) {
    case library_list:
    case get_library_list:
    case set_library_list:
      if (arguments.empty()) return call.answer(Variant(libraries_));
      if (!SysStringLen(arguments[0].bstrVal)) return DISP_E_PARAMNOTFOUND;
      libraries_ = arguments[0].bstrVal;
      if (call.put) return S_OK;
      return call.answer(Variant(0));
    case machine_code:
    case get_machine_code:
    case set_machine_code:
      if (!arguments.empty()) machine_code_ = arguments[0].boolVal;
      return call.answer(Variant::boolean(machine_code_));
    case create_object: return call.answer(Variant(CreateObjectInstance(com::text_of(arguments[0].bstrVal), IID_NULL)));
    case generate_guid:
      call.result = Variant(0);
      return com::store_through(call.place(0), Variant(com::text_of(com::new_id())));
    case generate_reg_file: return call.answer(Variant(GenerateRegFile(arguments)));
    case generate_type_lib: return call.answer(Variant(GenerateTypeLib(arguments)));
    case get_version: return com::store_through(call.place(0), Variant(version_number));
  }
  // get_version_info: major, minor, fix, build and flags.
  const int32_t versions[] = {version_major, version_minor, version_fixes, version_build, 0x10010};
  for (size_t i = 0; i < std::size(versions); ++i) com::store_through(call.place(i), Variant(versions[i]));
  return S_OK;
}

}  // namespace kx::ole
