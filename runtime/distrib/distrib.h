// Objects that live in other sessions, of this process or of others: the proxies that stand for them here, and the
// calls that the proxies send.
//
// A proxy knows a link and a number. For each operation the link gives it a channel, which carries the arguments to the
// object and the answer back, and takes a request with that channel to the object's session. Between the sessions of
// one process the channel is memory that both use in turn (inproc.cpp); another way of travelling needs a link and a
// channel of its own. The proxies are in proxy.cpp, and what the object's session does is in serve.cpp.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "runtime/h/error.h"
#include "runtime/h/request.h"
#include "runtime/h/session.h"

namespace kx {

class CallArguments;  // runtime/engine
class OB_OBJECT_REMOTE;
struct Fetched;
struct ObExport;    // runtime/objmgr
struct ClassPlace;  // runtime/classes

enum class MemberAccess : uint8_t;  // runtime/classes/declare.h

// What is asked of an object: to run a function or event, to read or set a field, or to end.
struct RemoteCall {
  enum Kind : uint8_t { call = 1, set_field = 2, get_field = 3, destroy = 4 };
  Kind kind = call;
  uint16_t number = 0xFFFF;  // the field, or the slot of the routine
  std::u16string name = {};  // of a routine that is found by name; empty: it is called by its slot
  MemberAccess caller = {};  // how the calling script is related to the object's class
  bool event = false;        // the name is that of an event
  bool reply_wanted = true;  // false: a posted call, for whose end nobody waits
  uint32_t target = 0;       // the object's number on the other side
  OB_CLASS_HNDL type = 0;    // its class as the caller has it: in messages to other processes, members go by name
  static constexpr uint32_t whole_field = 0xFFFFFFFF;
  static constexpr uint32_t upper_bound = 0xFFFFFFFE;
  uint32_t item = whole_field;  // or the number of one item of an array field, from 0; or upper_bound
  bool to_change = false;       // the item is read to be changed, so one that isn't there yet is made
};

// A channel: one call and its answer. Between processes there are two, one at each end, which only have the functions
// of their side.
class OB_MARSHALING {
 public:
  explicit OB_MARSHALING(RemoteCall call) : call(std::move(call)) {}
  virtual ~OB_MARSHALING() = default;

  // ---- The calling side. The arguments stay the caller's.

  // Puts the arguments into the request.
  virtual int32_t finishRequest(ObThis*, std::span<const OBDATA>) { return call_failed; }
  // `status` tells how sending and waiting ended. Stores what was passed by reference, or raises the other side's
  // error.
  virtual int32_t receiveReply(ObThis*, int32_t status, const RequestPtr&, std::span<const OBDATA>, OBDATA& result) {
    (void)result;
    return status;
  }

  // ---- The serving side. Its work ends with sendReply, sendErrorReply or sendException, also when no reply is wanted.

  virtual bool beginServing() { return true; }                      // false: the caller has given up
  virtual OB_OBJECT_BASE* getTarget(ObThis*) { return nullptr; }    // null: the object was destroyed
  virtual CallArguments* getArguments(ObThis*) { return nullptr; }  // null: they can't be had in this session
  virtual bool setResult(ObThis*, const OBDATA&) { return false; }  // copies it, and what was passed by reference
  // First lets go of all that was lent for the call, so that the caller finds its objects free when the answer comes.
  virtual void sendReply(ObThis*) {}
  virtual void sendErrorReply(ObThis*, const ErrorStruct&) {}
  // Answers with the exception itself, where objects of that kind can travel. False: the caller gets its description.
  virtual bool sendException(ObThis*, OB_OBJECT_BASE&) { return false; }

  const RemoteCall call;
  uint32_t sequence = 0;       // of the request that carries it
  const void* link = nullptr;  // over which the reply comes, if it comes from another process
};

// Runs a channel's call in the object's session. Whoever waits gets an answer, whatever happens.
class ObInprocRequest final : public ObRequest {
 public:
  explicit ObInprocRequest(std::shared_ptr<OB_MARSHALING>);
  int32_t execute(ObThis*) override;
  int32_t abort(ObThis*) override;
  void cancel(ObThis*) override;
  bool isSync() const override { return channel->call.reply_wanted; }

  const std::shared_ptr<OB_MARSHALING> channel;
};

// The text, number and place of an exception, for a caller whom the exception object itself can't reach. Without an
// exception, the text only says that the call has failed.
ErrorStruct ob_describe_exception(ObThis*, OB_OBJECT_BASE*, RemoteCall::Kind = RemoteCall::call);

// A link: the way to where objects live.
class ObInterfaceBase {
 public:
  virtual ~ObInterfaceBase() = default;
  virtual std::shared_ptr<OB_MARSHALING> createChannel(ObThis* caller, RemoteCall) = 0;  // null: the link is closing
  virtual int32_t addRequest(const RequestPtr&) = 0;
  virtual pthread_t thread() { return 0; }           // the thread that answers; 0: it is in another process
  virtual bool sendsItems() const { return false; }  // items of array fields can come one by one
  // The object as its session shares it with others in this process; null when it lives in another process.
  virtual std::shared_ptr<ObExport> exported() { return nullptr; }
  // What tells objects apart, whatever link leads to them: two proxies with the same place stand for one object.
  using Place = std::pair<const void*, uint32_t>;
  virtual Place placeOf(uint32_t handle) const { return {this, handle}; }
  // Called when the proxy has ended: the other side needn't keep the object for it any longer.
  virtual void detachProxy(OB_OBJECT_REMOTE&) {}
};

// A proxy: it stands for an object elsewhere. Destroying it destroys that object; when it only loses its last holder,
// the object stays. Like the memory of local instances, an ended proxy is kept by the session and used again.
class OB_OBJECT_REMOTE final : public OB_OBJECT_BASE {
 public:
  using OB_OBJECT_BASE::OB_OBJECT_BASE;
  // `type` is the class that the object has here. Nobody holds the proxy yet.
  static OB_OBJECT_REMOTE* create(ObThis*, std::shared_ptr<ObInterfaceBase>, uint32_t handle, OB_RUNTIME_CLASS& type);
  // The proxy that already stands for the object, so that scripts see that it is the same object; or null.
  static OB_OBJECT_REMOTE* find(ObThis*, const ObInterfaceBase&, uint32_t handle, const OB_RUNTIME_CLASS& type);

  int32_t destroy(bool even_on_failure) override;
  void discard() override;
  OB_RUNTIME_CLASS* getClassInfo() const override { return class_; }
  std::u16string_view getClassName() const override { return class_->name; }
  uint32_t getNumFields() const override { return class_->field_count(); }
  uint32_t getFirstUserField() const override { return class_->entry->header.first_user_field; }
  // Both fetch the value anew each time. The proxy keeps it until the next time; see ob_send_changed_values.
  int32_t getField(uint32_t field, OBDATA& value) override;
  OBDATA* getFieldRef(uint32_t field) override;
  int32_t setField(uint32_t field, const OBDATA& value) override;
  // Calls by slot ("static") or by name ("dynamic"); "async" ones are posted.
  CallResult invokeStatic(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*, OBDATA&) override;
  CallResult invokeDynamic(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*, OBDATA&) override;
  CallResult invokeStaticAsync(OB_RUNTIME_CLASS*, uint16_t, uint32_t, OBDATA*) override;
  CallResult invokeDynamicAsync(OB_RUNTIME_CLASS*, bool, std::u16string_view, uint32_t, OBDATA*) override;

  // These work with a single item of an array field, counted from 0, without the other items. A missing item is made if
  // it is to be changed. Otherwise, or in a bounded array, a missing item is an error.
  OBDATA* getItemRef(uint32_t field, uint32_t item, bool to_change);
  int32_t setItem(uint32_t field, uint32_t item, const OBDATA& value);
  OBDATA getUpperBound(uint32_t field);

  const std::shared_ptr<ObInterfaceBase>& getRemoteInterface() const { return link_; }
  uint32_t getRemoteHandle() const { return handle_; }

 private:
  friend void ob_mark_fetched_values(ObThis*);
  CallResult invoke(RemoteCall, std::span<OBDATA> arguments, OBDATA& result);
  int32_t send(RemoteCall, std::span<const OBDATA> arguments, OBDATA& result);
  OBDATA* fetch(uint32_t field, bool to_change, uint32_t item = RemoteCall::whole_field);
  int32_t store(uint32_t field, uint32_t item, OBDATA value);

  std::shared_ptr<ObInterfaceBase> link_;
  uint32_t handle_ = 0;
  OB_RUNTIME_CLASS* class_ = nullptr;
  std::vector<std::shared_ptr<Fetched>> fetched_;  // by field
};

// The object as a proxy that can fetch single items of that array field; null when the whole array has to come.
OB_OBJECT_REMOTE* ob_sends_items(OB_OBJECT_BASE*, uint32_t field);

// Whether sessions may hold each other's objects of the class.
bool ob_may_be_shared(ObThis*, const ClassPlace&);

// The proxy for an object of another session of this process: the one that there is, or a new one. Null when this
// session doesn't know the object's class.
OB_OBJECT_REMOTE* ob_create_proxy(ObThis*, const std::shared_ptr<ObExport>&);

// `far.list[2] = 9` changes a copy of the field. Such copies go back before the session sends anything else, and when
// its script ends or yields.
void ob_send_changed_values(ObThis*);

// ---- The proxies of a session, for the collector and for the end of a run

std::vector<OB_OBJECT_BASE*> ob_get_proxies(ObThis*);
void ob_mark_fetched_values(ObThis*);
void ob_collect_proxies(ObThis*);                          // those that nobody ever came to hold
void ob_discard_proxies(ObThis*, uint16_t group);          // with a class of that group; no_group: all
void ob_discard_proxies(ObThis*, const ObInterfaceBase&);  // of a link that has ended
void ob_discard_orphans(ObThis*);                          // those for objects of sessions that have ended their run

}  // namespace kx
