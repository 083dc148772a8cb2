// What a menu bar and a popup have in common: the visible items of one menu, each in its rectangle.
#pragma once
#include <utility>

#include "platform/toolkit/look.h"
#include "platform/toolkit/menus/menu.h"

namespace kx::ui {

class MenuTracker;

// The menu bar and the popup are widgets with this class as their second base.
class MenuView {
 public:
  struct Row {
    Ref<MenuItem> item;
    Rect bounds;
  };

  enum Direction { to_previous = -1, to_next = 1 };

  virtual ~MenuView() = default;
  virtual Widget& widget() = 0;
  virtual void refresh() = 0;  // called when an item has changed
  virtual bool is_bar() const = 0;

  const Ref<MenuItem>& menu() const { return menu_; }
  const std::vector<Row>& rows() const { return rows_; }
  const Ref<MenuItem>& current() const { return current_; }
  void set_current(Ref<MenuItem>);
  Ref<MenuItem> item_at(Point) const;           // also null on a line between items
  Aim aim_in(Point) const;                      // at the item there
  Ref<MenuItem> item_numbered(uint32_t) const;  // null if the view doesn't show it any more
  Rect bounds_of(const MenuItem&) const;
  // The first item follows the last. From null, the answer is the first or the last item.
  Ref<MenuItem> neighbour(const Ref<MenuItem>& from, Direction) const;
  std::vector<Ref<MenuItem>> items_for(char16_t mnemonic) const;  // several items may have the same letter

 protected:
  void show_menu(Ref<MenuItem>);
  void describe_rows(Accessible&) const;
  bool is_line(const MenuItem& item) const { return !is_bar() && item.is_line(); }  // a bar shows "-" as a text

  friend class MenuTracker;
  Ref<MenuItem> menu_;
  Ref<MenuItem> current_;
  std::vector<Row> rows_;
  Ref<MenuTracker> tracker_;  // exists only while a person is in this menu
};

// An item has two columns: its label, and the keys that choose it ("Ctrl+S").
std::u16string_view label_of(const MenuItem&);
std::u16string keys_of(const MenuItem&);
const Font& font_of(const MenuItem&);

}  // namespace kx::ui
