// Declaring classes and finding what they have: types, fields, functions, events, enumerations, variables.
//
// Everything is declared in a group in memory, before other sessions see it. A declaration stands in its class record
// at once; ob_type_process_protos then gives the class its table of slots, and ob_build_instance_image the first values
// of its fields. Whoever declares something again changes it, and it keeps its number.
//
// A class has a number of its own in every group that mentions it. What a group's references stand for is found by
// name, once, and kept in the session's own record of the group.
#pragma once
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/classes/groups.h"
#include "runtime/model/object.h"

namespace kx {

// ---- Finding classes (find.cpp)

// A class or enumeration in the group that declares it; empty when there is none.
struct ClassPlace {
  OB_GROUP_DATA* group = nullptr;
  OB_CLASS_ENTRY* entry = nullptr;

  explicit operator bool() const { return entry; }
  bool operator==(const ClassPlace&) const = default;
  uint16_t id() const { return entry ? entry->descriptor.id : no_class; }
  OB_CLASS_HNDL handle() const { return class_handle(group ? group->id : no_group, id()); }
  std::u16string_view name() const { return entry ? type_name(*group, *entry) : std::u16string_view(); }
  OB_TYPE_DESCRIPT::Kind kind() const { return entry ? entry->descriptor.kind() : OB_TYPE_DESCRIPT::indirect; }
  bool is_object() const { return kind() == OB_TYPE_DESCRIPT::a_class; }
  bool is_enum() const { return kind() == OB_TYPE_DESCRIPT::an_enum; }
  bool is_system() const { return class_kind(id()) == ClassKind::system; }
};

ClassPlace class_place(ObThis*, OB_CLASS_HNDL);
ClassPlace class_place(ObThis*, OB_GROUP_DATA* group, uint16_t id);  // as the group mentions it
ClassPlace class_place(ObThis*, std::u16string_view name);           // along the library list
// The class that the name stands for in sources of the group: its own, else a built-in one, else one along the library
// list.
ClassPlace class_place(ObThis*, OB_GROUP_DATA&, std::u16string_view name);
// A simple type's code, a class along the library list, or no_class.
OB_CLASS_HNDL ob_get_class_from_name(ObThis*, std::u16string_view name);
// `group` mentions a class under `id`. This replaces them by the group that declares the class, and its id there. False
// when the class can't be found; then both are empty.
bool ob_class_indirect(ObThis*, OB_GROUP_DATA*& group, uint16_t& id);
std::u16string_view ob_class_name(ObThis*, OB_CLASS_HNDL);
// The group's own or external class of that name, or no_class.
uint16_t ob_type_reference(const OB_GROUP_DATA&, std::u16string_view name);

ClassPlace ob_get_parent_class(ObThis*, const ClassPlace&);           // its ancestor
ClassPlace ob_get_within_class(ObThis*, const ClassPlace&);           // the class around it
ClassPlace ob_get_primary_class(ObThis*, const ClassPlace&);          // the one that the file is named after
ClassPlace ob_get_ancestor_system_class(ObThis*, const ClassPlace&);  // the first built-in one, itself included
bool ob_is_an_ancestor(ObThis*, const ClassPlace& type, const ClassPlace& ancestor);  // or the same class
// The nearest class from `a` upwards from which `b` descends; a class doesn't descend from itself.
ClassPlace ob_find_common_ancestor(ObThis*, const ClassPlace& a, const ClassPlace& b);
// The class of an inner object by its name, as CREATE finds it: one within this class or its ancestors, else one of
// their files.
ClassPlace ob_type_reference_inherited(ObThis*, const ClassPlace&, std::u16string_view name);
// The group's classes that are the given one or descend from it, in order of declaration.
std::vector<ClassPlace> ob_get_classes_within_group(ObThis*, OB_GROUP_DATA&, const ClassPlace& ancestor);
bool ob_is_class_inherited(ObThis*, const ClassPlace&);  // from a class that isn't built in
// Whether an ancestor is another version than the class was compiled with.
bool ob_is_ancestor_group_newer(ObThis*, const ClassPlace&);

// ---- What a group calls the classes of others (find.cpp). An id from 0x8000, or no_class when there is no such class.

// Finds the class as sources name it, and adds a reference to it if the group has none.
uint16_t ob_get_local_class(ObThis*, OB_GROUP_DATA&, std::u16string_view name,
                            GlobalSymbol::Level = GlobalSymbol::used);
uint16_t ob_get_local_class(ObThis*, OB_GROUP_DATA&, const ClassPlace&, GlobalSymbol::Level = GlobalSymbol::used);
uint16_t ob_resolve_type_name(ObThis*, OB_GROUP_DATA&, std::u16string_view name);  // simple types, too
uint16_t ob_add_external_class_ref(ObThis*, OB_GROUP_DATA&, std::u16string_view name, OB_CLASS_HNDL target,
                                   GlobalSymbol::Level);
// OUTER`INNER: a class within a class of another file.
std::u16string ob_build_qual_sec_class_name(std::u16string_view outer, std::u16string_view inner);
uint16_t ob_decl_indirect_sec_class(ObThis*, OB_GROUP_DATA&, std::u16string_view outer, std::u16string_view inner);

// ---- Who may use a member (find.cpp)

// The relation of the class whose script uses a member to the class that has it. `open`: every member can be
// used, as when no script asks.
enum class MemberAccess : uint8_t { open, own, descendant, stranger };
enum AccessCode : uint8_t { access_public, access_private, access_protected, access_system };
MemberAccess ob_get_proto_access_type(ObThis*, const ClassPlace& type, const ClassPlace& user);
// `inherited`: the member belongs to an ancestor of that class. `from_system`: the class that uses the member is built
// in.
bool ob_is_class_member_accessable(int access, MemberAccess, bool inherited, bool from_system = false);

// ---- Declaring types (declare_types.cpp). The answer is the class id, or no_class when the directory is full.

uint16_t ob_type_declare(ObThis*, OB_GROUP_DATA&, std::u16string_view name, OB_TYPE_DESCRIPT::Kind,
                         uint16_t ancestor = no_class, uint16_t enclosing = no_class, bool autoinstantiate = false);
// Declares an object class with all that comes with it: the slots of its ancestor, its own versions of the classes
// within the ancestor, and the field that holds it in the class around it.
uint16_t ob_class_declare(ObThis*, OB_GROUP_DATA&, std::u16string_view name, uint16_t ancestor,
                          uint16_t enclosing = no_class, bool autoinstantiate = false);

// Values without a number get their place in the list, counted from 0. False when a name is taken by another type.
struct EnumItem {
  std::u16string_view name;
  std::optional<int16_t> value;
};
bool ob_enum_decl_process(OB_GROUP_DATA&, uint16_t id, std::span<const EnumItem>);

struct EnumReference {
  uint16_t group = no_group;
  uint16_t type = no_class;
  int16_t value = 0;
};
// Finds a value by its name alone: one of the group, else one of the built-in types.
std::optional<EnumReference> ob_enum_reference(ObThis*, const OB_GROUP_DATA&, std::u16string_view name);
std::u16string_view ob_get_enum_value_name(ObThis*, OB_CLASS_HNDL type, int16_t value);
struct EnumValueInfo {
  std::u16string_view name;
  int16_t value;
};
std::vector<EnumValueInfo> ob_get_enum_info(ObThis*, OB_CLASS_HNDL type);  // by name
bool ob_is_type_enum(ObThis*, OB_CLASS_HNDL type);

// ---- Fields (fields.cpp)

enum FieldAttribute : uint16_t {
  field_indirect = 0x02,  // read and written through functions
  field_constant = 0x04,
  field_redeclared = 0x08,  // gives an inherited field another first value
  field_no_slot = field_indirect | field_constant | field_redeclared
};
constexpr uint16_t flag_variable = 0x0200;  // of a field or variable: declared as such, not made for an inner object
constexpr uint16_t access_shift = 14;       // of a field's flags

struct FieldDeclaration {  // also of a group's variable
  std::u16string_view name;
  uint16_t type = type_void;               // as the group names it
  std::optional<ArrayBounds> bounds = {};  // of an array
  uint8_t access = access_public;
  uint8_t read = access_public;
  uint8_t write = access_public;
  bool constant = false;
  bool variable = true;  // false: it holds an inner object
  int places = -1;       // decimal(2)
  uint32_t length = 0;   // blob(16)
};
// The field's number in the class's own table; no_entry when the name is taken, also by an inherited field of another
// type.
uint16_t ob_type_field_decl(ObThis*, const ClassPlace&, const FieldDeclaration&);
// Declares an inherited field again, so that it can have another first value. Answers the number for the next function,
// which sets that value. no_entry: there is no such field.
uint16_t redeclared_field(ObThis*, const ClassPlace&, std::u16string_view name);
// Takes a live value of the field's type; the caller keeps it. False when the group's constants are full.
bool ob_set_field_init_value(const ClassPlace&, uint16_t field, const OBDATA& value);

// A function through which scripts reach an indirect field.
struct FieldFunction {
  enum Kind : uint16_t { get, set, get_item, set_item, upper_bound = 5, lower_bound, unused };
  std::u16string_view name;
  uint16_t arguments = 0;
  Kind kind = get;
};
bool ob_field_decl_indattr_funcs(const ClassPlace&, uint16_t field, std::span<const FieldFunction>);
std::vector<FieldFunction> ob_field_get_indattr_funcs(const OB_GROUP_DATA&, const OB_CLASS_ENTRY&, uint16_t field);

struct FieldPlace {
  enum Status : uint8_t { found, unknown, not_accessible };
  Status status = unknown;
  uint16_t slot = no_entry;                    // in the object; of constants and indirect fields: none
  uint16_t index = no_entry;                   // in the table of the class that declares it
  ClassPlace owner;                            // the class that declares it
  const LookupEntry* entry = nullptr;          // in that class
  OB_CLASS_HNDL type = 0;                      // for an inner object, the version that the searched class has of it
  MemberAccess relation = MemberAccess::open;  // the relation of the user to the class
  bool inherited = false;

  explicit operator bool() const { return status == found; }
  bool is_array() const { return entry->node.is_array(); }
  int read_access() const { return entry->attributes >> 4 & 3; }
  int write_access() const { return entry->attributes >> 6 & 3; }
};
// Searches the class and its ancestors. `user` is the class whose script asks; without one everything is accessible.
FieldPlace ob_type_field_ref(ObThis*, const ClassPlace&, std::u16string_view name, const ClassPlace& user = {});
// Searches only the class's own table.
FieldPlace ob_type_field_search(ObThis*, const ClassPlace&, std::u16string_view name);

// All fields, inherited ones first.
struct FieldInfo {
  std::u16string_view name;
  ClassPlace owner;                    // the class that declares it
  const LookupEntry* entry = nullptr;  // in that class
  ClassPlace value_owner;              // whose first value it has: the last class that declared it again
  const LookupEntry* value = nullptr;  // in that class
  OB_CLASS_HNDL type = 0;
  std::optional<ArrayBounds> bounds;  // of an array
  uint16_t slot = no_entry;

  int access() const { return entry->node.flags >> access_shift; }
  bool constant() const { return entry->attributes & field_constant; }
  bool indirect() const { return entry->attributes & field_indirect; }
};
std::vector<FieldInfo> ob_get_type_field_info(ObThis*, const ClassPlace&);
std::vector<FieldInfo> fields_with_slots(ObThis*, const ClassPlace&);  // those that objects have

// The first values of all fields, inherited ones first, as live values that objects copy bit by bit; what they point to
// belongs to the group. Declares what the group needs to name the types of inherited fields.
bool ob_build_instance_image(ObThis*, OB_GROUP_DATA&, uint16_t id);
// Whether the live object behind an instance must hear of an assignment to this field.
bool ob_field_requires_update_notification(ObThis*, const ClassPlace&, uint16_t slot);

// ---- Objects (find.cpp)

ClassPlace ob_get_obinst_class_hndl(const OB_OBJECT_BASE*);  // none: null, or it lives elsewhere
// New objects of built-in classes; null after an error. A child is stored in a field of its parent.
OB_OBJECT_BASE* ob_instantiate_system_object(ObThis*, uint16_t system_class);
OB_OBJECT_BASE* ob_instantiate_child_object(ObThis*, OB_OBJECT_BASE* parent, uint16_t system_class, uint32_t field);

// ---- Functions and events (prototypes.cpp)

struct ParameterDeclaration {
  std::u16string_view name;
  uint16_t type = type_void;  // as the group names it
  Parameter::Mode mode = Parameter::by_value;
  std::optional<ArrayBounds> bounds = {};  // of an array
  uint8_t places = any_places;             // to which a decimal is rounded
};

struct PrototypeDeclaration {
  std::u16string_view name;  // an event's without "+"
  bool event = false;
  uint16_t return_type = type_void;
  uint8_t return_places = any_places;  // as of a parameter
  std::vector<ParameterDeclaration> parameters = {};
  OB_PROTOTYPE::Kind kind = OB_PROTOTYPE::script;
  uint8_t access = access_public;
  std::u16string_view library = {};       // of functions in other libraries
  std::u16string_view alias = {};         // their names there
  uint16_t system_id = 0;                 // of system functions
  uint16_t event_id = no_entry;           // the system event that runs it
  std::vector<uint16_t> exceptions = {};  // classes named after `throws`
  bool local = true;                      // false: it has to override a routine, or the compiler reports it
  bool obsolete = false;                  // built-in, and there is a newer one
};

// The prototype's number; that of an equal one if the class has it. no_entry when there is no room.
uint16_t ob_type_proto_decl(ObThis*, const ClassPlace&, const PrototypeDeclaration&);
// Declares an event. If the source gives no list of parameters (`has_parameters`), the event gets those of its system
// event or, if an ancestor has the event, those that it has there. no_entry for a system event that doesn't exist.
uint16_t ob_new_event(ObThis*, const ClassPlace&, PrototypeDeclaration, std::u16string_view system_event = {},
                      bool has_parameters = false);
// The script of a prototype, to be filled in; it stays there until the next one is declared. Declare all of them before
// the slots are made: a slot names its script.
Routine* ob_rout_declare(const ClassPlace&, uint16_t prototype);
// To call a function of another group, a class needs a symbol for it in its own table. Answers that symbol's number,
// and makes the symbol if there is none. `reference` is the number of the function among the global symbols of the
// class's group, and `signature` is the one that the function has now.
uint16_t declare_outside_routine(OB_CLASS_ENTRY&, std::u16string_view name, uint16_t reference,
                                 std::u16string_view signature = {});
// Each class has an event `create` and an event `destroy`, which also run those of its ancestor. Only one of these
// classes may run the scripts of `constructor` and `destructor`: the one whose events have this mark at their symbols.
constexpr uint16_t symbol_runs_life_event = 1;
// Counts what was declared and makes the table of slots.
bool ob_type_process_protos(ObThis*, const ClassPlace&);

// Only makes the table of slots.
bool ob_build_proto_vtable(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);
// Whether the compiler warns of a script that was to override a routine, if no ancestor has that routine. The variable
// KX_WARNING_FOR_NODECLARATION of the environment can turn that off.
bool warns_of_undeclared();

// ---- Completing a group that was read, before other sessions see it; ancestors first

// Whether its values, variables and types are what their declarations say.
bool check_group(const OB_GROUP_DATA&, bool built_in);
// Compares the first values and slots that were stored for a class with its fields and its complete ancestor.
enum class StoredTables { usable, of_other_ancestor, damaged };
StoredTables check_stored_tables(ObThis*, const ClassPlace&, const ClassPlace& ancestor);
bool ob_build_class_vtab(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);  // slots: the ancestor's, then the stored ones
void load_instance_image(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);  // constants become live values
std::unique_ptr<OB_RUNTIME_CLASS> ob_new_runtime_class(ObThis*, OB_GROUP_DATA&, OB_CLASS_ENTRY&);

// ---- Finding functions and events (lookups.cpp)

struct PrototypePlace {
  ClassPlace owner;  // the class that implements it
  const OB_PROTOTYPE* prototype = nullptr;
  uint16_t index = no_entry;  // in that class
  uint16_t slot = no_entry;

  explicit operator bool() const { return prototype; }
};
PrototypePlace ob_type_vtable_module_srch(ObThis*, const ClassPlace&, uint16_t slot);  // who implements the slot
PrototypePlace ob_get_prototype(ObThis*, const ClassPlace&, uint16_t slot);            // who declared it first
// The event with its first declaration; the search starts at the topmost ancestor.
PrototypePlace ob_find_first_event(ObThis*, const ClassPlace&, std::u16string_view name);
// The nearest class that has the event, and the system event that runs it.
PrototypePlace ob_get_event_token_id(ObThis*, const ClassPlace&, std::u16string_view name);
uint16_t ob_get_event_id_from_token(const OB_CLASS_ENTRY&, uint16_t system_event);  // a slot, or no_entry
uint16_t ob_get_routid_from_vtable_id(const OB_CLASS_ENTRY&, uint16_t slot);        // no_entry: nothing to run
// Whether the slot runs a script: the class's own, or an ancestor's too.
bool ob_does_event_script_exist(ObThis*, const ClassPlace&, uint16_t slot, bool inherited = true);

enum class RoutineFilter : uint8_t { functions, events, both };
// The functions or events that classes declare, in order of declaration, the ancestors' first.
std::vector<PrototypePlace> ob_get_type_proto_names(ObThis*, const ClassPlace&, RoutineFilter, bool ancestors = true);

// All functions or events of that name which the class has, in the order of their slots.
std::vector<PrototypePlace> ob_lookup_routine_by_name(ObThis*, const ClassPlace&, std::u16string_view name,
                                                      RoutineFilter);
// Finds a method by its name alone: call_overloaded when there are several, call_no_routine when there is none.
int32_t ob_find_method_by_name(ObThis*, const ClassPlace&, std::u16string_view name, bool public_only, PrototypePlace&);
// Finds a method by its name and the text of its signature; an empty signature takes any.
PrototypePlace ob_find_method_by_signature(ObThis*, const ClassPlace&, std::u16string_view name,
                                           std::u16string_view signature, bool public_only);

// ---- Choosing among functions of one name by the types of the arguments (overloads.cpp)

struct CallArgument {
  uint16_t type = type_void;
  uint16_t group = no_group;  // of a class id from 0x8000
  bool is_array = false;
  bool assignable = false;                  // a variable, which can be passed by reference
  std::span<const ArrayBound> bounds = {};  // of a bounded array
  uint32_t items = 0;                       // an array that can grow also goes where bounds allow just these
};

// clang-format off
enum class CallMatch : uint8_t {
  found = 0, unknown = 1, wrong_count = 2, wrong_type = 3, not_accessible = 4, not_a_variable = 5, not_loaded = 6,
  wrong_reference = 7, conflict = 8, narrower_reference = 9, ambiguous = 10
};
// clang-format on

// Without a match `result` says why. `exact_bounds`: an array passed by reference must have the declared bounds, not
// only as many items.
PrototypePlace ob_type_proto_search(ObThis*, const ClassPlace&, std::u16string_view name, bool event, MemberAccess,
                                    std::span<const CallArgument>, CallMatch& result, bool exact_bounds = false);
// The same, but if an ancestor has a function that differs only in its result or in how arguments are passed, `result`
// is `conflict`.
PrototypePlace ob_type_proto_ref(ObThis*, const ClassPlace&, std::u16string_view name, bool event, MemberAccess,
                                 std::span<const CallArgument>, CallMatch& result, bool exact_bounds = false);
// A function called without an object: an external one of the application, a global one, a built-in one.
PrototypePlace ob_func_search(ObThis*, std::u16string_view name, std::span<const CallArgument>, CallMatch& result);

// ---- Variables of groups, and what code refers to in other groups (variables.cpp; declaring is in fields.cpp)

// The variable's number; no_entry when the name is taken. A global one needs a global symbol, too.
uint16_t ob_global_var_declare(ObThis*, OB_GROUP_DATA&, const FieldDeclaration&);
bool ob_global_set_var(OB_GROUP_DATA&, uint16_t index, const OBDATA& first_value);

// The variable behind a global symbol of the group, in the group that declares it; null after an error.
OBDATA* ob_global_indirect(ObThis*, OB_GROUP_DATA*& group, uint16_t& index);
// Follows a routine symbol that stands for a function of another group to that function. The arguments are replaced.
bool ob_func_indirect(ObThis*, OB_GROUP_DATA*& group, OB_CLASS_ENTRY*& type, uint16_t& symbol);
OBDATA* ob_get_shared_var_node(ObThis*, OB_GROUP_DATA*, uint16_t index);  // the session's own; null: there is none
OBDATA* ob_get_global_var_data(ObThis*, std::u16string_view name);        // null: no such variable
// Makes the session's own variables of a group, with their first values.
void init_shared_variables(ObThis*, OB_GROUP_DATA&);
// Some of these variables are structures. Makes their objects, which can run scripts.
void ob_init_group_objects(ObThis*, OB_GROUP_DATA&);

}  // namespace kx
