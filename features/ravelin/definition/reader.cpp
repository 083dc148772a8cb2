// Reads the text of a definition, and the text of modifications for `modify`.
#include <algorithm>

#include "features/ravelin/definition/definition.h"
#include "platform/text/characters.h"

namespace kx::ravelin {
namespace {

bool may_hold(Kind outer, Kind inner) {
  switch (outer) {
    case Kind::ravelin: return inner != Kind::ravelin && inner != Kind::column && inner != Kind::choice;
    case Kind::source: return inner == Kind::column;
    case Kind::column: return inner == Kind::choice;
    case Kind::group: return inner == Kind::header || inner == Kind::footer;
    default: return is_band(outer) && is_element(inner);
  }
}

// Wherever something can't be read, the reading ends with a Mistake.
class Reader {
 public:
  explicit Reader(Text text) : text_(text) {}
  Block definition();
  void modifications(Block& root);

 private:
  // The beginning of an attribute or a block: "PATH=" or "WORD(".
  struct Item {
    Text path;
    size_t at;
    bool opens;  // true: a block follows, else a value
  };

  char16_t peek(size_t at) const { return at < text_.size() ? text_[at] : u'\0'; }
  size_t end_of_path(size_t at) const;
  void skip_space();
  bool at_end() {
    skip_space();
    return at_ == text_.size();
  }
  bool closes(const Item& block);
  Item item();
  bool value_ends() const;
  std::u16string value(size_t& value_at);
  Block block(Kind outer, const Item&);
  void contents(Block&, const Item&);
  void arguments(Block& retrieve, const Item&);
  void remove(Block& root, const Item&);

  const Text text_;
  size_t at_ = 0;
};

// Where the path that begins at `at` ends; `at` itself when no path begins there. Paths begin like a name, or with the
// number of a column: "#3.label".
size_t Reader::end_of_path(size_t at) const {
  if (peek(at) == u'#' && is_digit(peek(at + 1))) at += 2;
  else if (!is_name(text_.substr(std::min(at, text_.size()), 1))) return at;
  while (is_name_character(peek(at)) || peek(at) == u'.') ++at;
  return at;
}

// Passes over white space, commas and comments.
void Reader::skip_space() {
  while (at_ < text_.size()) {
    if (is_blank(text_[at_]) || text_[at_] == u',') ++at_;
    else if (text_.substr(at_, 2) == u"//") at_ = std::min(text_.find(u'\n', at_), text_.size());
    else break;
  }
}

// Whether the block ends here. If so, the reader goes after its closing parenthesis.
bool Reader::closes(const Item& block) {
  if (at_end()) mistake(block.at, u"this %s has no closing )", block.path);
  if (text_[at_] != u')') return false;
  ++at_;
  return true;
}

Reader::Item Reader::item() {
  const size_t start = at_;
  at_ = end_of_path(start);
  const Text path = text_.substr(start, at_ - start);
  if (path.empty()) mistake(start, u"'%s' isn't allowed here", text_.substr(start, 1));
  while (is_blank(peek(at_))) ++at_;
  if (peek(at_) != u'=' && peek(at_) != u'(') mistake(start, u"= or ( must follow '%s'", path);
  const bool opens = text_[at_] == u'(';
  ++at_;
  return {path, start, opens};
}

// Whether a value outside of quotes ends here. Values can have blanks in them, so a value goes on until the next
// attribute or block begins.
bool Reader::value_ends() const {
  const char16_t c = peek(at_);
  if (at_ == text_.size() || c == u',' || c == u')') return true;
  if (c == u'#') {  // a path that begins with a column's number needs no blank in front: "width=80#3.label=Day"
    const size_t end = end_of_path(at_);
    const bool has_attribute = text_.substr(at_, end - at_).find(u'.') != Text::npos;
    return has_attribute && peek(end) == u'=';
  }
  if (!is_blank(c)) return false;
  const size_t next = at_ + 1;
  if (text_.substr(next, 2) == u"//") return true;
  const size_t end = end_of_path(next);
  return end > next && (peek(end) == u'=' || peek(end) == u'(');
}

// Reads a value, parts of which may stand in quotes. `value_at` is where it begins.
std::u16string Reader::value(size_t& value_at) {
  while (is_blank(peek(at_)) && !value_ends()) ++at_;
  value_at = peek(at_) == u'"' ? at_ + 1 : at_;
  std::u16string value;
  size_t kept = 0;         // how much of the value stays: white space at its end is dropped, unless it is quoted
  size_t quote = nowhere;  // where the quote that is still open stands
  while (quote != nowhere || !value_ends()) {
    if (at_ == text_.size()) mistake(quote, u"this quote isn't closed");
    const char16_t c = text_[at_];
    if (c == u'"' && quote == nowhere) {
      quote = at_;
    } else if (c == u'"') {
      quote = nowhere;
    } else {
      const bool escapes = c == u'~' && at_ + 1 < text_.size();  // the next character stands for itself
      if (escapes) ++at_;
      value += text_[at_];
    }
    if (quote != nowhere || !is_blank(c)) kept = value.size();
    ++at_;
  }
  value.resize(kept);
  return value;
}

Block Reader::block(Kind outer, const Item& opening) {
  const std::optional<Kind> kind = kind_of(opening.path);
  if (!kind) mistake(opening.at, u"there is no block called '%s'", opening.path);
  if (!may_hold(outer, *kind)) mistake(opening.at, u"%s isn't allowed in %s", word_of(*kind), word_of(outer));
  Block block{*kind, opening.at};
  contents(block, opening);
  return block;
}

void Reader::contents(Block& block, const Item& opening) {
  while (!closes(opening)) {
    const Item next = item();
    if (!next.opens) {
      size_t value_at;
      std::u16string text = value(value_at);
      // A mistake is shown at the value, or at the name if there is no such attribute. "formula.ink=EXPRESSION", which
      // computes the attribute `ink` for each row, is always shown at the value.
      const bool is_formula = same_name(next.path.substr(0, Text(u"formula.").size()), u"formula.");
      const bool known = is_formula || find_attribute(block.kind, next.path);
      block.set(next.path, std::move(text), known ? value_at : next.at);
    } else if (block.kind == Kind::retrieve && same_name(next.path, u"arguments")) {
      arguments(block, next);
    } else {
      add_block(block, this->block(block.kind, next));
    }
  }
}

// Reads the arguments of a RETRIEVE: ((NAME,TYPE),...)
void Reader::arguments(Block& retrieve, const Item& opening) {
  while (!closes(opening)) {
    Block argument{Kind::argument, at_};
    const size_t end = text_.find(u')', at_);
    const size_t comma = text_.find(u',', at_);
    if (text_[at_] != u'(' || end == Text::npos || comma > end) mistake(at_, u"an argument is written (NAME,TYPE)");
    const auto set = [&](Text path, size_t from, size_t to) {
      while (from < to && is_blank(text_[from])) ++from;
      while (from < to && is_blank(text_[to - 1])) --to;
      argument.set(path, std::u16string(text_.substr(from, to - from)), from);
    };
    set(u"name", at_ + 1, comma);
    set(u"type", comma + 1, end);
    retrieve.children.push_back(std::move(argument));
    at_ = end + 1;
  }
}

Block Reader::definition() {
  constexpr Text wanted = u"a definition begins with ravelin(";
  if (at_end()) mistake(at_, wanted);
  const Item head = item();
  if (!head.opens || kind_of(head.path) != Kind::ravelin) mistake(head.at, wanted);
  Block root{Kind::ravelin, head.at};
  contents(root, head);
  while (!at_end()) {
    const Item next = item();
    if (!next.opens) mistake(next.at, u"'%s' is outside all blocks", next.path);
    add_block(root, block(Kind::ravelin, next));
  }
  return root;
}

// REMOVE(name=NAME ...)
void Reader::remove(Block& root, const Item& opening) {
  while (!closes(opening)) {
    const Item next = item();
    if (next.opens || !same_name(next.path, u"name")) mistake(next.at, u"REMOVE takes a name and nothing else");
    size_t value_at;
    const std::u16string name = value(value_at);
    remove_named(root, name, value_at);
  }
}

// Reads modifications: attributes by their paths, further blocks, and blocks to be removed.
void Reader::modifications(Block& root) {
  while (!at_end()) {
    const Item next = item();
    if (!next.opens) {
      size_t value_at;
      std::u16string text = value(value_at);
      set_path(root, next.path, std::move(text), next.at, value_at);
    } else if (same_name(next.path, u"remove")) {
      remove(root, next);
    } else if (kind_of(next.path) == Kind::ravelin) {
      contents(root, next);
    } else {
      add_block(root, block(Kind::ravelin, next));
    }
  }
}

}  // namespace

Block read_blocks(Text text) { return Reader(text).definition(); }
void read_modifications(Block& root, Text text) { Reader(text).modifications(root); }

RavelinProblem problem_in(Text text, const Mistake& mistake) {
  const Text before = text.substr(0, mistake.at == nowhere ? 0 : mistake.at);
  const size_t line_start = before.rfind(u'\n') + 1;  // 0 in the first line, which has no line feed before it
  const auto line = uint32_t(std::ranges::count(before, u'\n') + 1);
  const auto column = uint32_t(before.size() - line_start + 1);
  return {line, column, mistake.reason};
}

}  // namespace kx::ravelin
