// What the sources of this folder share; only they know omniORB.
#pragma once
#include <omniORB4/CORBA.h>

#include "features/components/orb/orb.h"

struct ssl_ctx_st;  // of OpenSSL

namespace kx::orb {

// Items to and from the ORB's own streams.
struct StreamAccess {
  static void send(const Stream&, cdrStream&, size_t first = 0);
  static void take(Stream&, cdrStream&);
};

uint32_t status_of(const CORBA::SystemException&);
[[noreturn]] void throw_system(uint32_t status);

Ref own(CORBA::Object_ptr);  // takes the caller's reference over; null for nil
inline CORBA::Object_ptr address_of(const Ref& object) { return object ? object.get() : CORBA::Object::_nil(); }
CORBA::ORB_ptr the_orb();  // started if need be; throws when that fails

// The transaction of the calls that this thread sends.
class CarriedNumber {
 public:
  explicit CarriedNumber(uint32_t);
  ~CarriedNumber();
  CarriedNumber(const CarriedNumber&) = delete;

 private:
  const uint32_t outer_;
};
uint32_t carried_number(bool within_process);  // of the call that this thread has got

void prepare_tls();            // before the ORB starts
ssl_ctx_st* shared_context();  // with which all encrypted connections begin
void prepare_port();
void watch_connections();  // afterwards
void watch_callers();
void carry_numbers();
// Whether a message names one of the objects whose keys nobody can guess.
bool names_secret_object(std::string_view message);

}  // namespace kx::orb
