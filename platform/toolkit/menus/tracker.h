// Follows a person through a menu, from opening the menu to choosing an item or leaving. No loop waits for that.
// Instead, the first view gets all keys and the mouse, and passes them to the tracker.
#pragma once
#include "platform/toolkit/menus/menu_view.h"

namespace kx::ui {

// Each open view of the menu refers to the tracker, so the tracker lives as long as any view is open.
class MenuTracker : public std::enable_shared_from_this<MenuTracker> {
 public:
  MenuTracker(Widget& owner, MenuDone done) : owner_(owner.ref()), done_(std::move(done)) {}

  // These two functions send WM_INITMENU, and the owner's script may close the menu at once.
  void begin_in_bar(Ref<MenuView>);
  void begin_with_popup(const Ref<MenuItem>&, Point on_screen);
  void cancel() { finish(nullptr); }

  void key(Key);
  void key_released(Key);
  void character(char16_t);
  void mouse(const Mouse&, Point on_screen);
  Aim aim_at(Point on_screen) const;  // its place is on the screen, too
  void timer();
  void select(const MenuView&, const Ref<MenuItem>&);
  void invoke(const MenuView&, const Ref<MenuItem>&);  // does the same as Enter on this item
  void view_ended(const MenuView&);

 private:
  // Nearly all of these functions run scripts, which may close views. So a view is given by its level, and each
  // function checks whether the level is still open.
  void take_input();
  void hold_mouse();
  size_t level_of(const MenuView&) const;
  bool select(size_t level, Ref<MenuItem>, uint16_t flags = 0, bool marks = true);  // false if the level has closed
  void step(size_t level, Ref<MenuItem> from, MenuView::Direction);
  void step_in_bar(MenuView::Direction);
  void activate(size_t level, Ref<MenuItem>);
  bool open_current(size_t level);
  void enter_current(size_t level);  // also selects the first item of its popup
  void show_popup(const Ref<MenuItem>&, Rect anchor, look::Direction);
  void close_from(size_t level);
  void go_back();
  void go_sideways(bool inwards);
  void point_at(size_t level, const Ref<MenuItem>&);
  size_t level_at(Point on_screen) const;
  void move(size_t level, const Ref<MenuItem>&, Point on_screen);
  void press(size_t level, const Ref<MenuItem>&);
  void release(size_t level, const Ref<MenuItem>&);
  void finish(Ref<MenuItem> chosen);
  bool offers(size_t level, const MenuItem&) const;
  bool in_bar() const { return !levels_.empty() && levels_[0]->is_bar(); }

  Ref<Widget> owner_;
  MenuDone done_;
  std::vector<Ref<MenuView>> levels_;  // the bar or the first popup, then each popup that is open
  Point last_pointer_;
  Point first_pointer_;
  // Somebody has pressed a button or moved the pointer. From now on a release chooses an item, and pointing at an item
  // of the bar opens its popup.
  bool armed_ = false;
  bool pressed_outside_ = false;
  bool finished_ = false;
  uint8_t last_key_ = 0;
  // At this level the pointer rests on an item whose popup opens after a moment.
  std::optional<size_t> waiting_level_;
};

// A widget that shows a menu and gives its input to the tracker.
template <class Base>
class MenuWidget : public Base, public MenuView {
 public:
  Widget& widget() override { return *this; }
  void on_dismiss() override {
    if (const auto tracker = tracker_) tracker->cancel();
  }

 protected:
  bool on_key(Key key) override {
    if (const auto tracker = tracker_) tracker->key(key);
    return true;
  }
  bool on_key_up(Key key) override {
    if (const auto tracker = tracker_) tracker->key_released(key);
    return true;
  }
  void on_character(char16_t c) override {
    if (const auto tracker = tracker_) tracker->character(c);
  }
  void on_mouse(const Mouse& mouse) override {
    if (const auto tracker = tracker_) tracker->mouse(mouse, this->to_screen(mouse.at));
  }
  Aim aim_at(Point at) const override {
    if (!tracker_) return {};
    Aim aim = tracker_->aim_at(this->to_screen(at));
    aim.place = aim.place.moved(this->from_screen({}));
    return aim;
  }
  bool on_wheel(Axis, const Mouse&) override { return true; }
  void on_timer(uint32_t) override {
    if (const auto tracker = tracker_) tracker->timer();
  }
  void on_end() override {
    if (const auto tracker = tracker_) tracker->view_ended(*this);
  }
  int32_t on_other(const Message& message) override {
    if (message.message == WM_SYSCHAR) on_character(char16_t(message.wparam));
    else if (message.message == WM_CANCELMODE) on_dismiss();
    else if (message.message != WM_CONTEXTMENU) return Base::on_other(message);
    return 0;
  }
};

}  // namespace kx::ui
