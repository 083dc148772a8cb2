// What a server tells its administrator, on the error output: a line for each event, with its time.
#pragma once
#include <string_view>

namespace kx {

void write_log(std::u16string_view line);

// For events that clients can cause as often as they like. Ten lines of a kind a minute are written, and the others
// counted. Without a given kind, those that differ in numbers only are of one; so whoever writes what a stranger has
// sent, such as his name, gives the kind.
void write_log_sparingly(std::u16string_view line, std::u16string_view kind = {});

}  // namespace kx
