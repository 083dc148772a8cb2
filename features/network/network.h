// Objects on other machines: what hosts need of this feature. Scripts use the classes `connection` and `remoteobject`.
#pragma once
#include <functional>
#include <string>

namespace kx {

struct ObThis;

struct ServeOptions {
  std::u16string address;   // "[HOST:]PORT" or "pipe:NAME"
  std::u16string settings;  // docs/servers.md lists them
  std::function<void(const std::string& address)> ready;
};

// Serves clients with sessions of the running application until the process gets SIGTERM or SIGINT, an administrator
// stops it, or the application halts. Meanwhile the session does what is posted to it. Empty, or what has failed.
extern "C" void kx_serve_clients(ObThis*, const ServeOptions&, std::string& failure);

}  // namespace kx
