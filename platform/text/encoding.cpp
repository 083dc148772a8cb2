// UTF-8, UTF-16 and code pages.
#include <unicode/ucnv.h>

#include <cstdlib>
#include <cstring>
#include <memory>
#include <mutex>
#include <shared_mutex>

#include "platform/text/big_endian.h"
#include "platform/text/characters.h"
#include "platform/text/code_page.h"
#include "platform/text/code_pages.h"
#include "platform/text/icu.h"
#include "platform/text/locale.h"
#include "platform/text/text.h"

namespace kx {
namespace {

constexpr char32_t replacement = 0xFFFD;

// How many bytes follow the first byte of a character beyond ASCII; 0 if no character begins with this byte.
int bytes_behind(uint8_t first) {
  if (first < 0xC2 || first >= 0xF5) return 0;
  if (first < 0xE0) return 1;
  if (first < 0xF0) return 2;
  return 3;
}

// Reads the character at `at`, and moves past it. False when there is no character; then `at` moves past one byte or
// the well-formed beginning of a sequence. The limits of the second byte leave out overlong forms, surrogates and
// characters above U+10FFFF.
bool next_utf8(const char*& at, const char* end, char32_t& c) {
  const auto first = uint8_t(*at);
  ++at;
  if (first < 0x80) {
    c = first;
    return true;
  }
  const int more = bytes_behind(first);
  if (more == 0) return false;
  uint8_t low = 0x80;
  uint8_t high = 0xBF;
  switch (first) {
    case 0xE0: low = 0xA0; break;
    case 0xED: high = 0x9F; break;
    case 0xF0: low = 0x90; break;
    case 0xF4: high = 0x8F; break;
    default: break;
  }
  c = first & (0x3F >> more);  // the first byte has 5, 4 or 3 bits of the character
  for (int i = 0; i < more; ++i) {
    if (at == end) return false;
    const auto next = uint8_t(*at);
    if (next < low || next > high) return false;
    c = c << 6 | (next & 0x3F);
    ++at;
    low = 0x80;  // the limits of all further bytes
    high = 0xBF;
  }
  return true;
}

// Answers where the next character goes.
char16_t* put_utf16(char16_t* out, char32_t c) {
  if (c < 0x10000) {
    *out++ = char16_t(c);
    return out;
  }
  const char32_t above = c - 0x10000;  // 20 bits, the higher half in the first unit
  *out++ = char16_t(0xD800 | above >> 10);
  *out++ = char16_t(0xDC00 | (above & 0x3FF));
  return out;
}

// Stops where fewer than eight ASCII bytes stand together.
void copy_ascii(const char*& at, const char* end, char16_t*& out) {
  while (end - at >= 8) {
    uint64_t word;
    std::memcpy(&word, at, 8);
    const bool is_ascii = !(word & 0x8080808080808080u);
    if (!is_ascii) return;
    for (int i = 0; i < 8; ++i) out[i] = uint8_t(at[i]);
    at += 8;
    out += 8;
  }
}

enum class OnFault { stop, replace };

// `used` may be null; it gets the number of bytes converted.
void convert_utf8(std::string_view bytes, OnFault on_fault, size_t* used, std::u16string& text) {
  text.resize(bytes.size());  // no character takes more units than bytes
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  char16_t* out = text.data();
  copy_ascii(at, end, out);
  while (at != end) {
    const char* const start = at;
    char32_t c = 0;
    const bool is_character = next_utf8(at, end, c);
    if (!is_character && on_fault == OnFault::stop) {
      at = start;
      break;
    }
    out = put_utf16(out, is_character ? c : replacement);
    copy_ascii(at, end, out);
  }
  if (used) *used = at - bytes.data();
  text.resize(out - text.data());
}

std::u16string convert_utf8(std::string_view bytes, OnFault on_fault, size_t* used) {
  std::u16string text;
  convert_utf8(bytes, on_fault, used, text);
  return text;
}

// Writes the ASCII characters at the beginning, and answers how many there were. Most texts have only such characters,
// so it takes four at a time.
size_t narrow_ascii(std::u16string_view text, char* out) {
  size_t i = 0;
  for (; text.size() - i >= 4; i += 4) {
    uint64_t word;  // four units: 00dd 00cc 00bb 00aa
    std::memcpy(&word, text.data() + i, 8);
    const bool is_ascii = !(word & 0xFF80'FF80'FF80'FF80u);
    if (!is_ascii) break;
    word = (word | word >> 8) & 0x0000'FFFF'0000'FFFFu;  // 0000 ddcc 0000 bbaa
    const auto four = uint32_t(word | word >> 16);       // ddcc bbaa
    std::memcpy(out + i, &four, 4);
  }
  for (; i < text.size() && text[i] < 0x80; ++i) out[i] = char(text[i]);
  return i;
}

// False if it has stopped at half of a surrogate pair.
bool convert_utf16(std::u16string_view text, OnFault on_fault, std::string& bytes) {
  bytes.resize(text.size());
  size_t i = narrow_ascii(text, bytes.data());
  bytes.resize(i);
  for (; i < text.size(); ++i) {
    char32_t c = text[i];
    if (c < 0x80) {
      bytes += char(c);
      continue;
    }
    if (has_pair(text, i)) {
      ++i;
      c = from_pair(text[i - 1], text[i]);
    } else if (is_half_pair(text[i])) {
      if (on_fault == OnFault::stop) return false;
      c = replacement;
    }

    if (c < 0x800) {
      bytes += char(0xC0 | c >> 6);
    } else if (c < 0x10000) {
      bytes += char(0xE0 | c >> 12);
      bytes += char(0x80 | (c >> 6 & 0x3F));
    } else {
      bytes += char(0xF0 | c >> 18);
      bytes += char(0x80 | (c >> 12 & 0x3F));
      bytes += char(0x80 | (c >> 6 & 0x3F));
    }
    bytes += char(0x80 | (c & 0x3F));
  }
  return true;
}

// ---- The ANSI code page

// Each conversion gets these two arguments: it needn't note where in the source text a character comes from, and no
// more text follows.
constexpr int32_t* no_offsets = nullptr;
constexpr bool at_once = true;

struct CloseConverter {
  void operator()(UConverter* converter) const { KX_ICU(ucnv_close)(converter); }
};
using Converter = std::unique_ptr<UConverter, CloseConverter>;

// Opens a converter that stops at a character that it can't convert; null for an unknown page. A converter serves one
// thread only, so each conversion opens its own, which is quick after the first time.
Converter open_converter(const char* page) {
  UErrorCode status = U_ZERO_ERROR;
  Converter converter(KX_ICU(ucnv_open)(page, &status));
  if (U_FAILURE(status)) return nullptr;
  // The null pointers: the callbacks need no context, and nobody asks for those that were set before.
  KX_ICU(ucnv_setToUCallBack)(converter.get(), KX_ICU(UCNV_TO_U_CALLBACK_STOP), nullptr, nullptr, nullptr, &status);
  KX_ICU(ucnv_setFromUCallBack)(converter.get(), KX_ICU(UCNV_FROM_U_CALLBACK_STOP), nullptr, nullptr, nullptr, &status);
  if (U_FAILURE(status)) return nullptr;
  return converter;
}

// The name by which ICU knows a code page; "" for UTF-8, and nothing for an unknown page.
std::optional<std::string> page_name(std::string_view name) {
  std::string page(name);

  // A number is that of a Windows page or, for older pages such as 850, of an IBM page.
  const bool is_number = !page.empty() && page.find_first_not_of("0123456789") == page.npos;
  if (is_number) {
    page = "windows-" + std::string(name);
    if (name == "65001") page = "UTF-8";
    if (!open_converter(page.c_str())) page = "ibm-" + std::string(name);
  }
  if (page.empty()) return std::nullopt;
  const Converter converter = open_converter(page.c_str());
  if (!converter) return std::nullopt;
  if (KX_ICU(ucnv_getType)(converter.get()) == UCNV_UTF8) return "";
  UErrorCode status = U_ZERO_ERROR;
  return KX_ICU(ucnv_getName)(converter.get(), &status);
}

// The character set after the point of "de_DE.ISO-8859-1@euro".
std::string locale_page() {
  const std::string locale = user_locale("LC_CTYPE");
  const size_t point = locale.find('.');
  if (point == locale.npos) return "";
  const std::string page = locale.substr(point + 1, locale.find('@', point) - point - 1);
  if (page == "UTF-8" || page == "utf8") return "";  // this page is known without ICU, which would have to be loaded
  return page_name(page).value_or("");
}

// The code page of the process; "" for UTF-8.
struct AnsiPage {
  std::shared_mutex mutex;
  std::string name = locale_page();
};

AnsiPage& ansi_page() {
  static AnsiPage page;
  return page;
}

std::string current_page() {
  AnsiPage& page = ansi_page();
  std::shared_lock lock(page.mutex);
  return page.name;
}

template <class Unit>
std::basic_string_view<Unit> until_zero(std::basic_string_view<Unit> text) {
  return text.substr(0, text.find(Unit(0)));
}

std::string swap_bytes(std::string bytes) {
  for (size_t i = 0; i + 1 < bytes.size(); i += 2) std::swap(bytes[i], bytes[i + 1]);
  return bytes;
}

// `swap`: the high bytes come first.
std::u16string units_until_zero(std::string_view bytes, bool swap) {
  std::u16string text(bytes.size() / 2, u'\0');
  if (!text.empty()) std::memcpy(text.data(), bytes.data(), text.size() * 2);
  text.resize(until_zero(std::u16string_view(text)).size());
  if (swap) {
    for (char16_t& c : text) c = from_big_endian(c);
  }
  return text;
}

void drop_prefix(std::string_view& bytes, std::string_view prefix) {
  if (bytes.starts_with(prefix)) bytes.remove_prefix(prefix.size());
}

}  // namespace

std::u16string to_utf16(std::string_view utf8) { return convert_utf8(utf8, OnFault::replace, /*used=*/nullptr); }
void to_utf16(std::string_view utf8, std::u16string& text) {
  convert_utf8(utf8, OnFault::replace, /*used=*/nullptr, text);
}
std::string to_utf8(std::u16string_view text) {
  std::string bytes;
  convert_utf16(text, OnFault::replace, bytes);
  return bytes;
}
void to_utf8(std::u16string_view text, std::string& bytes) { convert_utf16(text, OnFault::replace, bytes); }

bool is_utf8(std::string_view bytes) {
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  while (at != end) {
    char32_t c;
    if (!next_utf8(at, end, c)) return false;
  }
  return true;
}

bool set_ansi_code_page(std::string_view name) {
  std::optional<std::string> known = page_name(name);
  if (!known) return false;
  AnsiPage& page = ansi_page();
  std::unique_lock lock(page.mutex);
  page.name = *known;
  return true;
}

// A code page has several names. The name for mail and web pages is tried first, since most programs know it.
std::string ansi_code_page_label() {
  const std::string page = current_page();
  if (page.empty()) return "UTF-8";
  for (const char* standard : {"MIME", "IANA", "WINDOWS"}) {
    UErrorCode status = U_ZERO_ERROR;
    const char* const label = KX_ICU(ucnv_getStandardName)(page.c_str(), standard, &status);
    if (U_SUCCESS(status) && label) return label;
  }
  return page;
}

std::string ansi_code_page() {
  std::string page = current_page();
  if (page.empty()) return "UTF-8";
  return page;
}

std::optional<std::string> to_ansi(std::u16string_view text) {
  std::string page = current_page();
  if (page.empty()) {
    std::string bytes;
    if (!convert_utf16(text, OnFault::stop, bytes)) return std::nullopt;
    return bytes;
  }
  Converter converter = open_converter(page.c_str());
  if (!converter) return std::nullopt;
  std::string bytes(UCNV_GET_MAX_BYTES_FOR_STRING(text.size(), KX_ICU(ucnv_getMaxCharSize)(converter.get())), '\0');
  UErrorCode status = U_ZERO_ERROR;
  char* out = bytes.data();
  const char16_t* at = text.data();
  const char16_t* const end = at + text.size();
  KX_ICU(ucnv_fromUnicode)(converter.get(), &out, out + bytes.size(), &at, end, no_offsets, at_once, &status);
  if (U_FAILURE(status)) return std::nullopt;
  bytes.resize(out - bytes.data());
  return bytes;
}

std::u16string from_code_page(std::string_view bytes, int page) {
  const std::optional<std::string> name = page_name(std::to_string(page));
  if (name && name->empty()) return to_utf16(bytes);

  // This converter replaces bytes without a character, as ICU's converters do by default.
  UErrorCode status = U_ZERO_ERROR;
  const Converter converter(KX_ICU(ucnv_open)(name.value_or("ISO-8859-1").c_str(), &status));
  if (U_FAILURE(status)) return to_utf16(bytes);
  std::u16string text(bytes.size() * 2 + 2, u'\0');  // a byte gives one surrogate pair at most
  char16_t* out = text.data();
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  KX_ICU(ucnv_toUnicode)(converter.get(), &out, out + text.size(), &at, end, no_offsets, at_once, &status);
  text.resize(out - text.data());
  return text;
}

std::u16string from_ansi(std::string_view bytes, size_t* used) {
  std::string page = current_page();
  if (page.empty()) return convert_utf8(bytes, OnFault::stop, used);
  if (used) *used = 0;
  Converter converter = open_converter(page.c_str());
  if (!converter) return {};
  std::u16string text(bytes.size() * 2 + 2, u'\0');  // as in from_code_page
  UErrorCode status = U_ZERO_ERROR;
  char16_t* out = text.data();
  const char* at = bytes.data();
  const char* const end = at + bytes.size();
  KX_ICU(ucnv_toUnicode)(converter.get(), &out, out + text.size(), &at, end, no_offsets, at_once, &status);

  // The converter has stopped after the bytes that it couldn't convert; `used` is to end before them.
  if (U_FAILURE(status)) {
    char invalid[32];
    int8_t count = sizeof invalid;
    UErrorCode ignored = U_ZERO_ERROR;
    KX_ICU(ucnv_getInvalidChars)(converter.get(), invalid, &count, &ignored);
    if (U_SUCCESS(ignored)) at -= count;
  }
  if (used) *used = at - bytes.data();
  text.resize(out - text.data());
  return text;
}

std::u16string from_foreign_ansi(std::string_view bytes) {
  size_t used = 0;
  std::u16string text = from_ansi(bytes, &used);
  if (used == bytes.size()) return text;
  const char* const setting = std::getenv("KX_REPLACE_ERRCHAR");
  if (!setting) return text;
  const bool replaces = *setting == 't' || *setting == 'T';
  if (!replaces) return text;

  while (used != bytes.size()) {
    bytes.remove_prefix(used + 1);
    text += u'?' + from_ansi(bytes, &used);
  }
  return text;
}

std::optional<std::string> encode(std::u16string_view text, Encoding encoding) {
  // In these bytes, the low byte of each character comes first.
  const std::string_view same_bytes(reinterpret_cast<const char*>(text.data()), text.size() * 2);
  switch (encoding) {
    case Encoding::ansi: return to_ansi(text);
    case Encoding::utf16le: return std::string(same_bytes);
    case Encoding::utf8: return to_utf8(text);
    case Encoding::utf16be: return swap_bytes(std::string(same_bytes));
  }
  return std::nullopt;
}

std::u16string decode(std::string_view bytes, Encoding encoding) {
  switch (encoding) {
    case Encoding::ansi: return from_ansi(until_zero(bytes));
    case Encoding::utf16le: drop_prefix(bytes, "\xFF\xFE"); return units_until_zero(bytes, /*swap=*/false);
    case Encoding::utf8: drop_prefix(bytes, "\xEF\xBB\xBF"); return to_utf16(until_zero(bytes));
    case Encoding::utf16be: drop_prefix(bytes, "\xFE\xFF"); return units_until_zero(bytes, /*swap=*/true);
  }
  return {};
}

}  // namespace kx
