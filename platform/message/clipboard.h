// The clipboard of a process that has no display, shared by all its threads.
#pragma once
#include <map>
#include <string>

namespace kx {

// What was copied, in each form that it has: the bytes of each form by its MIME type.
using Clips = std::map<std::string, std::string>;
inline constexpr const char* plain_text_clip = "text/plain;charset=utf-8";

Clips process_clipboard();
void set_process_clipboard(Clips);

}  // namespace kx
