// Joining texts and blobs. A text that nobody else sees grows in place, so that building one up takes linear time.
#include <cstring>

#include "runtime/values/internal.h"

namespace kx {
namespace {

// The owned, non-empty text with another behind it, which may be a part of the same.
char16_t* grow(char16_t* text, std::u16string_view tail) {
  const size_t length = text_length(text);
  const bool inside = tail.data() >= text && tail.data() <= text + length;
  const size_t at = inside ? size_t(tail.data() - text) : 0;
  text = static_cast<char16_t*>(pool_resize(text, (length + tail.size() + 1) * sizeof(char16_t)));
  std::memcpy(text + length, inside ? text + at : tail.data(), tail.size() * sizeof(char16_t));
  text[length + tail.size()] = 0;
  return text;
}

char16_t* join(ObThis* s, std::u16string_view a, std::u16string_view b) {
  char16_t* text = ob_alloc_string(s, a.size() + b.size());
  std::copy(a.begin(), a.end(), text);
  std::copy(b.begin(), b.end(), text + a.size());
  return text;
}

// Lengths are 32-bit numbers for scripts.
bool too_long(ObThis* s, std::u16string_view a, std::u16string_view b) {
  return a.size() + b.size() > INT32_MAX && (rt_error(s, err_string_size), true);
}

}  // namespace

OBDATA ot_get_string_from_char(ObThis* s, char16_t c) { return node_string(s, {&c, size_t(c != 0)}); }

OBDATA ot_string_cat(ObThis* s, OBDATA first, OBDATA second) {
  Operand a(s, first), b(s, second);
  if (a->is_null() || b->is_null()) return node_null(type_string);
  const auto head = text_of(*a), tail = text_of(*b);
  if (too_long(s, head, tail)) return node_null(type_string);
  if (tail.empty()) return ot_own_value(s, a.take());
  if (head.empty()) return ot_own_value(s, b.take());
  if (!owns_payload(*a)) return node_string(join(s, head, tail));
  a.value.text = grow(a.value.text, tail);
  return a.take();
}

void ot_append_string(ObThis* s, OBDATA& place, std::u16string_view tail) {
  if (tail.empty() || too_long(s, text_of(place), tail)) return;
  const bool owned = place.text && owns_payload(place);
  if (owned && !stack_keeps(s, place.text, [](ObThis*, void* p) { pool_free(p); })) {
    place.text = grow(place.text, tail);
    return;
  }
  place.text = join(s, text_of(place), tail);
  place.mark = mark_owned;
}

OBDATA ot_binary_cat(ObThis* s, OBDATA first, OBDATA second) {
  const Operand a(s, first), b(s, second);
  if (a->is_null() || b->is_null()) return node_null(type_blob);
  const auto head = bytes_of(*a), tail = bytes_of(*b);
  uint8_t* blob = ob_alloc_blob(s, head.size() + tail.size());
  std::copy(head.begin(), head.end(), blob + 4);
  std::copy(tail.begin(), tail.end(), blob + 4 + head.size());
  return node_blob(blob);
}

}  // namespace kx
