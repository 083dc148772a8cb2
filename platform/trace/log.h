// What a server tells its administrator, on the error output: a line for each event, with its time.
#pragma once
#include <string_view>

namespace kx {

void write_log(std::u16string_view line);

// For events that clients can cause as often as they like: of each kind of line, ten a minute are written, and the
// others counted. `kind` is any text that the lines of a kind have in common. Without it, lines that differ only in
// their numbers are of one kind; that isn't enough for a line with what a stranger has sent, such as his name, since he
// could make each one differ.
void write_log_sparingly(std::u16string_view line, std::u16string_view kind = {});

}  // namespace kx
