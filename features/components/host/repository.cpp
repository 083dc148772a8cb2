#include "features/components/host/repository.h"

#include <crypt.h>
#include <openssl/hmac.h>
#include <sys/random.h>

#include <algorithm>
#include <charconv>
#include <cstdlib>
#include <map>

#include "platform/file/whole_file.h"
#include "platform/settings/settings.h"
#include "platform/text/characters.h"
#include "platform/text/text.h"

namespace kx::components {
namespace {

namespace fs = std::filesystem;

// The lines that say something: neither comments nor empty ones.
std::vector<std::string_view> lines_of(std::string_view text) {
  std::vector<std::string_view> lines;
  size_t start = 0;
  while (start < text.size()) {
    const size_t end = std::min(text.find('\n', start), text.size());
    const std::string_view line = trimmed(text.substr(start, end - start));
    if (!line.empty() && line[0] != '#') lines.push_back(line);
    start = end + 1;
  }
  return lines;
}

// The parts of a list, without the empty ones.
std::vector<std::u16string> split(std::u16string_view text, char16_t separator) {
  std::vector<std::u16string> parts;
  size_t start = 0;
  while (start <= text.size()) {
    const size_t end = std::min(text.find(separator, start), text.size());
    if (end > start) parts.emplace_back(text.substr(start, end - start));
    start = end + 1;
  }
  return parts;
}

// Whether the name is a path below some folder: no part is empty or leads upwards, and nothing is hidden.
bool stays_below(std::u16string_view name) {
  if (name.empty() || name.size() > 200) return false;
  size_t start = 0;
  while (start <= name.size()) {
    const size_t end = std::min(name.find(u'/', start), name.size());
    if (end == start || name[start] == u'.') return false;
    start = end + 1;
  }
  return std::ranges::none_of(name, [](char16_t c) { return c < u' ' || c == u'\\' || c == u':'; });
}

}  // namespace

const std::u16string* ComponentSettings::property(std::u16string_view wanted) const {
  const std::u16string* found = nullptr;
  for (const auto& [name, value] : properties)
    if (same_name(name, wanted)) found = &value;
  return found;
}

fs::path Repository::path_of(std::u16string_view full_name) const {
  if (!stays_below(full_name)) return {};
  return folder_ / "Repository" / "Component" / to_utf8(full_name);
}

std::optional<ComponentSettings> Repository::read_file(std::u16string_view full_name) const {
  fs::path file = path_of(full_name);
  if (file.empty()) return {};
  file += ".props";
  const std::optional<std::string> text = read_whole_file(file);
  if (!text) return {};
  ComponentSettings settings{.full_name = std::u16string(full_name)};
  const size_t slash = full_name.rfind(u'/');
  settings.package = full_name.substr(0, slash);  // the whole name if there is no slash
  if (slash != full_name.npos) settings.name = full_name.substr(slash + 1);
  // The file may say something else, since the last value of a name counts.
  settings.properties = {{u"com.heltrix.tamrix.component.name", settings.full_name},
                         {u"com.heltrix.tamrix.component.type", u"kx"}};
  for (const std::string_view line : lines_of(*text)) {
    const size_t equals = line.find('=');
    if (equals == line.npos) continue;
    const std::string_view name = trimmed(line.substr(0, equals));
    const std::string_view value = trimmed(line.substr(equals + 1));
    settings.properties.emplace_back(to_utf16(name), to_utf16(value));
  }
  return settings;
}

// Everything that is needed to make an object must be there, or there is no component.
std::optional<ComponentSettings> Repository::load(std::u16string_view full_name, std::u16string& why) const {
  std::optional<ComponentSettings> settings = read_file(full_name);
  if (!settings) {
    why = u"there is no such component";
    return std::nullopt;
  }
  // Each setting that is read leaves this list, so what stays is unknown.
  std::map<std::u16string, std::u16string, NameLess> ours;
  for (const auto& [name, value] : settings->properties)
    if (same_name(std::u16string_view(name).substr(0, settings_prefix.size()), settings_prefix)) ours[name] = value;
  const auto take = [&](std::u16string_view name) {
    const auto found = ours.find(std::u16string(settings_prefix).append(name));
    return found == ours.end() ? std::u16string() : ours.extract(found).mapped();
  };
  settings->application = take(u"appname");
  settings->class_name = take(u"class");
  settings->machine_code = same_name(take(u"machinecode"), u"true");
  settings->live_edit = same_name(take(u"live_edit"), u"true");
  settings->debug = same_name(take(u"debug"), u"true");
  const std::u16string transaction = take(u"transaction");
  const std::optional<bool> transactional = yes_or_no(transaction.empty() ? u"no" : transaction);
  if (!transactional) {
    why = u"transaction=" + transaction + u" is neither yes nor no";
    return std::nullopt;
  }
  settings->transactional = *transactional;
  int version = -1;  // that is the setting `cookie`; -1: there is none
  const std::string cookie = to_utf8(take(u"cookie"));
  std::from_chars(cookie.data(), cookie.data() + cookie.size(), version);

  // A "$" stands for the folder of the component's version; all other libraries lie where the settings say.
  for (std::u16string library : split(take(u"librarylist"), u';')) {
    std::ranges::replace(library, u'\\', u'/');
    if (version >= 0 && library[0] == u'$') {
      library.erase(0, 1);
      if (!stays_below(library)) {
        why = u"a library's name leads out of the repository";
        return std::nullopt;
      }
      library = to_utf16((path_of(full_name) / ("C" + std::to_string(version)) / to_utf8(library)).string());
    }
    std::error_code missing;
    if (!fs::is_regular_file(to_utf8(library), missing)) {
      why = u"there is no library " + library;
      return std::nullopt;
    }
    settings->libraries.push_back(std::move(library));
  }
  for (const auto& [name, value] : ours) settings->unknown.push_back(name);
  if (settings->application.empty() || settings->class_name.empty() || settings->libraries.empty()) {
    why = u"appname, class or librarylist is missing";
    return std::nullopt;
  }
  return settings;
}

bool Repository::has_users() const { return !lines_of(read_whole_file(folder_ / "users").value_or("")).empty(); }

std::optional<Repository::Entry> Repository::find(std::string_view name) const {
  const std::string text = read_whole_file(folder_ / "users").value_or("");
  for (const std::string_view line : lines_of(text)) {
    // name:hash:roles, of which the last part may be missing
    const size_t first = line.find(':');
    if (first == line.npos || trimmed(line.substr(0, first)) != name) continue;
    const size_t second = std::min(line.find(':', first + 1), line.size());
    const std::string_view hash = trimmed(line.substr(first + 1, second - first - 1));
    if (hash.size() < 10) continue;  // "*", "!", or a hash of no use
    Entry found{{to_utf16(name), {}}, std::string(hash)};
    const std::string_view roles = second < line.size() ? line.substr(second + 1) : std::string_view();
    for (const std::u16string& role : split(to_utf16(roles), u',')) found.user.roles.emplace_back(trimmed(role));
    return found;
  }
  return {};
}

// A mark by which a password is known again without being stored. It tells nothing about the password to whoever
// doesn't know the secret that this process has made for itself.
static std::string mark_of(const std::string& hash, const std::string& password) {
  static const std::string secret = [] {
    std::string bytes(32, '\0');
    if (getentropy(bytes.data(), bytes.size()) != 0) std::abort();
    return bytes;
  }();
  const std::string text = hash + '\0' + password;
  std::string mark(EVP_MAX_MD_SIZE, '\0');
  unsigned size = 0;
  HMAC(EVP_sha256(), secret.data(), int(secret.size()), reinterpret_cast<const uint8_t*>(text.data()), text.size(),
       reinterpret_cast<uint8_t*>(mark.data()), &size);
  return mark.substr(0, size);
}

// The mark is made of the hash, too, so a password that has been changed isn't recognised any more.
std::optional<User> Repository::recognise(std::string_view name, const std::string& password) const {
  const std::optional<Entry> entry = find(name);
  const std::string mark = mark_of(entry ? entry->hash : "", password);
  const std::lock_guard lock(mutex_);
  if (!entry || !known_marks_.contains(mark)) return {};
  return entry->user;
}

std::optional<User> Repository::login(std::string_view name, const std::string& password) const {
  const std::optional<Entry> entry = find(name);
  // For an unknown name the password is hashed all the same, so that this takes as long. "$6$" is the kind of hash that
  // `openssl passwd -6` makes; after it stands only a salt.
  const std::string hash = entry ? entry->hash : "$6$x7rBv0wTgq2k$";
  // Good hashes take memory and time, and anybody can ask for one, so only one is made at a time.
  static std::mutex one_at_a_time;
  const std::lock_guard lock(one_at_a_time);
  static crypt_data work;
  const char* const made = crypt_rn(password.c_str(), hash.c_str(), &work, sizeof work);
  if (!entry || !made) return {};

  // All characters are compared, so that the time doesn't tell how many are right.
  const std::string_view got = made;
  unsigned difference = got.size() != hash.size();
  for (size_t i = 0; i < std::min(got.size(), hash.size()); ++i) difference |= unsigned(got[i] ^ hash[i]);
  if (difference) return {};
  const std::lock_guard list(mutex_);
  known_marks_.insert(mark_of(hash, password));
  return entry->user;
}

}  // namespace kx::components
