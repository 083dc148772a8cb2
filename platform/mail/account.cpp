// The connections of an Account to its servers, by libcurl: SMTP for sending letters, IMAP for the inbox.
#include <arpa/inet.h>
#include <curl/curl.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <fstream>
#include <iomanip>
#include <sstream>

#include "platform/mail/mail.h"

namespace kx::mail {
namespace {

constexpr size_t most_bytes = size_t(1) << 30;  // of one answer
constexpr uint32_t ids_at_once = 1000;          // letters; libcurl fails on longer answers to commands of our own

// libcurl hands over a piece of what arrives, and `target` is the text that gets it. Taking less than the whole piece
// ends the transfer.
size_t take(char* data, size_t size, size_t count, void* target) {
  std::string& text = *static_cast<std::string*>(target);
  if (text.size() + size * count > most_bytes) return 0;
  text.append(data, size * count);
  return size * count;
}

// libcurl asks for a piece of the text that is to be sent. `source` is the rest of that text, and becomes shorter each
// time.
size_t give(char* room, size_t size, size_t count, void* source) {
  std::string_view& rest = *static_cast<std::string_view*>(source);
  const size_t given = rest.copy(room, size * count);
  rest.remove_prefix(given);
  return given;
}

std::string host_of(const std::string& address) {
  CURLU* url = curl_url();
  char* part = nullptr;
  curl_url_set(url, CURLUPART_URL, address.c_str(), 0);
  curl_url_get(url, CURLUPART_HOST, &part, 0);
  const std::string host = part ? part : "";
  curl_free(part);
  curl_url_cleanup(url);
  return host;
}

// Whether an address leads to this machine, to which mail may travel without TLS.
bool is_on_this_machine(const std::string& address) {
  const std::string host = host_of(address);
  if (host == "localhost" || host == "[::1]") return true;
  in_addr number;  // all of 127.x.x.x is this machine
  return inet_pton(AF_INET, host.c_str(), &number) == 1 && ntohl(number.s_addr) >> 24 == 127;
}

// The password in the person's .netrc. libcurl looks there only for those who name no user.
std::string known_password(const std::string& host, const std::string& user) {
  const char* const home = std::getenv("HOME");
  std::ifstream file(home ? std::string(home) + "/.netrc" : "");
  std::string word, value, machine, login;
  while (file >> word) {
    if (word.starts_with('#')) std::getline(file, word);  // a comment
    if (word == "default") machine = host;
    if (word != "machine" && word != "login" && word != "password") continue;
    file >> std::quoted(value);  // those with spaces stand in quotes
    if (word == "machine") machine = value;
    else if (word == "login") login = value;
    else if (machine == host && login == user) return value;
  }
  return "";
}

bool is_number(std::string_view text) { return !text.empty() && text.find_first_not_of("0123456789") == text.npos; }

// Empty when one of the marks is missing.
std::string between(const std::string& text, std::string_view begin, std::string_view end) {
  const size_t mark = text.find(begin);
  if (mark == text.npos) return "";
  const size_t from = mark + begin.size();
  const size_t to = text.find(end, from);
  if (to != text.npos) return text.substr(from, to - from);
  return "";
}

// The answer to a search: "* SEARCH 4 17 23".
std::vector<uint32_t> numbers_found(const std::string& answer) {
  std::istringstream words(between(answer, "* SEARCH", "\n"));
  std::vector<uint32_t> numbers;
  uint32_t number;
  while (words >> number) numbers.push_back(number);
  std::ranges::sort(numbers);
  return numbers;
}

// Puts a text into quotes for a command of IMAP. Such a command ends with its line, so line breaks in the text become
// blanks.
std::string imap_string(std::string_view text) {
  std::string result = "\"";
  for (const char c : text) {
    if (c == '"' || c == '\\') result += '\\';
    result += uint8_t(c) < ' ' ? ' ' : c;
  }
  return result + '"';
}

}  // namespace

class Account::Link {
 public:
  Link(const Profile& profile, const std::string& address, const char* protocols) : server_(address) {
    static const CURLcode ready [[maybe_unused]] = curl_global_init(CURL_GLOBAL_DEFAULT);
    curl_ = curl_easy_init();
    if (!server_.ends_with('/')) server_ += '/';
    set(CURLOPT_PROTOCOLS_STR, protocols);
    set(CURLOPT_USE_SSL, long(is_on_this_machine(address) ? CURLUSESSL_TRY : CURLUSESSL_ALL));
    set(CURLOPT_PROXY, "");  // the proxies that the environment names are meant for the web
    if (!profile.authorities.empty()) set(CURLOPT_CAINFO, profile.authorities.c_str());
    if (!profile.user.empty()) set(CURLOPT_USERNAME, profile.user.c_str());
    const std::string password =
        profile.password.empty() ? known_password(host_of(address), profile.user) : profile.password;
    if (!password.empty()) set(CURLOPT_PASSWORD, password.c_str());
    else set(CURLOPT_NETRC, long(CURL_NETRC_OPTIONAL));  // it may also name the user
    set(CURLOPT_NOSIGNAL, 1L);                           // time-outs by signals don't go with threads
    set(CURLOPT_ERRORBUFFER, complaint_);

    // A server that doesn't answer, or falls silent, is given up after so many seconds.
    set(CURLOPT_CONNECTTIMEOUT, 30L);
    set(CURLOPT_SERVER_RESPONSE_TIMEOUT, 120L);
    set(CURLOPT_LOW_SPEED_LIMIT, 1L);  // byte a second: fewer count as silence
    set(CURLOPT_LOW_SPEED_TIME, 120L);

    set(CURLOPT_WRITEFUNCTION, take);
    set(CURLOPT_WRITEDATA, &body);
    set(CURLOPT_HEADERFUNCTION, take);
    set(CURLOPT_HEADERDATA, &lines);
    set(CURLOPT_READFUNCTION, give);
    set(CURLOPT_READDATA, &upload_);
  }
  ~Link() { curl_easy_cleanup(curl_); }

  template <class T>
  void set(CURLoption option, T value) {
    curl_easy_setopt(curl_, option, value);
  }
  long info(CURLINFO what) {
    long value = 0;
    curl_easy_getinfo(curl_, what, &value);
    return value;
  }

  // Each of these functions sends a request to the server and waits for the answer. False when that has failed;
  // outcome() then tells why.
  bool get(const std::string& path) { return perform(path, /*command=*/nullptr, /*upload=*/{}); }
  bool put(const std::string& path, std::string_view bytes) { return perform(path, /*command=*/nullptr, bytes); }
  bool command(const std::string& path, const std::string& text) {
    std::string escaped;  // libcurl reads the command as a part of an address
    for (const char c : text) {
      if (c == '%') escaped += "%25";
      else escaped += c;
    }
    return perform(path, escaped.c_str(), /*upload=*/{});
  }
  // How the last request has ended. The reason of a failure is printed, since scripts only get a code, which is too
  // little for people who have to correct the settings.
  Outcome outcome() const {
    if (code_ == CURLE_OK) return Outcome::done;
    std::fprintf(stderr, "mail: %s\n", *complaint_ ? complaint_ : curl_easy_strerror(code_));
    if (code_ == CURLE_LOGIN_DENIED) return Outcome::login_refused;
    return Outcome::failed;
  }
  // Servers refuse a sender and a recipient with the same number. Only libcurl's words tell which of them was refused.
  bool sender_refused() const { return std::string_view(complaint_).starts_with("MAIL failed"); }

  // What the last request has fetched, and everything else that the server has said.
  std::string body, lines;

 private:
  // Sends a request for an address. A `command` replaces the one that libcurl would send. If `upload` isn't empty, it
  // is stored at the address.
  bool perform(const std::string& path, const char* command, std::string_view upload) {
    body.clear();
    lines.clear();
    upload_ = upload;
    set(CURLOPT_URL, (server_ + path).c_str());
    set(CURLOPT_CUSTOMREQUEST, command);
    set(CURLOPT_UPLOAD, long(!upload.empty()));
    set(CURLOPT_INFILESIZE_LARGE, curl_off_t(upload.empty() ? -1 : upload.size()));  // -1: unknown
    code_ = curl_easy_perform(curl_);
    return code_ == CURLE_OK;
  }

  CURL* curl_;
  std::string server_;
  std::string_view upload_;
  CURLcode code_ = CURLE_OK;
  char complaint_[CURL_ERROR_SIZE] = "";
};

Account::Account(Profile profile) : profile_(std::move(profile)) {
  if (!profile_.smtp.empty()) smtp_ = std::make_unique<Link>(profile_, profile_.smtp, "smtp,smtps");
  if (!profile_.imap.empty()) imap_ = std::make_unique<Link>(profile_, profile_.imap, "imap,imaps");
}

Account::~Account() = default;

// The inbox is opened to see whether the server lets the user in. Without an inbox, the server for sending is asked.
Outcome Account::log_in() {
  if (imap_) {
    const bool opened = open_inbox(Access::read);
    const Outcome outcome = imap_->outcome();
    // The server may say yes, and yet not tell what open_inbox needs to know.
    if (!opened && outcome == Outcome::done) return Outcome::failed;
    return outcome;
  }
  if (smtp_) {
    smtp_->command("", "NOOP");  // a command that does nothing, but needs the login
    return smtp_->outcome();
  }
  std::fputs("mail: the settings name no server\n", stderr);
  return Outcome::failed;
}

Outcome Account::send(const Letter& letter) {
  if (!smtp_ || !is_address(letter.from.address)) return Outcome::failed;
  if (letter.recipients.empty() || !std::ranges::all_of(letter.recipients, is_address, &Recipient::address))
    return Outcome::unknown_recipient;
  const std::string bytes = write_letter(letter, /*kept=*/false);
  curl_slist* list = nullptr;
  for (const Recipient& who : letter.recipients) list = curl_slist_append(list, who.address.c_str());
  smtp_->set(CURLOPT_MAIL_FROM, letter.from.address.c_str());
  smtp_->set(CURLOPT_MAIL_RCPT, list);
  smtp_->put("", bytes);
  smtp_->set(CURLOPT_MAIL_RCPT, static_cast<curl_slist*>(nullptr));  // the connection outlives the list
  curl_slist_free_all(list);

  // The server asks for the letter's text with the number 354. Before that, the numbers below mean that a recipient is
  // refused.
  const long reply = smtp_->info(CURLINFO_RESPONSE_CODE);
  const bool text_was_asked_for = ("\n" + smtp_->lines).find("\n354") != std::string::npos;
  const bool refuses_address = reply == 550 || reply == 551 || reply == 553;
  if (refuses_address && !text_was_asked_for && !smtp_->sender_refused()) return Outcome::unknown_recipient;
  if (reply == 530) return Outcome::login_refused;  // the server wants a login first
  return smtp_->outcome();
}

// ---- The inbox

// libcurl itself opens the inbox only once for a connection. So the inbox stays as it is opened here, for writing or
// only for reading.
bool Account::open_inbox(Access access) {
  if (!imap_) return false;
  const char* const command = access == Access::write ? "SELECT INBOX" : "EXAMINE INBOX";
  if (!imap_->command("INBOX", command)) return false;
  const std::string& answer = imap_->lines;
  validity_ = between(answer, "[UIDVALIDITY ", "]");
  const size_t end = answer.rfind(" EXISTS");  // of a line such as "* 23 EXISTS"
  if (end == answer.npos || !is_number(validity_)) return false;
  const size_t number = answer.rfind(' ', end - 1) + 1;
  return std::from_chars(&answer[number], &answer[end], letters_).ec == std::errc();
}

// Afterwards, imap_->lines has the letter's flags and time.
std::optional<std::string> Account::find(std::string_view id, Access access) {
  if (!open_inbox(access) || !id.starts_with(validity_ + '.')) return {};
  const std::string number(id.substr(validity_.size() + 1));
  if (!is_number(number)) return {};
  if (!imap_->command("INBOX", "UID FETCH " + number + " (FLAGS INTERNALDATE)")) return {};
  // The server may also tell what others have just done with other letters. Only the line with the time is kept.
  std::string& answer = imap_->lines;
  const size_t time = answer.find("INTERNALDATE \"");
  if (time == answer.npos) return {};
  const size_t begin = answer.rfind('\n', time) + 1;  // in the first line this is 0
  answer = answer.substr(begin, answer.find('\n', time) - begin);
  const bool is_deleted = between(answer, "FLAGS (", ")").find("\\Deleted") != std::string::npos;
  if (is_deleted) return {};
  return number;
}

// Searches one range of letters after the other, so that no answer gets too long. A range goes by the letters' lasting
// numbers (UID), since their places in the inbox shift when somebody else deletes a letter meanwhile.
std::optional<std::vector<std::string>> Account::list(std::string_view type, bool unread_only) {
  if (!open_inbox(Access::read)) return {};
  std::string wanted = unread_only ? " UNDELETED UNSEEN" : " UNDELETED";
  if (!type.empty()) wanted += " HEADER X-Message-Type " + imap_string("<" + std::string(type) + ">");
  std::vector<std::string> ids;
  uint64_t first = 1;  // the lasting numbers with which the range begins and ends
  uint64_t last = 0;
  // The letter at each thousandth place tells where a range ends. The last range has no such letter.
  for (uint64_t place = ids_at_once; letters_ > 0 && last != UINT32_MAX; place += ids_at_once) {
    last = UINT32_MAX;
    if (place < letters_) {
      if (!imap_->command("INBOX", "UID SEARCH " + std::to_string(place))) return {};
      const std::vector<uint32_t> found = numbers_found(imap_->lines);
      if (!found.empty()) last = found[0];
    }
    if (last < first) continue;  // the range is empty
    const std::string range = std::to_string(first) + ":" + std::to_string(last);
    if (!imap_->command("INBOX", "UID SEARCH CHARSET UTF-8 UID " + range + wanted)) return {};
    for (const uint32_t number : numbers_found(imap_->lines)) ids.push_back(validity_ + '.' + std::to_string(number));
    first = last + 1;
  }
  return ids;
}

std::optional<Stored> Account::fetch(std::string_view id, bool headers_only) {
  const std::optional<std::string> number = find(id, Access::read);
  if (!number) return {};
  const std::string flags = between(imap_->lines, "FLAGS (", ")");
  Stored stored{.unread = flags.find("\\Seen") == flags.npos, .draft = flags.find("\\Draft") != flags.npos};
  stored.received = curl_getdate(between(imap_->lines, "INTERNALDATE \"", "\"").c_str(), nullptr);
  std::string address = "INBOX/;UID=" + *number;
  if (headers_only) address += "/;SECTION=HEADER";
  if (!imap_->get(address)) return {};
  stored.bytes = std::move(imap_->body);
  // If the connection had to be made again, libcurl has opened the inbox for writing, and fetching has marked the
  // letter as read. The mark is taken off again.
  if (stored.unread && imap_->info(CURLINFO_NUM_CONNECTS))
    imap_->command("INBOX", "UID STORE " + *number + " -FLAGS.SILENT (\\Seen)");
  return stored;
}

bool Account::mark_read(std::string_view id) {
  const std::optional<std::string> number = find(id, Access::write);
  if (!number) return false;
  return imap_->command("INBOX", "UID STORE " + *number + " +FLAGS.SILENT (\\Seen)");
}

// The new letter is stored before the old one is removed, so that a failure loses neither.
bool Account::save(const Letter& letter, std::string_view replaced_id) {
  bool is_open = false;
  if (replaced_id.empty()) is_open = open_inbox(Access::write);
  else is_open = find(replaced_id, Access::write).has_value();
  if (!is_open) return false;
  if (!imap_->put("INBOX", write_letter(letter, /*kept=*/true))) return false;
  // Not all servers tell the number.
  const std::string number = between(imap_->lines, "[APPENDUID " + validity_ + " ", "]");
  if (is_number(number)) imap_->command("INBOX", "UID STORE " + number + " +FLAGS.SILENT (\\Draft)");
  if (replaced_id.empty()) return true;
  return remove(replaced_id);
}

bool Account::remove(std::string_view id) {
  const std::optional<std::string> number = find(id, Access::write);
  if (!number) return false;
  if (!imap_->command("INBOX", "UID STORE " + *number + " +FLAGS.SILENT (\\Deleted)")) return false;
  // A server without this command keeps the letter, marked as deleted. A plain EXPUNGE would also remove letters that
  // others have marked.
  imap_->command("INBOX", "UID EXPUNGE " + *number);
  return true;
}

}  // namespace kx::mail
