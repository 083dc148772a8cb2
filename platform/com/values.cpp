// Texts, variants and arrays, and how one type of value becomes another.
#include <cmath>
#include <cstdlib>
#include <cstring>

#include "platform/com/com.h"
#include "platform/number/number.h"
#include "platform/text/text.h"

namespace kx::com {
namespace {

constexpr double day_of_zero = 15018;         // 1899-12-30, where dates in a VARIANT are 0, as a day number (date.h)
constexpr uint64_t most_elements = 1 << 28;   // of an array
constexpr uint64_t most_bytes = 0x7FFF'FFFF;  // of a text, and of an array of bytes

// Where a VARIANT keeps a value of this type. VT_VARIANT stands for any type: such a place holds the whole VARIANT.
void* content_of(VARIANT& v, VARTYPE type) {
  if (type == VT_VARIANT) return &v;
  return v.words;
}

// Puts a value into a place for values of that type. The old value moves from the place to `old`, which frees it at the
// end.
HRESULT store(void* place, VARTYPE type, Variant value) {
  if (value.vt != type && type != VT_VARIANT) {
    const HRESULT result = VariantChangeType(&value, &value, type);
    if (FAILED(result)) return result;
  }
  Variant old = Variant::of_type(type);
  VARIANT taken = value.take();  // no longer freed here, since the place will own it
  std::memcpy(content_of(old, type), place, size_of(type));
  std::memcpy(place, content_of(taken, type), size_of(type));
  return S_OK;
}

VARIANT value_at(const void* place, VARTYPE type) {
  VARIANT value{.vt = type};
  std::memcpy(content_of(value, type), place, size_of(type));
  return value;
}

// The index of an element in the array's memory, from 0; nothing when there is no such element. In memory the first
// subscript varies fastest, so this begins with the last one.
std::optional<uint32_t> place_of(const SAFEARRAY* array, const int32_t* subscripts) {
  if (!array || !subscripts) return {};
  uint32_t place = 0;
  for (int dimension = array->cDims - 1; dimension >= 0; --dimension) {
    const SAFEARRAYBOUND& bound = array->rgsabound[dimension];
    const int64_t index = int64_t(subscripts[dimension]) - bound.lLbound;
    if (index < 0 || index >= bound.cElements) return {};
    place = place * bound.cElements + uint32_t(index);
  }
  return place;
}

// Each element becomes a value of the new type. Bytes, of which there may be many, are copied at once.
HRESULT copy_array(const SAFEARRAY& from, VARTYPE type, Variant& to) {
  to = Variant(SafeArrayCreate(type, from.cDims, from.rgsabound));
  if (!to.parray) return E_OUTOFMEMORY;
  if (type == VT_UI1 && from.vt == VT_UI1) {
    std::memcpy(to.parray->pvData, from.pvData, from.cElements);
    return S_OK;
  }
  for (uint32_t i = 0; i < from.cElements; ++i) {
    const HRESULT result = set_element(*to.parray, i, Variant::copy(element(from, i)));
    if (FAILED(result)) return result;
  }
  return S_OK;
}

std::optional<long double> number_in(std::u16string_view text) {
  if (same_name(text, u"true")) return VARIANT_TRUE;  // -1
  if (same_name(text, u"false")) return 0;
  if (!is_number(text)) return {};
  // A double would round whole numbers of more than 15 digits.
  const bool is_whole = text.find_first_of(u".eE") == text.npos;
  Decimal exact;
  if (is_whole && dec_from_string(exact, text) && exact.digits() <= UINT64_MAX) {
    const long double amount = uint64_t(exact.digits());
    return exact.negative() ? 0 - amount : amount;
  }
  return parse_double(text);
}

// A long double holds every whole number of 64 bits.
std::optional<long double> number_of(const VARIANT& v) {
  switch (v.vt) {
    case VT_EMPTY: return 0;
    case VT_I1: return v.cVal;
    case VT_UI1: return v.bVal;
    case VT_I2: return v.iVal;
    case VT_UI2: return v.uiVal;
    case VT_BOOL: return v.boolVal ? VARIANT_TRUE : VARIANT_FALSE;
    case VT_I4:
    case VT_INT:
    case VT_ERROR: return v.lVal;
    case VT_UI4:
    case VT_UINT: return v.ulVal;
    case VT_I8: return v.llVal;
    case VT_UI8: return v.ullVal;
    case VT_CY: return v.cyVal / 10000.0L;  // money counts ten-thousandths
    case VT_R4: return v.fltVal;
    case VT_R8:
    case VT_DATE: return v.dblVal;
    case VT_BSTR: return number_in(text_of(v.bstrVal));
    default: return {};
  }
}

bool has_sign(VARTYPE type) {
  switch (type) {
    case VT_UI1:
    case VT_UI2:
    case VT_UI4:
    case VT_UI8:
    case VT_UINT: return false;
    default: return true;
  }
}

// Whole types round halves to the even number, and refuse what they have no room for.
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
    if (!from_ole_date(to.date)) return DISP_E_OVERFLOW;
    return S_OK;
  }
  if (type == VT_R4) {
    constexpr long double largest_float = 3.4028235e38L;
    if (std::isfinite(number) && std::fabs(number) > largest_float) return DISP_E_OVERFLOW;
    to = Variant::of_type(type);
    to.fltVal = float(number);
    return S_OK;
  }
  if (type == VT_CY) number *= 10000;
  const bool with_sign = has_sign(type);
  const long double whole = std::nearbyint(number);
  const int bits = int(size_of(type)) * 8 - (with_sign ? 1 : 0);  // without the bit for the sign
  const long double limit = std::ldexp(1.0L, bits);               // 2 to the power of `bits`
  const long double least = with_sign ? -limit : 0;
  const bool fits = whole >= least && whole < limit;  // false for a NaN
  if (!fits) return DISP_E_OVERFLOW;
  // Above INT64_MAX only the way through an unsigned number keeps the bits.
  to = Variant::of_type(type, with_sign ? int64_t(whole) : int64_t(uint64_t(whole)));
  return S_OK;
}

// The text that a script would see for a value; nothing for a value that has no text.
std::optional<std::u16string> text_for(const VARIANT& v) {
  if (v.vt == VT_EMPTY) return u"";
  if (v.vt == VT_BOOL) return v.boolVal ? u"true" : u"false";
  if (v.vt == VT_R4) return double_text(v.fltVal, /*digits=*/7);
  if (v.vt == VT_R8) return double_text(v.dblVal);
  if (v.vt == VT_UI8) return format_text(u"%llu", v.ullVal);
  if (v.vt == VT_CY) {
    const bool is_negative = v.cyVal < 0;
    const uint64_t amount = is_negative ? 0 - v.ullVal : v.ullVal;  // the lowest number has no positive counterpart
    return format_text(u"%s%llu.%04d", is_negative ? "-" : "", amount / 10000, int(amount % 10000));
  }
  if (v.vt == VT_DATE) {
    const std::optional<DateTime> d = from_ole_date(v.date);
    if (!d) return {};
    return format_text(u"%04d-%02d-%02d %02d:%02d:%02d", d->year + 1900, d->month + 1, d->day, d->hour, d->minute,
                       d->second);
  }
  const std::optional<long double> number = number_of(v);
  if (!number) return {};
  return longlong_text(int64_t(*number));
}

// An object without that interface is refused as being of the wrong type.
HRESULT change_to_object(const VARIANT& v, VARTYPE type, Variant& to) {
  to = Variant::of_type(type);
  if (is_nothing(v)) return S_OK;
  if (v.vt != VT_DISPATCH && v.vt != VT_UNKNOWN) return DISP_E_TYPEMISMATCH;
  if (!v.punkVal) return S_OK;
  const IID& wanted = type == VT_DISPATCH ? IID_IDispatch : IID_IUnknown;
  // `byref` is the same pointer as `punkVal`, without its type.
  if (FAILED(v.punkVal->QueryInterface(&wanted, &to.byref))) return DISP_E_TYPEMISMATCH;
  return S_OK;
}

bool change_to_date(std::u16string_view text, Variant& to) {
  for (const DateKind kind : {DateKind::datetime, DateKind::time}) {
    DateTime moment;
    if (!datetime_parse(moment, text, kind)) continue;
    to = Variant(ole_date(moment, kind), VT_DATE);
    return true;
  }
  return false;
}

// `v` isn't a reference (VT_BYREF). After a failure `to` may hold anything.
HRESULT change(const VARIANT& v, VARTYPE type, Variant& to) {
  if (v.vt == type || type == VT_VARIANT) return VariantCopyInd(&to, &v);
  // Anything can become empty, but only what is empty can become null.
  if (type == VT_EMPTY || (type == VT_NULL && v.vt == VT_EMPTY)) {
    to = Variant::of_type(type);
    return S_OK;
  }
  if (type == VT_NULL) return DISP_E_TYPEMISMATCH;
  if (!size_of(type)) return DISP_E_BADVARTYPE;
  if (type & VT_ARRAY) {
    const SAFEARRAY* const array = v.vt & VT_ARRAY ? v.parray : nullptr;
    if (!array) return DISP_E_TYPEMISMATCH;
    return copy_array(*array, type & VT_TYPEMASK, to);
  }
  if (type == VT_DISPATCH || type == VT_UNKNOWN) return change_to_object(v, type, to);
  if (type == VT_BSTR) {
    const std::optional<std::u16string> text = text_for(v);
    if (!text) return DISP_E_TYPEMISMATCH;
    to = Variant(*text);
    return S_OK;
  }
  // A text that isn't a date may still be a number, which then counts days.
  if (type == VT_DATE && v.vt == VT_BSTR && change_to_date(text_of(v.bstrVal), to)) return S_OK;
  const std::optional<long double> number = number_of(v);
  if (!number) return DISP_E_TYPEMISMATCH;
  return number_as(*number, type, to);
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
  // In bytes, by the types' numbers.
  // clang-format off
  static constexpr uint8_t sizes[] = {
      0, 0, 2, 4, 4, 8, 8, 8, 8,  // VT_EMPTY, VT_NULL, VT_I2, VT_I4, VT_R4, VT_R8, VT_CY, VT_DATE, VT_BSTR
      8, 4, 2, 24, 8, 0, 0,       // VT_DISPATCH, VT_ERROR, VT_BOOL, VT_VARIANT, VT_UNKNOWN, two numbers without a type
      1, 1, 2, 4, 8, 8, 4, 4};    // VT_I1, VT_UI1, VT_UI2, VT_UI4, VT_I8, VT_UI8, VT_INT, VT_UINT
  // clang-format on
  if (type & VT_ARRAY) return size_of(type & ~VT_ARRAY) ? sizeof(SAFEARRAY*) : 0;
  if (type >= std::size(sizes)) return 0;
  return sizes[type];
}

VARIANT dereferenced(const VARIANT& given) {
  VARIANT v = given;
  for (int depth = 0; v.vt & VT_BYREF; ++depth) {
    const bool goes_round = depth == 8;  // so many references in a row lead in a circle
    if (!v.byref || goes_round) return {};
    v = value_at(v.byref, v.vt & ~VT_BYREF);
  }
  return v;
}

std::optional<Variant> converted(const VARIANT& from, VARTYPE type) {
  Variant to;
  if (FAILED(VariantChangeType(&to, &from, type))) return {};
  return to;
}

VARIANT reference_to(VARIANT& home) {
  const VARTYPE type = is_nothing(home) ? VARTYPE(VT_VARIANT) : home.vt;  // an empty place takes any type
  VARIANT reference{.vt = VARTYPE(VT_BYREF | type)};
  reference.byref = content_of(home, type);
  return reference;
}

// Scripts pass references on, so the place that a reference leads to may hold a reference itself. This inner reference
// is followed, too, unless it has the same type as the outer one: two places for any type could refer to each other.
HRESULT store_through(VARIANT& reference, Variant value) {
  const VARTYPE type = reference.vt & ~VT_BYREF;
  if (!(reference.vt & VT_BYREF) || !reference.byref || !size_of(type)) return E_INVALIDARG;
  if (type == VT_VARIANT) {
    VARIANT& inner = *reference.pvarVal;
    const bool leads_on = inner.vt & VT_BYREF && inner.vt != reference.vt;
    if (leads_on) return store_through(inner, std::move(value));
  }
  // A place for one type of values can't hold a null, so it gets the type's empty value, such as 0.
  if (value.vt == VT_NULL && type != VT_VARIANT) value = Variant::of_type(type);
  return store(reference.byref, type, std::move(value));
}

VARIANT element(const SAFEARRAY& array, uint32_t place) {
  return dereferenced(value_at(static_cast<char*>(array.pvData) + size_t(place) * array.cbElements, array.vt));
}

HRESULT set_element(SAFEARRAY& array, uint32_t place, Variant value) {
  if (value.vt == VT_NULL && array.vt != VT_VARIANT) value = Variant::of_type(array.vt);
  return store(static_cast<char*>(array.pvData) + size_t(place) * array.cbElements, array.vt, std::move(value));
}

// Empty when there is no memory for it.
Variant list_of(std::span<Variant> taken) {
  const SAFEARRAYBOUND bound{uint32_t(taken.size()), 0};
  Variant list(SafeArrayCreate(VT_VARIANT, 1, &bound));
  if (!list.parray) return list;
  for (uint32_t i = 0; i < taken.size(); ++i) set_element(*list.parray, i, std::move(taken[i]));
  return list;
}

double ole_date(const DateTime& value, DateKind kind) {
  double day;
  double fraction;
  datetime_to_daynum(datetime_normal(value), day, fraction);
  if (kind == DateKind::time) return fraction;
  day -= day_of_zero;
  if (kind == DateKind::date) return day;
  // The fraction is the time of day also before 1899-12-30: -1.25 is 1899-12-29 06:00.
  return day < 0 ? day - fraction : day + fraction;
}

// A double can't hold every microsecond: its steps are about one microsecond for dates of today, and forty for dates of
// far centuries. So a time that is no further than one such step from a whole millisecond was meant to be that
// millisecond.
std::optional<DateTime> from_ole_date(double date) {
  constexpr double micros_of_day = 864e8;
  constexpr double beyond_all_dates = 3e6;  // days: the year 9999 ends before
  const double size = std::fabs(date);
  const bool is_possible = size < beyond_all_dates;  // false for a NaN
  if (!is_possible) return {};
  double day;
  const double exact = std::fabs(std::modf(date, &day)) * micros_of_day;
  const double round = std::round(exact / 1000) * 1000;
  const double next = std::nextafter(size, 2 * beyond_all_dates);
  const double step = (next - size) * micros_of_day;
  const bool meant_round = std::fabs(exact - round) <= step;
  int64_t micros = std::llround(meant_round ? round : exact);
  if (micros >= 86'400'000'000) {  // rounded up to midnight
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

// In front of a text stand four bytes with its length in bytes, and after it a zero of two bytes.
BSTR SysAllocStringLen(const OLECHAR* text, uint32_t length) {
  if (length >= most_bytes / 2) return nullptr;
  auto* const block = static_cast<uint32_t*>(std::calloc(1, 4 + size_t(length) * 2 + 2));
  if (!block) return nullptr;
  *block = length * 2;
  if (text) std::memcpy(block + 1, text, *block);
  return reinterpret_cast<BSTR>(block + 1);
}
BSTR SysAllocString(const OLECHAR* text) {
  if (!text) return nullptr;
  return new_text(text);
}
uint32_t SysStringLen(const OLECHAR* text) {
  if (!text) return 0;
  return reinterpret_cast<const uint32_t*>(text)[-1] / 2;
}
void SysFreeString(BSTR text) {
  if (text) std::free(text - 2);  // the length in front of the text takes as much room as two characters
}

void VariantInit(VARIANT* v) {
  if (v) *v = {};
}

// The value is taken out of `v` before anything is released, since the release may run code that looks there.
HRESULT VariantClear(VARIANT* v) {
  if (!v) return E_POINTER;
  const VARIANT old = std::exchange(*v, {});
  if (old.vt & VT_BYREF) return S_OK;
  if (old.vt & VT_ARRAY) SafeArrayDestroy(old.parray);
  else if (old.vt == VT_BSTR) SysFreeString(old.bstrVal);
  else if ((old.vt == VT_DISPATCH || old.vt == VT_UNKNOWN) && old.punkVal) old.punkVal->Release();
  return S_OK;
}

// The copy is complete before the old value of `to` goes, since that may own what is copied.
HRESULT VariantCopyInd(VARIANT* to, const VARIANT* from) {
  if (!to || !from) return E_POINTER;
  VARIANT v = dereferenced(*from);
  const bool is_value = size_of(v.vt) && v.vt != VT_VARIANT;  // a VARIANT can't hold another, only refer to it
  if (!is_value && !is_nothing(v)) return DISP_E_BADVARTYPE;
  if (v.vt & VT_ARRAY && v.parray) {
    Variant array;
    const HRESULT result = copy_array(*v.parray, v.parray->vt, array);
    if (FAILED(result)) return result;
    v = array.take();
  } else if (v.vt == VT_BSTR && v.bstrVal) {
    v.bstrVal = new_text(text_of(v.bstrVal));
    if (!v.bstrVal) return E_OUTOFMEMORY;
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
  const HRESULT result = change(dereferenced(*from), type, made);
  if (FAILED(result)) return result;
  VariantClear(to);
  *to = made.take();
  return S_OK;
}

// An array is one block: the header, the bounds, the elements.
SAFEARRAY* SafeArrayCreate(VARTYPE type, uint32_t dimensions, const SAFEARRAYBOUND* bounds) {
  const size_t size = type & VT_ARRAY ? 0 : size_of(type);  // elements can't be arrays
  if (!size || !bounds || dimensions < 1 || dimensions > 64) return nullptr;
  const uint64_t most = size == 1 ? most_bytes : most_elements;
  uint64_t count = 1;
  for (const SAFEARRAYBOUND& bound : std::span(bounds, dimensions)) {
    count *= bound.cElements;
    const int64_t last = int64_t(bound.lLbound) + bound.cElements - 1;
    if (count > most || last > INT32_MAX) return nullptr;
  }
  const size_t header = sizeof(SAFEARRAY) + dimensions * sizeof *bounds;
  auto* const array = static_cast<SAFEARRAY*>(std::calloc(1, header + count * size));
  if (!array) return nullptr;
  auto* const own = reinterpret_cast<SAFEARRAYBOUND*>(array + 1);  // the array's copy of the bounds
  std::copy_n(bounds, dimensions, own);
  *array = {.cDims = uint16_t(dimensions),
            .vt = type,
            .cbElements = uint32_t(size),
            .cElements = uint32_t(count),
            .pvData = own + dimensions,
            .rgsabound = own};
  return array;
}

// Elements that own something are freed by storing nothing in their place.
void SafeArrayDestroy(SAFEARRAY* array) {
  if (!array) return;
  const VARTYPE type = array->vt;
  const bool owns_more = type == VT_BSTR || type == VT_DISPATCH || type == VT_UNKNOWN || type == VT_VARIANT;
  if (owns_more) {
    for (uint32_t i = 0; i < array->cElements; ++i) set_element(*array, i, Variant::of_type(VT_NULL));
  }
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
  if (!place) return DISP_E_BADINDEX;
  return set_element(*array, *place, Variant::copy(*value));
}
