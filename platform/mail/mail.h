// Mail: letters as they travel (MIME), sending them by SMTP, and an inbox by IMAP. All texts are UTF-8.
#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace kx::mail {

struct Recipient {
  enum Kind : uint8_t { to, cc, originator, bcc };  // as scripts number them; `originator` is the sender
  Kind kind = to;
  std::string name;
  std::string address;  // may be empty in a draft, until somebody has looked up the name
};

struct Attachment {
  enum Kind : uint8_t { file, ole, picture_of_ole };  // as scripts number them; `ole` is an embedded document
  static constexpr uint32_t nowhere = UINT32_MAX;
  std::string name;
  std::string bytes;
  Kind kind = file;
  uint32_t position = nowhere;  // in the letter's text, in characters
};

// A letter as applications see it.
struct Letter {
  Recipient from{Recipient::originator};
  std::vector<Recipient> recipients;
  std::string subject;
  std::string text;
  std::string type;          // a word that applications agree on; "" for a letter between people
  std::string conversation;  // the id of the letter with which the exchange began
  bool wants_receipt = false;
  std::vector<Attachment> attachments;
};

// Whether the text is something@somewhere, without a character that could end the line or the brackets in which an
// address stands in a letter.
bool is_address(std::string_view);
// `kept`: the letter stays with its sender, as a draft. Only then does it name those who get blind copies.
std::string write_letter(const Letter&, bool kept);
// Reads damaged letters as far as possible. Names of attachments lose their folders.
Letter read_letter(std::string_view bytes);

// The settings of a person's mail.
struct Profile {
  Recipient from;
  std::string smtp, imap;      // addresses such as smtps://host; one may be empty
  std::string user, password;  // without a password, the user's .netrc is read
  std::string authorities;     // a file of certificates to trust in place of the system's
};

enum class Outcome { done, failed, login_refused, unknown_recipient };

// A letter in the inbox.
struct Stored {
  std::string bytes;
  bool unread = false;
  bool draft = false;
  int64_t received = 0;  // seconds since 1970
};

// A person's account: a server that sends letters, and a server with the inbox. Connections stay open between calls,
// and are made again when the server has closed them. Connections to other machines need TLS. A letter's id stays the
// same for as long as the letter is there.
class Account {
 public:
  explicit Account(Profile);
  ~Account();

  const Profile& profile() const { return profile_; }
  Outcome log_in();
  Outcome send(const Letter&);  // to all of its recipients, or to none
  // The ids of the letters in the inbox, the oldest first. Only letters of that type are listed, unless `type` is "".
  // Nothing on failure.
  std::optional<std::vector<std::string>> list(std::string_view type, bool unread_only);
  std::optional<Stored> fetch(std::string_view id, bool headers_only);  // doesn't mark the letter as read
  bool mark_read(std::string_view id);
  bool save(const Letter&, std::string_view replaced_id);  // saves a draft; `replaced_id`: an earlier one, or ""
  bool remove(std::string_view id);

 private:
  class Link;  // the connection to one server
  enum class Access { read, write };
  bool open_inbox(Access);
  // Opens the inbox, and answers the server's number of the letter. Nothing when the letter has gone.
  std::optional<std::string> find(std::string_view id, Access);

  const Profile profile_;
  std::unique_ptr<Link> smtp_;
  std::unique_ptr<Link> imap_;
  // A letter's id consists of this word and the server's number of the letter. The server changes the word when it
  // gives its letters new numbers.
  std::string validity_;
  uint32_t letters_ = 0;  // how many letters the inbox had when it was opened
};

}  // namespace kx::mail
