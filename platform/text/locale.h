// The user's locale, as the environment names it. The locale of the process, which printf and strtod follow, isn't
// changed.
#pragma once
#include <string>

namespace kx {

// The locale for a category such as "LC_TIME". It has the form "de_DE.UTF-8@euro". Empty when nothing is set.
std::string user_locale(const char* category);
// The language and country of that locale: "de_DE". Empty when no locale is set, and for "C" and "POSIX".
std::string user_country(const char* category);

}  // namespace kx
