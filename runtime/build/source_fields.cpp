// Finds the declaration of a field in an object's source, to rename or delete it. For this the source is read word by
// word.
#include <algorithm>
#include <cctype>

#include "platform/text/characters.h"
#include "platform/text/text.h"
#include "runtime/build/source.h"

namespace kx {
namespace {

bool in_word(char16_t c) { return c > 127 || std::isalnum(c) || std::ranges::count(std::u16string_view(u"_#%$"), c); }

using Tokens = std::vector<std::u16string_view>;

// The words of a statement, cut at its commas: `private long a = 1`, `b[2, 3]`. A blank line is one empty part.
using Statement = std::vector<Tokens>;

// A statement ends with its line or with a semicolon. After a `&` it goes on in the next line.
std::vector<Statement> statements_of(std::u16string_view text) {
  std::vector<Statement> all{Statement(1)};
  bool goes_on = false;  // after a `&`
  int depth = 0;         // of brackets
  while (!text.empty()) {
    const std::u16string_view token = text.substr(0, token_length(text));
    text.remove_prefix(token.size());
    const char16_t c = token[0];
    if (std::u16string_view(u"([{").find(c) != text.npos) ++depth;
    if (std::u16string_view(u")]}").find(c) != text.npos) --depth;
    const bool ends_line = c == u'\n' || token.starts_with(u"//");  // such a comment includes the end of the line
    if (c == u'&') {
      goes_on = true;
      continue;
    }
    if (ends_line && goes_on) {
      goes_on = false;
      continue;
    }
    Tokens& part = all.back().back();
    const bool ends_section = c == u':' && part.size() == 1;  // `private:`
    if (ends_line || ends_section || c == u';') all.push_back(Statement(1));
    else if (c == u',' && !depth) all.back().emplace_back();
    else if (c > u' ' && !token.starts_with(u"/*")) part.push_back(token);  // neither blank nor comment
  }
  return all;
}

bool is_any_word_of(std::u16string_view word, std::initializer_list<std::u16string_view> words) {
  return std::ranges::any_of(words, [&](std::u16string_view one) { return same_name(word, one); });
}

// The place of the word that is the field's name: it comes after access and type. If the statement declares no field,
// the answer lies after the last word.
size_t first_name(const Tokens& words) {
  size_t at = 0;
  while (at < words.size() &&
         is_any_word_of(words[at], {u"public", u"private", u"protected", u"privatewrite", u"privateread",
                                    u"protectedwrite", u"protectedread", u"constant"}))
    ++at;
  if (at >= words.size() || is_any_word_of(words[at], {u"global", u"type", u"end", u"event", u"declare"}))
    return words.size();
  ++at;  // the first word of the type, which can have more
  if (at >= words.size()) return at;
  if (words[at] == u"`") return at + 2;  // w_main`type
  if (words[at] == u"(") return at + 3;  // decimal(2)
  return at;
}

// Where a statement declares one of its fields.
struct Declarator {
  std::u16string_view name;
  const char16_t* begin;  // the text from `begin` to `end` is removed when the field is deleted
  const char16_t* end;
};

const char16_t* end_of(const Tokens& words) { return words.back().data() + words.back().size(); }

// A statement can declare several fields: "long a, b = 2". When one of them is deleted, the others stay as they were.
std::optional<Declarator> declarator_in(const Statement& parts, std::u16string_view field) {
  if (std::ranges::any_of(parts, &Tokens::empty)) return {};  // a blank line, or a comma too many
  const size_t first = first_name(parts[0]);
  if (first >= parts[0].size()) return {};
  for (size_t i = 0; i < parts.size(); ++i) {
    const std::u16string_view name = parts[i][i == 0 ? first : 0];
    if (!same_name(name, field)) continue;
    if (parts.size() == 1) return Declarator{name, parts[0][0].data(), end_of(parts[0])};
    if (i == 0) return Declarator{name, name.data(), parts[1][0].data()};  // the type stays, and the comma is removed
    return Declarator{name, end_of(parts[i - 1]), end_of(parts[i])};       // the comma in front is removed, too
  }
  return {};
}

std::optional<Declarator> find_field(const ObjectText& text, std::u16string_view type, std::u16string_view field) {
  for (const SourceBlock& block : text.blocks()) {
    const bool is_type = block.kind == SourceKind::type && same_name(block.name, type);
    const bool is_variables = block.kind == SourceKind::instance_variables && same_name(block.owner, type);
    if (!is_type && !is_variables) continue;
    for (const Statement& statement : statements_of(text.text_of(block)))
      if (const auto found = declarator_in(statement, field)) return found;
  }
  return {};
}

}  // namespace

size_t token_length(std::u16string_view text) {
  // The length up to the end of the comment, or up to the end of the text if the comment isn't closed.
  const auto through = [&](std::u16string_view end) {
    return std::min(text.find(end, 2), text.size() - end.size()) + end.size();
  };
  if (text.starts_with(u"//")) return through(u"\n");
  if (text.starts_with(u"/*")) return through(u"*/");
  size_t end = 1;
  if (text[0] == u'"' || text[0] == u'\'') {
    while (end < text.size() && text[end] != text[0]) {
      const bool escapes = text[end] == u'~';  // the next character stands for something else
      end += escapes ? 2 : 1;
    }
    return end + 1;  // with the closing quote
  }
  if (!in_word(text[0])) return end;
  // A dash within a word belongs to it.
  const auto is_dash = [&] { return text[end] == u'-' && end + 1 < text.size() && in_word(text[end + 1]); };
  while (end < text.size() && (in_word(text[end]) || is_dash())) ++end;
  return end;
}

bool is_identifier(std::u16string_view text) {
  if (text.empty() || is_digit(text[0])) return false;
  return in_word(text[0]) && token_length(text) == text.size();
}

bool ObjectText::rename_field(std::u16string_view type, std::u16string_view field, std::u16string_view name) {
  const std::optional<Declarator> found = find_field(*this, type, field);
  if (!found) return false;
  const size_t place = size_t(found->name.data() - text_.data());
  *this = ObjectText(text_.replace(place, found->name.size(), name));
  return true;
}

// If the line has nothing but the field, the whole line is removed.
bool ObjectText::delete_field(std::u16string_view type, std::u16string_view field) {
  const std::optional<Declarator> found = find_field(*this, type, field);
  if (!found) return false;
  size_t begin = size_t(found->begin - text_.data());
  size_t end = size_t(found->end - text_.data());
  const size_t before = text_.find_last_not_of(u" \t", begin - 1);
  const size_t after = text_.find_first_not_of(u" \t\r", end);
  if (after != text_.npos && text_[before] == u'\n' && text_[after] == u'\n') {
    begin = before + 1;
    end = after + 1;
  }
  *this = ObjectText(text_.erase(begin, end - begin));
  return true;
}

}  // namespace kx
