// Turns the script objects for letters and recipients into our own structures, and back.
#include "features/mail/mail.h"
#include "platform/date/date.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"
#include "runtime/typedef/ids/mailfiledescription.h"
#include "runtime/typedef/ids/mailmessage.h"
#include "runtime/typedef/ids/mailrecipient.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// The numbers of the fields in the classes mailmessage, mailrecipient and mailfiledescription.
namespace message = ids::mailmessage;
namespace person = ids::mailrecipient;
namespace file = ids::mailfiledescription;

std::string text(OB_OBJECT_BASE* object, uint32_t field) { return to_utf8(string_field(object, field)); }

// The value comes in as UTF-8 and script fields hold UTF-16, so this is the counterpart of text().
void set_text(OB_OBJECT_BASE* object, uint32_t field, std::string_view value) {
  set_string_field(object, field, to_utf16(value));
}

// The objects in an array field. Empty items are left out.
std::vector<OB_OBJECT_BASE*> items(OB_OBJECT_BASE* object, uint32_t field) {
  std::vector<OB_OBJECT_BASE*> all;
  const ScriptArray* array = ob_get_array_field(object, field);
  // A field without an array gives an empty list, so callers loop over nothing and need no check
  // of their own.
  if (!array) return all;
  for (uint32_t i = 0; i < array->count; ++i) {
    const OBDATA& item = *array->at(i);
    // Since items are skipped, an object's place in the result can be lower than its place in the
    // array: with an empty second item, the third object is at index 1.
    if (item.is_object() && item.object) all.push_back(item.object);
  }
  return all;
}

// Fills the array field with `count` new objects, and answers these.
std::vector<OB_OBJECT_BASE*> new_items(ObThis* s, OB_OBJECT_BASE* object, uint32_t field, size_t count) {
  // The objects are read back through items(), so callers get them in array order and can pair
  // them with their own data by counting.
  if (OBDATA* array = ot_get_field_lv(s, object, field)) ot_reset_array(s, *array, uint32_t(count));
  return items(object, field);
}

// The time as scripts read it: "2024/02/29 10:15". Empty for a time that isn't known.
std::string local_time(int64_t seconds) {
  // The seconds are multiplied because datetime_local() is given microseconds. In its answer,
  // years count from 1900 and months from 0, so 124 and 1 are printed as 2024/02.
  const DateTime t = datetime_local(seconds * 1'000'000);
  if (seconds <= 0 || !t.day) return "";
  return to_utf8(format_text(u"%04d/%02d/%02d %02d:%02d", t.year + 1900, t.month + 1, t.day, t.hour, t.minute));
}

}  // namespace

// Starts with `to` as the kind, then looks for an address in two places, and takes the prefix off
// last, so that it goes whichever field the address came from.
mail::Recipient recipient_of(OB_OBJECT_BASE* object) {
  mail::Recipient who{mail::Recipient::to, text(object, person::name), text(object, person::address)};
  const int16_t kind = ob_get_int_field(object, person::recipienttype);  // any unknown number counts as `to`
  for (const mail::Recipient::Kind known : {mail::Recipient::cc, mail::Recipient::bcc, mail::Recipient::originator}) {
    if (kind == known) who.kind = known;
  }
  // The field `entryid` has the address, too. Older scripts write an address with "smtp:" in front.
  const std::span<const uint8_t> id = bytes_of(ob_get_field(object, person::entryid));
  // The bytes are used as characters, without conversion, and only when the address field is
  // empty.
  if (who.address.empty()) who.address.assign(id.begin(), id.end());
  constexpr std::u16string_view prefix = u"smtp:";
  // An address shorter than the prefix gives a shorter `start`, which is no error. "smtp:ann"
  // gives "smtp:", and "ann" is left.
  const std::string start = who.address.substr(0, prefix.size());
  if (same_name(to_utf16(start), prefix)) who.address.erase(0, prefix.size());
  return who;
}

// Keeps the order of the array and every kind, also `originator`. save() needs that entry to find
// the first sender, while add_addresses() takes it out.
std::vector<mail::Recipient> recipients_of(OB_OBJECT_BASE* object) {
  std::vector<mail::Recipient> all;
  for (OB_OBJECT_BASE* item : items(object, message::recipient)) all.push_back(recipient_of(item));
  return all;
}

// The sender and the contents of the files are left empty here. add_addresses() and
// read_attachments() fill them in before the letter leaves.
MailDraft draft_of(OB_OBJECT_BASE* object) {
  MailDraft draft{{.recipients = recipients_of(object),
                   .subject = text(object, message::subject),
                   .text = text(object, message::notetext),
                   .type = text(object, message::messagetype),
                   .conversation = text(object, message::conversationid),
                   .wants_receipt = ob_get_int_field(object, message::receiptrequested) != 0}};

  for (OB_OBJECT_BASE* item : items(object, message::attachmentfile)) {
    // Each pass adds one path and one attachment, because read_attachments() pairs them by index.
    // The reference holds only until the next path is added, so it must not be used beyond this
    // pass.
    const std::string& path = draft.paths.emplace_back(native_path(string_field(item, file::pathname)));
    const std::string given = text(item, file::filename);
    const std::string name = given.empty() ? path : given;
    const int16_t kind = ob_get_int_field(item, file::filetype);
    // The number comes from the script, so its range is checked before the cast. Anything outside
    // counts as a plain file.
    const bool is_known = kind >= mail::Attachment::file && kind <= mail::Attachment::picture_of_ole;
    // Both separators count. In "C:\docs\a.txt" the last one is at 7, so 8 characters are dropped
    // and "a.txt" is left. Without a separator, npos + 1 wraps to 0 and the whole name stays.
    const size_t folders = name.find_last_of("/\\") + 1;  // the length of the folders in front of the name
    draft.letter.attachments.push_back({.name = name.substr(folders),
                                        .kind = is_known ? mail::Attachment::Kind(kind) : mail::Attachment::file,
                                        .position = ob_get_ulong_field(item, file::position)});
  }
  return draft;
}

void set_recipient(ObThis* s, OB_OBJECT_BASE* object, const mail::Recipient& who) {
  set_text(object, person::name, who.name);
  set_text(object, person::address, who.address);
  ob_set_field(object, person::recipienttype,
               node_enumerated(who.kind, ids::type::mailrecipienttype, s->typedef_group_id));
  // The address is stored here a second time, as bytes, which recipient_of() falls back on if the
  // script empties the address field.
  ob_set_field(object, person::entryid,
               node_blob(s, {reinterpret_cast<const uint8_t*>(who.address.data()), who.address.size()}));
}

// Replaces the whole list, so an empty `people` empties it. fnmailAddress() doesn't call this for
// an empty choice, and the message then keeps its recipients.
void set_recipients(ObThis* s, OB_OBJECT_BASE* object, const std::vector<mail::Recipient>& people) {
  size_t next = 0;
  for (OB_OBJECT_BASE* item : new_items(s, object, message::recipient, people.size())) {
    set_recipient(s, item, people[next]);
    ++next;
  }
}

void set_message(ObThis* s, OB_OBJECT_BASE* object, const MailDraft& draft, const mail::Stored& stored) {
  const mail::Letter& letter = draft.letter;
  set_text(object, message::subject, letter.subject);
  set_text(object, message::notetext, letter.text);
  set_text(object, message::messagetype, letter.type);
  set_text(object, message::datereceived, local_time(stored.received));
  set_text(object, message::conversationid, letter.conversation);
  ob_set_field(object, message::receiptrequested, node_boolean(letter.wants_receipt));
  ob_set_field(object, message::messagesent, node_boolean(!stored.draft));
  ob_set_field(object, message::unread, node_boolean(stored.unread));

  // The sender is the first recipient of a letter that was read.
  std::vector<mail::Recipient> people = letter.recipients;
  // The script's array is therefore one longer than the letter's own list: two recipients give
  // three items.
  people.insert(people.begin(), letter.from);
  set_recipients(s, object, people);

  size_t next = 0;
  // Needs a path for each attachment, in the same order, so write_attachments() must have run
  // before. When the attachments were left out, both lists are empty and the array is reset to no
  // items, which removes those of an earlier letter.
  for (OB_OBJECT_BASE* item : new_items(s, object, message::attachmentfile, draft.paths.size())) {
    const mail::Attachment& attachment = letter.attachments[next];
    set_text(item, file::pathname, draft.paths[next]);
    set_text(item, file::filename, attachment.name);
    ob_set_field(item, file::filetype, node_enumerated(attachment.kind, ids::type::mailfiletype, s->typedef_group_id));
    ob_set_ulong_field(item, file::position, attachment.position);
    ++next;
  }
}

}  // namespace kx
