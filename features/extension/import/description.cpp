// Reads the text in which a module describes its classes and functions, line by line up to the first error.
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

// Thrown at the first error, with what the user is told.
struct Wrong {
  std::u16string text;
};

// Words are in lower case by now, so an ordinary letter is one that has a capital.
bool is_letter(char16_t c) {
  constexpr char16_t first_east_asian = 0x3040;  // all from this one on are letters, whatever the locale says
  if (to_upper(c) != c) return true;
  if (c < 0x80) return false;
  return c >= first_east_asian || std::iswalpha(c);
}

// Whether the word is a name of the script language and no word of this grammar.
bool is_name(std::u16string_view word) {
  constexpr std::u16string_view keywords[] = {u"class",   u"function", u"subroutine", u"event", u"end",
                                              u"ref",     u"readonly", u"to",         u"from",  u"globalfunctions",
                                              u"forward", u"type"};
  const auto fits = [](char16_t c) {
    return is_letter(c) || is_digit(c) || std::u16string_view(u"-_$#%").find(c) != std::u16string_view::npos;
  };
  if (word.size() > longest_name) return false;
  if (!is_letter(word[0]) && word[0] != u'_') return false;
  if (!std::ranges::all_of(word, fits)) return false;
  return std::ranges::find(keywords, word) == std::end(keywords);
}

// The tokens of a line: words in lower case, signs in angle brackets ("<(>"), as messages show them, and last "<EOL>".
std::vector<std::u16string> split(std::u16string_view line) {
  std::vector<std::u16string> tokens;
  while (!line.empty()) {
    const size_t word_length = std::min(line.find_first_of(u" \t()[],"), line.size());
    const bool is_blank = line[0] == u' ' || line[0] == u'\t';
    if (word_length) tokens.push_back(to_lower(line.substr(0, word_length)));
    else if (!is_blank) tokens.push_back({u'<', line[0], u'>'});
    line.remove_prefix(std::max<size_t>(word_length, 1));
  }
  tokens.emplace_back(end_of_line);
  return tokens;
}

// Reads one description, which consists of sections. Each section begins with "class", "forward" or "globalfunctions",
// and ends with "end" and the same word. Messages say what was found and what was expected. Users' tools may look for
// their words, so no message is ever changed, although some are odd or misspelt.
class ObZorvParser {
 public:
  explicit ObZorvParser(Description& result) : result_(result) {}

  // Goes on with the next line of the text. Throws at the first error.
  void read_line(std::u16string_view text, int number) {
    tokens_ = split(text);
    at_ = 0;
    line_ = number;
    if (section_.empty()) return begin_section();
    if (take(u"end")) return end_section();
    if (next() == u"function" || next() == u"subroutine" || next() == u"event") return read_routine();
    // A section can't begin within another one.
    if (next() == u"forward") expected(u"forward");
    if (next() == u"globalfunctions") expected(u"globalfunctons");
    if (next() != u"class") expected(u"<start of command>");
    if (section_ != u"forward") expected(u"class");
    ++at_;
    read_class(u"<newLine>");
  }

 private:
  // The token that comes next, or one further ahead; past the last one it is "<EOL>".
  const std::u16string& next(size_t ahead = 0) const { return tokens_[std::min(at_ + ahead, tokens_.size() - 1)]; }
  const std::u16string& take_next() {
    const std::u16string& token = next();
    ++at_;
    return token;
  }
  bool take(std::u16string_view token) {
    if (next() != token) return false;
    ++at_;
    return true;
  }
  [[noreturn]] void expected(std::u16string_view what) const {
    throw Wrong{format_text(u"Command syntax error at line %d. Found '%s', expected '%s'\n", line_, next(), what)};
  }
  [[noreturn]] void fail(std::u16string_view format, std::u16string_view word) const {
    throw Wrong{format_text(format, word, line_)};
  }
  // `what`: the token as the message names it.
  void require(std::u16string_view token, std::u16string_view what) {
    if (!take(token)) expected(what);
  }
  std::u16string take_name(std::u16string_view what = u"<word>") {
    if (!is_name(next())) expected(what);
    return take_next();
  }
  int32_t take_number() {
    if (!std::ranges::all_of(next(), is_digit)) expected(u"<number>");
    const int64_t value = parse_longlong(next());
    if (value > INT32_MAX) expected(u"<number>");
    ++at_;
    return int32_t(value);
  }

  void begin_section() {
    const std::u16string word = next();
    if (take(u"class")) read_class(end_of_line);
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

  // Reads "class NAME from PARENT". This line begins a section, or stands in a "forward" section and only makes the
  // class known. When a class has two sections, the later one counts. `line_end` is what a message calls the end of the
  // line.
  void read_class(std::u16string_view line_end) {
    ObZorvClassDT type{.name = take_name(), .parent = {}, .routines = {}};
    require(u"from", u"<from>");
    type.parent = take_name(u"<super class>");
    require(end_of_line, line_end);
    std::vector<ObZorvClassDT>& all = result_.classes;
    class_ = size_t(std::ranges::find(all, type.name, &ObZorvClassDT::name) - all.begin());
    if (class_ == all.size()) all.push_back(type);
    else if (section_.empty()) all[class_] = type;  // no section is open yet, so this line begins one
  }

  // Reads "function long NAME (PARAMETERS)", and so on. An event also has a short form, "event NAME SYSTEM_EVENT".
  void read_routine() {
    const std::u16string kind = take_next();
    const bool global = section_ == u"globalfunctions";
    const bool is_out_of_place = global && kind != u"function";
    if (is_out_of_place || section_ == u"forward") fail(u"Found %s in line:%d, Not in correct status", kind);
    ObZorvRoutineDesc described;
    described.event = kind == u"event";
    const bool has_two_names = is_name(next()) && is_name(next(1)) && next(2) == end_of_line;
    const bool short_form = described.event && has_two_names;
    if (short_form) described.result = u"long";
    else if (kind == u"subroutine") described.result = u"void";
    else described.result = take_name();
    described.name = take_name();

    // Functions of a class may share a name, but global functions and events may not.
    std::vector<ObZorvRoutineDesc>& all = global ? result_.functions : result_.classes[class_].routines;
    const bool is_known = std::ranges::count(all, described.name, &ObZorvRoutineDesc::name) > 0;
    if (global && is_known) fail(u"Duplicate global function:%s in line:%d\n", described.name);
    if (described.event && is_known) fail(u"Duplicate event:%s in line:%d\n", described.name);

    if (short_form) {
      described.system_event = take_name();
      if (FN_SysEvtSrch(described.system_event) == no_system_event)
        fail(u"Invalid event token name:%s in line:%d\n", described.system_event);
    } else {
      read_parameters(described.parameters);
    }
    require(end_of_line, end_of_line);
    all.push_back(std::move(described));
  }

  // Reads "()", or a list with a type and a name for each parameter: "(ref long count, string names[])".
  void read_parameters(std::vector<ObZorvParamDesc>& all) {
    require(u"<(>", u"<(>");
    if (take(u"<)>")) return;
    do {
      if (all.size() == most_parameters) expected(u"<)>");
      ObZorvParamDesc& parameter = all.emplace_back();
      if (take(u"ref")) parameter.mode = Parameter::by_reference;
      else if (take(u"readonly")) parameter.mode = Parameter::readonly;
      parameter.type = take_name();
      parameter.name = take_name();
      if (take(u"<[>")) parameter.bounds = read_bounds();
    } while (take(u"<,>"));
    require(u"<)>", u"<,or)>");
  }

  // Reads what comes after the opening bracket: "]", "5]", "0 to 9, 3]". A number alone is the upper bound, and the
  // lower one is 1.
  ArrayBounds read_bounds() {
    ArrayBounds array;
    if (take(u"<]>")) return array;
    array.unbounded = false;
    do {
      ArrayBound bound{.lower = 1, .upper = take_number()};
      if (take(u"to")) bound = {.lower = bound.upper, .upper = take_number()};
      if (bound.lower > bound.upper) {
        --at_;  // back to the number, which the message shows
        expected(u"<greater number>");
      }
      array.bounds.push_back(bound);
    } while (take(u"<,>"));
    require(u"<]>", u"<]>");
    return array;
  }

  Description& result_;
  std::u16string section_;              // the word that has begun the section; empty between two sections
  size_t class_ = 0;                    // the class of the section: its place in `result_.classes`
  std::vector<std::u16string> tokens_;  // of the line
  size_t at_ = 0;                       // the token that comes next
  int line_ = 0;                        // the line's number, from 1
};

}  // namespace

// Empty lines are skipped, but counted.
Description parse_description(std::u16string_view text) {
  Description result;
  ObZorvParser parser(result);
  try {
    for (int number = 1; !text.empty(); ++number) {
      const std::u16string_view line = text.substr(0, text.find(u'\n'));
      if (!line.empty()) parser.read_line(line, number);
      text.remove_prefix(std::min(line.size() + 1, text.size()));
    }
  } catch (Wrong& wrong) {
    result.error = std::move(wrong.text);
  }
  return result;
}

}  // namespace kx::extension
