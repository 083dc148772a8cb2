// The toolbar of a view: font, size, styles, alignment and spacing. In a narrow view its groups go on in further rows.
#include "features/richtext/view/strips.h"
#include "platform/toolkit/menus/menu.h"

namespace kx::richtext {

using namespace ui;

namespace {

// The first two kinds are lists to choose from, the others are buttons.
enum class ToolKind : uint8_t { face, size, mark, alignment, spacing };
struct Tool {
  Text name;
  ToolKind kind;
  int32_t value = 0;  // what the button sets: an Emphasis, a draw::Align, or a spacing in per cent
  Text sign = {};     // what stands on it; alignments have a drawing
};
constexpr Tool tools[] = {{u"Font", ToolKind::face},
                          {u"Size", ToolKind::size},
                          {u"Bold", ToolKind::mark, bold, u"B"},
                          {u"Italic", ToolKind::mark, italic, u"I"},
                          {u"Underline", ToolKind::mark, underline, u"U"},
                          {u"Strikeout", ToolKind::mark, strikeout, u"S"},
                          {u"Superscript", ToolKind::mark, superscript, u"x²"},
                          {u"Subscript", ToolKind::mark, subscript, u"x₂"},
                          {u"Left", ToolKind::alignment, int32_t(draw::Align::left)},
                          {u"Center", ToolKind::alignment, int32_t(draw::Align::center)},
                          {u"Right", ToolKind::alignment, int32_t(draw::Align::right)},
                          {u"Single spacing", ToolKind::spacing, 100, u"1"},
                          {u"One and a half spacing", ToolKind::spacing, 150, u"1½"},
                          {u"Double spacing", ToolKind::spacing, 200, u"2"}};
constexpr int32_t tool_count = std::size(tools);

// In pixels
constexpr int32_t side = 24;  // of a button
constexpr int32_t row_height = 28;
constexpr int32_t gap = 6;

constexpr int32_t usual_sizes[] = {8, 9, 10, 11, 12, 14, 16, 18, 20, 24, 28, 36, 48, 72};  // in points

int32_t width_of(const Tool& tool) {
  switch (tool.kind) {
    case ToolKind::face: return 140;
    case ToolKind::size: return 50;
    default: return side;
  }
}

// Where each tool is in a strip of that width. Tools of one kind are a group, and a group that doesn't fit begins a
// row.
std::vector<Rect> places_in(int32_t width) {
  std::vector<Rect> places;
  Point at{0, 3};  // there are three pixels above the first row
  const Tool* before = nullptr;
  for (const Tool& tool : tools) {
    if (!before || before->kind != tool.kind) {
      const auto group_width = int32_t(std::ranges::count(tools, tool.kind, &Tool::kind)) * width_of(tool);
      const bool fits = at.x + gap + group_width <= width;
      if (at.x > 0 && !fits) at = {0, at.y + row_height};
      at.x += gap;
    }
    places.push_back({at.x, at.y, width_of(tool), side});
    at.x += width_of(tool);
    before = &tool;
  }
  return places;
}

class ToolStrip : public Strip {
 public:
  using Strip::Strip;
  int32_t height_for(int32_t width) const override {
    if (!view_.options().tool_bar) return 0;
    return places_in(width).back().bottom() + 4;
  }
  std::u16string tip_at(Point at) const override {
    const int32_t tool = tool_at(at);
    if (tool < 0) return u"";
    return std::u16string(tools[tool].name);
  }
  void on_invoke(uint16_t part) override { use(part - 1); }

  void describe(Accessible& self) const override {
    self.role = "tool bar";
    const std::vector<Rect> places = places_in(client().width);
    for (int32_t i = 0; i < tool_count; ++i) {
      const Tool& tool = tools[i];
      self.parts.push_back({.role = is_list(tool) ? "combo box" : "toggle button",
                            .name = std::u16string(tool.name),
                            .value = choice_of(tool),
                            .checked = is_on(tool),
                            .disabled = !can_change(),
                            .bounds = places[size_t(i)],
                            .part = uint16_t(i + 1)});
    }
  }

 private:
  static bool is_list(const Tool& tool) { return tool.kind == ToolKind::face || tool.kind == ToolKind::size; }

  int32_t tool_at(Point at) const {
    const std::vector<Rect> places = places_in(client().width);
    const auto found = std::ranges::find_if(places, [at](Rect place) { return place.contains(at); });
    if (found != places.end()) return int32_t(found - places.begin());
    return -1;
  }

  bool is_on(const Tool& tool) const {
    if (tool.kind == ToolKind::mark) return shown_.style.has(Emphasis(tool.value));
    if (tool.kind == ToolKind::alignment) return shown_.format.align == draw::Align(tool.value);
    return tool.kind == ToolKind::spacing && shown_.format.spacing == tool.value;
  }

  std::u16string choice_of(const Tool& tool) const {
    if (tool.kind == ToolKind::face) return shown_.style.face;
    if (tool.kind == ToolKind::size) return double_text(shown_.style.half_points / 2.);
    return {};
  }

  void use(int32_t index);
  void offer(const Tool&, Rect place);
  void paint_tool(Canvas&, const Tool&, Rect, unsigned state) const;
  void paint(Canvas&) override;
  void on_mouse(const Mouse&) override;

  int32_t hot_ = -1;      // the tool under the mouse, or -1
  int32_t pressed_ = -1;  // the tool on which the mouse button is held, or -1
};

void ToolStrip::use(int32_t index) {
  if (index < 0 || index >= tool_count) return;
  if (ended() || !can_change()) return;
  const Tool& tool = tools[index];
  if (is_list(tool)) return offer(tool, places_in(client().width)[size_t(index)]);
  const bool on = !is_on(tool);
  change([&](Editor& editor) {
    if (tool.kind == ToolKind::mark) editor.change_style([&](Style& style) { style.set(Emphasis(tool.value), on); });
    else if (tool.kind == ToolKind::spacing) editor.change_format([&](Format& format) { format.spacing = tool.value; });
    else editor.change_format([&](Format& format) { format.align = draw::Align(tool.value); });
  });
}

// The first three faces are those that every reader of RTF has, or has a stand-in for.
void ToolStrip::offer(const Tool& tool, Rect place) {
  constexpr size_t most_in_one_menu = 30;
  const auto menu = std::make_shared<MenuItem>();
  const auto add = [&](MenuItem& to, Text choice) {
    to.add(/*command=*/1, choice)->checked = same_name(choice, choice_of(tool));
  };
  if (tool.kind == ToolKind::size) {
    for (const int32_t points : usual_sizes) add(*menu, longlong_text(points));
  } else {
    for (const Text choice : {u"Arial", u"Courier New", u"Times New Roman"}) add(*menu, choice);
    menu->add_line();

    // All others follow; if they are too many for one menu, in menus of their own.
    const std::vector<std::u16string> faces = draw::installed_faces();
    for (size_t first = 0; first < faces.size(); first += most_in_one_menu) {
      const std::span some = std::span(faces).subspan(first, std::min(most_in_one_menu, faces.size() - first));
      Ref<MenuItem> part = menu;
      if (some.size() < faces.size()) part = menu->add(/*command=*/0, some.front() + u" – " + some.back());
      for (const Text choice : some) add(*part, choice);
    }
  }

  const auto done = [self = weak_from_this(), kind = tool.kind](const Ref<MenuItem>& chosen) {
    const auto strip = std::static_pointer_cast<ToolStrip>(self.lock());
    if (!strip || !chosen) return;
    strip->change([&](Editor& editor) {
      editor.change_style([&](Style& style) {
        if (kind == ToolKind::face) style.face = chosen->text;
        else style.half_points = 2 * int32_t(parse_longlong(chosen->text));
      });
    });
  };
  open_popup(*this, menu, to_screen({place.x, place.bottom()}), done);
}

// A tool is used when the mouse button is released where it was pressed.
void ToolStrip::on_mouse(const Mouse& mouse) {
  const bool is_away = mouse.action == Mouse::leave || mouse.action == Mouse::cancel;
  int32_t under = -1;
  if (!is_away) under = tool_at(mouse.at);
  const int32_t was_hot = hot_;
  const int32_t was_pressed = pressed_;
  hot_ = under;
  if (mouse.presses()) pressed_ = under;
  if (mouse.releases() || under != pressed_) pressed_ = -1;
  if (hot_ != was_hot || pressed_ != was_pressed) invalidate();
  if (mouse.releases() && was_pressed == under) use(under);
}

void ToolStrip::paint_tool(Canvas& canvas, const Tool& tool, Rect place, unsigned state) const {
  if (is_list(tool)) {
    const Color edge = state & look::hot ? look::frame : look::outline;
    look::plate(canvas, place, look::field_back(state, look::window), edge, /*radius=*/3);
    look::chevron(canvas, place.cut_right(look::arrow_width + 2), look::Direction::down);
    place.cut_left(6);
    canvas.label(choice_of(tool), place, look::font(), look::ink_for(state), {.ellipsis = true});
    return;
  }

  const Color ink = look::toolbar_button(canvas, place, state);
  if (tool.kind == ToolKind::alignment) {  // four lines of text, of which every other one is shorter
    const Rect lines = place.middle(14, 10);
    for (int32_t i = 0; i < 4; ++i) {
      const int32_t missing = i % 2 ? 6 : 0;
      const int32_t missing_at_left = missing * tool.value / 2;  // by the order of Align: nothing, half, or all of that
      canvas.fill({lines.x + missing_at_left, lines.y + 3 * i, lines.width - missing, 1}, ink);
    }
    return;
  }

  // The sign of each emphasis is written with that emphasis. The I gets a font with serifs, or nobody would see that it
  // is slanted.
  Style style;
  if (tool.kind == ToolKind::mark && tool.value == italic) {
    style.face = u"Times New Roman";
    style.half_points = 23;
  }
  if (tool.kind == ToolKind::mark) style.set(Emphasis(tool.value), true);
  canvas.label(tool.sign, place, font_of(style), ink, {draw::Align::center});
}

void ToolStrip::paint(Canvas& canvas) {
  const std::vector<Rect> places = places_in(client().width);
  for (int32_t i = 0; i < tool_count; ++i) {
    unsigned state = look::when(is_on(tools[i]), look::on);
    if (can_change()) state |= look::when(i == hot_, look::hot) | look::when(i == pressed_, look::pressed);
    else state |= look::disabled;
    paint_tool(canvas, tools[i], places[size_t(i)], state);
  }
  look::separator(canvas, {0, client().height - 1, client().width, 1});
}

}  // namespace

Ref<Strip> make_tool_strip(View& view) { return std::make_shared<ToolStrip>(view); }

}  // namespace kx::richtext
