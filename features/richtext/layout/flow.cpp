// Heights, lines and scrolling of a band.
#include "features/richtext/layout/flow.h"

#include <algorithm>

namespace kx::richtext {

Flow::Flow(const Document& document, Band band) : document_(document), band_(band) {
  spliced(0, 0, paragraphs().size());
}

void Flow::set_room(const Room& room) {
  if (room == room_) return;
  room_ = room;
  width_ = 0;
  for (size_t i = 0; i < heights_.size(); ++i) set_height(i, guess(*paragraphs()[i]));
  hidden_ = std::min(hidden_, shape(top_)->height() - 1);  // the paragraph at the top may be less high now
}

// The height of a paragraph that isn't laid out. A letter is about half as wide as its font is high, and a line a
// little higher than the font.
int32_t Flow::guess(const Paragraph& paragraph) const {
  const double em = paragraph.end_style.half_points * 96. / 144;  // the font's height in pixels
  double further_lines = 0;
  if (room_.wraps) further_lines = double(paragraph.size()) * em * .47 / std::max(room_.width, 1);
  const double height = (int64_t(further_lines) + 1) * (em * 1.15 + .5) * paragraph.format.spacing / 100;
  return int32_t(std::min(height + pixels(paragraph.format.gap), 1e8));
}

void Flow::set_height(size_t paragraph, int32_t height) {
  const int32_t growth = height - heights_[paragraph];
  heights_[paragraph] = height;
  height_ += growth;
  if (paragraph < summed_) sum_ += growth;
}

void Flow::spliced(size_t first, size_t removed, size_t added) {
  for (size_t i = first; i < first + removed; ++i) set_height(i, 0);
  const auto at = heights_.begin() + ptrdiff_t(first);
  if (added > removed) heights_.insert(at, added - removed, 0);
  else heights_.erase(at, at + ptrdiff_t(removed - added));

  // `sum_` is the height of the first `summed_` paragraphs. If all that were replaced are among these, so are the new
  // ones. If only some are, the sum now ends in front of those that were replaced.
  if (summed_ > first && summed_ >= first + removed) summed_ += added - removed;
  else if (summed_ > first) summed_ = first;
  for (size_t i = first; i < first + added; ++i) set_height(i, guess(*paragraphs()[i]));

  // The window's top stays with its paragraph. If that paragraph was replaced itself, the top goes to the first new
  // one. But when a part of the text was replaced by as many paragraphs as before, somebody has typed or formatted, and
  // nothing should jump.
  const bool is_other_text = added != removed || removed == heights_.size();
  const bool is_first_call = removed == 0;  // the constructor's, when there is no top to keep
  if (!is_first_call && top_ >= first + removed) {
    top_ += added - removed;
  } else if (top_ > first && is_other_text) {
    top_ = first;
    hidden_ = 0;
  }
  if (added == heights_.size()) width_ = 0;  // everything is new
}

ShapeRef Flow::shape(size_t paragraph) {
  const ShapeRef made = shape_of(*paragraphs()[paragraph], room_, document_.values);
  set_height(paragraph, made->height());
  width_ = std::max(width_, made->width());
  return made;
}

// ---- Lines

Range Flow::range_of(Line line) {
  const ShapeRef lines = shape(line.paragraph);
  return {{line.paragraph, lines->line_start(line.index)}, {line.paragraph, lines->line_end(line.index)}};
}

size_t Flow::number_of(Line line) {
  for (size_t i = 0; i < line.paragraph; ++i) line.index += shape(i)->line_count();
  return line.index;
}

std::optional<Flow::Line> Flow::line_numbered(size_t number) {
  for (size_t i = 0; i < heights_.size(); ++i) {
    const size_t count = shape(i)->line_count();
    if (number < count) return Line{i, number};
    number -= count;
  }
  return {};
}

// The number that a line after the last paragraph would have.
size_t Flow::line_count() { return number_of({heights_.size(), 0}); }

Flow::Line Flow::moved(Line line, int64_t by) {
  const auto count = [&] { return int64_t(shape(line.paragraph)->line_count()); };
  int64_t index = int64_t(line.index) + by;
  while (index < 0 && line.paragraph > 0) {
    --line.paragraph;
    index += count();
  }
  while (index >= count() && line.paragraph + 1 < heights_.size()) {
    index -= count();
    ++line.paragraph;
  }
  return {line.paragraph, size_t(std::clamp<int64_t>(index, 0, count() - 1))};
}

// ---- The window

// Brings `sum_` to the window's top. That costs as much as was scrolled since the last time, however long the text is.
int32_t Flow::position() {
  while (summed_ < top_) {
    sum_ += heights_[summed_];
    ++summed_;
  }
  while (summed_ > top_) {
    --summed_;
    sum_ -= heights_[summed_];
  }
  return int32_t(std::min<int64_t>(sum_ + hidden_, height()));
}

Flow::Line Flow::top_line() {
  const ShapeRef lines = shape(top_);
  size_t index = 0;
  while (index + 1 < lines->line_count() && lines->line_bounds(index).bottom() <= hidden_) ++index;
  return {top_, index};
}

void Flow::scroll_to(Line line) {
  top_ = line.paragraph;
  hidden_ = shape(top_)->line_bounds(line.index).y;
}

// Measures only the paragraphs that are passed.
void Flow::scroll_by(int32_t pixels) {
  hidden_ += pixels;
  while (hidden_ < 0 && top_ > 0) {
    --top_;
    hidden_ += shape(top_)->height();
  }
  while (top_ + 1 < heights_.size() && hidden_ >= shape(top_)->height()) {
    hidden_ -= heights_[top_];
    ++top_;
  }
  hidden_ = std::max(hidden_, 0);
}

// Goes by the heights as they are known or guessed, so that a long text needn't be laid out.
void Flow::jump_to(int32_t position) {
  top_ = 0;
  while (top_ + 1 < heights_.size() && position >= heights_[top_]) {
    position -= heights_[top_];
    ++top_;
  }
  hidden_ = 0;
  scroll_by(position);
}

std::vector<Flow::Seen> Flow::seen(int32_t window_height) {
  std::vector<Seen> all;
  int32_t y = -hidden_;
  for (size_t i = top_; i < heights_.size(); ++i) {
    if (!all.empty() && y >= window_height) break;
    all.push_back({i, shape(i), y});
    y += heights_[i];
  }
  return all;
}

void Flow::fill(int32_t window_height) {
  scroll_by(0);  // `hidden_` may be more than the top paragraph's height, if that has changed
  const Seen last = seen(window_height).back();
  scroll_by(std::min(last.y + last.shape->height() - window_height, 0));
}

std::optional<int32_t> Flow::y_of(size_t paragraph, int32_t window_height) {
  for (const Seen& one : seen(window_height))
    if (one.paragraph == paragraph) return one.y;
  return {};
}

// Scrolls only if the place is out of sight: to the top of the window, or to its end if the place lies below.
void Flow::reveal(Place place, int32_t window_height) {
  const draw::Rect caret = shape(place.paragraph)->caret_at(place.offset);
  const std::optional<int32_t> y = y_of(place.paragraph, window_height);
  const bool is_above = y ? *y + caret.y < 0 : place.paragraph < top_;
  const bool is_below = !y || *y + caret.bottom() > window_height;
  const bool is_shown = !is_above && !is_below;
  if (is_shown) return;
  top_ = place.paragraph;
  hidden_ = caret.y;
  if (!is_above) scroll_by(caret.height - window_height);  // back, until the caret is at the window's end
}

Flow::Seen Flow::seen_at(int32_t y) {
  Seen one{top_, shape(top_), -hidden_};
  while (y < one.y && one.paragraph > 0) {
    --one.paragraph;
    one.shape = shape(one.paragraph);
    one.y -= one.shape->height();
  }
  while (y >= one.y + one.shape->height() && one.paragraph + 1 < heights_.size()) {
    one.y += one.shape->height();
    ++one.paragraph;
    one.shape = shape(one.paragraph);
  }
  return one;
}

}  // namespace kx::richtext
