// Edit masks and display formats, and what people type and programs assign under them. The first byte chooses; then
// come the mask or format, a text, and keys.
#include <cstring>

#include "platform/format/format.h"
#include "platform/format/mask.h"
#include "platform/number/number.h"
#include "tests/fuzz/texts.h"

using namespace kx;

namespace {

// Compiles an arbitrary pattern as a display format or an edit mask and puts arbitrary text
// through it. The entry point takes the pattern from the input and hands what remains to one of
// two functions: this one plays keys against a mask and traps if the caret passes the end of the
// text, the other formats numbers, dates or strings. Each take_text uses up part of the input, so
// the order of these calls decides which bytes serve as what.
void use(const EditMask& mask, std::span<const uint8_t> input) {
  EditMask::Text text{mask.show(take_text(input))};
  const auto check = [&] {
    if (text.caret > text.shown.size()) __builtin_trap();
    mask.value(text.shown);
    mask.is_empty(text.shown);
  };
  check();
  const std::u16string limits = take_text(input);
  for (; input.size() >= 2; input = input.subspan(2)) {
    // The position may be just behind the last character. With five characters shown, a second
    // byte of 13 gives position 1 (13 % 6), and as it is odd, the way is forward.
    const size_t at = input[1] % (text.shown.size() + 1);
    const int way = input[1] & 1 ? 1 : -1;
    if (input[0] < 0xC0) {
      const char16_t typed[] = {character_of(input[0]), character_of(input[1])};
      const size_t end = std::max(text.caret, at);
      // One or two characters replace what lies between the caret and end, which is never before
      // the caret. If the mask refuses them, the text stays as it was.
      if (auto next = mask.type(text.shown, text.caret, end, {typed, 1u + (input[0] & 1)})) text = *next;
    } else if (input[0] < 0xD0) {
      text = mask.erase(text.shown, text.caret, way);
    } else if (input[0] < 0xE0) {
      text.caret = at;
    } else {
      // The extremes are there to make the addition overflow if it is not guarded; 0xE3, for one,
      // picks INT32_MIN.
      const int32_t steps[] = {1, 7, -1, 0, INT32_MAX, INT32_MIN};
      text = mask.spin(text.shown, text.caret, way, {steps[input[0] % std::size(steps)], limits});
    }
    check();
  }
}

void use(const DisplayFormat& format, uint8_t kind, std::span<const uint8_t> input) {
  const std::u16string given = take_text(input);
  int64_t number = 0;
  // With fewer than eight bytes left the others stay zero. The same bits are then taken as a
  // double, which brings in infinities and NaNs.
  std::memcpy(&number, input.data(), std::min(input.size(), sizeof number));
  double real;
  std::memcpy(&real, &number, sizeof real);
  std::u16string text;
  DateTime date;
  Decimal decimal;
  switch (kind) {
    case 0:
      format_int64(text, format, number);
      format_double(text, format, real);
      format_real(text, format, float(real));
      if (dec_from_string(decimal, given)) format_decimal(text, format, decimal);
      format_double(text, format, 0, true);
      break;
    case 1:
      for (const DateKind part : {DateKind::date, DateKind::time, DateKind::datetime})
        if (datetime_parse(date, given, part)) format_datetime(text, format, date);
      format_datetime(text, format, {}, true);
      break;
    default: format_string(text, format, given, given.empty());
  }
}

}  // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (!size) return 0;
  std::span<const uint8_t> input(data + 1, size - 1);
  const std::u16string pattern = take_text(input);
  // 0 to 2 are display formats, 3 to 8 become mask types 1 to 6, and 9 is a code table. A first
  // byte of 25 gives kind 5 and so MaskType(3).
  const uint8_t kind = data[0] % 10;
  if (kind < 3) {
    const auto compile = kind == 0   ? compile_number_format
                         : kind == 1 ? compile_datetime_format
                                     : compile_string_format;
    if (const std::optional<DisplayFormat> format = compile(pattern)) use(*format, kind, input);
  } else if (const auto mask =
                 kind == 9 ? EditMask::code_table(pattern) : EditMask::compile(MaskType(kind - 2), pattern)) {
    use(*mask, input);
  }
  return 0;
}
