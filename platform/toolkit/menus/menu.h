// Menus as trees of items. A menu bar, a popup (an open menu) and a shortcut such as Ctrl+S all lead to the same item.
//
// Every menu is shown for a widget, its owner. While a menu is open the owner gets WM_INITMENU once, WM_INITMENUPOPUP
// before each popup is shown, WM_MENUSELECT for each item that becomes the current one and once more at the end, and
// WM_HELP for F1. Scripts that run on these messages may change the items, or close the menu.
#pragma once
#include <functional>

#include "platform/toolkit/widget.h"

namespace kx::ui {

class MenuView;

// An entry of a menu. An entry with entries of its own (`items`) opens a further popup. The root of a tree stands for
// the whole menu and isn't shown itself.
class MenuItem {
 public:
  MenuItem() = default;
  MenuItem(const MenuItem&) = delete;
  virtual ~MenuItem();

  const uint32_t number = new_item_number();
  uint16_t command = 0;  // goes to the owner in WM_COMMAND and WM_MENUSELECT
  // "&" stands before the mnemonic. Text after a tab character is shown at the right. In a popup, "-" is a line.
  std::u16string text;
  bool visible = true;
  bool enabled = true;
  bool checked = false;
  bool is_default = false;  // shown in bold letters
  std::optional<Key> shortcut;
  draw::ImageRef picture;
  std::vector<Ref<MenuItem>> items;

  Ref<MenuItem> add(uint16_t command, std::u16string_view text, bool enabled = true);
  Ref<MenuItem> add_line() { return add(0, u"-"); }
  void changed();  // must be called after a change, so that the bar or popup shows it

  bool has_popup() const { return !items.empty(); }
  bool is_line() const { return text == u"-" && items.empty(); }
  int32_t position_of(const MenuItem& child) const;  // counts only visible items
  uint16_t flags() const;                            // MenuFlag
  uint32_t handle();                                 // the number by which scripts know the item's own menu
  bool has_handle(uint32_t number) const { return number && number == handle_; }

 private:
  friend class MenuView;
  std::weak_ptr<MenuView> view_;  // the bar or popup that shows this item
  uint32_t handle_ = 0;
};

// In the high half of the wparam of WM_MENUSELECT. The low half has the item's command or, if the item opens a popup,
// its position.
enum MenuFlag : uint16_t {
  MF_GRAYED = 1,
  MF_CHECKED = 8,
  MF_POPUP = 0x10,
  MF_HILITE = 0x80,
  MF_DEFAULT = 0x1000,
  MF_SYSMENU = 0x2000,
  MF_MOUSESELECT = 0x8000
};
constexpr uint32_t menu_closed = 0xFFFF0000;  // the whole wparam of the last WM_MENUSELECT

// WM_INITMENUPOPUP, WM_MENUSELECT and WM_HELP carry this notice.
struct MenuNotice : Attachment {
  explicit MenuNotice(Ref<MenuItem> item) : item(std::move(item)) {}
  Ref<MenuItem> item;
};
void send_popup_opening(Widget& owner, const Ref<MenuItem>& item, int32_t position);  // WM_INITMENUPOPUP
// Sends WM_MENUSELECT with the item's own flags and `more_flags`.
void send_item_selected(Widget& owner, MenuItem& menu, const Ref<MenuItem>& item, uint16_t more_flags);

// Sends the command that a person has chosen when the window's thread takes its next message. `command` is asked only
// then, and answers 0 if the item has been disabled, hidden or taken away since.
void send_choice_later(Widget& window, std::function<uint16_t()> command);

// If the key is the shortcut of an item, the owner gets the item's command, unless the item or a popup around it is
// disabled. Before that, the owner gets the same messages as if the popups around the item were opened, since scripts
// then bring the items up to date. Hidden items have shortcuts, too. The answer is true if any item has the shortcut,
// even a disabled one.
bool run_shortcut(Widget& owner, const Ref<MenuItem>& root, Key);
std::u16string shortcut_name(Key);  // such as "Ctrl+Shift+F5"

// Shows the items of a menu at a point of the screen. When the popup has closed, `done` is called with the chosen item
// or null. No WM_COMMAND is sent.
using MenuDone = std::function<void(const Ref<MenuItem>&)>;
void open_popup(Widget& owner, Ref<MenuItem>, Point on_screen, MenuDone done);
// Shows the popup, waits until it has closed, and answers the chosen item or null.
Ref<MenuItem> track_popup(Widget& owner, Ref<MenuItem>, Point on_screen);

}  // namespace kx::ui
