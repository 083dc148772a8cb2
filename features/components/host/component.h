// A script class as a component, and its objects. Each object lives in a session of its own, which has no thread: it
// belongs to whoever calls just now.
//
// An object begins to work for a client with the event kxm_component_activate. Once a call has voted that its work is
// done, kxm_component_deactivate follows, and kxm_component_canbepooled decides whether the object can serve another
// client.
#pragma once
#include <map>
#include <optional>
#include <mutex>
#include <unordered_map>

#include "features/components/host/repository.h"
#include "features/components/host/transactions.h"
#include "features/components/marshal/marshal.h"
#include "include/kx/server.h"
#include "platform/trace/log.h"
#include "runtime/classes/declare.h"
#include "runtime/h/error.h"
#include "runtime/sysfuncs/services.h"

namespace kx::components {

// Whoever has logged in. Its calls are made in this name.
struct Client {
  User user;
  orb::Ref session;  // through which components reach others as this user
};

// What an operation of the ORB stands for.
struct Method {
  enum Kind : uint8_t { call, get_field, set_field } kind;
  uint16_t place;            // in the class's table of functions and events, or the field
  bool by_function = false;  // the function at that place reads or writes the field
};
using Methods = std::unordered_map<std::string, Method>;  // by the operation, in small letters

class Component : public std::enable_shared_from_this<Component> {
 public:
  explicit Component(ComponentSettings s) : settings(std::move(s)) {}

  // One that is free, and whose databases are there still; or a new one. Null when it can't be made.
  std::shared_ptr<Instance> take(const Client&);
  std::shared_ptr<Instance> make(const Client&);
  // It has been deactivated, and waits for the next client.
  void keep(std::shared_ptr<Instance>);
  void end_free_ones(std::chrono::steady_clock::duration unused_for);
  void retire();  // there is a newer version: objects serve their clients to the end, but no others

  // While the database is away that objects have had, as during a restart, calls wait here for a time. Now and then one
  // of them is let through, to make an object and see.
  void await_database(const std::atomic<bool>& ended);
  bool is_database_away(bool lacks_it);  // an object tells how it is doing
  void database_lost();                  // by an object: the others aren't trusted any more
  bool has_had_database() const { return has_had_database_; }

  const ComponentSettings settings;

 private:
  friend class Instance;
  static void list_methods(ObThis*, const OB_OBJECT_BASE&, Methods&);

  std::mutex mutex_;  // guards all that follows
  // The first object brings these for all, unless scripts may change at any time.
  std::shared_ptr<GroupLoader> loader_;
  std::shared_ptr<const Methods> methods_;
  struct Free {
    std::shared_ptr<Instance> instance;
    std::chrono::steady_clock::time_point since;
  };
  std::vector<Free> free_;
  bool retired_ = false;
  bool is_worth_waiting() const;
  std::chrono::steady_clock::time_point lost_;
  std::chrono::steady_clock::time_point next_try_;
  std::atomic<std::chrono::steady_clock::time_point> away_since_;
  std::atomic<bool> has_had_database_ = false;
  std::atomic<bool> away_ = false;
};

// One thread at a time, which may come back by way of other components.
class Instance final : public std::enable_shared_from_this<Instance>, public HostContext, public ComponentHost {
 public:
  explicit Instance(std::shared_ptr<Component> component) : component(std::move(component)) {}
  ~Instance() override;
  Instance(const Instance&) = delete;

  bool initialize(const Client&);
  // Runs the operation for the client; status and answer go to the stream. Unless the object has served the call,
  // nothing has run, and another one may get it.
  enum Answer { served, refused, no_database };
  Answer invoke(orb::Stream&, std::string_view operation, const Client&);
  void answer_refusal(orb::Stream&, std::string_view operation);
  void deactivate();
  bool canReuse();
  bool has_databases();  // asks their servers
  bool has_served() const { return has_served_; }
  bool isDone() const;  // the last call has voted so, and its transaction has ended
  bool has_voted() const { return done_; }
  // The transaction of others in which it has worked, and which hasn't ended. It works in no other one until then.
  std::shared_ptr<Transaction> waits_for() const;
  // Keeps or drops what its connections have changed; false when that failed.
  bool endWork(bool keep);
  bool may_have_kept() const;  // after such a failure: nobody knows what the database has done
  void halt();                 // from any thread: the running call fails

  const std::shared_ptr<Component> component;
  // Transactions that its scripts have begun and set aside, until the object is deactivated.
  struct {
    std::map<uint32_t, std::shared_ptr<Transaction>> suspended;
    uint32_t last = 0;
  } own;

 private:
  // ---- What the scripts see
  OB_OBJECT_BASE* getService(ObThis*, std::u16string_view name, OB_OBJECT_BASE* asking) override;
  ComponentHost* componentHost() override { return this; }
  Kind kind() const override { return tamrix; }
  void log(ObThis*, std::u16string_view text) override;
  bool vote(ObThis*, Vote) override;
  bool isInTransaction(ObThis*) override;
  bool isTransactionAborted(ObThis*) override;
  bool isSecurityEnabled(ObThis*) override { return true; }
  bool isCallerInRole(ObThis*, std::u16string_view role) override;
  int32_t createInstance(ObThis*, std::u16string_view component, std::u16string_view class_name,
                         OB_OBJECT_BASE*&) override;
  int32_t lookup(ObThis*, std::u16string_view class_name, const std::u16string* component,
                 const std::u16string* interface, OB_OBJECT_BASE*&) override;

  class Visit;                                                    // a thread works here
  std::optional<uint16_t> find_event(std::u16string_view) const;  // nothing: there is no script for it
  std::optional<int32_t> trigger(std::u16string_view event);      // nothing: the same, or it has failed
  Answer activate();
  std::optional<Method> find(std::string_view operation) const;
  void call(orb::Stream&, const Method&, std::u16string_view operation);
  bool call_routine(orb::Stream&, ComponentValueReader&, ComponentValueWriter&, uint16_t slot, bool null_marks);
  bool write_returned(orb::Stream&, const ComponentRoutine&,
                      const std::vector<std::shared_ptr<IKX_NativeResultSet>>&) const;
  void answer_failure(orb::Stream&, bool done, std::u16string_view operation);
  void end_transaction(orb::Stream&);
  void forget_error();
  void learn_methods(OB_OBJECT_BASE& object);
  void log_refusal(std::u16string_view operation) const;  // the caller gets a system exception
  void offer_to_debugger();
  void tell_debugger(KXDebugEvent);
  void log_step(std::u16string_view step, bool succeeded) const;
  static int32_t on_error(ObThis*, const ErrorStruct*, int32_t& show, int32_t& action);

  std::recursive_timed_mutex mutex_;
  ObThis* s_ = nullptr;
  OBDATA object_;  // a holder
  std::shared_ptr<const Methods> methods_;
  std::shared_ptr<ComponentLink> link_;  // to the components that it is given
  bool active_ = false;
  bool done_ = false;
  bool has_served_ = false;
  bool lacks_database_ = false;  // since it was made
  bool failed_ = false;          // a runtime error has left it in some state: it works for nobody else
  std::atomic<bool> halted_ = false;
  std::weak_ptr<Transaction> joined_;
  const Client* client_ = nullptr;            // of the running call
  std::optional<Vote> vote_;                  // of the running call
  std::shared_ptr<Transaction> transaction_;  // that goes on in the next call
  std::optional<ErrorStruct> signalled_;      // an error that scripts don't throw
  std::optional<ErrorStruct> refusal_;        // why it refuses its client
  OBValue* debugged_ = nullptr;               // the object, as the debugging library knows it
};

Instance* instance_of(ObThis*);  // whose session it is; null for one that no component host has made

// ---- The log, which is the error output

// With the environment variable VEK_LOGFILE each step of a component's life is written, too.
bool log_everything();
template <class... Values>
void log_line(const char16_t* format, const Values&... values) {
  const std::u16string line = format_text(format, values...);
  if (log_everything()) write_log(line);
  else write_log_sparingly(line);
}

bool errors_roll_back();  // whether a runtime error drops what the transaction has done

}  // namespace kx::components
