// GIF files. Each frame is a patch on what the ones before have left; we keep the whole picture after each.
#include <array>

#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

using Palette = std::array<uint32_t, 256>;

// Reads the colours that stand here, if the flags say that there are some, and how many: 2, 4, 8 ... 256. The others
// stay as they were.
void read_palette(Input& in, uint8_t flags, Palette& palette) {
  const bool has_colors = flags & 0x80;
  if (!has_colors) return;
  const size_t count = 2u << (flags & 7);
  for (size_t i = 0; i < count; ++i) {
    Bytes color = in.take(3);
    palette[i] = premultiplied({color[0], color[1], color[2]});
  }
}

// Data comes in blocks of up to 255 bytes, each after its length. A block of no length ends them.
std::vector<uint8_t> read_blocks(Input& in) {
  std::vector<uint8_t> all;
  while (uint8_t length = in.u8()) {
    Bytes block = in.take(length);
    all.insert(all.end(), block.begin(), block.end());
  }
  return all;
}

// Unpacks LZW. A code stands for a single byte or for an entry of the table, which is a stretch of what has been
// unpacked already. As the table grows, so do the codes, to 12 bits at most. A code of up to `least_bits` bits is a
// single byte; `count` is how many bytes are wanted.
std::vector<uint8_t> unpack(Input in, int least_bits, size_t count) {
  if (least_bits < 1 || least_bits > 8) throw Damaged();
  struct Stretch {
    size_t start = 0;
    size_t length = 0;
  } last;
  const uint32_t clear = 1u << least_bits;
  const uint32_t first_entry = clear + 2;  // the code between them ends the data
  std::vector<Stretch> table;
  std::vector<uint8_t> out;
  uint32_t waiting = 0;  // bits that were read, but not used yet
  int waiting_bits = 0;
  int bits = least_bits + 1;
  while (out.size() < count) {
    while (waiting_bits < bits) {
      waiting |= uint32_t(in.u8()) << waiting_bits;
      waiting_bits += 8;
    }
    uint32_t code = waiting & ((1u << bits) - 1);
    waiting >>= bits;
    waiting_bits -= bits;
    if (code == clear) {
      table.clear();
      last = {};
      bits = least_bits + 1;
      continue;
    }

    // Each code adds an entry to the table: the stretch that the last code stood for, and the first byte of this code's
    // stretch. In `out` that byte comes right after the last stretch, so the entry is one byte longer.
    if (last.length && first_entry + table.size() < 4096) table.push_back({last.start, last.length + 1});
    last.start = out.size();
    if (code < clear) {
      out.push_back(uint8_t(code));
    } else {
      if (code < first_entry || code - first_entry >= table.size()) throw Damaged();
      // Copied byte by byte, since the end of the known stretch may be the byte that the first step of the loop writes.
      Stretch known = table[code - first_entry];
      for (size_t i = 0; i < known.length; ++i) out.push_back(uint8_t(out[known.start + i]));
    }
    last.length = out.size() - last.start;
    if (first_entry + table.size() >= 1u << bits && bits < 12) ++bits;
  }
  return out;
}

// The rows in the order in which the file has them. Interlaced files begin with every eighth one.
std::vector<int32_t> row_order(int32_t height, bool interlaced) {
  std::vector<int32_t> rows;
  auto pass = [&](int32_t first, int32_t step) {
    for (int32_t y = first; y < height; y += step) rows.push_back(y);
  };
  if (interlaced) {
    pass(0, 8);
    pass(4, 8);
    pass(2, 4);
    pass(1, 2);
  } else {
    pass(0, 1);
  }
  return rows;
}

struct GifReader {
  // What the file says in front of a frame.
  struct Control {
    enum Disposal { keep = 1, erase, restore };  // 0 is `keep`, too
    int disposal = keep;                         // what becomes of the frame's patch when the next one comes
    int transparent = -1;                        // the index that lets the frames before shine through; -1: none does
    uint32_t delay = 0;                          // in milliseconds
  };

  Input in;
  Budget& budget;
  Bitmap screen;  // what the next frame is drawn over
  Palette palette{};
  Control control;     // for the next frame
  uint32_t plays = 1;  // how often all frames are shown
  std::vector<Bitmap> frames;

  // Two kinds of extensions matter. The kind 0xF9 has what holds for the next frame. The kind 0xFF is for single
  // programs, and tells how often all frames are shown: eleven characters name the program, and a 1 and the number
  // follow.
  void read_extension() {
    uint8_t kind = in.u8();
    std::vector<uint8_t> data = read_blocks(in);
    const bool is_control = kind == 0xF9 && data.size() >= 4;
    const bool is_repetition = kind == 0xFF && data.size() == 14 && data[11] == 1;
    if (is_control) {
      const int transparent = data[0] & 1 ? data[3] : -1;
      const uint32_t hundredths = uint32_t(data[1] | data[2] << 8);
      control = {data[0] >> 2 & 7, transparent, hundredths * 10};
    }
    if (is_repetition) {
      uint32_t repeats = uint32_t(data[12] | data[13] << 8);
      plays = repeats ? repeats + 1 : 0;  // 0: for ever
    }
  }

  // What lies outside the screen is left out.
  void read_frame() {
    Rect patch{in.u16(), in.u16(), in.u16(), in.u16()};
    uint8_t flags = in.u8();
    Palette colors = palette;
    read_palette(in, flags, colors);
    Rect shown = patch.intersection({0, 0, screen.size.width, screen.size.height});
    if (shown != patch) budget.pay(patch.size());  // what lies outside the screen is unpacked, too
    budget.pay(screen.size);
    int least_bits = in.u8();
    std::vector<uint8_t> packed = read_blocks(in);
    std::vector<uint8_t> indexes = unpack(Input(packed), least_bits, size_t(patch.width) * size_t(patch.height));

    Bitmap& frame = frames.emplace_back(screen);
    frame.delay = control.delay < 20 ? 100 : control.delay;  // as browsers have it, for which files are made
    // Here x and y count from the corner of the patch.
    const bool interlaced = flags & 0x40;
    size_t start = 0;  // of the row, in `indexes`
    for (int32_t y : row_order(patch.height, interlaced)) {
      const int32_t width = y < shown.height ? shown.width : 0;
      for (int32_t x = 0; x < width; ++x) {
        const uint8_t index = indexes[start + size_t(x)];
        if (index != control.transparent) frame.at(patch.x + x, patch.y + y) = colors[index];
      }
      start += size_t(patch.width);
    }

    // The next frame finds the patch, a hole in its place, or what was there before.
    if (control.disposal != Control::restore) screen.pixels = frame.pixels;
    if (control.disposal == Control::erase && !shown.empty()) {
      for (int32_t y = shown.y; y < shown.bottom(); ++y) std::fill_n(&screen.at(shown.x, y), shown.width, 0);
    }
    control = {};
  }
};

}  // namespace

ImageRef read_gif(Bytes file, Budget& budget) {
  GifReader reader{Input(file), budget};
  Input& in = reader.in;
  in.take(6);  // "GIF89a" or an older version
  Size size{in.u16(), in.u16()};
  if (!budget.allows(size)) throw Damaged();
  uint8_t flags = in.take(3)[0];  // the other two are a background and the shape of pixels, which nobody follows
  reader.palette.fill(opaque);
  read_palette(in, flags, reader.palette);
  reader.screen = Bitmap(size);
  while (!in.rest().empty()) {
    uint8_t kind = in.u8();
    if (kind == ';') break;  // the end
    if (kind == '!') reader.read_extension();
    else if (kind == ',') reader.read_frame();
    else if (kind != 0) throw Damaged();  // some files have zeros between the parts
  }
  return image_of(std::move(reader.frames), reader.plays);
}

}  // namespace kx::draw
