// What the functions of the script class mailsession (session.cpp) use: the script's objects for letters, the address
// book, and dialogs that ask the person at the screen.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "platform/mail/mail.h"
#include "runtime/model/session.h"

namespace kx {

// ---- Script objects (objects.cpp)

// A letter as a script has it: the attachments are files, whose contents aren't in the letter yet.
struct MailDraft {
  mail::Letter letter;
  std::vector<std::string> paths;  // the file of each attachment, in the same order
};

mail::Recipient recipient_of(OB_OBJECT_BASE* mailrecipient);
std::vector<mail::Recipient> recipients_of(OB_OBJECT_BASE* mailmessage);
MailDraft draft_of(OB_OBJECT_BASE* mailmessage);

void set_recipient(ObThis*, OB_OBJECT_BASE* mailrecipient, const mail::Recipient&);
void set_recipients(ObThis*, OB_OBJECT_BASE* mailmessage, const std::vector<mail::Recipient>&);
// Fills the script's message with a letter from the inbox. `Stored` tells when it came, and whether it is unread.
void set_message(ObThis*, OB_OBJECT_BASE* mailmessage, const MailDraft&, const mail::Stored&);

// ---- Addresses and the desktop (addresses.cpp)

// Reads "Name <address>", or an address alone.
std::optional<mail::Recipient> parse_recipient(std::string_view text);
std::vector<mail::Recipient> address_book();
bool set_in_address_book(const mail::Recipient&);  // adds an entry, or changes the address of the entry with this name
// The recipients whom a text may mean: the text itself if it is an address, else the entry of the address book with
// this name, else all entries whose names begin with the text.
std::vector<mail::Recipient> resolve_name(std::string_view name);

// Hands a letter to the user's own mail program, to be finished there. False without a desktop.
bool compose_on_desktop(const MailDraft&);
int32_t FN_MailIsAvailable(uint32_t unused);  // whether compose_on_desktop() can work

// ---- Dialogs. They are in a library of their own (dialogs/), since they need the library for windows. An empty answer
// means that the person has cancelled the dialog.

class MailDialogs {
 public:
  virtual std::optional<std::string> ask_password(const std::string& user) = 0;
  // `chosen` are the recipients so far. Without `chosen`, the book is only shown.
  virtual std::optional<std::vector<mail::Recipient>> choose_recipients(const std::vector<mail::Recipient>& book,
                                                                        const std::vector<mail::Recipient>* chosen) = 0;
  // Asks which of several people a name means.
  virtual std::optional<mail::Recipient> choose_one(const std::string& name, const std::vector<mail::Recipient>&) = 0;
  virtual std::optional<mail::Recipient> show_details(const mail::Recipient&, bool may_change) = 0;

 protected:
  ~MailDialogs() = default;
};

MailDialogs* mail_dialogs(ObThis*);  // null when there is nobody to ask

}  // namespace kx
