// What runtime/typedef/builtin declares, with a number for every type, slot and field. The README there describes the
// form of the declarations.
#pragma once
#include <cstdint>
#include <map>
#include <string>
#include <utility>
#include <vector>

namespace kx::typedefs {

struct TypeName {
  std::string name;
  bool array = false;
};

struct ParameterLine {
  enum Mode { value, reference, readonly, open_list };
  Mode mode = value;
  TypeName type;
  std::string name;
};

// One form of a function, or an event. Functions with several forms have a line for each.
struct FunctionLine {
  std::string place;    // file and line
  std::string written;  // the line up to the "=" or ":", after which stands what the function does
  std::string text;     // what users read about it in the reference
  std::string name;
  std::string result = "void";
  std::vector<ParameterLine> parameters;
  bool event = false;
  bool obsolete = false;
  bool is_private = false;
  std::string system_event;    // of an event: the system event that runs it, if any
  std::string library, alias;  // of a native: its library's name in compiled groups, and its own name in C++
  std::string feature;         // where the native lives, if this line says so
  bool quick = false;          // it has a quick form
  std::string right = "any";   // which a session needs to call it, as in NativeHome
  std::string refused_as;      // its name in the runtime error, if this line says so
  std::string script;          // of the few functions that aren't natives
  uint16_t slot = 0;           // where objects find it; an overriding function has the same slot
};

// The statements of a function's script, one by one.
std::vector<std::string> statements_of(const FunctionLine&);

struct FieldLine {
  std::string name;
  TypeName type;
  std::string first;   // its first value as written; empty: null, 0, false, ""
  std::string text;    // for the reference
  uint16_t index = 0;  // among all fields of an object, also the inherited ones
};

// A field that functions stand for.
struct PropertyLine {
  std::string name;
  TypeName type;
  std::vector<std::pair<std::string, std::string>> functions;  // {"get", "getname"}, {"item", "getargument"} ...
  std::string text;                                            // for the reference
  size_t fields_before = 0;  // how many fields of the class are declared in front of it
};

// Functions that the reference lists together.
struct FunctionGroup {
  std::string title;
  std::vector<std::string> names;
};

// A class or an enumeration.
struct TypeLines {
  std::string place;    // file and line
  std::string text;     // for the reference
  std::string area;     // the title of its file
  std::string like;     // the class that has the texts which this one lacks
  std::string feature;  // where its natives live; empty: in the runtime
  uint16_t id = 0;
  std::string name;
  bool is_enum = false;
  std::vector<std::pair<std::string, int>> values;  // of an enumeration; what follows is for classes

  const TypeLines* ancestor = nullptr;
  uint16_t slots = 0;        // with the inherited ones
  uint16_t field_count = 0;  // with the inherited ones
  bool structure = false;    // variables hold the value itself
  bool posts = false;        // `postevent` takes its events as values of `trigevent`, too
  std::vector<FieldLine> fields;
  std::vector<PropertyLine> properties;
  std::vector<FunctionLine> functions;  // and events, in the order of their declaration
  std::vector<FunctionGroup> groups;    // none, or each function is in one
};

// Where a native lives, and who can call it.
struct NativeHome {
  std::string library;  // as compiled groups name it
  std::string feature;  // empty: the runtime
  // Which sessions can call it: "safe" all of them, "any" those without restrictions, "databases" and "printing" those
  // that have this right.
  std::string right;
  std::string refused_as;  // how a session that can't call it reads its name in the error
  bool quick = false;      // it has a quick form
};

struct Declarations {
  std::vector<TypeLines> types;  // by id

  std::map<std::string, NativeHome> natives;  // by alias

  const TypeLines& type(const std::string& name) const;  // which must exist
};

constexpr uint16_t first_builtin_id = 0x4000;
const char* const machine_library = "kxvm100.dll";

// Throws a std::runtime_error with file and line for whatever isn't right.
Declarations read_declarations(const std::string& folder);

}  // namespace kx::typedefs
