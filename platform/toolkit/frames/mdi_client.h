// The area in which a frame (a window for several documents) has its sheets (the documents' windows). One sheet is
// active. When this changes, the old and the new sheet get WM_NCACTIVATE and WM_MDIACTIVATE. The latter has the old
// sheet in wparam and the new one in lparam.
#pragma once
#include "platform/toolkit/frames/window.h"

namespace kx::ui {

// The sheets are children of this widget, and the frame is its parent.
class MdiClient : public Widget {
 public:
  MdiClient();

  std::vector<Ref<Window>> sheets() const;         // the topmost first, without sheets that are ending
  std::vector<Ref<Window>> sheets_by_age() const;  // the oldest first, for a menu's list
  Ref<Window> active() const { return active_.lock(); }
  void activate(Window&);  // while the active sheet is maximized, the next one is too
  void activate_next(bool backward);
  Rect next_place();  // the place for a new sheet, one step down the cascade

  // These functions don't move disabled sheets. They restore a maximized sheet, and line up the minimized ones.
  void cascade();
  // Up to three sheets lie one above the other if `horizontal` is true, else side by side. From four sheets on, there
  // are several columns with several sheets each.
  void tile(bool horizontal);
  void layer();          // each sheet fills the client area
  void arrange_icons();  // only lines up the minimized sheets

  void fill(Rect room);  // sets the bounds; sheets that filled the client area still do

  // Sheets and the frame call these functions.
  void withdraw(Widget& sheet);  // called when a sheet is hidden or ends
  void changed_state(Window& sheet);
  void frame_activated(bool);
  void refresh_frame();  // called when the title or buttons of a maximized sheet change
  void fit_bars();       // sets the scroll bars so that all sheets can be reached

  // With the role "desktop frame", screen readers would take each sheet for an application of the desktop.
  void describe(Accessible& about) const override { about.role = "layered pane"; }

 protected:
  void on_begin() override;
  void on_end() override { keys_.reset(); }
  void restyled() override;
  void paint_frame(Canvas&) override;
  bool on_key(Key) override;
  void on_focus(bool) override;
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
  int32_t cascade_step_ = 0;  // the step of the cascade for the next new sheet
  bool fitting_ = false;      // true while fit_bars sets the ranges
};

}  // namespace kx::ui
