// Clips in AVI files: the first stream of pictures, which are plain bitmaps, packed ones or JPEG. Sound is skipped.
#include "platform/draw/readers/readers.h"

namespace kx::draw {
namespace {

constexpr uint32_t motion_jpeg = 'M' | 'J' << 8 | 'P' << 16 | 'G' << 24;  // "MJPG" as a little-endian number

// Collects the frames of a file. It consists of chunks, each with a name of four letters and a length. Some chunks are
// lists, which have further chunks in them.
struct AviReader {
  Budget& budget;
  int streams = 0;    // seen so far
  std::string video;  // the number of the stream of pictures: two digits, with which the names of its chunks begin
  std::optional<DibFormat> format;
  uint32_t delay = 100;  // milliseconds for each frame
  std::vector<Bitmap> frames;

  void read_chunks(Input in, int depth) {
    if (depth > 4) throw Damaged();  // of lists within lists: clips have two
    while (in.rest().size() >= 8) {  // a name and a length
      Bytes name = in.take(4);
      Input body(in.take(in.u32()));
      const bool is_padded = body.rest().size() % 2 != 0 && !in.rest().empty();  // to an even length
      if (is_padded) in.take(1);
      if (begins_with(name, "LIST")) {
        body.take(4);  // the name of the list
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

  // Whole bitmaps are called "db", packed ones and JPEG "dc".
  bool is_frame(Bytes name) const { return begins_with(name, video + "db") || begins_with(name, video + "dc"); }

  // Looks for the first stream of pictures, and how long each of them is shown.
  void read_stream_header(Input in) {
    const int number = streams;
    ++streams;
    if (!video.empty() || number > 99) return;
    const Bytes kind_and_flags = in.take(20);
    if (!begins_with(kind_and_flags, "vids")) return;
    video = {char('0' + number / 10), char('0' + number % 10)};
    const uint64_t seconds = in.u32();   // in so many seconds
    const uint64_t pictures = in.u32();  // so many pictures are shown
    if (pictures) delay = uint32_t(std::clamp<uint64_t>(seconds * 1000 / pictures, 10, 60'000));
  }

  // A frame that isn't JPEG begins as a copy of the one before: packed frames hold only what has changed, empty ones
  // nothing. The first frame begins in the first colour of the palette, which is black when the file has no palette.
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
  in.take(4);  // "RIFF"
  Input body(in.take(in.u32()));
  if (!begins_with(body.take(4), "AVI ")) throw Damaged();
  AviReader reader{budget};
  reader.read_chunks(body, /*depth=*/0);
  return image_of(std::move(reader.frames));
}

}  // namespace kx::draw
