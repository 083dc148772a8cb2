// External libraries. Applications name them as they always did ("foo.dll"), but here they are shared objects
// ("libfoo.so") or functions that the host program provides itself.
#pragma once
#include <memory>
#include <string>
#include <string_view>

namespace kx {

// Where this system's own libraries are, with a slash at the end.
std::string runtime_folder();

// An external library that is loaded, or the functions that the host provides under its name.
class Module {
 public:
  virtual ~Module() = default;                              // this may unload the library
  virtual void* find(std::string_view function) const = 0;  // the function's address, or null
};

// The library of that name, whatever its letter case. The same name gives the same module as long as somebody holds it.
// Null when it can't be loaded: then `why` gets the reason.
std::shared_ptr<Module> load_module(std::u16string_view name, std::string* why = nullptr);

// The name of a library that can't be loaded, as errors tell it. If there is such a file, the reason comes with the
// name, such as another library that it needs.
std::u16string missing_library(std::u16string_view name);

// What the library's file says of itself in an ELF note (a text that its builder has put there under the name `owner`).
// The library isn't loaded for this. Empty when there is no such note, or when the file is neither beside the program
// nor beside this system's own libraries.
std::string read_module_note(std::u16string_view name, std::string_view owner);

// A function of a library, which stays loaded from then on. Null when there is no such function; the next call tries
// again.
void* lasting_function(std::u16string_view library, std::string_view function);
// Keeps the module loaded until the process ends, for callers who keep addresses of its functions.
void keep_loaded(const std::shared_ptr<Module>&);

// Loads one of this system's own libraries ("libkxcmp100.so"). They are in runtime_folder(), wherever the program is.
// Null when the library can't be loaded; dlerror tells why.
void* load_own_library(const std::string& file);

// Provides a function of the host, which comes before a function of a library with the same name. A null address hides
// the library's function.
void provide_function(std::u16string_view library, const std::string& function, void* address);
// A hidden library can't be loaded, as if it weren't there.
void hide_module(std::u16string_view name, bool hidden);

}  // namespace kx
