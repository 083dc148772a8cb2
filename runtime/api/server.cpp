// include/kx/server.h: servers that a host runs. Features make them: libkxnetwork serves other runtimes, and
// libkxcomponents serves clients in any language.
#include "kx/server.h"

#include "platform/library/modules.h"
#include "runtime/api/api.h"
#include "runtime/model/servers.h"

using namespace kx;
using namespace kx::api;

namespace {

// The server behind a KXServer, which a host has as a handle.
struct Server {
  const std::unique_ptr<HostedServer> own;  // the server itself
  FNRuntime* const runtime;                 // the runtime that the server needs; null: it needs none
  std::mutex end_one_by_one = {};           // held by the thread that ends the server
};

LentObjects<KXServer, Server>& servers() {
  static auto* const all = new LentObjects<KXServer, Server>;  // hosts may end their servers as late as at exit
  return *all;
}

// The function with which a feature's library makes a server. The library is loaded here, and stays loaded.
template <class Make>
Make& maker(std::u16string_view library, const char* function) {
  void* const found = lasting_function(library, function);
  need(found, to_utf8(missing_library(library)) + " can't be loaded");
  return *reinterpret_cast<Make*>(found);
}

KXServer* add(HostedServer* made, FNRuntime* runtime) {
  std::unique_ptr<HostedServer> own(made);
  return servers().add(std::shared_ptr<Server>(new Server{std::move(own), runtime}));
}

std::shared_ptr<Server> find(KXServer* server) {
  std::shared_ptr<Server> found = servers().find(server);
  need(found != nullptr, "there is no such server");
  return found;
}

// A null text is an empty one.
const char* text(const char* given) { return given ? given : ""; }

}  // namespace

bool kx::api::has_listener(const FNRuntime* runtime) {
  return servers().any([&](const Server& one) { return one.runtime == runtime; });
}

KXServer* KX_Listen(FNRuntime* runtime, const char* address, const char* settings) {
  return with(runtime, [&](ObThis* s) {
    need(s->app_info != nullptr, "this runtime can't run applications");
    auto& make = maker<MakeListener>(u"libkxnetwork.so", "kx_make_listener");
    return add(make(s, text(address), text(settings)), runtime);
  });
}

KXServer* KX_HostComponents(const char* address, const char* folder, const char* settings) {
  return guarded([&] {
    auto& make = maker<MakeComponentHost>(u"libkxcomponents.so", "kx_make_component_host");
    return add(make(text(address), text(folder), text(settings)), /*runtime=*/nullptr);
  });
}

const char* KX_GetServerAddress(KXServer* server) {
  return guarded([&] { return answer_text(to_utf16(find(server)->own->address())); });
}

int KX_GetServerCounters(KXServer* server, KXServerCounters* counters) {
  return guarded([&] {
    const ServerCounters now = find(server)->own->counters();
    given(counters) = {.connections = now.connections,
                       .connections_opened = now.connections_opened,
                       .messages_received = now.messages_received,
                       .messages_sent = now.messages_sent,
                       .bytes_received = now.bytes_received,
                       .bytes_sent = now.bytes_sent,
                       .stop_asked = now.stop_asked};
    return 1;
  });
}

int KX_EndServer(KXServer* server) {
  return guarded([&] {
    const std::shared_ptr<Server> ending = find(server);
    const std::lock_guard lock(ending->end_one_by_one);
    find(server);  // fails if another thread has ended the server meanwhile
    need(ending->own->end(), "a call hangs outside of scripts");
    servers().end(server);
    return 1;
  });
}
