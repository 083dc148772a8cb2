// A document on paper: where its pages break, and what each one shows. Preview, printing and PDF all use this. Lengths
// are pixels, 96 to the inch.
#pragma once
#include "features/richtext/layout/shape.h"

namespace kx::richtext {

class Pages {
 public:
  Pages(const Document&, draw::Size paper, bool with_header_and_footer);

  draw::Size paper() const { return paper_; }
  int32_t count() const { return int32_t(pages_.size()); }
  int32_t page_of(Place) const;  // from 1, as all pages here

  // The body is as it was laid out. Header and footer are taken from the document, which events may have changed.
  void paint(draw::Canvas&, int32_t page, const Document&) const;

 private:
  // What a page has of a paragraph.
  struct Piece {
    size_t paragraph;
    ShapeRef shape;
    size_t first;  // the first line, and the one after the last
    size_t end;
    int32_t y;  // where the paragraph's top is in the body; negative if it began on an earlier page
  };
  Room room() const;  // for header and footer
  // `Numbers` are the page and the count of pages, which a header or footer can show.
  int32_t band_height(const Document&, Band, Numbers) const;
  void paint_band(draw::Canvas&, const Document&, Band, Numbers) const;
  void break_pages(const Document&, int32_t expected_count);

  draw::Size paper_;
  draw::Rect body_;  // where the text is, between header and footer
  int32_t header_top_ = 0;
  int32_t footer_bottom_ = 0;
  bool with_header_and_footer_;
  std::vector<std::vector<Piece>> pages_;  // what each page has of the body, from its top
};

}  // namespace kx::richtext
