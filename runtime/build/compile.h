// From sources to the compiled objects of a library. The compiler itself is a library of its own, loaded here when it is
// first needed.
#pragma once
#include <cstdint>
#include <span>
#include <string>

#include "runtime/h/compile.h"
#include "runtime/h/session.h"

namespace kx {

// The compiler's entries, or null when its library isn't there.
const CompilerEntries* ob_load_compiler();

struct ObjectSource {
  std::u16string library;              // that the object belongs to
  std::u16string name;                 // with the extension of its kind: "w_main.srw"
  std::u16string text;
};
// "w_main.win" for "w_main.srw"; empty when it is no name of a source.
std::u16string ob_compiled_entry_name(std::u16string_view source);

// Compiles objects that may refer to each other and to whatever the session's libraries have. When all is well, they are
// in their libraries together with their sources; otherwise the libraries are as before, and the compiler's list of
// errors tells why. Throws a LibraryError when a library can't be written.
bool ob_compile_sources(ObThis*, std::span<const ObjectSource>);

}  // namespace kx
