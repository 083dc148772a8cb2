// Calls to objects in other processes, and objects that others call, over omniORB: typed items go out and come in, and
// nothing here knows an interface beforehand. No function throws, and all may be called from any thread.
#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <set>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

// Classes of omniORB, whose headers only this folder's sources include.
class cdrStream;
class cdrMemoryStream;
namespace CORBA {
class Object;
}

namespace kx::orb {

// A reference to an object of this process or of another one; null: to none.
using Ref = std::shared_ptr<CORBA::Object>;
using Octets = std::vector<uint8_t>;
// One of the values that a call or its answer consists of. Texts are UTF-8; the ORB agrees with each peer on a
// character set. A char is one byte of Latin-1.
using Item =
    std::variant<int16_t, uint16_t, int32_t, uint32_t, int64_t, float, double, bool, char, std::string, Octets, Ref>;

// How a call has ended. user_exception: the code of the called object has thrown. All from bad_context on are system
// exceptions: the call itself has failed. too_long: the message has more bytes than this end takes, and wasn't kept.
// clang-format off
enum Status : uint32_t {
  fine = 0, user_exception = 1, bad_context = 2, bad_inv_order = 3, bad_param = 4, bad_operation = 5,
  bad_typecode = 6, comm_failure = 7, data_conversion = 8, free_mem = 9, imp_limit = 10, internal = 11,
  intf_repos = 12, inv_flag = 13, inv_ident = 14, inv_objref = 15, invalid_transaction = 16, initialize = 17,
  marshal = 18, no_implement = 19, no_memory = 20, no_resources = 21, no_response = 22, no_permission = 23,
  obj_adapter = 24, object_not_exist = 25, persist_store = 26, transaction_required = 27,
  transaction_rolledback = 28, transient = 29, unknown = 30, too_long = 31
};
// clang-format on

// Whether a call has failed since the server has gone, ends, or no longer knows this client.
constexpr bool means_gone(uint32_t status) {
  return status == comm_failure || status == transient || status == object_not_exist;
}

// The items of one call. The caller puts the arguments and gets the results; the called object gets the arguments and
// puts the results.
class Stream {
 public:
  // What is put stays as items: the ORB encodes them for each peer, and as often as they are sent.
  void put(Item item) { out.push_back(std::move(item)); }
  // The next item that has arrived. If there is none, or its bytes are no T, the status becomes a failure, and from
  // then on each answer is empty.
  template <class T>
  T get();
  uint32_t left() const;  // bytes that have arrived and aren't read: the bound for every count that a peer sends

  // The call is answered with a user exception instead of results: what has been put is dropped, and the exception's
  // members are put next.
  void begin_user_exception(std::string id);
  // The call is answered with a system exception instead of results.
  void fail(Status why) {
    out.clear();
    status = why;
  }
  // Whether there is a system exception, and so no item to get. A user exception has items: its members.
  bool has_failed() const { return status > user_exception; }

  std::vector<Item> out;     // what has been put
  uint32_t status = fine;    // a Status
  std::string exception_id;  // of a user exception

 private:
  friend struct StreamAccess;
  // The message that has arrived. It is copied whole before anybody reads, so that no script runs while a connection is
  // half read.
  std::shared_ptr<cdrMemoryStream> in_;
};

// Calls the target's operation with what has been put, waits for the results, and answers the stream's status. A call
// that fails isn't repeated; the caller can do that with the same stream, which keeps what was put. `transaction`: the
// number of the transaction to which the call belongs; 0: none.
uint32_t invoke(const Ref& target, const std::string& operation, Stream&, bool one_way = false,
                uint32_t transaction = 0);
// The object's next calls fail when they take longer.
void limit_calls(const Ref& target, std::chrono::milliseconds);

// Whether the object has this interface. The object is asked, unless its reference tells. `why` gets the status of a
// question that has failed.
bool is_a(const Ref&, const std::string& type_id, uint32_t* why = nullptr);
Ref from_text(const std::string&);  // "IOR:...", "corbaloc:..."; null when it is neither
std::string to_text(const Ref&);    // "IOR:..."

// ---- Objects of this process

struct Caller {                  // valid while its call is handled
  std::string_view address;      // giop:tcp:HOST:PORT or giop:ssl:HOST:PORT; empty for a caller in this process
  std::string_view certificate;  // its subject; empty when the caller has shown none
  uint32_t transaction = 0;      // the number of the transaction to which the call belongs; 0: none
  bool waits = true;             // for the answer; false after a `post`
};
// Carries out the calls of an object: gets the arguments from the stream and puts the results there. Runs on any
// thread, and several at a time.
using Handler = std::function<void(Stream&, std::string_view operation, const Caller&)>;

// Makes an object that others can call. `type_ids`: the interfaces that it has, the most derived first. `key`: its name
// in addresses; without one it gets a key that nobody can guess, so only those reach it who were given the reference.
// Null when the ORB can't open its port.
Ref serve(std::vector<std::string> type_ids, Handler, std::string key = {});
Ref served(const std::string& key);  // the object that this process serves with a key of its own; null: there is none
// Ends an object of this process: new calls don't find it any more; the handler goes when the last call has ended.
void withdraw(const Ref&);
// HOST:PORT of the first port that this process serves on; empty before the first object.
std::string listening_on();
// The addresses of all who are connected now, as callers have them.
std::set<std::string, std::less<>> connected();
// The client whose call this thread handles has logged in. At a port of the kind "giop:port:tcp:HOST:PORT" (or ssl) all
// others may only send short messages, and soon have to go. A client who calls an object whose key nobody can guess
// counts as logged in, too.
void admit_caller();

// ---- The ORB of this process

// Options are words in pairs: "-ORBendPoint", "giop:tcp:127.0.0.1:4711". The first call starts the ORB, and the options
// of later calls are ignored. False when the ORB can't be started with these options.
bool start(std::vector<std::string> options = {});
uint32_t longest_message();  // the option "-ORBgiopMaxMsgSize", in bytes
// From now on no call of another process begins: its caller hears TRANSIENT. Calls within the process go on.
void refuse_callers();
// Waits until the answers to all calls have been sent, or the time is over. The ORB itself only waits for the calls,
// and a caller whose connection ends before the answer would take his call for one that hasn't run.
void await_answers(std::chrono::milliseconds);
// Waits for the calls in progress. There is no second start.
void stop();

struct Tls {
  std::string authority;  // a PEM file; none: the system's. A server with one takes only callers whom it has certified.
  std::string key;        // a PEM file with a key and its certificate, which a server needs
  std::string password;   // of the key
};
bool set_tls(Tls);  // false: the ORB has been started already
// Reads the files of set_tls() again, for all connections that begin from now on. Answers what is wrong with them, or
// an empty text. If something is wrong, the certificates that were read before stay in use. If there are none yet,
// expired ones are better than none, and are used.
std::string read_certificates();
bool has_certificates();  // some are in use

// Asked about a certificate that nobody known has signed, that has expired or that names another host. A client is
// asked on the thread that calls. As long as nobody has set such a function, these peers are refused.
using Trust = std::function<bool(const std::string& subject, int reason)>;  // X509_V_ERR_...
void set_trust(Trust);
// What has become of the connections that this thread's calls have opened; each is told about once.
struct Opened {
  bool any = false;     // a server was there, even if it hung up at once
  std::string refused;  // the certificate that was refused, and why; empty: none
  std::string alert;    // why a server has broken off an encrypted connection, such as "certificate expired"
};
Opened take_opened_connections();

}  // namespace kx::orb
