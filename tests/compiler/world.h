// Classes read from sources, as the compiler asks for them: enough of a class system to compile scripts without one.
#pragma once
#include <deque>
#include <map>

#include <chrono>

#include "compiler/emit/emit.h"
#include "tests/compiler/source.h"

namespace kx::compiler {

class World : public Model {
 public:
  NameTable names;
  Arena arena;
  Errors errors;

  // Types that aren't declared here are taken from `library`, which is read first.
  explicit World(std::u16string_view library) { read(library, false); }

  // Compiles all scripts of the sources. The answer is "LINE: TEXT" for each error.
  std::vector<std::string> compile(std::u16string_view text) {
    read(text, true);
    std::vector<std::string> lines;
    std::ranges::stable_sort(errors.items, {}, &Errors::Item::line);
    for (const Errors::Item& e : errors.items) lines.push_back(std::to_string(e.line) + ": " + to_utf8(e.text));
    return lines;
  }

  struct Compiled {
    std::string name;
    std::unique_ptr<Routine> routine;
  };
  std::vector<Compiled> routines;
  ConstPool group;

  Type self() override { return type(self_); }
  Type object() override { return self(); }
  std::optional<Type> find_class(Name n) override {
    Class* c = find(n);
    return c ? std::optional(type(c)) : std::nullopt;
  }
  std::u16string class_name(const Type& t) override {
    static const char* const simple[] = {"nothing",   "integer",   "long",     "real",   "double",    "decimal",
                                         "string",    "boolean",   "any",      "uint",   "ulong",     "blob",
                                         "date",      "time",      "datetime", "cursor", "procedure", "basictype",
                                         "character", "objhandle", "longlong"};
    return t.is_class() ? of(t)->name->text : to_utf16(simple[t.id]);
  }
  uint16_t local_id(const Type& t) override { return t.id; }
  Type ancestor(const Type& t) override { return type(of(t)->ancestor); }
  Type enclosing(const Type& t) override { return type(of(t)->within); }
  bool descends(const Type& t, const Type& from) override {
    for (Class* c = of(t); c; c = c->ancestor)
      if (c == of(from)) return true;
    return false;
  }
  const Constant* find_value(Name n, const Type* wanted) override {
    for (Class& c : classes_)
      if (!wanted || of(*wanted) == &c)
        for (auto& [name, value] : c.values)
          if (name == n) return value;
    return nullptr;
  }
  const Field* find_field(const Type& t, Name n) override {
    for (Class* c = of(t); c; c = c->ancestor)
      for (Field& f : c->fields)
        if (f.name == n) return &f;
    return nullptr;
  }
  std::optional<SharedVariable> find_shared(Name n) override { return variable(shared_, n); }
  std::optional<SharedVariable> find_global(Name n) override { return variable(globals_, n); }
  std::optional<SharedVariable> find_object_variable(Name n) override {
    Class* c = find(n);
    return c && !c->structure && !c->values.size()
               ? std::optional(SharedVariable{uint16_t(c->index), type(c), nullptr, {}})
               : std::nullopt;
  }
  Found find_routine(const Type& t, Name n, std::span<const GivenArgument> given, bool event) override {
    Miss miss = Miss::unknown;
    for (Class* c = of(t); c; c = c->ancestor) {
      const Target* loose = nullptr;
      for (auto& [is_event, target] : c->routines) {
        if (target.name != n || is_event != event) continue;
        int fit = match(target, given, miss);
        if (fit == 2) return {&target};
        if (fit == 1 && !loose) loose = &target;
      }
      if (loose) return {loose};
    }
    return {nullptr, miss};
  }
  Found find_function(Name n, std::span<const GivenArgument> given) override {
    Class* c = find(n);
    if (!c || !c->function) return {};
    return find_routine(type(c), n, given, /*event=*/false);
  }
  Type system_functions() override { return type(find(names.name_of("systemfunctions"))); }
  uint32_t next_identity() override { return ++identity_; }

 private:
  struct Class {
    Name name = nullptr;
    int index = 0;
    Class *ancestor = nullptr, *within = nullptr;
    bool structure = false, enumerated = false, function = false;
    std::deque<Field> fields;
    std::deque<std::pair<bool, Target>> routines;
    std::vector<std::pair<Name, const Constant*>> values;
  };

  Class* of(const Type& t) { return t.is_class() ? &classes_[t.id & 0x3FFF] : nullptr; }
  Type type(const Class* c) {
    if (!c) return {};
    Type t(uint16_t(0x8000 + c->index));
    t.group = 1;
    t.structure = c->structure;
    t.enumerated = c->enumerated;
    return t;
  }
  Class* find(Name n) {
    for (Class& c : classes_)
      if (c.name == n) return &c;
    return nullptr;
  }
  Class& declare(Name n) {
    if (Class* c = find(n)) return *c;
    classes_.push_back({n, int(classes_.size())});
    return classes_.back();
  }
  using Variables = std::vector<std::pair<Name, SharedVariable>>;
  std::optional<SharedVariable> variable(Variables& list, Name n) {
    for (auto& [name, v] : list)
      if (name == n) return v;
    return std::nullopt;
  }

  // 2 exactly, 1 after conversions
  int match(const Target& t, std::span<const GivenArgument> given, Miss& miss) {
    Checker checker(*this, names, arena, errors);
    size_t fixed = t.arguments.size() - t.open_list();
    if (t.open_list() ? given.size() < fixed : given.size() != fixed) {
      miss = Miss::wrong_count;
      return 0;
    }
    int fit = 2;
    for (size_t i = 0; i < fixed; ++i) {
      const Argument& a = t.arguments[i];
      bool same = given[i].type.same(a.type);
      if (a.mode == Parameter::by_reference && !given[i].variable) {
        miss = Miss::not_a_variable;
        return 0;
      }
      if (a.mode == Parameter::by_reference && !same && !a.type.is_any()) {
        miss = Miss::wrong_reference;
        return 0;
      }
      if (!same && !checker.fits(given[i].type, a.type)) {
        miss = Miss::wrong_type;
        return 0;
      }
      if (!same) fit = 1;
    }
    return fit;
  }

  void add_routine(Class& c, const Prototype& p) {
    Checker checker(*this, names, arena, errors);
    std::vector<Argument> arguments;
    for (const Parameter& a : p.parameters)
      arguments.push_back(
          {a.mode == Parameter::open_list ? Type() : checker.declared(a.type, a.bounds), a.mode, a.name});
    Target t{p.name,
             uint16_t(c.routines.size()),
             type(&c),
             p.has_result ? checker.declared(p.result, {}) : Type(),
             arena.list(arguments),
             0,
             uint16_t(type(&c).id)};
    for (auto& [event, old] : c.routines)
      if (event == p.event && old.name == p.name &&
          std::ranges::equal(old.arguments, t.arguments, [](auto& a, auto& b) { return a.type.same(b.type); }))
        return;
    c.routines.push_back({p.event, t});
  }

  void add_fields(Class& c, std::span<Variable> list) {
    Checker checker(*this, names, arena, errors);
    for (const Variable& v : list) {
      Field f;
      f.name = v.name;
      f.slot = uint16_t(c.fields.size());
      f.get = v.get;
      f.set = v.set;
      f.type = v.sql ? Type(type_cursor) : checker.declared(v.type, v.bounds);
      if (v.sql) f.sql = v.sql->declaration;
      if (v.constant && v.value) {
        Expr* e = v.value;
        checker.value_for(e, f.type, u"a constant");
        f.constant = e->constant;
      }
      c.fields.push_back(f);
    }
  }

  // All types first, then members, then scripts.
  void read(std::u16string_view text, bool scripts) {
    auto files = split_bundle_text(text);
    for (int pass = 0; pass < 3; ++pass)
      for (const BundleFile& file : files) read_file(file, pass, scripts);
  }

  void read_file(const BundleFile& file, int pass, bool scripts) {
    Errors ignored;
    for (const SourceBlock& b : scn_source(file.text)) {
      Parser parser(names, pass == 2 ? errors : ignored, arena, file.text.substr(b.start, b.length), b.first_line);
      Class* owner = b.owner.empty() ? nullptr : find(names.name_of(b.owner));
      if (b.kind == SourceKind::type) {
        if (TypeDeclaration* t = parser.type_declaration()) read_type(*t, pass);
      } else if (b.kind == SourceKind::variables && pass == 1) {
        Checker checker(*this, names, arena, errors);
        for (const Variable& v : parser.variables()) {
          Variables& list = b.name == u"global" ? globals_ : shared_;
          list.push_back(
              {v.name, {uint16_t(list.size()), checker.declared(v.type, v.bounds), nullptr, {}, b.name != u"global"}});
        }
      } else if (b.kind == SourceKind::external_prototypes || b.kind == SourceKind::forward_prototypes) {
        if (pass == 1)
          for (const Prototype& p : parser.prototypes(b.kind == SourceKind::external_prototypes))
            add_routine(*owner, p);
      } else if (b.kind == SourceKind::script) {
        Script* s = pass == 2 ? parser.script() : parser.script_header();
        if (s && s->header.global && !owner) {
          owner = &declare(s->header.name);
          owner->function = true;
        }
        if (s && owner && pass == 1 &&
            !(s->header.event && !s->header.has_parameters && find_event(*owner, s->header.name)))
          add_routine(*owner, s->header);
        if (s && owner && pass == 2 && scripts) write(*owner, *s);
      }
    }
  }

  const Target* find_event(Class& c, Name n) {
    for (Class* k = &c; k; k = k->ancestor)
      for (auto& [event, t] : k->routines)
        if (event && t.name == n) return &t;
    return nullptr;
  }

  void read_type(TypeDeclaration& t, int pass) {
    Class& c = declare(t.name);
    if (pass == 0) {
      c.enumerated = t.enumerated;
      int next = 0;
      for (const WrittenEnumItem& item : t.items) {
        Constant value;
        value.type = type(&c);
        value.whole = item.value ? item.value->constant->whole : next;
        ++next;
        c.values.push_back({item.name, arena.make<Constant>(value)});
      }
    } else if (pass == 1) {
      c.ancestor = t.enumerated ? nullptr : find(t.ancestor.name);
      c.structure =
          t.autoinstantiate || (c.ancestor && (c.ancestor->structure || c.ancestor->name->text == u"structure"));
      c.within = t.within ? find(t.within) : nullptr;
      if (c.within) c.within->fields.push_back({t.name, type(&c), uint16_t(c.within->fields.size())});
      add_fields(c, t.fields);
      for (const Prototype& p : t.events) add_routine(c, p);
    }
  }

  void write(Class& c, Script& s) {
    self_ = &c;
    const Target* target = nullptr;
    if (s.header.event) target = find_event(c, s.header.name);
    else
      for (auto& [event, t] : c.routines)
        if (!event && t.name == s.header.name && t.arguments.size() == s.header.parameters.size()) target = &t;
    routines.push_back({to_utf8(c.name->text + u"." + s.header.name->text), std::make_unique<Routine>()});
    CodeWriter(*this, names, arena, errors, *routines.back().routine, group)
        .script(s, target ? target->arguments : std::span<const Argument>(), target ? target->result : Type(),
                s.header.place.line - 1);
  }

  std::deque<Class> classes_;
  Variables shared_, globals_;
  Class* self_ = nullptr;
  uint32_t identity_ = 0;
};

// The routine as text, one instruction a line, with the texts of its constants.
inline std::string listing(const Routine& r) {
  std::string out;
  const auto& code = r.code.code;
  for (size_t at = 0; at < code.size();) {
    const OpcodeInfo& info = *opcode_info(code[at]);
    out += std::to_string(at * 2) + "  " + std::string(info.name.substr(3));
    for (int i = 1; i <= info.operands; ++i) out += " " + std::to_string(code[at + i]);
    if (code[at] == SM_PUSH_CONST_STRING)
      out += "  \"" + to_utf8(r.constants.text(code[at + 1] | uint32_t(code[at + 2]) << 16)) + "\"";
    out += "\n";
    at += 1 + info.operands;
  }
  return out;
}

}  // namespace kx::compiler
