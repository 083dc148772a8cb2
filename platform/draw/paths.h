// Small steps for those who draw with Cairo itself.
#pragma once

#include <cairo.h>

#include <numbers>

#include "platform/draw/geometry.h"

namespace kx::draw {

inline void use_color(cairo_t* cr, Color c) {
  cairo_set_source_rgba(cr, c.red / 255., c.green / 255., c.blue / 255., c.alpha / 255.);
}

// Adds a rectangle to the path. Its corners are quarters of an ellipse with the radii `across` and `down`; at their
// largest they make a whole ellipse.
inline void trace_box(cairo_t* cr, double x, double y, double width, double height, double across, double down) {
  across = std::min(across, width / 2);
  down = std::min(down, height / 2);
  if (across <= 0 || down <= 0) return cairo_rectangle(cr, x, y, width, height);
  cairo_matrix_t before;
  cairo_get_matrix(cr, &before);
  cairo_new_sub_path(cr);
  for (int quarter = 0; quarter < 4; ++quarter) {  // clockwise from the lower right
    const bool is_right = quarter == 0 || quarter == 3;
    const bool is_lower = quarter < 2;
    const double center_x = is_right ? x + width - across : x + across;
    const double center_y = is_lower ? y + height - down : y + down;
    // A circle of radius 1, stretched to the ellipse.
    cairo_translate(cr, center_x, center_y);
    cairo_scale(cr, across, down);
    cairo_arc(cr, 0, 0, 1, quarter * std::numbers::pi / 2, (quarter + 1) * std::numbers::pi / 2);
    cairo_set_matrix(cr, &before);
  }
  cairo_close_path(cr);
}

}  // namespace kx::draw
