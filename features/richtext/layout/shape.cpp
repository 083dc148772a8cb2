// Lays a paragraph out, finds places in it and paints it.
#include "features/richtext/layout/shape.h"

#include <algorithm>
#include <cmath>

namespace kx::richtext {

using draw::Canvas, draw::Point, draw::Rect;

namespace {

// In pixels.
constexpr int32_t usual_tab = 48;    // half an inch, the distance of tab stops that nobody has set
constexpr int32_t least_width = 24;  // of lines, whatever the indents
constexpr draw::Color sign_color = draw::Color::hex(0x5B8FD9);
constexpr draw::Color frame_color = draw::Color::hex(0x8B929C);

// What stands in the place of a field: its value, with one character for each end of a line, or its name.
std::u16string shown_value(const Object& field, const Room& room, const Values& values, Numbers numbers) {
  const bool is_page = same_name(field.name, page_field);
  const bool is_count = same_name(field.name, pages_field);
  if (is_page && numbers.page > 0) return longlong_text(numbers.page);
  if (is_count && numbers.page > 0) return longlong_text(numbers.pages);
  const Text value = value_of(values, field.name);
  const std::u16string name = u'«' + field.name + u'»';
  if (is_page || is_count) return name;
  if (room.names_all_fields) return name;
  if (room.names_empty_fields && value.empty()) return name;
  std::u16string shown;
  for (size_t i = 0; i < value.size(); ++i) {
    if (value.substr(i, 2) == u"\r\n") continue;  // the \n becomes the line break
    const bool ends_line = value[i] == u'\r' || value[i] == u'\n';
    shown += ends_line ? line_break : value[i];
  }
  return shown;
}

draw::Size fitted(draw::Size twips, int32_t width, int32_t height) {
  const double own_width = twips.width / double(twips_per_pixel);
  const double own_height = twips.height / double(twips_per_pixel);
  double scale = 1;
  if (height) scale = std::min({1., width / own_width, height / own_height});
  const auto side = [scale](double own) { return std::max(int32_t(std::lround(own * scale)), 1); };
  return {side(own_width), side(own_height)};
}

// Raised and lowered text is smaller; its distance from the baseline goes by the full size.
draw::TextRun text_run(const Style& style) {
  draw::TextRun run{.font = font_of(style), .color = style.color};
  if (style.has(subscript) || style.has(superscript)) {
    const double rise = style.has(subscript) ? -.15 : .33;  // of the font's height
    run.rise = int32_t(std::lround(run.font.height * rise));
    run.font.height *= .66f;
  }
  return run;
}

// The tab stops of a paragraph, in pixels from `origin`, where its layout begins. After the paragraph's own stops
// there is one every half inch; two are enough, since the layout repeats the last distance.
//
// An amount with two decimal places ends at its decimal stop, just as amounts end at a right stop, so columns of both
// kinds line up. For that, the decimal point itself has to stand further left.
std::vector<int32_t> tab_stops(const Format& format, int32_t origin, const draw::Font& font) {
  Format all = format;
  if (format.first < 0) all.add_tab_stop({format.left});  // a tab after a bullet leads to where the other lines begin
  const auto width_of = [&](Text text) { return draw::measure(text, font, {.for_paper = true}).width; };
  std::vector<int32_t> stops;
  int32_t last = 0;
  for (const auto& [at, align] : all.tab_stops) {
    last = pixels(at) - origin;
    int32_t decimals = 0;  // their width, from the point's middle
    if (align == draw::TabAlign::decimal) decimals = width_of(u".00") - width_of(u".") / 2;
    stops.push_back(draw::tab_stop(last - decimals, align));
  }
  const int32_t next_usual = (std::max(last, 0) + origin) / usual_tab + 1;  // how many half inches from the margin
  for (const int32_t half_inches : {next_usual, next_usual + 1}) stops.push_back(half_inches * usual_tab - origin);
  return stops;
}

ShapeRef make_shape(const Paragraph& paragraph, const Room& room, const Values& values, Numbers numbers) {
  // The layout begins at `x`, with whatever stands further left: the first line or the others. Where lines wrap,
  // indents that leave no room give way.
  const Format& format = paragraph.format;
  const int32_t most_indent = room.wraps ? std::max(room.width - least_width, 0) : INT32_MAX;
  int32_t x = std::clamp(pixels(format.left + std::min(format.first, 0)), 0, most_indent);
  const int32_t width = std::max(room.width - x - pixels(format.right), least_width);
  const int32_t most_first_indent = room.wraps ? width - least_width : INT32_MAX;

  std::u16string shown;
  std::vector<Shape::Spot> spots;
  std::vector<draw::TextRun> runs;
  paragraph.each_run(0, paragraph.size(), [&](size_t start, size_t end, const Run& run) {
    draw::TextRun& made = runs.emplace_back(text_run(run.style));
    made.start = shown.size();
    const bool is_field = run.object && run.object->is_field();
    if (is_field) shown += shown_value(*run.object, room, values, numbers);
    else shown.append(paragraph.text, start, end - start);
    if (run.object && !is_field) {
      made.object = fitted(run.object->size, width, room.height);
      made.rise = 0;  // a picture stands on the baseline, also between raised letters
    }
    made.end = shown.size();
    if (!run.object) return;
    spots.push_back({.offset = start, .start = made.start, .end = made.end, .object = run.object, .size = made.object});
  });

  const draw::Font font = font_of(paragraph.end_style);
  const std::vector<int32_t> stops = tab_stops(format, x, runs.empty() ? font : runs.front().font);
  draw::TextLayout layout(shown, font,
                          {.align = format.align,
                           .wrap_width = room.wraps ? width : 0,
                           .tab_stops = stops,
                           .for_paper = true,
                           .first_indent = std::clamp(pixels(format.first), -most_first_indent, most_first_indent),
                           .line_spacing = float(format.spacing) / 100},
                          runs);

  // Lines that don't wrap are aligned only among each other. So the layout moves by none, half or all of the room that
  // is left, as Align counts left, center and right.
  if (!room.wraps) x += std::max(width - layout.size().width, 0) * int32_t(format.align) / 2;
  return std::make_shared<Shape>(Shape{.room = room,
                                       .shown = std::move(shown),
                                       .spots = std::move(spots),
                                       .layout = std::move(layout),
                                       .x = x,
                                       .font = font,
                                       .gap = pixels(format.gap)});
}

}  // namespace

draw::Font font_of(const Style& style) {
  return {.face = style.face,
          .height = float(style.half_points) * 96 / 144,  // pixels: 96 to the inch, which has 144 half points
          .weight = int16_t(style.has(bold) ? 700 : 400),
          .italic = style.has(italic),
          .underline = style.has(underline),
          .strikeout = style.has(strikeout)};
}

// A paragraph keeps two layouts, one for the window and one for paper. Each holds as long as it has the same room and
// the fields show the same.
ShapeRef shape_of(const Paragraph& paragraph, const Room& room, const Values& values, Numbers numbers) {
  ShapeRef& kept = paragraph.shapes[room.is_paper];
  const auto still_shows = [&](const Shape::Spot& spot) {
    if (!spot.object->is_field()) return true;
    const Text shown = Text(kept->shown).substr(spot.start, spot.end - spot.start);
    return shown == shown_value(*spot.object, room, values, numbers);
  };
  const bool still_holds = kept && kept->room == room && std::ranges::all_of(kept->spots, still_shows);
  if (!still_holds) kept = make_shape(paragraph, room, values, numbers);
  return kept;
}

// ---- Places

int32_t Shape::width() const {
  int32_t widest = 0;
  for (const draw::TextLine& line : layout.lines()) widest = std::max(widest, line.bounds.right());
  return x + widest;
}

// Only objects differ in length, so this counts from the end of the last one before the offset.
size_t Shape::shown_position(size_t offset) const {
  const auto behind = std::ranges::lower_bound(spots, offset, {}, &Spot::offset);
  if (behind == spots.begin()) return offset;
  const Spot& before = behind[-1];
  return before.end + (offset - before.offset - 1);
}

size_t Shape::offset_of(size_t position, Side side) const {
  const auto behind = std::ranges::lower_bound(spots, position, {}, &Spot::start);
  if (behind == spots.begin()) return position;
  const Spot& before = behind[-1];
  if (position >= before.end) return before.offset + 1 + (position - before.end);
  return side == Side::behind ? before.offset + 1 : before.offset;
}

bool Shape::ends_with_break(size_t line) const {
  const size_t next = layout.lines()[line + 1].start;
  return next > 0 && shown[next - 1] == line_break;
}

// The paragraph, or the text in front of a line break, may end with a field that shows nothing. In front of it and
// after it the position is the same, so the offset after it is taken from the field.
size_t Shape::line_end(size_t line) const {
  size_t end = shown.size();
  if (line + 1 < line_count()) {
    end = layout.lines()[line + 1].start;
    if (!ends_with_break(line)) return offset_of(end, Side::behind);
    --end;
  }
  const auto further = std::ranges::upper_bound(spots, end, {}, &Spot::end);
  const bool ends_with_object = further != spots.begin() && further[-1].end == end;
  if (ends_with_object) return further[-1].offset + 1;
  return offset_of(end, Side::behind);
}

// Where a long line was wrapped, its end is also the start of the next line, and the caret shows there. A line that
// lies wholly within a field's value has only one offset, the one after the field.
size_t Shape::last_caret(size_t line) const {
  const size_t end = line_end(line);
  const bool is_shown_here = line_of(end) == line || end == line_start(line);
  if (is_shown_here) return end;
  return step(end, /*direction=*/-1, /*by_word=*/false);
}

// Within a field, this is the nearer of the field's two sides.
size_t Shape::offset_at(Point at) const {
  at.x -= x;
  const size_t position = layout.position_at(at);
  const size_t before = offset_of(position, Side::before);
  const size_t behind = offset_of(position, Side::behind);
  const bool is_nearer_before = position - shown_position(before) < shown_position(behind) - position;
  if (is_nearer_before) return before;
  return behind;
}

// A field may go on in further lines; a picture stands on the baseline.
std::vector<Rect> Shape::places_of(const Spot& spot) const {
  if (spot.object->is_field()) return layout.covering(spot.start, spot.end);
  const std::vector<Rect> covered = layout.covering(spot.start, spot.end);
  int32_t left = layout.caret_at(spot.start).x;
  if (!covered.empty()) left = covered[0].x;
  const int32_t baseline = layout.lines()[layout.line_of(spot.start)].baseline;
  return {{left, baseline - spot.size.height, spot.size.width, spot.size.height}};
}

std::optional<size_t> Shape::object_at(Point at) const {
  for (const Spot& spot : spots)
    for (const Rect place : places_of(spot))
      if (place.moved(x, 0).contains(at)) return spot.offset;
  return {};
}

size_t Shape::step(size_t offset, int direction, bool by_word) const {
  // A field or picture is passed at once.
  const bool back = direction < 0;
  const size_t passed = back ? offset - 1 : offset;  // back from 0 that is a huge number, where no object is
  const bool passes_object = std::ranges::binary_search(spots, passed, {}, &Spot::offset);
  if (passes_object) return back ? passed : passed + 1;

  const size_t position = shown_position(offset);
  size_t next = position;
  if (by_word) next = layout.word_edge(position, direction);
  else next = layout.next_character(position, direction);
  if (next == position) return offset;
  const size_t reached = offset_of(next, back ? Side::before : Side::behind);
  if (!back || by_word) return reached;
  // A field that shows nothing has the same position in front and behind, so going back over a character would also
  // pass such a field in front of it. But the field is a step of its own: the caret goes back by no more than the
  // characters that it has passed.
  return std::max(reached, offset - std::min(offset, position - next));
}

std::pair<size_t, size_t> Shape::word_at(size_t offset) const {
  if (std::ranges::binary_search(spots, offset, {}, &Spot::offset)) return {offset, offset + 1};
  const auto [start, end] = layout.word_at(shown_position(offset));
  return {offset_of(start, Side::before), offset_of(end, Side::behind)};
}

// ---- Painting

// What lies behind the text: the tint of fields, and pictures.
void Shape::paint_objects(Canvas& canvas, Point at, size_t first, size_t end, const Ink& ink) const {
  const int32_t top = line_bounds(first).y;
  const int32_t bottom = line_bounds(end - 1).bottom();
  for (const Spot& spot : spots) {
    if (spot.end < layout.lines()[first].start || spot.start > layout.lines()[end - 1].end) continue;
    for (const Rect place : places_of(spot)) {
      const int32_t middle = place.y + place.height / 2;
      if (middle < top || middle >= bottom) continue;  // the part of a field in other lines
      if (spot.object->is_field()) {
        if (ink.fields.alpha) canvas.fill(place.moved(at), ink.fields);
      } else if (ink.frames) {
        canvas.rectangle(place.moved(at), {frame_color});
      } else {
        canvas.image(*spot.object->image, place.moved(at));
      }
    }
  }
}

void Shape::paint(Canvas& canvas, Point at, size_t first, size_t end, const Ink& ink) const {
  at.x += x;
  paint_objects(canvas, at, first, end, ink);
  const Rect seen = canvas.clip();
  for (size_t line = first; line < end; ++line) {
    const Rect bounds = line_bounds(line).moved(0, at.y).inset(0, -4);  // accents and tails reach beyond their line
    if (bounds.bottom() <= seen.y || bounds.y >= seen.bottom()) continue;
    canvas.text_line(layout, line, at, /*color=*/{});  // black, where the style gives no colour
    if (ink.returns || ink.spaces || ink.tabs) paint_signs(canvas, at, line, ink);
  }
}

// These signs lie over the text and take no room, so that lines break as they will on paper.
void Shape::paint_signs(Canvas& canvas, Point at, size_t index, const Ink& ink) const {
  const draw::TextLine& line = layout.lines()[index];
  const draw::Font plain{.face = font.face, .height = font.height};
  const int32_t ascent = draw::metrics(plain).ascent;
  const int32_t dot_y = at.y + line.baseline - ascent / 3;  // about halfway up small letters
  const auto sign = [&](Text text, int32_t left) {
    const int32_t side = 2 * ascent;  // more than any sign needs
    canvas.label(text, {at.x + left, at.y + line.baseline - ascent, side, side}, plain, sign_color,
                 {.vertical = draw::VerticalAlign::top, .for_paper = true});
  };

  for (size_t i = line.start; i < line.end; ++i) {
    if (shown[i] == u' ' && ink.spaces)
      canvas.fill({at.x + layout.caret_at(i).x + ascent / 8, dot_y - 1, 2, 2}, sign_color);
    if (shown[i] == u'\t' && ink.tabs) sign(u"→", layout.caret_at(i).x);
  }
  if (!ink.returns) return;
  if (index + 1 == line_count()) sign(u"¶", line.bounds.right());
  else if (ends_with_break(index)) sign(u"↵", line.bounds.right());
}

void Shape::paint_selection(Canvas& canvas, Point at, size_t from, size_t to, bool with_end, draw::Color color) const {
  at.x += x;
  for (const Rect place : layout.covering(shown_position(from), shown_position(to)))
    canvas.fill(place.moved(at), color);
  const Rect last = layout.lines().back().bounds;
  constexpr int32_t end_width = 5;  // pixels that show the end of the paragraph as selected
  if (with_end) canvas.fill(Rect{last.right(), last.y, end_width, last.height}.moved(at), color);
}

}  // namespace kx::richtext
