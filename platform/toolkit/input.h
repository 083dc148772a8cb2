// Keys and the mouse as widgets get them.
#pragma once
#include "platform/draw/draw.h"

namespace kx::ui {

using draw::Canvas, draw::Color, draw::Font, draw::Point, draw::Rect, draw::Size;

struct Modifiers {
  bool shift = false;
  bool control = false;
  bool alt = false;
  bool operator==(const Modifiers&) const = default;
};

// The values of the enumeration keycode. The code of a letter or digit is its character, such as 'A' or '7'.
// clang-format off
enum KeyCode : uint8_t {
  key_left_button = 1, key_right_button, key_middle_button = 4, key_back = 8, key_tab, key_enter = 13,
  key_shift = 16, key_control, key_alt, key_pause, key_caps_lock, key_escape = 27,
  key_space = 32, key_page_up, key_page_down, key_end, key_home, key_left, key_up, key_right, key_down,
  key_print_screen = 44, key_insert, key_delete, key_context_menu = 93,
  key_pad_0 = 96, key_multiply = 106, key_add, key_subtract = 109, key_decimal, key_divide,
  key_f1, key_f2, key_f3, key_f4, key_f5, key_f6, key_f7, key_f8, key_f9, key_f10, key_f11, key_f12,
  key_num_lock = 144, key_scroll_lock
};
// clang-format on

struct Key {
  uint8_t code = 0;
  Modifiers with;
  bool operator==(const Key&) const = default;
};

// What a person means with the pointer: an item of the widget, such as a row of a list or an entry of a menu. A press
// finds it before any script runs. It stays the same wherever scripts move the item, until the pointer leaves the place
// where the item was then. So a gesture belongs to the item where it began.
struct Aim {
  uint32_t item = 0;  // from new_item_number(); 0: none
  uint8_t part = 0;   // of the item, such as its check box, as the widget numbers them
  Rect place;         // in the client area; empty: every movement of the pointer looks for an item again
};
uint32_t new_item_number();  // answers each number only once, and never 0

struct Mouse {
  // A double click consists of down, up, double_click and up. `cancel` tells a widget that it has lost the captured
  // mouse.
  enum Action : uint8_t { move, down, up, double_click, wheel, leave, cancel } action = move;
  enum Button : uint8_t { none, left, right, middle } button = none;  // for a move, a button that is held
  Point at;                                                           // in the widget's client area, in pixels
  Modifiers with;
  int32_t notches = 0;  // how far the wheel was turned up
  Aim aim;

  bool presses(Button which = left) const { return (action == down || action == double_click) && button == which; }
  bool releases(Button which = left) const { return action == up && button == which; }
  bool lets_go() const { return releases() || action == cancel; }  // a press of the left button has ended
};

// What an input method shows of a word before it enters that. Positions count UTF-16 units.
struct Composition {
  std::u16string text;
  size_t caret = 0;
  size_t marked_start = 0;  // the part that is being converted, if any
  size_t marked_end = 0;
};

// The shape of the pointer, as the CSS name of a desktop cursor or as a picture. Without either, a widget has the
// cursor of its parent.
struct Cursor {
  std::string name;
  std::shared_ptr<const draw::Image> image;
  Point hot_spot;
  explicit operator bool() const { return image || !name.empty(); }
};

}  // namespace kx::ui
