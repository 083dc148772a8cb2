// Built-in functions that measure, search, cut, pad, trim and change texts. Functions whose names end in A do the same
// with the bytes that a text has in the ANSI code page.
#include "platform/format/typed.h"
#include "platform/text/characters.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/values/parts.h"
#include "runtime/values/text.h"

namespace kx {
namespace {

// ---- Answers

int32_t answer_filled(ObThis* s, Arguments& arguments, std::u16string_view pattern, int32_t count) {
  if (arguments.null) return arguments.answer_null(type_string);
  return arguments.answer(filled_text(s, pattern, count));
}

// Answers what `work` makes of the text's bytes in the ANSI code page; an empty text when the text has characters that
// the code page lacks.
template <class Work>
int32_t answer_bytes(Arguments& arguments, std::u16string_view text, Work&& work) {
  if (arguments.null) return arguments.answer_null(type_string);
  const std::optional<std::string> bytes = to_ansi(text);
  if (!bytes) return arguments.answer_text({});
  return arguments.answer_text(from_ansi(work(std::string_view(*bytes))));
}

int32_t answer_changed(ObThis* s, void (*change)(std::span<char16_t>)) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  if (arguments.null) return arguments.answer_null(type_string);
  return arguments.answer(changed_text(s, text, change));
}

void capitalize_words(std::span<char16_t> text) {
  end_greek_words(text);
  char16_t before = u' ';
  for (char16_t& c : text) {
    c = before == u' ' ? to_upper(c) : to_lower(c);
    before = c;
  }
}

}  // namespace

// ---- Cutting

int32_t fnLeft(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  return arguments.answer_text(left_part(text, arguments.whole()));
}
int32_t fnRight(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  return arguments.answer_text(right_part(text, arguments.whole()));
}
int32_t fnMid(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view text = arguments.text();
  const int32_t start = arguments.whole();
  return arguments.answer_text(middle(text, start, arguments.whole_or(INT32_MAX)));
}
int32_t fnReplace(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  const int32_t start = arguments.whole();
  const int32_t count = arguments.whole();
  const std::u16string_view by = arguments.text();
  if (arguments.null) return arguments.answer_null(type_string);
  return arguments.answer(replaced_text(s, text, start, count, by));
}

int32_t fnLeftA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  const int32_t count = arguments.whole();
  return answer_bytes(arguments, text, [&](std::string_view bytes) { return left_part(bytes, count); });
}
int32_t fnRightA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  const int32_t count = arguments.whole();
  return answer_bytes(arguments, text, [&](std::string_view bytes) { return right_part(bytes, count); });
}
int32_t fnMidA(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view text = arguments.text();
  const int32_t start = arguments.whole();
  const int32_t length = arguments.whole_or(INT32_MAX);
  return answer_bytes(arguments, text, [&](std::string_view bytes) { return middle(bytes, start, length); });
}
int32_t fnReplaceA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  const int32_t start = arguments.whole();
  const int32_t count = arguments.whole();
  const std::optional<std::string> by = to_ansi(arguments.text());
  if (!by) return arguments.answer_text({});
  return answer_bytes(arguments, text, [&](std::string_view bytes) {
    const auto [before, behind] = around(bytes, start, count);
    return std::string(before).append(*by).append(behind);
  });
}

// ---- Searching

// (text, sought [, start]): answers where `sought` begins, or 0 when the text doesn't have it.
int32_t fnPos(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view text = arguments.text();
  const std::u16string_view sought = arguments.text();
  return arguments.answer(node_long(position(text, sought, arguments.whole_or(1))));
}
int32_t fnPosA(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::optional<std::string> text = to_ansi(arguments.text());
  const std::optional<std::string> sought = to_ansi(arguments.text());
  const int32_t start = arguments.whole_or(1);
  if (!text || !sought) return arguments.answer(node_long(-1));
  return arguments.answer(node_long(position(std::string_view(*text), std::string_view(*sought), start)));
}
// (text, sought [, start]): answers the last place where `sought` stands wholly within the first `start` characters.
int32_t fnLastPos(ObThis* s, uint32_t count) {
  Arguments arguments(s, count);
  const std::u16string_view text = arguments.text();
  const std::u16string_view sought = arguments.text();
  const std::u16string_view part = left_part(text, arguments.whole_or(INT32_MAX));
  if (part.empty() || sought.empty()) return arguments.answer(node_long(0));
  return arguments.answer(node_long(int32_t(part.rfind(sought) + 1)));  // npos + 1 is 0
}
// Whether the text, as a whole or in a part, looks like the pattern.
int32_t fnMatch(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  const std::u16string_view pattern = arguments.text();
  if (arguments.null || text.empty() || pattern.empty()) return arguments.answer(node_boolean(false));
  thread_local std::u16string last;  // loops ask for the same pattern again and again
  thread_local std::optional<TextPattern> compiled;
  if (last != pattern) {
    compiled = TextPattern::compile(pattern);
    last = pattern;
  }
  return arguments.answer(node_boolean(compiled && compiled->found_in(text)));
}

// ---- Measuring

int32_t fnLen(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  if (value.type == type_blob) return arguments.answer(node_long(int32_t(bytes_of(value).size())));
  if (value.type != type_string) return arguments.answer(node_long(0));
  return arguments.answer(node_long(int32_t(text_of(value).size())));
}
int32_t fnLenA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  if (value.type == type_blob) return arguments.answer(node_long(int32_t(bytes_of(value).size())));
  if (value.type != type_string) return arguments.answer(node_long(0));
  const std::optional<std::string> bytes = to_ansi(text_of(value));
  return arguments.answer(node_long(bytes ? int32_t(bytes->size()) : -1));
}

// ---- Making

int32_t fnFill(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view pattern = arguments.text();
  return answer_filled(s, arguments, pattern, arguments.whole());
}
int32_t fnSpace(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return answer_filled(s, arguments, u" ", arguments.whole());
}
int32_t fnFillA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view pattern = arguments.text();
  const int32_t count = arguments.whole();
  return answer_bytes(arguments, pattern, [&](std::string_view bytes) {
    const size_t size = bytes.empty() ? 0 : within(count, INT32_MAX);  // a negative `count` counts as 0
    std::string filled(size, ' ');
    fill_with(std::span(filled), bytes);
    return filled;
  });
}

// ---- Changing

int32_t fnLeftTrim(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer_text(without_left_blanks(arguments.text()));
}
int32_t fnRightTrim(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer_text(without_right_blanks(arguments.text()));
}
int32_t fnTrim(ObThis* s, uint32_t) {
  Arguments arguments(s);
  return arguments.answer_text(without_left_blanks(without_right_blanks(arguments.text())));
}
int32_t fnUpper(ObThis* s, uint32_t) { return answer_changed(s, upper_in_place); }
int32_t fnLower(ObThis* s, uint32_t) { return answer_changed(s, small_text_in_place); }
int32_t fnWordCap(ObThis* s, uint32_t) { return answer_changed(s, capitalize_words); }

namespace {

// A character of two units, such as an emoji, keeps them in their order.
void reverse_characters(std::span<char16_t> text) {
  std::ranges::reverse(text);
  for (size_t i = 1; i < text.size(); ++i) {
    const bool is_turned_pair = ends_pair(text[i - 1]) && begins_pair(text[i]);
    if (!is_turned_pair) continue;
    std::swap(text[i - 1], text[i]);
    ++i;
  }
}

}  // namespace

int32_t fnReverse(ObThis* s, uint32_t) { return answer_changed(s, reverse_characters); }

// ---- Characters and their numbers

int32_t fnAsc(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::u16string_view text = arguments.text();
  return arguments.answer(node_uint(text.empty() ? 0 : text[0]));
}
int32_t fnAscA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const std::optional<std::string> bytes = to_ansi(arguments.text());
  if (!bytes) return arguments.answer(node_integer(-1));
  return arguments.answer(node_integer(bytes->empty() ? 0 : uint8_t(bytes->front())));
}

namespace {

// The character whose number a blob's first two bytes are, the lower one first.
char16_t first_unit(const OBDATA& value) {
  const std::span<const uint8_t> bytes = bytes_of(value);
  return bytes.size() < 2 ? 0 : char16_t(bytes[0] | bytes[1] << 8);
}
// The character that a byte stands for in the ANSI code page; 0 when there is none.
char16_t ansi_character(char byte) {
  const std::u16string text = from_ansi({&byte, 1});
  return text.empty() ? 0 : text[0];
}

}  // namespace

int32_t fnChar(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  char16_t c = 0;
  if (arguments.null || value.is_array()) c = 0;
  else if (value.type == type_blob) c = first_unit(value);
  else if (value.type == type_string) c = ot_get_char_value(value);
  else if (is_numeric(value.type)) c = char16_t(ot_get_int_value(value));
  return arguments.answer(node_character(c));
}
int32_t fnCharA(ObThis* s, uint32_t) {
  Arguments arguments(s);
  const OBDATA value = arguments.any();
  char16_t c = 0;
  if (arguments.null || value.is_array()) {
    c = 0;
  } else if (value.type == type_blob) {
    c = first_unit(value);
  } else if (value.type == type_string) {
    const std::optional<std::string> bytes = to_ansi(text_of(value));
    if (bytes && !bytes->empty()) c = ansi_character((*bytes)[0]);
  } else if (is_numeric(value.type)) {
    const uint16_t number = uint16_t(ot_get_int_value(value));
    if (number < 256) c = ansi_character(char(number));
    else c = char16_t(int8_t(number));  // the lower byte, with its sign
  }
  return arguments.answer(node_character(c));
}

// ---- Writing from right to left. Hebrew and Arabic aren't told apart: the functions for both answer the same.

namespace {

// Arabic has digits of its own, which are written from left to right as all others.
bool is_right_to_left_or_digit(char16_t c) { return is_right_to_left(c) || is_digit(usual_digit(c)); }

int32_t answer_all(ObThis* s, bool (*test)(char16_t)) {
  Arguments arguments(s);
  return arguments.answer(node_boolean(std::ranges::all_of(arguments.text(), test)));
}
int32_t answer_any(ObThis* s) {
  Arguments arguments(s);
  return arguments.answer(node_boolean(std::ranges::any_of(arguments.text(), is_right_to_left)));
}

}  // namespace

int32_t fnIsArabic(ObThis* s, uint32_t) { return answer_any(s); }  // the argument is a single character
int32_t fnAnyArabic(ObThis* s, uint32_t) { return answer_any(s); }
int32_t fnIsAllArabic(ObThis* s, uint32_t) { return answer_all(s, is_right_to_left); }
int32_t fnIsArabicAndNumbers(ObThis* s, uint32_t) { return answer_all(s, is_right_to_left_or_digit); }
int32_t fnIsHebrew(ObThis* s, uint32_t) { return answer_any(s); }
int32_t fnAnyHebrew(ObThis* s, uint32_t) { return answer_any(s); }
int32_t fnIsAllHebrew(ObThis* s, uint32_t) { return answer_all(s, is_right_to_left); }
int32_t fnIsHebrewAndNumbers(ObThis* s, uint32_t) { return answer_all(s, is_right_to_left_or_digit); }

// ---- Older names

int32_t fnFillW(ObThis* s, uint32_t count) { return fnFill(s, count); }
int32_t fnLeftW(ObThis* s, uint32_t count) { return fnLeft(s, count); }
int32_t fnLeftTrimW(ObThis* s, uint32_t count) { return fnLeftTrim(s, count); }
int32_t fnLenW(ObThis* s, uint32_t count) { return fnLen(s, count); }
int32_t fnMatchW(ObThis* s, uint32_t count) { return fnMatch(s, count); }
int32_t fnMidW(ObThis* s, uint32_t count) { return fnMid(s, count); }
int32_t fnPosW(ObThis* s, uint32_t count) { return fnPos(s, count); }
int32_t fnReplaceW(ObThis* s, uint32_t count) { return fnReplace(s, count); }
int32_t fnRightW(ObThis* s, uint32_t count) { return fnRight(s, count); }
int32_t fnRightTrimW(ObThis* s, uint32_t count) { return fnRightTrim(s, count); }
int32_t fnTrimW(ObThis* s, uint32_t count) { return fnTrim(s, count); }

}  // namespace kx
