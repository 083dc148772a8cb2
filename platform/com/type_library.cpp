// Type libraries. A file is "KXTL", a version, the tables in the order of `walk`, and a checksum of all before it.
// Numbers are little-endian; a text or table has a 32-bit count in front. It is checked whole when it is read.
#include <cstring>
#include <filesystem>

#include "platform/com/com.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/settings/settings.h"

namespace kx::com {
namespace {

constexpr std::string_view head("KXTL\1\0\0\0", 8);
constexpr uintmax_t largest_file = 64 << 20;

uint32_t checksum(std::string_view bytes) {  // FNV-1a
  uint32_t sum = 2166136261;
  for (const char byte : bytes) sum = (sum ^ uint8_t(byte)) * 16777619;
  return sum;
}

// ---- One description of the format serves reading and writing

void walk(auto& io, SAFEARRAYBOUND& b) { io.plain(b.cElements, b.lLbound); }
void walk(auto& io, TYPEDESC& t) {
  io.plain(t.vt, t.inner, t.hreftype);
  io.table(t.cDims, t.rgbounds);
  if (t.vt == VT_USERDEFINED || t.inner == VT_USERDEFINED) io.refers_to(t.hreftype);
}
void walk(auto& io, ELEMDESC& e) {
  io.text(e.name);
  walk(io, e.tdesc);
  io.plain(e.wParamFlags);
}
void walk(auto& io, FUNCDESC& f) {
  io.text(f.name);
  io.plain(f.memid, f.invkind, f.wFuncFlags);
  io.table(f.cParams, f.rgParams);
  walk(io, f.result);
}
void walk(auto& io, VARDESC& v) {
  io.text(v.name);
  io.plain(v.memid, v.wVarFlags, v.value);
  walk(io, v.tdesc);
}
void walk(auto& io, IMPLDESC& i) {
  io.plain(i.hreftype, i.flags);
  io.refers_to(i.hreftype);
}
void walk(auto& io, TYPEATTR& t) {
  io.text(t.name);
  io.text(t.documentation);
  io.plain(t.guid, t.typekind, t.wTypeFlags);
  walk(io, t.tdescAlias);
  io.table(t.cFuncs, t.rgFuncs);
  io.table(t.cVars, t.rgVars);
  io.table(t.cImplTypes, t.rgImplTypes);
}
void walk(auto& io, TLIBATTR& l) {
  io.text(l.name);
  io.text(l.documentation);
  io.text(l.helpfile);
  io.plain(l.guid, l.wMajorVerNum, l.wMinorVerNum, l.lcid, l.helpcontext);
  io.table(l.cTypes, l.rgTypes);
}

// A place without rows counts as an empty table, whatever its number says.
struct Writer {
  void plain(const auto&... values) { (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...); }
  void text(const OLECHAR* given) {
    const std::u16string_view text = given ? given : u"";
    plain(uint32_t(text.size()));
    bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  }
  template <class Row>
  void table(uint32_t count, const Row* rows) {
    if (!rows) count = 0;
    plain(count);
    for (Row row : std::span(rows, count)) walk(*this, row);
  }
  void refers_to(uint16_t) {}
  std::string bytes{head};
};

struct Damaged {};

// The tables point into `blocks`, which live as long as the library. No count is believed before the bytes are there.
struct Reader {
  void take(void* to, size_t size) {
    if (size > rest.size()) throw Damaged();
    std::memcpy(to, rest.data(), size);
    rest.remove_prefix(size);
  }
  void plain(auto&... values) { (take(&values, sizeof values), ...); }
  template <class Row>
  Row* room(size_t count) {
    return static_cast<Row*>(blocks.emplace_back(std::shared_ptr<Row[]>(new Row[count]())).get());
  }
  void text(const OLECHAR*& text) {
    uint32_t length;
    plain(length);
    if (length > rest.size() / 2) throw Damaged();
    OLECHAR* const units = room<OLECHAR>(length + 1);
    take(units, size_t(length) * 2);
    text = units;
    if (std::u16string_view(text).size() != length) throw Damaged();  // a zero within
  }
  template <class Row>
  void table(uint32_t& count, const Row*& rows) {
    plain(count);
    if (count > rest.size() / 4 || count >= HREF_IUNKNOWN) throw Damaged();
    Row* const read = count ? room<Row>(count) : nullptr;
    for (uint32_t i = 0; i < count; ++i) walk(*this, read[i]);
    rows = read;
  }
  void refers_to(uint16_t type) {
    if (type < HREF_IUNKNOWN) types_needed = std::max<uint32_t>(types_needed, type + 1);
  }

  std::string_view rest;
  std::vector<std::shared_ptr<void>>& blocks;
  uint32_t types_needed = 0;
};

// A type stands only on types before it, so nobody who follows them can go round in a ring.
bool is_sound(const TLIBATTR& library) {
  for (uint32_t i = 0; i < library.cTypes; ++i) {
    const auto is_earlier = [i](uint16_t other) { return other < i || other >= HREF_IUNKNOWN; };
    const TYPEATTR& type = library.rgTypes[i];
    if (type.typekind > TKIND_ALIAS) return false;
    const TYPEDESC& alias = type.tdescAlias;
    const bool names_type = alias.vt == VT_USERDEFINED || alias.inner == VT_USERDEFINED;
    if (names_type && !is_earlier(alias.hreftype)) return false;
    for (const IMPLDESC& other : std::span(type.rgImplTypes, type.cImplTypes)) {
      if (!is_earlier(other.hreftype)) return false;
    }
  }
  return true;
}

// A library that was read, with the memory of its tables.
struct TypeLibrary final : Object<ITypeLib> {
  const TLIBATTR* GetLibAttr() override { return &tables; }
  HRESULT GetTypeInfo(uint32_t index, ITypeInfo** out) override;
  HRESULT GetTypeInfoOfGuid(const GUID* id, ITypeInfo** out) override {
    uint32_t index = 0;
    while (index < tables.cTypes && tables.rgTypes[index].guid != *id) ++index;
    return GetTypeInfo(index, out);
  }
  TLIBATTR tables{};
  std::vector<std::shared_ptr<void>> blocks;
};

// One of its types.
class TypeInfo final : public Object<ITypeInfo> {
 public:
  TypeInfo(TypeLibrary* library, const TYPEATTR& type) : library_(library), type_(type) {}
  const TYPEATTR* GetTypeAttr() override { return &type_; }

  const FUNCDESC* GetFuncDesc(DISPID id, uint16_t kind) override {
    for (const TYPEATTR* type : with_interfaces())
      for (const FUNCDESC& function : std::span(type->rgFuncs, type->cFuncs))
        if (function.memid == id && function.invkind & kind) return &function;
    return nullptr;
  }

  // Further names are those of parameters, which get their places.
  HRESULT GetIDsOfNames(const OLECHAR* const* names, uint32_t count, DISPID* ids) override {
    if (!count) return E_INVALIDARG;
    std::fill_n(ids, count, DISPID_UNKNOWN);
    for (const TYPEATTR* type : with_interfaces()) {
      for (const FUNCDESC& function : std::span(type->rgFuncs, type->cFuncs)) {
        if (!same_name(function.name, names[0])) continue;
        ids[0] = function.memid;
        for (uint32_t i = 1; i < count; ++i) ids[i] = parameter(function, names[i]);
        const bool all_known = !std::count(ids + 1, ids + count, DISPID_UNKNOWN);
        return all_known ? S_OK : DISP_E_UNKNOWNNAME;
      }
      for (const VARDESC& variable : std::span(type->rgVars, type->cVars)) {
        if (!same_name(variable.name, names[0])) continue;
        ids[0] = variable.memid;
        return count == 1 ? S_OK : DISP_E_UNKNOWNNAME;
      }
    }
    return DISP_E_UNKNOWNNAME;
  }

  HRESULT GetRefTypeInfo(uint16_t other, ITypeInfo** out) override {
    static constexpr TYPEATTR known[] = {{u"IUnknown", u"", IID_IUnknown, TKIND_INTERFACE},
                                         {u"IDispatch", u"", IID_IDispatch, TKIND_INTERFACE}};
    if (other < HREF_IUNKNOWN) return library_->GetTypeInfo(other, out);
    *out = Ref(new TypeInfo(library_.get(), known[other - HREF_IUNKNOWN])).take();
    return S_OK;
  }
  HRESULT GetContainingTypeLib(ITypeLib** out) override {
    *out = Ref(library_).take();
    return S_OK;
  }

 private:
  // Of parameters with the same name, the last counts.
  static DISPID parameter(const FUNCDESC& function, const OLECHAR* name) {
    for (uint32_t i = function.cParams; i--;) {
      if (same_name(function.rgParams[i].name, name)) return DISPID(i);
    }
    return DISPID_UNKNOWN;
  }

  // The type and all that it stands on, but not the interfaces through which it tells of events.
  std::vector<const TYPEATTR*> with_interfaces() const {
    std::vector<const TYPEATTR*> all{&type_};
    std::vector<bool> seen(library_->tables.cTypes);
    for (size_t i = 0; i < all.size(); ++i) {
      for (const IMPLDESC& other : std::span(all[i]->rgImplTypes, all[i]->cImplTypes)) {
        const bool is_built_in = other.hreftype >= HREF_IUNKNOWN;
        if (is_built_in || other.flags & IMPLTYPEFLAG_FSOURCE || seen[other.hreftype]) continue;
        seen[other.hreftype] = true;
        all.push_back(&library_->tables.rgTypes[other.hreftype]);
      }
    }
    return all;
  }

  const Ref<TypeLibrary> library_;
  const TYPEATTR& type_;
};

HRESULT TypeLibrary::GetTypeInfo(uint32_t index, ITypeInfo** out) {
  *out = nullptr;
  if (index >= tables.cTypes) return TYPE_E_ELEMENTNOTFOUND;
  *out = Ref(new TypeInfo(this, tables.rgTypes[index])).take();
  return S_OK;
}

}  // namespace

std::string type_library_bytes(const TLIBATTR& given) {
  Writer writer;
  TLIBATTR tables = given;
  walk(writer, tables);
  writer.plain(checksum(writer.bytes));
  return std::move(writer.bytes);
}

Ref<ITypeLib> read_type_library(std::string_view bytes) {
  if (!bytes.starts_with(head)) return {};
  const Ref library(new TypeLibrary);
  Reader reader{bytes.substr(head.size()), library->blocks};
  uint32_t sum;
  try {
    walk(reader, library->tables);
    reader.plain(sum);
  } catch (const Damaged&) {
    return {};
  }
  const bool is_whole = reader.rest.empty() && sum == checksum(bytes.substr(0, bytes.size() - sizeof sum));
  if (!is_whole || reader.types_needed > library->tables.cTypes) return {};
  if (!is_sound(library->tables)) return {};
  return library.get();
}

// A class without a version has 1.0.
HRESULT load_type_library_of(const CLSID& type, ITypeLib** out) {
  *out = nullptr;
  const std::u16string library = class_value(class_key(type) + u"\\TypeLib").value_or(u"");
  GUID id;
  if (FAILED(CLSIDFromString(library.c_str(), &id))) return TYPE_E_LIBNOTREGISTERED;
  const std::u16string version = class_value(class_key(type) + u"\\Version").value_or(u"1.0");
  const size_t point = version.find(u'.');
  const auto major = uint16_t(parse_longlong(version));
  const auto minor = uint16_t(point == version.npos ? 0 : parse_longlong(version.substr(point + 1)));
  return LoadRegTypeLib(&id, major, minor, 1024, out);
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

// By way of the file's form, so that the library owns copies, and is checked as a file is.
HRESULT CreateTypeLib(const TLIBATTR* tables, ITypeLib** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!tables) return E_INVALIDARG;
  *out = read_type_library(type_library_bytes(*tables)).take();
  return *out ? S_OK : E_INVALIDARG;
}

HRESULT SaveTypeLib(ITypeLib* library, const OLECHAR* path) {
  if (!library || !path || !*path) return E_INVALIDARG;
  const bool saved = replace_file(native_path(path), type_library_bytes(*library->GetLibAttr()));
  return saved ? S_OK : TYPE_E_IOERROR;
}

HRESULT LoadTypeLib(const OLECHAR* name, ITypeLib** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const std::string path = native_path(name ? name : u"");
  std::error_code error;
  if (std::filesystem::file_size(path, error) > largest_file) return TYPE_E_CANTLOADLIBRARY;  // or there is none
  const auto bytes = read_whole_file(path);
  if (!bytes) return TYPE_E_CANTLOADLIBRARY;
  *out = read_type_library(*bytes).take();
  return *out ? S_OK : TYPE_E_INVDATAREAD;
}

// The locale that is asked for, its language, the system's, the neutral one, English; then whichever there is.
HRESULT LoadRegTypeLib(const GUID* id, uint16_t major, uint16_t minor, LCID wanted, ITypeLib** out) {
  if (!id || !out) return E_POINTER;
  const std::u16string key = format_text(u"TypeLib\\%s\\%d.%d", text_of(*id), major, minor);
  std::vector<std::u16string> locales;
  for (const LCID locale : {wanted, wanted & 0x3FF, 2048u, 0u, 9u}) locales.push_back(format_text(u"%X", locale));
  if (const auto all = registry().keys(u"HKEY_CLASSES_ROOT\\" + key))
    locales.insert(locales.end(), all->begin(), all->end());
  for (const std::u16string& locale : locales) {
    const auto path = class_value(key + u"\\" + locale + u"\\Win32");
    if (path) return LoadTypeLib(path->c_str(), out);
  }
  *out = nullptr;
  return TYPE_E_LIBNOTREGISTERED;
}
