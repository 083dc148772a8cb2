// What toolbars are made of: items, the groups that windows bring along, and the places where groups are shown. A frame
// is a window that has others within it, its sheets; both have toolbars.
#pragma once
#include "platform/toolkit/menus/menu.h"

namespace kx::ui {

class ToolBar;
struct ToolGroup;

// The values of the enumeration toolbaralignment.
enum class Alignment : uint8_t { left, top, right, bottom, floating };
constexpr bool is_upright(Alignment edge) { return edge == Alignment::left || edge == Alignment::right; }
// The side of the frame at which a bar of that alignment lies. A floating one counts as one at the right.
constexpr look::Direction direction_of(Alignment edge) {
  switch (edge) {
    case Alignment::left: return look::Direction::left;
    case Alignment::top: return look::Direction::up;
    case Alignment::bottom: return look::Direction::down;
    default: return look::Direction::right;
  }
}

// A button, or whatever else stands in a toolbar.
struct ToolItem {
  enum Kind : uint8_t {
    button,
    drop_down,  // shows one of its choices, and offers all of them in a grid
    palette,    // a drop-down whose button stays down once a choice was made
    color,      // offers the colour well
    control     // a widget, which is a child of the frame; in an upright bar a button stands in for it
  };

  Kind kind = button;
  uint16_t command = 0;  // what the frame gets for a click
  std::u16string text;   // "label,tip"; without a comma the text is both
  draw::ImageRef picture;
  draw::ImageRef down_picture;  // null: the same
  bool visible = true;
  bool enabled = true;
  bool down = false;     // pressed, or staying down afterwards
  bool checked = false;  // as a menu item can be
  uint16_t order = 0;    // see ToolGroup::sort
  uint16_t space = 0;    // separators in front of it

  // From the root of the menu to the menu item for which this one stands, if any.
  std::vector<Ref<MenuItem>> path;
  std::function<void(const ToolItem&)> changed;  // a person has changed `down` or `current`. It must run no script
  // Only items that the program around the application, its host, has added have this function. It is called for a
  // click or a choice, in place of the command, when the thread takes its next message.
  std::function<void(const ToolItem&)> chosen;

  std::weak_ptr<ToolItem> offered_by;  // of a choice: its drop-down. Both are in one group, but only that is in the bar
  Ref<ToolItem> current;               // of a drop-down: the choice that it shows
  int32_t columns = 1;                 // of a drop-down: those of its grid
  int32_t color_value = 0;             // as scripts write colours
  Ref<Widget> widget;                  // of a control

  Rect bounds;  // in the bar, from the last layout
  // The bar has room for the arrow of a drop-down beside its button, and for the widget of a control.
  bool split = false;

  bool drops() const { return kind == drop_down || kind == palette || kind == color; }
  bool in_bar() const { return visible && offered_by.expired(); }
  const ToolItem& face() const { return current ? *current : *this; }  // whose picture and text are shown
  std::u16string_view label() const { return std::u16string_view(text).substr(0, text.find(u',')); }
  std::u16string_view tip() const { return std::u16string_view(text).substr(text.find(u',') + 1); }
};

// A frame has places for sixteen bars of its own, and for sixteen of its sheets. This is one of them. All sheets share
// theirs, so that a bar stays where it was put when another sheet takes it over.
struct BarPlace {
  bool visible = true;
  Alignment alignment = Alignment::top;
  int32_t row = -1;    // counted from the top or the left; negative at first: a new one
  int32_t offset = 0;  // along the row
  Rect floating;       // in the frame; at 0, 0 it has never been placed, and of width 0 it is six buttons wide
  std::u16string title;

  // From the last layout
  std::weak_ptr<ToolGroup> shown;  // the one group that is seen here, of all that share the place
  Ref<ToolBar> bar;                // the widget that shows it
  Rect bounds;                     // in the bar
};

// A toolbar of a window.
struct ToolGroup {
  uint16_t id = 0;           // 500 to 599
  uint32_t owner = 0;        // the handle of the window
  bool of_frame = false;     // that window is the frame, not a sheet
  uint16_t slot = 0;         // which of the window's bars this is, from 0
  bool springs_back = true;  // a button comes up again after a click
  bool exclusive = true;     // when ToolSet::set_down presses a button, all others come up
  Ref<BarPlace> place;
  std::vector<Ref<ToolItem>> items;

  Ref<ToolItem> add(uint16_t command, std::u16string_view text, draw::ImageRef picture = {});
  void sort();  // by order, then by command; only if a visible item has an order
  std::vector<Ref<ToolItem>> choices_of(const ToolItem& drop_down) const;
};

// Sizes in pixels. The values here are those of bars without texts.
struct ToolMetrics {
  static constexpr int32_t drop_width = 12;  // of the arrow beside a button
  static constexpr int32_t picture_side = 16;
  static ToolMetrics of(bool with_text);
  static const Font& label_font();

  bool with_text = false;
  Size button{23, 22};
  Size row{27, 26};       // the width of an upright row, the height of a lying one
  int32_t gap = 1;        // between the edge of a row and its buttons
  int32_t separator = 6;  // see ToolItem::space
  int32_t picture_top = 3;

  int32_t width_of(const ToolItem&) const;  // in a lying row
};

bool tell_host(const Ref<ToolItem>&);  // calls ToolItem::chosen soon. False: the item isn't one of a host

// `state` has the look's `hot`, and `pressed` for a pressed drop part.
void paint_tool(Canvas&, const ToolItem&, Rect, const ToolMetrics&, unsigned state);

}  // namespace kx::ui
