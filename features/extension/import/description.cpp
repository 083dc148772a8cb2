// Reads a description line by line, up to its first error.
#include "features/extension/import/description.h"

#include <algorithm>
#include <cwctype>

#include "platform/text/characters.h"
#include "platform/text/text.h"
#include "runtime/events/events.h"

namespace kx::extension {
namespace {

constexpr std::u16string_view end_of_line = u"<EOL>";
constexpr size_t longest_name = 40;
constexpr size_t most_parameters = 255;

struct Wrong {
  std::u16string text;
};

bool is_letter(char16_t c) { return to_upper(c) != c || (c >= 0x80 && (c >= 0x3040 || std::iswalpha(c))); }

bool is_name(std::u16string_view word) {
  constexpr std::u16string_view keywords[] = {u"class",   u"function", u"subroutine", u"event", u"end",
                                              u"ref",     u"readonly", u"to",         u"from",  u"globalfunctions",
                                              u"forward", u"type"};
  const auto fits = [](char16_t c) {
    return is_letter(c) || is_digit(c) || std::u16string_view(u"-_$#%").find(c) != size_t(-1);
  };
  return word.size() <= longest_name && (is_letter(word[0]) || word[0] == u'_') && std::ranges::all_of(word, fits) &&
         std::ranges::find(keywords, word) == std::end(keywords);
}

// Words in lower case, signs in angle brackets as messages show them, and last the end of the line.
std::vector<std::u16string> split(std::u16string_view line) {
  std::vector<std::u16string> tokens;
  while (!line.empty()) {
    const size_t length = std::min(line.find_first_of(u" \t()[],"), line.size());
    if (length) tokens.push_back(to_lower(line.substr(0, length)));
    else if (line[0] != u' ' && line[0] != u'\t') tokens.push_back({u'<', line[0], u'>'});
    line.remove_prefix(std::max<size_t>(length, 1));
  }
  tokens.emplace_back(end_of_line);
  return tokens;
}

class ObZorvParser {
 public:
  explicit ObZorvParser(Description& result) : result_(result) {}

  void line(std::u16string_view text, int number) {
    tokens_ = split(text);
    at_ = 0;
    line_ = number;
    if (section_.empty()) return begin_section();
    if (take(u"end")) return end_section();
    if (next() == u"function" || next() == u"subroutine" || next() == u"event") return routine();
    if (next() == u"forward") expected(u"forward");
    if (next() == u"globalfunctions") expected(u"globalfunctons");
    if (next() != u"class") expected(u"<start of command>");
    if (section_ != u"forward") expected(u"class");
    ++at_;
    class_line(u"<newLine>");
  }

 private:
  const std::u16string& next(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }
  bool take(std::u16string_view token) { return next() == token && ++at_; }
  [[noreturn]] void expected(std::u16string_view what) const {
    throw Wrong{format_text(u"Command syntax error at line %d. Found '%s', expected '%s'\n", line_, next(), what)};
  }
  [[noreturn]] void fail(std::u16string_view format, std::u16string_view word) const {
    throw Wrong{format_text(format, word, line_)};
  }
  void require(std::u16string_view token, std::u16string_view what) {
    if (!take(token)) expected(what);
  }
  std::u16string name(std::u16string_view what = u"<word>") {
    if (!is_name(next())) expected(what);
    return tokens_[at_++];
  }
  int32_t number() {
    if (!std::ranges::all_of(next(), is_digit) || parse_longlong(next()) > INT32_MAX) expected(u"<number>");
    return int32_t(parse_longlong(tokens_[at_++]));
  }

  void begin_section() {
    const std::u16string word = next();
    if (take(u"class")) class_line(end_of_line);
    else if (take(u"forward") || take(u"globalfunctions")) require(end_of_line, u"EOL");
    else expected(u"<class or globalfunctions or forward>");
    section_ = word;
  }

  void end_section() {
    if (next() != u"class" && next() != u"forward" && next() != u"globalfunctions")
      expected(u"forward or class or globalfunctions");
    require(section_, section_);
    require(end_of_line, u"<new line>");
    section_.clear();
  }

  // What is said last of a class holds.
  void class_line(std::u16string_view end) {
    ObZorvClassDT type{name(), {}, {}};
    require(u"from", u"<from>");
    type.parent = name(u"<super class>");
    require(end_of_line, end);
    std::vector<ObZorvClassDT>& all = result_.classes;
    class_ = size_t(std::ranges::find(all, type.name, &ObZorvClassDT::name) - all.begin());
    if (class_ == all.size()) all.push_back(type);
    else if (section_.empty()) all[class_] = type;
  }

  void routine() {
    const std::u16string kind = tokens_[at_++];
    const bool global = section_ == u"globalfunctions";
    if (section_ == u"forward" || (global && kind != u"function"))
      fail(u"Found %s in line:%d, Not in correct status", kind);
    ObZorvRoutineDesc r;
    r.event = kind == u"event";
    const bool short_form = r.event && is_name(next()) && is_name(next(1)) && next(2) == end_of_line;
    if (short_form) r.result = u"long";
    else r.result = kind == u"subroutine" ? u"void" : name();
    r.name = name();
    std::vector<ObZorvRoutineDesc>& all = global ? result_.functions : result_.classes[class_].routines;
    if ((global || r.event) && std::ranges::count(all, r.name, &ObZorvRoutineDesc::name))
      fail(global ? u"Duplicate global function:%s in line:%d\n" : u"Duplicate event:%s in line:%d\n", r.name);
    if (short_form) {
      r.system_event = name();
      if (FN_SysEvtSrch(r.system_event) == no_system_event)
        fail(u"Invalid event token name:%s in line:%d\n", r.system_event);
    } else {
      parameters(r.parameters);
    }
    require(end_of_line, end_of_line);
    all.push_back(std::move(r));
  }

  void parameters(std::vector<ObZorvParamDesc>& all) {
    require(u"<(>", u"<(>");
    if (take(u"<)>")) return;
    do {
      if (all.size() == most_parameters) expected(u"<)>");
      ObZorvParamDesc& p = all.emplace_back();
      if (take(u"ref")) p.mode = Parameter::by_reference;
      else if (take(u"readonly")) p.mode = Parameter::readonly;
      p.type = name();
      p.name = name();
      if (take(u"<[>")) p.bounds = bounds();
    } while (take(u"<,>"));
    require(u"<)>", u"<,or)>");
  }

  ArrayBounds bounds() {
    ArrayBounds array;
    if (take(u"<]>")) return array;
    array.unbounded = false;
    do {
      ArrayBound bound{1, number()};
      if (take(u"to")) bound = {bound.upper, number()};
      if (bound.lower > bound.upper) {
        --at_;
        expected(u"<greater number>");
      }
      array.bounds.push_back(bound);
    } while (take(u"<,>"));
    require(u"<]>", u"<]>");
    return array;
  }

  Description& result_;
  std::u16string section_;  // its keyword; empty between two
  size_t class_ = 0;
  std::vector<std::u16string> tokens_;
  size_t at_ = 0;
  int line_ = 0;
};

}  // namespace

Description parse_description(std::u16string_view text) {
  Description result;
  ObZorvParser parser(result);
  try {
    for (int number = 1; !text.empty(); ++number) {
      const std::u16string_view line = text.substr(0, text.find(u'\n'));
      if (!line.empty()) parser.line(line, number);
      text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
  } catch (Wrong& wrong) {
    result.error = std::move(wrong.text);
  }
  return result;
}

}  // namespace kx::extension
