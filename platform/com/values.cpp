// Texts, variants and arrays, and how one type of value becomes another.
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "platform/com/com.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr double day_of_zero = 15018;  // 1899-12-30 as a day number
constexpr uint64_t most_elements = 1 << 28, most_bytes = 0x7FFF'FFFF;

// Takes the value over; the place's old one is freed.
HRESULT store(void* place, VARTYPE type, Variant value) {
  if (value.vt != type && type != VT_VARIANT) {
    if (const HRESULT result = VariantChangeType(&value, &value, type); FAILED(result)) return result;
  }
  Variant old = Variant::of_type(type);
  const VARIANT taken = value.take();
  const bool whole = type == VT_VARIANT;
  std::memcpy(whole ? static_cast<void*>(&old) : old.words, place, size_of(type));
  std::memcpy(place, whole ? static_cast<const void*>(&taken) : taken.words, size_of(type));
  return S_OK;
}

VARIANT value_at(const void* place, VARTYPE type) {
  VARIANT value{.vt = type};
  std::memcpy(type == VT_VARIANT ? static_cast<void*>(&value) : value.words, place, size_of(type));
  return value;
}

std::optional<uint32_t> place_of(const SAFEARRAY* array, const int32_t* subscripts) {
  if (!array || !subscripts) return {};
  uint32_t place = 0;
  for (int d = array->cDims; d--;) {
    const int64_t step = int64_t(subscripts[d]) - array->rgsabound[d].lLbound;
    if (step < 0 || step >= array->rgsabound[d].cElements) return {};
    place = place * array->rgsabound[d].cElements + uint32_t(step);
  }
  return place;
}

HRESULT copy_array(const SAFEARRAY& from, VARTYPE type, Variant& to) {
  to = Variant(SafeArrayCreate(type, from.cDims, from.rgsabound));
  if (!to.parray) return E_OUTOFMEMORY;
  if (type == VT_UI1 && from.vt == VT_UI1) {
    std::memcpy(to.parray->pvData, from.pvData, from.cElements);
    return S_OK;
  }
  for (uint32_t i = 0; i < from.cElements; ++i)
    if (const HRESULT result = set_element(*to.parray, i, Variant::copy(element(from, i))); FAILED(result))
      return result;
  return S_OK;
}

// A long double holds every whole number of 64 bits.
std::optional<long double> number_of(const VARIANT& v) {
  switch (v.vt) {
    case VT_EMPTY: return 0;
    case VT_I1: return v.cVal;
    case VT_UI1: return v.bVal;
    case VT_I2: return v.iVal;
    case VT_UI2: return v.uiVal;
    case VT_BOOL: return v.boolVal ? -1 : 0;
    case VT_I4:
    case VT_INT:
    case VT_ERROR: return v.lVal;
    case VT_UI4:
    case VT_UINT: return v.ulVal;
    case VT_I8: return v.llVal;
    case VT_UI8: return v.ullVal;
    case VT_CY: return v.cyVal / 10000.0L;
    case VT_R4: return v.fltVal;
    case VT_R8:
    case VT_DATE: return v.dblVal;
    case VT_BSTR: {
      const std::u16string_view text = text_of(v.bstrVal);
      if (same_name(text, u"true") || same_name(text, u"false")) return text.size() == 4 ? -1 : 0;
      if (!is_number(text)) return {};
      const bool whole = text.size() <= 19 && text.find_first_of(u".eE") == text.npos;
      return whole ? static_cast<long double>(parse_longlong(text)) : parse_double(text);
    }
    default: return {};
  }
}

HRESULT number_as(long double number, VARTYPE type, Variant& to) {
  if (type == VT_BOOL) {
    to = Variant::boolean(number != 0);
    return S_OK;
  }
  if (type == VT_R8) {
    to = Variant(double(number));
    return S_OK;
  }
  if (type == VT_DATE) {
    to = Variant(double(number), type);
    return from_ole_date(to.date) ? S_OK : DISP_E_OVERFLOW;
  }
  if (type == VT_R4) {
    if (std::isfinite(number) && std::fabs(number) > 3.4028235e38L) return DISP_E_OVERFLOW;
    to = Variant::of_type(type);
    to.fltVal = float(number);
    return S_OK;
  }
  const bool has_sign = type != VT_UI1 && type != VT_UI2 && type != VT_UI4 && type != VT_UI8 && type != VT_UINT;
  const long double whole = std::nearbyint(type == VT_CY ? number * 10000 : number);
  const long double limit = std::ldexp(1.0L, int(size_of(type)) * 8 - has_sign);
  if (!(whole < limit && whole >= (has_sign ? -limit : 0))) return DISP_E_OVERFLOW;
  to = Variant::of_type(type, has_sign ? int64_t(whole) : int64_t(uint64_t(whole)));
  return S_OK;
}

std::optional<std::u16string> text_for(const VARIANT& v) {
  if (v.vt == VT_EMPTY) return u"";
  if (v.vt == VT_BOOL) return v.boolVal ? u"true" : u"false";
  if (v.vt == VT_R4) return double_text(v.fltVal, 7);
  if (v.vt == VT_R8) return double_text(v.dblVal);
  if (v.vt == VT_UI8) return format_text(u"%llu", v.ullVal);
  if (v.vt == VT_CY) {
    const uint64_t size = v.cyVal < 0 ? 0 - v.ullVal : v.ullVal;
    return format_text(u"%s%llu.%04d", v.cyVal < 0 ? "-" : "", size / 10000, int(size % 10000));
  }
  if (v.vt == VT_DATE) {
    const std::optional<DateTime> d = from_ole_date(v.date);
    if (!d) return {};
    return format_text(u"%04d-%02d-%02d %02d:%02d:%02d", d->year + 1900, d->month + 1, d->day, d->hour, d->minute,
                       d->second);
  }
  const std::optional<long double> number = number_of(v);
  return number ? std::optional(longlong_text(int64_t(*number))) : std::nullopt;
}

HRESULT change(const VARIANT& v, VARTYPE type, Variant& to) {
  if (v.vt == type || type == VT_VARIANT) return VariantCopyInd(&to, &v);
  if (type == VT_EMPTY || (type == VT_NULL && v.vt == VT_EMPTY)) {
    to = Variant::of_type(type);
    return S_OK;
  }
  if (!size_of(type)) return type == VT_NULL ? DISP_E_TYPEMISMATCH : DISP_E_BADVARTYPE;
  if (type & VT_ARRAY)
    return v.vt & VT_ARRAY && v.parray ? copy_array(*v.parray, type & VT_TYPEMASK, to) : DISP_E_TYPEMISMATCH;
  if (type == VT_DISPATCH || type == VT_UNKNOWN) {
    to = Variant::of_type(type);
    if (v.vt != VT_DISPATCH && v.vt != VT_UNKNOWN) return is_nothing(v) ? S_OK : DISP_E_TYPEMISMATCH;
    const IID& wanted = type == VT_DISPATCH ? IID_IDispatch : IID_IUnknown;
    return !v.punkVal || SUCCEEDED(v.punkVal->QueryInterface(&wanted, &to.byref)) ? S_OK : DISP_E_TYPEMISMATCH;
  }
  if (type == VT_BSTR) {
    const std::optional<std::u16string> text = text_for(v);
    if (!text) return DISP_E_TYPEMISMATCH;
    to = Variant(*text);
    return S_OK;
  }
  if (DateTime moment; type == VT_DATE && v.vt == VT_BSTR)
    for (const DateKind kind : {DateKind::datetime, DateKind::time})
      if (datetime_parse(moment, text_of(v.bstrVal), kind)) {
        to = Variant(ole_date(moment, kind), type);
        return S_OK;
      }
  const std::optional<long double> number = number_of(v);
  return number ? number_as(*number, type, to) : DISP_E_TYPEMISMATCH;
}

}  // namespace

std::u16string take_text(BSTR bstr) {
  std::u16string text(text_of(bstr));
  SysFreeString(bstr);
  return text;
}

Variant Variant::of_type(VARTYPE type, int64_t bits) {
  Variant v;
  v.vt = type;
  v.llVal = bits;
  return v;
}

Variant Variant::bytes(std::span<const uint8_t> bytes) {
  const SAFEARRAYBOUND bound{uint32_t(bytes.size()), 0};
  Variant v(SafeArrayCreate(VT_UI1, 1, &bound));
  if (v.parray && !bytes.empty()) std::memcpy(v.parray->pvData, bytes.data(), bytes.size());
  return v;
}

Variant Variant::copy(const VARIANT& from) {
  Variant v;
  VariantCopyInd(&v, &from);
  return v;
}

size_t size_of(VARTYPE type) {
  static constexpr uint8_t sizes[] = {0, 0, 2, 4, 4, 8, 8, 8, 8, 8, 4, 2, 24, 8, 0, 0, 1, 1, 2, 4, 8, 8, 4, 4};
  if (type & VT_ARRAY) return size_of(type & ~VT_ARRAY) ? sizeof(SAFEARRAY*) : 0;
  return type < std::size(sizes) ? sizes[type] : 0;
}

VARIANT plain(const VARIANT& given) {
  VARIANT v = given;
  for (int depth = 0; v.vt & VT_BYREF; ++depth) {
    if (!v.byref || depth == 8) return {};
    v = value_at(v.byref, v.vt & ~VT_BYREF);
  }
  return v;
}

std::optional<Variant> changed(const VARIANT& from, VARTYPE type) {
  Variant to;
  if (FAILED(VariantChangeType(&to, &from, type))) return {};
  return to;
}

VARIANT reference_to(VARIANT& home) {
  VARIANT reference{.vt = VARTYPE(VT_BYREF | (is_nothing(home) ? VARTYPE(VT_VARIANT) : home.vt))};
  reference.byref = is_nothing(home) ? static_cast<void*>(&home) : home.words;
  return reference;
}

HRESULT store_through(VARIANT& reference, Variant value) {
  const VARTYPE type = reference.vt & ~VT_BYREF;
  if (!(reference.vt & VT_BYREF) || !reference.byref || !size_of(type)) return E_INVALIDARG;
  if (type == VT_VARIANT && reference.pvarVal->vt & VT_BYREF && reference.pvarVal->vt != reference.vt)
    return store_through(*reference.pvarVal, std::move(value));
  if (value.vt == VT_NULL && type != VT_VARIANT) value = Variant::of_type(type);  // such a place knows no null
  return store(reference.byref, type, std::move(value));
}

VARIANT element(const SAFEARRAY& array, uint32_t place) {
  return plain(value_at(static_cast<char*>(array.pvData) + size_t(place) * array.cbElements, array.vt));
}

HRESULT set_element(SAFEARRAY& array, uint32_t place, Variant value) {
  if (value.vt == VT_NULL && array.vt != VT_VARIANT) value = Variant::of_type(array.vt);
  return store(static_cast<char*>(array.pvData) + size_t(place) * array.cbElements, array.vt, std::move(value));
}

Variant list_of(std::span<Variant> taken) {
  const SAFEARRAYBOUND bound{uint32_t(taken.size()), 0};
  Variant list(SafeArrayCreate(VT_VARIANT, 1, &bound));
  for (uint32_t i = 0; list.parray && i < taken.size(); ++i) set_element(*list.parray, i, std::move(taken[i]));
  return list;
}

double ole_date(const DateTime& value, DateKind kind) {
  double day, fraction;
  datetime_to_daynum(datetime_normal(value), day, fraction);
  day = kind == DateKind::time ? 0 : day - day_of_zero;
  if (kind == DateKind::date) return day;
  return day < 0 ? day - fraction : day + fraction;
}

// A double of this size tells moments apart by about a microsecond, and far from 1900 by forty: what lies that near to
// a whole millisecond was meant to be one.
std::optional<DateTime> from_ole_date(double date) {
  if (!(std::fabs(date) < 3e6)) return {};
  double day;
  const double exact = std::fabs(std::modf(date, &day)) * 864e8, round = std::round(exact / 1000) * 1000;
  const double step = (std::nextafter(std::fabs(date), 4e6) - std::fabs(date)) * 864e8;
  int64_t micros = std::llround(std::fabs(exact - round) <= step ? round : exact);
  if (micros >= 86'400'000'000) {
    micros = 0;
    ++day;
  }
  DateTime d;
  if (!datetime_from_daynum(d, day + day_of_zero)) return {};
  const int second = int(micros / 1'000'000);
  datetime_set(d, d.year + 1900, d.month + 1, d.day, second / 3600, second / 60 % 60, second % 60,
               int(micros % 1'000'000));
  return d;
}

}  // namespace kx::com

using namespace kx::com;

BSTR SysAllocStringLen(const OLECHAR* text, uint32_t length) {
  auto* const block =
      static_cast<uint32_t*>(length < most_bytes / 2 ? std::calloc(1, size_t(length) * 2 + 6) : nullptr);
  if (!block) return nullptr;
  *block = length * 2;
  if (text) std::memcpy(block + 1, text, *block);
  return reinterpret_cast<BSTR>(block + 1);
}
BSTR SysAllocString(const OLECHAR* text) { return text ? new_text(text) : nullptr; }
uint32_t SysStringLen(const OLECHAR* text) { return text ? reinterpret_cast<const uint32_t*>(text)[-1] / 2 : 0; }
void SysFreeString(BSTR text) { std::free(text ? text - 2 : nullptr); }

void VariantInit(VARIANT* v) {
  if (v) *v = {};
}

HRESULT VariantClear(VARIANT* v) {
  if (!v) return E_POINTER;
  const VARIANT old = std::exchange(*v, {});
  if (old.vt & VT_BYREF) return S_OK;
  if (old.vt & VT_ARRAY) SafeArrayDestroy(old.parray);
  else if (old.vt == VT_BSTR) SysFreeString(old.bstrVal);
  else if ((old.vt == VT_DISPATCH || old.vt == VT_UNKNOWN) && old.punkVal) old.punkVal->Release();
  return S_OK;
}

HRESULT VariantCopyInd(VARIANT* to, const VARIANT* from) {
  if (!to || !from) return E_POINTER;
  VARIANT v = plain(*from);
  if (!is_nothing(v) && (!size_of(v.vt) || v.vt == VT_VARIANT)) return DISP_E_BADVARTYPE;
  if (v.vt & VT_ARRAY && v.parray) {
    Variant array;
    if (const HRESULT result = copy_array(*v.parray, v.parray->vt, array); FAILED(result)) return result;
    v = array.take();
  } else if (v.vt == VT_BSTR && v.bstrVal) {
    if (!(v.bstrVal = new_text(text_of(v.bstrVal)))) return E_OUTOFMEMORY;
  } else if ((v.vt == VT_DISPATCH || v.vt == VT_UNKNOWN) && v.punkVal) {
    v.punkVal->AddRef();
  }
  VariantClear(to);
  *to = v;
  return S_OK;
}

HRESULT VariantChangeType(VARIANT* to, const VARIANT* from, VARTYPE type) {
  if (!to || !from) return E_POINTER;
  Variant made;
  if (const HRESULT result = change(plain(*from), type, made); FAILED(result)) return result;
  VariantClear(to);
  *to = made.take();
  return S_OK;
}

// One block: the header, the bounds, the elements.
SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
  const size_t size = type & VT_ARRAY ? 0 : size_of(type);
  if (!size || !bounds || dimensions < 1 || dimensions > 64) return nullptr;
  uint64_t count = 1;
  for (const SAFEARRAYBOUND& bound : std::span(bounds, dimensions)) {
    count *= bound.cElements;
    if (count > (size == 1 ? most_bytes : most_elements) || int64_t(bound.lLbound) + bound.cElements - 1 > INT32_MAX)
      return nullptr;
  }
  auto* const array =
      static_cast<SAFEARRAY*>(std::calloc(1, sizeof(SAFEARRAY) + dimensions * sizeof *bounds + count * size));
  if (!array) return nullptr;
  auto* const own = reinterpret_cast<SAFEARRAYBOUND*>(array + 1);
  std::copy_n(bounds, dimensions, own);
  *array = {uint16_t(dimensions), type, uint32_t(size), uint32_t(count), own + dimensions, own};
  return array;
}

void SafeArrayDestroy(SAFEARRAY* array) {
  const VARTYPE type = array ? array->vt : VARTYPE(VT_EMPTY);
  if (type == VT_BSTR || type == VT_DISPATCH || type == VT_UNKNOWN || type == VT_VARIANT)
    for (uint32_t i = 0; i < array->cElements; ++i) set_element(*array, i, Variant::of_type(VT_NULL));
  std::free(array);
}

HRESULT SafeArrayGetElement(const SAFEARRAY* array, const int32_t* subscripts, VARIANT* out) {
  if (!out) return E_POINTER;
  const std::optional<uint32_t> place = place_of(array, subscripts);
  if (!place) return DISP_E_BADINDEX;
  *out = Variant::copy(element(*array, *place)).take();
  return S_OK;
}

HRESULT SafeArrayPutElement(SAFEARRAY* array, const int32_t* subscripts, const VARIANT* value) {
  if (!value) return E_POINTER;
  const std::optional<uint32_t> place = place_of(array, subscripts);
  return place ? set_element(*array, *place, Variant::copy(*value)) : DISP_E_BADINDEX;
}
