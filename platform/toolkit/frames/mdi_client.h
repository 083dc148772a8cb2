// The area of a frame in which its sheets lie. A sheet is a Window whose parent this is. One of them is active: it
// hears of that by WM_NCACTIVATE and WM_MDIACTIVATE (wparam: the sheet before, lparam: the one now).
#pragma once
#include "platform/toolkit/frames/window.h"

namespace kx::ui {

// The sheets are its children, and the frame is its parent.
class MdiClient : public Widget {
 public:
  MdiClient();

  std::vector<Ref<Window>> sheets() const;         // from the top, without those that are ending
  std::vector<Ref<Window>> sheets_by_age() const;  // the oldest first, for a menu's list
  Ref<Window> active() const { return active_.lock(); }
  void activate(Window&);  // while the active sheet is maximized, the next one is too
  void activate_next(bool backward);
  Rect next_place();  // for a new sheet: a step down the cascade

  // All leave disabled sheets alone, restore a maximized one, and line up those that are minimized.
  void cascade();
  void tile(bool horizontal);  // horizontal: one above the other
  void layer();
  void arrange_icons();

  void fill(Rect room);  // takes these bounds; sheets that have filled it go on doing so

  // From sheets and the frame
  void withdraw(Widget& sheet);
  void changed_state(Window& sheet);
  void frame_activated(bool);
  void refresh_frame();
  void fit_bars();  // to the sheets that reach beyond the client area

  // A "desktop frame" would hold the desktop's applications, and readers took each sheet for one.
  void describe(Accessible& about) const override { about.role = "layered pane"; }

 protected:
  void on_begin() override;
  void on_end() override { keys_.reset(); }
  void restyled() override;
  void paint_frame(Canvas&) override;
  bool on_key(Key) override;
  void on_focus(bool) override;
  void on_scroll(Axis, int32_t position) override;
  int32_t on_other(const Message&) override;

 private:
  void change_active(const Ref<Window>&);
  bool frame_is_active() const;
  bool take_key(Widget& target, const Message&);
  Ref<Window> sheet_named(uint32_t handle) const;
  Rect cascade_place(int32_t step) const;
  std::vector<Ref<Window>> sheets_to_arrange();

  std::weak_ptr<Window> active_;
  Ref<void> keys_;
  int32_t cascade_step_ = 0;
  Point scrolled_;
  bool fitting_ = false;
};

}  // namespace kx::ui
