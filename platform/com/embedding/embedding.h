// Objects that live in a window, for which include/kx/controls.h has the functions. This file declares their storage,
// the data that are copied or dragged, links, and the built-in classes for files without a class and for objects whose
// class isn't installed. An object's site is what its container offers to it. A moniker is a name that leads to an
// object: a file, or an item in a file.
#pragma once
#include <functional>
#include <string>

#include "include/kx/controls.h"
#include "platform/com/com.h"
#include "platform/com/compound/compound.h"

namespace kx::com {

// The classes of new_file_object and new_link.
inline constexpr CLSID CLSID_EmbeddedFile = KX_GUID(0x111);
inline constexpr CLSID CLSID_Link = KX_GUID(0x112);

// ---- Storage (storage.cpp). Elements are the storages and streams of a compound file. If the file is open as a
// com::Document, whoever writes to an element also sets the document's `changed`. Otherwise the file isn't written.

Ref<IStorage> storage_on(std::shared_ptr<Element>);
std::shared_ptr<Element> element_of(IStorage*);                             // null when the storage isn't one of ours
std::string read_stream(const Element& storage, std::u16string_view name);  // empty when it isn't there
void write_stream(Element& storage, std::u16string_view name, std::string_view bytes);

// Runs `work`, which calls a component. It is a variable, since features/ole puts another function there, which
// survives the component's faults and then answers false.
extern bool (*run_component)(const std::function<void()>& work);

// ---- What all built-in objects have in common

// An object that can do nothing. Each built-in object overrides the functions that it supports.
class BuiltIn : public Object<IOleObject, IViewObject2, IPersistStorage, IDataObject> {
 public:
  HRESULT SetClientSite(IOleClientSite*) override { return S_OK; }
  HRESULT SetHostNames(const OLECHAR*, const OLECHAR*) override { return S_OK; }
  HRESULT Close(uint32_t) override { return S_OK; }
  HRESULT DoVerb(int32_t, const RECT*) override { return OLEOBJ_E_NOVERBS; }
  HRESULT GetVerb(uint32_t, OLEVERB*) override { return S_FALSE; }
  HRESULT GetUserClassID(CLSID* out) override { return GetClassID(out); }
  HRESULT SetExtent(SIZE size) override {
    extent_ = size;
    return S_OK;
  }
  HRESULT GetExtent(SIZE* out) override {
    *out = extent_;
    return S_OK;
  }
  HRESULT Advise(IAdviseSink*, uint32_t* cookie) override;
  HRESULT Unadvise(uint32_t cookie) override;
  HRESULT GetMiscStatus(uint32_t* out) override {
    *out = 0;
    return S_OK;
  }
  HRESULT IsDirty() override { return dirty_ ? S_OK : S_FALSE; }
  HRESULT InitNew() override { return S_OK; }
  HRESULT GetFormat(uint32_t, BSTR*) override { return S_FALSE; }
  HRESULT GetData(const OLECHAR*, SAFEARRAY**) override { return DV_E_FORMATETC; }
  HRESULT SetData(const OLECHAR*, const SAFEARRAY*) override { return DV_E_FORMATETC; }

 protected:
  // Calls a function of all sinks, which are the listeners that Advise has added. A sink may remove other sinks
  // meanwhile.
  void tell(void (IAdviseSink::*what)());
  SIZE extent_{};       // the size in which the container shows the object
  bool dirty_ = false;  // the object has changed since it was saved

 private:
  std::vector<std::pair<uint32_t, Ref<IAdviseSink>>> sinks_;
  uint32_t last_cookie_ = 0;
};

void draw_labelled(IKX_Canvas&, SIZE, const std::u16string& text);  // a frame around the text
void draw_document(IKX_Canvas&, SIZE, const std::u16string& name);  // the same, with a small sheet of paper in front
// Draws a stored object without loading it: a frame with the name of its file or class.
void draw_name(IKX_Canvas&, SIZE, const Element& storage);

// ---- The built-in objects

Ref<IOleObject> new_file_object();  // is also an IPersistFile
// The path under which other programs find the file of such an object. If the object was loaded from a file, it is this
// file; if it comes from a storage, a copy that is there as long as the object. Empty for all other objects.
std::string file_of(IOleObject*);
Ref<IOleObject> new_link(IMoniker*);
Ref<IOleObject> new_kept_object(std::shared_ptr<Element> storage, const CLSID&);  // for a class that isn't installed

std::u16string name_of_class(const CLSID&);  // from the registry, or "Unknown Type"
Ref<IMoniker> moniker_of(IUnknown* link);    // where the link leads; null when the object is no link

// ---- The classes from which a person chooses

enum class ClassKind { control = CLASSKIND_CONTROL, insertable, programmable };
struct ClassEntry {
  std::u16string name;
  CLSID id;
  std::u16string server;  // the library or program that has the class, as the registry names it
};
std::vector<ClassEntry> list_classes(ClassKind);  // sorted by name; only classes whose file exists

// ---- Data that are copied and dragged (transfer.cpp): bytes by MIME type, the best type first

inline constexpr const OLECHAR* object_type = u"application/x-kx-object";  // a compound file
inline constexpr const OLECHAR* object_name_type =
    u"application/x-kx-object-name";  // two lines: the object's type, and where it comes from
inline constexpr const OLECHAR* link_type = u"application/x-kx-link";  // the name of the link's source
inline constexpr const OLECHAR* files_type = u"text/uri-list";
inline constexpr const OLECHAR* text_type = u"text/plain;charset=utf-8";

struct DataItem {
  std::u16string type;
  std::string bytes;
};
Ref<IDataObject> data_object(std::vector<DataItem>);
std::optional<std::string> data_of(IDataObject*, const OLECHAR* type);
SAFEARRAY* byte_array(std::string_view);
std::string_view bytes_of(const SAFEARRAY*);  // empty when it holds something else

}  // namespace kx::com
