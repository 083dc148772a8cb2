// The menu bar of a window. It wraps into more rows when the window is narrow, and posts the command that is chosen to
// its window.
#pragma once
#include "platform/toolkit/fingers.h"
#include "platform/toolkit/frames/window.h"
#include "platform/toolkit/menus/tracker.h"

namespace kx::ui {

class MenuBar final : public MenuWidget<MenuStrip>, public FollowsFinger {
 public:
  void set_menu(Ref<MenuItem>);  // closes an open menu first

  int32_t height_for(int32_t width) const override;
  bool open_by_key(char16_t mnemonic) override;
  void refresh() override;
  bool is_bar() const override { return true; }
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;
  Aim aim_at(Point) const override;

 private:
  void paint(Canvas&) override;
  void restyled() override;
  void on_mouse(const Mouse&) override;
  std::vector<Row> rows_for(int32_t width) const;
  Ref<MenuTracker> enter();

  Ref<MenuItem> hot_;  // the item under the pointer, while no menu is open
};

}  // namespace kx::ui
