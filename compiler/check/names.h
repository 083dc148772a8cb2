// What names mean: variables, fields, functions and types, and the questions about them that the class system answers.
//
// Each group has numbers of its own for the classes that it mentions.
#pragma once
#include <optional>
#include <string>

#include "compiler/parse/syntax.h"
#include "runtime/model/group.h"

namespace kx::compiler {

// A field as the script being compiled sees it.
struct Field {
  Name name = nullptr;
  Type type;
  uint16_t slot = 0;
  // The class in which the field was looked for, by the class's number in the group being compiled.
  uint16_t asked_class = no_class;
  uint32_t shape = 0;                  // a hash of its type, which tells the machine whether the type has changed
  const Constant* constant = nullptr;  // the value of a constant, which has no slot
  Name get = nullptr;                  // of a property: the functions that read and set it
  Name set = nullptr;
  Name get_item = nullptr;  // of a property that is an array: these answer without making the whole array
  Name upper_bound = nullptr;
  Name lower_bound = nullptr;
  bool readable = true;     // whether the script being compiled may read it
  bool writable = true;     // whether the script may set it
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
  Type owner;   // the class that implements it; for a dynamic call, the object's class
  Type result;  // void: none
  std::span<const Argument> arguments;
  // A global, external or built-in function belongs to no object, so the call names it by these numbers.
  uint16_t reference = 0;           // the calling class's own symbol for the function; 0 for a built-in function
  uint16_t reference_class = 0;     // the number of the function's class in the group being compiled
  std::u16string_view signature;    // finds it again when its class has changed
  uint16_t asked_class = no_class;  // see Field::asked_class

  // Whether the parameters end with `...`, which takes any number of further arguments.
  bool open_list() const { return !arguments.empty() && arguments.back().mode == Parameter::open_list; }
  // The parameter for an argument, counted from 0. Null for arguments that `...` takes.
  const Argument* argument(size_t i) const {
    if (i >= arguments.size() || arguments[i].mode == Parameter::open_list) return nullptr;
    return &arguments[i];
  }
};

// Why a call finds no function or event. The numbers are the same as in CallMatch, which the search in the class system
// answers.
enum class Miss : uint8_t {
  none = 0,
  unknown = 1,  // there is nothing of that name
  wrong_count = 2,
  wrong_type = 3,
  not_accessible = 4,      // private or protected
  not_a_variable = 5,      // given to a ref parameter
  not_loaded = 6,          // the function's library can't be read
  wrong_reference = 7,     // a variable of another type, given to a ref parameter
  conflict = 8,            // the function differs from the inherited one in its result or in ref and readonly
  narrower_reference = 9,  // a variable of an ancestor's class, given to a ref parameter
  ambiguous = 10,          // several functions fit equally well
  hidden = 11              // a global function, by an external one of the application
};

// The result of a search for a function or event. Without a target, `miss` says why.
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
  uint16_t index = 0;  // if `own`, in the file's table of variables; else in its table of global symbols
  Type type;
  const Constant* constant = nullptr;
  std::u16string_view sql;  // a cursor's or procedure's declaration
  bool own = false;         // declared in this file
};

// The class system as the script being compiled sees it. A Type names a class by the group that declares it. `event`
// asks for events instead of functions.
class Model {
 public:
  virtual ~Model() = default;

  virtual Type self() = 0;                           // the class whose script is compiled
  virtual Type object() = 0;                         // the class of `this`: self(), or void in a global function
  virtual std::optional<Type> find_class(Name) = 0;  // classes, structures and enumerations
  virtual std::u16string class_name(const Type&) = 0;
  virtual uint16_t local_id(const Type&) = 0;                     // the class's number in the group being compiled
  virtual Type ancestor(const Type&) = 0;                         // void above the topmost class
  virtual Type enclosing(const Type&) = 0;                        // the class around it, or void
  virtual bool descends(const Type& type, const Type& from) = 0;  // or is the same
  virtual const Constant* find_value(Name, const Type* of) = 0;   // an enumerated value; `of` may be null

  virtual const Field* find_field(const Type&, Name) = 0;  // own and inherited fields; or null
  // The types of a structure's fields, in the order in which a list such as {1, "a"} gives their values.
  virtual std::vector<Type> structure_fields(const Type&) { return {}; }
  virtual std::optional<SharedVariable> find_shared(Name) = 0;
  virtual std::optional<SharedVariable> find_global(Name) = 0;
  // A file with an object also has a global variable for this object, with the name of the class.
  virtual std::optional<SharedVariable> find_object_variable(Name) = 0;
  virtual Found find_routine(const Type&, Name, std::span<const GivenArgument>, bool event = false) = 0;
  // Also finds private functions, which run when somebody else uses a property.
  virtual Found find_ignoring_access(const Type& type, Name name, std::span<const GivenArgument> given) {
    return find_routine(type, name, given);
  }
  // All functions or events of that name, so that an error can tell what would have fitted.
  virtual std::vector<const Target*> routines_named(const Type&, Name, bool /*event*/) { return {}; }
  // An object of the file that has a script of this name, and lies within the given object or within one of the objects
  // around it; or void. An error can then tell where the script is.
  virtual Type inner_with(const Type&, Name, bool /*event*/) { return type_void; }
  // Looks among the application's external functions, then among global functions.
  virtual Found find_function(Name, std::span<const GivenArgument>) = 0;
  virtual Type system_functions() = 0;   // the class of the built-in functions
  virtual uint32_t next_identity() = 0;  // for each cursor and procedure that is declared
};

// What a name or call was found to mean. Instructions are chosen from tables in the order of the first four kinds.
struct Binding {
  enum Kind : uint8_t {
    local,      // a variable of the script; `index` is its number there
    reference,  // a parameter passed by reference; `index` is its number among the script's variables
    shared,     // a variable of the file; `index` is its number there
    global,     // a global variable of another file; `index` is its number among the file's global symbols
    // A field of the object in front of the dot; without a dot, of the object `depth` levels around this one.
    member,
    method,          // a function or event of an object, found like a member
    class_function,  // a global, external or built-in function
    in_line,         // a built-in function that is one instruction; `index` is for in_line_function
    outside_member   // a member that no class declares: an extobject, such as an oleobject, looks it up itself
  };
  Kind kind = local;
  uint16_t index = 0;
  uint16_t depth = 0;
  const Field* field = nullptr;
  const Target* target = nullptr;
};

// Whether the expression names a member that only its object knows.
inline bool is_outside_member(const Expr& e) { return e.binding && e.binding->kind == Binding::outside_member; }

// The property that an expression names. A property is a field that is read and set by functions. Null for everything
// else, even for an item of a property.
inline const Field* property_of(const Expr& e) {
  if (e.kind == Expr::index || !e.binding || e.binding->kind != Binding::member) return nullptr;
  const Field* field = e.binding->field;
  const bool has_functions = field->get || field->set;
  return has_functions ? field : nullptr;
}

// The array or structure of which the expression names an item or field. Null for any other expression.
inline Expr* container_of(const Expr& e) {
  if (e.kind == Expr::index) return e.left;
  const bool part_of_structure = e.kind == Expr::member && e.left->type.structure;
  return part_of_structure ? e.left : nullptr;
}

}  // namespace kx::compiler
