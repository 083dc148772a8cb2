// The library as a component: how clients get at sessions, at the script classes of the registry, and at a property
// page for the tools in which people design windows ("painters").
#include <filesystem>

#include "features/ole/server/server.h"
#include "features/ole/window_types.h"
#include "platform/settings/settings.h"

namespace kx::ole {
namespace {

class Factory;
thread_local std::vector<Factory*> factories;  // those that somebody holds, one for each class

// Makes the objects of one class. Each gets a session of its own.
class Factory final : public com::Object<IClassFactory> {
 public:
  explicit Factory(const CLSID& id) : id(id), list_(factories) { list_.push_back(this); }
  ~Factory() override { std::erase(list_, this); }

  HRESULT CreateInstance(IUnknown* outer, const IID* wanted, void** out) override {
    if (outer) return CLASS_E_NOAGGREGATION;
    if (!out) return E_POINTER;
    *out = nullptr;
    if (id == CLSID_PainterPropertyPage) return new_property_page()->QueryInterface(wanted, out);
    const Ref session(new Session);
    if (id == CLSID_QuarvelstoneApplication) return session->QueryInterface(wanted, out);
    const Ref<IDispatch> made = session->CreateObjectInstance(id);
    if (!made) return E_OUTOFMEMORY;  // whatever the reason
    return made->QueryInterface(wanted, out);
  }
  HRESULT LockServer(int32_t lock) override {
    int32_t& locks = thread_counts().locks;
    if (lock) ++locks;
    else if (locks > 0) --locks;
    return S_OK;
  }

  const CLSID id;

 private:
  std::vector<Factory*>& list_;  // the list of the thread that has made the factory
};

}  // namespace
}  // namespace kx::ole

using namespace kx;
using namespace kx::ole;

HRESULT DllGetClassObject(const CLSID* id, const IID* wanted, void** out) {
  if (!id || !wanted || !out) return E_POINTER;
  *out = nullptr;
  const bool is_built_in = *id == CLSID_QuarvelstoneApplication || *id == CLSID_PainterPropertyPage;
  if (!is_built_in) {
    const auto script_class = com::class_value(com::class_key(*id) + u"\\Quarvelstone\\ClassName");
    if (script_class.value_or(u"").empty()) return E_FAIL;
  }
  const auto known = std::ranges::find(factories, *id, &Factory::id);
  Ref<Factory> factory;
  if (known == factories.end()) factory = new Factory(*id);
  else factory = *known;
  return factory->QueryInterface(wanted, out);
}

HRESULT DllCanUnloadNow() {
  const ThreadCounts& counts = thread_counts();
  if (counts.locks || counts.sessions || counts.connections) return S_FALSE;
  if (!factories.empty()) return S_FALSE;
  return S_OK;
}

namespace {

// Sets the unnamed value of a key.
bool register_value(const std::u16string& key, std::u16string_view text) {
  return registry().set(u"HKEY_CLASSES_ROOT\\" + key, u"", registry_value(text));
}

// Writes the type library into a file beside the user's settings, and enters the file in the registry, for tools that
// look it up.
bool register_type_library(ITypeLib& library, const char* file) {
  const std::filesystem::path path = std::filesystem::absolute(settings_path()).replace_filename(file);
  const std::u16string key = u"TypeLib\\" + com::text_of(library.GetLibAttr()->guid) + u"\\1.0";
  std::error_code ignored;
  std::filesystem::create_directories(path.parent_path(), ignored);
  const std::u16string name = to_utf16(path.string());
  if (!register_value(key, library.GetLibAttr()->documentation)) return false;
  // There is a key for each language: 0 is for any, 9 for English.
  if (!register_value(key + u"\\0\\Win32", name)) return false;
  if (!register_value(key + u"\\9\\Win32", name)) return false;
  return SUCCEEDED(SaveTypeLib(&library, name.c_str()));
}

}  // namespace

HRESULT DllRegisterServer() {
  const std::u16string id = com::text_of(CLSID_QuarvelstoneApplication);
  const std::u16string own = u"CLSID\\" + id;
  const std::u16string name = u"Quarvelstone.Application";
  const std::u16string versioned = name + u".10";
  const std::u16string title = u"Quarvelstone Automation";
  // clang-format off
  const std::pair<std::u16string, std::u16string> rows[] = {
      {name, title}, {name + u"\\CLSID", id}, {name + u"\\CurVer", versioned}, {name + u"\\NotInsertable", u""},
      {versioned, u"Quarvelstone 10.0 Automation"}, {versioned + u"\\CLSID", id}, {versioned + u"\\NotInsertable", u""},
      {own, title}, {own + u"\\ProgID", versioned}, {own + u"\\VersionIndependentProgID", name},
      {own + u"\\InProcServer32", u"kxvm100.dll"}, {own + u"\\NotInsertable", u""}, {own + u"\\Programmable", u""},
      {own + u"\\TypeLib", com::text_of(session_library_id)},
      {u"CLSID\\" + com::text_of(CLSID_PainterPropertyPage) + u"\\InProcServer32", u"kxvm100.dll"}};
  // clang-format on
  const std::u16string server_key = u"HKEY_CLASSES_ROOT\\" + own + u"\\InProcServer32";
  if (!registry().set(server_key, u"ThreadingModel", registry_value(u"Apartment"))) return E_ACCESSDENIED;
  for (const auto& [key, text] : rows)
    if (!register_value(key, text)) return E_ACCESSDENIED;
  // An application's windows are offered by the application itself, so these classes have no library file to load.
  const std::pair<std::u16string, CLSID> windows[] = {{u"Quarvelstone.Windows", CLSID_RuntimeWindows},
                                                      {u"Quarvelstone.Grid", CLSID_RuntimeGrid},
                                                      {u"Quarvelstone.RichText", CLSID_RuntimeRichText}};
  for (const auto& [program_name, window_id] : windows) {
    if (!register_value(program_name + u"\\CLSID", com::text_of(window_id))) return E_ACCESSDENIED;
    if (!register_value(com::class_key(window_id) + u"\\TypeLib", com::text_of(windows_library_id)))
      return E_ACCESSDENIED;
  }
  if (!register_type_library(*session_type_library().get(), "KXAEN100.TLB")) return E_ACCESSDENIED;
  if (!register_type_library(*windows_type_library().get(), "KXWIN100.TLB")) return E_ACCESSDENIED;
  return S_OK;
}
