// Objects that live in other sessions, of this process or of others: the proxies that stand for them here, and the
// calls that the proxies send.
//
// A proxy (OB_OBJECT_REMOTE) has a link (ObInterfaceBase), which leads to where its object lives, and the object's
// number there. Whatever is done with the proxy becomes a RemoteCall. For each call the link makes a channel
// (OB_MARSHALING), which carries the arguments to the object and the answer back. The channel is sent to the object's
// session in a request.
//
// Between the sessions of one process a channel is memory that both use in turn (inproc.cpp). Connections to other
// machines have links and channels of their own, in features. The proxies are in proxy.cpp, and what the object's
// session does is in serve.cpp.
#pragma once
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "runtime/model/error.h"
#include "runtime/model/request.h"
#include "runtime/model/session.h"

namespace kx {

class CallArguments;  // runtime/engine
class OB_OBJECT_REMOTE;
struct FieldCopy;
struct ObExport;    // runtime/objmgr
struct ClassPlace;  // runtime/classes

enum class MemberAccess : uint8_t;  // runtime/classes/declare.h

// What is asked of an object: to run a function or event, to read or set a field, or to end.
struct RemoteCall {
  enum Kind : uint8_t { call = 1, set_field = 2, get_field = 3, destroy = 4 };
  Kind kind = call;
  uint16_t number = 0xFFFF;  // of the field, or the slot of the routine
  std::u16string name = {};  // of a routine that is found by name; empty: it is called by its slot
  MemberAccess caller = {};  // how the calling script is related to the object's class
  bool event = false;        // the name is that of an event
  bool reply_wanted = true;  // false: a posted call, for whose end nobody waits
  uint32_t target = 0;       // the object's number on the other side
  OB_CLASS_HNDL type = 0;  // the object's class here: other processes are told the names of members, not their numbers
  // What of a field is read or set: all of it; one item of an array, counted from 0; or, only to be read, the number of
  // the array's last item.
  static constexpr uint32_t whole_field = 0xFFFFFFFF;
  static constexpr uint32_t upper_bound = 0xFFFFFFFE;
  uint32_t item = whole_field;
  bool to_change = false;  // the item is read to be changed, so one that isn't there yet is made
};

// A channel: one call and its answer. Between processes there is a channel at each end, which has only the functions of
// its own side.
class OB_MARSHALING {
 public:
  explicit OB_MARSHALING(RemoteCall call) : call(std::move(call)) {}
  virtual ~OB_MARSHALING() = default;

  // ---- The calling side. The arguments stay the caller's.

  // Puts the arguments into the channel. Negative: that can't be done.
  virtual int32_t finishRequest(ObThis*, std::span<const OBDATA>) { return call_failed; }
  // Takes the result out of the channel, and stores the new values of what was passed by reference; or raises the other
  // side's error. `status` tells how sending and waiting ended (QueueStatus). The answer is a CallResult, or
  // queue_retry: then the request is sent once more.
  virtual int32_t receiveReply(ObThis*, int32_t status, const RequestPtr&, std::span<const OBDATA>, OBDATA& result) {
    (void)result;
    return status;
  }

  // ---- The serving side. Its work ends with sendReply or sendErrorReply, also when no reply is wanted.

  virtual bool beginServing() { return true; }                      // false: the caller has given up
  virtual OB_OBJECT_BASE* getTarget(ObThis*) { return nullptr; }    // null: the object was destroyed
  virtual CallArguments* getArguments(ObThis*) { return nullptr; }  // null: they can't be had in this session
  // Puts the result into the channel, with the new values of what was passed by reference. False: that can't be done.
  virtual bool setResult(ObThis*, const OBDATA&) { return false; }
  // Before the answer is sent, this session lets go of the caller's objects that it had for the call. So the caller can
  // end them as soon as it has the answer.
  virtual void sendReply(ObThis*) {}
  virtual void sendErrorReply(ObThis*, const ErrorStruct&) {}

  const RemoteCall call;
  uint32_t sequence = 0;       // of the request that carries it
  const void* link = nullptr;  // the connection over which the reply comes; null: it comes from this process
};

// Runs a channel's call in the object's session. Whoever waits gets an answer, whatever happens.
class ObInprocRequest final : public ObRequest {
 public:
  explicit ObInprocRequest(std::shared_ptr<OB_MARSHALING>);
  int32_t execute(ObThis*) override;
  int32_t abort(ObThis*) override;
  void cancel(ObThis*) override;
  bool isSync() const override { return channel->call.reply_wanted; }
  const OB_OBJECT_BASE* target(ObThis* s) const override {
    return !isSync() || endsTarget() ? channel->getTarget(s) : nullptr;
  }
  bool endsTarget() const override { return channel->call.kind == RemoteCall::destroy; }
  std::u16string name(ObThis*) const override;

  const std::shared_ptr<OB_MARSHALING> channel;
};

// The text and number of an exception, and where it has happened. This is for a caller whom the exception object itself
// can't reach. Without an exception, the text only says that the call has failed.
ErrorStruct describe_exception(ObThis*, OB_OBJECT_BASE*, RemoteCall::Kind = RemoteCall::call);

// A link: the way to where objects live.
class ObInterfaceBase {
 public:
  virtual ~ObInterfaceBase() = default;
  virtual std::shared_ptr<OB_MARSHALING> createChannel(ObThis* caller, RemoteCall) = 0;  // null: the link is closing
  // Sends it to the objects' session; answers a QueueStatus.
  virtual int32_t addRequest(const std::shared_ptr<ObInprocRequest>&) = 0;
  virtual pthread_t thread() { return 0; }           // the thread that answers; 0: it is in another process
  virtual bool sendsItems() const { return false; }  // RemoteCall::item can ask for a part of an array field
  // The object as its session shares it with others in this process; null when it lives in another process.
  virtual std::shared_ptr<ObExport> exported() { return nullptr; }
  // Two proxies stand for the same object if their identities are equal, also if they have different links. `handle` is
  // the object's number on the other side.
  using Identity = std::pair<const void*, uint32_t>;
  virtual Identity identityOf(uint32_t handle) const { return {this, handle}; }
  // Called when the proxy has ended: the other side needn't keep the object for it any longer.
  virtual void detachProxy(OB_OBJECT_REMOTE&) {}
};

// A proxy. A script that destroys it also destroys the object for which it stands. When the proxy only loses its last
// holder, that object stays. A proxy that has ended isn't freed: the session uses it again for another object.
class OB_OBJECT_REMOTE final : public OB_OBJECT_BASE {
 public:
  using OB_OBJECT_BASE::OB_OBJECT_BASE;
  // `type` is the class that the object has here. Nobody holds the proxy yet.
  static OB_OBJECT_REMOTE* create(ObThis*, std::shared_ptr<ObInterfaceBase>, uint32_t handle, OB_RUNTIME_CLASS& type);
  // The proxy that already stands for the object, so that scripts see that it is the same object; or null.
  static OB_OBJECT_REMOTE* find(ObThis*, const ObInterfaceBase&, uint32_t handle, const OB_RUNTIME_CLASS& type);

  int32_t destroy() override;
  int32_t destroyUnlessItFails() override;
  void discard() override;
  OB_RUNTIME_CLASS* getClassInfo() const override { return class_; }
  std::u16string_view getClassName() const override { return class_->name; }
  uint32_t getNumFields() const override { return class_->field_count(); }
  uint32_t getFirstUserField() const override { return class_->entry->header.first_user_field; }
  // Both fetch the field's value each time, and answer a copy that lives until the field is fetched again. If a script
  // changes the copy, it is sent back: see send_changed_values.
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
  uint32_t getRemoteHandle() const { return handle_; }  // the object's number on the other side

 private:
  friend void mark_fetched_values(ObThis*);
  CallResult invoke(RemoteCall, std::span<OBDATA> arguments, OBDATA& result);
  int32_t send(RemoteCall, std::span<const OBDATA> arguments, OBDATA& result);
  OBDATA* fetch(uint32_t field, bool to_change, uint32_t item = RemoteCall::whole_field);
  int32_t store(uint32_t field, uint32_t item, OBDATA value);

  std::shared_ptr<ObInterfaceBase> link_;
  uint32_t handle_ = 0;
  OB_RUNTIME_CLASS* class_ = nullptr;
  std::vector<std::shared_ptr<FieldCopy>> copies_;  // by field; null where none was fetched
};

// If the object is a proxy that can fetch single items of this array field, answers the proxy. Null: whoever wants an
// item has to fetch the whole field.
OB_OBJECT_REMOTE* proxy_of_items(OB_OBJECT_BASE*, uint32_t field);

// Whether sessions may hold each other's objects of the class.
bool may_be_shared(ObThis*, const ClassPlace&);

// The proxy for an object of another session of this process: the one that there is, or a new one. Null when this
// session doesn't know the object's class.
OB_OBJECT_REMOTE* create_proxy(ObThis*, const std::shared_ptr<ObExport>&);

// If `far` is a proxy, the statement `far.list[2] = 9` only changes a copy of the field. This function sends all
// changed copies back. It is called before the session sends anything else, and when its script ends or waits.
void send_changed_values(ObThis*);
// What other sessions have posted to objects of that link waits here until this session's script lets it in. This
// function passes it on: it is called before the script ends the link or one of its objects.
void send_waiting_posts(ObThis*, const ObInterfaceBase&);
// Running scripts may hold such copies, for example as variables by reference. This function brings them up to date
// when a call from outside has run, which may have changed the fields.
void update_held_fields(ObThis*);

// ---- The proxies of a session, for the collector and for the end of a run

std::vector<OB_OBJECT_BASE*> proxies_in_use(ObThis*);
void mark_fetched_values(ObThis*);  // tells the collector which objects the copies of fields hold
// These end proxies, but not the objects for which they stand.
void collect_proxies(ObThis*);                             // those that nobody holds
void discard_proxies_of(ObThis*, uint16_t group);          // those with a class of that group; no_group: all
void discard_proxies_of(ObThis*, const ObInterfaceBase&);  // those of a link that has ended
void discard_orphans(ObThis*);                             // those for objects of sessions that have ended their run

}  // namespace kx
