// The text in which a module tells its classes and functions; docs/extending.md has the grammar.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "runtime/classes/groups.h"

namespace kx::extension {

// All names are in lower case.
struct ObZorvParamDesc {
  std::u16string name;
  std::u16string type;
  Parameter::Mode mode = Parameter::by_value;
  std::optional<ArrayBounds> bounds;
};

struct ObZorvRoutineDesc {
  std::u16string name, result;  // "void" for a subroutine
  bool event = false;
  std::u16string system_event;  // which then gives the parameters
  std::vector<ObZorvParamDesc> parameters;
};

struct ObZorvClassDT {
  std::u16string name;
  std::u16string parent;
  std::vector<ObZorvRoutineDesc> routines;
};

struct Description {
  std::vector<ObZorvClassDT> classes;  // each once, where it is first named
  std::vector<ObZorvRoutineDesc> functions;
  std::u16string error;  // of the first line that is wrong; empty: none is
};

Description parse_description(std::u16string_view text);

}  // namespace kx::extension
