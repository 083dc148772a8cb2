// What toolbars are made of: items, the groups that a frame and its sheets bring along, and the places where groups are
// shown.
#pragma once
#include "platform/toolkit/menus/menu.h"

namespace kx::ui {

class ToolBar;
struct ToolGroup;

// The values of the enumeration toolbaralignment.
enum class Alignment : uint8_t { left, top, right, bottom, floating };
constexpr bool is_upright(Alignment edge) { return edge == Alignment::left || edge == Alignment::right; }
// The side of the frame at which a bar of that alignment lies. A floating bar counts as a bar at the right.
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

  const uint32_t number = new_item_number();
  Kind kind = button;
  uint16_t command = 0;  // what the frame gets for a click
  std::u16string text;   // "label,tip"; without a comma the text is both
  draw::ImageRef picture;
  draw::ImageRef down_picture;  // null: `picture` is shown
  bool visible = true;
  bool enabled = true;
  bool down = false;     // the button is pressed, or stays down after a click
  bool checked = false;  // has a mark, as a menu item can have
  uint16_t order = 0;    // see ToolGroup::sort
  uint16_t space = 0;    // how many separators stand in front of the item

  // The menu item for which this item stands, with all the menus around it: the root comes first, the item last. Empty:
  // none.
  std::vector<Ref<MenuItem>> path;
  // A person has changed `down` or `current`. The function must run no script.
  std::function<void(const ToolItem&)> changed;
  // Only items that the program around the application, its host, has added have this function. It is called for a
  // click or a choice, in place of the command, when the thread takes its next message.
  std::function<void(const ToolItem&)> chosen;

  // For a choice: its drop-down. Both are in the group, but only the drop-down is in the bar.
  std::weak_ptr<ToolItem> offered_by;
  Ref<ToolItem> current;    // for a drop-down: the choice that it shows
  int32_t columns = 1;      // for a drop-down: the columns of its grid
  int32_t color_value = 0;  // as scripts write colours
  Ref<Widget> widget;       // of a control

  Rect bounds;  // in the bar, from the last layout
  // The bar has room for the arrow of a drop-down beside its button, and for the widget of a control.
  bool split = false;

  bool drops() const { return kind == drop_down || kind == palette || kind == color; }
  bool in_bar() const { return visible && offered_by.expired(); }
  const ToolItem& face() const { return current ? *current : *this; }  // the item whose picture and text are shown
  uint16_t command_now() const;  // 0 if the item is hidden or disabled, or its menu item has gone
  std::u16string_view label() const { return std::u16string_view(text).substr(0, text.find(u',')); }
  std::u16string_view tip() const { return std::u16string_view(text).substr(text.find(u',') + 1); }
};

// A frame has places for sixteen bars of its own, and for sixteen bars of its sheets. A BarPlace is one of these
// places. All sheets share the places for sheets, so a bar stays where a person has put it when another sheet becomes
// active.
struct BarPlace {
  bool visible = true;
  Alignment alignment = Alignment::top;
  int32_t row = -1;    // counted from the top or the left; negative at first: a new one
  int32_t offset = 0;  // along the row
  Rect floating;  // within the frame. At 0, 0: the bar has never been placed. Of width 0: the bar is six buttons wide
  std::u16string title;

  // From the last layout
  std::weak_ptr<ToolGroup> shown;  // of the groups that share the place, the one that is shown
  Ref<ToolBar> bar;                // the widget that shows the group, and all others at the same edge
  Rect bounds;                     // of the group, in that widget
};

// A toolbar of a window.
struct ToolGroup {
  uint16_t id = 0;           // 500 to 599; the frame is told this number when a person uses the bar
  uint32_t owner = 0;        // the handle of the window
  bool of_frame = false;     // that window is the frame, not a sheet
  uint16_t slot = 0;         // which of the window's bars the group is, from 0
  bool springs_back = true;  // a button comes up again after a click
  bool exclusive = true;     // when ToolSet::set_down presses a button, all others come up
  Ref<BarPlace> place;
  std::vector<Ref<ToolItem>> items;

  Ref<ToolItem> add(uint16_t command, std::u16string_view text, draw::ImageRef picture = {});
  void sort();  // by order, then by command; only if a visible item has an order
  std::vector<Ref<ToolItem>> choices_of(const ToolItem& drop_down) const;
};

// Sizes in pixels. The initial values are for bars without texts.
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

bool tell_host(const Ref<ToolItem>&);  // calls ToolItem::chosen soon. False: the item isn't from a host

// `state` has the look's `hot`, and `pressed` for a pressed drop part.
void paint_tool(Canvas&, const ToolItem&, Rect, const ToolMetrics&, unsigned state);

}  // namespace kx::ui
