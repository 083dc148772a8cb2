// Extensions and components paint through the interface IKX_Canvas. This class brings what they paint to a canvas of
// the toolkit. Lengths are pixels, and colours are numbers as in scripts.
#pragma once
#include "include/kx/canvas.h"
#include "platform/text/text.h"
#include "platform/toolkit/look.h"

namespace kx {

class Painter final : public IKX_Canvas {
 public:
  Painter(ui::Canvas& canvas, const ui::Font& font) : canvas_(canvas), font_(font) {}
  void FillRectangle(int32_t x, int32_t y, int32_t width, int32_t height, uint32_t color) override {
    canvas_.fill({x, y, width, height}, ui::look::script_color(int32_t(color)));
  }
  void DrawLine(int32_t x1, int32_t y1, int32_t x2, int32_t y2, uint32_t color, int32_t width) override {
    canvas_.line({x1, y1}, {x2, y2}, {ui::look::script_color(int32_t(color)), width});
  }
  void DrawText(int32_t x, int32_t y, int32_t width, int32_t height, const char16_t* text, uint32_t color) override {
    canvas_.label(text ? text : u"", {x, y, width, height}, font_, ui::look::script_color(int32_t(color)));
  }
  // `pixels` are premultiplied ARGB, row by row.
  void DrawPixels(int32_t x, int32_t y, int32_t width, int32_t height, const uint32_t* pixels) override {
    if (!pixels) return;
    if (width < 1 || height < 1) return;
    if (int64_t(width) * height > draw::Image::most_pixels) return;
    const size_t count = size_t(width) * size_t(height);
    const draw::ImageRef image = draw::Image::from_pixels({width, height}, {pixels, count});
    if (image) canvas_.image(*image, {x, y, width, height});
  }

 private:
  ui::Canvas& canvas_;
  const ui::Font& font_;
};

}  // namespace kx
