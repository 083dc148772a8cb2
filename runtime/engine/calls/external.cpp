// Calls of functions in other shared libraries. They get copies of the script's values, in the forms that C knows, and
// what they change in arguments passed by reference is stored afterwards.
#include "runtime/engine/calls/external.h"

#include <algorithm>
#include <cstring>
#include <map>
#include <mutex>
#include <unordered_map>

#include "platform/library/modules.h"
#include "platform/text/errors.h"
#include "runtime/classes/classes.h"
#include "runtime/objmgr/sessions/sessions.h"
#include "runtime/values/foreign.h"
#include "runtime/values/values.h"

namespace kx {
namespace {

// ---- Libraries, which stay loaded until the run ends

struct LoadedLibrary {
  std::shared_ptr<Module> module;
  std::map<std::u16string, void*, std::less<>> functions;  // found so far, by their aliases
};
using Libraries = std::map<std::u16string, LoadedLibrary, NameLess>;

struct LibraryCache {
  std::mutex mutex;
  std::map<const ObThis*, Libraries> sessions;  // child sessions use those of their outermost parent, the root
};
// Never destroyed, so that sessions can use it until the process ends.
LibraryCache& cache() {
  static LibraryCache* const all = new LibraryCache;
  return *all;
}

// The address of a function that has been called before, or null.
void* known_function(const ObThis* root, std::u16string_view library, std::u16string_view alias) {
  std::lock_guard lock(cache().mutex);
  const Libraries& libraries = cache().sessions[root];
  const auto loaded = libraries.find(library);
  if (loaded == libraries.end()) return nullptr;
  const auto found = loaded->second.functions.find(alias);
  return found == loaded->second.functions.end() ? nullptr : found->second;
}

// The address of a function, whose library is loaded if need be. Null after an error.
void* ot_resolve_dllfunc_address(ObThis* s, std::u16string_view library, std::u16string_view alias) {
  const ObThis* const root = root_session(s);
  if (void* const known = known_function(root, library, alias)) return known;
  // Without the lock, since the library's constructors may take their time.
  const std::shared_ptr<Module> module = load_module(library);
  if (!module) {
    rt_error(s, err_external_library, missing_library(library));
    return nullptr;
  }
  void* const address = module->find(to_utf8(alias.substr(0, alias.find(u';'))));  // options follow: see wants_ansi
  {
    std::lock_guard lock(cache().mutex);
    LoadedLibrary& loaded = cache().sessions[root][std::u16string(library)];
    loaded.module = module;
    loaded.functions[std::u16string(alias)] = address;
  }
  if (!address) rt_error(s, err_external_call, alias);
  return address;
}

// Whether the function takes texts as ANSI. An alias is the exported name and options, all separated by ";".
bool wants_ansi(std::u16string_view alias) {
  for (size_t at = alias.find(u';'); at != alias.npos; at = alias.find(u';')) {
    alias.remove_prefix(at + 1);
    if (same_name(alias.substr(0, alias.find(u';')), u"ansi")) return true;
  }
  return false;
}

// Parameters of known functions that take a list of texts, each ended by a zero. Scripts write such a list with
// semicolons.
struct ListParameter {
  std::u16string_view function;
  size_t index;  // from 0
};
constexpr ListParameter list_parameters[] = {{u"sqlconfigdatasource", 3}};

bool takes_list(std::u16string_view function, size_t index) {
  for (const ListParameter& parameter : list_parameters) {
    if (parameter.index == index && same_name(parameter.function, function)) return true;
  }
  return false;
}

// ---- Memory that the function sees

using Bytes = std::vector<std::byte>;

// The memory that the function of one call gets to see, by its addresses.
class Buffers {
 public:
  void* add(const void* data, size_t size) {
    // The zeros behind end every text, and forgive functions that write a little too much.
    constexpr size_t margin = 64;
    auto memory = std::make_unique<std::byte[]>(size + margin);
    if (size) std::memcpy(memory.get(), data, size);
    void* const address = memory.get();
    buffers_.emplace(address, Buffer{std::move(memory), size});
    return address;
  }
  template <class T>
  void* add(const T& value) {
    return add(&value, sizeof value);
  }
  // How many bytes lie there, without the margin; null for an address that isn't ours.
  const size_t* size(const void* address) const {
    const auto found = buffers_.find(address);
    return found == buffers_.end() ? nullptr : &found->second.size;
  }

 private:
  struct Buffer {
    std::unique_ptr<std::byte[]> memory;
    size_t size;
  };
  std::unordered_map<const void*, Buffer> buffers_;
};

// The text as ANSI, with a question mark for each character that has no bytes there.
std::string ansi_bytes(std::u16string_view text) {
  if (std::optional<std::string> bytes = to_ansi(text)) return *std::move(bytes);
  std::string bytes;
  for (const char16_t c : text) bytes += to_ansi({&c, 1}).value_or("?");
  return bytes;
}

char ansi_byte(char16_t c) { return c ? ansi_bytes({&c, 1})[0] : '\0'; }

// The character of a byte that the function has left. If that is still the first byte of the `old` character, the
// function hasn't changed it, and the old character may have had more bytes than were passed.
char16_t from_ansi_byte(char c, char16_t old = 0) {
  if (c == ansi_byte(old)) return old;
  // from_foreign_ansi() also takes bytes that are no character: they give no text, or "?".
  const std::u16string text = c ? from_foreign_ansi({&c, 1}) : std::u16string();
  if (text.empty()) return u'\0';
  return text[0];
}

// Reads, in order, what a function has left in a packed buffer: values one after the other, without gaps.
struct PackedReader {
  std::span<const std::byte> bytes;
  template <class T>
  T take() {
    T value{};
    const size_t size = std::min(sizeof value, bytes.size());
    std::memcpy(&value, bytes.data(), size);
    bytes = bytes.subspan(size);
    return value;
  }
};

// Reads the next character of a packed buffer. `item`: the character is an item of an array, where it may have up to
// four bytes, of which the first is 0x80 or more. Two, three and four bytes are tried, until they are one character.
char16_t take_ansi_character(PackedReader& in, char16_t old, bool item) {
  const auto* const bytes = reinterpret_cast<const char*>(in.bytes.data());
  const size_t longest = item ? std::min<size_t>(4, in.bytes.size()) : 0;
  for (size_t size = 2; size <= longest && uint8_t(*bytes) >= 0x80; ++size) {
    size_t used = 0;
    const std::u16string character = from_ansi({bytes, size}, &used);
    if (used != size || character.size() != 1) continue;
    in.bytes = in.bytes.subspan(size);
    return character[0];
  }
  return from_ansi_byte(in.take<char>(), old);
}

// Whether the blob is declared with a length: places_mask in runtime/model/value.h.
bool is_fixed_blob(const OBDATA& n) { return n.type == type_blob && n.places() == 1; }

// One call: the arguments in the forms of C, with the memory that they point to, and where to store what comes back.
class ForeignCall {
 public:
  ForeignCall(ObThis* s, std::u16string name, bool ansi) : s_(s), name_(std::move(name)), ansi_(ansi) {}

  bool add(const OBDATA& argument, const Parameter* declared);
  bool run(void* function, uint16_t return_type, Slot& result);

 private:
  // A variable that was passed by reference, and the copy that the function may have changed.
  struct Back {
    RefPackage* place;
    uint16_t type;
    void* memory;
  };
  // Both raise an error and answer false: the first for a type that C functions can't get or return, the second for a
  // function that has failed.
  bool unsupported() {
    rt_error(s_, err_argument_type, name_);
    return false;
  }
  bool faulted() {
    rt_error(s_, err_external_call, name_);
    return false;
  }
  void pass(ffi_type& type, uint64_t word) { arguments_.push_back({.type = &type, .word = word}); }
  void pass(const void* address) { pass(ffi_type_pointer, reinterpret_cast<uintptr_t>(address)); }

  // Copies that the function gets to see; null for a null value.
  void* text(const OBDATA&);
  void* blob(const OBDATA& n) { return n.blob ? buffers_.add(bytes_of(n).data(), bytes_of(n).size()) : nullptr; }
  void* date(const OBDATA& n) { return n.is_null() ? nullptr : buffers_.add(date_of(n)); }
  bool add_value(const OBDATA&, uint16_t type);
  bool add_reference(RefPackage&);
  bool add_packed(const OBDATA&, void** memory);

  bool pack(const OBDATA&, Bytes&, bool item);
  bool unpack(OBDATA& place, PackedReader&, bool item);
  template <class Visit>
  bool each_part(const OBDATA& whole, const Visit& visit);
  bool read_text(const void* address, OBDATA& value);
  bool store(const Back&);
  bool set_result(const ForeignValue&, uint16_t type, Slot& result);

  ObThis* const s_;
  const std::u16string name_;
  const bool ansi_;  // the function takes texts as ANSI
  Buffers buffers_;
  std::vector<ForeignValue> arguments_;
  std::vector<Back> back_;
};

// ---- Arguments

void* ForeignCall::text(const OBDATA& n) {
  if (n.is_null()) return nullptr;
  std::u16string text = ot_get_string_value(n);
  const size_t index = arguments_.size();  // of the argument that this text belongs to
  if (takes_list(name_, index)) std::replace(text.begin(), text.end(), u';', u'\0');
  if (!ansi_) return buffers_.add(text.c_str(), (text.size() + 1) * sizeof(char16_t));
  std::string bytes = ansi_bytes(text);
  bytes.resize(std::max(bytes.size(), 2 * text.size() + 1));  // the function may write two bytes for each character
  return buffers_.add(bytes.c_str(), bytes.size() + 1);
}

bool ForeignCall::add(const OBDATA& argument, const Parameter* declared) {
  if (argument.is_reference()) return add_reference(*argument.ref);
  if (argument.is_array() || argument.is_object()) return add_packed(argument, /*memory=*/nullptr);
  return add_value(argument, declared ? declared->type : argument.type);
}

bool ForeignCall::add_value(const OBDATA& n, uint16_t type) {
  const auto is_text = [](uint16_t t) { return t == type_string || t == type_character; };
  const bool both_numbers = is_numeric(n.type) && is_numeric(type);
  const bool both_texts = is_text(n.type) && is_text(type);
  const bool fits = n.is_null() || n.type == type || both_numbers || both_texts;
  if (!fits) return unsupported();
  switch (type) {
    case type_integer: pass(ffi_type_sint32, uint32_t(ot_get_int_value(n))); break;
    case type_boolean: pass(ffi_type_sint32, uint32_t(int16_t(n.u))); break;
    case type_uint: pass(ffi_type_uint32, ot_get_uint_value(n)); break;
    case type_long: pass(ffi_type_sint32, uint32_t(ot_get_long_value(n))); break;
    case type_ulong: pass(ffi_type_uint32, ot_get_ulong_value(n)); break;
    case type_longlong: pass(ffi_type_sint64, uint64_t(ot_get_longlong_value(n))); break;
    case type_real: pass(ffi_type_float, std::bit_cast<uint32_t>(ot_get_float_value(n))); break;
    case type_double:
    case type_decimal: pass(ffi_type_double, std::bit_cast<uint64_t>(ot_get_double_value(n))); break;
    case type_string: pass(text(n)); break;
    case type_character: {
      const char16_t character = n.is_null() ? u'\0' : ot_get_char_value(n);
      const int32_t widened = ansi_ ? int8_t(ansi_byte(character)) : int16_t(character);  // with their signs
      pass(ffi_type_sint32, uint32_t(widened));
      break;
    }
    case type_blob: pass(blob(n)); break;
    case type_date:
    case type_time:
    case type_datetime: pass(date(n)); break;
    default: return unsupported();
  }
  return true;
}

// A structure or an array: the function gets the address of its parts. `memory` is told that address.
bool ForeignCall::add_packed(const OBDATA& n, void** memory) {
  Bytes bytes;
  if (!pack(n, bytes, /*item=*/false)) return false;
  void* const address = buffers_.add(bytes.data(), bytes.size());
  if (memory) *memory = address;
  pass(address);
  return true;
}

// The function gets the address of a copy. What it leaves there is stored in the variable afterwards.
bool ForeignCall::add_reference(RefPackage& ref) {
  const OBDATA* const n = referred_place(s_, ref);
  if (!n) return false;
  Back back{.place = &ref, .type = n->type, .memory = nullptr};
  if (n->is_array() || n->is_object()) {
    if (!add_packed(*n, &back.memory)) return false;
    back_.push_back(back);
    return true;
  }
  switch (n->type) {
    case type_string: back.memory = text(*n); break;
    case type_blob: back.memory = blob(*n); break;
    case type_character: {
      const uint64_t character = ansi_ ? uint8_t(ansi_byte(char16_t(n->u))) : n->u;
      back.memory = buffers_.add(character);
      break;
    }
    case type_decimal: back.memory = buffers_.add(ot_get_double_value(*n)); break;
    case type_date:
    case type_time:
    case type_datetime: back.memory = buffers_.add(date(*n)); break;  // a pointer to the date
    case type_integer:
    case type_uint:
    case type_boolean:
    case type_long:
    case type_ulong:
    case type_longlong:
    case type_real:
    case type_double: back.memory = buffers_.add(n->u); break;
    default: return unsupported();
  }
  pass(back.memory);
  if (back.memory) back_.push_back(back);
  return true;
}

// ---- Structures and arrays: their parts one after the other, without gaps

// Calls `visit` with each item or field, and whether it is an item, until one fails.
template <class Visit>
bool ForeignCall::each_part(const OBDATA& whole, const Visit& visit) {
  if (whole.is_array()) {
    for (uint32_t i = 0; whole.array && i < whole.array->count; ++i) {  // a visit may change the array
      if (!visit(*whole.array->at(i), /*item=*/true)) return false;
    }
    return true;
  }
  OB_OBJECT_BASE* const object = whole.object;
  if (!object) {
    rt_error(s_, err_null_structure, name_);
    return false;
  }
  const OB_RUNTIME_CLASS* const type = object->getClassInfo();
  const bool is_structure = type && type->entry->descriptor.autoinstantiate();
  if (!is_structure) return unsupported();
  for (uint32_t i = 0; i < object->getNumFields(); ++i) {
    OBDATA* const field = object->getFieldRef(i);
    if (!field) return unsupported();
    if (!visit(*field, /*item=*/false)) return false;
  }
  return true;
}

// Adds a value to the buffer, or all parts of a structure or an array. `item`: the value is an item of an array.
bool ForeignCall::pack(const OBDATA& n, Bytes& out, bool item) {
  if (n.is_array() || n.is_object())
    return each_part(n, [&](const OBDATA& part, bool of_array) { return pack(part, out, of_array); });
  const auto put = [&](const void* data, size_t size) {
    const auto* first = static_cast<const std::byte*>(data);
    out.insert(out.end(), first, first + size);
  };
  const auto put_address = [&](const void* address) { put(&address, sizeof address); };
  switch (n.type) {  // numbers are the lowest bytes of the node's word
    case type_integer:
    case type_uint:
    case type_boolean: put(&n.u, 2); break;
    case type_long:
    case type_ulong:
    case type_real: put(&n.u, 4); break;
    case type_double:
    case type_longlong: put(&n.u, 8); break;
    case type_decimal: {
      const double number = ot_get_double_value(n);
      put(&number, sizeof number);
      break;
    }
    case type_string: put_address(text(n)); break;
    case type_character: {
      const char16_t c = char16_t(n.u);
      if (!ansi_) {
        put(&c, sizeof c);
        break;
      }
      std::string bytes(1, ansi_byte(c));
      if (item && c) bytes = ansi_bytes({&c, 1});  // an item may have several bytes; a field has room for one
      put(bytes.data(), bytes.size());
      break;
    }
    case type_blob:
      if (is_fixed_blob(n)) put(bytes_of(n).data(), bytes_of(n).size());
      else put_address(blob(n));
      break;
    case type_date:
    case type_time:
    case type_datetime: put_address(date(n)); break;
    default: break;  // takes no room
  }
  return true;
}

// The next value of the buffer, if the type is a number; nothing is taken for other types.
std::optional<OBDATA> take_number(PackedReader& in, uint16_t type) {
  switch (type) {
    case type_integer: return node_integer(in.take<int16_t>());
    case type_uint: return node_uint(in.take<uint16_t>());
    case type_boolean: return node_boolean(in.take<uint16_t>() != 0);
    case type_long: return node_long(in.take<int32_t>());
    case type_ulong: return node_ulong(in.take<uint32_t>());
    case type_real: return node_real(in.take<float>());
    case type_double: return node_double(in.take<double>());
    case type_longlong: return node_longlong(in.take<int64_t>());
    default: return std::nullopt;
  }
}

// The opposite of pack: each part gets what the function has left for it.
bool ForeignCall::unpack(OBDATA& place, PackedReader& in, bool item) {
  if (place.is_array() || place.is_object())
    return each_part(place, [&](OBDATA& part, bool of_array) { return unpack(part, in, of_array); });
  const auto set = [&](const OBDATA& value) { return ot_set_lvalue(s_, place, value) != 0; };  // not for decimals
  if (const std::optional<OBDATA> number = take_number(in, place.type)) return set(*number);
  switch (place.type) {
    case type_decimal: ot_assign_lvalue_dec(s_, place, ot_get_dec_value(node_double(in.take<double>()))); return true;
    case type_character:
      if (!ansi_) return set(node_character(in.take<char16_t>()));
      return set(node_character(take_ansi_character(in, char16_t(place.u), item)));
    case type_string: {
      OBDATA value;
      return read_text(in.take<const void*>(), value) && set(value);
    }
    case type_blob: {
      if (!is_fixed_blob(place)) {
        const void* const address = in.take<const void*>();
        const size_t* const size = buffers_.size(address);
        if (!size) return true;  // the function has put another address there, which is ignored
        return set(node_blob(s_, {static_cast<const uint8_t*>(address), *size}));
      }
      const size_t size = std::min(bytes_of(place).size(), in.bytes.size());
      const auto* const bytes = reinterpret_cast<const uint8_t*>(in.bytes.data());
      in.bytes = in.bytes.subspan(size);
      return set(node_blob(s_, {bytes, size}));
    }
    case type_date:
    case type_time:
    case type_datetime: {
      // The function can change the record that it was given. Another address in its place is ignored.
      const void* const address = in.take<const void*>();
      if (!buffers_.size(address)) return true;
      DateTime date;
      std::memcpy(&date, address, sizeof date);  // every buffer has room for it
      return set(node_date(s_, date, place.type));
    }
    default: return true;
  }
}

// ---- Afterwards

// The function may have returned any address, so memory that isn't ours is read with care.
bool ForeignCall::read_text(const void* address, OBDATA& value) {
  value = node_null(type_string);
  if (!address) return true;
  const size_t* const size = buffers_.size(address);
  if (ansi_) {
    const auto* const bytes = static_cast<const char*>(address);
    std::optional<std::string_view> text;
    if (size) text = std::string_view(bytes, strnlen(bytes, *size));
    else text = foreign_text(bytes);
    if (!text) return faulted();
    value = node_string(s_, from_foreign_ansi(*text));
    return true;
  }
  const auto* const units = static_cast<const char16_t*>(address);
  std::optional<std::u16string_view> text;
  if (size) {
    text = std::u16string_view(units, *size / sizeof(char16_t));
    text = text->substr(0, text->find(u'\0'));
  } else {
    text = foreign_text(units);
  }
  if (!text) return faulted();
  value = node_string(s_, *text);
  return true;
}

bool ForeignCall::store(const Back& back) {
  const auto set = [&](const OBDATA& value) { return ot_assign_ref_any(s_, back.place, value) != 0; };
  OBDATA* const place = referred_place(s_, *back.place);
  if (!place) return false;
  PackedReader in{{static_cast<const std::byte*>(back.memory), *buffers_.size(back.memory)}};
  if (place->is_array() || place->is_object()) {
    if (!unpack(*place, in, /*item=*/false)) return false;
    const RefPackage& changed = *back.place;  // if it is a field of a control that is shown, the control is told
    if (changed.notify && changed.target.object) changed.notify(s_, changed.target.object, changed.field, changed.item);
    return true;
  }
  if (const std::optional<OBDATA> number = take_number(in, back.type)) return set(*number);
  switch (back.type) {
    case type_decimal: return ot_assign_ref_dec(s_, back.place, ot_get_dec_value(node_double(in.take<double>()))) != 0;
    case type_character:
      if (!ansi_) return set(node_character(in.take<char16_t>()));
      return set(node_character(from_ansi_byte(in.take<char>(), char16_t(place->u))));
    case type_blob: return set(node_blob(s_, {reinterpret_cast<const uint8_t*>(in.bytes.data()), in.bytes.size()}));
    case type_string: {
      OBDATA value;
      return read_text(back.memory, value) && set(value);
    }
    default: {  // a date or time: the copy is a pointer to its record
      const void* const record = in.take<const void*>();
      if (!record) return true;
      DateTime date;
      if (!read_foreign(record, &date, sizeof date)) return faulted();
      return set(node_date(s_, date, back.type));
    }
  }
}

// The form of a result of that type in C; null for a type that no C function can return.
ffi_type* result_form(uint16_t type) {
  switch (type) {
    case type_void: return &ffi_type_void;
    case type_integer:
    case type_long:
    case type_boolean:
    case type_character: return &ffi_type_sint32;
    case type_uint:
    case type_ulong: return &ffi_type_uint32;
    case type_longlong: return &ffi_type_sint64;
    case type_real: return &ffi_type_float;
    case type_double:
    case type_decimal: return &ffi_type_double;
    case type_string:
    case type_blob:  // the function is called, but set_result() refuses its result
    case type_date:
    case type_time:
    case type_datetime: return &ffi_type_pointer;
    default: return nullptr;
  }
}

bool ForeignCall::set_result(const ForeignValue& r, uint16_t type, Slot& result) {
  switch (type) {
    case type_void: break;
    case type_integer: result.set(node_integer(int16_t(r.word))); break;
    case type_uint: result.set(node_uint(uint16_t(r.word))); break;
    case type_boolean: result.set(node_boolean(uint16_t(r.word) != 0)); break;
    case type_long: result.set(node_long(int32_t(r.word))); break;
    case type_ulong: result.set(node_ulong(uint32_t(r.word))); break;
    case type_longlong: result.set(node_longlong(int64_t(r.word))); break;
    case type_real: result.set(node_real(r.real)); break;
    case type_double: result.set(node_double(r.number)); break;
    case type_decimal: result.set_decimal(ot_get_dec_value(node_double(r.number))); break;
    case type_character: result.set(node_character(ansi_ ? from_ansi_byte(char(r.word)) : char16_t(r.word))); break;
    case type_string: {
      OBDATA value;
      if (!read_text(r.pointer, value)) return false;
      result.set(value.is_null() ? node_empty(type_string) : value);
      break;
    }
    case type_date:
    case type_time:
    case type_datetime: {
      DateTime date;
      if (r.pointer && !read_foreign(r.pointer, &date, sizeof date)) return faulted();
      result.set(node_date(s_, date, type));
      break;
    }
    default: return unsupported();
  }
  return true;
}

bool ForeignCall::run(void* function, uint16_t return_type, Slot& result) {
  ForeignValue answer{.type = result_form(return_type)};
  if (!answer.type) return unsupported();
  try {
    if (!run_foreign(s_, function, arguments_, answer)) return faulted();
  } catch (...) {
    return faulted();
  }
  if (!set_result(answer, return_type, result)) return false;
  for (const Back& back : back_) {
    if (!store(back)) return false;
  }
  return true;
}

}  // namespace

bool ot_run_dllfunccall(ObThis* s, OB_GROUP_DATA& group, const OB_PROTOTYPE& prototype, ArgumentList list,
                        Slot& result) {
  const std::u16string name(prototype_name(group, prototype));
  if (s->restrictions) {
    rt_error(s, err_secured, name);
    return false;
  }
  const std::u16string_view alias = prototype.alias == no_offset ? name : group.types.names.text(prototype.alias);
  void* const function = ot_resolve_dllfunc_address(s, group.types.names.text(prototype.library), alias);
  if (!function) return false;
  ForeignCall call(s, name, wants_ansi(alias));
  for (uint32_t i = 0; i < list.count; ++i) {
    Parameter declared;
    if (int(i) < prototype.parameter_count()) declared = get_parameter(group, prototype, int(i));
    const bool has_type = declared.type && declared.mode() != Parameter::open_list;  // else the argument's own counts
    if (!call.add(list[i], has_type ? &declared : nullptr)) return false;
  }
  return call.run(function, prototype.return_type, result);
}

void rt_free_dll_cache(ObThis* s) {
  // This is declared before the lock, so it ends after the lock: libraries may take their time to be unloaded.
  Libraries unloaded;
  std::lock_guard lock(cache().mutex);
  if (const auto found = cache().sessions.find(s); found != cache().sessions.end()) {
    unloaded.swap(found->second);
    cache().sessions.erase(found);
  }
}

}  // namespace kx
