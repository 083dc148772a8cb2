// What runtime/typedef/builtin declares, with a number for every type, slot and field. The README there has the form.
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

// One form of a function, or an event.
struct FunctionLine {
  std::string place;    // file and line
  std::string written;  // the line without its binding
  std::string text;     // for the reference
  std::string name;
  std::string result = "void";
  std::vector<ParameterLine> parameters;
  bool event = false;
  bool obsolete = false;
  bool is_private = false;
  std::string system_event;
  std::string library, alias;  // of a native
  std::string feature;         // where the native lives, if this line says so
  bool quick = false;          // it has a quick form
  std::string right = "any";   // which a session needs to call it, as in NativeHome
  std::string refused_as;      // its name in the runtime error, if this line says so
  std::string script;
  uint16_t slot = 0;
};

// The statements of its script, one by one.
std::vector<std::string> statements_of(const FunctionLine&);

struct FieldLine {
  std::string name;
  TypeName type;
  std::string first;  // its first value as written; empty: null, 0, false, ""
  std::string text;
  uint16_t index = 0;  // in an object
};

struct PropertyLine {
  std::string name;
  TypeName type;
  std::vector<std::pair<std::string, std::string>> functions;  // {"get", "getname"}, {"item", "getargument"} ...
  std::string text;
  size_t fields_before = 0;
};

// Functions that the reference lists together.
struct FunctionGroup {
  std::string title;
  std::vector<std::string> names;
};

struct TypeLines {
  std::string place;
  std::string text;
  std::string area;     // the title of its file
  std::string like;     // the class that has the texts which this one lacks
  std::string feature;  // where its natives live; empty: in the runtime
  uint16_t id = 0;
  std::string name;
  bool is_enum = false;
  std::vector<std::pair<std::string, int>> values;

  const TypeLines* ancestor = nullptr;
  uint16_t slots = 0;        // with the inherited ones
  uint16_t field_count = 0;  // with the inherited ones
  bool structure = false;
  bool posts = false;
  std::vector<FieldLine> fields;
  std::vector<PropertyLine> properties;
  std::vector<FunctionLine> functions;  // and events, in the order of their declaration
  std::vector<FunctionGroup> groups;    // none, or each function is in one
};

struct NativeHome {
  std::string library;  // as compiled groups name it
  std::string feature;  // empty: the runtime
  // Which sessions can call it: "safe" all of them, "any" those without restrictions, "databases" and "printing" those
  // that have this right.
  std::string right;
  std::string refused_as;  // the name that all others are told
  bool quick = false;
};

struct Declarations {
  std::vector<TypeLines> types;  // by id

  std::map<std::string, NativeHome> natives;  // by alias

  const TypeLines& type(const std::string& name) const;
};

constexpr uint16_t first_builtin_id = 0x4000;
const char* const machine_library = "kxvm100.dll";

// Throws a std::runtime_error with file and line for whatever isn't right.
Declarations read_declarations(const std::string& folder);

}  // namespace kx::typedefs
