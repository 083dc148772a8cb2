// The registered classes that dialogs offer, and how a class gets there.
#include <filesystem>

#include "platform/com/embedding/embedding.h"
#include "platform/file/paths.h"
#include "platform/settings/settings.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr std::u16string_view classes = u"HKEY_CLASSES_ROOT\\";
constexpr std::u16string_view kind_keys[] = {u"", u"\\Control", u"\\Insertable", u"\\Programmable"};

bool has_key(const std::u16string& key) { return registry().has_key(std::u16string(classes) + key); }

// What stands behind a blank may be arguments. A name without a folder is looked for when it is used.
bool is_there(std::u16string server) {
  std::erase(server, u'"');
  for (std::error_code error; !server.empty(); server.resize(server.find_last_of(u" \t") + 1)) {
    while (server.ends_with(u' ') || server.ends_with(u'\t')) server.pop_back();
    if (server.find_first_of(u"/\\") == server.npos && server.find(u' ') == server.npos) return !server.empty();
    if (std::filesystem::is_regular_file(native_path(server), error)) return true;
    if (server.find_last_of(u" \t") == server.npos) return false;
  }
  return false;
}

std::optional<ClassEntry> entry_of(const std::u16string& key, const CLSID& id) {
  std::optional<std::u16string> server = class_value(key + u"\\LocalServer32");
  if (!server) server = class_value(key + u"\\InProcServer32");
  const std::optional<std::u16string> name = class_value(key);
  if (!server || !name || name->empty() || !is_there(*server)) return {};
  return ClassEntry{*name, id, *server, class_value(key + u"\\ToolboxBitmap32").value_or(u"")};
}

}  // namespace

std::vector<ClassEntry> list_classes(ClassKind kind) {
  std::vector<ClassEntry> found;
  for (const std::u16string& text :
       registry().keys(std::u16string(classes) + u"CLSID").value_or(std::vector<std::u16string>())) {
    CLSID id;
    const std::u16string key = u"CLSID\\" + text;
    bool wanted = has_key(key + std::u16string(kind_keys[size_t(kind)]));
    // A program can be driven without saying so.
    if (!wanted && kind == ClassKind::programmable && !has_key(key + u"\\Insertable"))
      wanted = to_lower(class_value(key + u"\\LocalServer32").value_or(u"")).find(u"/automation") != text.npos;
    if (wanted && SUCCEEDED(CLSIDFromString(text.c_str(), &id)))
      if (std::optional<ClassEntry> entry = entry_of(key, id)) found.push_back(std::move(*entry));
  }
  std::ranges::sort(found,
                    [](const ClassEntry& a, const ClassEntry& b) { return compare_text_nocase(a.name, b.name) < 0; });
  return found;
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT RegisterObjectClass(const CLSID* id, const OLECHAR* progid, const OLECHAR* library, const OLECHAR* name,
                            uint32_t kind) {
  if (!name || !*name || (kind != CLASSKIND_CONTROL && kind != CLASSKIND_INSERTABLE)) return E_INVALIDARG;
  if (const HRESULT done = RegisterClass(id, progid, library); FAILED(done)) return done;
  const std::u16string key = std::u16string(classes) + class_key(*id);
  const bool done = registry().set(key, u"", registry_text(name)) &&
                    registry().set(key + std::u16string(kind_keys[kind]), u"", registry_text(u""));
  return done ? S_OK : E_ACCESSDENIED;
}

HRESULT UnregisterClass(const CLSID* id) {
  if (!id) return E_POINTER;
  const auto remove = [](const auto& again, const std::u16string& key) -> bool {
    for (const std::u16string& below : registry().keys(key).value_or(std::vector<std::u16string>()))
      if (!again(again, key + u"\\" + below)) return false;
    return registry().remove_key(key);
  };
  const std::u16string key = class_key(*id);
  if (!has_key(key)) return REGDB_E_CLASSNOTREG;
  const std::optional<std::u16string> name = class_value(key + u"\\ProgID");
  if (!remove(remove, std::u16string(classes) + key)) return E_ACCESSDENIED;
  // Another class may have taken over the name.
  if (name && class_value(*name + u"\\CLSID") == text_of(*id)) remove(remove, std::u16string(classes) + *name);
  return S_OK;
}
