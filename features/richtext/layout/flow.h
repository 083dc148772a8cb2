// A band of a document, as a person scrolls through it in a window. Only what shows is laid out; the heights of all
// other paragraphs are guesses. The window's top is tied to a paragraph, so that nothing jumps when a guess above it is
// corrected.
#pragma once
#include "features/richtext/layout/shape.h"

namespace kx::richtext {

class Flow {
 public:
  Flow(const Document&, Band);

  const Room& room() const { return room_; }  // the width, and what else the layout depends on
  void set_room(const Room&);
  void spliced(size_t first, size_t removed, size_t added);  // paragraphs of the document were replaced
  ShapeRef shape(size_t paragraph);  // lays the paragraph out, so its height is no guess any more

  // ---- Lines, counted from 0. The number of a line is known only once all text in front of it is laid out.

  struct Line {
    size_t paragraph = 0;
    size_t index = 0;  // within the paragraph
  };
  Line line_at(Place place) { return {place.paragraph, shape(place.paragraph)->line_of(place.offset)}; }
  Range range_of(Line);  // without the line break at the end
  size_t number_of(Line);
  std::optional<Line> line_numbered(size_t);
  size_t line_count();
  Line moved(Line, int64_t by);  // so many lines further down, at most to the last line; `by` may be negative

  // ---- The window: y counts from its top

  // Of the whole band. At most half of what fits into the type, so that the height of a window can be added.
  int32_t height() const { return int32_t(std::min<int64_t>(height_, INT32_MAX / 2)); }
  int32_t width() const { return width_; }  // of the widest paragraph that has been seen
  int32_t position();                       // of the window's top
  Line top_line();
  void scroll_to(Line);
  void scroll_by(int32_t pixels);
  void jump_to(int32_t position);
  // Lays out what shows, and scrolls back until no room is left below the end.
  void fill(int32_t window_height);
  void reveal(Place, int32_t window_height);  // scrolls until the place shows
  // Where the paragraph begins; nothing while all of it is out of sight.
  std::optional<int32_t> y_of(size_t paragraph, int32_t window_height);

  // A paragraph that shows in the window.
  struct Seen {
    size_t paragraph;
    ShapeRef shape;
    int32_t y;
  };
  std::vector<Seen> seen(int32_t window_height);
  Seen seen_at(int32_t y);  // the nearest paragraph, also outside the window

 private:
  const Paragraphs& paragraphs() const { return document_.bands[band_]; }
  int32_t guess(const Paragraph&) const;
  void set_height(size_t paragraph, int32_t);

  const Document& document_;
  const Band band_;
  Room room_;
  std::vector<int32_t> heights_;  // of all paragraphs, measured or guessed
  int64_t height_ = 0;            // their sum
  int32_t width_ = 0;
  size_t top_ = 0;      // the paragraph at the window's top
  int32_t hidden_ = 0;  // how much of that paragraph lies above the window
  size_t summed_ = 0;   // how many paragraphs, from the first one, `sum_` is for
  int64_t sum_ = 0;     // their height, so that position() needn't add up all of them
};

}  // namespace kx::richtext
