// What an extension or a component paints on. Lengths are pixels, colours are 0x00BBGGRR as in scripts.
#ifndef KX_CANVAS_H
#define KX_CANVAS_H
#include <stdint.h>

struct IKX_Canvas {
  virtual void FillRectangle(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t color) = 0;
  virtual void DrawLine(int32_t x1, int32_t y1, int32_t x2, int32_t y2, uint32_t color, int32_t width) = 0;
  virtual void DrawText(int32_t x, int32_t y, int32_t width, int32_t height, const char16_t*, uint32_t color) = 0;
  // Premultiplied 0xAARRGGBB, row by row.
  virtual void DrawPixels(int32_t x, int32_t y, int32_t width, int32_t height, const uint32_t*) = 0;

 protected:
  ~IKX_Canvas() = default;
};

#endif
