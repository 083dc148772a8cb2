#include "platform/mail/encoded_words.h"

#include <glib.h>

#include <algorithm>
#include <charconv>
#include <optional>

namespace kx::mail {
namespace {

constexpr std::string_view blanks = " \t\r\n";

bool same_letters(std::string_view a, std::string_view b) {
  return a.size() == b.size() && g_ascii_strncasecmp(a.data(), b.data(), a.size()) == 0;
}

// What "q" has for the bytes: "=C3", and "_" for a blank.
std::string from_quoted(std::string_view text) {
  std::string bytes;
  for (size_t at = 0; at < text.size(); ++at) {
    const std::string_view code = text.substr(at + 1, 2);
    const char* const end = code.data() + 2;
    uint8_t byte = 0;
    const bool is_coded =
        text[at] == '=' && std::from_chars(code.data(), code.data() + code.size(), byte, 16).ptr == end;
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

// "=?utf-8?q?Gr=C3=BC=C3=9Fe?="
struct Word {
  std::string_view text;     // all of it
  std::string_view charset;  // perhaps with a language behind "*"
  char encoding;
  std::string_view content;

  // The encoded word with which the text begins.
  static std::optional<Word> in(std::string_view text) {
    constexpr size_t longest = 1000;  // they should have 75 characters at most
    if (!text.starts_with("=?")) return {};
    text = text.substr(0, longest);
    const size_t encoding = text.find('?', 2) + 1;
    if (encoding == 0 || encoding + 1 >= text.size() || text[encoding + 1] != '?') return {};
    const size_t content = encoding + 2;
    const size_t end = text.find("?=", content);
    if (end == text.npos) return {};
    const std::string_view charset = text.substr(2, encoding - 3);
    if (charset.find_first_of(blanks) != charset.npos) return {};
    const char letter = g_ascii_tolower(text[encoding]);
    if (letter != 'b' && letter != 'q') return {};
    return Word{text.substr(0, end + 2), charset, letter, text.substr(content, end - content)};
  }
  std::string bytes() const {
    if (encoding != 'b') return from_quoted(content);
    return from_base64(content);
  }
};

// A header that was broken into several lines, as one.
std::string unfolded(std::string_view header) {
  std::string line;
  size_t at = 0;
  while (at < header.size()) {
    const size_t end = std::min(header.find_first_not_of(blanks, at), header.size());
    const std::string_view gap = header.substr(at, end - at);
    if (gap.find_first_of("\r\n") != gap.npos) line += ' ';
    else line += gap;
    at = std::min(header.find_first_of(blanks, end), header.size());
    line += header.substr(end, at - end);
  }
  return line;
}

}  // namespace

// An encoded word takes in those of its character set that follow it.
std::string with_joined_words(std::string_view header) {
  const std::string line = unfolded(header);
  std::string result;
  std::string_view rest = line;
  while (!rest.empty()) {
    const std::optional<Word> first = Word::in(rest);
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
      const std::optional<Word> next = Word::in(rest.substr(gap));
      if (!next || !same_letters(next->charset, first->charset)) break;
      bytes += next->bytes();
      rest.remove_prefix(gap + next->text.size());
      is_joined = true;
    }
    if (!is_joined) {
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
