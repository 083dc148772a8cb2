// The readers of picture files. They believe nothing that a file says, and throw Damaged where it can't be true.
#pragma once

#include "platform/draw/pixels.h"

namespace kx::draw {

struct Damaged {};

using Bytes = std::span<const uint8_t>;

// Takes bytes and little-endian numbers off the front.
class Input {
 public:
  explicit Input(Bytes bytes) : rest_(bytes) {}
  Bytes rest() const { return rest_; }
  Bytes take(uint64_t count) {
    if (count > rest_.size()) throw Damaged();
    Bytes taken = rest_.first(count);
    rest_ = rest_.subspan(count);
    return taken;
  }
  // Of up to four bytes, the lowest first.
  uint32_t number(size_t bytes) {
    uint32_t value = 0;
    for (int shift = 0; uint8_t byte : take(bytes)) {
      value |= uint32_t(byte) << shift;
      shift += 8;
    }
    return value;
  }
  uint8_t u8() { return take(1)[0]; }
  uint16_t u16() { return uint16_t(number(2)); }
  uint32_t u32() { return number(4); }

 private:
  Bytes rest_;
};

inline bool begins_with(Bytes bytes, std::string_view text) {
  return std::string_view(reinterpret_cast<const char*>(bytes.data()), bytes.size()).starts_with(text);
}

// The pixels that one file may still have. Each frame is paid for before it gets memory.
class Budget {
 public:
  explicit Budget(int64_t pixels) : left_(pixels) {}
  bool allows(Size s) const {
    if (s.width <= 0 || s.height <= 0) return false;
    constexpr int32_t longest_side = 32767;  // Cairo takes no longer ones
    if (s.width > longest_side || s.height > longest_side) return false;
    return cost(s) <= left_;
  }
  void pay(Size size) {
    if (!allows(size)) throw Damaged();
    left_ -= cost(size);
  }

 private:
  // A frame has a record, too, so that even an empty one costs something.
  static int64_t cost(Size s) { return std::max<int64_t>(64, int64_t(s.width) * s.height); }
  int64_t left_;
};

// The header and colours of a device-independent bitmap, which BMP, ICO, CUR and AVI files all hold.
struct DibFormat {
  // How the pixels are stored. Other numbers occur, too: an AVI has the four letters of its codec here.
  enum Compression : uint32_t {
    plain_pixels,
    runs_of_8_bits,
    runs_of_4_bits,
    masked_pixels  // the header says which bits are red, green, blue and alpha
  };
  explicit DibFormat(Input&);
  bool packed() const { return compression == runs_of_8_bits || compression == runs_of_4_bits; }
  // The bytes of a row. Each row begins at a multiple of 4.
  size_t stride(int bits_each) const { return (size_t(size.width) * size_t(bits_each) + 31) / 32 * 4; }
  // Packed rows may leave out pixels, which then stay as they are in the bitmap.
  void read_pixels(Input&, Bitmap&) const;

  Size size;
  bool top_down = false;  // most files begin with the lowest row
  uint16_t bits = 0;      // of each pixel: 1, 4, 8, 16, 24 or 32
  uint32_t compression = plain_pixels;
  uint32_t masks[4] = {};  // which bits of a pixel are red, green, blue and alpha
  // With up to 8 bits, a pixel is the index of one of these colours.
  std::vector<uint32_t> palette = std::vector<uint32_t>(256, opaque);
};

// ---- The readers (bitmaps.cpp, gif.cpp, avi.cpp, pointers.cpp, decode.cpp)

ImageRef read_bmp(Bytes, Budget&);
ImageRef read_icon(Bytes, Budget&);  // and cursors
ImageRef read_gif(Bytes, Budget&);
ImageRef read_avi(Bytes, Budget&);
Bitmap read_pointer(Bytes, int32_t side, Budget&);  // of a desktop's theme: the one drawn for the nearest size
Bitmap read_with_pixbuf(Bytes, const char* format, Budget&);
// Needs no budget, since it only gets files in the system's own folders.
std::optional<Bitmap> render_svg(const std::string& path, Size, double opacity);

}  // namespace kx::draw
