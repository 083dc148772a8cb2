// Sets the items of a band in lines. Each item stands at the right of the one before, unless its block says otherwise.
// In a grid, the columns are cells beside each other, with their labels in the header; in a form, they are fields with
// labels (captions) in front.
#include "features/ravelin/views/layout/layout.h"
#include "platform/toolkit/look.h"

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t form_margin = 12;
constexpr int32_t band_margin = 8;    // above all bands but the one of the rows, and in a form also below them
constexpr int32_t small_gap = 3;      // above and below lines, and buttons and pictures in a grid
constexpr int32_t button_margin = 6;  // in front of buttons and pictures in a grid
constexpr int32_t graph_margin = 16;  // above graphs and cross tables, but not in a band's first line
constexpr int32_t choice_gap = 12;    // after each radio button
// Around the labels of a form, beside their text_margin.
constexpr int32_t before_caption = 6;         // from the item in front
constexpr int32_t behind_caption = 4;         // up to its field
constexpr int32_t behind_first_captions = 8;  // up to the fields, for the labels with which lines begin
constexpr Size button_size{75, 23};
constexpr Size graph_size{400, 250};

bool has_formula(const Block& block, std::initializer_list<Text> paths) {
  return std::ranges::any_of(paths, [&](Text path) { return block.formula(path); });
}

// Whether the block gets some room around it in a grid.
bool stands_apart(const Block& block) { return block.kind == Kind::button || block.kind == Kind::picture; }

bool is_text(const Item& item) {
  const Kind kind = item.block->kind;
  return kind == Kind::column || kind == Kind::formula || kind == Kind::label;
}

// Places the items of one band: `run` goes through its blocks, makes an item of each, and ends a line where a block
// begins the next. The items of the line that is being filled begin at `line_start_`.
class Placer {
 public:
  Placer(const Layout& layout, const Band& band, const Attributes& attributes)
      : layout_(layout), definition_(*layout.definition), attributes_(attributes),
        plain_(definition_), band_{band.block, band.name, band.level}, detail_(band.block->kind == Kind::detail) {
    band_.color = band.color;
  }
  Band run();

 private:
  std::vector<const Block*> blocks() const;
  bool has_caption(const Block&) const;
  std::u16string caption_of(const Block&) const;
  int32_t caption_width(const Block&) const;
  bool begins_line(const Block&) const;
  Item make(const Block&) const;
  void set_look(Item&) const;
  Size natural_size(const Item&) const;
  const Item* column_above(const Block&) const;
  void place(Item);
  int32_t next_x(const Item&, bool first, bool captioned) const;
  bool make_room(const Item&);
  void add_caption(const Item&, bool first);
  void align_base_lines(std::span<Item> line);
  void end_line();
  // Whether the line decides height and place of the item, since the definition gives neither.
  bool follows_line(const Item& item) const {
    return !attributes_.given(*item.block, u"height") && !attributes_.given(*item.block, u"y");
  }
  bool flows_on(const Item&) const;
  void finish();

  const Layout& layout_;
  const Definition& definition_;
  const Attributes& attributes_;  // with formulas, when the band is placed for one row
  const Attributes plain_;        // as the definition has them
  Band band_;
  const bool detail_;  // the band is that of the rows
  int32_t margin_ = 0;
  int32_t captions_ = 0;  // the width of the labels with which a form's lines begin
  int32_t x_ = 0;         // where the next item goes
  int32_t y_ = 0;
  int32_t bottom_ = 0;  // of all that has been placed
  size_t line_start_ = 0;
  int line_ = 0;  // the number of the line that is being filled
};

// What a formula hides in some rows keeps its place.
std::vector<const Block*> Placer::blocks() const {
  std::vector<const Block*> all;
  if (detail_)
    for (const Field& column : definition_.columns()) all.push_back(column.block);
  for (const Block& element : band_.block->children) all.push_back(&element);
  std::erase_if(all, [](const Block* block) { return !block->can_be_visible(); });
  return all;
}

bool Placer::has_caption(const Block& block) const {
  if (!layout_.form || !detail_) return false;
  const bool labelled =
      block.kind == Kind::column || (block.kind == Kind::formula && attributes_.given(block, u"label"));
  return labelled && !attributes_.text(block, u"label").empty();
}

std::u16string Placer::caption_of(const Block& block) const {
  std::u16string text = attributes_.text(block, u"label");
  std::ranges::replace(text, u'\n', u' ');
  return text;
}

int32_t Placer::caption_width(const Block& block) const {
  return width_of(caption_of(block), layout_.font) + 2 * text_margin;
}

bool Placer::begins_line(const Block& block) const {
  if (attributes_.number(block, u"newline") != 0) return true;
  return layout_.form && block.kind == Kind::column && attributes_.number(block, u"sameline") == 0;
}

// ---- One item

// An item with its size, but without a place.
Item Placer::make(const Block& block) const {
  Item item{{.block = &block}};
  const std::vector<Field>& fields = definition_.fields();
  if (const auto field = std::ranges::find(fields, &block, &Field::block); field != fields.end())
    item.field = int(field - fields.begin());
  if (block.kind == Kind::column) item.editor = block.choice<Editor>(u"editor");
  if (item.editor == Editor::mask) item.mask = definition_.field(item.field).mask;
  if (block.kind == Kind::label || block.kind == Kind::button) item.text = block.text(u"text");
  if (block.kind == Kind::picture)
    item.image = FN_ResCreateBitmap(layout_.session, block.text(u"file"), &item.image_file);
  item.cell = !layout_.form && detail_ && item.field >= 0;
  const bool below_rows = band_.block->kind == Kind::footer || band_.block->kind == Kind::totals;
  item.sum = !layout_.form && below_rows && block.kind == Kind::formula && !block.text(u"under").empty();
  item.computed = std::ranges::any_of(block.settings, &Setting::computed);
  if (block.kind == Kind::crosstab) item.grows = !attributes_.given(block, u"height");
  else item.grows = is_text(item) && attributes_.number(block, u"grow") != 0;
  set_look(item);
  const Size natural = natural_size(item);
  item.bounds.width = natural.width;
  item.bounds.height = natural.height;
  if (attributes_.given(block, u"width")) item.bounds.width = std::max(attributes_.pixels(block, u"width"), 0);
  if (attributes_.given(block, u"height")) item.bounds.height = std::max(attributes_.pixels(block, u"height"), 0);
  return item;
}

// What formulas say of the look, the Composer adds for each row.
void Placer::set_look(Item& item) const {
  const Block& block = *item.block;
  item.look.font = layout_.font;
  item.look.align = draw::Align(int(plain_.number(block, u"alignment")));
  const bool below_all = !layout_.form && band_.block->kind == Kind::totals;
  constexpr int16_t bold = 700;
  if (item.sum || (below_all && is_text(item))) item.look.font.weight = bold;
  if (item.cell && item.editor == Editor::check) item.look.align = draw::Align::center;
  const bool is_mark = item.editor == Editor::check || item.editor == Editor::radio;
  if (layout_.form && block.kind == Kind::column && !is_mark) {
    item.look.rim = Rim::lowered;
    const bool has_border = !block.find(u"border") || plain_.number(block, u"border") != 0;
    if (has_border) item.look.back = ui::look::window;
  }
  plain_.restyle(item.look, block);
}

Size Placer::natural_size(const Item& item) const {
  const Font& font = item.look.font;
  const int32_t line = draw::metrics(font).height;
  int32_t lines = 1 + int32_t(std::ranges::count(item.text, u'\n'));
  if (item.editor == Editor::lines && layout_.form) lines = 3;
  // In a form, all items are as high as its framed fields.
  const bool framed = item.look.rim == Rim::lowered || layout_.form;
  const int32_t frame = framed ? 3 : 0;
  const int32_t height = lines * line + line_room + frame;
  switch (item.block->kind) {
    case Kind::label: {
      const int32_t rims = item.look.rim != Rim::none ? 2 : 0;  // one pixel on each side
      return {width_of(item.text, font) + 2 * text_margin + rims, height};
    }
    case Kind::button: {
      constexpr int32_t beside_text = 12;
      const int32_t wanted = width_of(item.text, font) + 2 * beside_text;
      return {std::max(button_size.width, wanted), std::max(button_size.height, height)};
    }
    case Kind::picture:
      if (item.image) return item.image->size();
      return {32, 32};  // of what stands for a missing picture
    case Kind::line: {
      // With a height of more than 8 pixels the line is an upright one. Else finish() gives it a width.
      const bool upright = attributes_.given(*item.block, u"height") && attributes_.pixels(*item.block, u"height") > 8;
      return {upright ? 1 : 0, 1};
    }
    case Kind::graph: return graph_size;
    case Kind::crosstab: return {std::max(graph_size.width, layout_.width), height};
    default: break;
  }
  if (item.editor == Editor::check && layout_.form) return {mark_room, height};
  if (item.editor != Editor::radio) return {plain_.pixels(*item.block, u"width"), height};
  int32_t width = text_margin;
  for (const auto& [value, label] : definition_.field(item.field).choices)
    width += mark_room + width_of(label, font) + choice_gap;
  return {width, height};
}

// ---- Lines

// The column that `under` names, in this band or, for bands around the rows, in that of the rows.
const Item* Placer::column_above(const Block& block) const {
  if (block.kind == Kind::column) return nullptr;
  const std::u16string under = attributes_.text(block, u"under");
  if (under.empty()) return nullptr;
  const Block* const above = definition_.named(under);
  const std::vector<Item>& columns = detail_ ? band_.items : layout_.detail.items;
  for (const Item& column : columns)
    if (column.block == above && !column.caption) return &column;
  return nullptr;
}

// Sets an item at the place that it asks for, else under its column, else after the one before.
void Placer::place(Item item) {
  const Block& block = *item.block;
  if (begins_line(block)) end_line();
  const bool first = line_start_ == band_.items.size();
  const Item* const column = column_above(block);
  const bool captioned = has_caption(block);
  if (attributes_.given(block, u"x")) {
    item.bounds.x = attributes_.pixels(block, u"x");
  } else if (column) {
    item.bounds.x = column->bounds.x;
    if (!attributes_.given(block, u"width")) item.bounds.width = column->bounds.width;
    if (!make_room(item)) end_line();
  } else {
    item.bounds.x = next_x(item, first, captioned);
  }

  const bool drawing = is_drawing(block.kind);
  int32_t gap = 0;  // above the item and, except for drawings, below it
  if (block.kind == Kind::line || (stands_apart(block) && !layout_.form)) gap = small_gap;
  if (drawing && line_ > 0) gap = graph_margin;
  item.bounds.y = y_ + gap;
  if (attributes_.given(block, u"y")) item.bounds.y = attributes_.pixels(block, u"y");
  item.line = line_;
  x_ = item.bounds.right();
  if (layout_.form) x_ += 8;  // the cells of a grid touch each other
  bottom_ = std::max(bottom_, item.bounds.bottom() + (drawing ? 0 : gap));
  if (captioned) add_caption(item, first);
  band_.items.push_back(std::move(item));
}

// Where an item goes that asks for no place. `first`: it is the first of its line.
int32_t Placer::next_x(const Item& item, bool first, bool captioned) const {
  const Block& block = *item.block;
  if (!layout_.form) return x_ + (stands_apart(block) ? button_margin : 0);
  // The first fields of all lines stand below each other.
  if (first && (captioned || block.kind == Kind::column)) return x_ + captions_;
  if (captioned) return x_ + before_caption + caption_width(block) + behind_caption;
  // The letters of a form's title stand exactly above those of the labels.
  if (first && !detail_ && is_text(item)) return x_ - text_margin;
  return x_;
}

// Whether the item has room in the present line, at its place under a column. A formula in front that reaches into this
// place becomes narrower, unless the definition gives its width.
bool Placer::make_room(const Item& item) {
  const Rect room{item.bounds.x, 0, item.bounds.width, 1};  // only the places across count, so all heights are 0 to 1
  for (Item& other : std::span(band_.items).subspan(line_start_)) {
    if (!room.intersects({other.bounds.x, 0, other.bounds.width, 1})) continue;
    const bool can_give_way = other.block->kind == Kind::formula && !other.cell && other.bounds.x < room.x;
    if (!can_give_way || attributes_.given(*other.block, u"width")) return false;
    other.bounds.width = room.x - other.bounds.x;
  }
  return true;
}

// Adds the label in front of a field. `first`: the field is the first of its line, and not for want of room in the line
// before; such a label isn't counted in `captions_`.
void Placer::add_caption(const Item& field, bool first) {
  Item caption{{.block = field.block, .field = field.field, .caption = true}};
  caption.text = caption_of(*field.block);
  caption.look.font = layout_.font;
  caption.computed = field.computed;
  caption.line = line_;
  const bool in_column = first && !attributes_.given(*field.block, u"x");
  const int32_t width = in_column ? captions_ : caption_width(*field.block) + behind_caption;
  const int32_t height = draw::metrics(layout_.font).height + line_room + 3;
  caption.bounds = {field.bounds.x - width, field.bounds.y, width, std::min(field.bounds.height, height)};
  band_.items.push_back(std::move(caption));
}

// The height at which the letters of the first line stand. The lines lie in the middle of the item, unless that is for
// many lines.
int32_t base_line_of(const Item& item) {
  const draw::FontMetrics font = draw::metrics(item.look.font);
  const bool for_lines = item.editor == Editor::lines && !item.caption && item.bounds.height > 2 * font.height;
  if (for_lines) return item.bounds.y + top_of_lines + font.ascent;
  const int32_t lines = 1 + int32_t(std::ranges::count(item.text, u'\n'));
  const int32_t spare = item.bounds.height - lines * font.height;
  return item.bounds.y + ((spare + 1) >> 1) + font.ascent;  // half of it, rounded up also when it is negative
}

// Moves texts down to the lowest base line, so that different sizes stand on one line. Cells are as high as their band
// and stay as they are.
void Placer::align_base_lines(std::span<Item> line) {
  const auto moves = [&](const Item& item) { return is_text(item) && !item.cell && follows_line(item); };
  int32_t lowest = 0;
  for (const Item& item : line)
    if (moves(item)) lowest = std::max(lowest, base_line_of(item));
  for (Item& item : line) {
    if (!moves(item)) continue;
    item.bounds.y += lowest - base_line_of(item);
    bottom_ = std::max(bottom_, item.bounds.bottom());
  }
}

// Texts of one line become as high as the cells and buttons beside them, and so stand level.
void Placer::end_line() {
  const std::span<Item> line = std::span(band_.items).subspan(line_start_);
  if (line.empty()) return;
  int32_t height = 0;
  for (const Item& item : line) {
    // It stands where place() puts it, with gaps above and below; the definition may also give just this `y`.
    const bool is_spaced = !layout_.form && stands_apart(*item.block) && item.bounds.y == y_ + small_gap;
    if (item.cell) height = std::max(height, item.bounds.height);
    else if (is_spaced) height = std::max(height, item.bounds.height + 2 * small_gap);
  }
  for (Item& item : line)
    if (is_text(item) && follows_line(item)) item.bounds.height = std::max(item.bounds.height, height);
  align_base_lines(line);
  line_start_ = band_.items.size();
  ++line_;
  x_ = margin_;
  y_ = bottom_;
  if (layout_.form) y_ += 6;  // between its lines
}

// ---- The band

Band Placer::run() {
  const std::vector<const Block*> all = blocks();
  const Kind kind = band_.block->kind;
  // The labels with which lines begin all get as much room as the longest of them needs.
  bool first = true;
  for (const Block* block : all) {
    const bool in_front = first || begins_line(*block);
    first = false;
    if (in_front && has_caption(*block)) captions_ = std::max(captions_, caption_width(*block) + behind_first_captions);
    if (has_formula(*block, {u"x", u"y", u"width", u"height", u"under", u"newline", u"sameline", u"grow"}))
      band_.reflows = true;
  }
  // Room at the left and above.
  if (layout_.form && detail_) {
    margin_ = form_margin - text_margin;
    y_ = form_margin;
  } else if (layout_.form) {
    margin_ = form_margin;
    y_ = band_margin;
  } else if (kind == Kind::totals || (band_.level && kind == Kind::header)) {  // these follow rows
    y_ = band_margin;
  }
  x_ = margin_;
  for (const Block* block : all) place(make(*block));
  end_line();
  finish();
  return std::move(band_);
}

// A LINE element or a bare text without a width of its own goes on to the next item, or to the end of the line.
// Numbers, which stand at the right unless they are given an alignment, keep the width of their type.
bool Placer::flows_on(const Item& item) const {
  const Block& block = *item.block;
  if (item.cell || item.caption) return false;
  const bool has_width = attributes_.given(block, u"width") || !block.text(u"under").empty();
  if (has_width) return false;
  if (block.kind == Kind::line) return !item.bounds.width;
  if (block.kind == Kind::column || !is_text(item)) return false;
  const bool bare = item.look.rim == Rim::none && !item.look.back.alpha;
  const bool is_aligned_as_number = item.look.align != draw::Align::left && !block.find(u"alignment");
  return bare && !is_aligned_as_number;
}

void Placer::finish() {
  const Kind kind = band_.block->kind;
  int32_t below = 0;
  if (layout_.form) below = detail_ ? form_margin : band_margin;
  else if (kind == Kind::header && !band_.level) below = 6;  // a title stands apart from the headings
  if (!band_.items.empty()) band_.height = bottom_ + below;
  if (band_.block->find(u"height")) band_.height = plain_.pixels(*band_.block, u"height");
  band_.grows = band_.reflows;  // if formulas place its items, its height differs from row to row
  for (size_t i = 0; i < band_.items.size(); ++i) {
    Item& item = band_.items[i];
    if (item.grows) band_.grows = true;
    // The cells of a grid's only line fill the band.
    if (item.cell && line_ == 1 && follows_line(item)) item.bounds.height = std::max(band_.height, 1);
    if (!flows_on(item)) continue;
    const Item* const next = i + 1 < band_.items.size() ? &band_.items[i + 1] : nullptr;
    item.stretches = !next || next->line != item.line;
    if (!item.stretches) item.bounds.width = std::max(item.bounds.width, next->bounds.x - item.bounds.x);
  }
}

}  // namespace

Band Layout::placed(const Band& band, const Attributes& attributes) const {
  Band made = Placer(*this, band, attributes).run();
  if (&band != &header) return made;
  // The layout's own header is placed again if formulas place its items. The labels of a grid just stay at its foot.
  if (!band.block->find(u"height")) made.height += headings;
  for (const Item& item : band.items) {
    if (!item.caption) continue;
    made.items.push_back(item);
    made.items.back().bounds.y += made.height - band.height;
  }
  return made;
}

}  // namespace kx::ravelin
