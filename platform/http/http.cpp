// The library libkxhttp: requests by way of libcurl, called the client here.
#include "platform/http/http.h"

#include <curl/curl.h>
#include <strings.h>

#include <algorithm>
#include <memory>
#include <string_view>

namespace kx {
namespace {

constexpr size_t longest_address = 4096;        // bytes
constexpr size_t most_bytes = size_t(1) << 31;  // of a response: two gigabytes

// What the client library makes is released together with its holder.
struct Free {
  void operator()(CURL* p) const { curl_easy_cleanup(p); }
  void operator()(CURLU* p) const { curl_url_cleanup(p); }
  void operator()(curl_slist* p) const { curl_slist_free_all(p); }
  void operator()(char* p) const { curl_free(p); }
};
template <class T>
using Held = std::unique_ptr<T, Free>;

// The client hands over a piece of the response: `count` parts of `size` bytes. Taking less than the whole piece ends
// the transfer.
size_t take(char* data, size_t size, size_t count, void* target) {
  std::string& response = *static_cast<std::string*>(target);
  if (response.size() + size * count > most_bytes) return 0;
  response.append(data, size * count);
  return size * count;
}

curl_slist* header_list(const HttpRequest& request) {
  if (!request.post) return curl_slist_append(nullptr, "Pragma: no-cache");
  curl_slist* list = nullptr;
  std::string_view lines = request.headers;
  bool has_accept = false;
  while (!lines.empty()) {
    const std::string line(lines.substr(0, lines.find_first_of("\r\n")));
    lines.remove_prefix(std::min(lines.size(), line.size() + 1));
    // Between CR and LF lies an empty line.
    if (!line.empty()) list = curl_slist_append(list, line.c_str());
    if (::strncasecmp(line.c_str(), "Accept:", 7) == 0) has_accept = true;
  }
  if (!has_accept) list = curl_slist_append(list, "Accept: image/gif, image/x-xbitmap, image/jpeg, image/pjpeg, */*");
  return curl_slist_append(list, "Content-Type:");  // without a value: keeps the client from adding one of its own
}

// Behind the server's name, blanks and characters that aren't ASCII become %XX. Characters that are escaped already
// stay.
std::string escaped(std::string_view address) {
  const size_t scheme_end = address.find("://");
  const size_t server = scheme_end == address.npos ? 0 : scheme_end + 3;
  const size_t path = address.find_first_of("/?", server);
  std::string result(address.substr(0, path));
  for (const unsigned char c : address.substr(result.size())) {
    if (c > ' ' && c < 0x7F) result += char(c);
    else result += {'%', "0123456789ABCDEF"[c >> 4], "0123456789ABCDEF"[c & 15]};
  }
  return result;
}

// An address may lack its scheme, and a server may send us on to another address.
HttpOutcome fetch(const HttpRequest& request, std::string& response) {
  const Held<CURLU> url(curl_url());
  const Held<CURL> client(curl_easy_init());
  if (!url || !client) return HttpOutcome::failed;

  const std::string address = escaped(request.url);
  if (address.size() > longest_address) return HttpOutcome::wrong_address;
  const CURLUcode parsed = curl_url_set(url.get(), CURLUPART_URL, address.c_str(), CURLU_GUESS_SCHEME);
  if (parsed != CURLUE_OK) return HttpOutcome::wrong_address;
  char* found = nullptr;
  curl_url_get(url.get(), CURLUPART_SCHEME, &found, /*flags=*/0);
  const Held<char> scheme(found);
  const bool is_http = scheme && ::strcasecmp(scheme.get(), "http") == 0;
  // Posts are for machines of one's own network, and go to http addresses only. Even https is refused.
  if (request.post && !is_http) return HttpOutcome::wrong_scheme;
  if (request.port) {
    const std::string port = std::to_string(request.port);
    const CURLUcode set = curl_url_set(url.get(), CURLUPART_PORT, port.c_str(), /*flags=*/0);
    if (set != CURLUE_OK) return HttpOutcome::wrong_address;  // there is no port with that number
  }

  const Held<curl_slist> headers(header_list(request));
  curl_easy_setopt(client.get(), CURLOPT_CURLU, url.get());
  curl_easy_setopt(client.get(), CURLOPT_PROTOCOLS_STR, "http,https,ftp");
  curl_easy_setopt(client.get(), CURLOPT_REDIR_PROTOCOLS_STR, "http,https");
  curl_easy_setopt(client.get(), CURLOPT_FOLLOWLOCATION, 1L);
  curl_easy_setopt(client.get(), CURLOPT_MAXREDIRS, 10L);
  curl_easy_setopt(client.get(), CURLOPT_CONNECTTIMEOUT, 30L);  // seconds
  // A server that falls silent doesn't hold us for ever: the request fails after a minute in which less than a byte a
  // second has arrived.
  curl_easy_setopt(client.get(), CURLOPT_LOW_SPEED_LIMIT, 1L);
  curl_easy_setopt(client.get(), CURLOPT_LOW_SPEED_TIME, 60L);
  curl_easy_setopt(client.get(), CURLOPT_NOSIGNAL, 1L);  // signals would reach the other threads of the process
  curl_easy_setopt(client.get(), CURLOPT_USERAGENT, "Quarvelstone");
  curl_easy_setopt(client.get(), CURLOPT_WRITEFUNCTION, take);
  curl_easy_setopt(client.get(), CURLOPT_WRITEDATA, &response);
  curl_easy_setopt(client.get(), CURLOPT_HTTPHEADER, headers.get());
  if (request.post) {
    // The servers that scripts post to have always been asked in this version, and may know no other.
    curl_easy_setopt(client.get(), CURLOPT_HTTP_VERSION, CURL_HTTP_VERSION_1_0);
    curl_easy_setopt(client.get(), CURLOPT_POSTFIELDSIZE_LARGE, curl_off_t(request.data.size()));
    curl_easy_setopt(client.get(), CURLOPT_POSTFIELDS, request.data.data());
  }
  if (curl_easy_perform(client.get()) == CURLE_OK) return HttpOutcome::done;
  return HttpOutcome::failed;
}

}  // namespace

extern "C" [[gnu::visibility("default")]] HttpOutcome kx_http_fetch(const HttpRequest& request, std::string& response) {
  static const CURLcode ready = curl_global_init(CURL_GLOBAL_DEFAULT);
  if (ready != CURLE_OK) return HttpOutcome::failed;
  return fetch(request, response);
}

}  // namespace kx
