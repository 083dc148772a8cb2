// A look into SQL texts, as far as drivers need one, and names as they stand in them.
#include <algorithm>
#include <cmath>

#include "platform/db/driver.h"
#include "platform/text/characters.h"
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

bool is_name_unit(char16_t c) {
  const bool is_letter = (c >= u'a' && c <= u'z') || (c >= u'A' && c <= u'Z');
  return is_letter || is_digit(c) || c == u'_';
}

// What a name without delimiters or a number is made of, to any server.
bool is_word(char16_t c) { return is_name_unit(c) || c == u'$' || c >= 0x80; }

bool is_reserved(std::u16string_view word) { return std::ranges::binary_search(reserved, to_lower(word)); }

bool is_plain(std::u16string_view name) {
  if (name.empty() || is_digit(name[0])) return false;
  return std::ranges::all_of(name, is_name_unit);
}

// Which markers of a statement belong to a division.
class Divisions {
 public:
  explicit Divisions(const TokenList& tokens) : tokens_(tokens) {}

  std::vector<bool> markers() const {
    std::vector<bool> divided(tokens_.size());
    for (size_t i = 1; i < tokens_.size(); i++) {
      if (!is(i, u"/")) continue;
      const size_t end = divisor_end(i);
      for (size_t at = first_factor(i); at < end; at++) {
        if (is(at, u"?") && counts(at, tokens_[i].depth)) divided[at] = true;
      }
    }
    std::vector<bool> found;
    for (size_t i = 0; i < tokens_.size(); i++) {
      if (is(i, u"?")) found.push_back(divided[i]);
    }
    return found;
  }

 private:
  bool is(size_t i, std::u16string_view signs) const { return tokens_.is_sign(i, signs); }
  bool is_name(size_t i) const {
    if (i >= tokens_.size() || tokens_[i].text.empty()) return false;
    return is_word(tokens_[i].text[0]) && !is_reserved(tokens_[i].text);
  }

  // Products and quotients are calculated from the left.
  size_t first_factor(size_t division) const {
    size_t at = division - 1;
    while (true) {
      if (is(at, u")")) {
        at = opening(at);
        if (is_name(at - 1)) at--;
      }
      if (at < 2 || !is(at - 1, u"*/%.")) return at;
      at -= 2;
    }
  }
  size_t divisor_end(size_t division) const {
    size_t at = division + 1;
    while (is(at, u"+-")) at++;
    while (is(at + 1, u".")) at += 2;
    if (is(at + 1, u"(")) at++;
    if (!is(at, u"(")) return std::min(at + 1, tokens_.size());
    for (at++; at < tokens_.size(); at++) {
      if (tokens_[at].depth <= tokens_[division].depth) break;
    }
    return at;
  }
  // The opening one of the parentheses around a token, or that the token closes.
  size_t opening(size_t i) const {
    const int depth = is(i, u")") ? tokens_[i].depth : tokens_[i].depth - 1;
    while (i > 0 && (tokens_[i].depth > depth || !is(i, u"("))) i--;
    return i;
  }

  // Whether the division gets what this marker holds, and not only a function or a condition within it.
  bool counts(size_t marker, int depth) const {
    if (is(marker + 1, u":")) return false;  // ?::integer
    size_t open = marker;
    while (open > 0 && tokens_[open].depth > depth) {
      open = opening(open);
      if (open > 0 && !gives_on(open - 1)) return false;
    }
    if (tokens_[marker].depth == depth) return true;
    const bool is_calculated = is(marker - 1, u"+-*/%") || is(marker + 1, u"+-*/%");
    if (is_calculated) return true;
    const Token& last = tokens_[marker - 1];
    if (last.is(u"(") || last.is(u"then") || last.is(u"else")) return true;
    const Token& function = tokens_[std::max<size_t>(opening(marker), 1) - 1];
    return function.is(u"coalesce") || function.is(u"nullif");
  }
  // Whether what stands before parentheses leaves a number what it is. Other functions may want a whole one.
  bool gives_on(size_t before) const {
    constexpr std::u16string_view functions[] = {u"coalesce", u"nullif", u"abs", u"round", u"sum", u"min", u"max"};
    const Token& word = tokens_[before];
    if (std::ranges::any_of(functions, [&](std::u16string_view name) { return word.is(name); })) return true;
    return !is_name(before) && !word.is(u"in");
  }

  const TokenList& tokens_;
};

// A decimal without a fraction gets one of 0, so that a database doesn't take it for a whole number.
Value with_fraction(const Value& value) {
  const auto* decimal = std::get_if<Decimal>(&value);
  if (!decimal || decimal->places() > 0 || decimal->digits() > max_decimal_digits / 10) return value;
  return Decimal::make(decimal->negative(), 1, decimal->digits() * 10);
}

// Blobs, the character 0 and infinity have no form that all servers read.
bool has_literal(const Value& value) {
  if (std::holds_alternative<Bytes>(value)) return false;
  if (const auto* text = std::get_if<std::u16string_view>(&value)) return text->find(u'\0') == text->npos;
  if (const auto* number = std::get_if<double>(&value)) return std::isfinite(*number);
  return true;
}

}  // namespace

bool Token::is(std::u16string_view word) const { return same_name(text, word); }

void Tokens::skip_past(std::u16string_view end) {
  const size_t found = text_.find(end, at_);
  at_ = found == text_.npos ? text_.size() : found + end.size();
}

void Tokens::skip_blanks() {
  while (at_ < text_.size()) {
    const char16_t first = at(at_);
    const char16_t second = at(at_ + 1);
    const bool dashes_begin_comment = !syntax_.hash_comments || at(at_ + 2) <= u' ';
    const bool has_dashes = first == u'-' && second == u'-';
    const bool has_hash = first == u'#' && syntax_.hash_comments;
    if (first <= u' ') {
      at_++;
    } else if (has_hash || (has_dashes && dashes_begin_comment)) {
      skip_past(u"\n");
    } else if (first == u'/' && second == u'*') {
      at_ += 2;
      skip_past(u"*/");
    } else {
      break;
    }
  }
}

// Goes behind the closing quote. A doubled one, and one behind a backslash, is part of the text.
void Tokens::skip_quoted(char16_t last, bool backslashes) {
  at_++;
  while (at_ < text_.size()) {
    const char16_t c = at(at_);
    if (c == last) {
      if (at(at_ + 1) != last) break;
      at_++;
    } else if (c == u'\\' && backslashes) {
      at_++;
    }
    at_++;
  }
  at_ = std::min(at_ + 1, text_.size());
}

// $$text$$ or $tag$text$tag$. False when there is only a dollar sign.
bool Tokens::skip_dollar_quoted() {
  size_t end = at_ + 1;
  while (at(end) != u'$') {
    if (!is_word(at(end))) return false;
    end++;
  }
  const std::u16string_view tag = text_.substr(at_, end + 1 - at_);
  at_ = end + 1;
  skip_past(tag);
  return true;
}

void Tokens::skip_token() {
  const char16_t first = at(at_);
  if (first == u'\'' || first == u'"') {
    const bool is_text = first == u'\'' || !syntax_.dollar_quotes;
    skip_quoted(first, syntax_.backslashes && is_text);
    return;
  }
  if (first == u'`') return skip_quoted(first, false);
  if (first == u'[' && syntax_.bracketed_names) return skip_quoted(u']', false);
  if (syntax_.dollar_quotes) {
    if (to_lower(first) == u'e' && at(at_ + 1) == u'\'') {
      at_++;
      return skip_quoted(u'\'', true);
    }
    if (first == u'$' && skip_dollar_quoted()) return;
  }
  if (!is_word(first)) {
    at_++;
    return;
  }
  while (is_word(at(at_))) at_++;
}

bool Tokens::next(Token& token) {
  skip_blanks();
  const size_t start = at_;
  const char16_t first = at(at_);
  if (first == u')') depth_--;
  if (start < text_.size()) skip_token();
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

TokenList::TokenList(std::u16string_view text, Syntax syntax) {
  Tokens all(text, syntax);
  while (all.next(tokens_.emplace_back())) {}
}

bool TokenList::is_sign(size_t i, std::u16string_view signs) const {
  if (i >= size() || tokens_[i].text.size() != 1) return false;
  return signs.find(tokens_[i].text[0]) != signs.npos;
}

bool begins_with(std::u16string_view text, std::initializer_list<std::u16string_view> words) {
  Token first;
  Tokens(text, {.hash_comments = text.starts_with(u'#')}).next(first);
  return std::ranges::any_of(words, [&](std::u16string_view word) { return first.is(word); });
}

std::vector<bool> divided_markers(const TokenList& statement) { return Divisions(statement).markers(); }

std::vector<bool> divided_markers(std::u16string_view text, Syntax syntax) {
  if (text.find(u'/') == text.npos) return std::vector<bool>(size_t(std::ranges::count(text, u'?')));
  return divided_markers(TokenList(text, syntax));
}

// Where the question marks are that stand for values.
std::vector<size_t> Connection::markers(std::u16string_view text) {
  std::vector<size_t> places;
  if (text.find(u'?') == text.npos) return places;
  Tokens tokens(text, syntax(text));
  Token token;
  while (tokens.next(token)) {
    if (token.text == u"?") places.push_back(token.at);
  }
  return places;
}

std::u16string Connection::with_literals(std::u16string_view text, std::vector<Value>& values) {
  const std::vector<size_t> places = markers(text);
  if (places.size() != values.size()) return std::u16string(text);  // the database will say what is wrong
  const std::vector<bool> divided = divided_markers(text, syntax(text));
  std::u16string built;
  std::vector<Value> left;
  size_t copied = 0;
  for (size_t i = 0; i < places.size(); ++i) {
    if (!has_literal(values[i]) || !refusal(values[i]).empty()) {
      left.push_back(values[i]);
      continue;
    }
    built.append(text.substr(copied, places[i] - copied));
    copied = places[i] + 1;
    // Blanks keep the value apart from the words around it: "limit?".
    if (!built.empty() && is_word(built.back())) built += u' ';
    built += literal(divided[i] ? with_fraction(values[i]) : values[i]);
    if (copied < text.size() && is_word(text[copied])) built += u' ';
  }
  values = std::move(left);
  return built.append(text.substr(copied));
}

// The cursor's own condition gives way to the one that finds its row.
std::u16string positioned_text(std::u16string_view text, std::u16string_view condition, Syntax syntax) {
  Tokens tokens(text, syntax);
  Token where;
  Token token;
  if (tokens.find(u"where", where)) {
    if (!tokens.next(token) || !token.is(u"current")) return {};
    if (!tokens.next(token) || !token.is(u"of")) return {};
    if (!tokens.next(token)) return {};  // the cursor's name
    while (tokens.next(token) && token.is(u";")) {}
    if (!token.text.empty()) return {};
    text = text.substr(0, where.at);
  }
  return std::u16string(text).append(u" where ").append(condition);
}

std::u16string Connection::quote_name(std::u16string_view name) {
  const bool can_stand_alone = is_plain(name) && !is_reserved(name) && stored_name(name) == name;
  if (can_stand_alone) return std::u16string(name);
  std::u16string quoted(1, delimiter_);
  for (const char16_t c : name) {
    if (c == delimiter_) quoted += c;  // doubled
    quoted += c;
  }
  return quoted += delimiter_;
}

}  // namespace kx::db
