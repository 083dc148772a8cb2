// The text in which a module tells its classes and functions; docs/extending.md has the grammar.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "runtime/classes/groups.h"

namespace kx::extension {

// What the text declares; `ObZorv` marks names that have to do with extensions. All names are in lower case. A type can
// be any word: whether it exists is found out when the classes are built.
struct ObZorvParamDesc {
  std::u16string name;
  std::u16string type;
  Parameter::Mode mode = Parameter::by_value;
  std::optional<ArrayBounds> bounds;  // only arrays have them
};

struct ObZorvRoutineDesc {
  std::u16string name;
  std::u16string result;  // the type of the result; "void" for a subroutine
  bool event = false;
  std::u16string system_event;  // the system event that runs this event, which has the same parameters; empty: none
  std::vector<ObZorvParamDesc> parameters;
};

struct ObZorvClassDT {
  std::u16string name;
  std::u16string parent;
  std::vector<ObZorvRoutineDesc> routines;
};

struct Description {
  std::vector<ObZorvClassDT> classes;  // each class once, in the order in which they are first named
  std::vector<ObZorvRoutineDesc> functions;
  std::u16string error;  // what is wrong in the first line that has an error; empty: no error
};

Description parse_description(std::u16string_view text);

}  // namespace kx::extension
