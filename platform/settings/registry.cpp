// The registry's file has the form of registration files: "[key]", then lines "name"="text" or "name"=hex(TYPE):bytes,
// with @ for the default value, in UTF-8.
#include <fcntl.h>
#include <pwd.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <system_error>

#include "platform/file/safe_update.h"
#include "platform/file/shortage.h"
#include "platform/settings/settings.h"

namespace kx {
namespace {

constexpr std::u16string_view roots[] = {u"HKEY_CLASSES_ROOT", u"HKEY_LOCAL_MACHINE",    u"HKEY_USERS",
                                         u"HKEY_CURRENT_USER", u"HKEY_PERFORMANCE_DATA", u"HKEY_CURRENT_CONFIG",
                                         u"HKEY_DYN_DATA"};
constexpr std::string_view first_line = "REGEDIT4";

// Roots may be shortened: answers the first one whose name begins with `name`, or "" when there is none.
std::u16string_view FN_RegistryParseRoot(std::u16string_view name) {
  if (name.empty()) return {};
  for (const std::u16string_view root : roots)
    if (same_name(name, root.substr(0, name.size()))) return root;
  return {};
}

// A key's path as the registry keeps it: with the root's whole name and single backslashes. "" for a path without a
// root.
std::u16string whole_key(std::u16string_view key) {
  size_t at = std::min(key.find(u'\\'), key.size());
  std::u16string path(FN_RegistryParseRoot(key.substr(0, at)));
  if (path.empty()) return path;
  while (at < key.size()) {
    ++at;  // after the backslash
    const std::u16string_view part = key.substr(at, key.find(u'\\', at) - at);
    if (!part.empty()) path.append(u"\\").append(part);
    at += part.size();
  }
  return path;
}

bool is_root(std::u16string_view path) { return path.find(u'\\') == path.npos; }

// Whether a path belongs to a key below another. `start` is the path of that other key, with a backslash after it.
bool is_below(std::u16string_view path, std::u16string_view start) {
  return same_name(path.substr(0, start.size()), start);
}

// Whether a text can stand on one line of the file and comes back as it is.
bool is_plain(std::u16string_view text) {
  const bool has_control = std::ranges::any_of(text, [](char16_t c) { return c < u' '; });
  return !has_control && to_utf16(to_utf8(text)) == text;
}

std::string in_quotes(std::u16string_view text) {
  std::string out = "\"";
  for (const char c : to_utf8(text)) {
    if (c == '"' || c == '\\') out += '\\';
    out += c;
  }
  return out + '"';
}

std::optional<std::u16string> take_quoted(std::string_view& line) {
  if (!line.starts_with('"')) return std::nullopt;
  std::string text;
  for (size_t i = 1; i < line.size(); ++i) {
    if (line[i] == '"') {
      line.remove_prefix(i + 1);
      return to_utf16(text);
    }
    if (line[i] == '\\') ++i;
    if (i == line.size()) break;
    text += line[i];
  }
  return std::nullopt;
}

// The line of the file for a value: readable for texts, else as bytes, so that each value is read back exactly.
std::string value_line(const std::u16string& name, const RegistryValue& value) {
  std::string line = (name.empty() ? "@" : in_quotes(name)) + "=";
  const std::u16string text = registry_text(value);
  const bool is_text = value.type == RegistryType::string && registry_value(text).bytes == value.bytes;
  if (is_text && is_plain(text)) return line + in_quotes(text) + "\n";
  line += to_utf8(format_text(u"hex(%x):", value.type));
  for (size_t i = 0; i < value.bytes.size(); ++i) {
    char byte[4];  // a comma, two digits and the NUL
    std::snprintf(byte, sizeof byte, i ? ",%02x" : "%02x", uint8_t(value.bytes[i]));
    line += byte;
  }
  return line + "\n";
}

// Reads what stands after the = of a line: "text", dword:12ab, or hex(TYPE):12,ab ... Answers nothing for any other
// form.
std::optional<RegistryValue> parse_value(std::string_view text) {
  if (text.starts_with('"')) {
    const std::optional<std::u16string> string = take_quoted(text);
    if (!string || !text.empty()) return std::nullopt;
    return registry_value(*string);
  }
  const auto take_hex_number = [&](auto& result) {
    const auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), result, 16);
    text.remove_prefix(size_t(end - text.data()));
    return error == std::errc();
  };
  if (text.starts_with("dword:")) {
    text.remove_prefix(std::strlen("dword:"));
    uint32_t word;
    if (!take_hex_number(word) || !text.empty()) return std::nullopt;
    return RegistryValue{RegistryType::number, std::string(reinterpret_cast<const char*>(&word), sizeof word)};
  }
  if (!text.starts_with("hex")) return std::nullopt;
  text.remove_prefix(std::strlen("hex"));
  auto type = uint32_t(RegistryType::binary);  // unless the line names one
  if (text.starts_with('(')) {
    text.remove_prefix(1);
    if (!take_hex_number(type) || !text.starts_with(')')) return std::nullopt;
    text.remove_prefix(1);
  }
  RegistryValue value{.type = RegistryType(type)};
  char before = ':';  // what stands in front of the next byte
  while (text.starts_with(before)) {
    text.remove_prefix(1);
    if (text.empty()) break;  // a value may have no bytes
    uint8_t byte;
    if (!take_hex_number(byte)) return std::nullopt;
    value.bytes += char(byte);
    before = ',';
  }
  if (!text.empty()) return std::nullopt;
  return value;
}

using Values = std::map<std::u16string, RegistryValue, NameLess>;
using Keys = std::map<std::u16string, Values, NameLess>;

// The values of a key. If need be, the key is made, with every key above it: the map makes each key that it is asked
// for.
Values& make_key(Keys& keys, const std::u16string& path) {
  for (size_t at = path.find(u'\\'); at != path.npos; at = path.find(u'\\', at + 1)) keys[path.substr(0, at)];
  return keys[path];
}

Keys only_roots() {
  Keys keys;
  for (const std::u16string_view root : roots) keys[std::u16string(root)];
  return keys;
}

// Takes a line off the front of the text, and answers it without the blanks and control characters at its end.
std::string_view take_line(std::string_view& text) {
  std::string_view line = text.substr(0, text.find('\n'));
  text.remove_prefix(std::min(line.size() + 1, text.size()));
  while (!line.empty() && uint8_t(line.back()) <= ' ') line.remove_suffix(1);
  return line;
}

// Adds the keys and values of a registration file's text to `keys`. Answers the number of the first line that makes no
// sense; 0 when all do.
int parse_keys(std::string_view text, Keys& keys) {
  Values* values = nullptr;  // of the key that was named last
  int number = 0;            // of the line
  while (!text.empty()) {
    std::string_view line = take_line(text);
    ++number;
    const bool is_title = number == 1 && line == first_line;
    if (line.empty() || line[0] == ';' || is_title) continue;
    if (line[0] == '[' && line.back() == ']') {
      const std::u16string path = whole_key(to_utf16(line.substr(1, line.size() - 2)));
      if (path.empty()) return number;
      values = &make_key(keys, path);
      continue;
    }
    std::optional<std::u16string> name = u"";  // the name of the default value
    if (line[0] == '@') line.remove_prefix(1);
    else name = take_quoted(line);
    if (!values || !name || !line.starts_with('=')) return number;
    std::string value_text(line.substr(1));
    // A backslash at the end says that the bytes go on in the next line.
    while (value_text.starts_with("hex") && value_text.ends_with('\\') && !text.empty()) {
      line = take_line(text);
      ++number;
      value_text.pop_back();
      value_text += line.substr(std::min(line.find_first_not_of(" \t"), line.size()));
    }
    std::optional<RegistryValue> value = parse_value(value_text);
    if (!value) return number;
    (*values)[*name] = std::move(*value);
  }
  return 0;
}

// The home folder that the system has on record for the user, for services, which run without HOME.
std::string home_on_record() {
  passwd entry;
  std::vector<char> texts(1024);
  const auto look = [&] {
    passwd* found = nullptr;
    errno = ::getpwuid_r(::getuid(), &entry, texts.data(), texts.size(), &found);
    return found;
  };
  // This opens a file.
  const passwd* user = despite_shortage(look);
  while (!user && errno == ERANGE) {
    texts.resize(texts.size() * 2);
    user = despite_shortage(look);
  }
  return user ? user->pw_dir : "";
}

std::string config_folder() {
  const char* const config = std::getenv("XDG_CONFIG_HOME");
  if (config && *config) return config;
  const char* const home = std::getenv("HOME");
  return (home ? std::string(home) : home_on_record()) + "/.config";
}

// The path in an environment variable, or else the path of the file `name` in the user's configuration.
std::string config_path(const char* variable, const char* name) {
  const char* const path = std::getenv(variable);
  if (path && *path) return path;
  return config_folder() + "/kx/" + name;
}

}  // namespace

RegistryValue registry_value(std::u16string_view text) {
  std::string bytes(text.size() * 2 + 2, 0);
  std::memcpy(bytes.data(), text.data(), text.size() * 2);
  return {RegistryType::string, std::move(bytes)};
}

std::u16string registry_text(const RegistryValue& value) {
  std::u16string text(value.bytes.size() / 2, 0);
  std::memcpy(text.data(), value.bytes.data(), text.size() * 2);
  if (text.ends_with(u'\0')) text.pop_back();
  return text;
}

Registry::Registry(const std::string& path) : path_(path) {}

// The file is read only if it has changed since the last time, or is another file. False when it can't be read.
bool Registry::load(FileDescriptor file, bool is_locked) {
  struct stat now;
  struct stat old;
  if (::fstat(file.get(), &now) != 0) return false;
  const int64_t changed = int64_t(now.st_mtim.tv_sec) * 1'000'000'000 + now.st_mtim.tv_nsec;
  const bool has_old = file_ && ::fstat(file_.get(), &old) == 0;
  const bool is_same_file = has_old && old.st_ino == now.st_ino && old.st_dev == now.st_dev;
  if (is_same_file && changed == changed_) return true;
  const std::string text = is_locked ? read_all(file.get()) : read_settled(file.get());
  Keys keys = only_roots();
  const int wrong_line = parse_keys(text, keys);
  if (wrong_line > 0) {
    std::fprintf(stderr, "%s:%d: this line of the registry makes no sense; correct or remove it\n", path_.c_str(),
                 wrong_line);
    return false;
  }
  keys_ = std::move(keys);
  file_ = std::move(file);
  changed_ = changed;
  return true;
}

// If there is no file, nobody has written to the registry yet, and it has only its roots.
const Registry::Keys* Registry::read() {
  try {
    if (load(open_file(path_, O_RDONLY), /*is_locked=*/false)) return &keys_;
    return nullptr;
  } catch (const std::system_error& error) {
    static const Keys unwritten = only_roots();
    if (error.code() == std::errc::no_such_file_or_directory) return &unwritten;
    return nullptr;
  }
}

// Nothing is written if `edit` answers false. The file is locked from reading to writing, so that no other program's
// change is lost.
bool Registry::change(const std::function<bool(Keys&)>& edit) {
  const std::lock_guard lock(mutex_);
  try {
    const std::filesystem::path folder = std::filesystem::path(path_).parent_path();
    if (!folder.empty()) std::filesystem::create_directories(folder);
    const FileDescriptor file = open_locked(path_, O_RDWR | O_CREAT);
    // load() keeps the file open that it is given, and with `file` it would keep the lock, too. So the file is opened
    // once more.
    if (!load(open_file(path_, O_RDONLY), /*is_locked=*/true)) return false;
    Keys keys = keys_;
    if (!edit(keys)) return false;
    std::string text(first_line);
    text += '\n';
    for (const auto& [key, values] : keys) {
      if (is_root(key) && values.empty()) continue;
      text += "\n[" + to_utf8(key) + "]\n";
      for (const auto& [name, value] : values) text += value_line(name, value);
    }
    FileReplacement draft(path_, file.get());  // refuses a device, such as /dev/null, and leaves it alone
    // A new registry is for its user's eyes alone, since applications keep passwords here.
    if (file_size(file.get()) == 0) ::fchmod(draft.fd(), 0600);
    draft.commit(text);
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

bool Registry::has_key(std::u16string_view key) {
  const std::lock_guard lock(mutex_);
  const Keys* keys = read();
  return keys && keys->contains(whole_key(key));
}

std::optional<RegistryValue> Registry::get(std::u16string_view key, std::u16string_view name) {
  const std::lock_guard lock(mutex_);
  const Keys* keys = read();
  if (!keys) return std::nullopt;
  const auto found = keys->find(whole_key(key));
  if (found == keys->end()) return std::nullopt;
  const auto value = found->second.find(name);
  if (value == found->second.end()) return std::nullopt;
  return value->second;
}

std::optional<std::vector<std::u16string>> Registry::keys(std::u16string_view key) {
  const std::lock_guard lock(mutex_);
  const Keys* keys = read();
  const std::u16string path = whole_key(key);
  const std::u16string start = path + u"\\";
  if (!keys || !keys->contains(path)) return std::nullopt;
  std::vector<std::u16string> names;
  // In the map, all keys below this key follow each other. Keys with a further backslash lie deeper.
  for (auto at = keys->lower_bound(start); at != keys->end(); ++at) {
    if (!is_below(at->first, start)) break;
    const bool is_child = at->first.find(u'\\', start.size()) == at->first.npos;
    if (is_child) names.push_back(at->first.substr(start.size()));
  }
  return names;
}

std::optional<std::vector<std::u16string>> Registry::values(std::u16string_view key) {
  const std::lock_guard lock(mutex_);
  const Keys* keys = read();
  if (!keys) return std::nullopt;
  const auto found = keys->find(whole_key(key));
  if (found == keys->end()) return std::nullopt;
  std::vector<std::u16string> names;
  for (const auto& [name, value] : found->second) names.push_back(name);
  return names;
}

bool Registry::set(std::u16string_view key, std::u16string_view name, const RegistryValue& value) {
  const std::u16string path = whole_key(key);
  const bool known_type = value.type >= RegistryType::string && value.type <= RegistryType::multi_string;
  if (path.empty() || !is_plain(path) || !is_plain(name) || !known_type) return false;
  return change([&](Keys& keys) {
    make_key(keys, path)[std::u16string(name)] = value;
    return true;
  });
}

bool Registry::remove_value(std::u16string_view key, std::u16string_view name) {
  return change([&](Keys& keys) {
    const auto found = keys.find(whole_key(key));
    return found != keys.end() && found->second.erase(std::u16string(name)) > 0;
  });
}

bool Registry::remove_key(std::u16string_view key) {
  const std::u16string path = whole_key(key);
  if (path.empty() || is_root(path)) return false;
  return change([&](Keys& keys) {
    const auto found = keys.find(path);
    if (found == keys.end()) return false;
    const std::u16string start = path + u"\\";
    const auto below = keys.lower_bound(start);
    if (below != keys.end() && is_below(below->first, start)) return false;
    keys.erase(found);
    return true;
  });
}

bool Registry::import(std::u16string_view text) {
  return change([&](Keys& keys) { return parse_keys(to_utf8(text), keys) == 0; });
}

Registry& registry() {
  static Registry the_registry(config_path("KX_REGISTRY", "registry"));
  return the_registry;
}

std::string settings_path() { return config_path("KX_SETTINGS", "settings.ini"); }

std::u16string get_setting(std::u16string_view section, std::u16string_view key, std::u16string_view missing) {
  return ini_get(settings_path(), section, key).value_or(std::u16string(missing));
}

}  // namespace kx
