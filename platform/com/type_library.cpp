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

struct Writer {
  void plain(const auto&... values) { (bytes.append(reinterpret_cast<const char*>(&values), sizeof values), ...); }
  void text(const OLECHAR* given) {
    const std::u16string_view text = given ? given : u"";
    plain(uint32_t(text.size()));
    bytes.append(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  }
  template <class Row>
  void table(uint32_t count, const Row* rows) {
    plain(rows ? count : 0);
    for (Row row : std::span(rows, rows ? count : 0)) walk(*this, row);
  }
  void refers_to(uint16_t) {}
  std::string bytes{head};
};

struct Damaged {};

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
    if (std::u16string_view(text = units).size() != length) throw Damaged();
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
    types_needed = std::max<uint32_t>(types_needed, type < HREF_IUNKNOWN ? type + 1 : 0);
  }

  std::string_view rest;
  std::vector<std::shared_ptr<void>>& blocks;
  uint32_t types_needed = 0;
};

// A type stands only on types before it, so nobody who follows them can go round in a ring.
bool is_sound(const TLIBATTR& library) {
  for (uint32_t i = 0; i < library.cTypes; ++i) {
    const TYPEATTR& type = library.rgTypes[i];
    const auto earlier = [i](uint16_t other) { return other < i || other >= HREF_IUNKNOWN; };
    const TYPEDESC& alias = type.tdescAlias;
    if (type.typekind > TKIND_ALIAS) return false;
    if ((alias.vt == VT_USERDEFINED || alias.inner == VT_USERDEFINED) && !earlier(alias.hreftype)) return false;
    for (const IMPLDESC& other : std::span(type.rgImplTypes, type.cImplTypes))
      if (!earlier(other.hreftype)) return false;
  }
  return true;
}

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
        for (uint32_t i = 1; i < count; ++i)
          for (uint32_t p = 0; p < function.cParams; ++p)
            if (same_name(function.rgParams[p].name, names[i])) ids[i] = DISPID(p);
        return std::count(ids + 1, ids + count, DISPID_UNKNOWN) ? DISP_E_UNKNOWNNAME : S_OK;
      }
      for (const VARDESC& variable : std::span(type->rgVars, type->cVars))
        if (same_name(variable.name, names[0])) {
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
  std::vector<const TYPEATTR*> with_interfaces() const {
    std::vector<const TYPEATTR*> all{&type_};
    std::vector<bool> seen(library_->tables.cTypes);
    for (size_t i = 0; i < all.size(); ++i)
      for (const IMPLDESC& other : std::span(all[i]->rgImplTypes, all[i]->cImplTypes)) {
        if (other.hreftype >= HREF_IUNKNOWN || other.flags & IMPLTYPEFLAG_FSOURCE || seen[other.hreftype]) continue;
        seen[other.hreftype] = true;
        all.push_back(&library_->tables.rgTypes[other.hreftype]);
      }
    return all;
  }

  const Ref<TypeLibrary> library_;
  const TYPEATTR& type_;
};

HRESULT TypeLibrary::GetTypeInfo(uint32_t index, ITypeInfo** out) {
  *out = index < tables.cTypes ? Ref(new TypeInfo(this, tables.rgTypes[index])).take() : nullptr;
  return *out ? S_OK : TYPE_E_ELEMENTNOTFOUND;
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
  const bool whole = reader.rest.empty() && reader.types_needed <= library->tables.cTypes && is_sound(library->tables);
  return whole && sum == checksum(bytes.substr(0, bytes.size() - 4)) ? library.get() : nullptr;
}

HRESULT load_type_library_of(const CLSID& type, ITypeLib** out) {
  GUID id;
  *out = nullptr;
  if (FAILED(CLSIDFromString(class_value(class_key(type) + u"\\TypeLib").value_or(u"").c_str(), &id)))
    return TYPE_E_LIBNOTREGISTERED;
  const std::u16string version = class_value(class_key(type) + u"\\Version").value_or(u"1.0");
  const size_t point = version.find(u'.');
  const auto major = uint16_t(parse_longlong(version));
  const auto minor = uint16_t(point == version.npos ? 0 : parse_longlong(version.substr(point + 1)));
  return LoadRegTypeLib(&id, major, minor, 1024, out);
}

}  // namespace kx::com

using namespace kx;
using namespace kx::com;

HRESULT CreateTypeLib(const TLIBATTR* tables, ITypeLib** out) {
  if (!out) return E_POINTER;
  *out = tables ? read_type_library(type_library_bytes(*tables)).take() : nullptr;
  return *out ? S_OK : E_INVALIDARG;
}

HRESULT SaveTypeLib(ITypeLib* library, const OLECHAR* path) {
  if (!library || !path || !*path) return E_INVALIDARG;
  return replace_file(native_path(path), type_library_bytes(*library->GetLibAttr())) ? S_OK : TYPE_E_IOERROR;
}

HRESULT LoadTypeLib(const OLECHAR* name, ITypeLib** out) {
  if (!out) return E_POINTER;
  const std::string path = native_path(name ? name : u"");
  std::error_code error;
  const auto bytes = std::filesystem::file_size(path, error) <= largest_file ? read_whole_file(path) : std::nullopt;
  *out = nullptr;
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
  for (const std::u16string& locale : locales)
    if (const auto path = class_value(key + u"\\" + locale + u"\\Win32")) return LoadTypeLib(path->c_str(), out);
  *out = nullptr;
  return TYPE_E_LIBNOTREGISTERED;
}
