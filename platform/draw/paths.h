// Small steps for those who draw with Cairo itself.
#pragma once

#include <cairo.h>

#include <numbers>

#include "platform/draw/geometry.h"

namespace kx::draw {

inline void use_color(cairo_t* cr, Color c) {
  cairo_set_source_rgba(cr, c.red / 255., c.green / 255., c.blue / 255., c.alpha / 255.);
}

// With corners that are quarters of an ellipse; at their largest they make a whole one.
inline void trace_box(cairo_t* cr, double x, double y, double width, double height, double across, double down) {
  across = std::min(across, width / 2);
  down = std::min(down, height / 2);
  if (across <= 0 || down <= 0) return cairo_rectangle(cr, x, y, width, height);
  cairo_matrix_t before;
  cairo_get_matrix(cr, &before);
  cairo_new_sub_path(cr);
  for (int quarter = 0; quarter < 4; ++quarter) {
    const double center_x = quarter % 3 == 0 ? x + width - across : x + across;
    const double center_y = quarter < 2 ? y + height - down : y + down;
    cairo_translate(cr, center_x, center_y);
    cairo_scale(cr, across, down);
    cairo_arc(cr, 0, 0, 1, quarter * std::numbers::pi / 2, (quarter + 1) * std::numbers::pi / 2);
    cairo_set_matrix(cr, &before);
  }
  cairo_close_path(cr);
}

}  // namespace kx::draw
