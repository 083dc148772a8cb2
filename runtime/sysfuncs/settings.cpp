// Built-in functions that read and change settings: INI files and the registry.
#include <algorithm>
#include <cstring>

#include "platform/file/shared_file.h"
#include "platform/settings/settings.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx {
namespace {

constexpr size_t longest_value = 4096;  // of an INI file, in characters with the terminator

std::string_view chars(std::span<const uint8_t> bytes) {
  return {reinterpret_cast<const char*>(bytes.data()), bytes.size()};
}

// The text's bytes as the registry has them: in UTF-16, with a NUL behind.
std::string with_terminator(std::u16string_view text) {
  return std::string(reinterpret_cast<const char*>(text.data()), text.size() * sizeof(char16_t)).append(2, '\0');
}

}  // namespace

// ---- INI files
// Reading one can't tell of a failure. So it goes on beside those who have the file open, also if they keep others out.

int32_t fnProfileInt(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> file = find_file(arguments.text());
  const std::u16string_view section = arguments.text();
  const std::u16string_view key = arguments.text();
  const int16_t missing = arguments.integer();
  if (arguments.null || !file) return arguments.answer(node_integer(missing));
  return arguments.answer(node_integer(int16_t(ini_get_int(*file, section, key, missing))));
}
int32_t fnProfileString(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> file = find_file(arguments.text());
  const std::u16string_view section = arguments.text();
  const std::u16string_view key = arguments.text();
  std::u16string value(arguments.text());  // for a key that is missing
  if (!arguments.null && file) value = ini_get(*file, section, key).value_or(value);
  return arguments.answer_text(std::u16string_view(value).substr(0, longest_value - 1));
}
int32_t fnSetProfileString(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> file = find_file(arguments.text());
  const std::u16string_view section = arguments.text();
  const std::u16string_view key = arguments.text();
  const std::u16string_view value = arguments.text();
  return arguments.answer_done(!arguments.null && file && ini_set(*file, section, key, value));
}

// ---- The registry

namespace {

bool holds_text(RegistryType type) {
  return type == RegistryType::string || type == RegistryType::expand_string || type == RegistryType::link;
}
// Scripts set and get both kinds of numbers in the byte order of this machine.
bool holds_number(RegistryType type) { return type == RegistryType::number || type == RegistryType::number_big_endian; }

// The texts of a list as the registry has it: one after another, each with its NUL, and one more NUL at the end. Texts
// in between may be empty, so only the last NUL ends the list.
std::vector<std::u16string> split_texts(std::string_view bytes) {
  std::u16string all(bytes.size() / 2, u'\0');
  std::memcpy(all.data(), bytes.data(), all.size() * 2);
  std::u16string_view rest = all;
  if (rest.ends_with(u'\0')) rest.remove_suffix(1);
  std::vector<std::u16string> texts;
  while (!rest.empty()) {
    texts.emplace_back(rest.substr(0, rest.find(u'\0')));
    rest.remove_prefix(std::min(rest.size(), texts.back().size() + 1));
  }
  return texts;
}

// Gives a value of the registry to a variable. False when the variable is of another type than the value.
bool store_value(ObThis* s, RefPackage* ref, const RegistryValue& value) {
  const OBDATA* place = referred_place(s, *ref);
  uint16_t type = type_string;
  if (holds_number(value.type)) type = type_ulong;
  if (value.type == RegistryType::binary) type = type_blob;
  const bool is_list = value.type == RegistryType::multi_string;
  if (!place || place->type != type || place->is_array() != is_list) return false;
  if (holds_text(value.type)) return ot_assign_ref_string(s, ref, registry_text(value));
  if (is_list) return assign_texts(s, ref, split_texts(value.bytes));
  if (!holds_number(value.type))
    return ot_assign_ref_blob(s, ref, {reinterpret_cast<const uint8_t*>(value.bytes.data()), value.bytes.size()});
  uint32_t number = 0;
  std::memcpy(&number, value.bytes.data(), std::min(sizeof number, value.bytes.size()));
  return ot_assign_ref_ulong(s, ref, number);
}

// The bytes that a script's value has in the registry; nothing when it doesn't suit the type that the script wants.
std::optional<std::string> registry_bytes(const OBDATA& value, RegistryType type) {
  if (type == RegistryType::multi_string) {
    if (!value.is_array() || value.type != type_string) return {};
    std::string bytes;
    for (uint32_t i = 0; value.array && i < value.array->count; ++i)
      bytes += with_terminator(text_of(*value.array->at(i)));
    return bytes.append(2, '\0');  // an empty text ends the list
  }
  if (value.is_array()) return {};
  if (holds_text(type) && value.type == type_string) return with_terminator(text_of(value));
  // An empty blob is refused.
  if (type == RegistryType::binary && value.type == type_blob && !bytes_of(value).empty())
    return std::string(chars(bytes_of(value)));
  if (!holds_number(type) || !is_numeric(value.type)) return {};
  const uint32_t number = ot_get_ulong_value(value);
  return std::string(reinterpret_cast<const char*>(&number), sizeof number);
}

// Gives a script the names of a key's subkeys or values: (key, ref names).
int32_t answer_names(ObThis* s, std::optional<std::vector<std::u16string>> (Registry::*list)(std::u16string_view)) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer_done(false);
  const std::optional<std::vector<std::u16string>> names = (registry().*list)(key);
  return arguments.answer_done(names && assign_texts(s, ref, *names));
}

}  // namespace

// (key, name, ref value): gets the value if it is a text.
int32_t fnRegistryGet(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  const std::u16string_view name = arguments.text();
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer_done(false);
  const std::optional<RegistryValue> value = registry().get(key, name);
  if (!value) return arguments.answer_done(false);
  // This isn't holds_text(), which also takes links for texts.
  const bool text = value->type == RegistryType::string || value->type == RegistryType::expand_string;
  return arguments.answer_done(text && ot_assign_ref_string(s, ref, registry_text(*value)));
}
// (key, name, type, ref value)
int32_t fnRegistryGet2(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  const std::u16string_view name = arguments.text();
  const RegistryType type = RegistryType(arguments.choice());
  RefPackage* ref = arguments.place();
  if (arguments.null || !ref) return arguments.answer_done(false);
  const std::optional<RegistryValue> value = registry().get(key, name);
  return arguments.answer_done(value && value->type == type && store_value(s, ref, *value));
}

// (key, name, text)
int32_t fnRegistrySet(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  const std::u16string_view name = arguments.text();
  const std::u16string_view value = arguments.text();
  return arguments.answer_done(!arguments.null && registry().set(key, name, registry_value(value)));
}
// (key, name, type, value)
int32_t fnRegistrySet2(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  const std::u16string_view name = arguments.text();
  const RegistryType type = RegistryType(arguments.choice());
  const OBDATA value = arguments.any();
  // A list of texts has one dimension. An array with more dimensions is refused like a null argument.
  if (type == RegistryType::multi_string && value.is_array() && value.array)
    arguments.null |= ob_get_array_info(*value.array).size() != 1;
  if (arguments.null) return arguments.answer_done(false);
  const std::optional<std::string> bytes = registry_bytes(value, type);
  return arguments.answer_done(bytes && registry().set(key, name, {type, *bytes}));
}

// (key, name): deletes the value of that name or, if the name is empty, the key with all its values.
int32_t fnRegistryDelete(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view key = arguments.text();
  const std::u16string_view name = arguments.text();
  if (arguments.null) return arguments.answer_done(false);
  if (name.empty()) return arguments.answer_done(registry().remove_key(key));
  return arguments.answer_done(registry().remove_value(key, name));
}
int32_t fnRegistryKeys(ObThis* s, uint32_t) { return answer_names(s, &Registry::keys); }
int32_t fnRegistryValues(ObThis* s, uint32_t) { return answer_names(s, &Registry::values); }

}  // namespace kx
