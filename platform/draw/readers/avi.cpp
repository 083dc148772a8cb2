// Clips in AVI files: the first stream of pictures, which are plain bitmaps, packed ones or JPEG. Sound is skipped.
#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

constexpr uint32_t motion_jpeg = 'M' | 'J' << 8 | 'P' << 16 | 'G' << 24;

// Chunks have a name of four letters and a length, and lists have further chunks in them.
struct AviReader {
  Budget& budget;
  int streams = 0;
  std::string video;  // the two digits with which its chunks begin
  std::optional<DibFormat> format;
  uint32_t delay = 100;
  std::vector<Bitmap> frames;

  void read_chunks(Input in, int depth) {
    if (depth > 4) throw Damaged();
    while (in.rest().size() >= 8) {
      Bytes name = in.take(4);
      Input body(in.take(in.u32()));
      if (body.rest().size() % 2 && !in.rest().empty()) in.take(1);
      if (begins_with(name, "LIST")) {
        body.take(4);
        read_chunks(body, depth + 1);
      } else if (begins_with(name, "strh")) {
        read_stream_header(body);
      } else if (begins_with(name, "strf") && !video.empty() && !format) {
        format.emplace(body);
      } else if (format && is_frame(name)) {
        read_frame(body);
      }
    }
  }

  bool is_frame(Bytes name) const { return begins_with(name, video + "db") || begins_with(name, video + "dc"); }

  void read_stream_header(Input in) {
    const int number = streams;
    ++streams;
    if (!video.empty() || number > 99) return;
    if (!begins_with(in.take(20), "vids")) return;
    video = {char('0' + number / 10), char('0' + number % 10)};
    const uint64_t seconds = in.u32();
    const uint64_t pictures = in.u32();
    if (pictures) delay = uint32_t(std::clamp<uint64_t>(seconds * 1000 / pictures, 10, 60'000));
  }

  // A frame begins as the one before it: packed frames hold only what has changed, empty ones nothing.
  void read_frame(Input in) {
    if (format->compression == motion_jpeg && !in.rest().empty()) {
      frames.push_back(read_with_pixbuf(in.rest(), "jpeg", budget));
      if (frames.back().size != format->size) throw Damaged();
    } else {
      budget.pay(format->size);
      Bitmap before = frames.empty() ? Bitmap(format->size, format->palette[0]) : frames.back();
      frames.push_back(std::move(before));
      if (!in.rest().empty()) format->read_pixels(in, frames.back());
    }
    frames.back().delay = delay;
  }
};

}  // namespace

ImageRef read_avi(Bytes file, Budget& budget) {
  Input in(file);
  in.take(4);
  Input body(in.take(in.u32()));
  if (!begins_with(body.take(4), "AVI ")) throw Damaged();
  AviReader reader{budget};
  reader.read_chunks(body, 0);
  return image_of(std::move(reader.frames));
}

}  // namespace kx::draw
