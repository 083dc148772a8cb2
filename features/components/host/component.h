// A script class as a component, and its objects. Each object lives in a session of its own, which has no thread: the
// thread that handles a call works in the session meanwhile.
//
// An object begins to work for a client with the event kxm_component_activate. In each call its script can vote, by
// setcomplete and the like, that the work for this client is done. Then kxm_component_deactivate follows, and
// kxm_component_canbepooled decides whether the object can serve another client. Until such a client comes, the object
// is among the free objects of its component.
//
// What a call has posted runs when the call has ended, as long as that takes. The client gets his answer when it is
// done, or after `longest_wait`. From then on the object works on a thread of its own, and calls come in between two
// posts.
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

// So long a client waits for what his call has posted, and for the last scripts of objects that have done their work.
constexpr std::chrono::seconds longest_wait{5};

// A client that has logged in.
struct Client {
  User user;
  orb::Ref session;  // the SessionManager::Session of the login, by which components reach others as this user
};

// What a client can call of an object.
struct Method {
  enum Kind : uint8_t { call, get_field, set_field } kind;
  uint16_t place;            // of a function or event in the class's table of them, or of a field among its fields
  bool by_function = false;  // the field is read or written by a function, whose place this is
};
using Methods = std::unordered_map<std::string, Method>;  // by the names that clients call, in small letters

// A component with the settings that it has just now. When the settings have changed, there is a new Component.
class Component : public std::enable_shared_from_this<Component> {
 public:
  explicit Component(ComponentSettings s) : settings(std::move(s)) {}

  // An object for the client: a free one whose databases are still there, or else a new one. Null when none can be
  // made.
  std::shared_ptr<Instance> take(const Client&);
  std::shared_ptr<Instance> make(const Client&);  // a new one in any case
  // The object goes on with what its scripts have posted. If it `leaves`, it has done its work for its client, and then
  // ends or goes back to the free ones. Returns when that is done, or when the time has come. The thread that then goes
  // on holds `held`.
  void finish(std::shared_ptr<Instance>, bool leaves, std::chrono::steady_clock::time_point until,
              std::shared_ptr<void> held);
  void take_back(const std::shared_ptr<Instance>&);  // the same for one that leaves, however long that takes
  void end_free_ones(std::chrono::steady_clock::duration unused_for = {});  // on threads of their own
  void retire();  // there is a newer version: objects serve their clients to the end, but no others

  // Calls that need a new object wait here for a time, if other objects have had a database that is away now, as during
  // its restart. Now and then one call is let through and tries to make an object. `ended` ends the waiting.
  void await_database(const std::atomic<bool>& ended);
  // An object tells whether it lacks its database. True when calls should wait for the database.
  bool note_database(bool lacks_it);
  // An object has lost its database, so take() asks the servers of the free objects before it gives them out.
  void database_lost();
  bool has_had_database() const { return has_had_database_; }

  const ComponentSettings settings;

 private:
  friend class Instance;
  static void list_methods(ObThis*, const OB_OBJECT_BASE&, Methods&);
  void keep(std::shared_ptr<Instance>);  // among the free ones
  bool is_worth_waiting() const;         // for the database

  std::mutex mutex_;  // guards all that follows
  // The loaded scripts and their list of methods. The first object shares them with all others, unless scripts may
  // change at any time.
  std::shared_ptr<GroupLoader> loader_;
  std::shared_ptr<const Methods> methods_;
  struct Free {
    std::shared_ptr<Instance> instance;
    std::chrono::steady_clock::time_point since;
  };
  std::vector<Free> free_;
  bool retired_ = false;
  std::chrono::steady_clock::time_point lost_;      // when an object has last lost its database
  std::chrono::steady_clock::time_point next_try_;  // when the next waiting call may make an object
  // These are also read without the lock.
  std::atomic<std::chrono::steady_clock::time_point> away_since_;  // when `away_` has last changed
  std::atomic<bool> has_had_database_ = false;
  std::atomic<bool> away_ = false;  // the database that objects have had is away now
};

// An object of a component, with its session. One thread at a time works in it. That thread may come back while a call
// is running: when the object calls another component, which calls this one.
class Instance final : public std::enable_shared_from_this<Instance>, public HostContext, public ComponentHost {
 public:
  explicit Instance(std::shared_ptr<Component> component) : component(std::move(component)) {}
  ~Instance() override;
  Instance(const Instance&) = delete;

  bool initialize(const Client&);
  // Runs the operation for the client; status and answer go to the stream. Unless the answer is `served`, the operation
  // hasn't run, and another object may get the call: this one has refused its client, or has no database.
  enum Answer { served, refused, no_database };
  Answer invoke(orb::Stream&, std::string_view operation, const Client&);
  void answer_refusal(orb::Stream&, std::string_view operation);  // tells the client why it was refused
  // Goes on with what its scripts have posted, until nothing waits any more or the time has come. False: something
  // still waits.
  bool run_posts(std::chrono::steady_clock::time_point until = std::chrono::steady_clock::time_point::max());
  bool begin_posts() { return !goes_on_.exchange(true); }  // false: another thread runs them already
  bool runs_posts() const { return goes_on_; }
  bool is_quiet() const;  // nothing that was posted waits or runs
  void deactivate();
  bool canReuse();
  bool has_databases();  // asks the servers of its databases
  bool has_served() const { return has_served_; }
  bool has_done_its_work() const { return work_is_done_; }  // for its client, as the last call has voted
  // Its work is done, and the transaction of this work has ended.
  bool can_leave() const;
  // The transaction that others have begun and in which this object has worked; null when that has ended. Until then
  // the object works in no other transaction.
  std::shared_ptr<Transaction> transaction_of_others() const;
  // Commits or rolls back what its database connections have changed; false when that failed.
  bool endWork(bool keep);
  bool may_have_kept() const;  // after such a failure: nobody knows what the database has done
  void drop_work();            // its client has gone: rolls back all that it has left open
  void halt();                 // from any thread: the running call fails
  void hurry();                // nobody waits for its last scripts
  void calm();                 // it goes on, unless the host ends

  const std::shared_ptr<Component> component;
  // Transactions that its scripts have begun and set aside, until the object is deactivated.
  struct {
    std::map<uint32_t, std::shared_ptr<Transaction>> transactions;  // by the handles that scripts have for them
    uint32_t last_handle = 0;
  } suspended;

 private:
  // ---- What the scripts see of their host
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

  // ---- How it works

  class Visit;
  std::optional<uint16_t> find_event(std::u16string_view) const;  // nothing: there is no script for it
  std::optional<int32_t> trigger(std::u16string_view event);  // nothing: there is no script for it, or it has failed
  // `is_part`: the call belongs to one that is already running in this object.
  Answer work_in_transaction(orb::Stream&, const Method&, const std::u16string& name, bool is_part);
  Answer activate();
  std::optional<Method> find(std::string_view operation) const;
  void call(orb::Stream&, const Method&, std::u16string_view operation);
  // `null_marks`: the client sends and expects marks that say which values are null.
  bool call_routine(orb::Stream&, ComponentValueReader&, ComponentValueWriter&, uint16_t slot, bool null_marks);
  bool write_returned(orb::Stream&, const ComponentRoutine&,
                      const std::vector<std::shared_ptr<IKX_NativeResultSet>>&) const;
  void answer_failure(orb::Stream&, bool done, std::u16string_view operation);  // only if the call has failed
  bool write_failure(orb::Stream&, bool done, std::u16string_view operation);
  void undo_call(orb::Stream&);
  void drop_work(orb::Stream&);
  void end_transactions();
  bool run_post();
  void end_transaction(orb::Stream&);
  void forget_error();
  void learn_methods(OB_OBJECT_BASE& object);
  void log_refusal(std::u16string_view operation) const;  // the caller gets a system exception
  void offer_to_debugger();
  void tell_debugger(KXDebugEvent);
  void log_step(std::u16string_view step, bool succeeded) const;
  static int32_t on_error(ObThis*, const ErrorStruct*, int32_t& show, int32_t& action);

  std::recursive_timed_mutex mutex_;
  std::atomic<int> waiting_ = 0;        // threads that wait for `mutex_`
  std::atomic<bool> goes_on_ = false;   // a thread runs its posts
  ObThis* s_ = nullptr;                 // its session
  std::shared_ptr<ObSession> session_;  // the same for other threads
  OBDATA object_;                       // holds the script's object
  std::shared_ptr<const Methods> methods_;
  std::shared_ptr<ComponentLink> link_;       // to the components to which it gets references
  bool active_ = false;                       // it works for a client
  std::atomic<bool> work_is_done_ = false;    // its work for that client is done, as the last call has voted
  bool has_served_ = false;                   // it has served a call
  bool lacks_database_ = false;               // once its database was missing, it works for nobody else
  bool failed_ = false;                       // after a runtime error its state isn't trusted: it works for nobody else
  bool post_has_failed_ = false;              // in a transaction, which mustn't keep what the post has done
  bool had_open_work_ = false;                // earlier calls have left something in its databases to be committed
  bool is_part_ = false;                      // the running call has come back by way of other components
  std::weak_ptr<Transaction> joined_;         // the transaction in which the last call has worked
  const Client* client_ = nullptr;            // of the running call
  std::optional<Vote> vote_;                  // of the running call
  std::shared_ptr<Transaction> transaction_;  // begun by the last call, and left open for the next
  std::optional<ErrorStruct> signalled_;      // the first error that was raised without an exception
  std::optional<ErrorStruct> refusal_;        // why it refuses its client
  OBValue* debugged_ = nullptr;               // the object, as the debugging library knows it
};

void end_object(std::shared_ptr<Instance>);  // on a thread of its own, so that its scripts hold up nobody
Instance* instance_of(ObThis*);              // the object whose session this is; null for a session of anything else

// ---- The log, which is the error output

// Whether each step of a component's life is logged, too: the environment has the variable VEK_LOGFILE.
bool log_everything();
template <class... Values>
void log_line(const char16_t* format, const Values&... values) {
  const std::u16string line = format_text(format, values...);
  if (log_everything()) write_log(line);
  else write_log_sparingly(line);
}

bool errors_roll_back();  // whether a runtime error drops what the transaction has done

}  // namespace kx::components
