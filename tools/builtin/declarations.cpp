// Reads the declarations line by line, then numbers what they declare and checks what they name.
#include "tools/builtin/declarations.h"

#include <algorithm>
#include <climits>
#include <filesystem>
#include <fstream>
#include <set>
#include <stdexcept>

namespace kx::typedefs {
namespace {

const std::vector<std::string> simple_types = {"void",   "integer", "long",     "real",      "double",    "decimal",
                                               "string", "boolean", "any",      "uint",      "ulong",     "blob",
                                               "date",   "time",    "datetime", "character", "objhandle", "longlong"};

// One declaration, with the lines that continue it.
struct Line {
  std::string place;  // file and line
  std::string words;
  std::string text;  // the comment in front of it, for the reference
};

// The words and signs of one declaration, which are read one after the other. What can't be read throws an error.
class Tokens {
 public:
  Tokens(const std::string& text, std::string place) : place_(std::move(place)), text_(text) {
    const auto in_name = [](char c) { return std::isalnum(uint8_t(c)) || c == '_' || c == '.'; };
    for (size_t i = 0; i < text.size();) {
      size_t end = i;
      while (end < text.size() && in_name(text[end])) ++end;
      if (end == i) ++end;  // a sign, or a blank
      if (text[i] != ' ') words_.push_back({text.substr(i, end - i), i});
      i = end;
    }
  }

  [[noreturn]] void fail(const std::string& what) const { throw std::runtime_error(place_ + ": " + what); }
  bool done() const { return at_ == words_.size(); }
  std::string peek(size_t ahead = 0) const { return at_ + ahead < words_.size() ? words_[at_ + ahead].text : ""; }
  // Goes after the next word if it is this one.
  bool skip(const std::string& word) {
    if (peek() != word) return false;
    ++at_;
    return true;
  }
  void expect(const std::string& word) {
    if (!skip(word)) fail("expected '" + word + "' instead of '" + peek() + "'");
  }
  std::string name() {
    const char first = peek()[0];  // 0 if the word is empty
    if (!std::isalnum(uint8_t(first)) && first != '_') fail("expected a name instead of '" + peek() + "'");
    return take();
  }
  int number() {
    const bool negative = skip("-");
    if (!std::isdigit(uint8_t(peek()[0]))) fail("expected a number instead of '" + peek() + "'");
    const int value = std::stoi(take(), nullptr, /*base=*/0);  // 0: decimal, or hexadecimal after 0x
    return negative ? -value : value;
  }
  // The text in quotes that comes next, with its blanks.
  std::string quoted() {
    const size_t begin = done() ? text_.npos : words_[at_].begin;
    const size_t end = text_.find('"', begin + 1);
    expect("\"");
    if (end == text_.npos) fail("expected another '\"'");
    while (!done() && words_[at_].begin <= end) ++at_;
    return text_.substr(begin + 1, end - begin - 1);
  }
  // All that is left, as it is written.
  std::string rest() {
    const size_t begin = done() ? text_.size() : words_[at_].begin;
    at_ = words_.size();
    return text_.substr(begin);
  }

 private:
  struct Word {
    std::string text;
    size_t begin;
  };
  const std::string& take() {
    const std::string& word = words_[at_].text;
    ++at_;
    return word;
  }
  std::string place_;
  std::string text_;
  std::vector<Word> words_;
  size_t at_ = 0;
};

// Reads a type: long, or long[]
TypeName type_name(Tokens& tokens) {
  TypeName type{tokens.name()};
  if (tokens.peek() != "[" || tokens.peek(1) != "]") return type;
  tokens.expect("[");
  tokens.expect("]");
  type.array = true;
  return type;
}

// ---- Parameters: every type and every optional part makes a form of its own

// A parameter with all types that it may have.
struct Choice {
  ParameterLine parameter;
  std::vector<TypeName> types;
};

// Adds a form for each combination of the parameters' types.
void add_forms(const FunctionLine& function, const std::vector<Choice>& choices, std::vector<FunctionLine>& forms) {
  std::vector<size_t> chosen(choices.size(), 0);
  while (true) {
    FunctionLine& form = forms.emplace_back(function);
    for (size_t i = 0; i < choices.size(); ++i) {
      form.parameters.push_back(choices[i].parameter);
      if (!choices[i].types.empty()) form.parameters.back().type = choices[i].types[chosen[i]];
    }
    // Goes on to the next combination. The last parameter gets its next type; a parameter that has had all its types
    // begins anew, and the one in front of it gets its next type.
    size_t i = choices.size();
    for (; i > 0; --i) {
      ++chosen[i - 1];
      if (chosen[i - 1] < choices[i - 1].types.size()) break;
      chosen[i - 1] = 0;
    }
    if (i == 0) return;
  }
}

// Reads a parameter: [ref|readonly] TYPE|TYPE NAME, or three dots for any further arguments.
Choice parameter(Tokens& tokens) {
  Choice choice;
  ParameterLine& p = choice.parameter;
  if (tokens.skip("...")) {
    p.mode = ParameterLine::open_list;
    return choice;
  }
  if (tokens.skip("ref")) p.mode = ParameterLine::reference;
  if (tokens.skip("readonly")) p.mode = ParameterLine::readonly;
  do choice.types.push_back(type_name(tokens));
  while (tokens.skip("|"));
  p.name = tokens.name();
  return choice;
}

// Reads all parameters, and answers the forms of the function. What is in square brackets may be left out with all that
// follows, so another form ends there.
std::vector<FunctionLine> forms_of(Tokens& tokens, const FunctionLine& function) {
  std::vector<FunctionLine> forms;
  std::vector<Choice> choices;
  tokens.expect("(");
  bool in_brackets = false;
  while (!tokens.skip(")")) {
    if (tokens.skip("[")) {
      add_forms(function, choices, forms);
      tokens.skip(",");
      in_brackets = true;
    }
    choices.push_back(parameter(tokens));
    if (in_brackets && tokens.skip("]")) in_brackets = false;
    else if (tokens.peek() != ")" && tokens.peek() != "[") tokens.expect(",");
  }
  if (in_brackets) tokens.fail("expected ']'");
  add_forms(function, choices, forms);
  return forms;
}

// ---- Members of a class

// Reads one of the words after a native: who can call it, whether it has a quick form, or where it is.
void add_word(Tokens& tokens, FunctionLine& binding) {
  if (tokens.skip("safe")) {
    binding.right = "safe";
  } else if (tokens.skip("with")) {
    binding.right = tokens.name();
    if (binding.right != "databases" && binding.right != "printing")
      tokens.fail("there is no right to " + binding.right);
  } else if (tokens.skip("quick")) {
    binding.quick = true;
  } else {
    tokens.expect("in");
    binding.feature = tokens.name();
  }
}

// Reads what stands after the name, and adds all forms of the function, which all do the same.
void add_functions(Tokens& tokens, TypeLines& type, FunctionLine function) {
  std::vector<FunctionLine> forms = {function};
  if (tokens.peek() == "(") forms = forms_of(tokens, function);

  // After the parameters stands what the function does: a script, a system event, or a native.
  FunctionLine binding;
  if (tokens.skip(":")) {
    binding.script = tokens.rest();
  } else if (tokens.skip("=") && function.event) {
    binding.system_event = tokens.name();
  } else if (!tokens.done()) {  // a native, whose "=" was skipped in the condition above
    binding.library = machine_library;
    binding.alias = tokens.name();
    if (tokens.skip(":")) {  // that was the library
      binding.library = binding.alias;
      binding.alias = tokens.name();
    }
    if (tokens.skip("as")) binding.refused_as = tokens.quoted();
    while (tokens.skip(",")) add_word(tokens, binding);
  }
  for (FunctionLine& f : forms) {
    f.system_event = binding.system_event;
    f.library = binding.library;
    f.alias = binding.alias;
    f.feature = binding.feature;
    f.quick = binding.quick;
    f.right = binding.right;
    f.refused_as = binding.refused_as;
    f.script = binding.script;
    if (!f.system_event.empty()) f.result = "long";
    type.functions.push_back(std::move(f));
  }
}

// A function with the line as it was written, which the reference shows.
FunctionLine function_at(const Line& line) {
  const size_t begin = line.words.find_first_not_of(' ');
  const size_t end = std::min(line.words.find(" = "), line.words.find(':'));
  return {.place = line.place, .written = line.words.substr(begin, end - begin), .text = line.text};
}

void add_event(Tokens& tokens, TypeLines& type, const Line& line) {
  FunctionLine event = function_at(line);
  event.event = true;
  event.name = tokens.name();
  const std::string next = tokens.peek();
  const bool was_name = tokens.done() || next == "(" || next == "=" || next == ":";
  if (!was_name) {  // the word was the type of the result
    event.result = event.name;
    event.name = tokens.name();
  }
  add_functions(tokens, type, event);
}

// Reads a property: TYPE NAME: USE FUNCTION, USE FUNCTION ...
void add_property(Tokens& tokens, TypeLines& type, const Line& line) {
  PropertyLine p{.text = line.text};
  p.type = type_name(tokens);
  p.name = tokens.name();
  tokens.expect(":");
  do {
    const std::string use = tokens.name();
    p.functions.emplace_back(use, tokens.name());
  } while (tokens.skip(","));
  p.fields_before = type.fields.size();  // keeps its place among the fields, which are in a list of their own
  type.properties.push_back(p);
}

// Reads which functions the reference lists together: TITLE: NAME NAME ...
void add_group(Tokens& tokens, TypeLines& type) {
  FunctionGroup group;
  while (!tokens.skip(":")) {
    if (!group.title.empty()) group.title += " ";
    group.title += tokens.name();
  }
  while (!tokens.done()) group.names.push_back(tokens.name());
  type.groups.push_back(std::move(group));
}

// A line of a class: a group, an event, a property, a function or some fields.
void add_member(Tokens& tokens, TypeLines& type, const Line& line) {
  if (tokens.skip("group")) return add_group(tokens, type);
  if (tokens.skip("event")) return add_event(tokens, type, line);
  if (tokens.skip("property")) return add_property(tokens, type, line);
  FunctionLine function = function_at(line);
  function.obsolete = tokens.skip("obsolete");
  function.is_private = tokens.skip("private");
  const TypeName declared = type_name(tokens);
  function.name = tokens.name();
  if (tokens.peek() == "(") {
    function.result = declared.name;
    return add_functions(tokens, type, function);
  }

  // No function, then, but one or more fields.
  std::vector<FieldLine> fields = {{.name = function.name, .type = declared, .text = line.text}};
  while (tokens.skip(",")) fields.push_back({.name = tokens.name(), .type = declared, .text = line.text});
  if (tokens.skip("=")) fields.back().first = tokens.rest();  // its first value
  type.fields.insert(type.fields.end(), fields.begin(), fields.end());
}

constexpr int no_number = INT_MIN;

// Reads values of an enumeration: NAME=NUMBER ...
void add_values(Tokens& tokens, TypeLines& type) {
  while (!tokens.done()) {
    const std::string name = tokens.name();
    const int value = tokens.skip("=") ? tokens.number() : no_number;
    for (const auto& [other, number] : type.values)
      if (value != no_number && number == value) tokens.fail("'" + other + "' has the number " + std::to_string(value));
    type.values.emplace_back(name, value);
  }
}

// Applications keep the numbers of values, so none may come from where a value stands.
void expect_numbers(const TypeLines& type) {
  int next = 0;
  for (const auto& [name, value] : type.values) next = std::max(next, value + 1);
  for (const auto& [name, value] : type.values) {
    if (value != no_number) continue;
    throw std::runtime_error(type.place + ": '" + name + "' needs a number; the next free one is " +
                             std::to_string(next));
  }
}

// ---- Whole types

// Reads the first line of a type: enum NAME: id NUMBER, or class NAME: ANCESTOR, id NUMBER, WORD ...
void begin_type(Tokens& tokens, TypeLines& type, const Declarations& known) {
  type.is_enum = tokens.skip("enum");
  if (!type.is_enum) tokens.expect("class");
  type.name = tokens.name();
  tokens.expect(":");
  if (tokens.peek() != "id") {
    const std::string above = tokens.name();
    const auto found = std::ranges::find(known.types, above, &TypeLines::name);
    if (found == known.types.end() || found->is_enum) tokens.fail("there is no class '" + above + "' with a lower id");
    type.ancestor = &*found;
    tokens.expect(",");
  }
  tokens.expect("id");
  if (tokens.number() != type.id) tokens.fail("the next free id is " + std::to_string(type.id));
  if (type.is_enum) return;
  while (tokens.skip(",")) {
    if (tokens.skip("structure")) {
      type.structure = true;
    } else if (tokens.skip("in")) {
      type.feature = tokens.name();
    } else if (tokens.skip("like")) {
      type.like = tokens.name();
    } else {
      tokens.expect("posts");
      type.posts = true;
    }
  }
}

// A text by which functions are compared: functions with the same text are the same function for scripts.
std::string form_text(const FunctionLine& f) {
  std::string text = (f.event ? "+" : "") + f.name + "(" + f.system_event;
  for (const ParameterLine& p : f.parameters)
    text += std::to_string(p.mode) + p.type.name + (p.type.array ? "[]," : ",");
  return text + ")" + f.result;
}

// The function of an ancestor that has this form_text; null when there is none.
const FunctionLine* find_inherited(const TypeLines& type, const std::string& text) {
  for (const TypeLines* above = type.ancestor; above; above = above->ancestor)
    for (const FunctionLine& f : above->functions)
      if (form_text(f) == text) return &f;
  return nullptr;
}

// Numbers the slots and fields of a class after those of its ancestor. But a function that an ancestor has in the same
// form gets the slot of the ancestor's function, so that it runs in place of that one.
void number_members(TypeLines& type) {
  if (type.ancestor) {
    type.slots = type.ancestor->slots;
    type.field_count = type.ancestor->field_count;
  }
  for (FunctionLine& f : type.functions) {
    if (const FunctionLine* above = find_inherited(type, form_text(f))) {
      f.slot = above->slot;
    } else {
      f.slot = type.slots;
      ++type.slots;
    }
  }
  for (FieldLine& f : type.fields) {
    f.index = type.field_count;
    ++type.field_count;
  }
}

void check_type(const Declarations& d, const TypeName& type, const std::string& place) {
  if (std::ranges::count(simple_types, type.name)) return;
  if (std::ranges::count(d.types, type.name, &TypeLines::name)) return;
  throw std::runtime_error(place + ": there is no type '" + type.name + "'");
}

void check_types(const Declarations& d) {
  for (const TypeLines& type : d.types) {
    const std::string place = type.place + ": " + type.name;
    for (const FieldLine& f : type.fields) check_type(d, f.type, place + "." + f.name);
    for (const PropertyLine& p : type.properties) check_type(d, p.type, place + "." + p.name);
    for (const FunctionLine& f : type.functions) {
      check_type(d, {f.result}, place + "." + f.name);
      for (const ParameterLine& p : f.parameters)
        if (p.mode != ParameterLine::open_list) check_type(d, p.type, place + "." + f.name);
    }
  }
}

// Notes where the native of a line lives. All lines with the same native must name the same place.
void settle_home(Declarations& d, const FunctionLine& f, const std::string& feature) {
  const NativeHome& home = d.natives.emplace(f.alias, NativeHome{f.library, feature}).first->second;
  if (home.feature != feature || home.library != f.library)
    throw std::runtime_error(f.place + ": another line has " + f.alias + " in '" + home.feature + "'");
}

// If a line says where its native lives, that holds for all lines with the same native. If none of them says so, their
// classes must name the same place.
void find_homes(Declarations& d) {
  std::set<std::string> settled;
  for (const TypeLines& type : d.types) {
    for (const FunctionLine& f : type.functions) {
      if (f.alias.empty() || f.feature.empty()) continue;
      const bool in_runtime = f.feature == "runtime";
      settle_home(d, f, in_runtime ? "" : f.feature);
      settled.insert(f.alias);
    }
  }
  for (const TypeLines& type : d.types) {
    for (const FunctionLine& f : type.functions)
      if (!f.alias.empty() && !settled.contains(f.alias)) settle_home(d, f, type.feature);
  }
  for (const TypeLines& type : d.types) {
    for (const FunctionLine& f : type.functions)
      if (f.quick) d.natives.at(f.alias).quick = true;
  }
}

// The name that an error gives to a function that a restricted session can't call. If the line has no name for this, it
// is the name of the native without its prefix: the same name as in scripts, but with capitals.
std::string refused_name(const FunctionLine& f) {
  if (f.right == "safe") return "";
  if (!f.refused_as.empty()) return f.refused_as;
  for (const std::string prefix : {"fnInkPicture", "fnzq", "fngr", "fnw", "fn", "rtc"}) {
    const bool has_prefix = f.alias.starts_with(prefix) && std::isupper(uint8_t(f.alias[prefix.size()]));
    if (has_prefix) return f.alias.substr(prefix.size());
  }
  if (f.alias.starts_with("fnmail")) return f.alias.substr(2);
  return f.name;
}

// Notes who can call each native. All lines with the same native must say the same, so that each line can be read
// alone.
void find_rights(Declarations& d) {
  for (const TypeLines& type : d.types)
    for (const FunctionLine& f : type.functions) {
      if (f.alias.empty()) continue;
      NativeHome& home = d.natives.at(f.alias);
      if (home.right.empty()) {
        home.right = f.right;
        home.refused_as = refused_name(f);
      }
      if (home.right != f.right || home.refused_as != refused_name(f))
        throw std::runtime_error(f.place + ": another line says something else about who can call " + f.alias);
      if (home.quick && home.right != "safe")
        throw std::runtime_error(f.place + ": only what is safe can be quick, since nobody looks who calls it");
    }
}

// ---- Files

// A type as it stands in its file.
struct TypeBlock {
  std::string area;
  std::vector<Line> lines;  // its heading, then its members
};

// Adds a line to the text for the reference. Lines follow each other in one paragraph, but indented ones are an
// example, and stay as they are.
void add_to_text(std::string& text, const std::string& line) {
  const size_t last = text.rfind('\n');
  const bool is_example = line.starts_with("    ");
  const bool follows_example = last != text.npos && text[last + 1] == ' ';
  if (!text.empty()) {
    if (is_example != follows_example) text += "\n\n";
    else if (is_example) text += "\n";
    else text += " ";
  }
  text += line;
}

// Cuts a file into its types. The file's first line has the title of the area, and lines with `///` have the text for
// the declaration below them.
void read_file(const std::filesystem::path& path, std::multimap<int, TypeBlock>& blocks) {
  std::ifstream file(path);
  if (!file) throw std::runtime_error(path.string() + ": can't be read");
  std::string area;
  std::string text;
  TypeBlock* block = nullptr;
  int number = 0;
  for (std::string words; std::getline(file, words);) {
    ++number;
    const std::string place = path.string() + ":" + std::to_string(number);
    const size_t indent = words.find_first_not_of(' ');
    if (indent == words.npos) continue;
    if (words.compare(indent, 4, "/// ") == 0) {
      add_to_text(text, words.substr(indent + 4));
      continue;
    }
    if (words.compare(indent, 2, "//") == 0) {
      if (number == 1) area = words.substr(3);  // after "// "
      continue;
    }
    if (indent >= 4 && block) {  // this line continues the one above
      block->lines.back().words += " " + words.substr(indent);
      continue;
    }

    // A line without indent begins a type, the others are its members.
    if (indent == 0) {
      const size_t id = words.find(" id 0x");
      if (id == words.npos) throw std::runtime_error(place + ": expected a type with its id");
      const int type_id = std::stoi(words.substr(id + 4), nullptr, /*base=*/0);  // from its "0x" on
      block = &blocks.emplace(type_id, TypeBlock{.area = area, .lines = {}})->second;
    }
    if (!block) throw std::runtime_error(place + ": expected a type with its id");
    block->lines.push_back({place, words, text});
    text.clear();
  }
}

// Reads a type, which must have the next id, and numbers its members.
TypeLines read_type(const TypeBlock& block, const Declarations& known) {
  TypeLines type{.place = block.lines[0].place, .text = block.lines[0].text, .area = block.area};
  type.id = uint16_t(first_builtin_id + known.types.size());
  for (const Line& line : block.lines) {
    Tokens tokens(line.words, line.place);
    if (type.name.empty()) begin_type(tokens, type, known);
    else if (type.is_enum) add_values(tokens, type);
    else add_member(tokens, type, line);
    if (!tokens.done()) tokens.fail("what does '" + tokens.peek() + "' mean here?");
  }
  if (type.is_enum) expect_numbers(type);
  else number_members(type);
  return type;
}

}  // namespace

std::vector<std::string> statements_of(const FunctionLine& f) {
  std::vector<std::string> statements;
  size_t begin = 0;
  while (begin < f.script.size()) {
    const size_t end = std::min(f.script.find("; ", begin), f.script.size());
    statements.push_back(f.script.substr(begin, end - begin));
    begin = end + 2;  // after "; "
  }
  return statements;
}

const TypeLines& Declarations::type(const std::string& name) const {
  const auto found = std::ranges::find(types, name, &TypeLines::name);
  if (found == types.end()) throw std::runtime_error("there is no type '" + name + "'");
  return *found;
}

Declarations read_declarations(const std::string& folder) {
  std::multimap<int, TypeBlock> blocks;  // by id
  for (const auto& file : std::filesystem::recursive_directory_iterator(folder))
    if (file.path().extension() == ".decl") read_file(file.path(), blocks);
  Declarations result;
  result.types.reserve(blocks.size());  // ancestors are remembered by address
  for (const auto& [id, block] : blocks) result.types.push_back(read_type(block, result));
  check_types(result);
  find_homes(result);
  find_rights(result);
  return result;
}

}  // namespace kx::typedefs
