// ICU is opened when one of its functions is first called: loading it takes longer than all the rest of a start, and
// ASCII texts mostly get by without it. Call its functions as KX_ICU(u_tolower)(c).
#pragma once

namespace kx {

// The address of a function in the newest version that the machine has. Throws std::runtime_error when there is none.
void* icu_function(const char* name);

// For the start of a program, so that it doesn't fail at its first accented letter. Doesn't open it. When the machine
// has none, standard error tells so.
bool has_icu();

}  // namespace kx

// ICU's headers define each name as one with the number of their version, which only decltype may see.
#define KX_ICU(function)                                                                      \
  [] {                                                                                        \
    static const auto found = reinterpret_cast<decltype(&function)>(icu_function(#function)); \
    return found;                                                                             \
  }()
