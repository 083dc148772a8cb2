// What a server tells its administrator, on the error output: a line for each event, with its time.
#pragma once
#include <string>
#include <string_view>

namespace kx {

void write_log(std::u16string_view line);

// A text from outside as it can stand in a log: with a blank for each control character, which could begin what looks
// like a line of its own, or change what a terminal shows. With `has_lines` the text may have several lines.
std::u16string without_controls(std::u16string_view text, bool has_lines = false);

// For events that clients can cause as often as they like: of each kind of line, ten a minute are written, and the
// others counted. `kind` is any text that the lines of a kind have in common. Without it, lines that differ only in
// their numbers are of one kind; that isn't enough for a line with what a stranger has sent, such as his name, since he
// could make each one differ.
void write_log_sparingly(std::u16string_view line, std::u16string_view kind = {});

// Writes how many lines weren't written, for each kind whose minute is over. A server calls this every few seconds.
void write_log_counts();
void write_all_log_counts();  // for the others, too, when a server ends

}  // namespace kx
