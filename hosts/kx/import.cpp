// kx import: adds the classes and functions of extension modules to a library.
#include "hosts/kx/commands.h"
#include "kx/extension.h"
#include "platform/text/text.h"

namespace kx {

int import_command(Words words) {
  if (words.size() < 3 || std::string_view(words[0]) != "-o") throw CommandError("kx import -o LIBRARY MODULE ...");
  const auto import =
      reinterpret_cast<decltype(&ob_save_dll_to_kxd)>(needed_function(u"libkxextension.so", "ob_save_dll_to_kxd"));
  const std::u16string library = to_utf16(words[1]);

  // One module that can't be read doesn't keep the others out.
  int status = 0;
  for (const char* word : words.subspan(2)) {
    const std::u16string module = to_utf16(word);
    // The first word can be anything. "+" keeps what the library has.
    const char16_t* const request[] = {u"kx", u"+", library.c_str(), module.c_str()};
    if (!import(std::size(request), request)) status = 1;
  }
  return status;
}

}  // namespace kx
