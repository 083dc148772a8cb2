// The ways in which an application can be run. A script must print the same in all of them.
#pragma once
#include <optional>
#include <span>
#include <string>

#include "hosts/application/application.h"

namespace kx {

struct CompiledApplication {
  const TemporaryFolder& folder;  // for what is built
  std::u16string library, name, command_line;
};

struct Way {
  std::string_view name;
  // On the calling thread. The exit status; nothing when the application didn't start.
  std::optional<int> (*run)(const CompiledApplication&);
  bool takes_long = false;            // --all-ways leaves it out
  bool only_survives = false;         // what it prints doesn't matter
  std::u16string_view built_in = {};  // the library with the built-in classes for which it is compiled
};

std::span<const Way> ways();  // the plain one first

}  // namespace kx
