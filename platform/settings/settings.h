// Settings: INI files and the registry. Several programs may change them at once; no change is lost, and each change is
// written to the file completely or not at all.
#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <map>
#include <mutex>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/file/descriptor.h"
#include "platform/text/text.h"

namespace kx {

// What a setting says that is on or off: yes, y, true, t, on and 1, or no, n, false, f, off and 0, in any case. Nothing
// for any other text.
std::optional<bool> yes_or_no(std::u16string_view word);

// ---- ini.cpp. Sections and keys of INI files are found without regard to case. Of several with the same name, the
// first one counts.

// The text of a file with settings: in UTF-16 with a mark, in UTF-8, or else in the user's code page or a western one.
std::u16string settings_text(std::string_view bytes);
// Nothing when the file, the section or the key is missing. One pair of quotes around the value is dropped.
std::optional<std::u16string> ini_get(const std::string& path, std::u16string_view section, std::u16string_view key);
// The number at the beginning of the value, 0 when there is none; `missing` when there is no such key.
int32_t ini_get_int(const std::string& path, std::u16string_view section, std::u16string_view key, int32_t missing);
// All keys of a section with their values, in their order.
std::vector<std::pair<std::u16string, std::u16string>> ini_section(const std::string& path,
                                                                   std::u16string_view section);
// Changes or adds one line and keeps the rest, its encoding and its line ends. False when there is no such file, it
// can't be written, or the value couldn't be read again, such as a value with a line end in it.
bool ini_set(const std::string& path, std::u16string_view section, std::u16string_view key, std::u16string_view value);

// ---- registry.cpp. The registry, in which applications keep settings: a tree of keys with named values, in one file
// of the user.

enum class RegistryType : uint32_t { string = 1, expand_string, binary, number, number_big_endian, link, multi_string };

struct RegistryValue {
  RegistryType type = RegistryType::string;
  std::string bytes;  // as they were set; texts in UTF-16 with their NUL
};

RegistryValue registry_value(std::u16string_view text);    // of type `string`
std::u16string registry_text(const RegistryValue& value);  // the text of such a value, without the NUL

// A key path is a root name (HKEY_CLASSES_ROOT, HKEY_CURRENT_USER, HKEY_LOCAL_MACHINE ...), then a backslash and the
// key's own path. A root name may be shortened. Functions answer false or nothing for a path without a root, a missing
// key or value, and a file that can't be read or written.
class Registry {
 public:
  explicit Registry(const std::string& path);

  bool has_key(std::u16string_view key);
  std::optional<RegistryValue> get(std::u16string_view key, std::u16string_view name);  // name "": the default value
  // The names of the keys right below a key, and the names of its own values.
  std::optional<std::vector<std::u16string>> keys(std::u16string_view key);
  std::optional<std::vector<std::u16string>> values(std::u16string_view key);

  bool set(std::u16string_view key, std::u16string_view name, const RegistryValue& value);  // creates the key
  bool remove_value(std::u16string_view key, std::u16string_view name);
  bool remove_key(std::u16string_view key);  // not a root, nor a key with keys below it
  bool import(std::u16string_view text);     // the lines of a registration file ("REGEDIT4")

 private:
  using Values = std::map<std::u16string, RegistryValue, NameLess>;
  using Keys = std::map<std::u16string, Values, NameLess>;  // by whole path; every key above a key is there too

  const Keys* read();                              // what is in the file now; null when it can't be read
  bool load(FileDescriptor file, bool is_locked);  // brings keys_ up to date

  // Writes what `edit` makes of the keys.
  bool change(const std::function<bool(Keys&)>& edit);

  const std::string path_;
  std::mutex mutex_;  // guards what follows
  // The file that keys_ was read from. Every change puts a new file in its place, and load() notices that by the new
  // file's inode number. The old file stays open here, so that no new file can get its number.
  FileDescriptor file_;
  int64_t changed_ = 0;  // when that file had changed last, in nanoseconds since 1970
  Keys keys_;
};

// The user's registry: the file $KX_REGISTRY, else "registry" in the folder "kx" of the user's configuration.
Registry& registry();

// The INI file with settings of the runtime itself, such as formats and mail accounts: $KX_SETTINGS, else
// "settings.ini" in the same folder "kx". get_setting() reads it, and answers `missing` if the key isn't there.
std::string settings_path();
std::u16string get_setting(std::u16string_view section, std::u16string_view key, std::u16string_view missing);

}  // namespace kx
