// The one ORB of this process, the part of CORBA that sends and receives calls; and references to objects as text.
#include "features/components/orb/internal.h"

#include <omniORB4/internal/objectAdapter.h>

#include <algorithm>
#include <atomic>
#include <cstdlib>
#include <mutex>
#include <utility>

namespace kx::orb {
namespace {

std::mutex process_mutex;  // guards `running` and `stopped`
CORBA::ORB_var running;    // nil before start() and after stop()
bool stopped = false;
std::atomic<uint32_t> most_bytes{16 << 20};  // of a message

// With its default settings, omniORB 4.2.5 spins for ever after one odd message. With a pool of threads it doesn't, but
// then it crashes now and then unless a connection has one thread at a time. A peer that stalls holds a thread, so the
// pool is large. The list has names and values in turn.
// clang-format off
constexpr const char* settings[] = {
    "-ORBnativeCharCodeSet", "UTF-8", "-ORBthreadPerConnectionPolicy", "0",
    "-ORBmaxServerThreadPerConnection", "1", "-ORBmaxServerThreadPoolSize", "10000",
    "-ORBresolveNamesForTransportRules", "0",  // certificates are compared with names, not with addresses
    "-ORBtraceLevel", "0"};                    // peers could fill the log
// clang-format on

// A call may have been carried out although its answer got lost, so only the caller can say whether to repeat it.
template <class Exception>
CORBA::Boolean give_up(void*, CORBA::ULong, const Exception&) {
  return false;
}

}  // namespace

Ref own(CORBA::Object_ptr object) {
  if (CORBA::is_nil(object)) return nullptr;
  return {object, [](CORBA::Object_ptr o) { CORBA::release(o); }};
}

// The caller's options come after our settings. So they count where both set the same thing.
bool start(std::vector<std::string> options) {
  const std::lock_guard lock(process_mutex);
  if (!CORBA::is_nil(running)) return true;
  if (stopped) return false;
  std::vector<std::string> words{"kx"};
  words.insert(words.end(), std::begin(settings), std::end(settings));
  words.insert(words.end(), options.begin(), options.end());
  // The ORB would end the connection, and the other side would try again. We pass a longer message over (stream.cpp),
  // and say so.
  const auto size = std::ranges::find(words, "-ORBgiopMaxMsgSize");
  if (size != words.end() && size + 1 != words.end()) most_bytes = uint32_t(std::strtoul(size[1].c_str(), nullptr, 10));
  words.insert(words.end(), {"-ORBgiopMaxMsgSize", std::to_string(std::max<uint32_t>(most_bytes, 1 << 30))});
  // The ORB wants the words like the arguments of main().
  std::vector<char*> arguments;
  for (std::string& word : words) arguments.push_back(word.data());
  int count = int(arguments.size());
  try {
    prepare_tls();
    prepare_port();
    running = CORBA::ORB_init(count, arguments.data());
    watch_connections();
    watch_callers();
    carry_numbers();
  } catch (const CORBA::Exception&) {
    return false;
  }
  omniORB::installTransientExceptionHandler(nullptr, give_up<CORBA::TRANSIENT>);
  omniORB::installCommFailureExceptionHandler(nullptr, give_up<CORBA::COMM_FAILURE>);
  return true;
}

uint32_t longest_message() { return most_bytes; }

CORBA::ORB_ptr the_orb() {
  if (!start()) throw CORBA::INITIALIZE();
  return running;
}

// The lock is released before the ORB ends, since that waits for calls, which may need the lock.
void stop() {
  CORBA::ORB_var orb;
  {
    const std::lock_guard lock(process_mutex);
    stopped = true;
    orb = std::exchange(running, CORBA::ORB::_nil());
  }
  if (!CORBA::is_nil(orb)) orb->destroy();
}

Ref from_text(const std::string& text) try {
  return own(the_orb()->string_to_object(text.c_str()));
} catch (const CORBA::Exception&) {
  return nullptr;
}

std::string to_text(const Ref& object) try {
  return CORBA::String_var(the_orb()->object_to_string(address_of(object))).in();
} catch (const CORBA::Exception&) {
  return {};
}

// A question that fails counts as no.
bool is_a(const Ref& object, const std::string& type_id, uint32_t* why) try {
  return object && object->_is_a(type_id.c_str());
} catch (const CORBA::SystemException& e) {
  if (why) *why = status_of(e);
  return false;
} catch (const CORBA::Exception&) {
  return false;
}

std::string listening_on() {
  const omni::orbServer::EndpointList& all = omni::omniObjAdapter::listMyEndpoints();
  if (!all.length()) return {};
  const std::string first = all[0].in();  // giop:tcp:HOST:PORT
  const size_t second_colon = first.find(':', first.find(':') + 1);
  return first.substr(second_colon + 1);
}

}  // namespace kx::orb
