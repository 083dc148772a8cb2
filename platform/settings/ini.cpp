// INI files. When a value changes, only its line is written anew; all others keep their bytes, whatever they hold.
#include <fcntl.h>

#include <algorithm>
#include <array>
#include <cstdlib>
#include <deque>
#include <system_error>

#include "platform/file/safe_update.h"
#include "platform/file/shortage.h"
#include "platform/settings/settings.h"
#include "platform/text/characters.h"

namespace kx {
namespace {

// What the bytes 0x80 to 0x9F mean in a western European file; the bytes from 0xA0 on are their own code point.
constexpr std::array<char16_t, 32> western = {0x20AC, 0x81,   0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021,
                                              0x02C6, 0x2030, 0x0160, 0x2039, 0x0152, 0x8D,   0x017D, 0x8F,
                                              0x90,   0x2018, 0x2019, 0x201C, 0x201D, 0x2022, 0x2013, 0x2014,
                                              0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0x9D,   0x017E, 0x0178};

std::u16string_view unquote(std::u16string_view text) {
  text = trimmed(text);
  const bool begins_with_quote = text.starts_with(u'"') || text.starts_with(u'\'');
  if (!begins_with_quote || text.size() < 2 || text.back() != text[0]) return text;
  return text.substr(1, text.size() - 2);
}

// A file's lines. Its bytes must stay as long as this lives.
class IniText {
 public:
  explicit IniText(std::string_view bytes);
  std::optional<std::u16string> get(std::u16string_view section, std::u16string_view key) const;
  std::vector<std::pair<std::u16string, std::u16string>> all_of(std::u16string_view section) const;
  bool set(std::u16string_view section, std::u16string_view key, std::u16string_view value);
  std::u16string text() const;
  std::string bytes() const;

 private:
  static constexpr size_t npos = size_t(-1);
  // Where a key stands, or would have to be added. Lines are counted from 0.
  struct Place {
    size_t key_line = npos;     // npos: there is no such key, and the members below about its line are empty
    size_t section_end = npos;  // after the section's last line that isn't blank; npos: there is no such section
    std::u16string line;        // the text of the key's line
    std::u16string value;
    size_t value_at = 0;  // where the value begins in that text
  };
  size_t wide_line_end(std::string_view bytes, size_t at) const;
  Place find(std::u16string_view section, std::u16string_view key) const;
  bool may_begin_section(std::string_view line) const;
  std::u16string decoded(std::string_view line) const;
  std::optional<std::string> encoded(std::u16string_view line) const;

  Encoding encoding_ = Encoding::utf8;
  bool western_ = false;                 // read as western European, since it isn't in the user's code page either
  std::vector<std::string_view> lines_;  // with their ends; the first one with the byte order mark
  std::deque<std::string> changed_;      // the lines that aren't from the file; a deque, since it never moves them
};

IniText::IniText(std::string_view bytes) {
  const bool is_wide = bytes.starts_with("\xFF\xFE") || bytes.starts_with("\xFE\xFF");
  if (is_wide) {
    encoding_ = bytes[0] == '\xFF' ? Encoding::utf16le : Encoding::utf16be;
  } else if (std::ranges::all_of(bytes, [](char c) { return uint8_t(c) < 0x80; })) {
    // The file is ASCII so far. What is added will be in the user's code page, in which scripts read files.
    encoding_ = Encoding::ansi;
  } else if (!is_utf8(bytes)) {
    encoding_ = Encoding::ansi;
    size_t used = 0;
    from_ansi(bytes, &used);
    western_ = used < bytes.size();
  }
  size_t start = 0;
  while (start < bytes.size()) {
    size_t end = bytes.size();  // the last line may have no line feed
    const size_t line_feed = bytes.find('\n', start);
    if (line_feed != bytes.npos) end = line_feed + 1;
    if (is_wide) end = wide_line_end(bytes, start);
    lines_.push_back(bytes.substr(start, end - start));
    start = end;
  }
}

size_t IniText::wide_line_end(std::string_view bytes, size_t at) const {
  const std::string_view line_feed(encoding_ == Encoding::utf16le ? "\n\0" : "\0\n", 2);
  for (; at + 2 <= bytes.size(); at += 2)
    if (bytes.substr(at, 2) == line_feed) return at + 2;
  return bytes.size();
}

std::u16string IniText::decoded(std::string_view line) const {
  if (!western_) return decode(line, encoding_);
  std::u16string text;
  for (const char c : line) {
    const auto byte = uint8_t(c);
    const bool is_in_table = byte >= 0x80 && byte <= 0x9F;
    text += is_in_table ? western[byte - 0x80] : char16_t(byte);
  }
  return text;
}

// Nothing when a character doesn't exist in the file's encoding.
std::optional<std::string> IniText::encoded(std::u16string_view line) const {
  if (!western_) return encode(line, encoding_);
  std::string bytes;
  for (const char16_t c : line) {
    const auto place = size_t(std::ranges::find(western, c) - western.begin());
    const bool is_in_table = place < western.size();
    if (!is_in_table && c > 0xFF) return std::nullopt;
    bytes += is_in_table ? char(0x80 + place) : char(c);
  }
  return bytes;
}

// Whether a line can be "[SECTION]". This is found out without decoding the line, since most lines are in other
// sections. A first byte beyond ASCII may belong to a byte order mark, which decoding takes off.
bool IniText::may_begin_section(std::string_view line) const {
  if (encoding_ == Encoding::utf16le || encoding_ == Encoding::utf16be) return true;
  const auto first = std::ranges::find_if(line, [](char c) { return !is_blank(char16_t(uint8_t(c))); });
  return first != line.end() && (*first == '[' || uint8_t(*first) >= 0x80);
}

// Once the section has been found, each of its lines that isn't blank moves `section_end` on.
IniText::Place IniText::find(std::u16string_view section, std::u16string_view key) const {
  Place place;
  for (size_t i = 0; i < lines_.size(); ++i) {
    const bool in_section = place.section_end != npos;
    if (!in_section && !may_begin_section(lines_[i])) continue;
    const std::u16string line = decoded(lines_[i]);
    const std::u16string_view text = trimmed(line);
    if (text.starts_with(u'[')) {
      if (in_section) return place;
      const std::u16string_view name = text.substr(1, text.find(u']') - 1);  // without a "]", all the rest
      if (same_name(trimmed(name), trimmed(section))) place.section_end = i + 1;
      continue;
    }
    if (!in_section || text.empty()) continue;
    place.section_end = i + 1;
    const size_t equals = line.find(u'=');
    if (text[0] == u';' || equals == line.npos) continue;
    if (!same_name(trimmed(line.substr(0, equals)), trimmed(key))) continue;
    place.key_line = i;
    place.value_at = equals + 1;
    place.value = unquote(line.substr(equals + 1));
    place.line = line;
    return place;
  }
  return place;
}

std::optional<std::u16string> IniText::get(std::u16string_view section, std::u16string_view key) const {
  Place place = find(section, key);
  if (place.key_line == npos) return std::nullopt;
  return std::move(place.value);
}

std::vector<std::pair<std::u16string, std::u16string>> IniText::all_of(std::u16string_view section) const {
  std::vector<std::pair<std::u16string, std::u16string>> entries;
  // The search for a name that no key can have tells where the section ends. From there the section is read backwards.
  const size_t end = find(section, u"=").section_end;
  size_t i = end == npos ? 0 : end;
  while (i > 0) {
    --i;
    const std::u16string line(trimmed(decoded(lines_[i])));
    if (line.starts_with(u'[')) break;
    const size_t equals = line.find(u'=');
    if (equals == line.npos || line[0] == u';') continue;
    entries.emplace_back(trimmed(line.substr(0, equals)), unquote(line.substr(equals + 1)));
  }
  std::ranges::reverse(entries);
  return entries;
}

// Changes the line with the key. Without such a line, one is added at the end of the section, which is made if need be.
// False when the value couldn't be read again; then this object must not be used any more.
bool IniText::set(std::u16string_view section, std::u16string_view key, std::u16string_view value) {
  std::u16string line_end = u"\n";
  if (!lines_.empty()) {
    if (decoded(lines_[0]).ends_with(u"\r\n")) line_end = u"\r\n";
    if (!decoded(lines_.back()).ends_with(u'\n'))
      lines_.back() = changed_.emplace_back(std::string(lines_.back()) + *encoded(line_end));
  }
  const Place place = find(section, key);
  const bool has_key = place.key_line != npos;
  const bool has_section = place.section_end != npos;
  std::u16string line;
  if (has_key) {
    line = place.line.substr(0, place.value_at);
  } else {
    if (!has_section) line.append(u"[").append(section).append(u"]").append(line_end);
    line.append(key).append(u"=");
  }
  const std::optional<std::string> encoded_line = encoded(line.append(value).append(line_end));
  if (!encoded_line) return false;
  const std::string_view written = changed_.emplace_back(*encoded_line);
  size_t expected_lines = lines_.size();
  if (!has_key) expected_lines += has_section ? 1 : 2;  // the line of the key, and the line of the new section
  // A new section goes to the end of the file.
  if (has_key) lines_[place.key_line] = written;
  else lines_.insert(lines_.begin() + ptrdiff_t(std::min(place.section_end, lines_.size())), written);

  // A name or value with a line end in it, or a name that reads as something else, wouldn't be read as it was written.
  const std::string all = bytes();
  const IniText changed(all);
  return changed.get(section, key) == unquote(value) && changed.lines_.size() == expected_lines;
}

std::u16string IniText::text() const {
  std::u16string all;
  for (const std::string_view line : lines_) all += decoded(line);
  return all;
}

std::string IniText::bytes() const {
  std::string all;
  for (const std::string_view line : lines_) all += line;
  return all;
}

// Nothing when the file isn't there or can't be read.
std::optional<std::string> contents(const std::string& path) {
  // Most users have no such file, so a missing one is no reason for an exception.
  const FileDescriptor file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));  // nobody waits for a pipe
  if (!file) return std::nullopt;
  try {
    return read_settled(file.get());
  } catch (const std::exception&) {
    return std::nullopt;
  }
}

}  // namespace

std::u16string settings_text(std::string_view bytes) { return IniText(bytes).text(); }

std::optional<bool> yes_or_no(std::u16string_view word) {
  constexpr std::u16string_view words[][2] = {{u"no", u"yes"}, {u"n", u"y"},    {u"false", u"true"},
                                              {u"f", u"t"},    {u"off", u"on"}, {u"0", u"1"}};
  for (const auto& [no, yes] : words) {
    if (same_name(word, yes)) return true;
    if (same_name(word, no)) return false;
  }
  return {};
}

std::optional<std::u16string> ini_get(const std::string& path, std::u16string_view section, std::u16string_view key) {
  const std::optional<std::string> bytes = despite_shortage([&] { return contents(path); });
  if (!bytes) return std::nullopt;
  return IniText(*bytes).get(section, key);
}

std::vector<std::pair<std::u16string, std::u16string>> ini_section(const std::string& path,
                                                                   std::u16string_view section) {
  const std::string bytes = despite_shortage([&] { return contents(path); }).value_or("");
  return IniText(bytes).all_of(section);
}

int32_t ini_get_int(const std::string& path, std::u16string_view section, std::u16string_view key, int32_t missing) {
  const std::optional<std::u16string> value = ini_get(path, section, key);
  if (!value) return missing;
  return int32_t(parse_longlong(*value));
}

bool ini_set(const std::string& path, std::u16string_view section, std::u16string_view key, std::u16string_view value) {
  try {
    const FileDescriptor file = open_locked(path, O_RDWR);
    const std::string old = read_all(file.get());
    IniText text(old);
    if (!text.set(section, key, value)) return false;
    const std::string changed = text.bytes();
    if (changed == old) return true;
    FileReplacement draft(path, file.get());
    draft.commit(changed);
    return true;
  } catch (const std::system_error&) {
    return false;
  }
}

}  // namespace kx
