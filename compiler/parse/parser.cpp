// Reading words one after another, with messages about what was expected.
#include "compiler/parse/parser.h"

#include <algorithm>
#include <utility>

namespace kx::compiler {

Parser::Parser(NameTable& names, Errors& errors, Arena& arena, std::u16string_view text, uint32_t first_line)
    : names_(names), errors_(errors), arena_(arena), scanner_(names, text, first_line), last_line_(first_line) {}

Parser::Nesting::Nesting(Parser& parser) : depth(parser.depth_) {
  constexpr int max_depth = 200;
  if (depth >= max_depth) parser.stop(parser.look().line, u"this is nested too deeply: compute parts of it first");
  ++depth;
}

// The next word, or a later one. The words aren't taken. Words that were read ahead lie in a ring of eight places.
const Token& Parser::look(int ahead) {
  for (; count_ <= ahead; ++count_) ahead_[(first_ + count_) & 7] = scanner_.next();
  return ahead_[(first_ + ahead) & 7];
}

Token Parser::take() {
  Token t = look();
  first_ = (first_ + 1) & 7;
  --count_;
  last_line_ = t.line;
  return t;
}

// Words that were read ahead are forgotten.
void Parser::move_to(uint32_t at, uint32_t line) {
  count_ = 0;
  scanner_.move_to(at, line);
}

bool Parser::at_word(std::u16string_view word, int ahead) {
  const Token& t = look(ahead);
  return t.name && t.name->text == word;
}

bool Parser::accept(Tok kind) {
  if (!at(kind)) return false;
  take();
  return true;
}

bool Parser::accept_word(std::u16string_view word) {
  if (!at_word(word)) return false;
  take();
  return true;
}

bool Parser::at_statement_end() { return at(Tok::line_end) || at(Tok::semicolon) || at(Tok::end); }

void Parser::end_statement(const char16_t* wanted) {
  if (!at_statement_end()) expected(wanted);
  declaring_ = nullptr;  // the declaration, if this was one, has been read without an error
  if (!at(Tok::end)) take();
}

// After a word that needs the rest of its line empty. What stands there is reported, and passed over.
void Parser::end_line_after(const char16_t* word) {
  if (!at_statement_end())
    errors_.add(look().line, u"expected the end of the line after '%s' but found %s", word, found());
  skip_statement();
}

void Parser::skip_statement() {
  while (!at_statement_end()) take();
  if (!at(Tok::end)) take();
}

// The name of a declaration that couldn't be read is noted, so that its uses aren't errors of their own.
void Parser::skip_declaration() {
  if (declaring_) errors_.lose(declaring_->text);
  declaring_ = nullptr;
  skip_statement();
}

// After an error, goes on to the next comma outside of brackets, or to the end of the statement.
void Parser::skip_to_comma() {
  int open = 0;
  while (!at_statement_end()) {
    if (open <= 0 && at(Tok::comma)) return;
    const Tok t = take().kind;
    if (t == Tok::open_round || t == Tok::open_square || t == Tok::open_curly) ++open;
    if (t == Tok::close_round || t == Tok::close_square || t == Tok::close_curly) --open;
  }
}

void Parser::skip_line_ends() {
  while (at(Tok::line_end) || at(Tok::semicolon)) take();
}

std::u16string Parser::found() {
  const Token& t = look();
  if (t.kind == Tok::end) return u"the end of the text";
  if (t.kind == Tok::line_end) return u"the end of the line";
  std::u16string_view word = scanner_.text().substr(t.at, std::min<size_t>(t.length, 40));
  return u"'" + std::u16string(word.substr(0, word.find_first_of(u"\r\n"))) + u"'";
}

// If the next word can't be read, the message says why.
void Parser::expected(const char16_t* wanted) {
  const Token& t = look();
  if (t.kind == Tok::error) stop(t.line, u"%s: %s", found(), t.problem);
  stop(t.line, u"expected %s but found %s", wanted, found());
}

void Parser::need(Tok kind, const char16_t* wanted) {
  if (!accept(kind)) expected(wanted);
}

void Parser::need_word(const char16_t* word) {
  if (!accept_word(word)) expected((u"'" + std::u16string(word) + u"'").c_str());
}

Name Parser::need_name(const char16_t* wanted) {
  if (at(Tok::name)) return take().name;
  if (is_keyword(look().kind))
    stop(look().line, u"expected %s but found %s, which is a word of the language and can't be a name", wanted,
         found());
  expected(wanted);
}

// The value of a text, which lives as long as the tree.
std::u16string_view Parser::text_literal(const Token& t) {
  char16_t bad;
  std::u16string value = text_value(scanner_.text().substr(t.at, t.length), bad);
  if (bad) stop(t.line, u"~%s has no meaning in a text; write ~~ for the sign ~ itself", std::u16string(1, bad));
  return arena_.text(value);
}

std::u16string_view Parser::need_text(const char16_t* wanted) {
  if (!at(Tok::text)) expected(wanted);
  return text_literal(take());
}

}  // namespace kx::compiler
