// Device-independent bitmaps, and the files that hold one: BMP, ICO and CUR.
#include <bit>

#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

uint8_t channel(uint32_t value, uint32_t mask) {
  if (!mask) return 0;
  int shift = std::countr_zero(mask);
  return uint8_t(uint64_t((value & mask) >> shift) * 255 / (mask >> shift));
}

uint32_t index_at(Bytes row, int32_t x, int bits) {
  size_t bit = size_t(x) * size_t(bits);
  return uint32_t(row[bit / 8] >> (8 - bits - int(bit % 8))) & ((1u << bits) - 1);
}

void read_rows(const DibFormat& format, Input& in, Bitmap& bitmap) {
  auto [width, height] = format.size;
  const uint32_t* masks = format.masks;
  for (int32_t line = 0; line < height; ++line) {
    Bytes row = in.take(format.stride(format.bits));
    uint32_t* to = &bitmap.at(0, format.top_down ? line : height - 1 - line);
    if (format.bits <= 8) {
      for (int32_t x = 0; x < width; ++x) to[x] = format.palette[index_at(row, x, format.bits)];
      continue;
    }
    Input values(row);
    for (int32_t x = 0; x < width; ++x) {
      uint32_t v = values.number(format.bits / 8);
      if (format.bits == 24) to[x] = opaque | v;
      else
        to[x] = premultiplied({channel(v, masks[0]), channel(v, masks[1]), channel(v, masks[2]),
                               masks[3] ? channel(v, masks[3]) : uint8_t(255)});
    }
  }
}

// Pairs of a count and a colour; after a count of 0 comes a command. Pixels beyond the edge are dropped.
void read_runs(const DibFormat& format, Input& in, Bitmap& bitmap) {
  int32_t x = 0, line = 0;
  const int32_t width = format.size.width, height = format.size.height;
  auto put = [&](uint32_t index) {
    if (x < width) bitmap.at(x++, format.top_down ? line : height - 1 - line) = format.palette[index];
  };
  while (line < height) {
    uint8_t count = in.u8();
    Bytes value = in.take(1);
    if (count) {
      for (int i = 0; i < count; ++i) put(index_at(value, format.bits == 4 ? i % 2 : 0, format.bits));
    } else if (value[0] == 0) {
      x = 0;
      ++line;
    } else if (value[0] == 1) {
      return;
    } else if (value[0] == 2) {
      x = std::min(width, x + in.u8());
      line += in.u8();
    } else {
      Bytes plain = in.take((size_t(value[0]) * format.bits + 15) / 16 * 2);
      for (int i = 0; i < value[0]; ++i) put(index_at(plain, i, format.bits));
    }
  }
}

Bitmap read_dib(const DibFormat& format, Input& in, Budget& budget) {
  budget.pay(format.size);
  if (!format.packed() && format.stride(format.bits) * size_t(format.size.height) > in.rest().size()) throw Damaged();
  Bitmap bitmap(format.size, format.palette[0]);
  format.read_pixels(in, bitmap);
  return bitmap;
}

bool is_invisible(const Bitmap& bitmap) {
  return std::ranges::all_of(bitmap.pixels, [](uint32_t pixel) { return pixel == 0; });
}

// The picture, and below it a mask of what is left out. With 32 bits the fourth byte is alpha, if any is set.
Bitmap read_icon_dib(Bytes entry, Budget& budget) {
  Input in(entry);
  DibFormat format(in);
  format.size.height /= 2;
  Input again = in;
  if (format.bits == 32) format.masks[3] = opaque;
  Bitmap bitmap = read_dib(format, in, budget);
  if (format.bits == 32) {
    if (!is_invisible(bitmap)) return bitmap;
    format.masks[3] = 0;
    format.read_pixels(again, bitmap);
  }
  for (int32_t y = format.size.height - 1; y >= 0; --y) {
    Bytes row = in.take(format.stride(1));
    for (int32_t x = 0; x < format.size.width; ++x)  // a pixel that would invert the screen becomes black
      if (index_at(row, x, 1)) bitmap.at(x, y) = bitmap.at(x, y) == 0xFFFFFFFF ? opaque : 0;
  }
  return bitmap;
}

}  // namespace

DibFormat::DibFormat(Input& in) {
  uint32_t length = in.u32(), colors = 0;
  bool oldest = length == 12;
  if (!oldest && length < 40) throw Damaged();
  Input header(in.take(length - 4));
  size.width = oldest ? header.u16() : int32_t(header.u32());
  size.height = oldest ? header.u16() : int32_t(header.u32());
  if (size.height < 0 && size.height != INT32_MIN) {
    size.height = -size.height;
    top_down = true;
  }
  header.take(2);
  bits = header.u16();
  if (!oldest) {
    compression = header.u32();
    header.take(12);
    colors = header.u32();
    header.take(4);
  }

  if (compression == 3) {
    Input& from = length >= 52 ? header : in;
    for (int i = 0; i < (length >= 56 ? 4 : 3); ++i) masks[i] = from.u32();
  } else if (bits == 16) {
    masks[0] = 0x7C00;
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

void DibFormat::read_pixels(Input& in, Bitmap& bitmap) const {
  bool masked = bits == 16 || bits == 32, usual = bits == 1 || bits == 4 || bits == 8 || bits == 24;
  if ((compression == 1 && bits == 8) || (compression == 2 && bits == 4)) return read_runs(*this, in, bitmap);
  if ((compression == 0 && (masked || usual)) || (compression == 3 && masked)) return read_rows(*this, in, bitmap);
  throw Damaged();
}

ImageRef read_bmp(Bytes file, Budget& budget) {
  Input header(file), pixels(file);
  header.take(10);
  uint32_t offset = header.u32();
  DibFormat format(header);
  pixels.take(offset ? offset : file.size() - header.rest().size());
  Input again = pixels;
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
  bool cursor = in.u32() >> 16 == 2;
  Bytes best;
  Point hot_spot;
  std::pair<int32_t, size_t> best_rank{INT32_MIN, 0};
  for (uint32_t count = in.u16(); count > 0; --count) {
    int32_t side = uint8_t(in.u8() - 1) + 1;
    in.take(3);
    Point spot{in.u16(), in.u16()};
    uint32_t length = in.u32(), offset = in.u32();
    Input whole(file);
    whole.take(offset);
    Bytes entry = whole.take(length);
    std::pair rank{side >= 32 ? 32 - side : side - 1000, entry.size()};
    if (rank > best_rank) {
      best_rank = rank;
      best = entry;
      hot_spot = cursor ? spot : Point{};
    }
  }
  std::vector<Bitmap> frames;
  frames.push_back(begins_with(best, "\x89PNG") ? read_with_pixbuf(best, "png", budget) : read_icon_dib(best, budget));
  hot_spot = {std::min(hot_spot.x, frames[0].size.width - 1), std::min(hot_spot.y, frames[0].size.height - 1)};
  return image_of(std::move(frames), 0, hot_spot);
}

}  // namespace kx::draw
