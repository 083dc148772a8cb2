// The least that first pixels can cost: Cairo and Pango are loaded, and 200 framed texts are drawn.
#include <pango/pangocairo.h>
#include <stdio.h>

int main(void) {
  cairo_t* canvas = cairo_create(cairo_image_surface_create(CAIRO_FORMAT_ARGB32, 1280, 800));
  cairo_set_source_rgb(canvas, 0.95, 0.95, 0.95);
  cairo_paint(canvas);
  cairo_set_source_rgb(canvas, 0, 0, 0);
  cairo_set_line_width(canvas, 1);
  PangoLayout* layout = pango_cairo_create_layout(canvas);
  pango_layout_set_font_description(layout, pango_font_description_from_string("Roboto 12px"));
  for (int n = 0; n < 200; ++n) {
    const int x = 8 + n % 10 * 126, y = 8 + n / 10 * 36;
    char text[20];
    snprintf(text, sizeof text, "Button %d", n);
    cairo_rectangle(canvas, x + 0.5, y + 0.5, 118, 26);
    cairo_stroke(canvas);
    pango_layout_set_text(layout, text, -1);
    cairo_move_to(canvas, x + 30, y + 6);
    pango_cairo_show_layout(canvas, layout);
  }
}
