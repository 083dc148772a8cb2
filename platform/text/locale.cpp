#include "platform/text/locale.h"

#include <cstdlib>

namespace kx {

std::string user_locale(const char* category) {
  for (const char* name : {"LC_ALL", category, "LANG"}) {
    const char* const value = std::getenv(name);
    if (value && *value) return value;
  }
  return {};
}

std::string user_country(const char* category) {
  const std::string locale = user_locale(category);
  const std::string country = locale.substr(0, locale.find_first_of(".@"));
  if (country == "C" || country == "POSIX") return {};

  // Serbian has two scripts: "sr_RS@latin" is "sr_Latn_RS".
  const size_t end = country.find('_');
  if (!locale.ends_with("@latin") || end == country.npos) return country;
  return country.substr(0, end) + "_Latn" + country.substr(end);
}

}  // namespace kx
