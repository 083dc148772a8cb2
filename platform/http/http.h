// Fetches what an address names. The client is a library of its own, opened when a script first needs it.
#pragma once
#include <cstdint>
#include <string>

namespace kx {

struct HttpRequest {
  std::string url;
  bool post = false;
  std::string data = {};     // of a post
  std::string headers = {};  // of a post, as lines
  uint16_t port = 0;         // 0: the address's own
};
enum class HttpOutcome { done, wrong_address, wrong_scheme, failed };

// What libkxhttp exports as kx_http_fetch. The response's status is not judged: what arrives is the answer.
using HttpFetch = HttpOutcome (*)(const HttpRequest&, std::string& response);

}  // namespace kx
