// The bus describes the contents of a message by letters: q, u, i and x are whole numbers of 16, 32, 32 and 64 bits, d
// is a double, s a text, y a byte and v any value with its own description. (...) is a struct, which sd-bus calls 'r',
// and a... an array.
#include "platform/com/bus/wire.h"

#include "platform/text/text.h"

namespace kx::com {
namespace {

// The bus disconnects a process that sends more than it accepts. So both limits lie well below those of the bus.
constexpr int deepest = 8;               // arrays within each other
constexpr size_t most_bytes = 30 << 20;  // 30 MB

// How a value crosses. Arrays have their bounds in front.
enum class Content { none, whole, real, text, object, bytes, items };
Content content_of(VARTYPE type) {
  type &= ~VT_BYREF;
  if (type == VT_EMPTY || type == VT_NULL) return Content::whole;
  if (!size_of(type) || type == VT_VARIANT || type == VT_UNKNOWN) return Content::none;
  if (type == (VT_ARRAY | VT_UI1)) return Content::bytes;
  if (type & VT_ARRAY) return Content::items;
  if (type == VT_R4 || type == VT_R8 || type == VT_DATE) return Content::real;
  if (type == VT_DISPATCH) return Content::object;
  if (type == VT_BSTR) return Content::text;
  return Content::whole;
}
const char* signature(Content content) {
  switch (content) {
    case Content::none: return nullptr;
    case Content::whole: return "x";
    case Content::real: return "d";
    case Content::text: return "s";
    case Content::object: return "(su)";  // the bus name of its process, and its number there
    case Content::bytes: return "(a(ui)ay)";
    case Content::items: return "(a(ui)a(qv))";
  }
  return nullptr;
}

// How many bytes the values take on the bus, roughly. Values that are nested too deeply count as too many bytes.
size_t bytes_of(const Wires& wires, int depth) {
  if (wires.empty()) return 0;
  size_t sum = depth > deepest ? most_bytes + 1 : 0;
  // A value takes up to 48 bytes beside its text and items, and each bound takes 8.
  for (const Wire& w : wires) sum += 48 + w.text.size() + w.bounds.size() * 8 + bytes_of(w.items, depth + 1);
  return sum;
}

bool append_list(sd_bus_message*, const Wires&);

// Writes the bounds of an array, then its elements. Bytes are written in one piece, other elements one by one.
bool append_array(sd_bus_message* m, const Wire& w, bool bytes) {
  if (sd_bus_message_open_container(m, 'r', bytes ? "a(ui)ay" : "a(ui)a(qv)") < 0) return false;
  if (sd_bus_message_open_container(m, 'a', "(ui)") < 0) return false;
  for (const SAFEARRAYBOUND& bound : w.bounds) {
    if (sd_bus_message_append(m, "(ui)", bound.cElements, bound.lLbound) < 0) return false;
  }
  if (sd_bus_message_close_container(m) < 0) return false;
  if (bytes) {
    if (sd_bus_message_append_array(m, 'y', w.text.data(), w.text.size()) < 0) return false;
  } else if (!append_list(m, w.items)) {
    return false;
  }
  return sd_bus_message_close_container(m) >= 0;
}

bool append_content(sd_bus_message* m, const Wire& w, Content content) {
  switch (content) {
    case Content::none: return false;
    case Content::whole: return sd_bus_message_append(m, "x", w.whole) >= 0;
    case Content::real: return sd_bus_message_append(m, "d", w.real) >= 0;
    case Content::text: return sd_bus_message_append(m, "s", w.text.c_str()) >= 0;
    case Content::object: return sd_bus_message_append(m, "(su)", w.text.c_str(), uint32_t(w.whole)) >= 0;
    case Content::bytes:
    case Content::items: return append_array(m, w, content == Content::bytes);
  }
  return false;
}

bool append_one(sd_bus_message* m, const Wire& w) {
  const Content content = content_of(w.type);
  if (content == Content::none) return false;
  if (sd_bus_message_open_container(m, 'r', "qv") < 0) return false;
  if (sd_bus_message_append_basic(m, 'q', &w.type) < 0) return false;
  if (sd_bus_message_open_container(m, 'v', signature(content)) < 0) return false;
  if (!append_content(m, w, content)) return false;
  return sd_bus_message_close_container(m) >= 0 && sd_bus_message_close_container(m) >= 0;
}

bool append_list(sd_bus_message* m, const Wires& wires) {
  if (sd_bus_message_open_container(m, 'a', "(qv)") < 0) return false;
  for (const Wire& w : wires) {
    if (!append_one(m, w)) return false;
  }
  return sd_bus_message_close_container(m) >= 0;
}

bool read_list(sd_bus_message*, Wires&, int depth);

bool read_array(sd_bus_message* m, Wire& w, bool bytes, int depth) {  // as `append_array` writes it
  if (sd_bus_message_enter_container(m, 'r', nullptr) <= 0) return false;
  if (sd_bus_message_enter_container(m, 'a', "(ui)") <= 0) return false;
  SAFEARRAYBOUND bound;
  while (sd_bus_message_read(m, "(ui)", &bound.cElements, &bound.lLbound) > 0) w.bounds.push_back(bound);
  if (sd_bus_message_exit_container(m) < 0) return false;
  if (bytes) {
    const void* data = nullptr;
    size_t size = 0;
    if (sd_bus_message_read_array(m, 'y', &data, &size) < 0) return false;
    if (size) w.text.assign(static_cast<const char*>(data), size);
  } else if (!read_list(m, w.items, depth + 1)) {
    return false;
  }
  return sd_bus_message_exit_container(m) >= 0;
}

bool read_text(sd_bus_message* m, Wire& w) {
  const char* text = "";
  if (sd_bus_message_read(m, "s", &text) <= 0) return false;
  w.text = text;
  return true;
}

bool read_object(sd_bus_message* m, Wire& w) {
  const char* process = "";
  uint32_t number = 0;
  if (sd_bus_message_read(m, "(su)", &process, &number) <= 0) return false;
  w.text = process;
  w.whole = number;
  return true;
}

bool read_content(sd_bus_message* m, Wire& w, Content content, int depth) {
  switch (content) {
    case Content::none: return false;
    case Content::whole: return sd_bus_message_read(m, "x", &w.whole) > 0;
    case Content::real: return sd_bus_message_read(m, "d", &w.real) > 0;
    case Content::text: return read_text(m, w);
    case Content::object: return read_object(m, w);
    case Content::bytes:
    case Content::items: return read_array(m, w, content == Content::bytes, depth);
  }
  return false;
}

// Reads the type and value of one entry of a list, which the caller has entered.
bool read_one(sd_bus_message* m, Wire& w, int depth) {
  if (sd_bus_message_read_basic(m, 'q', &w.type) <= 0) return false;
  const Content content = content_of(w.type);
  if (content == Content::none || sd_bus_message_enter_container(m, 'v', signature(content)) <= 0) return false;
  return read_content(m, w, content, depth) && sd_bus_message_exit_container(m) >= 0;
}

bool read_list(sd_bus_message* m, Wires& wires, int depth) {
  if (depth > deepest + 1) return false;  // the deepest values may still be arrays that are empty
  if (sd_bus_message_enter_container(m, 'a', "(qv)") <= 0) return false;
  while (sd_bus_message_enter_container(m, 'r', "qv") > 0) {
    if (!read_one(m, wires.emplace_back(), depth)) return false;
    if (sd_bus_message_exit_container(m) < 0) return false;
  }
  return sd_bus_message_exit_container(m) >= 0;
}

// Nothing when the array's bounds don't fit what has been sent.
std::optional<Variant> array_from(const Wire& w, const std::function<Ref<IDispatch>(const Wire&)>& object) {
  const VARTYPE type = w.type & VT_TYPEMASK;
  if (w.bounds.empty()) return Variant::of_type(VT_ARRAY | type);  // a null array
  const size_t sent = type == VT_UI1 ? w.text.size() : w.items.size();
  double announced = 1;  // a double, since peers can announce more than any integer holds
  for (const SAFEARRAYBOUND& bound : w.bounds) announced *= bound.cElements;
  if (announced != double(sent)) return {};  // checked before memory is allocated for the array
  Variant array(SafeArrayCreate(type, uint32_t(w.bounds.size()), w.bounds.data()));
  if (!array.parray) return {};
  if (type == VT_UI1) w.text.copy(static_cast<char*>(array.parray->pvData), sent);
  for (uint32_t i = 0; i < w.items.size(); ++i) {
    std::optional<Variant> item = from_wire(w.items[i], object);
    if (!item || FAILED(set_element(*array.parray, i, std::move(*item)))) return {};
  }
  return array;
}

}  // namespace

Wire wire_of(int64_t number) { return {VT_I8, number}; }
Wire wire_of(std::u16string_view text) { return {.type = VT_BSTR, .text = bus::text_for_bus(text)}; }

// An array of bytes is sent as bytes. Every other array is sent as a list of values, each with its type.
static Wire array_to_wire(const SAFEARRAY& array, const std::function<Wire(IDispatch*)>& object) {
  Wire w{VARTYPE(VT_ARRAY | array.vt)};
  w.bounds.assign(array.rgsabound, array.rgsabound + array.cDims);
  if (array.vt == VT_UI1) {
    w.text.assign(static_cast<const char*>(array.pvData), array.cElements);
    return w;
  }
  for (uint32_t i = 0; i < array.cElements; ++i) w.items.push_back(to_wire(element(array, i), object));
  return w;
}

Wire to_wire(const VARIANT& given, const std::function<Wire(IDispatch*)>& object) {
  const VARIANT v = dereferenced(given);
  if (v.vt & VT_ARRAY && v.parray) return array_to_wire(*v.parray, object);
  if (v.vt == VT_DISPATCH || v.vt == VT_UNKNOWN) {
    const Ref<IDispatch> callable = query<IDispatch>(v.punkVal);
    if (!callable) return {VT_DISPATCH};
    return object(callable.get());
  }
  if (v.vt == VT_BSTR) return wire_of(text_of(v.bstrVal));
  Wire w{v.vt};
  if (v.vt == VT_R4) {
    w.real = v.fltVal;
  } else if (v.vt == VT_R8 || v.vt == VT_DATE) {
    w.real = v.dblVal;
  } else if (size_of(v.vt) == 8) {
    w.whole = v.llVal;
  } else if (const std::optional<Variant> number = converted(v, VT_I8)) {
    w.whole = number->llVal;
  }
  return w;
}

std::optional<Variant> from_wire(const Wire& w, const std::function<Ref<IDispatch>(const Wire&)>& object) {
  const VARTYPE type = w.type & ~VT_BYREF;
  if (type & VT_ARRAY) return array_from(w, object);
  if (type == VT_DISPATCH) return Variant(w.whole ? object(w) : nullptr);
  if (type == VT_BSTR) return Variant(to_utf16(w.text));
  if (type == VT_R4) return converted(Variant(w.real), type);
  if (type == VT_R8 || type == VT_DATE) return Variant(w.real, type);
  return Variant::of_type(type, w.whole);
}

bool append_wires(sd_bus_message* m, const Wires& wires) {
  return bytes_of(wires, 0) <= most_bytes && append_list(m, wires);
}
bool read_wires(sd_bus_message* m, Wires& wires) { return read_list(m, wires, 0); }

}  // namespace kx::com
