// Device-independent bitmaps, and the files that hold one: BMP, ICO and CUR.
#include <bit>

#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

// The part of a pixel under the mask, as a number up to 255.
uint8_t channel(uint32_t value, uint32_t mask) {
  if (!mask) return 0;
  int shift = std::countr_zero(mask);
  return uint8_t(uint64_t((value & mask) >> shift) * 255 / (mask >> shift));
}

// The number that a pixel has in a row of numbers of 1, 4 or 8 bits. A byte holds the first one in its highest bits.
uint32_t index_at(Bytes row, int32_t x, int bits) {
  size_t bit = size_t(x) * size_t(bits);
  return uint32_t(row[bit / 8] >> (8 - bits - int(bit % 8))) & ((1u << bits) - 1);
}

void read_rows(const DibFormat& format, Input& in, Bitmap& bitmap) {
  auto [width, height] = format.size;
  const uint32_t* masks = format.masks;
  const auto color_of = [&](uint32_t pixel) -> Color {
    const uint8_t alpha = masks[3] ? channel(pixel, masks[3]) : uint8_t(255);
    return {channel(pixel, masks[0]), channel(pixel, masks[1]), channel(pixel, masks[2]), alpha};
  };
  for (int32_t line = 0; line < height; ++line) {
    Bytes row = in.take(format.stride(format.bits));
    uint32_t* to = &bitmap.at(0, format.top_down ? line : height - 1 - line);
    if (format.bits <= 8) {
      for (int32_t x = 0; x < width; ++x) to[x] = format.palette[index_at(row, x, format.bits)];
      continue;
    }
    Input values(row);
    for (int32_t x = 0; x < width; ++x) {
      const uint32_t pixel = values.number(format.bits / 8);
      if (format.bits == 24) to[x] = opaque | pixel;  // such a pixel is laid out as ours
      else to[x] = premultiplied(color_of(pixel));
    }
  }
}

// Pairs of a count and a colour; after a count of 0 comes a command. Pixels beyond the edge are dropped.
void read_runs(const DibFormat& format, Input& in, Bitmap& bitmap) {
  int32_t x = 0;
  int32_t line = 0;
  const int32_t width = format.size.width;
  const int32_t height = format.size.height;
  const auto put = [&](uint32_t index) {
    if (x >= width) return;
    bitmap.at(x, format.top_down ? line : height - 1 - line) = format.palette[index];
    ++x;
  };
  while (line < height) {
    uint8_t count = in.u8();
    Bytes value = in.take(1);
    if (count) {
      // With 4 bits, a run has two colours that take turns.
      for (int i = 0; i < count; ++i) put(index_at(value, format.bits == 4 ? i % 2 : 0, format.bits));
    } else if (value[0] == 0) {  // the end of a line
      x = 0;
      ++line;
    } else if (value[0] == 1) {  // the end of the picture
      return;
    } else if (value[0] == 2) {  // a step to the right and to the next lines
      x = std::min(width, x + in.u8());
      line += in.u8();
    } else {  // so many pixels follow one by one, in an even number of bytes
      Bytes plain = in.take((size_t(value[0]) * format.bits + 15) / 16 * 2);
      for (int i = 0; i < value[0]; ++i) put(index_at(plain, i, format.bits));
    }
  }
}

// Takes no memory for a picture before the file has shown as many bytes as that needs. Runs may be as short as they
// like: only the budget limits what they make.
Bitmap read_dib(const DibFormat& format, Input& in, Budget& budget) {
  budget.pay(format.size);
  const uint64_t needed = uint64_t(format.stride(format.bits)) * uint64_t(format.size.height);
  if (!format.packed() && needed > in.rest().size()) throw Damaged();
  Bitmap bitmap(format.size, format.palette[0]);
  format.read_pixels(in, bitmap);
  return bitmap;
}

bool is_invisible(const Bitmap& bitmap) {
  return std::ranges::all_of(bitmap.pixels, [](uint32_t pixel) { return pixel == 0; });
}

// An icon has the rows of its picture, then those of a mask with a bit for each pixel that is left out; its height
// counts both. With 32 bits for a pixel, the fourth byte is alpha, and the mask doesn't count. But some programs leave
// all alpha at 0: then the pixels are read again without it, and the mask counts.
Bitmap read_icon_dib(Bytes entry, Budget& budget) {
  Input in(entry);
  DibFormat format(in);
  format.size.height /= 2;
  Input again = in;  // stays in front of the pixels
  if (format.bits == 32) format.masks[3] = 0xFF000000;
  Bitmap bitmap = read_dib(format, in, budget);
  if (format.bits == 32) {
    if (!is_invisible(bitmap)) return bitmap;
    format.masks[3] = 0;
    format.read_pixels(again, bitmap);
  }
  for (int32_t y = format.size.height - 1; y >= 0; --y) {
    Bytes row = in.take(format.stride(1));
    for (int32_t x = 0; x < format.size.width; ++x) {
      if (!index_at(row, x, 1)) continue;

      // White under the mask is meant to invert the screen below, which we can't do: it becomes black.
      const bool would_invert = bitmap.at(x, y) == 0xFFFFFFFF;
      bitmap.at(x, y) = would_invert ? opaque : 0;
    }
  }
  return bitmap;
}

}  // namespace

// The oldest headers have sides of 16 bits and colours of three bytes. Later ones also hold the masks.
DibFormat::DibFormat(Input& in) {
  const uint32_t length = in.u32();
  uint32_t colors = 0;
  const bool oldest = length == 12;
  if (!oldest && length < 40) throw Damaged();
  Input header(in.take(length - 4));  // the length counts its own four bytes
  const size_t side_bytes = oldest ? 2 : 4;
  size.width = int32_t(header.number(side_bytes));
  size.height = int32_t(header.number(side_bytes));
  if (size.height < 0 && size.height != INT32_MIN) {
    size.height = -size.height;
    top_down = true;
  }
  header.take(2);  // the number of planes, which is always 1
  bits = header.u16();
  if (!oldest) {
    compression = header.u32();
    header.take(12);  // the length of the pixels, and how many there are in a metre
    colors = header.u32();
    header.take(4);  // how many colours are important
  }

  if (compression == masked_pixels) {
    Input& from = length >= 52 ? header : in;  // a short header has them after it
    const int count = length >= 56 ? 4 : 3;    // the fourth, for alpha, came with headers of 56 bytes
    for (int i = 0; i < count; ++i) masks[i] = from.u32();
  } else if (bits == 16) {
    masks[0] = 0x7C00;  // five bits for each colour
    masks[1] = 0x3E0;
    masks[2] = 0x1F;
  } else {
    masks[0] = 0xFF0000;
    masks[1] = 0xFF00;
    masks[2] = 0xFF;
  }
  if (bits == 0 || bits > 8) return;
  if (colors == 0) colors = 1u << bits;
  if (colors > 256) throw Damaged();
  for (uint32_t i = 0; i < colors; ++i) palette[i] = opaque | in.number(oldest ? 3 : 4);
}

// Each way of storing pixels goes only with some numbers of bits.
void DibFormat::read_pixels(Input& in, Bitmap& bitmap) const {
  const bool has_long_runs = compression == runs_of_8_bits && bits == 8;
  const bool has_short_runs = compression == runs_of_4_bits && bits == 4;
  if (has_long_runs || has_short_runs) return read_runs(*this, in, bitmap);
  const bool has_masks = bits == 16 || bits == 32;
  const bool is_indexed = bits == 1 || bits == 4 || bits == 8;
  const bool is_plain = compression == plain_pixels && (has_masks || is_indexed || bits == 24);
  const bool is_masked = compression == masked_pixels && has_masks;
  if (!is_plain && !is_masked) throw Damaged();
  read_rows(*this, in, bitmap);
}

// The pixels begin where the header says, or else right after it.
ImageRef read_bmp(Bytes file, Budget& budget) {
  Input header(file);
  Input pixels(file);
  header.take(10);  // "BM", the file's length, and four bytes without a meaning
  uint32_t offset = header.u32();
  DibFormat format(header);
  pixels.take(offset ? offset : file.size() - header.rest().size());
  Input again = pixels;  // stays in front of the pixels
  std::vector<Bitmap> frames;
  frames.push_back(read_dib(format, pixels, budget));
  if (format.masks[3] && is_invisible(frames[0])) {  // some programs declare alpha and leave it 0
    format.masks[3] = 0;
    format.read_pixels(again, frames[0]);
  }
  return image_of(std::move(frames));
}

// Of several sizes, the one of 32 pixels or the next larger, with the most colours.
ImageRef read_icon(Bytes file, Budget& budget) {
  Input in(file);
  in.take(2);                            // always 0
  const bool is_cursor = in.u16() == 2;  // an icon has 1
  Bytes best;
  Point hot_spot;
  std::pair<int32_t, size_t> best_rank{INT32_MIN, 0};
  for (uint32_t count = in.u16(); count > 0; --count) {
    int32_t side = uint8_t(in.u8() - 1) + 1;  // 0 stands for 256
    in.take(3);                               // the height, which is the same, and how many colours there are
    Point spot{in.u16(), in.u16()};
    const uint32_t length = in.u32();
    const uint32_t offset = in.u32();
    Input whole(file);
    whole.take(offset);
    Bytes entry = whole.take(length);
    // The greatest rank wins: 0 for 32 pixels, less for larger ones, and far less for smaller ones. Of one size, the
    // longest entry has the most colours.
    const int32_t by_size = side >= 32 ? 32 - side : side - 1000;
    const std::pair rank{by_size, entry.size()};
    if (rank <= best_rank) continue;
    best_rank = rank;
    best = entry;
    if (is_cursor) hot_spot = spot;  // an icon has other numbers there
  }
  std::vector<Bitmap> frames;
  if (begins_with(best, "\x89PNG")) frames.push_back(read_with_pixbuf(best, "png", budget));
  else frames.push_back(read_icon_dib(best, budget));
  const Size size = frames[0].size;
  hot_spot = {std::min(hot_spot.x, size.width - 1), std::min(hot_spot.y, size.height - 1)};
  return image_of(std::move(frames), /*plays=*/0, hot_spot);
}

}  // namespace kx::draw
