#include "platform/mail/encoded_words.h"

#include <glib.h>

#include <algorithm>
#include <charconv>
#include <cstdint>
#include <optional>

namespace kx::mail {
namespace {

constexpr std::string_view blanks = " \t\r\n";

bool same_letters(std::string_view a, std::string_view b) {
  return a.size() == b.size() && g_ascii_strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// Decodes the content of a word with the encoding "q", in which "=C3" is a byte and "_" a blank.
std::string from_quoted(std::string_view text) {
  std::string bytes;
  for (size_t at = 0; at < text.size(); ++at) {
    // The two digits after a "=". At the end of the text there may be fewer.
    const std::string_view digits = text.substr(at + 1, 2);
    const char* const behind_both = digits.data() + 2;
    uint8_t byte = 0;
    const bool is_coded =
        text[at] == '=' && std::from_chars(digits.data(), digits.data() + digits.size(), byte, 16).ptr == behind_both;
    if (is_coded) {
      bytes += char(byte);
      at += 2;
    } else {
      bytes += text[at] == '_' ? ' ' : text[at];
    }
  }
  return bytes;
}

std::string from_base64(std::string_view text) {
  gsize size = 0;
  guchar* const decoded = g_base64_decode(std::string(text).c_str(), &size);
  const std::string bytes(reinterpret_cast<const char*>(decoded), size);
  g_free(decoded);
  return bytes;
}

// An encoded word: "=?utf-8?q?Gr=C3=BC=C3=9Fe?=". Its parts are the character set, the encoding and the content.
struct Word {
  std::string_view text;     // all of it
  std::string_view charset;  // a "*" and a language may follow the name
  char encoding;             // 'b' for base64, or 'q'
  std::string_view content;

  // The encoded word with which the text begins; nothing when it begins with something else.
  static std::optional<Word> at_start_of(std::string_view text) {
    constexpr size_t longest = 1000;  // the standard allows 75 characters; we put up with more
    if (!text.starts_with("=?")) return {};
    text = text.substr(0, longest);
    const size_t mark = text.find('?', 2);  // after the character set
    if (mark == text.npos || mark + 2 >= text.size() || text[mark + 2] != '?') return {};
    const size_t content = mark + 3;
    const size_t end = text.find("?=", content);
    if (end == text.npos) return {};
    const std::string_view charset = text.substr(2, mark - 2);
    if (charset.find_first_of(blanks) != charset.npos) return {};
    const char encoding = g_ascii_tolower(text[mark + 1]);
    if (encoding != 'b' && encoding != 'q') return {};
    return Word{text.substr(0, end + 2), charset, encoding, text.substr(content, end - content)};
  }
  std::string bytes() const {
    if (encoding != 'b') return from_quoted(content);
    return from_base64(content);
  }
};

// Makes one line of a header that was broken into several. Other blanks stay as they are.
std::string unfolded(std::string_view header) {
  std::string line;
  size_t at = 0;
  while (at < header.size()) {
    const size_t word = std::min(header.find_first_not_of(blanks, at), header.size());
    const std::string_view gap = header.substr(at, word - at);
    if (gap.find_first_of("\r\n") != gap.npos) line += ' ';
    else line += gap;
    at = std::min(header.find_first_of(blanks, word), header.size());
    line += header.substr(word, at - word);
  }
  return line;
}

}  // namespace

// Words are joined since a character may be divided between two of them.
std::string with_joined_words(std::string_view header) {
  const std::string line = unfolded(header);
  std::string result;
  std::string_view rest = line;
  while (!rest.empty()) {
    const std::optional<Word> first = Word::at_start_of(rest);
    if (!first) {
      result += rest[0];
      rest.remove_prefix(1);
      continue;
    }
    rest.remove_prefix(first->text.size());
    std::string bytes = first->bytes();
    bool is_joined = false;
    while (true) {
      const size_t gap = std::min(rest.find_first_not_of(blanks), rest.size());
      const std::optional<Word> next = Word::at_start_of(rest.substr(gap));
      if (!next || !same_letters(next->charset, first->charset)) break;
      bytes += next->bytes();
      rest.remove_prefix(gap + next->text.size());
      is_joined = true;
    }
    if (!is_joined) {  // a single word stays as it was written
      result += first->text;
      continue;
    }
    gchar* const encoded = g_base64_encode(reinterpret_cast<const guchar*>(bytes.data()), bytes.size());
    result.append("=?").append(first->charset).append("?b?").append(encoded).append("?=");
    g_free(encoded);
  }
  return result;
}

}  // namespace kx::mail
