// Cuts a source text into its pieces: types, variables, prototypes and scripts.
#include <algorithm>

#include "compiler/compiler.h"
#include "compiler/parse/scanner.h"

namespace kx {

using namespace compiler;

namespace {

// The first words of a statement, enough to see what it opens or closes.
struct Opening {
  Token words[5];
  int count = 0;
  bool is(int i, std::u16string_view text) const { return i < count && words[i].name && words[i].name->text == text; }
  void add(const Token& t) {
    // The size in decimal(2) is no word.
    if (t.kind == Tok::close_round && kind(count - 1) == Tok::whole && kind(count - 2) == Tok::open_round) {
      count -= 2;
      return;
    }
    if (count == 5) return;
    words[count] = t;
    ++count;
  }
  bool ends_at(int i) const { return i >= count; }
  Tok kind(int i) const { return i >= 0 && i < count ? words[i].kind : Tok::line_end; }
};

bool has_access(const Opening& s) { return s.is(0, u"public") || s.is(0, u"private") || s.is(0, u"protected"); }

// The block that a statement opens; false when it opens none.
bool opens(const Opening& s, SourceBlock& b) {
  constexpr int no_name = 9;  // after all words
  const auto named = [&](SourceKind kind, int name) {
    b.kind = kind;
    b.name = name < s.count && s.words[name].name ? s.words[name].name->text : u"";
    return true;
  };
  if (s.is(0, u"forward") && s.is(1, u"prototypes")) return named(SourceKind::forward_prototypes, no_name);
  if (s.is(0, u"forward") && s.ends_at(1)) return named(SourceKind::forward, no_name);
  if (s.is(0, u"external") && s.is(1, u"prototypes")) return named(SourceKind::external_prototypes, no_name);
  // The name of these two blocks is "global" or "shared".
  if (s.is(0, u"global") && s.is(1, u"variables")) return named(SourceKind::variables, 0);
  if (s.is(0, u"shared") && s.is(1, u"variables")) return named(SourceKind::variables, 0);
  if (s.is(0, u"instance") && s.is(1, u"variables")) return named(SourceKind::instance_variables, no_name);
  if (s.is(0, u"global") && s.is(1, u"type")) return named(SourceKind::type, 2);
  if (s.is(0, u"type") && (s.is(2, u"from") || s.is(3, u"from"))) return named(SourceKind::type, 1);
  if (s.kind(0) == Tok::kw_event) {
    b.is_event = true;
    return named(SourceKind::script, s.is(1, u"type") ? 3 : 1);
  }

  // function TYPE NAME, subroutine NAME. A word in front may say who can call it.
  const int word = has_access(s) || s.is(0, u"global") ? 1 : 0;
  if (s.kind(word) == Tok::kw_function) return named(SourceKind::script, word + 2);
  if (s.kind(word) == Tok::kw_subroutine) return named(SourceKind::script, word + 1);
  return false;
}

// Structures and enumerations have no scripts.
bool has_scripts(const Opening& type) {
  for (int i = 2; i < type.count; ++i)
    if (type.is(i, u"from")) return !type.is(i + 1, u"structure") && !type.is(i + 1, u"enumerated");
  return true;
}

// Whether the statement is the `end` of a block of this kind.
bool closes(const Opening& s, SourceKind kind) {
  if (s.kind(0) != Tok::kw_end) return false;
  switch (kind) {
    case SourceKind::forward: return s.is(1, u"forward");
    case SourceKind::variables:
    case SourceKind::instance_variables: return s.is(1, u"variables");
    case SourceKind::external_prototypes:
    case SourceKind::forward_prototypes: return s.is(1, u"prototypes");
    case SourceKind::type:
    case SourceKind::continuation: return s.is(1, u"type");  // opens() finds no continuations
    case SourceKind::script: return s.is(1, u"function") || s.is(1, u"subroutine") || s.is(1, u"event");
  }
  return false;
}

// A statement that can only be the start of the next block, so that the `end` of this one is missing.
bool interrupts(const Opening& s, SourceKind open) {
  if (open == SourceKind::forward) return false;  // the headers of types stand within this block
  SourceBlock next;
  if (!opens(s, next)) return false;
  if (next.kind == SourceKind::forward) return false;
  if (next.kind != SourceKind::script) return true;
  // The headers of functions may also stand among prototypes, and the headers of events in types.
  if (open == SourceKind::external_prototypes || open == SourceKind::forward_prototypes) return false;
  return !next.is_event || open != SourceKind::type;
}

// Whether the statement is SQL, which may have more lines, unlike a call such as close(parent).
bool begins_sql(const Opening& s) {
  const Name first = s.words[0].name;
  return first && first->sql && (s.kind(1) != Tok::open_round || first->kind == Tok::kw_select);
}

// Whether the line that begins at `at` is blank. Then `stop` is where the next line begins.
bool blank_line(std::u16string_view text, size_t at, size_t& stop) {
  for (stop = at; stop < text.size(); ++stop) {
    if (text[stop] == u'\n') {
      ++stop;
      return true;
    }
    if (!is_line_blank(text[stop])) return false;
  }
  return stop > at;
}

// Goes through the text once, statement by statement, and looks only at those that open or close a block.
class Splitter {
 public:
  explicit Splitter(std::u16string_view text) : text_(text), scanner_(names_, text) {}

  std::vector<SourceBlock> run() {
    const auto ends_statement = [](const Token& t) {
      return t.kind == Tok::end || t.kind == Tok::line_end || t.kind == Tok::semicolon;
    };
    Token t = scanner_.next();
    while (t.kind != Tok::end) {
      Opening s;
      for (; !ends_statement(t); t = scanner_.next()) s.add(t);
      if (s.count) statement(s);
      in_sql_ = t.kind != Tok::semicolon && open_ && (in_sql_ || begins_sql(s));
      if (t.kind != Tok::end) t = scanner_.next();
    }
    finish();
    return std::move(blocks_);
  }

 private:
  // The statements between the opening and the end of a block belong to this block.
  void statement(const Opening& s) {
    if (open_ && closes(s, block_.kind)) {
      const size_t line_end = std::min(text_.find(u'\n', s.words[0].at), text_.size() - 1) + 1;
      close(uint32_t(line_end), s.words[0].line);
    } else if (!open_ || (!in_sql_ && interrupts(s, block_.kind))) {
      SourceBlock next;
      if (!opens(s, next)) return;
      if (open_) {
        const size_t line_start = text_.rfind(u'\n', s.words[0].at) + 1;
        close(uint32_t(line_start), s.words[0].line - 1);
      }
      open(std::move(next));
      if (block_.kind == SourceKind::type && has_scripts(s)) owner_ = block_.name;
    }
  }

  // Most blocks belong to the type in front of them, as its scripts do.
  void open(SourceBlock&& next) {
    block_ = std::move(next);
    open_ = true;
    const SourceKind kind = block_.kind;
    if (kind != SourceKind::type && kind != SourceKind::variables && kind != SourceKind::forward) block_.owner = owner_;
  }

  // The blank line after a block belongs to no block.
  void close(uint32_t stop, uint32_t last_line) {
    block_.start = start_;
    block_.first_line = first_line_;
    block_.length = stop - start_;
    block_.last_line = last_line;
    blocks_.push_back(std::move(block_));
    block_ = {};
    open_ = false;
    start_ = stop;
    first_line_ = last_line + 1;
    size_t next;
    if (blank_line(text_, start_, next)) {
      start_ = uint32_t(next);
      ++first_line_;
    }
  }

  // The last block also takes the text that follows it, without the blank line that ends a stored text.
  void finish() {
    if (!open_) {
      if (text_.find_first_not_of(u" \t\r\n", start_) == text_.npos) return;
      if (blocks_.empty()) open({});  // a text without any block counts as a type
      else reopen();
    }
    size_t stop = text_.size();
    if (stop >= 2 && text_[stop - 1] == u'\n') {
      const size_t line = text_.rfind(u'\n', stop - 2);
      size_t after;
      if (line != text_.npos && line + 1 > start_ && blank_line(text_, line + 1, after)) stop = line + 1;
    }
    uint32_t last_line = first_line_;
    for (size_t i = start_; i + 1 < stop; ++i) {
      if (text_[i] == u'\n') ++last_line;
    }
    close(uint32_t(stop), last_line);
  }

  // Text after the last block becomes a part of it.
  void reopen() {
    block_ = std::move(blocks_.back());
    blocks_.pop_back();
    start_ = block_.start;
    first_line_ = block_.first_line;
    open_ = true;
  }

  std::u16string_view text_;
  NameTable names_;
  Scanner scanner_;
  std::vector<SourceBlock> blocks_;
  SourceBlock block_;
  std::u16string owner_;
  uint32_t start_ = 0;
  uint32_t first_line_ = 1;
  bool open_ = false;
  bool in_sql_ = false;  // within an SQL statement, where a line may begin with a column that is called `event`
};

}  // namespace

std::vector<SourceBlock> scn_source(std::u16string_view text) { return Splitter(text).run(); }

bool cm_is_word_reserved(std::u16string_view word) { return is_keyword(NameTable().name_of(word)->kind); }

// Each file begins after a line of the form -- NAME.EXTENSION --.
std::vector<BundleFile> split_bundle_text(std::u16string_view text) {
  std::vector<BundleFile> files;
  size_t begin = 0;
  const auto end_file = [&](size_t stop) {
    if (!files.empty()) files.back().text = text.substr(begin, stop - begin);
  };
  uint32_t line = 1;
  for (size_t at = 0; at < text.size(); ++line) {
    const size_t stop = std::min(text.find(u'\n', at), text.size());
    const size_t next = std::min(stop + 1, text.size());
    std::u16string_view heading = text.substr(at, stop - at);
    heading = heading.substr(0, heading.find_last_not_of(u"\r \t") + 1);
    constexpr size_t dashes = 3;  // with the blank beside them
    if (heading.size() > 2 * dashes && heading.starts_with(u"-- ") && heading.ends_with(u" --")) {
      const std::u16string_view name = heading.substr(dashes, heading.size() - 2 * dashes);
      const bool is_file = name.find(u'.') != name.npos && name.find_first_of(u" \t/\\") == name.npos;
      if (is_file) {
        end_file(at);
        files.push_back({std::u16string(name), {}, line + 1});
        begin = next;
      }
    }
    at = next;
  }
  end_file(text.size());
  return files;
}

}  // namespace kx
