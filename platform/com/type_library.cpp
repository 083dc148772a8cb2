// Type libraries, which describe the types of a component: their members with names, numbers and parameters. A file
// consists of "KXTL", a version, the tables in the order of `walk`, and a checksum of everything before it. Numbers are
// little-endian. In front of a text or table stands its length, in 32 bits. The whole file is checked when it is read.
#include <cstring>
#include <filesystem>

#include "platform/com/com.h"
#include "platform/file/paths.h"
#include "platform/file/safe_update.h"
#include "platform/file/whole_file.h"
#include "platform/settings/settings.h"

namespace kx::com {
namespace {

constexpr std::string_view head("KXTL\1\0\0\0", 8);  // version 1
constexpr uintmax_t largest_file = 64 << 20;         // bytes

// The numbers of locales. The registry's keys have them in hexadecimal.
constexpr LCID users_locale = 0x400;
constexpr LCID systems_locale = 0x800;
constexpr LCID neutral_locale = 0;
constexpr LCID english = 9;
constexpr LCID language_bits = 0x3FF;  // the part of a locale that is its language

uint32_t checksum(std::string_view bytes) {  // FNV-1a
  uint32_t sum = 2166136261;
  for (const char byte : bytes) sum = (sum ^ uint8_t(byte)) * 16777619;
  return sum;
}

// ---- The format. The same functions are used for reading and for writing
// `io` is the LibraryWriter or the LibraryReader below. `plain` passes numbers on as they are; `refers_to` notes the
// number of another type, so that the LibraryReader can check it.

void walk(auto& io, SAFEARRAYBOUND& b) { io.plain(b.cElements, b.lLbound); }
void walk(auto& io, TYPEDESC& t) {
  io.plain(t.vt, t.inner, t.hreftype);  // inner: what a pointer leads to, or the items of an array
  io.table(t.cDims, t.rgbounds);
  if (t.vt == VT_USERDEFINED || t.inner == VT_USERDEFINED) io.refers_to(t.hreftype);
}
void walk(auto& io, ELEMDESC& parameter) {
  io.text(parameter.name);
  walk(io, parameter.tdesc);
  io.plain(parameter.wParamFlags);
}
void walk(auto& io, FUNCDESC& function) {
  io.text(function.name);
  io.plain(function.memid, function.invkind, function.wFuncFlags);
  io.table(function.cParams, function.rgParams);
  walk(io, function.result);
}
void walk(auto& io, VARDESC& variable) {
  io.text(variable.name);
  io.plain(variable.memid, variable.wVarFlags, variable.value);
  walk(io, variable.tdesc);
}
void walk(auto& io, IMPLDESC& implemented) {
  io.plain(implemented.hreftype, implemented.flags);
  io.refers_to(implemented.hreftype);
}
void walk(auto& io, TYPEATTR& type) {
  io.text(type.name);
  io.text(type.documentation);
  io.plain(type.guid, type.typekind, type.wTypeFlags);
  walk(io, type.tdescAlias);
  io.table(type.cFuncs, type.rgFuncs);
  io.table(type.cVars, type.rgVars);
  io.table(type.cImplTypes, type.rgImplTypes);
}
void walk(auto& io, TLIBATTR& library) {
  io.text(library.name);
  io.text(library.documentation);
  io.text(library.helpfile);
  io.plain(library.guid, library.wMajorVerNum, library.wMinorVerNum, library.lcid, library.helpcontext);
  io.table(library.cTypes, library.rgTypes);
}

// A table whose pointer is null counts as empty, whatever its count says.
struct LibraryWriter {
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
    for (Row row : std::span(rows, count)) walk(*this, row);  // a copy, since `walk` wants rows that can be changed
  }
  void refers_to(uint16_t) {}  // checked when the file is read
  std::string bytes{head};
};

struct Damaged {};  // thrown by the LibraryReader

// Fills the tables from `rest`. The tables point into `blocks`, which live as long as the library. Each count is
// compared with the bytes that are left, so a damaged file can't make this allocate much memory.
struct LibraryReader {
  void take(void* to, size_t size) {
    if (size > rest.size()) throw Damaged();
    std::memcpy(to, rest.data(), size);
    rest.remove_prefix(size);
  }
  void plain(auto&... values) { (take(&values, sizeof values), ...); }
  template <class Row>
  Row* room(size_t count) {  // all zeros
    return static_cast<Row*>(blocks.emplace_back(std::shared_ptr<Row[]>(new Row[count]())).get());
  }
  void text(const OLECHAR*& text) {
    uint32_t length;
    plain(length);
    if (length > rest.size() / 2) throw Damaged();
    OLECHAR* const units = room<OLECHAR>(length + 1);  // with a zero at the end
    take(units, size_t(length) * 2);
    text = units;
    if (std::u16string_view(text).size() != length) throw Damaged();  // there is a zero within the text
  }
  template <class Row>
  void table(uint32_t& count, const Row*& rows) {
    constexpr size_t shortest_row = 4;  // bytes
    plain(count);
    if (count > rest.size() / shortest_row) throw Damaged();
    if (count >= HREF_IUNKNOWN) throw Damaged();  // from this number on, references mean built-in types
    Row* const read = count ? room<Row>(count) : nullptr;
    for (uint32_t i = 0; i < count; ++i) walk(*this, read[i]);
    rows = read;
  }
  void refers_to(uint16_t type) {
    if (type < HREF_IUNKNOWN) types_needed = std::max<uint32_t>(types_needed, type + 1);
  }

  std::string_view rest;
  std::vector<std::shared_ptr<void>>& blocks;
  uint32_t types_needed = 0;  // how many types the references need
};

// An alias may only refer to an earlier type, and a type may only implement earlier types. So these references never
// form a ring.
bool is_sound(const TLIBATTR& library) {
  for (uint32_t i = 0; i < library.cTypes; ++i) {
    const auto is_earlier = [i](uint16_t other) { return other < i || other >= HREF_IUNKNOWN; };
    const TYPEATTR& type = library.rgTypes[i];
    if (type.typekind > TKIND_ALIAS) return false;  // there is no such kind
    const TYPEDESC& alias = type.tdescAlias;
    const bool names_type = alias.vt == VT_USERDEFINED || alias.inner == VT_USERDEFINED;
    if (names_type && !is_earlier(alias.hreftype)) return false;
    for (const IMPLDESC& other : std::span(type.rgImplTypes, type.cImplTypes)) {
      if (!is_earlier(other.hreftype)) return false;
    }
  }
  return true;
}

struct TypeLibrary final : Object<ITypeLib> {
  const TLIBATTR* GetLibAttr() override { return &tables; }
  HRESULT GetTypeInfo(uint32_t index, ITypeInfo** out) override;
  HRESULT GetTypeInfoOfGuid(const GUID* id, ITypeInfo** out) override {
    if (!id) return E_POINTER;
    uint32_t index = 0;
    while (index < tables.cTypes && tables.rgTypes[index].guid != *id) ++index;
    return GetTypeInfo(index, out);
  }
  TLIBATTR tables{};
  std::vector<std::shared_ptr<void>> blocks;
};

// The library stays loaded as long as this object is held.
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

  // The first name is that of a member. Further names are those of its parameters, whose ids are their places from 0.
  HRESULT GetIDsOfNames(const OLECHAR* const* names, uint32_t count, DISPID* ids) override {
    if (!count || !ids || !names) return E_INVALIDARG;
    if (std::count(names, names + count, nullptr)) return E_INVALIDARG;
    std::fill_n(ids, count, DISPID_UNKNOWN);
    for (const TYPEATTR* type : with_interfaces()) {
      for (const FUNCDESC& function : std::span(type->rgFuncs, type->cFuncs)) {
        if (!same_name(function.name, names[0])) continue;
        ids[0] = function.memid;
        for (uint32_t i = 1; i < count; ++i) ids[i] = parameter(function, names[i]);
        const bool all_known = std::count(ids + 1, ids + count, DISPID_UNKNOWN) == 0;
        return all_known ? S_OK : DISP_E_UNKNOWNNAME;
      }
      for (const VARDESC& variable : std::span(type->rgVars, type->cVars)) {
        if (!same_name(variable.name, names[0])) continue;
        ids[0] = variable.memid;
        return count == 1 ? S_OK : DISP_E_UNKNOWNNAME;  // a variable has no parameters
      }
    }
    return DISP_E_UNKNOWNNAME;
  }

  HRESULT GetRefTypeInfo(uint16_t other, ITypeInfo** out) override {
    static constexpr TYPEATTR built_in[] = {{u"IUnknown", u"", IID_IUnknown, TKIND_INTERFACE},
                                            {u"IDispatch", u"", IID_IDispatch, TKIND_INTERFACE}};
    if (!out) return E_POINTER;
    if (other < HREF_IUNKNOWN) return library_->GetTypeInfo(other, out);
    *out = Ref(new TypeInfo(library_.get(), built_in[other - HREF_IUNKNOWN])).take();
    return S_OK;
  }
  HRESULT GetContainingTypeLib(ITypeLib** out) override {
    if (!out) return E_POINTER;
    *out = Ref(library_).take();
    return S_OK;
  }

 private:
  // If parameters have the same name, the last one counts.
  static DISPID parameter(const FUNCDESC& function, const OLECHAR* name) {
    for (uint32_t i = function.cParams; i--;) {
      if (same_name(function.rgParams[i].name, name)) return DISPID(i);
    }
    return DISPID_UNKNOWN;
  }

  // The type and all types that it implements, directly or through other types. Interfaces for the type's events
  // (IMPLTYPEFLAG_FSOURCE) don't count, since its listeners implement those.
  std::vector<const TYPEATTR*> with_interfaces() const {
    std::vector<const TYPEATTR*> all{&type_};
    std::vector<bool> seen(library_->tables.cTypes);
    for (size_t i = 0; i < all.size(); ++i) {  // `all` grows meanwhile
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
  if (!out) return E_POINTER;
  *out = nullptr;
  if (index >= tables.cTypes) return TYPE_E_ELEMENTNOTFOUND;
  *out = Ref(new TypeInfo(this, tables.rgTypes[index])).take();
  return S_OK;
}

}  // namespace

std::string type_library_bytes(const TLIBATTR& given) {
  LibraryWriter writer;
  TLIBATTR tables = given;  // `walk` wants tables that can be changed
  walk(writer, tables);
  writer.plain(checksum(writer.bytes));
  return std::move(writer.bytes);
}

Ref<ITypeLib> read_type_library(std::string_view bytes) {
  if (!bytes.starts_with(head)) return {};
  const Ref library(new TypeLibrary);
  LibraryReader reader{bytes.substr(head.size()), library->blocks};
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

HRESULT load_type_library_of(const CLSID& type, ITypeLib** out) {
  *out = nullptr;
  const std::u16string library = class_value(class_key(type) + u"\\TypeLib").value_or(u"");
  GUID id;
  if (FAILED(CLSIDFromString(library.c_str(), &id))) return TYPE_E_LIBNOTREGISTERED;
  const std::u16string version = class_value(class_key(type) + u"\\Version").value_or(u"1.0");
  const size_t point = version.find(u'.');
  const auto major = uint16_t(parse_longlong(version));  // the digits up to the point
  const auto minor = uint16_t(point == version.npos ? 0 : parse_longlong(version.substr(point + 1)));
  return LoadRegTypeLib(&id, major, minor, users_locale, out);
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

// The tables are written as a file would have them and read back. So the library owns copies of the tables, and they
// are checked like those of a file.
HRESULT CreateTypeLib(const TLIBATTR* tables, ITypeLib** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  if (!tables) return E_INVALIDARG;
  *out = read_type_library(type_library_bytes(*tables)).take();
  return *out ? S_OK : E_INVALIDARG;
}

HRESULT SaveTypeLib(ITypeLib* library, const OLECHAR* path) {
  if (!library || !path || !*path) return E_INVALIDARG;
  if (!replace_file(native_path(path), type_library_bytes(*library->GetLibAttr()))) return TYPE_E_IOERROR;
  return S_OK;
}

HRESULT LoadTypeLib(const OLECHAR* name, ITypeLib** out) {
  if (!out) return E_POINTER;
  *out = nullptr;
  const std::string path = native_path(name ? name : u"");
  std::error_code error;
  // The size also counts as too large if there is no file.
  if (std::filesystem::file_size(path, error) > largest_file) return TYPE_E_CANTLOADLIBRARY;
  const auto bytes = read_whole_file(path);
  if (!bytes) return TYPE_E_CANTLOADLIBRARY;
  *out = read_type_library(*bytes).take();
  return *out ? S_OK : TYPE_E_INVDATAREAD;
}

// A library can have a file for each locale. The first of `locales` that has a file is taken: the wanted locale and the
// next best ones come first, then all others that the library has.
HRESULT LoadRegTypeLib(const GUID* id, uint16_t major, uint16_t minor, LCID wanted, ITypeLib** out) {
  if (!id || !out) return E_POINTER;
  const std::u16string key = format_text(u"TypeLib\\%s\\%d.%d", text_of(*id), major, minor);
  std::vector<std::u16string> locales;
  for (const LCID locale : {wanted, wanted & language_bits, systems_locale, neutral_locale, english})
    locales.push_back(format_text(u"%X", locale));
  if (const auto all = registry().keys(u"HKEY_CLASSES_ROOT\\" + key))
    locales.insert(locales.end(), all->begin(), all->end());
  for (const std::u16string& locale : locales) {
    const auto path = class_value(key + u"\\" + locale + u"\\Win32");
    if (path) return LoadTypeLib(path->c_str(), out);
  }
  *out = nullptr;
  return TYPE_E_LIBNOTREGISTERED;
}
