// Built-in functions that turn texts into bytes and back, and edit blobs; and those that put numbers together.
#include <algorithm>
#include <cstring>

#include "runtime/sysfuncs/arguments.h"
#include "runtime/values/text.h"

namespace kx {
namespace {

std::span<const uint8_t> as_bytes(std::string_view chars) {
  return {reinterpret_cast<const uint8_t*>(chars.data()), chars.size()};
}

Encoding chosen_encoding(Arguments& arguments) { return Encoding(arguments.choice_or(/*usual=*/Encoding::utf16le)); }

// A text that can't be written in the encoding becomes a single zero byte.
int32_t answer_encoded(ObThis* s, Arguments& arguments, std::u16string_view text, Encoding encoding) {
  if (arguments.null) return arguments.answer_null(type_blob);
  const std::string bytes = encode(text, encoding).value_or(std::string(1, '\0'));
  return arguments.answer(node_blob(s, as_bytes(bytes)));
}
int32_t answer_encoded(ObThis* s, Encoding encoding) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  return answer_encoded(s, arguments, text, encoding);
}
int32_t answer_decoded(ObThis* s, Encoding encoding) {
  Arguments arguments(s);
  const std::span<const uint8_t> bytes = arguments.blob();
  return arguments.answer_text(decode({reinterpret_cast<const char*>(bytes.data()), bytes.size()}, encoding));
}

template <class T>
std::string bytes_of_value(const T& value) {
  return std::string(reinterpret_cast<const char*>(&value), sizeof value);
}

// The bytes that BlobEdit writes for a value; nothing for types that can't be written.
std::optional<std::string> written_form(const OBDATA& value, Encoding encoding) {
  if (value.is_array()) return {};
  switch (value.type) {
    case type_integer:
    case type_uint: return bytes_of_value(uint16_t(value.u));
    case type_long:
    case type_ulong:
    case type_real: return bytes_of_value(uint32_t(value.u));
    case type_boolean: return bytes_of_value(int32_t(int16_t(value.u)));
    case type_double:
    case type_longlong: return bytes_of_value(value.u);
    case type_decimal: return bytes_of_value(decimal_of(value));
    case type_date:
    case type_time:
    case type_datetime: return bytes_of_value(date_of(value));
    case type_blob: {
      const std::span<const uint8_t> bytes = bytes_of(value);
      return std::string(bytes.begin(), bytes.end());
    }
    case type_string: {
      std::optional<std::string> text = encode(text_of(value), encoding);
      const bool wide = encoding == Encoding::utf16le || encoding == Encoding::utf16be;
      if (text) text->append(wide ? 2 : 1, '\0');  // the end of the text is written, too
      return text;
    }
    default: return {};
  }
}

bool is_blob(const OBDATA& value) { return value.type == type_blob && !value.is_array() && !value.is_null(); }

// Writes into the blob itself when nobody else has it and nobody must be told of the change; else into a copy, which is
// then assigned.
int32_t overwrite(ObThis* s, RefPackage* ref, OBDATA& place, size_t at, std::string_view bytes) {
  const size_t first = sizeof(uint32_t) + at;  // a blob begins with its length
  const auto* header = reinterpret_cast<const PoolHeader*>(place.blob) - 1;
  if (owns_payload(place) && !header->shared() && !ref->notify) {
    std::memcpy(place.blob + first, bytes.data(), bytes.size());
    return 1;
  }
  uint8_t* copy = ob_dup_blob(s, bytes_of(place));
  std::memcpy(copy + first, bytes.data(), bytes.size());
  return ot_assign_ref_any(s, ref, node_blob(copy));
}

}  // namespace

// ---- Texts

int32_t fnBlob(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view text = arguments.text();
  return answer_encoded(s, arguments, text, chosen_encoding(arguments));
}
int32_t fnToUnicode(ObThis* s, uint32_t) { return answer_encoded(s, Encoding::utf16le); }
int32_t fnToAnsi(ObThis* s, uint32_t) { return answer_encoded(s, Encoding::ansi); }
int32_t fnToUTF8(ObThis* s, uint32_t) { return answer_encoded(s, Encoding::utf8); }
int32_t fnFromUnicode(ObThis* s, uint32_t) { return answer_decoded(s, Encoding::utf16le); }
int32_t fnFromAnsi(ObThis* s, uint32_t) { return answer_decoded(s, Encoding::ansi); }
int32_t fnFromUTF8(ObThis* s, uint32_t) { return answer_decoded(s, Encoding::utf8); }

// ---- Parts of blobs, counted from 1

// (blob, start [, length]). A start of 0 is taken for 1; what lies beyond the blob's end isn't answered.
int32_t fnBlobMid(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::span<const uint8_t> bytes = arguments.blob();
  const uint32_t start = uint32_t(arguments.longlong());
  uint32_t length = UINT32_MAX;
  if (arguments.more()) length = uint32_t(arguments.longlong());
  if (arguments.null) return arguments.answer_null(type_blob);
  const size_t at = std::min<size_t>(start ? start - 1 : 0, bytes.size());
  const size_t count_there = std::min<size_t>(length, bytes.size() - at);
  return arguments.answer(node_blob(s, bytes.subspan(at, count_there)));
}

// Answers the position after what it has written; null when it doesn't fit.
int32_t fnBlobEdit(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  RefPackage* ref = arguments.place();
  OBDATA* place = ref ? referred_place(s, *ref) : nullptr;
  const uint32_t position = uint32_t(arguments.longlong());
  const OBDATA value = arguments.any();
  const Encoding encoding = chosen_encoding(arguments);
  if (arguments.null || !place || !is_blob(*place)) return arguments.answer_null(type_ulong);
  const std::optional<std::string> bytes = written_form(value, encoding);
  if (!bytes || !position) return arguments.answer_null(type_ulong);
  if (position - 1 + bytes->size() > bytes_of(*place).size()) return arguments.answer_null(type_ulong);
  if (!bytes->empty() && !overwrite(s, ref, *place, position - 1, *bytes)) return 0;
  return arguments.answer(node_ulong(uint32_t(position + bytes->size())));
}

// ---- Numbers from two halves, and decimals

int32_t fnLong2(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint16_t low = uint16_t(arguments.integer());
  const uint16_t high = uint16_t(arguments.integer());
  return arguments.answer(node_long(int32_t(low | uint32_t(high) << 16)));
}
int32_t fnLonglong2(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const uint32_t low = uint32_t(arguments.whole());
  const uint32_t high = uint32_t(arguments.whole());
  return arguments.answer(node_longlong(int64_t(low | uint64_t(high) << 32)));
}

namespace {

// The value as a decimal. A blob has to hold the bytes of one. What is no number becomes 0.
Decimal decimal_from(const OBDATA& value) {
  if (value.is_array()) return {};
  if (value.type == type_string) return decimal_or_zero(text_of(value));
  if (is_numeric(value.type)) return ot_get_dec_value(value);
  Decimal result{};
  if (value.type != type_blob || bytes_of(value).size() < sizeof result) return {};
  std::memcpy(&result, bytes_of(value).data(), sizeof result);
  return dec_valid(result) ? result : Decimal{};
}

}  // namespace

int32_t fnDec(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  if (arguments.null) return arguments.answer_null(type_decimal);
  ot_set_return_dec(s, decimal_from(value));
  return 1;
}

}  // namespace kx
