// The words and signs of RTF.
#pragma once
#include <cstdint>
#include <optional>
#include <string_view>

namespace kx::richtext {

struct BadRtf {};  // thrown by whoever finds damage, or a limit passed

// A piece of RTF: the braces of a group, a word such as \fs20, or text.
struct Token {
  // `end` comes when nothing is left. `open` and `close` are the braces. `bytes` stand in the file as they are;
  // `escaped` is a byte that was written with a backslash; `binary` is what follows \bin. A sign such as \* is a word
  // of one character.
  enum Kind : uint8_t { end, open, close, word, bytes, escaped, binary } kind = end;
  std::string_view text;          // a word without its backslash, or the bytes
  std::optional<int32_t> number;  // after a word, or the escaped byte
};

// Cuts RTF into tokens, from the front.
class Tokens {
 public:
  explicit Tokens(std::string_view bytes) : rest_(bytes) {}
  Token next();

 private:
  std::string_view take(size_t count);
  Token after_backslash();
  std::optional<int32_t> number();

  std::string_view rest_;  // what hasn't been read yet
};

}  // namespace kx::richtext
