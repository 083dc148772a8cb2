// Makes the pieces of a stripe from the items of a band.
#include "features/ravelin/views/layout/composer.h"

#include <cairo.h>
#include <dlfcn.h>

#include <cmath>
#include <ranges>

#include "features/ravelin/charts/crosstab.h"
#include "platform/library/modules.h"

namespace kx::ravelin {
namespace {

// Draws an object that another application has made. False: the library that can do that is missing, or doesn't know
// the object.
bool draw_component(const db::Bytes& bytes, Canvas& canvas, Rect box) {
  using Draw = bool (*)(const db::Bytes&, Canvas&, Rect);
  static void* const library = load_own_library("libkxole_containers.so");
  static const auto draw = reinterpret_cast<Draw>(library ? dlsym(library, "kx_ole_draw_item") : nullptr);
  return draw && draw(bytes, canvas, box);
}

// Makes the letters of a piece smaller until `text` has room in a line. False: it is still too wide at the least size,
// and the letters stay as they were. Paper has no tips that show the whole, but its letters can be finer.
bool shrink(Piece& piece, Text text, Medium medium) {
  const float least_part = medium == Medium::paper ? .3F : .6F;  // of the usual height
  const int32_t room = piece.inner().width;
  if (surely_fits(text, piece.look.font, room)) return true;
  const float whole = piece.look.font.height;
  float part = 1;
  while (part >= least_part) {
    piece.look.font.height = whole * part;
    const int32_t width = width_of(text, piece.look.font);
    if (width <= room) return true;
    // Letters on a screen are whole pixels wide, so a text doesn't shrink as evenly as its font.
    part *= std::min(float(room - 1) / float(width), .97F);
  }
  piece.look.font.height = whole;
  return false;
}

// Half a number is another number, and half a date another date. So one that is too wide is written smaller, or isn't
// shown at all.
void fit_whole(Piece& piece, Medium medium) {
  if (!shrink(piece, piece.text, medium)) piece.text = u"###";
}

// Lines end between words, so the longest word must have room.
void fit_words(Piece& piece, Medium medium) {
  for (const auto word : std::views::split(Text(piece.text), u' '))
    shrink(piece, Text(word.begin(), word.end()), medium);
}

// A total is mostly wider than the figures above it. It grows to the left, into the room that the texts there leave.
// Boxes from right to left are mirrored within `room` to see what is there.
void widen_total(Piece& total, std::span<const Piece> pieces, int32_t room) {
  if (total.look.align != draw::Align::right) return;
  if (surely_fits(total.text, total.look.font, total.inner().width)) return;
  const auto seen = [&](Rect box) { return total.right_to_left ? mirrored(box, room) : box; };
  Rect place = seen(total.box);
  int32_t free_from = 0;  // nothing stands between this x and the total
  for (const Piece& other : pieces) {
    const Rect box = seen(other.box);
    const bool beside = box.y < place.bottom() && box.bottom() > place.y;
    if (!beside || box.x >= place.x) continue;
    // Of a bare text only the letters take room, not the rest of its box.
    const bool only_text = !other.drawing && !other.image && other.options.empty() && other.block->kind != Kind::line;
    const bool bare = only_text && other.look.rim == Rim::none && !other.look.back.alpha;
    const bool from_left = !other.lines && other.look.align == draw::Align::left;
    int32_t end = box.right();
    if (bare && other.text.empty()) {
      end = 0;
    } else if (bare && from_left) {
      const int32_t text_width = width_of(other.text, other.look.font);
      end = std::min(end, box.x + text_width + 2 * text_margin);
    }
    free_from = std::max(free_from, end);
  }
  const int32_t wanted = width_of(total.text, total.look.font) + place.width - total.inner().width;
  const int32_t more = std::clamp(wanted - place.width, 0, std::max(place.x - free_from, 0));
  place.x -= more;
  place.width += more;
  total.box = seen(place);
}

// A text that can't grow is cut short at the foot of its box, between two lines.
void wrap(Piece& piece, bool grows) {
  const int32_t room = std::max(piece.inner().width, 1);
  if (surely_fits(piece.text, piece.look.font, room)) return;
  // The screen measures letters as paper does, so that lines break alike.
  draw::TextStyle style{
      .align = piece.look.align, .wrap_width = room, .right_to_left = piece.right_to_left, .for_paper = true};
  piece.lines = std::make_shared<draw::TextLayout>(piece.text, piece.look.font, style);
  // The tails of the last line's letters may stick out if that spares the text being cut.
  const int32_t tails = draw::metrics(piece.look.font).descent;
  if (grows || piece.lines->size().height <= piece.box.height + tails) return;
  style.ellipsis = true;
  style.most_height = piece.box.height;
  piece.lines = std::make_shared<draw::TextLayout>(piece.text, piece.look.font, style);
}

// Headings end at the same height, just above the rows, however many lines their neighbours have.
void stand_at_foot(std::vector<Piece>& pieces) {
  const auto room_below = [](const Piece& heading) {
    int32_t height = draw::metrics(heading.look.font).height;
    if (heading.lines) height = heading.lines->size().height;
    return heading.box.bottom() - heading.lines_top() - height;
  };
  std::map<int32_t, int32_t> least;  // for each line of headings, by its foot
  const auto is_heading = [](const Piece& piece) { return piece.caption && piece.cell; };
  for (const Piece& piece : pieces | std::views::filter(is_heading)) {
    int32_t& room = least.emplace(piece.box.bottom(), INT32_MAX).first->second;
    room = std::min(room, room_below(piece));
  }
  for (Piece& piece : pieces | std::views::filter(is_heading))
    piece.box.cut_top(room_below(piece) - least[piece.box.bottom()]);
}

// A formula that stands under a column and has its width.
bool is_total(const Piece& piece) {
  if (piece.block->kind != Kind::formula || piece.cell) return false;
  return !piece.block->text(u"under").empty() && !piece.block->find(u"width");
}

// From which height on something lies below a piece, whose top was there before anything grew: from the middle of its
// last line, since boxes are higher than their letters, and on many forms they overlap a little.
int32_t below(const Piece& piece, int32_t top) {
  const int32_t line = draw::metrics(piece.look.font).height;
  const bool has_one_line = piece.first_height < 2 * line;
  return top + piece.first_height - (has_one_line ? piece.first_height : line) / 2;
}

// What lies below pieces that have grown keeps its distance from the lowest of them; the cells beside them grow along.
// Answers what the band gains.
int32_t push_down(std::vector<Piece>& pieces) {
  struct Placed {
    int32_t below;   // what begins from here on lies below the piece
    int32_t before;  // its bottom before anything grew, and now
    int32_t now;
  };
  std::vector<Placed> done;
  // How far something moves down that was at `y`. What reached beyond its top still does, by as much.
  const auto shift_at = [&](int32_t y) {
    int32_t before = INT32_MIN;
    int32_t now = INT32_MIN;
    for (const Placed& above : done) {
      if (above.below > y) continue;
      const int32_t beyond = std::max(above.before - y, 0);
      before = std::max(before, above.before - beyond);
      now = std::max(now, above.now - beyond);
    }
    return now - before;
  };
  std::vector<std::pair<int32_t, Piece*>> from_top;
  for (Piece& piece : pieces) from_top.emplace_back(piece.box.y, &piece);
  std::ranges::sort(from_top);
  for (const auto& [top, piece] : from_top) {
    piece->box.y += shift_at(top);
    done.push_back({below(*piece, top), top + piece->first_height, piece->box.bottom()});
  }
  for (const auto& [top, piece] : from_top) {
    const int32_t bottom = top + piece->first_height;
    if (piece->cell) piece->box.height = std::max(piece->box.height, bottom + shift_at(bottom) - piece->box.y);
  }
  return shift_at(INT32_MAX);  // of what lies below all pieces: the foot of the band
}

}  // namespace

Rect Piece::inner() const {
  Rect all = box.inset(text_margin, 0);
  if (look.rim != Rim::none && look.rim != Rim::underlined) all = all.inset(1, 0);  // the line at each side
  if (arrow && right_to_left) all.cut_left(ui::look::arrow_width - 2);
  else if (arrow) all.cut_right(ui::look::arrow_width - 2);
  return all;
}

// A single line stands in the middle of its box. A box for many lines is filled from the top, as is a very tall one, so
// that addresses beside each other begin alike. Lines that hardly have room move up.
int32_t Piece::lines_top() const {
  const int32_t highest = lines ? std::max(box.height - lines->size().height, 0) : INT32_MAX;
  const int32_t line = draw::metrics(look.font).height;
  const int32_t spare = first_height - line;
  const bool for_lines = editor == Editor::lines;
  const bool has_grown = box.height != first_height;
  if (lines && !cell && !has_grown && !for_lines)
    return box.y + std::clamp((first_height - lines->size().height + 1) / 2, 0, top_of_lines);
  const int32_t most_spare = for_lines || lines ? line : 4 * line;
  if (spare > most_spare) return box.y + std::min(top_of_lines, highest);
  return box.y + std::min((spare + 1) >> 1, highest);  // half of it, rounded up also when it is negative
}

int32_t Piece::top_of_letters() const {
  if (!lines) return lines_top();
  return lines_top() + draw::metrics(look.font).ascent - lines->lines()[0].baseline;
}

Value check_value(const Field& field, bool on) {
  if (!field.choices.empty()) {  // the first stands for "on", the second for "off"
    if (on) return field.choices[0].first;
    if (field.choices.size() < 2) return {};
    return field.choices[1].first;
  }
  Value value;
  parse(on ? u"1" : u"0", field, value);
  return value;
}

bool is_checked(const Field& field, const Value& value) {
  return !is_null(value) && compare(value, check_value(field, /*on=*/true)) == 0;
}

// While `on_paper_` is there, this thread has the colours for paper.
Composer::Composer(Store& store, LayoutPtr& layout, Medium medium, int32_t room)
    : on_paper_(medium == Medium::paper ? new ui::look::OnPaper : nullptr), store_(store), calculator_(store),
      layout_(current_layout(store, layout)), flow_(store, *layout_, store.row_count()), medium_(medium), room_(room),
      right_to_left_(store.right_to_left()) {}

// In pixels, the height that a script or a person has given this row.
std::optional<int32_t> Composer::own_height(const Band& band, int32_t row) const {
  if (&band != &layout_->detail) return {};
  const std::optional<int32_t> units = store_.height_of(row);
  if (!units) return {};
  constexpr double most = 1e6;  // pixels
  return int32_t(std::lround(std::min(*units * layout_->definition->pixels_per_unit(), most)));
}

// On paper, headings grow, too, and titles that are wider than the page.
bool Composer::grows(const Item& item) const {
  if (item.grows || medium_ == Medium::screen) return item.grows;
  const bool is_heading = item.caption && item.cell && layout_->headings;
  return is_heading || (item.wraps_on_paper() && item.bounds.right() > room_);
}

int32_t Composer::height(const Band& band, int32_t row) {
  if (const auto own = own_height(band, row)) return *own;
  const auto item_grows = [&](const Item& item) { return grows(item); };
  if (!band.grows && std::ranges::none_of(band.items, item_grows)) return band.height;
  return make(band, row, /*measuring=*/true).height;
}

const Stripe& Composer::composed(Spot spot) {
  if (!last_.is(spot, calculator_.page)) last_ = {spot, calculator_.page, compose(spot)};
  return last_.stripe;
}

bool Composer::is_number(const Item& item) const {
  if (!is_numeric(layout_->definition->field(item.field).type)) return false;
  // A heading has no editor itself, but is above what the column's editor shows.
  const bool asks_column = item.caption && item.column();
  return is_typed(asks_column ? item.block->choice<Editor>(u"editor") : item.editor);
}

// Widens a piece to the end of the layout, or of the first sheet where a layout wider than the paper is divided. A text
// that begins at its left may also fill the window.
void Composer::stretch(Piece& piece) const {
  const bool begins_left = piece.look.align == draw::Align::left && piece.block->kind != Kind::line;
  const bool divided = medium_ == Medium::paper && room_ < layout_->width && piece.box.x < room_;
  int32_t right = layout_->width;
  if (divided) right = room_;
  else if (begins_left) right = std::max(right, room_);
  piece.box.width = std::max(piece.box.width, right - piece.box.x);
  const bool wraps = medium_ == Medium::paper && piece.block->kind == Kind::label;
  if (wraps) piece.box.width = std::min(piece.box.width, std::max(room_ - piece.box.x, 1));
}

void Composer::set_look(Piece& piece, const Item& item, const Attributes& attributes) const {
  if (item.computed && !item.caption) attributes.restyle(piece.look, *item.block);
  const bool of_number = item.field >= 0 && is_number(item);
  piece.number = of_number && !item.caption;
  piece.right_to_left = right_to_left_;
  // For those who read from the right, left and right change places; numbers and their headings stay.
  const bool is_heading = item.caption && item.cell;
  const bool keeps_side = piece.number || (of_number && is_heading);
  if (!right_to_left_ || keeps_side) return;
  if (piece.look.align == draw::Align::left) piece.look.align = draw::Align::right;
  else if (piece.look.align == draw::Align::right) piece.look.align = draw::Align::left;
}

// With `measuring`, only the height of the result is of use, so only what can grow is filled in.
Stripe Composer::make(const Band& band, int32_t row, bool measuring) {
  const Place place = calculator_.place(row);
  const Attributes attributes(calculator_, place);
  Band reflowed;  // with its items where the row's formulas want them
  if (band.reflows) reflowed = layout_->placed(band, attributes);
  const Band& placed = band.reflows ? reflowed : band;
  const std::optional<int32_t> own = own_height(band, row);  // with it, the row doesn't grow with its texts
  Stripe stripe{&band, row, own.value_or(placed.height)};
  stripe.pieces.reserve(placed.items.size());
  bool grown = false;
  for (const Item& item : placed.items) {
    const bool heading = item.caption && item.cell;
    const bool may_hide = item.computed && !heading && item.block->formula(u"visible");
    const bool hidden = may_hide && attributes.number(*item.block, u"visible") == 0;
    if (hidden && !item.cell) continue;
    Piece& piece = stripe.pieces.emplace_back(Piece{item, item.bounds, item.look});
    if (item.stretches) stretch(piece);
    // A row that was given another height takes its cells along.
    const bool reaches_foot = item.cell && item.bounds.bottom() == placed.height;
    if (own && reaches_foot) piece.box.height = std::max(*own - piece.box.y, 0);
    piece.first_height = piece.box.height;
    if (hidden) {  // an empty cell, so that the rules of the grid have no gap
      piece.look = {};
      piece.inactive = true;
      continue;
    }
    if (measuring && !grows(item)) continue;
    set_look(piece, item, attributes);
    fill(piece, item, band, place);
    if (item.block->kind == Kind::graph && !measuring) add_drawing(piece, band, row);
    if (own) piece.box.height = piece.first_height;
    if (piece.box.height > piece.first_height) grown = true;
  }
  // Only now it is known how much room the texts in front of a total leave.
  const bool in_parts = medium_ == Medium::paper && room_ < layout_->least_width;
  const int32_t room = medium_ == Medium::paper ? room_ : std::max(room_, layout_->width);
  for (Piece& piece : stripe.pieces) {
    if (!piece.number || !is_total(piece)) continue;
    if (!in_parts) widen_total(piece, stripe.pieces, room);
    fit_whole(piece, medium_);
  }
  if (grown) stripe.height += push_down(stripe.pieces);
  if (medium_ == Medium::paper) stand_at_foot(stripe.pieces);
  return stripe;
}

bool shows_lines(const Piece& piece) {
  const bool tall = piece.box.height >= 2 * draw::metrics(piece.look.font).height;  // two lines have room
  const bool has_lines = tall && piece.text.find(u'\n') != Text::npos;
  return has_lines || (piece.editor == Editor::lines && !piece.caption && (tall || !piece.cell));
}

void replace_text(Piece& piece, std::u16string text) {
  const bool has_lines = piece.lines != nullptr;
  piece.text = std::move(text);
  piece.lines = nullptr;
  if (has_lines || shows_lines(piece)) wrap(piece, /*grows=*/false);
}

void Composer::fill(Piece& piece, const Item& item, const Band& band, Place place) {
  const Block& block = *item.block;
  piece.image = item.image;
  constexpr int16_t bold = 700;
  if (item.caption && item.cell && medium_ == Medium::paper) piece.look.font.weight = bold;
  if (item.caption && item.computed) piece.text = calculator_.text(block, u"label", place);
  else if (item.caption || item.field < 0) piece.text = item.text;
  else fill_field(piece, item, place);

  if (block.kind == Kind::crosstab) add_table(piece, band, place.row);
  if (piece.text.empty() || block.kind == Kind::button) return;
  const bool has_moment = item.field >= 0 && !item.caption && is_moment(layout_->definition->field(item.field).type);
  const bool is_heading = item.caption && item.cell;
  if (is_heading && grows(item)) fit_words(piece, medium_);
  if (piece.number && !is_total(piece)) fit_whole(piece, medium_);
  else if (grows(item) || shows_lines(piece)) wrap(piece, grows(item));
  else if (has_moment && medium_ == Medium::paper) fit_whole(piece, medium_);

  // The box grows with its lines, and keeps the margins around them.
  if (!grows(item) || !piece.lines) return;
  if (piece.lines->lines().size() < 2) {
    if (is_heading) piece.lines = nullptr;  // in the middle of its line, like the others
    return;
  }
  const int32_t around = std::min(piece.first_height - draw::metrics(piece.look.font).height, line_room + 3);
  piece.box.height = std::max(piece.box.height, piece.lines->size().height + std::max(around, 0));
}

// On the screen one also sees whether the value can be changed.
void Composer::fill_field(Piece& piece, const Item& item, Place place) {
  const bool is_mark = item.editor == Editor::check || item.editor == Editor::radio;
  if (medium_ == Medium::screen && item.column()) {
    const bool current = place.row == store_.current_row() && item.column() == store_.current_column();
    const bool listed = item.editor == Editor::list || item.editor == Editor::lookup;
    const bool shows_state = layout_->form || is_mark || (current && listed);
    if (shows_state) {
      piece.inactive = !store_.can_be_typed_in(place.row, item.column());
      piece.arrow = listed && !piece.inactive;
    }
  }
  if (is_mark) return add_options(piece, calculator_.field(item.field, place));
  if (item.editor == Editor::ole) {
    const Value value = calculator_.field(item.field, place);
    if (const auto* const bytes = std::get_if<db::Bytes>(&value))
      piece.drawing = [bytes = *bytes](Canvas& canvas, Rect box) {
        if (!draw_component(bytes, canvas, box.inset(2))) ui::look::placeholder(canvas, box.inset(2));
      };
  }
  piece.text = calculator_.shown(item.field, place);
}

// Radio buttons stand below each other if there is the height for it.
void Composer::add_options(Piece& piece, const Value& value) const {
  const Field& field = layout_->definition->field(piece.field);
  if (piece.editor == Editor::check) {
    const int32_t spare = piece.box.width - ui::look::mark_size;
    const int32_t margin = piece.cell ? text_margin : 2;
    int32_t x = margin;
    if (piece.look.align == draw::Align::center) x = spare / 2;
    if (piece.look.align == draw::Align::right) x = spare - margin;
    const Rect bounds{x, 0, ui::look::mark_size, piece.box.height};
    return piece.options.push_back({.bounds = bounds, .on = is_checked(field, value)});
  }
  const int32_t line = draw::metrics(piece.look.font).height + 3;
  const bool stacked = field.choices.size() > 1 && piece.box.height >= line * int32_t(field.choices.size());
  Point at{piece.cell ? text_margin : 2, stacked ? 2 : 0};
  for (const auto& [choice, label] : field.choices) {
    const Size size{mark_room + width_of(label, piece.look.font), stacked ? line : piece.box.height};
    const Rect bounds{at.x, at.y, size.width, size.height};
    piece.options.push_back({.bounds = bounds, .label = std::u16string(label), .on = same(choice, value)});
    if (stacked) at.y += line;
    else at.x += size.width + 12;  // as much as the column's usual width has for it
  }
  if (right_to_left_)
    for (Option& option : piece.options) option.bounds = mirrored(option.bounds, piece.box.width);
}

// Graphs and tables lie on the ground of their piece or of the layout, and must be readable there.
static Color ink_of_drawing(const Layout& layout, const Look& look) {
  return ui::look::readable(look.ink, look.back.alpha ? look.back : layout.ground);
}

// Graphs calculate while they are painted, which may run scripts. On the screen no script may run at that time, so for
// the screen the graph is painted now, and recorded.
void Composer::add_drawing(Piece& piece, const Band& band, int32_t row) {
  const auto draw = [&store = store_, layout = layout_, block = piece.block, font = piece.look.font,
                     ink = ink_of_drawing(*layout_, piece.look), rows = flow_.rows_of(band, row),
                     paper = medium_ == Medium::paper](Canvas& canvas, Rect box) {
    // A script may have changed the definition, and the block with it.
    if (store.hold_definition() == layout->definition)
      paint_graph_element(canvas, box, {store, *block, rows.first, rows.second, font, ink, paper});
  };
  if (medium_ == Medium::paper) {
    piece.drawing = draw;
    return;
  }
  const cairo_rectangle_t extent{0, 0, double(piece.box.width), double(piece.box.height)};
  const std::shared_ptr<cairo_surface_t> recording(cairo_recording_surface_create(CAIRO_CONTENT_COLOR_ALPHA, &extent),
                                                   cairo_surface_destroy);
  Canvas recorder(recording.get());
  draw(recorder, {0, 0, piece.box.width, piece.box.height});
  piece.drawing = [recording](Canvas& canvas, Rect box) {
    const Canvas::Clipped clipped(canvas, box);
    cairo_set_source_surface(canvas.cairo(), recording.get(), box.x, box.y);
    cairo_paint(canvas.cairo());
  };
}

// On the screen a cross table is as wide as its figures need, and the window scrolls. A page or the table's own `width`
// breaks it into blocks.
void Composer::add_table(Piece& piece, const Band& band, int32_t row) {
  if (store_.hold_definition() != layout_->definition) return;  // a global function has changed the definition
  const Block& block = *piece.block;
  const bool paper = medium_ == Medium::paper;
  const bool has_width = block.find(u"width") || block.formula(u"width");
  const bool has_height = block.find(u"height") || block.formula(u"height");
  int32_t most = INT32_MAX;  // how wide the table may be
  if (paper) most = std::max(room_ - piece.box.x, 1);
  if (has_width) most = std::min(most, piece.box.width);
  const auto [first, last] = flow_.rows_of(band, row);
  const GraphElement element{store_, block, first, last, piece.look.font, ink_of_drawing(*layout_, piece.look), paper};
  const auto table =
      std::make_shared<const Crosstab>(element, model_of(element), std::min(piece.box.width, most), most);
  piece.box.width = table->size().width;
  if (!has_height) piece.box.height = std::max(piece.box.height, table->size().height);
  piece.table = table;
  piece.drawing = [table](Canvas& canvas, Rect box) { table->paint(canvas, box); };
}

}  // namespace kx::ravelin
