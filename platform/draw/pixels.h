// What an image is made of. Only for this folder.
#pragma once

#include <functional>
#include <mutex>

#include "platform/draw/draw.h"

namespace kx::draw {

// Premultiplied ARGB, row by row from the top.
struct Bitmap {
  Bitmap() = default;
  explicit Bitmap(Size size, uint32_t value = 0)
      : size(size), pixels(size_t(size.width) * size_t(size.height), value) {}
  uint32_t& at(int32_t x, int32_t y) { return pixels[size_t(y) * size_t(size.width) + size_t(x)]; }

  Size size;
  std::vector<uint32_t> pixels;
  uint32_t delay = 0;  // milliseconds until the next frame
};

constexpr uint32_t opaque = 0xFF000000;  // black; a pixel that isn't opaque is a smaller number

// A colour as bitmaps have it: red, green and blue are multiplied by alpha, whose 255 stands for 1.
constexpr uint32_t premultiplied(Color c) {
  auto part = [&](uint8_t value) { return uint32_t(value * c.alpha + 127) / 255; };  // rounded
  return uint32_t(c.alpha) << 24 | part(c.red) << 16 | part(c.green) << 8 | part(c.blue);
}

// The content of an image: finished frames, or a function that draws it in any size.
struct Image::Pixels {
  Size size;  // as shown; frames may have more pixels
  std::vector<Bitmap> frames;
  uint32_t plays = 0;  // how often the frames are shown; 0: for ever
  Point hot_spot;      // of a cursor

  // In place of frames: draws the picture with so many pixels.
  std::function<Bitmap(Size)> render;
  // What `render` has drawn last, for a dark ground (stock.h) or a light one.
  struct Rendered {
    std::shared_ptr<const Bitmap> bitmap;
    bool on_dark;
  };
  std::vector<Rendered> rendered;
  std::mutex lock;  // on `rendered`, since threads share images

  const uint64_t serial = next_serial();  // no other image of this process has it

  // The best bitmap for showing the image on so many device pixels.
  std::shared_ptr<const Bitmap> bitmap(size_t frame, Size wanted);
  static uint64_t next_serial();
};

// ---- image.cpp

ImageRef image_of(std::vector<Bitmap> frames, uint32_t plays = 0, Point hot_spot = {});  // null without frames
ImageRef scalable_image(Size, std::function<Bitmap(Size)>);  // drawn for each size in which it is shown
// A bitmap of this size. Whatever the size is, the painter draws in a square of `side`.
Bitmap painted(Size, int32_t side, const std::function<void(Canvas&)>&);

}  // namespace kx::draw
