// The text in which a module tells its classes and functions; docs/extending.md has the grammar.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "runtime/classes/groups.h"

namespace kx::extension {

// All names are in lower case. A type can be any word: whether it exists is found out when the classes are built.
struct ObZorvParamDesc {
  std::u16string name;
  std::u16string type;
  Parameter::Mode mode = Parameter::by_value;
  std::optional<ArrayBounds> bounds;  // of an array
};

struct ObZorvRoutineDesc {
  std::u16string name;
  std::u16string result;  // its type; "void" for a subroutine
  bool event = false;
  std::u16string system_event;  // that runs the event, and gives it its parameters; empty: none
  std::vector<ObZorvParamDesc> parameters;
};

struct ObZorvClassDT {
  std::u16string name;
  std::u16string parent;
  std::vector<ObZorvRoutineDesc> routines;
};

struct Description {
  std::vector<ObZorvClassDT> classes;  // each once, in the order in which they are first named
  std::vector<ObZorvRoutineDesc> functions;
  std::u16string error;  // what is wrong with the first line that is; empty: nothing
};

Description parse_description(std::u16string_view text);

}  // namespace kx::extension
