// The clipboard of a process that has no display: bytes under MIME types, for all its threads.
#pragma once
#include <map>
#include <string>

namespace kx {

using Clips = std::map<std::string, std::string>;
inline constexpr const char* plain_text_clip = "text/plain;charset=utf-8";

Clips process_clipboard();
void set_process_clipboard(Clips);

}  // namespace kx
