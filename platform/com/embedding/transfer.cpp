// Making, loading and saving objects, and the data that stands for one while it is copied or dragged.
#include <bit>

#include "platform/com/embedding/embedding.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

// A control's storage: its own stream, and a storage that has its class.
constexpr const OLECHAR *control_stream = u"KXOCXSTREAM", *control_storage = u"KXOCXSTORAGE";

class Data final : public Object<IDataObject> {
 public:
  explicit Data(std::vector<DataItem> items) : items_(std::move(items)) {}

  HRESULT GetFormat(uint32_t index, BSTR* type) override {
    if (index >= items_.size()) return S_FALSE;
    *type = new_text(items_[index].type);
    return S_OK;
  }
  HRESULT GetData(const OLECHAR* type, SAFEARRAY** out) override {
    const auto found = std::ranges::find(items_, type, &DataItem::type);
    if (found == items_.end()) return DV_E_FORMATETC;
    *out = byte_array(found->bytes);
    return *out ? S_OK : E_OUTOFMEMORY;
  }
  HRESULT SetData(const OLECHAR*, const SAFEARRAY*) override { return E_ACCESSDENIED; }

 private:
  const std::vector<DataItem> items_;
};

bool offers(IDataObject* data, const OLECHAR* type) {
  BSTR offered;
  for (uint32_t i = 0; data && data->GetFormat(i, &offered) == S_OK; ++i)
    if (take_text(offered) == type) return true;
  return false;
}

// The one file that a file manager has copied. A file beside an object is there for other programs only.
std::optional<std::string> only_file(IDataObject* data) {
  if (offers(data, object_type)) return {};
  const std::string list = data_of(data, files_type).value_or("");
  const size_t end = list.find_first_of("\r\n");
  if (list.find_first_not_of("\r\n", end) != list.npos && end != list.npos) return {};
  return path_of_uri(std::string_view(list).substr(0, end));
}

// A class may name the one that has taken its place, which also reads what it has saved.
CLSID newest(CLSID id) {
  constexpr int most_steps = 10;  // they may form a ring
  CLSID next;
  for (int step = 0; step < most_steps; ++step) {
    const std::u16string name = class_value(class_key(id) + u"\\AutoConvertTo").value_or(u"");
    if (FAILED(CLSIDFromString(name.c_str(), &next)) || !class_value(class_key(next) + u"\\InProcServer32")) break;
    id = next;
  }
  return id;
}

HRESULT make(const CLSID& wanted, Ref<IOleObject>& out) {
  if (wanted == CLSID_EmbeddedFile) {
    out = new_file_object();
    return S_OK;
  }
  if (wanted == CLSID_Link) {
    out = new_link(nullptr);
    return S_OK;
  }
  const CLSID id = newest(wanted);
  const HRESULT made = CoCreateInstance(&id, CLSCTX_INPROC_SERVER, &IOleObject::iid, out.out_any());
  return FAILED(made) || out ? made : E_NOINTERFACE;
}

// Some objects want to know their place before they are loaded, others can't bear it.
template <class Load>
HRESULT place(IOleObject* object, IOleClientSite* site, Load&& load) {
  uint32_t status = 0;
  object->GetMiscStatus(&status);
  const bool first = status & OLEMISC_SETCLIENTSITEFIRST;
  if (site && first) object->SetClientSite(site);
  const HRESULT loaded = load();
  if (FAILED(loaded)) {
    first&& site ? object->SetClientSite(nullptr) : S_OK;
    return loaded;
  }
  if (site && !first) object->SetClientSite(site);
  return S_OK;
}

CLSID class_in(const Element& storage) {
  const std::shared_ptr<Element> own = storage.find(control_storage);
  const bool control = own && own->is_storage && storage.find(control_stream);
  return std::bit_cast<CLSID>(control ? own->class_id : storage.class_id);
}

HRESULT load(IOleObject* object, IStorage* storage, IStream* stream) {
  if (const Ref persist = query<IPersistStorage>(object)) return persist->Load(storage);
  const Ref persist = query<IPersistStreamInit>(object);
  if (!persist) return E_NOINTERFACE;
  return stream ? persist->Load(stream) : persist->InitNew();
}

}  // namespace

Ref<IDataObject> data_object(std::vector<DataItem> items) { return new Data(std::move(items)); }

void draw_name(IKX_Canvas& canvas, SIZE size, const Element& storage) {
  const CLSID id = class_in(storage);
  const bool file = id == CLSID_EmbeddedFile;
  if (!file && id != CLSID_Link) return draw_labelled(canvas, size, name_of_class(id), false);
  const std::u16string name = to_utf16(read_stream(storage, file ? u"Name" : u"Link"));
  draw_labelled(canvas, size, name.substr(name.find_last_of(u'/') + 1), true);
}

std::optional<std::string> data_of(IDataObject* data, const OLECHAR* type) {
  SAFEARRAY* bytes = nullptr;
  if (!data || FAILED(data->GetData(type, &bytes)) || !bytes) return {};
  const Variant held(bytes);
  return std::string(bytes_of(bytes));
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT OleCreate(const CLSID* id, IOleClientSite* site, IOleObject** out) {
  if (!id || !out) return E_POINTER;
  *out = nullptr;
  Ref<IOleObject> object;
  if (const HRESULT made = make(*id, object); FAILED(made)) return made;
  const HRESULT placed = place(object.get(), site, [&] {
    if (const Ref persist = query<IPersistStorage>(object.get())) return persist->InitNew();
    const Ref persist = query<IPersistStreamInit>(object.get());
    return persist ? persist->InitNew() : S_OK;
  });
  if (SUCCEEDED(placed)) {
    *out = object.take();
    return S_OK;
  }
  return placed;
}

HRESULT OleCreateFromFile(const OLECHAR* path, IOleClientSite* site, IOleObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  Ref<IMoniker> file;
  if (const HRESULT named = CreateFileMoniker(path, nullptr, file.out()); FAILED(named)) return named;
  // By way of its storage, so that what is embedded has no tie to the file.
  Ref<IOleObject> source;
  const Ref storage = storage_on(std::make_shared<Element>());
  if (const HRESULT opened = file->BindToObject(&IOleObject::iid, source.out_any()); FAILED(opened)) return opened;
  const HRESULT saved = OleSave(source.get(), storage.get(), 0);
  return SUCCEEDED(saved) ? OleLoad(storage.get(), site, out) : saved;
}

HRESULT OleCreateLink(IMoniker* moniker, IOleClientSite* site, IOleObject** out) {
  if (!moniker || !out) return E_POINTER;
  *out = nullptr;
  const Ref link = new_link(moniker);
  if (const HRESULT bound = query<IOleLink>(link.get())->Update(); FAILED(bound)) return bound;
  if (site) link->SetClientSite(site);
  *out = Ref(link).take();
  return S_OK;
}

HRESULT OleLoad(IStorage* storage, IOleClientSite* site, IOleObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const std::shared_ptr<Element> element = element_of(storage);
  if (!element) return E_INVALIDARG;
  const std::shared_ptr<Element> own = element->find(control_storage);
  const bool control = element->find(control_stream) && own && own->is_storage;
  const CLSID id = class_in(*element);
  Ref<IOleObject> object;
  const HRESULT made = make(id, object);
  if (FAILED(made)) {
    *out = new_kept_object(element, id).take();
    return S_OK;
  }
  const HRESULT loaded = place(object.get(), site, [&] {
    Ref<IStream> stream;
    storage->OpenStream(control_stream, stream.out());
    return load(object.get(), (control ? storage_on(own) : Ref(storage)).get(), stream.get());
  });
  if (SUCCEEDED(loaded)) {
    *out = object.take();
    return S_OK;
  }
  return loaded;
}

HRESULT OleSave(IOleObject* object, IStorage* storage, int32_t clear_dirty) {
  CLSID id;
  if (!object || !element_of(storage)) return E_INVALIDARG;
  const Ref persist = query<IPersistStorage>(object);
  const Ref stream_persist = persist ? Ref<IPersistStreamInit>() : query<IPersistStreamInit>(object);
  if (!persist && !stream_persist) return E_NOINTERFACE;
  if (const HRESULT known = persist ? persist->GetClassID(&id) : stream_persist->GetClassID(&id); FAILED(known))
    return known;
  Ref to = storage;
  if (stream_persist || query<IOleControl>(object)) {
    Ref<IStream> stream;
    storage->CreateStream(control_stream, stream.out());
    storage->CreateStorage(control_storage, to.out());
    if (!stream || !to) return E_FAIL;
    if (stream_persist) {
      to->SetClass(&id);
      return stream_persist->Save(stream.get(), clear_dirty);
    }
  }
  to->SetClass(&id);
  return persist->Save(to.get(), clear_dirty);
}

HRESULT OleGetData(IOleObject* object, const OLECHAR* application, IDataObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Ref storage = storage_on(std::make_shared<Element>());
  if (const HRESULT saved = OleSave(object, storage.get(), 0); FAILED(saved)) return saved;
  SAFEARRAY* file = nullptr;
  if (const HRESULT made = StgGetBytes(storage.get(), &file); FAILED(made)) return made;
  const Variant held(file);
  BSTR type = nullptr, source = nullptr, path = nullptr;
  object->GetUserType(USERCLASSTYPE_FULL, &type);
  const Ref link = moniker_of(object);
  if (link) {
    link->GetDisplayName(&source);
    link->GetFile(&path);
  }
  std::u16string type_name = take_text(type);
  const std::string target = to_utf8(take_text(source)), target_file = to_utf8(take_text(path));
  if (link) type_name = u"Linked " + type_name;
  std::vector<DataItem> items{
      {object_type, std::string(bytes_of(file))},
      {object_name_type, to_utf8(type_name) + '\n' + (link ? target : to_utf8(application ? application : u""))}};
  if (link) {
    items.push_back({link_type, target});
    items.push_back({files_type, file_uri(target_file) + "\r\n"});
  }
  BSTR offered;
  if (const Ref own = query<IDataObject>(object))
    for (uint32_t i = 0; own->GetFormat(i, &offered) == S_OK && i < 32; ++i)
      if (std::u16string name = take_text(offered); std::optional<std::string> bytes = data_of(own.get(), name.c_str()))
        items.push_back({std::move(name), std::move(*bytes)});
  *out = data_object(std::move(items)).take();
  return S_OK;
}

HRESULT OleQueryCreateFromData(IDataObject* data, int32_t link) {
  return data && (offers(data, link ? link_type : object_type) || only_file(data)) ? S_OK : S_FALSE;
}

HRESULT OleCreateFromData(IDataObject* data, int32_t link, IOleClientSite* site, IOleObject** out) {
  if (!data || !out) return E_POINTER;
  *out = nullptr;
  const std::optional<std::string> own = data_of(data, link ? link_type : object_type);
  const std::optional<std::string> file = own ? std::nullopt : only_file(data);
  if (!own && !file) return DV_E_FORMATETC;
  if (Ref<IMoniker> source; link) {
    const std::u16string name = to_utf16(own ? *own : *file);
    const HRESULT named =
        own ? MkParseDisplayName(name.c_str(), source.out()) : CreateFileMoniker(name.c_str(), nullptr, source.out());
    return SUCCEEDED(named) ? OleCreateLink(source.get(), site, out) : named;
  }
  if (file) return OleCreateFromFile(to_utf16(*file).c_str(), site, out);
  const Variant bytes(byte_array(*own));
  Ref<IStorage> storage;
  const HRESULT opened = bytes.vt == VT_EMPTY ? E_OUTOFMEMORY : StgOpenBytes(bytes.parray, storage.out());
  return SUCCEEDED(opened) ? OleLoad(storage.get(), site, out) : opened;
}
