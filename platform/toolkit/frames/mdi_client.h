// The area in which a frame (a window for several documents) has its sheets (the documents' windows). One sheet is
// active: it hears of that by WM_NCACTIVATE and WM_MDIACTIVATE (wparam: the sheet before, lparam: the one now).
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

  // Each of these leaves disabled sheets alone, restores a maximized one, and lines up those that are minimized.
  void cascade();
  void tile(bool horizontal);  // true: up to three sheets lie one above the other; false: side by side
  void layer();                // each fills the client area
  void arrange_icons();        // only lines up the minimized sheets

  void fill(Rect room);  // takes these bounds. Sheets that have filled the client area go on doing so

  // From sheets and the frame
  void withdraw(Widget& sheet);  // it is hidden or ends
  void changed_state(Window& sheet);
  void frame_activated(bool);
  void refresh_frame();  // after a change of what a maximized sheet shows there
  void fit_bars();       // to the sheets that reach beyond the client area

  // With the role "desktop frame", screen readers took each sheet for an application of the desktop.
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
  Ref<void> keys_;            // the watcher that calls take_key
  int32_t cascade_step_ = 0;  // where the next new sheet is placed
  Point scrolled_;            // the positions of the scroll bars
  bool fitting_ = false;      // fit_bars sets the ranges
};

}  // namespace kx::ui
