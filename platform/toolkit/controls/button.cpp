#include "platform/toolkit/controls/button.h"

#include "platform/text/text.h"
#include "platform/toolkit/look.h"

namespace kx::ui {

Button::Button() {
  takes_focus = true;
  repaints_when_hot = true;
}

// The focus may run a script that disables, hides or ends the button.
void Button::on_invoke(uint16_t) {
  focus();
  if (usable() && showing() && !ended()) clicked();
}

unsigned Button::look_state() const {
  if (!enabled()) return look::disabled;
  unsigned state = look::normal;
  if (hot()) state |= look::hot;
  if (pressed()) state |= look::pressed;
  if (focused()) state |= look::focused;
  return state;
}

// The press is over, whether it has become a click or not.
void Button::let_go() {
  const bool had_mouse = std::exchange(by_mouse_, false);  // first, since release_mouse sends a message
  by_key_ = false;
  if (had_mouse) release_mouse();
  invalidate();
}

// Enter and marked letters come as the space bar, too.
bool Button::on_key(Key key) {
  if (key.code != key_space || by_mouse_) return false;
  if (Work::now().deed.presses_nothing) return true;
  by_key_ = true;
  invalidate();
  return true;
}

bool Button::on_key_up(Key key) {
  if (key.code != key_space || !by_key_) return false;
  let_go();
  clicked();
  return true;
}

void Button::on_mouse(const Mouse& mouse) {
  const bool was_pressed = pressed();
  inside_ = client().contains(mouse.at);
  const bool second_press = mouse.action == Mouse::double_click && mouse.button == Mouse::left;
  if (second_press && tells_double_clicks) {
    command(double_clicked);
  } else if (mouse.presses()) {
    by_key_ = false;
    capture_mouse();
    by_mouse_ = true;
  } else if (by_mouse_ && mouse.lets_go()) {
    const bool chosen = inside_ && mouse.releases();  // the mouse may also have been taken away
    let_go();
    if (chosen) clicked();
  }
  if (pressed() != was_pressed) invalidate();
}

// If the button loses the focus while the space bar is held, there is no click.
void Button::on_focus(bool on) {
  if (!on) let_go();
}

// If the button is held down while it is enabled or disabled, there is no click.
void Button::on_enable(bool) { let_go(); }

// ---- PushButton

void PushButton::set_default(bool on) {
  if (on == default_) return;
  default_ = on;
  invalidate();
}

void PushButton::set_flat(bool on) {
  if (on == flat_) return;
  flat_ = on;
  invalidate();
}

unsigned PushButton::plate_state() const {
  unsigned state = look_state();
  if (default_ && enabled()) state |= look::preferred;
  if (flat_) state |= look::flat;
  return state;
}

void PushButton::paint(Canvas& canvas) {
  const Color ink = look::button(canvas, client(), plate_state());
  canvas.label(text(), client().inset(2, 0), font(), ink,
               {.align = draw::Align::center, .mnemonic = true, .right_to_left = runs_from_right(text())});
}

void PushButton::describe(Accessible& self) const { self.role = "push button"; }

}  // namespace kx::ui
