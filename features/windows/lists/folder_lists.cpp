// dirlist and dirselect: the files of a folder as the items of a list box or drop-down list.
#include <fnmatch.h>
#include <unistd.h>

#include <filesystem>

#include "features/windows/lists/lists.h"
#include "features/windows/method.h"
#include "platform/file/shared_file.h"
#include "runtime/typedef/ids/statictext.h"

namespace kx {
namespace {

namespace fs = std::filesystem;

// The kinds of files that dirlist lists; a script adds the numbers up. Ordinary files are always listed, unless `only`
// is set. The missing numbers stand for system files and drives, which don't exist on this system.
enum Kind : uint16_t { read_only = 1, hidden = 2, folders = 16, ordinary = 32, only = 0x8000 };

// Whether a name fits a pattern, in which only "*" and "?" are wild. A name without a dot fits "*.*", too.
bool fits(const std::string& name, const std::string& wanted) {
  std::string pattern;
  for (const char c : wanted) {
    if (c == '[') pattern += "[[]";  // a single "[" would begin a set of characters
    else pattern += c;
  }
  const auto matches = [&](const std::string& text) {
    return fnmatch(pattern.c_str(), text.c_str(), FNM_CASEFOLD) == 0;
  };
  if (matches(name)) return true;
  return name.find('.') == name.npos && matches(name + '.');
}

// For files, not for folders.
bool is_wanted(const fs::directory_entry& file, uint16_t kinds) {
  if (!(kinds & only) || kinds & ordinary) return true;
  const bool is_hidden = file.path().filename().native()[0] == '.';
  if (kinds & hidden && is_hidden) return true;
  return kinds & read_only && access(file.path().c_str(), W_OK) != 0;
}

// `spec` is a folder, a pattern such as "*.txt", or both. Lists the files that fit, then the folders, as "[name]". The
// folder becomes the process's current folder, so that a script can open a chosen file by its name alone. Nothing when
// there is no such folder.
std::optional<std::vector<std::u16string>> list_folder(Text spec, uint16_t kinds) {
  constexpr size_t longest = 259;  // characters
  if (spec.size() > longest) return {};
  // What follows the last separator is a pattern if it has wild characters, else it is a part of the folder.
  const size_t cut = spec.find_last_of(u"/\\:") + 1;  // without a separator this is npos + 1, which is 0
  const bool wild = spec.find_first_of(u"*?", cut) != spec.npos;
  const Text folder = wild ? spec.substr(0, cut) : spec;
  const std::optional<std::string> path = full_path(folder.empty() ? u"." : folder);
  if (!path) return {};
  std::error_code failed;
  fs::directory_iterator entry(*path, failed);
  if (failed || chdir(path->c_str()) != 0) return {};

  const std::string pattern = wild ? to_utf8(spec.substr(cut)) : "*";
  std::vector<std::u16string> files;
  std::vector<std::u16string> inner;
  const bool has_parent = fs::current_path(failed).has_relative_path();  // false for "/"
  if (kinds & folders && has_parent) inner.push_back(u"..");
  for (; entry != fs::directory_iterator(); entry.increment(failed)) {
    const std::string name = entry->path().filename();
    if (name[0] == '.' && !(kinds & hidden)) continue;
    if (entry->is_directory(failed)) {
      if (kinds & folders) inner.push_back(to_utf16(name));
    } else if (fits(name, pattern) && is_wanted(*entry, kinds)) {
      files.push_back(to_utf16(name));
    }
  }
  for (auto* names : {&files, &inner})
    std::ranges::sort(*names, [](Text a, Text b) { return compare_names(a, b) < 0; });
  for (const std::u16string& name : inner) files.push_back(u"[" + name + u"]");
  return files;
}

}  // namespace

// dirlist(spec, kinds [, label]): fills the list, and shows the folder's path in the label.
int32_t fnDirList(ObThis* s, uint32_t) {
  return method<bool>(s, [](ListRecord& control, Text spec, int16_t kinds, std::optional<Ref<CtlData>> label) {
    const auto names = list_folder(spec, uint16_t(kinds));
    if (!names) return false;
    control.clear();
    for (const std::u16string& name : *names) control.list().insert(control.list().count(), name);
    if (const Ref<CtlData> shown = label.value_or(nullptr)) {
      shown->store_text(ids::statictext::text, current_folder());
      shown->field_assigned(ids::statictext::text);  // store_text() alone wouldn't show the text
    }
    return true;
  });
}

// dirselect(variable): the name of the selected item. Answers true for a folder. The folder's name then ends with a
// backslash, so that a file's name can follow. A file's name without a dot gets a dot at its end.
int32_t fnDirSelect(ObThis* s, uint32_t) {
  return method<bool>(s, [s](ListRecord& control, RefPackage* selection) {
    std::u16string name = control.list().item(control.list().first_selected());
    // "[-c-]" is a drive. dirlist adds none, but a script may.
    const bool drive = name.size() > 4 && name.starts_with(u"[-") && name.ends_with(u"-]");
    const bool folder = name.size() > 2 && name.starts_with(u'[') && name.ends_with(u']');
    if (drive) name = name.substr(2, name.size() - 4) + u':';
    else if (folder) name = name.substr(1, name.size() - 2) + u'\\';
    else if (!name.empty() && name.find(u'.') == name.npos) name += u'.';
    ot_assign_ref_string(s, selection, name);
    return folder;
  });
}

}  // namespace kx
