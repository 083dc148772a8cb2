// Sets the items of a band in lines. Each item stands at the right of the one before, unless its block says otherwise.
// In a grid, the columns are cells beside each other, with their labels in the header; in a form, they are fields with
// labels (captions) in front.
#include "features/ravelin/views/layout/layout.h"
#include "platform/toolkit/look.h"
#include "features/windows/resources.h"

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t form_margin = 12;
constexpr int32_t band_margin = 8;    // above all bands but the one of the rows, and in a form also below them
constexpr int32_t small_gap = 3;      // above and below lines, and buttons and pictures in a grid
constexpr int32_t button_margin = 6;  // in front of buttons and pictures in a grid
constexpr int32_t graph_margin = 16;  // above graphs and cross tables, but not in a band's first line
constexpr int32_t choice_gap = 12;    // behind each radio button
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
  Placer(const Layout& layout, const Band& band, const Attributes& get)
      : layout_(layout), definition_(*layout.definition), get_(get),
        plain_(definition_), band_{band.block, band.name, band.level}, detail_(band.block->kind == Kind::detail) {
    band_.color = band.color;
  }
  Band run();

 private:
  std::vector<const Block*> blocks() const;
  bool has_caption(const Block&) const;
  std::u16string caption_of(const Block&) const;
  bool begins_line(const Block&) const;
  Item make(const Block&) const;
  void set_look(Item&) const;
  Size natural_size(const Item&) const;
  const Item* column_above(const Block&) const;
  void place(Item);
  void place_under(Item&, const Item& column);
  void add_caption(const Item&, bool first);
  void level(std::span<Item> line);
  void end_line();
  // Whether the line decides height and place of the item, since the definition gives neither.
  bool follows_line(const Item& item) const {
    return !get_.given(*item.block, u"height") && !get_.given(*item.block, u"y");
  }
  bool flows_on(const Item&) const;
  void finish();

  const Layout& layout_;
  const Definition& definition_;
  const Attributes& get_;   // with formulas, when the band is placed for one row
  const Attributes plain_;  // as the definition has them
  Band band_;
  const bool detail_;  // the band is that of the rows
  int32_t margin_ = 0;
  int32_t captions_ = 0;  // the width of a form's labels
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
  std::erase_if(all, [](const Block* block) { return !block->on(u"visible") && !block->formula(u"visible"); });
  return all;
}

bool Placer::has_caption(const Block& block) const {
  if (!layout_.form || !detail_) return false;
  const bool labelled = block.kind == Kind::column || (block.kind == Kind::formula && get_.given(block, u"label"));
  return labelled && !get_.text(block, u"label").empty();
}

std::u16string Placer::caption_of(const Block& block) const {
  std::u16string text = get_.text(block, u"label");
  std::ranges::replace(text, u'\n', u' ');
  return text;
}

bool Placer::begins_line(const Block& block) const {
  if (get_.number(block, u"newline") != 0) return true;
  return layout_.form && block.kind == Kind::column && get_.number(block, u"sameline") == 0;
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
  if (block.kind == Kind::picture) item.image = FN_ResCreateBitmap(layout_.session, block.text(u"file"));
  item.cell = !layout_.form && detail_ && item.field >= 0;
  const bool below_rows = band_.block->kind == Kind::footer || band_.block->kind == Kind::totals;
  item.sum = !layout_.form && below_rows && block.kind == Kind::formula && !block.text(u"under").empty();
  item.computed = std::ranges::any_of(block.settings, &Setting::computed);
  if (block.kind == Kind::crosstab) item.grows = !get_.given(block, u"height");
  else item.grows = is_text(item) && get_.number(block, u"grow") != 0;
  set_look(item);
  const Size natural = natural_size(item);
  item.bounds.width = natural.width;
  item.bounds.height = natural.height;
  if (get_.given(block, u"width")) item.bounds.width = std::max(get_.pixels(block, u"width"), 0);
  if (get_.given(block, u"height")) item.bounds.height = std::max(get_.pixels(block, u"height"), 0);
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
    const bool has_no_border = block.find(u"border") && plain_.number(block, u"border") == 0;
    if (!has_no_border) item.look.back = ui::look::window;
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
      const bool upright = get_.given(*item.block, u"height") && get_.pixels(*item.block, u"height") > 8;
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
  const std::u16string under = get_.text(block, u"under");
  if (under.empty()) return nullptr;
  const Block* const above = definition_.named(under);
  const std::vector<Item>& columns = detail_ ? band_.items : layout_.detail.items;
  for (const Item& column : columns)
    if (column.block == above && !column.caption) return &column;
  return nullptr;
}

// Sets an item at the place that it asks for, else under its column, else behind the one before.
void Placer::place(Item item) {
  const Block& block = *item.block;
  const bool spaced = stands_apart(block) && !layout_.form;
  const bool drawing = block.kind >= Kind::graph;  // a graph or a cross table
  if (begins_line(block)) end_line();
  const Item* const column = column_above(block);
  const bool first = line_start_ == band_.items.size();
  const bool captioned = has_caption(block);
  if (get_.given(block, u"x")) {
    item.bounds.x = get_.pixels(block, u"x");
  } else if (column) {
    place_under(item, *column);
  } else if (first && layout_.form && (captioned || block.kind == Kind::column)) {
    item.bounds.x = x_ + captions_;  // the first fields of all lines stand below each other
  } else if (captioned) {
    // The label in front is 14 pixels wider than its text (see add_caption), and 6 away from the item before.
    item.bounds.x = x_ + width_of(caption_of(block), layout_.font) + 20;
  } else {
    item.bounds.x = x_ + (spaced ? button_margin : 0);
    // The letters of a form's title stand exactly above those of the labels.
    if (first && layout_.form && !detail_ && is_text(item)) item.bounds.x -= text_margin;
  }
  int32_t gap = 0;  // above the item and, except for drawings, below it
  if (block.kind == Kind::line || spaced) gap = small_gap;
  if (drawing && line_ > 0) gap = graph_margin;
  item.bounds.y = y_ + gap;
  if (get_.given(block, u"y")) item.bounds.y = get_.pixels(block, u"y");
  item.line = line_;
  x_ = item.bounds.right();
  if (layout_.form) x_ += 8;  // the cells of a grid touch each other
  bottom_ = std::max(bottom_, item.bounds.bottom() + (drawing ? 0 : gap));
  if (captioned) add_caption(item, first);
  band_.items.push_back(std::move(item));
}

// Sets an item below a column, and makes it as wide as the column. If a formula in front of the item reaches into this
// place, the formula becomes narrower, unless the definition gives its width. If something else stands there, the item
// goes to the next line.
void Placer::place_under(Item& item, const Item& column) {
  item.bounds.x = column.bounds.x;
  if (!get_.given(*item.block, u"width")) item.bounds.width = column.bounds.width;
  const Rect room{item.bounds.x, 0, item.bounds.width, 1};  // only the places across count, so all heights are 0 to 1
  for (Item& other : std::span(band_.items).subspan(line_start_)) {
    if (!room.intersects({other.bounds.x, 0, other.bounds.width, 1})) continue;
    const bool can_give_way = other.block->kind == Kind::formula && !other.cell && other.bounds.x < room.x;
    if (!can_give_way || get_.given(*other.block, u"width")) return end_line();
    other.bounds.width = room.x - other.bounds.x;
  }
}

void Placer::add_caption(const Item& field, bool first) {
  Item caption{{.block = field.block, .field = field.field, .caption = true}};
  caption.text = caption_of(*field.block);
  caption.look.font = layout_.font;
  caption.computed = field.computed;
  caption.line = line_;
  const bool in_column = first && !get_.given(*field.block, u"x");
  int32_t width = captions_;
  if (!in_column) width = width_of(caption.text, layout_.font) + 2 * text_margin + 4;
  const int32_t height = draw::metrics(layout_.font).height + line_room + 3;
  caption.bounds = {field.bounds.x - width, field.bounds.y, width, std::min(field.bounds.height, height)};
  band_.items.push_back(std::move(caption));
}

// The height at which the letters of the first line stand. The lines lie in the middle of the item.
int32_t base_line_of(const Item& item) {
  const draw::FontMetrics font = draw::metrics(item.look.font);
  const int32_t lines = 1 + int32_t(std::ranges::count(item.text, u'\n'));
  const int32_t spare = item.bounds.height - lines * font.height;
  return item.bounds.y + ((spare + 1) >> 1) + font.ascent;  // half of it, rounded up also when it is negative
}

// Moves texts down to the lowest base line, so that different sizes stand on one line. Cells are as high as their band
// and stay as they are.
void Placer::level(std::span<Item> line) {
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
    // A button or picture that has no `y` of its own, and so the gaps of place() around it.
    const bool is_spaced = !layout_.form && stands_apart(*item.block) && item.bounds.y == y_ + small_gap;
    if (item.cell) height = std::max(height, item.bounds.height);
    else if (is_spaced) height = std::max(height, item.bounds.height + 2 * small_gap);
  }
  for (Item& item : line)
    if (is_text(item) && follows_line(item)) item.bounds.height = std::max(item.bounds.height, height);
  level(line);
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
  // The labels in front of the lines all get as much room as the longest of them needs, and 8 pixels up to the fields.
  bool first = true;
  for (const Block* block : all) {
    const bool in_front = first || begins_line(*block);
    first = false;
    if (in_front && has_caption(*block))
      captions_ = std::max(captions_, width_of(caption_of(*block), layout_.font) + 2 * text_margin + 8);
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
  const bool has_width = get_.given(block, u"width") || !block.text(u"under").empty();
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

Band Layout::placed(const Band& band, const Attributes& get) const {
  Band made = Placer(*this, band, get).run();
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
