// Pointers of a desktop's theme: files with a picture for each of a few sizes, and several for those that move.
#include "platform/draw/readers/readers.h"

namespace kx::draw {

// Of a pointer that moves, this is the first picture.
Bitmap read_pointer(Bytes file, int32_t side, Budget& budget) {
  constexpr uint32_t picture_kind = 0xFFFD0002;  // files may also hold comments
  Input header(file);
  header.take(4);  // "Xcur"
  const uint32_t header_size = header.u32();
  header.u32();  // the version
  const uint32_t count = header.u32();
  const auto distance = [side](uint32_t drawn_for) { return std::abs(int64_t(drawn_for) - side); };
  uint32_t best_place = 0;  // in the file; 0: none yet
  uint32_t best_side = 0;
  Input entries(file);
  entries.take(header_size);
  for (uint32_t i = 0; i < count; ++i) {
    const uint32_t kind = entries.u32();
    const uint32_t drawn_for = entries.u32();
    const uint32_t place = entries.u32();
    if (kind != picture_kind) continue;
    if (best_place && distance(drawn_for) >= distance(best_side)) continue;
    best_place = place;
    best_side = drawn_for;
  }
  if (!best_place) throw Damaged();
  Input chunk(file);
  chunk.take(uint64_t(best_place) + 16);  // and the picture's header, which repeats its kind and size
  const uint32_t width = chunk.u32();
  const uint32_t height = chunk.u32();
  // A number that is too large for an int32_t becomes 0x8000, which the budget refuses as well.
  const Size size{int32_t(std::min(width, 0x8000u)), int32_t(std::min(height, 0x8000u))};
  budget.pay(size);
  chunk.take(12);  // the hot spot and the delay
  Input pixels(chunk.take(uint64_t(width) * height * 4));
  Bitmap bitmap(size);
  for (uint32_t& pixel : bitmap.pixels) pixel = pixels.u32();  // premultiplied ARGB already
  return bitmap;
}

}  // namespace kx::draw
