// What names mean: variables, fields, functions and types, and the questions about them that the class system answers.
#pragma once
#include <optional>
#include <string>

#include "compiler/parse/syntax.h"
#include "runtime/h/group.h"

namespace kx::compiler {

// A field as the script being compiled sees it.
struct Field {
  Name name = nullptr;
  Type type;
  uint16_t slot = 0;
  uint16_t asked_class = no_class;     // the class in which it was sought, as the group being compiled names it
  uint32_t shape = 0;                  // see ob_shape_of
  const Constant* constant = nullptr;  // of a constant: it has no slot
  Name get = nullptr;                  // of a property: the functions that run for it
  Name set = nullptr;
  Name get_item = nullptr;  // of an array: these needn't make all of it
  Name upper_bound = nullptr;
  Name lower_bound = nullptr;
  bool readable = true;  // from the script being compiled
  bool writable = true;
  bool notifies = false;    // a live object wants to know when it changes
  std::u16string_view sql;  // a cursor's or procedure's declaration
};

// A parameter of something that can be called.
struct Argument {
  Type type;
  Parameter::Mode mode = Parameter::by_value;
  Name name = nullptr;  // as declared
};

// A function or event that can be called.
struct Target {
  Name name = nullptr;
  uint16_t slot = 0;
  Type owner;   // the class that was asked for it
  Type result;  // void: none
  std::span<const Argument> arguments;
  // Of global functions and the application's external ones: how a class call names them.
  uint16_t reference = 0;
  uint16_t reference_class = 0;
  std::u16string_view signature;    // by which it is found again when its class has changed
  uint16_t asked_class = no_class;  // of a function of an object, as for a field

  bool open_list() const { return !arguments.empty() && arguments.back().mode == Parameter::open_list; }
  // Null for what an open list takes, whose arguments have no declaration of their own.
  const Argument* argument(size_t i) const {
    if (i >= arguments.size() || arguments[i].mode == Parameter::open_list) return nullptr;
    return &arguments[i];
  }
};

// Why a call finds nothing. The numbers are those of the class system's search.
// clang-format off
enum class Miss : uint8_t {
  none = 0, unknown = 1, wrong_count = 2, wrong_type = 3, not_accessible = 4, not_a_variable = 5, not_loaded = 6,
  wrong_reference = 7, conflict = 8, narrower_reference = 9, ambiguous = 10
};
// clang-format on

// What a search for a function or event has come to. Without a target, `miss` says why.
struct Found {
  const Target* target = nullptr;
  Miss miss = Miss::unknown;
};

// An argument of a call, as far as the search for a function looks at it.
struct GivenArgument {
  Type type;
  bool variable = false;  // can be passed by reference
};

// A shared or global variable.
struct SharedVariable {
  uint16_t index = 0;  // in the file's own table, else of its global symbol record
  Type type;
  const Constant* constant = nullptr;
  std::u16string_view sql;  // a cursor's or procedure's declaration
  bool own = false;         // declared in this file
};

// The class system as the script being compiled sees it. Classes are named by the group that declares them.
class Model {
 public:
  virtual ~Model() = default;

  virtual Type self() = 0;                           // the class whose script is compiled
  virtual Type object() = 0;                         // the same, or void for a global function
  virtual std::optional<Type> find_class(Name) = 0;  // classes, structures and enumerations
  virtual std::u16string class_name(const Type&) = 0;
  virtual uint16_t local_id(const Type&) = 0;                     // as the group being compiled mentions it
  virtual Type ancestor(const Type&) = 0;                         // void above the topmost class
  virtual Type enclosing(const Type&) = 0;                        // the class around it, or void
  virtual bool descends(const Type& type, const Type& from) = 0;  // or is the same
  virtual const Constant* find_value(Name, const Type* of) = 0;   // an enumerated value; `of` may be null

  virtual const Field* find_field(const Type&, Name) = 0;                 // inherited ones too
  virtual std::vector<Type> structure_fields(const Type&) { return {}; }  // in the order in which a list fills them
  virtual std::optional<SharedVariable> find_shared(Name) = 0;
  // A global variable; with `object`, one named like its class.
  virtual std::optional<SharedVariable> find_global(Name, bool object) = 0;
  virtual Found find_routine(const Type&, Name, bool event, std::span<const GivenArgument>) = 0;
  // The function behind a property; whoever may use the property may call it.
  virtual Found find_accessor(const Type& type, Name name, std::span<const GivenArgument> given) {
    return find_routine(type, name, false, given);
  }
  // All of that name, to tell what would have fitted.
  virtual std::vector<const Target*> routines_named(const Type&, Name, bool /*event*/) { return {}; }
  // An object of the file within that one, or within one around it, whose own script has the name; or void.
  virtual Type inner_with(const Type&, Name, bool /*event*/) { return type_void; }
  // The application's external functions, then global ones.
  virtual Found find_function(Name, std::span<const GivenArgument>) = 0;
  virtual Type system_functions() = 0;   // the class of the built-in functions
  virtual uint32_t next_identity() = 0;  // for each cursor and procedure that is declared
};

// What a name or call was found to mean.
struct Binding {
  enum Kind : uint8_t {
    local,           // index: of the variable in the script
    reference,       // the same, a parameter passed by reference
    shared,          // index: in the file's variables
    global,          // index: of the global symbol
    member,          // a field of the object `depth` levels around this one; of left, for a member
    method,          // of the object `depth` levels around this one; of left, for a member
    class_function,  // global, external or built-in
    in_line,         // built-in, one instruction
    outside_member   // of an object whose members only it knows
  };
  Kind kind = local;
  uint16_t index = 0;
  uint16_t depth = 0;
  const Field* field = nullptr;
  const Target* target = nullptr;
};

// Whether the expression names a member of an object whose members only that object knows.
inline bool is_outside_member(const Expr& e) { return e.binding && e.binding->kind == Binding::outside_member; }

// The field that an expression names, if functions stand for it.
inline const Field* property_of(const Expr& e) {
  if (e.kind == Expr::index || !e.binding || e.binding->kind != Binding::member) return nullptr;
  const Field* field = e.binding->field;
  const bool has_functions = field->get || field->set;
  return has_functions ? field : nullptr;
}

// The array or structure that holds this item or field in itself; null for what stands alone.
inline const Expr* container_of(const Expr& e) {
  if (e.kind == Expr::index) return e.left;
  const bool part_of_structure = e.kind == Expr::member && e.left->type.structure;
  return part_of_structure ? e.left : nullptr;
}

}  // namespace kx::compiler
