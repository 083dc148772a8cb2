// The rows of report.kxs, drawn with Pango into a PDF.
#include <cairo-pdf.h>
#include <pango/pangocairo.h>
#include <sqlite3.h>
#include <stdio.h>

static cairo_t* cairo;
static PangoLayout* layout;

// With to_the_left set, x is the right edge: the width comes in Pango units, so it is divided by
// PANGO_SCALE before it is subtracted. Otherwise the width stays 0 and x is the left edge.
static void draw(const char* text, double x, double y, int to_the_left) {
  int width = 0;
  pango_layout_set_text(layout, text, -1);
  if (to_the_left) pango_layout_get_size(layout, &width, NULL);
  cairo_move_to(cairo, x - (double)width / PANGO_SCALE, y);
  pango_cairo_show_layout(cairo, layout);
}

int main(void) {
  sqlite3* db;
  sqlite3_stmt* rows;
  sqlite3_open("sales.db", &db);
  sqlite3_prepare_v2(db, "select customer, printf('%,.2f', amount) from sale order by city, amount desc", -1, &rows,
                     NULL);
  cairo_surface_t* pdf = cairo_pdf_surface_create("peer.pdf", 595, 842);
  cairo = cairo_create(pdf);
  layout = pango_cairo_create_layout(cairo);
  pango_layout_set_font_description(layout, pango_font_description_from_string("Liberation Sans 9px"));
  for (int line = 0; sqlite3_step(rows) == SQLITE_ROW;) {
    draw((const char*)sqlite3_column_text(rows, 0), 60, 100 + 14 * line, 0);
    draw((const char*)sqlite3_column_text(rows, 1), 400, 100 + 14 * line, 1);
    // The 46th row stands at 100 + 14 * 45 = 730 on a page 842 high; then the count starts again
    // for the next page.
    if (++line == 46) cairo_show_page(cairo), line = 0;
  }
  // Nothing here releases the context or the surface, so this call is what completes the file.
  cairo_surface_finish(pdf);
}
