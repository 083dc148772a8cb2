// The functions of the script class mailsession: logging on, sending letters, reading letters that have come, and the
// address book.
#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <map>
#include <system_error>

#include "features/mail/mail.h"
#include "platform/file/paths.h"
#include "platform/file/whole_file.h"
#include "platform/settings/settings.h"
#include "runtime/model/feature.h"
#include "runtime/objmgr/objects/objects.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/mailsession.h"
#include "runtime/typedef/ids/types.h"

namespace kx {
namespace {

using namespace ids::mailreturncode;
using Code = int16_t;

// What a session keeps for mail: who is logged on, and the folders that it has made for attachments.
struct MailContext : FeatureState {
  ~MailContext() override { remove_empty_folders(); }
  void application_ends(ObThis*) override {
    accounts.clear();
    remove_empty_folders();
  }
  // rmdir refuses a folder that still has files. Folders that are gone are taken off the list.
  void remove_empty_folders() {
    const auto is_gone = [](const std::string& folder) { return ::rmdir(folder.c_str()) == 0 || errno == ENOENT; };
    std::erase_if(folders, is_gone);
  }
  std::map<int32_t, std::shared_ptr<mail::Account>> accounts;  // by sessionid
  int32_t last_id = 0;
  std::vector<std::string> folders;  // they have the attachments of letters that were read
};

// A call of one of these functions. Events that run while a dialog is open may log off, or destroy the session object.
// So the call holds that object and the account. `null`, a member of Arguments, tells that an argument was null.
class MailCall : public Arguments {
 public:
  MailCall(ObThis* s, uint32_t count) : Arguments(s, count), s_(s), self_(s, ot_get_curr_obinst_expr(s)) {
    const auto& accounts = state_of<MailContext>(s).accounts;
    const auto found = accounts.find(id());
    if (found != accounts.end()) account = found->second;
  }
  OB_OBJECT_BASE* self() const { return self_.value.object; }
  // The number in the script's session object by which its account is found; 0 without a logon.
  int32_t id() const { return self() ? ob_get_long_field(self(), ids::mailsession::sessionid) : 0; }
  // The mailmessage or mailrecipient that was passed. Without one, the whole call is null.
  OB_OBJECT_BASE* structure() {
    const OBDATA value = any();
    if (!value.is_object() || !value.object) null = true;
    if (null) return nullptr;
    return value.object;
  }
  int32_t answer(Code code) {
    OBDATA value = node_enumerated(uint16_t(code), ids::type::mailreturncode, s_->typedef_group_id);
    if (null) value.flags |= flag_null;
    ot_set_return_val(s_, value);
    return 1;
  }
  // Does the work of the function and answers its code. With a null argument, or before a logon, it fails at once.
  template <class Work>
  int32_t run(Work&& work) {
    if (null || !account) return answer(mailreturnfailure);
    return answer(Code(work()));
  }

  std::shared_ptr<mail::Account> account;  // null unless logged on

 private:
  ObThis* const s_;
  const KeptValue self_;
};

Code code_of(bool done) { return done ? mailreturnsuccess : mailreturnfailure; }

Code code_of(mail::Outcome outcome) {
  switch (outcome) {
    case mail::Outcome::done: return mailreturnsuccess;
    case mail::Outcome::login_refused: return mailreturnloginfailure;
    case mail::Outcome::unknown_recipient: return mailreturnunknownrecipient;
    default: return mailreturnfailure;
  }
}

// ---- Logging on

// Reads the section [mail NAME] of the settings. If there is no such section, NAME is a user of the servers in [mail].
mail::Profile profile_named(const std::u16string& name) {
  const std::u16string own_section = u"mail " + name;
  const bool has_own = !name.empty() && !ini_section(settings_path(), own_section).empty();
  const std::u16string section = has_own ? own_section : u"mail";
  const auto setting = [&](std::u16string_view key) { return get_setting(section, key, u""); };

  std::u16string user = setting(u"user");
  if (!has_own && !name.empty()) user = name;
  const std::u16string authorities = setting(u"cafile");
  return {.from = parse_recipient(to_utf8(setting(u"from"))).value_or(mail::Recipient()),
          .smtp = to_utf8(setting(u"smtp")),
          .imap = to_utf8(setting(u"imap")),
          .user = to_utf8(user),
          .authorities = authorities.empty() ? "" : native_path(authorities)};
}

// Logs on with the profile. While the password is wrong, the user is asked for another one, if there is somebody to
// ask.
Code log_on(ObThis* s, MailCall& call, mail::Profile profile, bool may_ask) {
  for (;;) {
    const auto account = std::make_shared<mail::Account>(profile);
    const mail::Outcome outcome = account->log_in();
    if (outcome == mail::Outcome::done && call.self()) {
      MailContext& context = state_of<MailContext>(s);
      context.accounts.erase(call.id());  // of an earlier logon
      ++context.last_id;
      context.accounts[context.last_id] = account;
      ob_set_long_field(call.self(), ids::mailsession::sessionid, context.last_id);
    }
    if (!may_ask || outcome != mail::Outcome::login_refused) return code_of(outcome);
    MailDialogs* const dialogs = mail_dialogs(s);
    if (!dialogs) return code_of(outcome);
    const std::optional<std::string> password = dialogs->ask_password(profile.user);
    if (!password) return mailreturnuserabort;
    profile.password = *password;
  }
}

// ---- Letters on their way out

// Adds what a letter lacks to be sent: its sender, and the addresses of recipients who only have a name. False when a
// name means nobody or several people.
bool add_addresses(mail::Letter& letter, const mail::Account& account) {
  letter.from = account.profile().from;
  // If the message was read before and is sent again, its recipients include the first sender, who is taken out.
  std::erase_if(letter.recipients, [](const mail::Recipient& who) { return who.kind == mail::Recipient::originator; });
  bool all_known = true;
  for (mail::Recipient& who : letter.recipients) {
    if (!who.address.empty()) continue;
    const std::vector<mail::Recipient> meant = resolve_name(who.name);
    if (meant.size() == 1) who = {who.kind, meant[0].name, meant[0].address};
    else all_known = false;
  }
  return all_known;
}

Code read_attachments(MailDraft& draft) {
  for (size_t i = 0; i < draft.paths.size(); ++i) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(draft.paths[i], error)) return mailreturnattachmentnotfound;
    std::optional<std::string> bytes = read_whole_file(draft.paths[i]);
    if (!bytes) return mailreturnfailure;
    draft.letter.attachments[i].bytes = std::move(*bytes);
  }
  return mailreturnsuccess;
}

// Sends the letter. Without a first recipient, the user finishes it in their own mail program, where names that we
// don't know can still be corrected.
Code send(MailDraft draft, mail::Account& account) {
  const std::vector<mail::Recipient>& people = draft.letter.recipients;
  const bool unfinished = people.empty() || people[0].name.empty();  // asked now, as add_addresses() changes the list
  const bool all_known = add_addresses(draft.letter, account);
  if (!all_known && !unfinished) return mailreturnunknownrecipient;
  const Code attached = read_attachments(draft);
  if (attached != mailreturnsuccess) return attached;
  if (!unfinished) return code_of(account.send(draft.letter));
  return compose_on_desktop(draft) ? mailreturnsuccess : mailreturnuserabort;
}

// Puts a letter into the mailbox, in place of the letter with that id. If the letter was read before, it keeps its
// sender. Names that we don't know stay as they are.
Code save(MailDraft draft, const std::string& id, mail::Account& account) {
  const std::vector<mail::Recipient> people = draft.letter.recipients;  // add_addresses() takes the first sender out
  add_addresses(draft.letter, account);
  if (read_attachments(draft) != mailreturnsuccess) return mailreturnfailure;
  const auto sender = std::ranges::find(people, mail::Recipient::originator, &mail::Recipient::kind);
  if (sender != people.end() && mail::is_address(sender->address)) draft.letter.from = *sender;
  return code_of(account.save(draft.letter, id));
}

// ---- Letters that have come

// Each letter's files get a new folder that only the user can enter. The script may move or delete the files. The
// folder is removed when it is empty.
Code write_attachments(ObThis* s, MailDraft& draft) {
  const auto code_for = [](bool disk_is_full) {
    if (disk_is_full) return mailreturndiskfull;
    return mailreturnattachmentwritefailure;
  };
  if (draft.letter.attachments.empty()) return mailreturnsuccess;
  std::error_code ignored;
  std::string folder = (std::filesystem::temp_directory_path(ignored) / "kx-mail-XXXXXX").string();
  // mkdtemp makes the folder, and puts other letters in place of the X.
  if (!mkdtemp(folder.data())) return code_for(errno == ENOSPC);
  try {
    MailContext& context = state_of<MailContext>(s);
    context.remove_empty_folders();
    context.folders.push_back(folder);
    std::map<std::string, int> numbers;  // of the last file with each name; a letter can have very many of one name
    for (const mail::Attachment& file : draft.letter.attachments) {
      // If several files have the same name, the second one is called "2-name".
      std::string path = folder + '/' + file.name;
      int& number = numbers.try_emplace(file.name, 1).first->second;
      while (std::filesystem::exists(path)) {
        ++number;
        path = folder + '/' + std::to_string(number) + '-' + file.name;
      }
      write_at(open_file(path, O_WRONLY | O_CREAT | O_EXCL).get(), std::as_bytes(std::span(file.bytes)), /*offset=*/0);
      draft.paths.push_back(path);
    }
    return mailreturnsuccess;
  } catch (const std::system_error& error) {
    std::filesystem::remove_all(folder, ignored);
    return code_for(error.code() == std::errc::no_space_on_device);
  }
}

// Fetches a letter into the script's message, as far as the option wants it. With `mark`, it then counts as read.
Code read(ObThis* s, mail::Account& account, const std::string& id, OB_OBJECT_BASE* message, uint16_t option,
          bool mark) {
  using namespace ids::mailreadoption;
  const std::optional<mail::Stored> stored = account.fetch(id, option == mailenvelopeonly);
  if (!stored) return mailreturnfailure;
  MailDraft draft{mail::read_letter(stored->bytes)};
  std::vector<mail::Attachment>& files = draft.letter.attachments;
  if (option == mailenvelopeonly) {
    draft.letter.text.clear();
    files.clear();
  } else if (option == mailsuppressattachments) {
    files.clear();
  } else if (option == mailbodyasfile) {
    files.insert(files.begin(), {"message.txt", draft.letter.text});
    draft.letter.text.clear();
  }
  const Code written = write_attachments(s, draft);
  if (written != mailreturnsuccess) return written;
  set_message(s, message, draft, *stored);
  if (!mark || !stored->unread) return mailreturnsuccess;
  return code_of(account.mark_read(id));
}

}  // namespace

// ([user, password] [, option]). The option is about downloading letters and sharing sessions. It is ignored, since
// nothing is downloaded and every session is a new one.
int32_t fnmailLogon(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  const bool has_login = count >= 2;
  mail::Profile profile = profile_named(has_login ? std::u16string(call.text()) : u"");
  if (has_login) profile.password = to_utf8(call.text());
  if (call.more()) call.choice();  // only to see whether it is null
  if (call.null) return call.answer(mailreturnfailure);
  const bool may_ask = !has_login;
  return call.answer(log_on(s, call, std::move(profile), may_ask));
}

int32_t fnmailLogoff(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  return call.run([&] {
    state_of<MailContext>(s).accounts.erase(call.id());
    ob_set_long_field(call.self(), ids::mailsession::sessionid, /*value=*/0);
    return mailreturnsuccess;
  });
}

// The event `destroy`.
int32_t fnMailSessionEnds(ObThis* s, uint32_t) {
  OB_OBJECT_BASE* const ending = ot_get_curr_obinst_expr(s);
  MailContext* const context = find_state<MailContext>(s);  // null if nobody has logged on
  if (ending && context) context->accounts.erase(ob_get_long_field(ending, ids::mailsession::sessionid));
  ot_no_return_val(s);
  return 1;
}

int32_t fnmailHandle(ObThis* s, uint32_t count) {
  const MailCall call(s, count);
  return Arguments(s).answer(node_ulong(uint32_t(call.id())));  // not by MailCall, which only answers codes
}

int32_t fnmailSend(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  OB_OBJECT_BASE* const message = count ? call.structure() : nullptr;
  return call.run([&] {
    MailDraft draft;
    if (message) draft = draft_of(message);
    return send(std::move(draft), *call.account);
  });
}

// ([type] [, unread only])
int32_t fnmailGetMessages(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  std::string type;
  bool unread_only = false;
  while (call.more()) {
    const OBDATA value = call.any();
    if (value.type == type_string) type = to_utf8(text_of(value));
    else unread_only = value.u;
  }
  return call.run([&] {
    const std::optional<std::vector<std::string>> found = call.account->list(type, unread_only);
    OBDATA& list = *ot_get_field_lv(s, call.self(), ids::mailsession::messageid);
    ot_reset_array(s, list, found ? uint32_t(found->size()) : 0);
    if (!found) return mailreturnfailure;
    for (uint32_t i = 0; i < found->size(); ++i)
      ot_set_lvalue(s, *list.array->at(i), node_string(s, to_utf16((*found)[i])));
    if (found->empty()) return mailreturnnomessages;
    return mailreturnsuccess;
  });
}

int32_t fnmailReadMessage(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  const std::string id = to_utf8(call.text());
  OB_OBJECT_BASE* const message = call.structure();
  const uint16_t option = call.choice();
  const bool mark = call.boolean();
  return call.run([&] { return read(s, *call.account, id, message, option, mark); });
}

int32_t fnmailSaveMessage(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  const std::string id = to_utf8(call.text());
  OB_OBJECT_BASE* const message = call.structure();
  return call.run([&] { return save(draft_of(message), id, *call.account); });
}

int32_t fnmailDeleteMessage(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  const std::string id = to_utf8(call.text());
  return call.run([&] { return code_of(call.account->remove(id)); });
}

// ---- The address book

// ([message]): shows the address book. With a message, its recipients can be chosen there.
int32_t fnmailAddress(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  const KeptValue message(s, count ? call.structure() : nullptr);
  return call.run([&] {
    MailDialogs* dialogs = mail_dialogs(s);
    if (!dialogs) return mailreturnuserabort;
    OB_OBJECT_BASE* const letter = message.value.object;
    std::vector<mail::Recipient> before;
    if (letter) before = recipients_of(letter);
    const auto chosen = dialogs->choose_recipients(address_book(), letter ? &before : nullptr);
    if (!chosen) return mailreturnuserabort;
    if (letter && !chosen->empty()) set_recipients(s, letter, *chosen);
    return mailreturnsuccess;
  });
}

// (a text or a mailrecipient [, allow updates]): finds out who is meant, and completes the variable.
int32_t fnmailResolveRecipient(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  RefPackage* const variable = call.variable();
  if (call.more()) call.boolean();  // only to see whether it is null
  const OBDATA* value = variable ? referred_place(s, *variable) : nullptr;
  const bool names_nobody = !value || (value->is_object() && !value->object);
  if (names_nobody) call.null = true;
  return call.run([&] {
    const KeptValue object(s, value->is_object() ? value->object : nullptr);  // an event may empty the variable
    mail::Recipient asked;
    if (value->is_object()) asked = recipient_of(value->object);
    else asked.name = to_utf8(text_of(*value));
    const std::vector<mail::Recipient> meant = resolve_name(asked.name);
    if (meant.empty()) return mailreturnfailure;
    std::optional<mail::Recipient> who = meant[0];
    if (meant.size() > 1) {
      MailDialogs* const dialogs = mail_dialogs(s);
      if (!dialogs) return mailreturnfailure;
      who = dialogs->choose_one(asked.name, meant);
    }
    if (!who) return mailreturnuserabort;
    // A text that contains the address isn't replaced by the name, which alone could mean nobody or somebody else.
    if (object.value.object) set_recipient(s, object.value.object, {asked.kind, who->name, who->address});
    else if (variable->type == type_string && !parse_recipient(asked.name))
      ot_assign_ref_string(s, variable, to_utf16(who->name));
    return mailreturnsuccess;
  });
}

int32_t fnmailRecipientDetails(ObThis* s, uint32_t count) {
  MailCall call(s, count);
  OB_OBJECT_BASE* const object = call.structure();
  const bool may_change = call.more() && call.boolean();
  return call.run([&] {
    const mail::Recipient asked = recipient_of(object);
    std::vector<mail::Recipient> meant{asked};
    if (asked.address.empty()) meant = resolve_name(asked.name);
    if (meant.size() != 1) return mailreturnunknownrecipient;
    MailDialogs* const dialogs = mail_dialogs(s);
    if (!dialogs) return mailreturnuserabort;
    const std::optional<mail::Recipient> now = dialogs->show_details(meant[0], may_change);
    if (!now) return mailreturnuserabort;
    const bool is_unchanged = now->address == meant[0].address;
    return code_of(is_unchanged || set_in_address_book(*now));
  });
}

}  // namespace kx
