// A look into SQL texts, as far as drivers need one, and names as they stand in them.
#include <algorithm>

#include "platform/db/driver.h"
#include "platform/text/text.h"

namespace kx::db {
namespace {

// Words that some server doesn't take as a plain name. Sorted.
// clang-format off
constexpr std::u16string_view reserved[] = {
  u"add", u"all", u"alter", u"analyse", u"analyze", u"and", u"any", u"array", u"as", u"asc", u"asymmetric",
  u"authorization", u"autoincrement", u"backup", u"begin", u"between", u"binary", u"both", u"break", u"browse", u"by",
  u"cascade", u"case", u"cast", u"change", u"check", u"collate", u"collation", u"column", u"commit", u"condition",
  u"constraint", u"continue", u"convert", u"create", u"cross", u"current", u"current_date", u"current_role",
  u"current_time", u"current_timestamp", u"current_user", u"cursor", u"database", u"date", u"dec", u"decimal",
  u"declare", u"default", u"deferrable", u"delete", u"desc", u"describe", u"distinct", u"div", u"do", u"double",
  u"drop", u"dual", u"each", u"else", u"end", u"escape", u"except", u"exec", u"execute", u"exists", u"exit", u"explain",
  u"false", u"fetch", u"file", u"float", u"for", u"foreign", u"freeze", u"from", u"full", u"function", u"grant",
  u"group", u"having", u"identity", u"if", u"ignore", u"ilike", u"in", u"index", u"initially", u"inner", u"insert",
  u"int", u"integer", u"intersect", u"interval", u"into", u"is", u"isnull", u"join", u"key", u"keys", u"kill",
  u"lateral", u"leading", u"left", u"level", u"like", u"limit", u"localtime", u"localtimestamp", u"lock", u"long",
  u"match", u"merge", u"minus", u"mode", u"natural", u"not", u"notnull", u"null", u"number", u"numeric", u"of", u"off",
  u"offset", u"on", u"only", u"open", u"option", u"or", u"order", u"outer", u"over", u"overlaps", u"partition",
  u"percent", u"placing", u"plan", u"precision", u"primary", u"procedure", u"public", u"range", u"rank", u"raw",
  u"read", u"real", u"references", u"rename", u"replace", u"restrict", u"return", u"returning", u"revoke", u"right",
  u"rollback", u"row", u"rownum", u"rows", u"schema", u"select", u"session", u"session_user", u"set", u"similar",
  u"size", u"smallint", u"some", u"start", u"symmetric", u"synonym", u"system", u"table", u"then", u"to", u"top",
  u"trailing", u"transaction", u"trigger", u"true", u"truncate", u"uid", u"union", u"unique", u"update", u"usage",
  u"use", u"user", u"using", u"values", u"varchar", u"variadic", u"verbose", u"view", u"when", u"where", u"while",
  u"window", u"with", u"write"};
// clang-format on
static_assert(std::ranges::is_sorted(reserved));

bool is_word(char16_t c) {
  return (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z') || (c >= u'0' && c <= u'9') || c == u'_' || c == u'$' ||
         c >= 0x80;
}

bool is_plain(std::u16string_view name) {
  return !name.empty() && (name[0] < u'0' || name[0] > u'9') &&
         std::ranges::all_of(name, [](char16_t c) { return is_word(c) && c != u'$' && c < 0x80; });
}

}  // namespace

bool Token::is(std::u16string_view word) const { return same_name(text, word); }

bool Tokens::next(Token& token) {
  auto at = [&](size_t i) { return i < text_.size() ? text_[i] : u'\0'; };
  auto skip_to = [&](std::u16string_view end) {
    at_ = std::min(text_.find(end, at_ + 2), text_.size());
    at_ = std::min(at_ + end.size(), text_.size());
  };
  while (at_ < text_.size()) {
    if (at(at_) <= u' ') at_++;
    else if (at(at_) == u'-' && at(at_ + 1) == u'-') skip_to(u"\n");
    else if (at(at_) == u'/' && at(at_ + 1) == u'*') skip_to(u"*/");
    else break;
  }
  const size_t start = at_;
  const char16_t first = at(at_);
  if (first == u')') depth_--;
  if (first == u'\'' || first == u'"' || first == u'`' || (first == u'[' && brackets_)) {
    const char16_t last = first == u'[' ? u']' : first;
    for (at_++; at_ < text_.size() && (at(at_) != last || at(at_ + 1) == last); at_++) at_ += at(at_) == last;
    at_ = std::min(at_ + 1, text_.size());
  } else if (is_word(first)) {
    while (at_ < text_.size() && is_word(at(at_))) at_++;
  } else if (start < text_.size()) {
    at_++;
  }
  token = {text_.substr(start, at_ - start), start, depth_};
  if (first == u'(') depth_++;
  return !token.text.empty();
}

bool Tokens::find(std::u16string_view word, Token& token) {
  while (next(token)) {
    if (token.depth == 0 && token.is(word)) return true;
  }
  return false;
}

std::vector<size_t> find_markers(std::u16string_view text) {
  std::vector<size_t> places;
  Tokens tokens(text, false);
  for (Token token; tokens.next(token);) {
    if (token.text == u"?") places.push_back(token.at);
  }
  return places;
}

std::u16string positioned_text(std::u16string_view text, std::u16string_view condition) {
  Tokens tokens(text);
  Token where, current;
  if (tokens.find(u"where", where)) {
    if (!tokens.next(current) || !current.is(u"current")) return {};
    text = text.substr(0, where.at);
  }
  return std::u16string(text).append(u" where ").append(condition);
}

std::u16string Connection::quote_name(std::u16string_view name) {
  if (is_plain(name) && stored_name(name) == name && !std::ranges::binary_search(reserved, to_lower(name))) {
    return std::u16string(name);
  }
  std::u16string quoted(1, delimiter_);
  for (const char16_t c : name) quoted.append(c == delimiter_ ? 2 : 1, c);
  return quoted += delimiter_;
}

}  // namespace kx::db
