// Ink as bytes; docs/ink.md has the layout.
#pragma once
#include "platform/toolkit/ink/strokes.h"

namespace kx::ui {

enum class InkFormat : uint8_t { plain, base64, gif, base64_gif };  // a GIF shows the ink, and has its bytes in it
enum class InkPacking : uint8_t { usual, most, none };              // `most` leaves out points on straight lines

std::vector<uint8_t> write_ink(const Ink&, InkFormat, InkPacking);
std::optional<Ink> read_ink(std::span<const uint8_t>);  // in any format; nothing when the bytes are damaged

}  // namespace kx::ui
