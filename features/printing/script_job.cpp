// Text that scripts print, and that goes on from page to page. It is laid out in the job's own units, 1/1000 inch, so
// that widths are as exact as scripts can ask for.
#include "features/printing/script_job.h"

#include <cmath>

namespace kx::printing {
namespace {

constexpr int32_t margin = 250;  // on each side, in 1/1000 inch
constexpr draw::Color black{};

draw::TextLayout one_line(Text text, const draw::Font& font) {
  return {text, font, {.single_line = true, .for_paper = true}};
}

}  // namespace

draw::Size ScriptJob::room() const {
  return {mils(job->paper().width) - 2 * margin, mils(job->paper().height) - 2 * margin};
}

int32_t ScriptJob::set_font(int number) {
  font_ = number;
  return one_line({}, font()).size().height;  // even an empty line is as high as its font wants
}

void ScriptJob::add_blank_pages() {
  for (; blank_pages_ > 0; --blank_pages_) {
    job->begin_page(job->paper());
    job->end_page();
  }
}

// The canvas counts in 1/96 inch from the page's corner, scripts in 1/1000 inch from where the margins meet.
void ScriptJob::draw(const std::function<void(draw::Canvas&)>& marks) {
  add_blank_pages();
  draw::Canvas& canvas = job->canvas();
  const draw::Canvas::Clipped restored(canvas, canvas.clip());  // gives the canvas its own scale back at the end
  canvas.scale(96 / 1000.);
  canvas.translate(margin, margin);
  marks(canvas);
}

void ScriptJob::turn_page() {
  if (job->has_page()) job->end_page();
  else ++blank_pages_;  // a page begins with its first mark
  cursor_ = {};
  line_height_ = 0;
  filled_.clear();
}

// Blank pages that the script has turned come in front of the pages that a report adds next.
void ScriptJob::leave_page() {
  job->end_page();
  add_blank_pages();
  cursor_ = {};
  line_height_ = 0;
  filled_.clear();
}

void ScriptJob::end_line() {
  cursor_ = {0, cursor_.y + int32_t(std::lround(line_height_ * spacing_))};
  line_height_ = 0;
  filled_.clear();
}

// Whether a text from `from` to `to` would cover one of the open line, or stick to one without a gap. A text that goes
// on where another ends does neither.
bool ScriptJob::is_filled(int32_t from, int32_t to) const {
  const int32_t gap = int32_t(font().height / 10);  // less would look like one word
  return std::ranges::any_of(filled_, [&](const auto& other) {
    const auto [start, end] = other;
    return from != end && from < end + gap && to > start;
  });
}

// The paragraph's first line begins at the cursor, the others at `left`. Afterwards the cursor is at the paragraph's
// end.
void ScriptJob::write_paragraph(Text text, int32_t left) {
  const draw::Size page = room();
  // A line is full when there is no room for one more character, which may be as wide as the font is high.
  const bool is_line_full = cursor_.x > left && cursor_.x + font().height > page.width;
  if (is_line_full && !text.empty()) {
    end_line();
    cursor_.x = left;
  }
  const int32_t width = std::max(page.width - left, int32_t(font().height));  // at least one character
  const draw::TextLayout layout(text, font(),
                                {.wrap_width = width, .for_paper = true, .first_indent = cursor_.x - left});
  for (size_t i = 0; i < layout.lines().size(); ++i) {
    const draw::TextLine& line = layout.lines()[i];
    const int32_t from = left + line.bounds.x;
    const int32_t to = left + line.bounds.right();
    // Blanks at the end leave their room to other texts, unless a line shows them.
    const Text shown = text.substr(line.start, line.end - line.start);
    const Text blanks = font().underline ? Text() : shown.substr(shown.find_last_not_of(u' ') + 1);
    const int32_t end_of_letters = to - (blanks.empty() ? 0 : width_of(blanks));
    const bool has_letters = end_of_letters > from;
    if (i || (has_letters && is_filled(from, end_of_letters))) end_line();
    // A line without enough room below the cursor begins a new page, unless the cursor is at the top of a page already.
    if (cursor_.y > 0 && cursor_.y + line.bounds.height > page.height) turn_page();
    if (line.end > line.start) {
      // text_line() takes the place of the whole layout's corner, and the line lies `bounds.y` below that corner.
      draw([&](draw::Canvas& canvas) { canvas.text_line(layout, i, {left, cursor_.y - line.bounds.y}, black); });
      cursor_.x = to;
      if (has_letters) filled_.emplace_back(from, end_of_letters);
    } else if (!cursor_.x) {
      cursor_.x = left;  // an empty line has its end where lines begin
    }
    line_height_ = std::max(line_height_, line.bounds.height);
  }
}

// Each line of the text is a paragraph that begins at the tab, and a form feed turns the page.
void ScriptJob::write(int32_t tab_before, Text text, int32_t tab_after) {
  const int32_t left = std::max(0, tab_before);
  if (tab_before >= 0) cursor_.x = left;
  for (;;) {
    const size_t end = text.find_first_of(u"\r\n\f");
    write_paragraph(text.substr(0, end), left);
    if (end == text.npos) break;
    if (text[end] == u'\f') turn_page();
    else end_line();
    cursor_.x = left;
    const bool is_pair = text.substr(end, 2) == u"\r\n";  // which ends one line, not two
    text.remove_prefix(end + (is_pair ? 2 : 1));
  }
  if (tab_after >= 0) cursor_.x = tab_after;
  else end_line();
}

// Prints a text at any place, even across other texts or the edge of the page. The cursor doesn't move.
int32_t ScriptJob::write_at(Text text, draw::Point at, std::optional<int> font_number) {
  const draw::TextLayout layout(text, fonts_.at(font_number.value_or(font_)), {.for_paper = true});
  if (!text.empty()) draw([&](draw::Canvas& canvas) { canvas.text(layout, at, black); });
  return at.x + layout.lines().back().bounds.right();
}

int32_t ScriptJob::width_of(Text text) const { return one_line(text, font()).size().width; }

}  // namespace kx::printing
