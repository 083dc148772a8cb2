// Reading types, variables, prototypes and the headers of scripts. Each piece of a source has a parser of its own.
// `declaring_` is the name that a line declares: after an error in that line, uses of the name aren't reported as well.
// The end of the line clears it, in end_statement() or skip_declaration().
#include <algorithm>

#include "compiler/parse/parser.h"

namespace kx::compiler {

namespace {
constexpr size_t max_dimensions = 8;
constexpr uint64_t max_items = 1 << 28;
constexpr size_t max_parameters = 255;
}  // namespace

// long, also decimal(2) and blob(16)
TypeName Parser::type_name() {
  TypeName t;
  t.place = place();
  t.name = need_name(u"a type");
  if (at(Tok::open_round) && look(1).kind == Tok::whole) {
    take();
    Expr* size = literal();
    if (size->constant->whole > 65535) stop(t.place.line, u"a size of %lld is too large", size->constant->whole);
    t.size = int(size->constant->whole);
    need(Tok::close_round, u"')'");
  }
  return t;
}

// A bound of an array: a whole number, perhaps negative.
int32_t Parser::bound() {
  const bool negative = accept(Tok::minus);
  if (!at(Tok::whole)) expected(u"a whole number as bound of the array");
  const int64_t value = literal()->constant->whole;
  if (value > INT32_MAX) stop(last_line_, u"a bound of %lld is too large", value);
  return int32_t(negative ? -value : value);
}

// [], [10], [0 to 9, 5], or nothing
Bounds Parser::bounds() {
  Bounds b;
  if (!accept(Tok::open_square)) return b;
  b.is_array = true;
  if (accept(Tok::close_square)) return b;
  std::vector<ArrayBound> list;
  uint64_t items = 1;
  do {
    ArrayBound dimension{1, bound()};  // [10] has the items 1 to 10
    if (accept_word(u"to")) {
      dimension.lower = dimension.upper;
      dimension.upper = bound();
    }
    if (dimension.lower > dimension.upper)
      stop(last_line_, u"the bounds %d to %d hold nothing: the greater one must come last", dimension.lower,
           dimension.upper);
    items *= dimension.extent();
    if (items > max_items) stop(last_line_, u"this array has more than %llu items", max_items);
    list.push_back(dimension);
  } while (accept(Tok::comma));
  if (list.size() > max_dimensions) stop(last_line_, u"an array has at most %u dimensions", max_dimensions);
  need(Tok::close_square, u"'to', ',' or ']'");
  b.fixed = arena_.list(list);
  return b;
}

// NAME, perhaps with bounds, and its first value or the functions of a property
void Parser::field(Variable& v) {
  v.place = place();
  v.name = need_name(u"a name");
  v.bounds = bounds();
  if (accept(Tok::equal)) {
    v.value = expression();
    return;
  }
  while (at_word(u"get") || at_word(u"set")) {
    Name& function = take().name->text == u"get" ? v.get : v.set;
    function = need_name(u"the function that runs for this property");
  }
}

// A variable with an error is declared all the same, of a type that isn't known.
void Parser::variable_list(std::vector<Variable>& list, const Variable& modifiers) {
  Variable common = modifiers;
  common.type = type_name();
  do {
    Variable v = common;
    try {
      field(v);
    } catch (Stop) {
      v.type.name = nullptr;
      skip_to_comma();
    }
    if (v.name) list.push_back(v);
  } while (accept(Tok::comma));
}

bool Parser::declared_statement(Variable& v) {
  if (!at_word(u"declare") || !look(1).name) return false;
  v.place = place();
  declaring_ = look(1).name;
  v.sql = sql();
  declaring_ = nullptr;
  v.name = v.sql->cursor;
  return true;
}

// private, protectedwrite, constant ... in front of a field
bool Parser::field_modifier(Variable& v) {
  // clang-format off
  static const struct { const char16_t* word; uint8_t Variable::* part; uint8_t value; } words[] = {
      {u"public", &Variable::access, 0}, {u"private", &Variable::access, 1}, {u"protected", &Variable::access, 2},
      {u"privateread", &Variable::read, 1}, {u"protectedread", &Variable::read, 2}, {u"systemread", &Variable::read, 3},
      {u"privatewrite", &Variable::write, 1}, {u"protectedwrite", &Variable::write, 2},
      {u"systemwrite", &Variable::write, 3}};
  // clang-format on
  if (accept(Tok::kw_constant)) {
    v.constant = true;
    return true;
  }
  // A type may have such a name, so another word has to follow that could be a type.
  if (!at(Tok::name)) return false;
  if (look(1).kind != Tok::name && look(1).kind != Tok::kw_constant) return false;
  for (auto& w : words) {
    if (!at_word(w.word)) continue;
    take();
    v.*w.part = w.value;
    return true;
  }
  return false;
}

// What stands here is outside of all blocks of the source, where only another block could begin. It came along with the
// nearest block.
void Parser::report_stray_text() {
  errors_.add(look().line, u"expected a function, an event or a type but found %s", found());
}

// Goes to the line that opens the piece: its first or second word is one of these. False when there is none.
bool Parser::skip_to_line_with(std::initializer_list<std::u16string_view> words) {
  const auto begins_line = [&](std::u16string_view word) {
    if (at_word(word)) return true;
    return !at(Tok::kw_end) && at_word(word, 1);
  };
  skip_line_ends();
  if (!std::ranges::any_of(words, begins_line)) report_stray_text();
  for (; !at(Tok::end); skip_statement(), skip_line_ends())
    if (std::ranges::any_of(words, begins_line)) return true;
  return false;
}

// Reads the line that opens a section, such as `global variables`.
void Parser::section_header(const char16_t* word) {
  if (!at_word(word)) take();
  take();
  end_line_after(word);
}

// Reads `end WORD`, after which the piece has to end. `line` is the line where the piece began.
void Parser::read_end(const char16_t* word, uint32_t line) {
  if (!at(Tok::kw_end) || !at_word(word, 1)) {
    errors_.add(line, u"'end %s' is missing", word);
    return;
  }
  take();
  take();
  skip_line_ends();
  if (!at(Tok::end)) report_stray_text();
}

// A section of variables. Words such as `private:` hold for the lines after them.
std::span<Variable> Parser::variables() {
  std::vector<Variable> list;
  if (!skip_to_line_with({u"variables"})) return {};
  const uint32_t line = look().line;
  section_header(u"variables");
  Variable section;
  for (skip_line_ends(); !at(Tok::end) && !at(Tok::kw_end); skip_line_ends()) {
    try {
      if (at(Tok::name) && look(1).kind == Tok::colon) {
        section.access = access_word();
        need(Tok::colon, u"':'");
        continue;
      }
      Variable v = section;
      while (field_modifier(v)) {}
      if (declared_statement(v)) {
        list.push_back(v);
        continue;
      }
      variable_list(list, v);
      end_statement(u"',', '=' or the end of the line");
    } catch (Stop) {
      skip_declaration();
    }
  }
  read_end(u"variables", line);
  return arena_.list(list);
}

uint8_t Parser::access_word() {
  if (accept_word(u"private")) return 1;
  if (accept_word(u"protected")) return 2;
  accept_word(u"public");
  return 0;
}

std::span<Prototype> Parser::prototypes(bool external) {
  std::vector<Prototype> list;
  if (!skip_to_line_with({u"prototypes"})) return {};
  const uint32_t line = look().line;
  section_header(u"prototypes");
  uint8_t section = 0;
  for (skip_line_ends(); !at(Tok::end) && !at(Tok::kw_end); skip_line_ends()) {
    try {
      if (at(Tok::name) && look(1).kind == Tok::colon) {
        section = access_word();
        need(Tok::colon, u"public, protected or private before ':'");
        continue;
      }
      const bool own_access = at_word(u"public") || at_word(u"private") || at_word(u"protected");
      Prototype p = header(external);
      if (!own_access) p.access = section;
      list.push_back(p);
      end_statement(external ? u"'library', 'native', 'alias for' or the end of the line" : u"the end of the line");
    } catch (Stop) {
      skip_declaration();
    }
  }
  read_end(u"prototypes", line);
  return arena_.list(list);
}

// [access] function TYPE NAME (...), subroutine NAME (...), event [type TYPE] NAME [(...)]
Prototype Parser::header(bool external) {
  Prototype p;
  p.global = accept_word(u"global");
  p.access = access_word();
  if (at(Tok::kw_event) && !external) return event_line();  // without `p`: every event is public
  if (accept(Tok::kw_function)) {
    p.has_result = true;
    p.result = type_name();
    if (at(Tok::open_round)) {
      declaring_ = p.result.name;
      stop(last_line_, u"a function has the type of its result before its name; without a result it is a subroutine");
    }
    if (at(Tok::open_square)) stop(last_line_, u"a function can't return an array; return any, or use a ref parameter");
  } else if (!accept(Tok::kw_subroutine)) {
    expected(external ? u"'function' or 'subroutine'" : u"'function', 'subroutine' or 'event'");
  }
  p.place = place();
  p.name = need_name(u"the name of the function");
  declaring_ = p.name;
  p.parameters = parameters();
  p.has_parameters = true;
  p.throws = throws_list();
  if (!external) return p;
  if (accept_word(u"library")) {
    p.library = need_text(u"the library's name in quotes");
  } else if (accept_word(u"native")) {
    p.native = true;
    p.library = need_text(u"the library's name in quotes");
  }
  if (accept_word(u"alias")) {
    need(Tok::kw_for, u"'for'");
    p.alias = need_text(u"the name in quotes");
  }
  return p;
}

// event [type TYPE] NAME, and then parameters or the system event that it is bound to
Prototype Parser::event_line() {
  Prototype p;
  p.event = true;
  take();
  if (at_word(u"type") && look(1).kind == Tok::name) {
    take();
    p.has_result = true;
    p.result = type_name();
  }
  p.place = place();
  p.name = need_name(u"the name of the event");
  declaring_ = p.name;
  if (at(Tok::open_round)) {
    p.parameters = parameters();
    p.has_parameters = true;
  } else if (at(Tok::name) && !at_word(u"throws")) {
    p.token = take().name;
    if (at(Tok::open_round) && p.token->text.starts_with(u"kxm_"))
      stop(p.place.line, u"a system event has its own parameters: event %s %s", p.name->text, p.token->text);
    if (at(Tok::open_round)) stop(p.place.line, result_without_type, p.name->text, p.token->text);
  }
  p.throws = throws_list();
  return p;
}

std::span<Parameter> Parser::parameters() {
  need(Tok::open_round, u"'(' and the parameters");
  std::vector<Parameter> list;
  if (accept(Tok::close_round)) return {};
  for (;;) {
    if (!list.empty() && list.back().mode == Parameter::open_list)
      stop(last_line_, u"'...' stands for all further arguments, so it is the last parameter");
    list.push_back(parameter());
    if (list.size() > max_parameters) stop(last_line_, u"a function has at most %u parameters", max_parameters);
    if (accept(Tok::close_round)) return arena_.list(list);
    need(Tok::comma, u"',' or ')'");
  }
}

Parameter Parser::parameter() {
  Parameter p;
  p.place = place();
  if (accept(Tok::ellipsis)) {
    p.mode = Parameter::open_list;
    return p;
  }
  if (look(1).kind == Tok::name) {
    if (accept_word(u"ref")) p.mode = Parameter::by_reference;
    else if (accept_word(u"readonly")) p.mode = Parameter::readonly;
  }
  p.type = type_name();
  p.place = place();
  if (at(Tok::comma) || at(Tok::close_round))
    stop(last_line_, u"a parameter has a type and a name, but here is only '%s'", p.type.name->text);
  p.name = need_name(u"the name of the parameter");
  p.bounds = bounds();
  return p;
}

std::span<TypeName> Parser::throws_list() {
  std::vector<TypeName> list;
  if (!accept_word(u"throws")) return {};
  do list.push_back(type_name());
  while (accept(Tok::comma));
  return arena_.list(list);
}

// A type from its first line to its `end`. After an error in the first line, the other lines are read all the same, so
// that their errors are reported, too.
TypeDeclaration* Parser::type_declaration() {
  if (!skip_to_line_with({u"type"})) return nullptr;
  TypeDeclaration* t = arena_.make<TypeDeclaration>();
  const uint32_t line = look().line;
  try {
    t->global = accept_word(u"global");
    need_word(u"type");
    t->place = place();
    t->name = need_name(u"the name of the type");
    declaring_ = t->name;
    need_word(u"from");
    t->ancestor = type_name();
    t->enumerated = t->ancestor.name->text == u"enumerated";
    if (accept_word(u"within")) t->within = need_name(u"the name of the object around this one");
    t->autoinstantiate = accept_word(u"autoinstantiate");
    end_statement(u"'within', 'autoinstantiate' or the end of the line");
  } catch (Stop) {
    t->name = nullptr;
    skip_declaration();
  }
  std::vector<Variable> fields;
  std::vector<Property> properties;
  std::vector<Prototype> events;
  std::vector<WrittenEnumItem> items;
  Variable section;
  for (skip_line_ends(); !at(Tok::end) && !at(Tok::kw_end); skip_line_ends()) {
    try {
      type_line(*t, section, fields, properties, events, items);
    } catch (Stop) {
      skip_declaration();
    }
  }
  read_end(u"type", line);
  t->fields = arena_.list(fields);
  t->properties = arena_.list(properties);
  t->events = arena_.list(events);
  t->items = arena_.list(items);
  if (!t->name) return nullptr;
  return t;
}

// One line of a type block: a value of an enumeration, a section such as `private:`, an event, the value of an
// inherited field, or a new field.
void Parser::type_line(TypeDeclaration& type, Variable& section, std::vector<Variable>& fields,
                       std::vector<Property>& properties, std::vector<Prototype>& events,
                       std::vector<WrittenEnumItem>& items) {
  if (type.enumerated) {
    do {
      WrittenEnumItem item{place(), need_name(u"the name of a value"), nullptr};
      if (accept(Tok::equal)) item.value = expression();
      items.push_back(item);
    } while (accept(Tok::comma));
    end_statement(u"'=' or the end of the line");
    return;
  }
  if (at(Tok::name) && look(1).kind == Tok::colon) {
    if (!at_word(u"public") && !at_word(u"private") && !at_word(u"protected"))
      expected(u"public, protected or private before ':'");
    section = {};
    section.access = access_word();
    take();
    return;
  }
  if (at(Tok::kw_event)) {
    events.push_back(event_line());
    end_statement(u"'(' or the end of the line");
    return;
  }
  if (at(Tok::name) && (look(1).kind == Tok::equal || look(1).kind == Tok::dot)) {
    Property p;
    p.place = place();
    std::vector<Name> path{take().name};
    while (accept(Tok::dot)) path.push_back(need_name(u"the name of a field"));
    need(Tok::equal, u"'=' and a value");
    p.value = expression();
    p.path = arena_.list(path);
    // The value of a part, such as category.label, becomes a line of the event `create`, which is put together as text.
    p.source = scanner_.text().substr(p.place.at, look().at - p.place.at);
    properties.push_back(p);
    end_statement(u"the end of the line");
    return;
  }
  Variable v = section;
  while (field_modifier(v)) {}
  if (declared_statement(v)) {
    fields.push_back(v);
    return;
  }
  if (at(Tok::kw_function) || at(Tok::kw_subroutine))
    stop(look().line, u"functions come after their type: 'end type' must come first");
  variable_list(fields, v);
  end_statement(u"',', '=', 'get', 'set' or the end of the line");
}

}  // namespace kx::compiler
