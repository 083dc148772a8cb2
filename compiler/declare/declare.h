// Compiles the pieces of one source text into its group: types, members, the events that the compiler makes itself, and
// the scripts.
#pragma once
#include <memory>

#include "compiler/check/check.h"
#include "compiler/emit/emit.h"
#include "compiler/check/model.h"
#include "compiler/parse/parser.h"
#include "runtime/model/compile.h"

namespace kx::compiler {

class GroupCompiler {
 public:
  // `name` is the object's name, which its file and library entry have, too.
  GroupCompiler(ObThis*, OB_GROUP_DATA&, NameTable&, Errors&, std::u16string_view name, std::u16string_view text,
                std::span<const SourceBlock> blocks);

  // False when the object's own type can't be declared, so that no other file can refer to it.
  bool declare();
  void write_scripts();
  // False when a table of names is full. This becomes the file's only error, since other errors may just follow from
  // it.
  bool check_room();
  const GroupModel& model() const { return model_; }  // tells what was taken from other groups

 private:
  // A block of the source text, and what was read and declared from it.
  struct Piece {
    const SourceBlock* block;
    TypeDeclaration* type = nullptr;
    Script* script = nullptr;       // only its header: write_script reads the rest
    ClassPlace place;               // the declared class, or the one that a script belongs to
    uint16_t prototype = no_entry;  // of a script: its function or event in the class
  };

  Parser parser(const SourceBlock&, Arena&);
  std::u16string_view text_of(const SourceBlock& b) const { return text_.substr(b.start, b.length); }

  // types.cpp
  void declare_types();
  void declare_type(Piece&);
  void declare_enumeration(Piece&);
  std::optional<int16_t> enumerated_number(const WrittenEnumItem&);
  void declare_global(const ClassPlace&);
  void declare_global_variable(const ClassPlace&);
  void declare_function_class(Piece&);  // a global function has a class of its own
  void complete(const ClassPlace&);     // makes its table of functions and its first values
  void fill_group_record();

  // members.cpp
  void declare_members(Piece&);
  void declare_variables(const SourceBlock&);
  void declare_field(const ClassPlace&, Variable&);
  bool describe(Variable&, FieldDeclaration&, std::optional<OBDATA>& value);
  void set_property(const ClassPlace&, Property&);
  void declare_event(const ClassPlace&, const Prototype&);
  void declare_external(const ClassPlace&, const Prototype&);
  void declare_forward(const ClassPlace&, const Prototype&);
  void declare_script(Piece&);
  uint16_t declare_event_script(const ClassPlace&, const Prototype&);
  PrototypeDeclaration prototype(const Prototype&);
  std::optional<OBDATA> first_value(Expr& value, const Type&);
  OBDATA first_value(const Constant&);
  uint16_t find_event(const ClassPlace&, std::u16string_view name);

  // creation.cpp: the events `create` and `destroy` are made by the compiler. It puts their scripts together as text.
  struct Made {
    ClassPlace place;
    uint16_t prototype;
    std::u16string text;
  };
  void declare_creation(const ClassPlace&);
  std::u16string creation_text(const ClassPlace&);
  std::u16string destruction_text(const ClassPlace&);
  std::u16string inner_objects(const ClassPlace&);
  std::u16string window_menu(const ClassPlace&);
  std::u16string values_of_parts(const ClassPlace&);
  void write_made(const ClassPlace&, std::u16string_view text, uint32_t line, Routine&, Errors&);
  std::u16string graph_parts(const ClassPlace&, std::u16string_view path);
  std::u16string application_text();
  void add_made_event(const ClassPlace&, std::u16string_view name, std::u16string text);
  void write_made_events();
  bool inherits_script(const ClassPlace&, std::u16string_view event);
  bool is_a(const ClassPlace&, std::u16string_view system_class);

  // scripts.cpp
  void check_structure(const Piece&);
  // Whether an object of `outer` contains an object of `wanted`.
  bool contains(const Type& outer, const Type& wanted, std::vector<Type>& seen);
  void write_script(Piece&);
  void check_header(const Piece&, const Prototype&, const Target&);
  void warn_of_new_parameters(const Piece&, const Prototype& header, std::span<const GivenArgument> own);

  ObThis* s_;
  OB_GROUP_DATA& group_;
  NameTable& names_;
  Errors& errors_;
  std::u16string name_;
  std::u16string_view text_;
  std::span<const SourceBlock> blocks_;
  Arena arena_;
  GroupModel model_;
  Checker check_;
  std::vector<Piece> pieces_;
  std::vector<std::pair<ClassPlace, Property*>> parts_;  // first values for fields of parts, such as category.label
  std::vector<Made> made_;
};

}  // namespace kx::compiler
