// ICU is opened when one of its functions is first called: loading it takes longer than all the rest of a start, and
// ASCII texts mostly get by without it. Call its functions as KX_ICU(u_tolower)(c).
#pragma once

namespace kx {

// The address of a function in the newest version that the machine has. Throws std::runtime_error when there is none.
void* icu_function(const char* name);

// Whether the machine has ICU. Programs ask when they start, rather than fail at their first accented letter. Mostly a
// look at the files is enough. If there is none, standard error tells so.
bool has_icu();

}  // namespace kx

// ICU's headers define each name as one with the number of their version, which only decltype may see.
#define KX_ICU(function)                                                                      \
  [] {                                                                                        \
    static const auto found = reinterpret_cast<decltype(&function)>(icu_function(#function)); \
    return found;                                                                             \
  }()
