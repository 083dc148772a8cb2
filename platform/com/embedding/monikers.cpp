// Monikers: names that lead to objects, which are files or items in them. An object that has such a file open can
// register itself, and is then found by the file's name.
#include <algorithm>
#include <filesystem>
#include <map>

#include "platform/com/embedding/embedding.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

struct Running {
  std::u16string name;
  // A reference of ours; no Ref, as in `Offered` (classes.cpp).
  IUnknown* object;
};
thread_local std::map<uint32_t, Running> running;  // by the cookies with which the objects are revoked

IUnknown* find_running(std::u16string_view name) {
  for (const auto& [cookie, registered] : running) {
    if (registered.name == name) return registered.object;
  }
  return nullptr;
}

class Moniker final : public Object<IMoniker> {
 public:
  Moniker(std::u16string file, std::u16string item) : file_(std::move(file)), item_(std::move(item)) {}

  HRESULT GetDisplayName(BSTR* out) override {
    *out = new_text(name());
    return S_OK;
  }
  HRESULT GetFile(BSTR* out) override {
    *out = new_text(file_);
    return S_OK;
  }
  HRESULT GetItem(BSTR* out) override {
    *out = new_text(item_);
    return item_.empty() ? S_FALSE : S_OK;
  }

  // Looks for the object itself among the registered objects, then for its file. If neither is there, opens the file.
  HRESULT BindToObject(const IID* id, void** out) override {
    *out = nullptr;
    if (const Ref open = find_running(name())) return open->QueryInterface(id, out);
    Ref<IUnknown> document = find_running(file_);
    if (!document) {
      const HRESULT opened = open_file(document);
      if (FAILED(opened)) return opened;
    }
    if (item_.empty()) return document->QueryInterface(id, out);
    const Ref items = query<IOleItemContainer>(document.get());
    if (!items) return OLE_E_CANT_BINDTOSOURCE;
    return items->GetItem(item_.c_str(), id, out);
  }

 private:
  std::u16string name() const {
    if (item_.empty()) return file_;
    return file_ + u"!" + item_;
  }

  // Opens the file with the class that is registered for it. If there is no such class, the built-in object for files
  // opens the file.
  HRESULT open_file(Ref<IUnknown>& document) {
    CLSID id;
    HRESULT made = GetClassFile(file_.c_str(), &id);
    if (made == MK_E_CANTOPENFILE) return OLE_E_CANT_BINDTOSOURCE;
    if (SUCCEEDED(made)) made = CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IID_IUnknown, document.out_any());
    if (FAILED(made) || !query<IPersistFile>(document.get())) document = new_file_object().get();
    return query<IPersistFile>(document.get())->Load(file_.c_str(), /*mode=*/0);
  }

  const std::u16string file_;
  const std::u16string item_;  // empty: the whole file
};

}  // namespace
}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT CreateFileMoniker(const OLECHAR* path, const OLECHAR* item, IMoniker** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const std::string name = path ? native_path(path) : std::string();
  if (name.empty()) return E_INVALIDARG;  // "C:" also becomes an empty name, since all drives are one tree
  std::error_code error;
  const std::filesystem::path whole = std::filesystem::absolute(name, error).lexically_normal();
  *out = Ref<IMoniker>(new Moniker(to_utf16(whole.string()), item ? item : u"")).take();
  return S_OK;
}

// The text is the name of a file. If there is no such file and the text has a "!", an item's name stands after the
// "!".
HRESULT MkParseDisplayName(const OLECHAR* given, IMoniker** out) {
  const std::u16string name = given ? given : u"";
  const size_t mark = name.rfind(u'!');
  const bool has_item = mark != name.npos && mark + 1 < name.size();
  std::error_code error;
  if (!has_item || std::filesystem::exists(native_path(name), error))
    return CreateFileMoniker(name.c_str(), nullptr, out);
  return CreateFileMoniker(name.substr(0, mark).c_str(), name.substr(mark + 1).c_str(), out);
}

HRESULT CoRegisterRunning(IMoniker* moniker, IUnknown* object, uint32_t* cookie) {
  static thread_local uint32_t last = 0;
  if (!moniker || !object || !cookie) return E_POINTER;
  BSTR name = nullptr;
  moniker->GetDisplayName(&name);
  object->AddRef();
  *cookie = ++last;
  running[*cookie] = {take_text(name), object};
  return S_OK;
}

HRESULT CoRevokeRunning(uint32_t cookie) {
  const auto gone = running.extract(cookie);
  if (!gone) return E_INVALIDARG;
  gone.mapped().object->Release();
  return S_OK;
}
