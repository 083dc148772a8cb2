// Objects on other machines: the functions of this feature that programs such as kx call. Scripts use the classes
// `connection` and `remoteobject`.
#pragma once
#include <functional>
#include <string>

namespace kx {

struct ObThis;

// How `kx serve` was called.
struct ServeOptions {
  std::u16string address;                                 // "[HOST:]PORT" or "pipe:NAME"
  std::u16string settings;                                // docs/servers.md lists them
  std::function<void(const std::string& address)> ready;  // called when clients can connect
};

// Serves clients with sessions of the running application until the process gets SIGTERM or SIGINT, an administrator
// stops the server, or the application halts. Meanwhile the session does what is posted to it. `failure` gets the text
// of an error, or stays empty.
extern "C" void kx_serve_clients(ObThis*, const ServeOptions&, std::string& failure);

}  // namespace kx
