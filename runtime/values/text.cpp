// Joining texts and blobs. A text that nobody else sees grows in place, so that building one up takes linear time. At
// the end there are other built-in functions that make texts of texts.
#include "runtime/values/text.h"

#include <cstring>

#include "runtime/values/internal.h"
#include "runtime/values/parts.h"

namespace kx {
namespace {

// Puts more bytes at the end of an owned block, and some zeros after them. The bytes may be a part of the block
// itself, which can move while it grows.
void* grow(void* block, size_t end, std::span<const std::byte> tail, size_t zeros) {
  // Where the new bytes lie in the block. If they lie in front of the block, this is a huge number.
  const size_t from = reinterpret_cast<uintptr_t>(tail.data()) - reinterpret_cast<uintptr_t>(block);
  const bool is_part = from < end;
  auto* grown = static_cast<std::byte*>(pool_resize(block, end + tail.size() + zeros));
  std::memcpy(grown + end, is_part ? grown + from : tail.data(), tail.size());
  std::memset(grown + end + tail.size(), 0, zeros);
  return grown;
}

char16_t* grow(char16_t* text, std::u16string_view tail) {
  const size_t end = text_length(text) * sizeof(char16_t);
  return static_cast<char16_t*>(grow(text, end, std::as_bytes(std::span(tail)), sizeof(char16_t)));
}

uint8_t* grow(const OBDATA& blob, std::span<const uint8_t> tail) {
  const size_t length = bytes_of(blob).size();
  constexpr size_t further_bytes = length_bytes + 1;  // the length in front of the blob's bytes, and a zero after them
  if (length + tail.size() > UINT32_MAX - further_bytes) throw std::bad_alloc();
  void* grown = grow(blob.blob, length_bytes + length, std::as_bytes(tail), /*zeros=*/1);
  *static_cast<uint32_t*>(grown) = uint32_t(length + tail.size());
  return static_cast<uint8_t*>(grown);
}

uint8_t* join(ObThis* s, std::span<const uint8_t> a, std::span<const uint8_t> b) {
  uint8_t* blob = ob_alloc_blob(s, a.size() + b.size());
  std::copy(a.begin(), a.end(), blob + length_bytes);
  std::copy(b.begin(), b.end(), blob + length_bytes + a.size());
  return blob;
}

char16_t* join(ObThis* s, std::u16string_view a, std::u16string_view b) {
  char16_t* text = ob_alloc_string(s, a.size() + b.size());
  std::copy(a.begin(), a.end(), text);
  std::copy(b.begin(), b.end(), text + a.size());
  return text;
}

// Lengths are 32-bit numbers for scripts.
bool too_long(ObThis* s, std::u16string_view a, std::u16string_view b) {
  if (a.size() + b.size() <= INT32_MAX) return false;
  rt_error(s, err_string_size);
  return true;
}

}  // namespace

OBDATA ot_get_string_from_char(ObThis* s, char16_t c) { return node_string(s, {&c, size_t(c != 0)}); }

// The sum of a text and an empty one is the text itself, or a copy if the text belongs to somebody else.
OBDATA ot_string_cat(ObThis* s, OBDATA first, OBDATA second) {
  OwnedOperand a(s, first);
  OwnedOperand b(s, second);
  if (a->is_null() || b->is_null()) return node_null(type_string);
  const auto head = text_of(*a);
  const auto tail = text_of(*b);
  if (too_long(s, head, tail)) return node_null(type_string);
  if (tail.empty()) return own_value(s, a.take());
  if (head.empty()) return own_value(s, b.take());
  if (!owns_payload(*a)) return node_string(join(s, head, tail));
  a.value.text = grow(a.value.text, tail);
  return a.take();
}

OBDATA ot_binary_cat(ObThis* s, OBDATA first, OBDATA second) {
  OwnedOperand a(s, first);
  OwnedOperand b(s, second);
  if (a->is_null() || b->is_null()) return node_null(type_blob);
  const auto head = bytes_of(*a);
  const auto tail = bytes_of(*b);
  // The result always gets a new node, since an operand's node may say that the blob has a fixed length.
  const bool adds_nothing = tail.empty() && !head.empty();
  if (adds_nothing && !has_fixed_length(*a)) return node_blob(own_value(s, a.take()).blob);
  // An empty blob may be a null pointer, so there is no block that could grow.
  if (head.empty() || tail.empty() || !owns_payload(*a)) return node_blob(join(s, head, tail));
  a.value.blob = grow(*a, tail);
  return node_blob(a.take().blob);
}

bool append_in_place(ObThis* s, OBDATA& place, OBDATA first, OBDATA second) {
  const bool is_its_own = place.p && place.p == first.p;
  if (!is_its_own || !owns_payload(place) || has_fixed_length(place)) return false;
  if (place.is_null() || first.is_null()) return false;
  if (second.is_null() || !second.p) return false;
  free_value(s, first);  // a function may have answered the variable's own text, which then has one more owner
  const OwnedOperand tail(s, second);
  if (place.type == type_string && too_long(s, text_of(place), text_of(second))) return true;
  if (place.type == type_blob) place.blob = grow(place, bytes_of(second));
  else place.text = grow(place.text, text_of(second));
  return true;
}

OBDATA filled_text(ObThis* s, std::u16string_view pattern, int32_t count) {
  if (pattern.empty() || count <= 0) return node_empty(type_string);
  try {
    char16_t* text = ob_alloc_string(s, size_t(count));
    if (pattern.size() == 1) std::fill_n(text, count, pattern[0]);
    else fill_with(std::span(text, size_t(count)), pattern);
    return node_string(text);
  } catch (const std::bad_alloc&) {
    rt_error(s, err_no_memory);
    return node_empty(type_string);
  }
}

OBDATA replaced_text(ObThis* s, std::u16string_view text, int32_t start, int32_t count, std::u16string_view by) {
  const auto [before, behind] = around(text, start, count);
  const size_t length = before.size() + by.size() + behind.size();
  if (!length) return node_empty(type_string);
  char16_t* const result = ob_alloc_string(s, length);
  char16_t* end = result;
  for (const std::u16string_view part : {before, by, behind}) end += part.copy(end, part.size());
  return node_string(result);
}

OBDATA changed_text(ObThis* s, std::u16string_view text, void (*change)(std::span<char16_t>)) {
  const OBDATA result = node_string(s, text);
  change({result.text, text.size()});
  return result;
}

}  // namespace kx
