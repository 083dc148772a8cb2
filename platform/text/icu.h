// ICU, the Unicode library, is opened when one of its functions is first called: loading it takes longer than all the
// rest of a start, and ASCII texts mostly get by without it. Call its functions as KX_ICU(u_tolower)(c).
#pragma once

namespace kx {

// The address of a function in the newest version that the machine has. Throws std::runtime_error when there is none.
void* icu_function(const char* name);

// Programs ask when they start, rather than fail at their first accented letter. If ICU is missing, a message goes to
// standard error.
bool has_icu();

}  // namespace kx

// ICU's headers make u_tolower a macro for a name with their version, such as u_tolower_76. In this macro only decltype
// sees the name with the version. #function keeps the plain name, for which icu_function finds the version that the
// machine has.
#define KX_ICU(function)                                                                      \
  [] {                                                                                        \
    static const auto found = reinterpret_cast<decltype(&function)>(icu_function(#function)); \
    return found;                                                                             \
  }()
