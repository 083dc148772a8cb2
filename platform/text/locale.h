// The user's locale, as the environment names it. The process's own, by which printf and strtod go, isn't touched.
#pragma once
#include <string>

namespace kx {

// What holds for a category such as "LC_TIME": "de_DE.UTF-8@euro". Empty when nothing is set.
std::string user_locale(const char* category);
// The language and country of that locale: "de_DE". Empty for none, "C" and "POSIX".
std::string user_country(const char* category);

}  // namespace kx
