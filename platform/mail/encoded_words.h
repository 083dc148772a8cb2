// Headers whose texts aren't ASCII have them in words such as =?utf-8?b?w7xiZXI=?=.
#pragma once
#include <string>
#include <string_view>

namespace kx::mail {

// The header in one line, a blank for each fold, with neighbouring words of one character set joined to a single one.
// They have to be joined here, since GMime, which reads the header afterwards, joins them only up to the first whose
// content ends in "=".
std::string with_joined_words(std::string_view header);

}  // namespace kx::mail
