// Headers whose texts aren't ASCII have them in words such as =?utf-8?b?w7xiZXI=?=.
#pragma once
#include <string>
#include <string_view>

namespace kx::mail {

// The header in one line, with a blank for each line break. Neighbouring words of one character set are joined to a
// single word. This has to be done here: GMime, which reads the header afterwards, joins such words only up to the
// first one whose content ends in "=".
std::string with_joined_words(std::string_view header);

}  // namespace kx::mail
