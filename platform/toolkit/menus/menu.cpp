// Items of menus, the messages to the owner of a menu, and shortcuts.
#include "platform/toolkit/menus/menu.h"

#include "platform/memory/memory.h"
#include "platform/message/queue.h"
#include "platform/text/text.h"
#include "platform/toolkit/menus/menu_view.h"

namespace kx::ui {

MenuItem::~MenuItem() {
  if (handle_) handle_free(HandleKind::menu, handle_);
}

Ref<MenuItem> MenuItem::add(uint16_t its_command, std::u16string_view its_text, bool is_enabled) {
  const Ref<MenuItem>& item = items.emplace_back(std::make_shared<MenuItem>());
  item->command = its_command;
  item->text = its_text;
  item->enabled = is_enabled;
  return item;
}

void MenuItem::changed() {
  if (const Ref<MenuView> view = view_.lock()) view->refresh();
}

int32_t MenuItem::position_of(const MenuItem& child) const {
  int32_t position = 0;
  for (const Ref<MenuItem>& item : items) {
    if (item.get() == &child) break;
    if (item->visible) ++position;
  }
  return position;
}

uint16_t MenuItem::flags() const {
  uint32_t all = 0;
  if (!enabled) all |= MF_GRAYED;
  if (checked) all |= MF_CHECKED;
  if (has_popup()) all |= MF_POPUP;
  if (is_default) all |= MF_DEFAULT;
  return uint16_t(all);
}

// A menu gets its number when somebody first asks for it, since most menus never need one.
uint32_t MenuItem::handle() {
  if (!handle_) handle_ = handle_create(HandleKind::menu, this);
  return handle_;
}

void send_popup_opening(Widget& owner, const Ref<MenuItem>& item, int32_t position) {
  owner.send(WM_INITMENUPOPUP, item->handle(), position, std::make_shared<MenuNotice>(item));
}

void send_item_selected(Widget& owner, MenuItem& menu, const Ref<MenuItem>& item, uint16_t more_flags) {
  const int32_t id = item->has_popup() ? menu.position_of(*item) : item->command;
  const auto about = uint32_t(pack_words(id, item->flags() | more_flags));
  owner.send(WM_MENUSELECT, about, int32_t(menu.handle()), std::make_shared<MenuNotice>(item));
}

void send_choice_later(Widget& window, std::function<uint16_t()> command) {
  const auto send = [to = window.ref(), command = std::move(command)] {
    const uint16_t chosen = command();
    if (chosen) to->send(WM_COMMAND, chosen);
  };
  MessageQueue::of_thread()->post(call_message(send));
}

// ---- Shortcuts

namespace {

using Path = std::vector<Ref<MenuItem>>;  // from the root to an item

// Several items may have the same shortcut. The search changes the path, but restores it.
void find_shortcuts(Path& path, Key key, std::vector<Path>& found) {
  const MenuItem& item = *path.back();
  if (!item.has_popup() && item.shortcut == key) found.push_back(path);
  for (const Ref<MenuItem>& child : item.items) {
    path.push_back(child);
    find_shortcuts(path, key, found);
    path.pop_back();
  }
}

// Empty if menus show no shortcuts with this key.
std::u16string key_name(uint8_t code) {
  static constexpr std::pair<uint8_t, const char16_t*> names[] = {
      {key_back, u"Backspace"}, {key_tab, u"Tab"},     {key_enter, u"Enter"},  {key_pause, u"Pause"},
      {key_escape, u"Esc"},     {key_space, u"Space"}, {key_page_up, u"PgUp"}, {key_page_down, u"PgDn"},
      {key_end, u"End"},        {key_home, u"Home"},   {key_left, u"Left"},    {key_up, u"Up"},
      {key_right, u"Right"},    {key_down, u"Down"},   {key_insert, u"Ins"},   {key_delete, u"Del"},
      {key_multiply, u"Num *"}, {key_add, u"Num +"},   {key_divide, u"Num /"}, {key_subtract, u"Num -"}};
  for (const auto& [key, name] : names)
    if (key == code) return name;
  if (code >= key_f1 && code <= key_f12) return u"F" + to_utf16(std::to_string(code - key_f1 + 1));
  if (code >= key_pad_0 && code < key_multiply) return u"Num " + to_utf16(std::to_string(code - key_pad_0));
  const bool digit = code >= '0' && code <= '9';
  const bool letter = code >= 'A' && code <= 'Z';
  if (digit || letter) return {char16_t(code)};
  return {};
}

}  // namespace

bool run_shortcut(Widget& owner, const Ref<MenuItem>& root, Key key) {
  std::vector<Path> found;
  Path from_root{root};
  find_shortcuts(from_root, key, found);
  if (found.empty()) return false;

  const Ref<Widget> kept = owner.ref();
  owner.send(WM_INITMENU, root->handle());
  for (const Path& path : found) {
    // Follows the path from the outermost popup to the item, but stops at a disabled popup. The path begins with the
    // root, which isn't shown, so the loop leaves it out.
    size_t depth = 1;
    while (depth + 1 < path.size() && path[depth]->enabled) {
      send_popup_opening(owner, path[depth], path[depth - 1]->position_of(*path[depth]));
      ++depth;
    }
    if (!path[depth]->enabled) continue;  // another item may have the same shortcut
    constexpr int32_t by_shortcut = 1;
    owner.send(WM_COMMAND, uint32_t(pack_words(path[depth]->command, by_shortcut)));
    break;
  }
  return true;
}

// People know the order Ctrl, Alt, Shift. Each name is put in front of the text, so Shift comes first here.
std::u16string shortcut_name(Key key) {
  std::u16string name = key_name(key.code);
  if (name.empty()) return name;
  if (key.with.shift) name.insert(0, u"Shift+");
  if (key.with.alt) name.insert(0, u"Alt+");
  if (key.with.control) name.insert(0, u"Ctrl+");
  return name;
}

}  // namespace kx::ui
