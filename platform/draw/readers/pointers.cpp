// Pointers of a desktop's theme: files with a picture for each of a few sizes, and several for those that move.
#include "platform/draw/readers/readers.h"

namespace kx::draw {

// Of several pictures in that size, the first one, which stands still.
Bitmap read_pointer(Bytes file, int32_t side, Budget& budget) {
  constexpr uint32_t picture = 0xFFFD0002;
  Input header(file);
  header.take(4);  // "Xcur"
  const uint32_t header_size = header.u32();
  header.u32();
  const uint32_t count = header.u32();
  const auto distance = [side](uint32_t drawn_for) { return std::abs(int64_t(drawn_for) - side); };
  uint32_t best = 0;  // the place of the picture
  uint32_t best_side = 0;
  Input entries(file);
  entries.take(header_size);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t kind = entries.u32();
    const uint32_t drawn_for = entries.u32();
    const uint32_t place = entries.u32();
    if (kind != picture) continue;
    if (best && distance(drawn_for) >= distance(best_side)) continue;
    best = place;
    best_side = drawn_for;
  }
  if (!best) throw Damaged();
  Input chunk(file);
  chunk.take(uint64_t(best) + 16);  // its kind and version again
  const uint32_t width = chunk.u32();
  const uint32_t height = chunk.u32();
  const Size size{int32_t(std::min(width, 0x8000u)), int32_t(std::min(height, 0x8000u))};
  budget.pay(size);
  chunk.take(12);  // the hot spot and the delay
  Input pixels(chunk.take(uint64_t(width) * height * 4));
  Bitmap bitmap(size);
  for (uint32_t& pixel : bitmap.pixels) pixel = pixels.u32();
  return bitmap;
}

}  // namespace kx::draw
