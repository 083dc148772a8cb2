// Objects of this process that others call (CORBA's "servants"). Each has one handler, which gets all its operations.
#include "features/components/orb/internal.h"

#include <omniORB4/callHandle.h>
#include <omniORB4/giopEndpoint.h>
#include <omniORB4/IOP_S.h>
#include <omniORB4/internal/giopStream.h>
#include <omniORB4/internal/giopStrand.h>
#include <omniORB4/internal/giopRope.h>
#include <omniORB4/internal/GIOP_S.h>
#include <sys/random.h>

#include <algorithm>
#include <atomic>
#include <cstring>
#include <mutex>

#include "platform/memory/reserve.h"

namespace kx::orb {
namespace {

// The exception that a handler has put on its stream, so that the ORB sends it. The members that begin with an
// underscore are those that the ORB wants of any exception.
struct Raised : CORBA::UserException {
  explicit Raised(Stream s) : stream(std::move(s)) {
    pd_insertToAnyFn = nullptr;  // only code made from interface descriptions has these two
    pd_insertToAnyFnNCP = nullptr;
  }
  void _raise() const override { throw *this; }
  const char* _NP_repoId(int* size) const override {
    *size = int(stream.exception_id.size() + 1);  // with the zero after the text
    return stream.exception_id.c_str();
  }
  void _NP_marshal(cdrStream& to) const override { StreamAccess::send(stream, to); }
  CORBA::Exception* _NP_duplicate() const override { return new Raised(*this); }
  const char* _NP_typeId() const override { return "Exception/UserException/Raised"; }
  Stream stream;
};

// The ORB only lets exceptions through that are on the operation's list. Here the list has one place, `may_raise`, into
// which a thread puts the exception that its handler has raised. The ORB reads the list after the Upcall (below) has
// ended, so the list isn't a part of the Upcall.
thread_local std::string raised_id;
thread_local const char* may_raise = "";

// One call of an object: the ORB reads the arguments with it, runs the handler, and sends the answer.
struct Upcall : omniCallDescriptor {
  Upcall(const char* operation, const Handler& handler, const Caller& caller)
      : omniCallDescriptor(run, operation, std::strlen(operation) + 1, /*oneway=*/false, &may_raise,
                           /*n_user_excns=*/1, /*is_upcall=*/true),
        handler(handler), caller(caller) {}
  void unmarshalArguments(cdrStream& from) override try {
    // A call that comes in is no emergency, so it can't use the memory that is put by for one.
    const MemoryEmergency no_reserve(/*is_one=*/false);
    StreamAccess::take(stream, from);
  } catch (const std::bad_alloc&) {
    throw CORBA::NO_MEMORY(/*minor=*/0, CORBA::COMPLETED_NO);
  }
  void marshalReturnedValues(cdrStream& to) override { StreamAccess::send(stream, to); }
  static void run(omniCallDescriptor* descriptor, omniServant*) {
    Upcall& call = static_cast<Upcall&>(*descriptor);
    Stream& s = call.stream;
    try {
      const MemoryEmergency no_reserve(/*is_one=*/false);
      call.handler(s, call.op(), call.caller);
    } catch (const std::bad_alloc&) {
      s.fail(no_memory);
    }
    free_spare_block();  // a block that scripts have left to this thread for further use
    if (s.status == fine) return;
    if (s.status != user_exception) throw_system(s.status);
    raised_id = s.exception_id;
    may_raise = raised_id.c_str();
    throw Raised(std::move(s));
  }
  Stream stream;
  const Handler& handler;
  const Caller caller;
};

// What the ORB knows of an object. The ORB itself answers a few operations that every object has.
struct Servant : PortableServer::ServantBase {
  Servant(std::vector<std::string> ids, Handler h) : type_ids(std::move(ids)), handler(std::move(h)) {}
  const char* _mostDerivedRepoId() override { return type_ids.front().c_str(); }
  CORBA::Boolean _is_a(const char* id) override {
    return std::ranges::find(type_ids, id) != type_ids.end() || !std::strcmp(id, CORBA::Object::_PD_repoId);
  }
  CORBA::Boolean _dispatch(omniCallHandle& handle) override {
    const std::string_view name = handle.operation_name();
    for (const char* own : {"_is_a", "_non_existent", "_not_existent", "_interface", "_repository_id"})
      if (name == own) return false;
    const char* const address = handle.peeraddress();  // null for a caller within this process
    const char* const certificate = handle.peeridentity();
    const Caller caller{.address = address ? address : "",
                        .certificate = certificate ? certificate : "",
                        .transaction = carried_number(/*within_process=*/!address),
                        .waits = !address || static_cast<omni::GIOP_S*>(handle.iop_s())->response_expected()};
    Upcall call(name.data(), handler, caller);
    handle.upcall(this, call);
    return true;
  }
  const std::vector<std::string> type_ids;
  const Handler handler;
};

// Where the ORB looks for our objects (CORBA's "POA"). The ORB has several such adapters. With this one an address like
// "corbaloc::HOST:PORT/KEY" leads to the object that has the key. The first object opens the port.
PortableServer::POA_ptr adapter() {
  static std::mutex mutex;
  static PortableServer::POA_var known;
  const std::lock_guard lock(mutex);
  if (CORBA::is_nil(known)) {
    const CORBA::Object_var found = the_orb()->resolve_initial_references("omniINSPOA");
    const PortableServer::POA_var poa = PortableServer::POA::_narrow(found);
    PortableServer::POAManager_var(poa->the_POAManager())->activate();
    known = poa;
  }
  return known;
}

// ---- Keys that nobody can guess

constexpr std::string_view secret_mark = "kx-secret-";
constexpr size_t key_bytes = 16;
constexpr size_t secret_size = secret_mark.size() + 2 * key_bytes;  // a byte is written as two digits

std::mutex secrets_mutex;  // guards `secrets`, which is never destroyed: the port may ask while the process ends
std::set<std::string, std::less<>>& secrets = *new std::set<std::string, std::less<>>;

// The key is remembered, so that the port can tell who knows it.
std::string new_secret() {
  uint8_t random[key_bytes];
  if (getentropy(random, sizeof random) != 0) throw CORBA::NO_RESOURCES();
  std::string key(secret_mark);
  for (const uint8_t byte : random)
    for (const int digit : {byte >> 4, byte & 15}) key += "0123456789abcdef"[digit];  // two for each byte
  const std::lock_guard lock(secrets_mutex);
  secrets.insert(key);
  return key;
}

}  // namespace

// Where a key stands in a message depends on the protocol's version, and doesn't matter.
bool names_secret_object(std::string_view message) {
  const size_t at = message.find(secret_mark);
  if (at == message.npos) return false;
  const std::lock_guard lock(secrets_mutex);
  return secrets.contains(message.substr(at, secret_size));
}

Ref serve(std::vector<std::string> type_ids, Handler handler, std::string key) try {
  const PortableServer::POA_ptr poa = adapter();
  if (key.empty()) key = new_secret();
  const PortableServer::ObjectId_var id = PortableServer::string_to_ObjectId(key.c_str());
  const PortableServer::ServantBase_var servant = new Servant(std::move(type_ids), std::move(handler));
  poa->activate_object_with_id(id, servant.in());
  return own(poa->id_to_reference(id));
} catch (const CORBA::Exception&) {
  return nullptr;
}

Ref served(const std::string& key) try {
  const PortableServer::ObjectId_var id = PortableServer::string_to_ObjectId(key.c_str());
  return own(adapter()->id_to_reference(id));
} catch (const CORBA::Exception&) {
  return nullptr;
}

void withdraw(const Ref& object) try {
  const PortableServer::POA_ptr poa = adapter();
  const PortableServer::ObjectId_var id = poa->reference_to_id(object.get());
  {
    const std::lock_guard lock(secrets_mutex);
    secrets.erase(CORBA::String_var(PortableServer::ObjectId_to_string(id)).in());
  }
  poa->deactivate_object(id);
} catch (const CORBA::Exception&) {  // the object isn't one of ours, or has gone already
}

// The ORB has no function that tells who is connected, so its own list of connections is read under its lock.
std::set<std::string, std::less<>> connected() {
  std::set<std::string, std::less<>> all;
  omni::StrandList& list = omni::giopStrand::passive;  // the connections that others have opened: a ring
  const omni_tracedmutex_lock lock(*omni::omniTransportLock);
  for (omni::StrandList* at = list.next; at != &list; at = at->next) {
    const auto* const strand = static_cast<omni::giopStrand*>(at);
    if (strand->state() != omni::giopStrand::DYING) all.emplace(strand->connection->peeraddress());
  }
  return all;
}

}  // namespace kx::orb
