// A paragraph laid out in lines, for a window or for paper. Lengths are pixels from the left margin and from the
// paragraph's top.
#pragma once
#include "features/richtext/model/document.h"

namespace kx::richtext {

// All that a layout depends on besides the paragraph and the values.
struct Room {
  int32_t width = 600;
  int32_t height = 0;  // not 0: larger pictures shrink until they fit into width and height
  bool wraps = true;
  bool is_paper = false;
  bool names_all_fields = false;    // fields show their names in place of their values
  bool names_empty_fields = false;  // fields without a value show their names
  bool operator==(const Room&) const = default;
};

// What the fields for page numbers show.
struct Numbers {
  int32_t page = 0;  // 0: there are no pages
  int32_t pages = 0;
};

// How a paragraph is painted.
struct Ink {
  draw::Color fields = draw::transparent;  // a tint behind fields
  bool returns = false;                    // a sign for each end of a paragraph, and for each line break in one
  bool spaces = false;                     // a dot for each blank
  bool tabs = false;                       // an arrow for each tab
  bool frames = false;                     // frames in place of pictures
};

// The paragraph's text and what is shown differ in length: a field is one character of the text, and shows its value.
// "Offset" is always a place in the text, "position" one in what is shown.
struct Shape {
  // Where a field or picture is.
  struct Spot {
    size_t offset;
    size_t start;  // this and the end are positions
    size_t end;
    ObjectRef object;
    draw::Size size;  // of a picture
  };

  Room room;
  std::u16string shown;
  std::vector<Spot> spots;
  draw::TextLayout layout;
  int32_t x = 0;    // where the layout begins; its own places count from there
  draw::Font font;  // of an empty paragraph
  int32_t gap = 0;  // below the lines

  int32_t height() const { return layout.size().height + gap; }
  int32_t width() const;
  size_t line_count() const { return layout.lines().size(); }
  draw::Rect line_bounds(size_t line) const { return layout.lines()[line].bounds.moved(x, 0); }

  // A field belongs to the line in which it begins.
  size_t line_of(size_t offset) const { return layout.line_of(shown_position(offset)); }
  size_t line_start(size_t line) const { return offset_of(layout.lines()[line].start, Side::behind); }
  size_t line_end(size_t line) const;    // in front of a line break
  size_t last_caret(size_t line) const;  // the last place that still shows in that line
  draw::Rect caret_at(size_t offset) const { return layout.caret_at(shown_position(offset)).moved(x, 0); }
  size_t offset_at(draw::Point) const;
  std::optional<size_t> object_at(draw::Point) const;
  size_t step(size_t offset, int direction, bool by_word) const;  // direction: 1 or -1. At an end: unchanged
  std::pair<size_t, size_t> word_at(size_t offset) const;

  // Paints the lines from `first` to before `end`. The point is where the left margin and the paragraph's top would be.
  void paint(draw::Canvas&, draw::Point, size_t first, size_t end, const Ink&) const;
  // Paints what is selected from one offset to another, and perhaps the end of the paragraph.
  void paint_selection(draw::Canvas&, draw::Point, size_t from, size_t to, bool with_end, draw::Color) const;

 private:
  size_t shown_position(size_t offset) const;
  // A position within a field's value has no offset of its own: it becomes that on one side of the field.
  enum class Side { before, behind };
  size_t offset_of(size_t position, Side) const;
  std::vector<draw::Rect> places_of(const Spot&) const;
  bool ends_with_break(size_t line) const;  // not for the last line
  void paint_objects(draw::Canvas&, draw::Point, size_t first, size_t end, const Ink&) const;
  void paint_signs(draw::Canvas&, draw::Point, size_t line, const Ink&) const;
};
using ShapeRef = std::shared_ptr<const Shape>;

// Lays the paragraph out, unless the layout that it has kept still holds.
ShapeRef shape_of(const Paragraph&, const Room&, const Values&, Numbers = {});
draw::Font font_of(const Style&);

}  // namespace kx::richtext
