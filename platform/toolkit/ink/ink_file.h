// Converts ink to bytes and back. docs/ink.md describes the layout.
#pragma once
#include "platform/toolkit/ink/strokes.h"

namespace kx::ui {

// A GIF shows the ink, and also has the strokes in it.
enum class InkFormat : uint8_t { plain, base64, gif, base64_gif };
enum class InkPacking : uint8_t { usual, most, none };  // `most` leaves out points on straight lines

std::vector<uint8_t> write_ink(const Ink&, InkFormat, InkPacking);
std::optional<Ink> read_ink(std::span<const uint8_t>);  // reads any format; no value if the bytes are damaged

}  // namespace kx::ui
