// The address book, which is a section of the settings file, and the person's own mail program.
#include <algorithm>
#include <filesystem>

#include "features/mail/mail.h"
#include "platform/file/paths.h"
#include "platform/file/shared_file.h"
#include "platform/settings/settings.h"
#include "platform/text/characters.h"
#include "runtime/events/desktop_services.h"
#include "runtime/sysfuncs/process.h"

namespace kx {
namespace {

constexpr std::u16string_view book_section = u"mail addresses";

std::string without_quotes(std::string_view text) { return std::string(trimmed(text, " \"")); }

}  // namespace

std::optional<mail::Recipient> parse_recipient(std::string_view text) {
  mail::Recipient who{.address = without_quotes(text)};
  const size_t open = who.address.rfind('<');
  if (open != text.npos && who.address.ends_with('>')) {
    who.name = without_quotes(who.address.substr(0, open));
    who.address.pop_back();  // only the text between the brackets is kept
    who.address.erase(0, open + 1);
  }
  if (who.name.empty()) who.name = who.address;
  if (!mail::is_address(who.address)) return std::nullopt;
  return who;
}

std::vector<mail::Recipient> address_book() {
  std::vector<mail::Recipient> book;
  for (const auto& [name, address] : ini_section(settings_path(), book_section))
    book.push_back({.name = to_utf8(name), .address = to_utf8(address)});
  return book;
}

// Each entry is a line "name=address" of the settings file, so a name can't have characters with a special meaning in
// that file.
bool set_in_address_book(const mail::Recipient& who) {
  const bool can_be_key = !who.name.empty() && who.name.find_first_of("=[;\r\n") == who.name.npos;
  if (!can_be_key || !mail::is_address(who.address)) return false;
  return ini_set(settings_path(), book_section, to_utf16(who.name), to_utf16(who.address));
}

std::vector<mail::Recipient> resolve_name(std::string_view name) {
  if (const std::optional<mail::Recipient> given = parse_recipient(name)) return {*given};
  const std::u16string wanted = to_utf16(without_quotes(name));
  std::vector<mail::Recipient> found;
  for (const mail::Recipient& entry : address_book()) {
    const std::u16string known = to_utf16(entry.name);
    if (same_name(known, wanted)) return {entry};
    if (!wanted.empty() && same_name(known.substr(0, wanted.size()), wanted)) found.push_back(entry);
  }
  return found;
}

// Whether the environment names a display, X11 or Wayland: without one there is no desktop with a mail program.
static bool names_display() { return std::getenv("DISPLAY") || std::getenv("WAYLAND_DISPLAY"); }

int32_t FN_MailIsAvailable(uint32_t) { return names_display() && find_file(u"xdg-email"); }

// The command xdg-email opens the mail program that the person has chosen for the desktop.
bool compose_on_desktop(const MailDraft& draft) {
  std::vector<std::string> words = {"xdg-email", "--utf8"};
  const auto add = [&](const char* option, const std::string& value) {
    if (!value.empty()) words.insert(words.end(), {option, value});
  };
  add("--subject", draft.letter.subject);
  add("--body", draft.letter.text);
  for (const std::string& path : draft.paths) add("--attach", std::filesystem::absolute(path));
  for (const mail::Recipient& who : draft.letter.recipients) {
    const bool looks_like_option = who.address.starts_with('-');
    if (!mail::is_address(who.address) || looks_like_option) continue;
    switch (who.kind) {
      case mail::Recipient::to: words.push_back(who.address); break;
      case mail::Recipient::cc: add("--cc", who.address); break;
      case mail::Recipient::bcc: add("--bcc", who.address); break;
      case mail::Recipient::originator: break;
    }
  }
  const bool is_empty_letter = words.size() == 2;  // only the command and its first option
  if (is_empty_letter) words.push_back("mailto:");

  if (!names_display()) return false;
  return start_program(std::move(words));
}

MailDialogs* mail_dialogs(ObThis* s) {
  DesktopServices* const desktop = desktop_in_use(s);
  if (!desktop || !desktop->has_display()) return nullptr;
  void* const entry = feature_symbol(s, u"libkxmail_dialogs.so", "kx_mail_dialogs");
  if (!entry) return nullptr;
  return reinterpret_cast<MailDialogs* (*)()>(entry)();
}

}  // namespace kx
