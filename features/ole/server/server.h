// Script classes as components for clients: other programs, or components in this one. What a client holds belongs to a
// Session, which has a runtime of its own and lives as long as its objects.
#pragma once
#include <map>
#include <mutex>
#include <thread>

#include "features/ole/ole.h"
#include "platform/message/queue.h"
#include "runtime/classes/info.h"
#include "runtime/engine/engine.h"

namespace kx::ole {

inline constexpr GUID session_library_id = KX_GUID(0x102);
Ref<ITypeLib> session_type_library();

// One runtime that works for clients. It is what they get when they make a "Quarvelstone.Application"; after the
// object of a registered script class it stands unseen.
class Session final : public com::Members {
 public:
  Session() { ++thread_counts().sessions; }
  ~Session() override;

  // New objects; null when they can't be made. The registry says which class has this number, and in which libraries.
  Ref<IDispatch> CreateObjectInstance(const CLSID&);
  // A new object of a class in the session's libraries. The class is registered with this number, or not at all
  // (IID_NULL).
  Ref<IDispatch> CreateObjectInstance(std::u16string_view class_name, const CLSID&);
  Ref<IDispatch> WrapobInst(OB_OBJECT_BASE*);  // an object that scripts have made, and keep, for the client

  HRESULT GetTypeInfoCount(uint32_t* count) override {
    if (!count) return E_POINTER;
    *count = 1;
    return S_OK;
  }
  HRESULT GetTypeInfo(uint32_t, LCID, ITypeInfo**) override;

  ObThis* runtime() const { return runtime_; }
  bool on_own_thread() const { return thread_ == std::this_thread::get_id(); }
  // Clients may let go of an object in any thread. Its end is for the session's own one, which releases what is handed
  // over with the session's next call, or when it dispatches its messages. False: that is this thread.
  bool hand_over(IDispatch*);
  // Runs scripts for a client. An error that they leave ends the call, not the runtime, and becomes the result.
  HRESULT run(const std::function<HRESULT()>&);
  void report(const ErrorStruct&);  // tells the client of a script's error

  std::map<const OB_OBJECT_BASE*, class InboundObject*> objects;  // so that a client gets an object only once

 private:
  std::span<const OLECHAR* const> names() const override;
  HRESULT call(DISPID, Call&) override;
  HRESULT call_function(DISPID, Call&, std::span<const Variant>);
  bool hands_over_last_reference() override { return hand_over(this); }
  void release_handed_over();
  bool StartRuntime();
  OB_OBJECT_BASE* create(std::u16string_view class_name);
  // In generate.cpp, with the arguments of the members of these names
  int32_t GenerateRegFile(std::span<const Variant>) const;
  int32_t GenerateTypeLib(std::span<const Variant>);

  const std::thread::id thread_ = std::this_thread::get_id();
  const std::shared_ptr<MessageQueue> queue_ = MessageQueue::of_thread();
  std::mutex mutex_;  // guards `handed_over_`
  std::vector<IDispatch*> handed_over_;
  ObThis* runtime_ = nullptr;
  std::u16string libraries_;  // with ";" between them
  bool machine_code_ = false;
  HRESULT script_error_ = S_OK;  // of the running call
};

// ---- property_page.cpp

// Clients can also make a property page. Painters, the tools in which people design windows, show it for a component.
inline constexpr CLSID CLSID_PainterPropertyPage = KX_GUID(0x105);
Ref<IUnknown> new_property_page();

// ---- session.cpp

Session* session_of(ObThis*);  // null for a runtime that serves nobody

// ---- inbound.cpp

OB_OBJECT_BASE* script_object_behind(ObThis*, IDispatch*);  // null unless it is an object of this runtime
// What clients get for a script object, which is of the registered class, or of none (IID_NULL). An object that was
// made for the client is destroyed when the client lets go.
Ref<IDispatch> inbound_object(Session&, OB_OBJECT_BASE*, const CLSID&, bool made_for_client);

// ---- members.cpp

// A public member of a class, as clients can use it. A field has two symbols, one for reading and one for writing. The
// place of a symbol in the list of all is its DISPID, and its number in a type library.
struct Symbol {
  enum Kind { get, put, function } kind;
  std::u16string name;
  VariableInfo field = {};
  RT_ROUTINE_INFO routine = {};
};
std::vector<Symbol> BuildSymbolTable(ObThis*, OB_OBJECT_BASE*);
// The function of that name and number of parameters; null when there is none, or more than one.
const RT_ROUTINE_INFO* only_function(std::span<const Symbol>, std::u16string_view name, size_t count);

// Adds a VARIANT to the arguments for a script; null: it isn't known which one runs. False when scripts have no such
// value, or after an exception.
bool add_variant(ObThis*, CallArguments&, const VARIANT&, const RT_ROUTINE_INFO*, bool by_reference);

}  // namespace kx::ole
