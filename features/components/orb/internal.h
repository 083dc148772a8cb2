// What the sources of this folder share; only they know omniORB.
#pragma once
#include <omniORB4/CORBA.h>

#include "features/components/orb/orb.h"

struct ssl_ctx_st;  // of OpenSSL

namespace kx::orb {

// Items to and from the ORB's own streams.
struct StreamAccess {
  static void send(const Stream&, cdrStream&);  // what has been put
  static void take(Stream&, cdrStream&);        // a message that arrives, to be read with get()
};

uint32_t status_of(const CORBA::SystemException&);
[[noreturn]] void throw_system(uint32_t status);

Ref own(CORBA::Object_ptr);  // takes the caller's reference over; null for nil
inline CORBA::Object_ptr address_of(const Ref& object) { return object ? object.get() : CORBA::Object::_nil(); }
CORBA::ORB_ptr the_orb();  // starts the ORB if need be; throws when that fails

// Until the end of the scope, the calls that this thread sends carry the number of a transaction; 0: of none.
class CarriedNumber {
 public:
  explicit CarriedNumber(uint32_t);
  ~CarriedNumber();
  CarriedNumber(const CarriedNumber&) = delete;

 private:
  const uint32_t outer_;
};
// The number that came with the call which this thread handles. `within_process`: the caller is in this process.
uint32_t carried_number(bool within_process);
ssl_ctx_st* shared_context();  // with which all encrypted connections begin

// ---- What start() calls

void prepare_tls();  // before the ORB starts
// Before the ORB starts, too: replaces its port for clients by one where strangers can't use up threads and memory.
void prepare_port();
// The next three need an ORB that has been started.
void watch_connections();  // checks that a server's certificate is for the server that we wanted to reach
void watch_callers();      // notes whose call a thread handles, for admit_caller()
void carry_numbers();      // sends and receives the numbers of transactions

// Whether a message names one of the objects whose keys nobody can guess. Such a message comes from a client, not a
// stranger.
bool names_secret_object(std::string_view message);

}  // namespace kx::orb
