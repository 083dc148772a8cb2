// Makes, loads and saves objects, and makes the data that stand for an object while it is copied or dragged.
#include <bit>

#include "platform/com/embedding/embedding.h"
#include "platform/file/paths.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

// The storage of a control holds a stream and an inner storage, which tells the control's class. The control's data are
// in one of the two.
constexpr const OLECHAR* control_stream = u"KXOCXSTREAM";
constexpr const OLECHAR* control_storage = u"KXOCXSTORAGE";

// Data as they were when they were copied, even if the object has changed since.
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

// Whether there are data of this type. This only looks at the names of the types, since the data may be large, or may
// have to be made first.
bool offers(IDataObject* data, const OLECHAR* type) {
  if (!data) return false;
  BSTR offered;
  for (uint32_t i = 0; data->GetFormat(i, &offered) == S_OK; ++i) {
    if (take_text(offered) == type) return true;
  }
  return false;
}

// The path of the file that a file manager has copied; nothing if there are several files. If the data also have an
// object, the file is ignored, since it is meant for programs that can't take the object.
std::optional<std::string> only_file(IDataObject* data) {
  if (offers(data, object_type)) return {};
  const std::string list = data_of(data, files_type).value_or("");
  const size_t end = list.find_first_of("\r\n");
  const bool has_more = end != list.npos && list.find_first_not_of("\r\n", end) != list.npos;
  if (has_more) return {};
  return path_of_uri(std::string_view(list).substr(0, end));
}

// The registry can name a newer class for a class. The newer class can also read the data of the old one.
CLSID newest(CLSID id) {
  constexpr int most_steps = 10;  // classes may name each other in a ring
  for (int step = 0; step < most_steps; ++step) {
    const std::u16string name = class_value(class_key(id) + u"\\AutoConvertTo").value_or(u"");
    CLSID next;
    if (FAILED(CLSIDFromString(name.c_str(), &next))) break;
    const bool is_installed = class_value(class_key(next) + u"\\InProcServer32").has_value();
    if (!is_installed) break;
    id = next;
  }
  return id;
}

// The caller still has to load the object.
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
  if (SUCCEEDED(made) && !out) return E_NOINTERFACE;
  return made;
}

// Some objects want to know their site before they are loaded, and others only accept it afterwards.
template <class Load>
HRESULT load_at_site(IOleObject* object, IOleClientSite* site, Load&& load) {
  uint32_t status = 0;
  object->GetMiscStatus(&status);
  const bool site_comes_first = status & OLEMISC_SETCLIENTSITEFIRST;
  if (site && site_comes_first) object->SetClientSite(site);
  const HRESULT loaded = load();
  if (FAILED(loaded)) {
    if (site && site_comes_first) object->SetClientSite(nullptr);
    return loaded;
  }
  if (site && !site_comes_first) object->SetClientSite(site);
  return S_OK;
}

// The inner storage of a control; null when the storage belongs to another kind of object.
std::shared_ptr<Element> control_data(const Element& storage) {
  const std::shared_ptr<Element> own = storage.find(control_storage);
  if (!own || !own->is_storage || !storage.find(control_stream)) return nullptr;
  return own;
}

CLSID class_in(const Element& storage) {
  const std::shared_ptr<Element> own = control_data(storage);
  return std::bit_cast<CLSID>(own ? own->class_id : storage.class_id);
}

// Some objects read a storage, and others a stream. If there is no stream, an object that wants one begins empty.
HRESULT load(IOleObject* object, IStorage* storage, IStream* stream) {
  if (const Ref persist = query<IPersistStorage>(object)) return persist->Load(storage);
  const Ref persist = query<IPersistStreamInit>(object);
  if (!persist) return E_NOINTERFACE;
  if (!stream) return persist->InitNew();
  return persist->Load(stream);
}

// Adds the forms that the object itself offers, such as a picture or a text, for other programs.
void add_own_data(IOleObject* object, std::vector<DataItem>& items) {
  constexpr uint32_t most_formats = 32;
  const Ref own = query<IDataObject>(object);
  if (!own) return;
  BSTR offered;
  for (uint32_t i = 0; i < most_formats && own->GetFormat(i, &offered) == S_OK; ++i) {
    std::u16string type = take_text(offered);
    std::optional<std::string> bytes = data_of(own.get(), type.c_str());
    if (bytes) items.push_back({std::move(type), std::move(*bytes)});
  }
}

}  // namespace

Ref<IDataObject> data_object(std::vector<DataItem> items) { return new Data(std::move(items)); }

void draw_name(IKX_Canvas& canvas, SIZE size, const Element& storage) {
  const CLSID id = class_in(storage);
  const bool is_file = id == CLSID_EmbeddedFile;
  if (!is_file && id != CLSID_Link) {
    draw_labelled(canvas, size, name_of_class(id));
    return;
  }
  const std::u16string name = to_utf16(read_stream(storage, is_file ? u"Name" : u"Link"));
  draw_document(canvas, size, name.substr(name.find_last_of(u'/') + 1));
}

std::optional<std::string> data_of(IDataObject* data, const OLECHAR* type) {
  SAFEARRAY* bytes = nullptr;
  if (!data || FAILED(data->GetData(type, &bytes)) || !bytes) return {};
  const Variant held(bytes);  // frees the array
  return std::string(bytes_of(bytes));
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT OleCreate(const CLSID* id, IOleClientSite* site, IOleObject** out) {
  if (!id || !out) return E_POINTER;
  *out = nullptr;
  Ref<IOleObject> object;
  const HRESULT made = make(*id, object);
  if (FAILED(made)) return made;
  const HRESULT begun = load_at_site(object.get(), site, [&]() -> HRESULT {
    if (const Ref persist = query<IPersistStorage>(object.get())) return persist->InitNew();
    const Ref persist = query<IPersistStreamInit>(object.get());
    if (!persist) return S_OK;
    return persist->InitNew();
  });
  if (FAILED(begun)) return begun;
  *out = object.take();
  return S_OK;
}

// The object of the file is saved into a storage, and the result is loaded from there. So the new object has no
// connection with the file.
HRESULT OleCreateFromFile(const OLECHAR* path, IOleClientSite* site, IOleObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  Ref<IMoniker> file;
  const HRESULT named = CreateFileMoniker(path, nullptr, file.out());
  if (FAILED(named)) return named;
  Ref<IOleObject> source;
  const HRESULT opened = file->BindToObject(&IOleObject::iid, source.out_any());
  if (FAILED(opened)) return opened;
  const Ref storage = storage_on(std::make_shared<Element>());
  const HRESULT saved = OleSave(source.get(), storage.get(), /*clear_dirty=*/0);
  if (FAILED(saved)) return saved;
  return OleLoad(storage.get(), site, out);
}

HRESULT OleCreateLink(IMoniker* moniker, IOleClientSite* site, IOleObject** out) {
  if (!moniker || !out) return E_POINTER;
  *out = nullptr;
  Ref link = new_link(moniker);
  const HRESULT bound = query<IOleLink>(link.get())->Update();
  if (FAILED(bound)) return bound;
  if (site) link->SetClientSite(site);
  *out = link.take();
  return S_OK;
}

// If the object's class isn't installed, a stand-in keeps the object's bytes, so that they aren't lost when the
// document is saved.
HRESULT OleLoad(IStorage* storage, IOleClientSite* site, IOleObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const std::shared_ptr<Element> element = element_of(storage);
  if (!element) return E_INVALIDARG;
  const std::shared_ptr<Element> own = control_data(*element);  // null for all objects but controls
  const CLSID id = class_in(*element);
  Ref<IOleObject> object;
  const HRESULT made = make(id, object);
  if (FAILED(made)) {
    *out = new_kept_object(element, id).take();
    return S_OK;
  }
  const HRESULT loaded = load_at_site(object.get(), site, [&] {
    Ref<IStream> stream;
    storage->OpenStream(control_stream, stream.out());
    const Ref data = own ? storage_on(own) : Ref(storage);
    return load(object.get(), data.get(), stream.get());
  });
  if (FAILED(loaded)) return loaded;
  *out = object.take();
  return S_OK;
}

// Controls save into a stream or a storage within the given one (see control_stream), all other objects into the given
// storage itself.
HRESULT OleSave(IOleObject* object, IStorage* storage, int32_t clear_dirty) {
  if (!object || !element_of(storage)) return E_INVALIDARG;
  const Ref persist = query<IPersistStorage>(object);
  Ref<IPersistStreamInit> stream_persist;
  if (!persist) stream_persist = query<IPersistStreamInit>(object);
  if (!persist && !stream_persist) return E_NOINTERFACE;
  CLSID id;
  HRESULT known;
  if (persist) known = persist->GetClassID(&id);
  else known = stream_persist->GetClassID(&id);
  if (FAILED(known)) return known;
  const bool is_control = stream_persist || query<IOleControl>(object);
  if (!is_control) {
    storage->SetClass(&id);
    return persist->Save(storage, clear_dirty);
  }
  Ref<IStream> stream;
  Ref<IStorage> data;
  storage->CreateStream(control_stream, stream.out());
  storage->CreateStorage(control_storage, data.out());
  if (!stream || !data) return E_FAIL;
  data->SetClass(&id);
  if (stream_persist) return stream_persist->Save(stream.get(), clear_dirty);
  return persist->Save(data.get(), clear_dirty);
}

// The first item is the object as it is saved. The further ones are forms for programs that don't know its class.
HRESULT OleGetData(IOleObject* object, const OLECHAR* application, IDataObject** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const Ref storage = storage_on(std::make_shared<Element>());
  const HRESULT saved = OleSave(object, storage.get(), /*clear_dirty=*/0);
  if (FAILED(saved)) return saved;
  SAFEARRAY* file = nullptr;
  const HRESULT made = StgGetBytes(storage.get(), &file);
  if (FAILED(made)) return made;
  const Variant held(file);  // frees the array
  BSTR type = nullptr;
  object->GetUserType(USERCLASSTYPE_FULL, &type);
  const std::string type_name = to_utf8(take_text(type));
  std::vector<DataItem> items{{object_type, std::string(bytes_of(file))}};
  if (const Ref link = moniker_of(object)) {
    BSTR source = nullptr;
    BSTR path = nullptr;
    link->GetDisplayName(&source);
    link->GetFile(&path);
    const std::string source_name = to_utf8(take_text(source));
    items.push_back({object_name_type, "Linked " + type_name + '\n' + source_name});
    items.push_back({link_type, source_name});
    items.push_back({files_type, file_uri(to_utf8(take_text(path))) + "\r\n"});
  } else {
    items.push_back({object_name_type, type_name + '\n' + to_utf8(application ? application : u"")});
  }
  add_own_data(object, items);
  *out = data_object(std::move(items)).take();
  return S_OK;
}

HRESULT OleQueryCreateFromData(IDataObject* data, int32_t link) {
  if (!data) return S_FALSE;
  if (offers(data, link ? link_type : object_type)) return S_OK;
  if (only_file(data)) return S_OK;
  return S_FALSE;
}

// If the data have no object, a copied file is taken.
HRESULT OleCreateFromData(IDataObject* data, int32_t link, IOleClientSite* site, IOleObject** out) {
  if (!data || !out) return E_POINTER;
  *out = nullptr;
  const std::optional<std::string> own = data_of(data, link ? link_type : object_type);
  std::optional<std::string> file;
  if (!own) file = only_file(data);
  if (!own && !file) return DV_E_FORMATETC;
  if (link) {
    Ref<IMoniker> source;
    HRESULT named;
    if (own) named = MkParseDisplayName(to_utf16(*own).c_str(), source.out());
    else named = CreateFileMoniker(to_utf16(*file).c_str(), nullptr, source.out());
    if (FAILED(named)) return named;
    return OleCreateLink(source.get(), site, out);
  }
  if (file) return OleCreateFromFile(to_utf16(*file).c_str(), site, out);
  const Variant bytes(byte_array(*own));
  if (!bytes.parray) return E_OUTOFMEMORY;
  Ref<IStorage> storage;
  const HRESULT opened = StgOpenBytes(bytes.parray, storage.out());
  if (FAILED(opened)) return opened;
  return OleLoad(storage.get(), site, out);
}
