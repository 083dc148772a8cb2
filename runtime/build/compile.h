// Compiles sources into the objects of libraries. The compiler is a separate shared library, which is loaded when it is
// first needed. The source of a compiled object lies beside the object in its library, with the same text that was
// compiled.
#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>

#include "runtime/build/compile_list.h"
#include "runtime/model/compile.h"
#include "runtime/model/session.h"

namespace kx {

class Library;  // platform/library

// The compiler's entries, or null when its library isn't there.
const CompilerEntries* load_compiler();

// "w_main.win" for "w_main.srw"; empty when `source` isn't the name of a source.
std::u16string compiled_entry_name(std::u16string_view source);

// The text of a source entry; nothing when there is none.
std::optional<std::u16string> ob_read_source_entry(const Library&, std::u16string_view source);

// The source of an object, and where it belongs: the library, and the name of the entry there, such as "w_main.srw".
struct ObjectSource : LibraryObject {
  std::u16string text;
};

// New or changed sources of objects, which may refer to each other and to whatever the session's libraries have. They
// are compiled together with all objects that depend on them. A source whose text is already in its library changes
// nothing. If everything compiles, the libraries have the new objects; otherwise they stay as before, and the
// compiler's list of errors tells why. Throws a LibraryError when a library can't be written, and a std::length_error
// when an object is too large. With `only`, nothing outside of that library is compiled. `finish` may change each
// library that is written, and these changes become visible together with the new objects.
using FinishLibrary = std::function<void(std::u16string_view path, Library&)>;
bool ob_compile_sources(ObThis*, std::span<const ObjectSource>, std::u16string_view only = {},
                        const FinishLibrary& finish = {});

// Compiles objects whose sources are in their libraries, such as the entries of a CompileList.
bool ob_compile_lib_entries(ObThis*, std::span<const LibraryObject>);

}  // namespace kx
