// What a menu bar and a popup have in common: the visible items of one menu, each in its rectangle.
#pragma once
#include <utility>

#include "platform/toolkit/look.h"
#include "platform/toolkit/menus/menu.h"

namespace kx::ui {

class MenuTracker;

// Every widget that shows a menu is also one of these.
class MenuView {
 public:
  struct Row {
    Ref<MenuItem> item;
    Rect bounds;
  };

  virtual ~MenuView() = default;
  virtual Widget& widget() = 0;
  virtual void refresh() = 0;  // an item has changed
  virtual bool is_bar() const = 0;

  const Ref<MenuItem>& menu() const { return menu_; }
  const std::vector<Row>& rows() const { return rows_; }
  const Ref<MenuItem>& current() const { return current_; }
  void set_current(Ref<MenuItem>);
  Ref<MenuItem> item_at(Point) const;  // lines count as nothing
  Rect bounds_of(const MenuItem&) const;
  Ref<MenuItem> neighbour(const Ref<MenuItem>& from, int direction) const;  // round the ends; from null: an end
  std::vector<Ref<MenuItem>> items_for(char16_t mnemonic) const;

 protected:
  void show_menu(Ref<MenuItem>);
  void describe_rows(Accessible&) const;
  bool is_line(const MenuItem& item) const { return !is_bar() && item.is_line(); }

  friend class MenuTracker;
  Ref<MenuItem> menu_;
  Ref<MenuItem> current_;
  std::vector<Row> rows_;
  Ref<MenuTracker> tracker_;  // while a person is in this menu
};

// The two columns of an item.
std::u16string_view label_of(const MenuItem&);
std::u16string keys_of(const MenuItem&);
const Font& font_of(const MenuItem&);
std::u16string without_mnemonic(std::u16string_view);

}  // namespace kx::ui
