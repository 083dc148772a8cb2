// ICU is opened when one of its functions is first called: loading it takes longer than all the rest of a start, and
// ASCII texts mostly get by without it. Call its functions as KX_ICU(u_tolower)(c).
#pragma once

namespace kx {

// The address of a function of the version that this was built with. Throws std::runtime_error when ICU is missing.
void* icu_function(const char* name);

}  // namespace kx

// ICU's headers add the version to each name, which therefore passes through two macros.
#define KX_ICU_NAME(function) #function
#define KX_ICU(function)                                                                                  \
  [] {                                                                                                    \
    static const auto found = reinterpret_cast<decltype(&function)>(icu_function(KX_ICU_NAME(function))); \
    return found;                                                                                         \
  }()
