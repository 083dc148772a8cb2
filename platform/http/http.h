// Fetches what an address on the web names. The code that does so is a library of its own, libkxhttp, which is opened
// when a script first needs it.
#pragma once
#include <cstdint>
#include <string>

namespace kx {

struct HttpRequest {
  std::string url;
  bool post = false;  // true: the request sends `data`; false: it only gets something
  std::string data = {};
  std::string headers = {};  // more headers for a post, each on a line
  uint32_t port = 0;         // 0: the port that the address names or implies
};
enum class HttpOutcome { done, wrong_address, wrong_scheme, failed };  // wrong_scheme: a post needs http

// The function that libkxhttp exports as kx_http_fetch. The outcome is `done` whatever the server answers, even if that
// is a page that tells of an error.
using HttpFetch = HttpOutcome (*)(const HttpRequest&, std::string& response);

}  // namespace kx
