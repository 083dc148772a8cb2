// Picture files and clips.
#include "platform/draw/draw.h"

// Decodes the input as a picture and, if that succeeds, draws its last frame on a small surface.
extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
  if (const kx::draw::ImageRef image = kx::draw::Image::decode({data, size}, 100'000)) {
    kx::draw::Surface surface({8, 8});
    surface.canvas().image(*image, {0, 0, image->size().width, image->size().height}, image->frames() - 1);
  }
  return 0;
}
