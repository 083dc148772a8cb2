// Servers that a host program runs (include/kx/server.h). There are two sorts: the feature `network` serves other
// runtimes, and `components` serves clients in any language.
#pragma once
#include <chrono>
#include <cstdint>
#include <cstdlib>
#include <string>

#include "platform/trace/log.h"

namespace kx {

// The time that each script has when its session has to end: see ObSession::hurry().
constexpr std::chrono::seconds time_to_finish{5};

// Called if a halted call doesn't end, since it hangs outside of scripts.
[[noreturn]] inline void end_process_with_hanging_call() {
  write_log(u"A call hangs. It will end with the process.");
  write_all_log_counts();
  std::_Exit(1);
}

struct ObThis;

struct ServerCounters {
  uint32_t connections = 0;
  uint32_t connections_opened = 0;
  uint32_t messages_received = 0;
  uint32_t messages_sent = 0;
  uint64_t bytes_received = 0;
  uint64_t bytes_sent = 0;
  bool stop_asked = false;  // by an administrator
};

class HostedServer {
 public:
  virtual ~HostedServer() = default;
  virtual std::string address() const = 0;
  virtual ServerCounters counters() const = 0;
  // Ends its clients and their sessions in order. False: a call hangs outside of scripts, and the server has to stay.
  virtual bool end() = 0;
};

// The caller deletes the server. Both functions throw an exception that says why there can't be one.
using MakeListener = HostedServer*(ObThis*, const char* address, const char* settings);
using MakeComponentHost = HostedServer*(const char* address, const char* folder, const char* settings);
extern "C" MakeListener kx_make_listener;             // libkxnetwork
extern "C" MakeComponentHost kx_make_component_host;  // libkxcomponents

}  // namespace kx
