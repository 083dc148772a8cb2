// The base of all controls that are pressed by the left mouse button or the space bar, and the plain button with a
// text.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

// A press counts as a click only if the mouse button is let go over the control.
class Button : public Widget {
 public:
  enum Code { was_clicked = 0, double_clicked = 5 };  // what the parent is told
  Button();
  void click() { clicked(); }
  void on_invoke(uint16_t) override;  // a screen reader presses the button

 protected:
  virtual void clicked() { command(was_clicked); }
  bool pressed() const { return by_key_ || (by_mouse_ && inside_); }
  unsigned look_state() const;       // hot, pressed, focused, disabled
  bool tells_double_clicks = false;  // false: the second press of a double click is a press like the first

  bool on_key(Key) override;
  bool on_key_up(Key) override;
  void on_mouse(const Mouse&) override;
  void on_focus(bool) override;
  void on_enable(bool) override;

 private:
  void let_go();
  bool by_key_ = false;    // the space bar holds the button down
  bool by_mouse_ = false;  // the mouse holds the button down
  bool inside_ = false;    // the pointer is over the button
};

// A button with a plate, and a text in its middle.
class PushButton : public Button {
 public:
  PushButton() { opaque = false; }
  void set_default(bool);  // Enter presses it
  void set_flat(bool);     // a flat button shows its plate only while it is hot or pressed
  void describe(Accessible&) const override;

 protected:
  unsigned plate_state() const;  // look_state, and whether the button is the default button, and whether it is flat
  void paint(Canvas&) override;

 private:
  bool default_ = false;
  bool flat_ = false;
};

}  // namespace kx::ui
