// Lists the registered classes that dialogs offer. Also registers such a class, and removes it.
#include <filesystem>

#include "platform/com/embedding/embedding.h"
#include "platform/file/paths.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr std::u16string_view classes = u"HKEY_CLASSES_ROOT\\";
// A key below the class's key tells the kind of the class. These are the keys by the numbers of ClassKind, which begin
// at 1.
constexpr std::u16string_view kind_keys[] = {u"", u"\\Control", u"\\Insertable", u"\\Programmable"};

bool has_key(const std::u16string& key) { return registry().has_key(std::u16string(classes) + key); }

// Whether a class's program or library exists. The text after a blank may be arguments or a part of the file's name,
// so shorter and shorter texts are tried. A name without a folder is only looked for when it is used, so it counts as
// existing here.
bool is_there(std::u16string server) {
  std::erase(server, u'"');
  while (!server.empty()) {
    while (server.ends_with(u' ') || server.ends_with(u'\t')) server.pop_back();
    const bool has_folder = server.find_first_of(u"/\\") != server.npos;
    if (!has_folder && server.find(u' ') == server.npos) return !server.empty();
    std::error_code error;
    if (std::filesystem::is_regular_file(native_path(server), error)) return true;
    const size_t blank = server.find_last_of(u" \t");
    if (blank == server.npos) return false;
    server.resize(blank + 1);
  }
  return false;
}

// The answer is empty for a class without a name or a file, which no person could choose.
std::optional<ClassEntry> entry_of(const std::u16string& key, const CLSID& id) {
  std::optional<std::u16string> server = class_value(key + u"\\LocalServer32");
  if (!server) server = class_value(key + u"\\InProcServer32");
  const std::optional<std::u16string> name = class_value(key);
  if (!server || !is_there(*server)) return {};
  if (!name || name->empty()) return {};
  return ClassEntry{*name, id, *server};
}

// A class has a key for each of its kinds. A class without the key for programmable ones also counts as programmable if
// its program is started with the option /automation, unless the class is insertable.
bool is_of_kind(const std::u16string& key, ClassKind kind) {
  if (has_key(key + std::u16string(kind_keys[size_t(kind)]))) return true;
  if (kind != ClassKind::programmable || has_key(key + u"\\Insertable")) return false;
  const std::u16string server = to_lower(class_value(key + u"\\LocalServer32").value_or(u""));
  return server.find(u"/automation") != server.npos;
}

}  // namespace

std::vector<ClassEntry> list_classes(ClassKind kind) {
  std::vector<ClassEntry> found;
  const auto ids = registry().keys(std::u16string(classes) + u"CLSID").value_or(std::vector<std::u16string>());
  for (const std::u16string& text : ids) {
    CLSID id;
    const std::u16string key = u"CLSID\\" + text;
    if (!is_of_kind(key, kind) || FAILED(CLSIDFromString(text.c_str(), &id))) continue;
    std::optional<ClassEntry> entry = entry_of(key, id);
    if (entry) found.push_back(std::move(*entry));
  }
  const auto by_name = [](const ClassEntry& a, const ClassEntry& b) { return compare_text_nocase(a.name, b.name) < 0; };
  std::ranges::sort(found, by_name);
  return found;
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT RegisterObjectClass(const CLSID* id, const OLECHAR* progid, const OLECHAR* library, const OLECHAR* name,
                            uint32_t kind) {
  if (!name || !*name) return E_INVALIDARG;
  if (kind != CLASSKIND_CONTROL && kind != CLASSKIND_INSERTABLE) return E_INVALIDARG;
  const HRESULT registered = RegisterClass(id, progid, library);
  if (FAILED(registered)) return registered;
  const std::u16string key = std::u16string(classes) + class_key(*id);
  if (!registry().set(key, u"", registry_value(name))) return E_ACCESSDENIED;
  if (!registry().set(key + std::u16string(kind_keys[kind]), u"", registry_value(u""))) return E_ACCESSDENIED;
  return S_OK;
}

// The registry removes no key that has other keys below it, so those are removed first.
HRESULT UnregisterClass(const CLSID* id) {
  if (!id) return E_POINTER;
  // `again` is this function itself.
  const auto remove = [](const auto& again, const std::u16string& key) -> bool {
    for (const std::u16string& below : registry().keys(key).value_or(std::vector<std::u16string>())) {
      if (!again(again, key + u"\\" + below)) return false;
    }
    return registry().remove_key(key);
  };
  const std::u16string key = class_key(*id);
  if (!has_key(key)) return REGDB_E_CLASSNOTREG;
  const std::optional<std::u16string> name = class_value(key + u"\\ProgID");
  if (!remove(remove, std::u16string(classes) + key)) return E_ACCESSDENIED;
  // The class's name goes, too, unless another class has taken it over.
  if (name && class_value(*name + u"\\CLSID") == text_of(*id)) remove(remove, std::u16string(classes) + *name);
  return S_OK;
}
