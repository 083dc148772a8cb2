// What a server tells its administrator, on the error output: a line for each event, with its time.
#pragma once
#include <string_view>

namespace kx {

void write_log(std::u16string_view line);

// For events that clients can cause as often as they like. Of lines that differ in numbers only, ten a minute are
// written, and the others counted.
void write_log_sparingly(std::u16string_view line);

}  // namespace kx
