// A widget with a picture, on which people draw with a pen or the mouse. Strokes can be erased, selected, moved and
// deleted.
#pragma once
#include "platform/toolkit/fingers.h"
#include "platform/toolkit/ink/strokes.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

// `pen` has the style of the next strokes. The ink lies over the picture, and doesn't change it.
class InkPad : public Widget, public FollowsFinger {
 public:
  // The parent gets `pressed` by WM_COMMAND, and all other codes in notices. An answer other than 0 refuses a stroke,
  // which is dropped, or a gesture, which becomes a plain stroke. The `item` of `gestured` is 1 for a tap, 2 for the
  // second tap of a double click, and 0 for any other gesture.
  enum Code { pressed = 0, gestured = 0x700, stroked, selection_changing, selection_changed };
  enum class Collects : uint8_t { ink, gestures, both };
  enum class Tool : uint8_t { pen, eraser, lasso };
  // How the picture fits; `corner` is the upper left one.
  enum class Fit : uint8_t { sizes_widget, centered, corner, stretched };

  InkPad();
  InkPen pen;
  void set_takes_ink(bool on) { takes_ink_ = on; }
  void set_collects(Collects what) { collects_ = what; }
  void set_tool(Tool);
  void set_pen_end_erases(bool on) { pen_end_erases_ = on; }  // the other end of a pen erases, even with another tool
  void set_erases_points(bool on) { erases_points_ = on; }    // if false, the eraser removes whole strokes
  void set_eraser_width(int32_t pixels) { eraser_width_ = pixels; }
  void set_shows_while_drawing(bool on) { shows_while_drawing_ = on; }
  void set_high_contrast(bool);  // ink that is hard to tell from the background is shown black or white
  void set_margins(Size);        // in the margins, no stroke begins and no ink is shown

  const Ink& ink() const { return ink_; }
  void set_ink(Ink);
  bool collecting() const { return work_ == Work::drawing; }
  void set_picture(draw::ImageRef);
  void set_fit(Fit);
  draw::ImageRef snapshot(bool with_ink);  // a picture of the client area

  Cursor cursor_at(Point) const override;
  void describe(Accessible& about) const override { about.role = "drawing area"; }

 protected:
  void paint(Canvas&) override;
  bool on_key(Key) override;
  void on_mouse(const Mouse&) override;

 private:
  // What the mouse does while its button is held.
  enum class Work : uint8_t { none, drawing, erasing, encircling, moving };
  // Ink can only be in the client area without the margins.
  Rect paper() const { return client().inset(std::max(margins_.width, 0), std::max(margins_.height, 0)); }
  Rect selection_bounds() const;
  void paint_picture(Canvas&) const;
  void begin_work(const Mouse&);
  void work_at(Point);
  void finish_drawing(Stroke);
  void erase_at(Point);
  void choose(const Stroke* lasso);

  Ink ink_;
  draw::ImageRef picture_;
  Size margins_;
  Point last_;  // where the mouse was last while its button is held
  int32_t eraser_width_ = 8;
  Work work_ = Work::none;
  Tool tool_ = Tool::pen;
  Collects collects_ = Collects::ink;
  Fit fit_ = Fit::corner;
  bool takes_ink_ = true;
  bool pen_end_erases_ = false;
  bool erases_points_ = false;
  bool shows_while_drawing_ = true;
  bool high_contrast_ = false;
  bool second_press_ = false;  // this is the second press of a double click
};

}  // namespace kx::ui
