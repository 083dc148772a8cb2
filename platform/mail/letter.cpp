// Turns letters into MIME and back, with GMime.
#include <gio/gio.h>
#include <gmime/gmime.h>

#include <algorithm>
#include <charconv>
#include <mutex>
#include <span>

#include "platform/mail/encoded_words.h"
#include "platform/mail/mail.h"

namespace kx::mail {
namespace {

constexpr char type_header[] = "X-Message-Type";
constexpr char receipt_header[] = "Disposition-Notification-To";

// The names under which the `kind` and `position` of an attachment travel with it. read_letter finds them again.
constexpr char kind_parameter[] = "x-kind";
constexpr char position_parameter[] = "x-position";

// The headers that name recipients.
constexpr std::pair<Recipient::Kind, GMimeAddressType> lists[] = {{Recipient::to, GMIME_ADDRESS_TYPE_TO},
                                                                  {Recipient::cc, GMIME_ADDRESS_TYPE_CC},
                                                                  {Recipient::bcc, GMIME_ADDRESS_TYPE_BCC}};

// Holds an object of GMime until the end of the block.
template <class T>
auto held(T* object) {
  return std::unique_ptr<T, void (*)(void*)>(object, g_object_unref);
}

std::string text_of(const char* text) { return text ? text : ""; }
// For texts that GMime leaves to us to free.
std::string taken(char* text) { return text_of(std::unique_ptr<char, void (*)(void*)>(text, g_free).get()); }

void start_gmime() {
  static std::once_flag started;
  std::call_once(started, g_mime_init);
}

bool is_control(char c) { return uint8_t(c) < ' ' || c == 0x7F; }

// A text for a header. With a line break in it, whatever follows the break would be read as another header.
std::string one_line(std::string text) {
  std::ranges::replace_if(text, is_control, ' ');
  return text;
}

std::string bytes_in(GMimeStream* memory) {
  const GByteArray* bytes = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(memory));
  return {bytes->data, bytes->data + bytes->len};
}

// ---- Writing

// The type of the file is guessed. A file that is itself a letter travels as plain bytes: otherwise mail programs would
// take it for a part of this letter.
auto attachment_part(const Attachment& file) {
  const auto* bytes = reinterpret_cast<const guchar*>(file.bytes.data());
  const std::string guess = taken(g_content_type_guess(file.name.c_str(), bytes, file.bytes.size(), nullptr));
  const size_t slash = guess.find('/');
  const bool is_message = guess.starts_with("message/") || guess.starts_with("multipart/");
  const bool has_type = slash != guess.npos && !is_message;
  GMimePart* made = nullptr;
  if (has_type) made = g_mime_part_new_with_type(guess.substr(0, slash).c_str(), guess.c_str() + slash + 1);
  else made = g_mime_part_new();
  auto part = held(made);
  const auto stream = held(g_mime_stream_mem_new_with_buffer(file.bytes.data(), file.bytes.size()));
  const auto content = held(g_mime_data_wrapper_new_with_stream(stream.get(), GMIME_CONTENT_ENCODING_DEFAULT));
  g_mime_part_set_content(part.get(), content.get());
  g_mime_part_set_content_encoding(part.get(), GMIME_CONTENT_ENCODING_BASE64);
  g_mime_part_set_filename(part.get(), one_line(file.name).c_str());
  const auto note = [&](const char* name, uint32_t value) {
    g_mime_object_set_content_disposition_parameter(GMIME_OBJECT(part.get()), name, std::to_string(value).c_str());
  };
  if (file.kind != Attachment::file) note(kind_parameter, file.kind);
  if (file.position != Attachment::nowhere) note(position_parameter, file.position);
  return part;
}

void set_body(GMimeMessage* message, const Letter& letter) {
  const auto text = held(g_mime_text_part_new());
  const auto stream = held(g_mime_stream_mem_new_with_buffer(letter.text.data(), letter.text.size()));
  const auto content = held(g_mime_data_wrapper_new_with_stream(stream.get(), GMIME_CONTENT_ENCODING_DEFAULT));
  g_mime_part_set_content(GMIME_PART(text.get()), content.get());
  g_mime_text_part_set_charset(text.get(), "utf-8");
  g_mime_part_set_content_encoding(GMIME_PART(text.get()), GMIME_CONTENT_ENCODING_QUOTEDPRINTABLE);
  if (letter.attachments.empty()) return g_mime_message_set_mime_part(message, GMIME_OBJECT(text.get()));
  const auto all = held(g_mime_multipart_new());
  g_mime_multipart_add(all.get(), GMIME_OBJECT(text.get()));
  for (const Attachment& file : letter.attachments)
    g_mime_multipart_add(all.get(), GMIME_OBJECT(attachment_part(file).get()));
  g_mime_message_set_mime_part(message, GMIME_OBJECT(all.get()));
}

// ---- Reading

// GMime reads a header again when it gets a new text.
void mend_headers(GMimeObject* object) {
  GMimeHeaderList* const headers = g_mime_object_get_header_list(object);
  for (int i = 0; i < g_mime_header_list_get_count(headers); ++i) {
    GMimeHeader* const header = g_mime_header_list_get_header_at(headers, i);
    std::string written = text_of(g_mime_header_get_raw_value(header));
    written.resize(written.find_last_not_of("\r\n") + 1);
    const std::string mended = with_joined_words(written);
    if (mended != written) g_mime_header_set_raw_value(header, mended.c_str());
  }
}

// Whether a line begins a header that names people. Blanks may stand before its colon, but no other words.
bool names_people(std::string_view line) {
  constexpr std::string_view names[] = {"From", "Sender", "Reply-To", "To", "Cc", "Bcc"};
  const size_t colon = line.find(':');
  if (colon == line.npos) return false;
  std::string_view name = line.substr(0, colon);
  name = name.substr(0, name.find_last_not_of(" \t") + 1);
  return std::ranges::any_of(names, [name](std::string_view known) {
    return known.size() == name.size() && g_ascii_strncasecmp(known.data(), name.data(), name.size()) == 0;
  });
}

// In such a header, a colon begins a group of people. GMime calls itself for each group within a group, so a letter
// with very many of them would use up the stack. Here they become blanks, from a number on that no real letter has.
void limit_groups(std::span<char> letter) {
  constexpr size_t most_colons = 1000;
  bool is_counted = false;
  size_t colons = 0;
  while (!letter.empty()) {
    const std::string_view rest(letter.data(), letter.size());
    const std::string_view line = rest.substr(0, rest.find('\n'));
    const bool is_continued = line.starts_with(' ') || line.starts_with('\t');  // the header before goes on
    if (!is_continued) {
      is_counted = names_people(line);
      colons = 0;
    }
    if (is_counted) {
      for (char& c : letter.first(line.size())) {
        if (c == ':') ++colons;
        if (c == ':' && colons > most_colons) c = ' ';
      }
    }
    letter = letter.subspan(std::min(letter.size(), line.size() + 1));
  }
}

// Adds the people of a list. A group stands for its members; an empty group stands for a name without an address.
void add_people(InternetAddressList* list, Recipient::Kind kind, std::vector<Recipient>& people) {
  for (int i = 0; list && i < internet_address_list_length(list); ++i) {
    InternetAddress* one = internet_address_list_get_address(list, i);
    if (INTERNET_ADDRESS_IS_GROUP(one)) {
      InternetAddressList* const members = internet_address_group_get_members(INTERNET_ADDRESS_GROUP(one));
      add_people(members, kind, people);
      if (!internet_address_list_length(members)) people.push_back({kind, text_of(internet_address_get_name(one)), ""});
      continue;
    }
    const std::string address = text_of(internet_address_mailbox_get_addr(INTERNET_ADDRESS_MAILBOX(one)));
    const std::string name = text_of(internet_address_get_name(one));
    people.push_back({kind, name.empty() ? address : name, address});
  }
}

// The sender has chosen this name, so it mustn't lead anywhere.
std::string bare_name(std::string name) {
  constexpr size_t longest = 200;
  name = one_line(name.substr(name.find_last_of("/\\") + 1));
  if (name.size() > longest) {  // keeps the end, which has the extension, from a whole character on
    const char* const last_part = &name[name.size() - longest];
    name.erase(0, size_t(g_utf8_find_next_char(last_part, nullptr) - name.data()));
  }
  if (name.find_first_not_of(". ") == name.npos) return "attachment";
  return name;
}

// In scripts, a line ends with a carriage return and a line feed.
std::string with_crlf(std::string_view text) {
  std::string result;
  for (const char c : text) {
    if (c == '\n' && !result.ends_with('\r')) result += '\r';
    result += c;
  }
  return result;
}

bool is_type(GMimeObject* part, const char* type, const char* subtype) {
  return g_mime_content_type_is_type(g_mime_object_get_content_type(part), type, subtype);
}

// Some senders name no character set, or the wrong one. Then GMime looks for a character set that fits the bytes.
std::string text_in(GMimeTextPart* part) {
  const std::string text = taken(g_mime_text_part_get_text(part));
  if (g_utf8_validate(text.c_str(), -1, nullptr)) return text;
  return taken(g_mime_utils_decode_8bit(nullptr, text.data(), text.size()));
}

struct Reading {
  Letter& letter;
  GMimeObject* around_text = nullptr;  // the part in which the letter's text was found
};

// A letter within the letter, as a file.
Attachment message_in(GMimeObject* part) {
  const auto memory = held(g_mime_stream_mem_new());
  GMimeMessage* const inner = g_mime_message_part_get_message(GMIME_MESSAGE_PART(part));
  if (inner) g_mime_object_write_to_stream(GMIME_OBJECT(inner), nullptr, memory.get());
  const std::string name = text_of(g_mime_object_get_content_disposition_parameter(part, "filename"));
  return {name.empty() ? "message.eml" : bare_name(name), bytes_in(memory.get())};
}

// An attachment, with the kind and position that `attachment_part` has noted if the letter is one of ours.
Attachment file_in(GMimeObject* part, const std::string& name) {
  const auto memory = held(g_mime_stream_mem_new());
  g_mime_data_wrapper_write_to_stream(g_mime_part_get_content(GMIME_PART(part)), memory.get());
  const auto noted = [&](const char* parameter, uint32_t missing) {
    const std::string value = text_of(g_mime_object_get_content_disposition_parameter(part, parameter));
    uint32_t number = missing;
    std::from_chars(value.data(), value.data() + value.size(), number);
    return number;
  };
  Attachment file{bare_name(name), bytes_in(memory.get())};
  if (name.empty() && is_type(part, "text", "html")) file.name = "message.html";
  const uint32_t kind = noted(kind_parameter, Attachment::file);
  if (kind <= Attachment::picture_of_ole) file.kind = Attachment::Kind(kind);  // a letter may say anything
  file.position = noted(position_parameter, Attachment::nowhere);
  return file;
}

// GMime calls this for each part of a letter; `target` is the Reading. The first plain text is the letter's text.
// Another form of that text, such as HTML, is left out if it follows, and everything else is a file.
void add_part(GMimeObject* parent, GMimeObject* part, void* target) {
  auto& [letter, around_text] = *static_cast<Reading*>(target);
  mend_headers(part);
  if (GMIME_IS_MESSAGE_PART(part)) {
    letter.attachments.push_back(message_in(part));
    return;
  }
  if (!GMIME_IS_PART(part) || !g_mime_part_get_content(GMIME_PART(part))) return;
  const std::string name = text_of(g_mime_part_get_filename(GMIME_PART(part)));
  const bool is_file = !name.empty() || g_mime_part_is_attachment(GMIME_PART(part));
  if (GMIME_IS_TEXT_PART(part) && !is_file) {
    if (letter.text.empty() && is_type(part, "text", "plain")) {
      letter.text = with_crlf(text_in(GMIME_TEXT_PART(part)));
      around_text = parent;
      return;
    }
    const bool is_other_form = parent == around_text && is_type(parent, "multipart", "alternative");
    if (!letter.text.empty() && is_other_form) return;
  }
  letter.attachments.push_back(file_in(part, name));
}

// The id of the first letter that this one refers to, or else its own.
std::string conversation_of(GMimeMessage* message) {
  for (const char* name : {"References", "In-Reply-To"}) {
    const std::string ids = text_of(g_mime_object_get_header(GMIME_OBJECT(message), name));
    const size_t begin = ids.find('<');
    const size_t end = ids.find('>', begin);
    if (end != ids.npos) return ids.substr(begin + 1, end - begin - 1);
  }
  return text_of(g_mime_message_get_message_id(message));
}

}  // namespace

bool is_address(std::string_view text) {
  const size_t at = text.rfind('@');
  const bool has_both_sides = at != text.npos && at > 0 && at + 1 < text.size();
  if (!has_both_sides || text.find_first_of(" <>,;") != text.npos) return false;
  return std::ranges::none_of(text, is_control);
}

// The letter gets a new id and the present time.
std::string write_letter(const Letter& letter, bool kept) {
  start_gmime();
  const auto message = held(g_mime_message_new(true));
  const auto add = [&](GMimeAddressType list, const Recipient& who) {
    const std::string name = who.name == who.address ? "" : one_line(who.name);
    if (who.address.empty()) {  // an empty group is the form that mail has for a mere name
      const auto group = held(internet_address_group_new(name.c_str()));
      internet_address_list_add(g_mime_message_get_addresses(message.get(), list), group.get());
      return;
    }
    g_mime_message_add_mailbox(message.get(), list, name.c_str(), one_line(who.address).c_str());
  };
  const auto header = [&](const char* name, const std::string& value) {
    g_mime_object_set_header(GMIME_OBJECT(message.get()), name, one_line(value).c_str(), "utf-8");
  };
  add(GMIME_ADDRESS_TYPE_FROM, letter.from);
  for (const auto& [kind, list] : lists) {
    if (kind == Recipient::bcc && !kept) continue;
    for (const Recipient& who : letter.recipients)
      if (who.kind == kind) add(list, who);
  }
  g_mime_message_set_subject(message.get(), one_line(letter.subject).c_str(), "utf-8");
  GDateTime* now = g_date_time_new_now_local();
  g_mime_message_set_date(message.get(), now);
  g_date_time_unref(now);
  const std::string domain = letter.from.address.substr(letter.from.address.rfind('@') + 1);
  g_mime_message_set_message_id(message.get(), taken(g_mime_utils_generate_message_id(domain.c_str())).c_str());
  if (!letter.conversation.empty()) header("References", "<" + letter.conversation + ">");
  // The type stands in brackets, so that a search for it doesn't find longer words as well.
  if (!letter.type.empty()) header(type_header, "<" + letter.type + ">");
  if (letter.wants_receipt) header(receipt_header, letter.from.address);
  set_body(message.get(), letter);

  const auto memory = held(g_mime_stream_mem_new());
  GMimeFormatOptions* format = g_mime_format_options_new();
  g_mime_format_options_set_newline_format(format, GMIME_NEWLINE_FORMAT_DOS);
  g_mime_object_write_to_stream(GMIME_OBJECT(message.get()), format, memory.get());
  g_mime_format_options_free(format);
  return bytes_in(memory.get());
}

// Bytes that are no letter at all become the text of one.
Letter read_letter(std::string_view bytes) {
  start_gmime();
  Letter letter;
  const auto stream = held(g_mime_stream_mem_new_with_buffer(bytes.data(), bytes.size()));
  const GByteArray* const copy = g_mime_stream_mem_get_byte_array(GMIME_STREAM_MEM(stream.get()));
  limit_groups({reinterpret_cast<char*>(copy->data), copy->len});
  const auto parser = held(g_mime_parser_new_with_stream(stream.get()));
  const auto message = held(g_mime_parser_construct_message(parser.get(), nullptr));
  if (!message) {
    letter.text = bytes;
    return letter;
  }
  mend_headers(GMIME_OBJECT(message.get()));
  std::vector<Recipient> senders;
  add_people(g_mime_message_get_from(message.get()), Recipient::originator, senders);
  if (!senders.empty()) letter.from = senders[0];
  for (const auto& [kind, list] : lists)
    add_people(g_mime_message_get_addresses(message.get(), list), kind, letter.recipients);
  letter.subject = text_of(g_mime_message_get_subject(message.get()));
  letter.type = text_of(g_mime_object_get_header(GMIME_OBJECT(message.get()), type_header));
  if (letter.type.starts_with('<') && letter.type.ends_with('>'))
    letter.type = letter.type.substr(1, letter.type.size() - 2);
  letter.conversation = conversation_of(message.get());
  letter.wants_receipt = g_mime_object_get_header(GMIME_OBJECT(message.get()), receipt_header);
  Reading reading{letter};
  if (g_mime_message_get_mime_part(message.get())) g_mime_message_foreach(message.get(), add_part, &reading);
  return letter;
}

}  // namespace kx::mail
