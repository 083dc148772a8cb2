/*
 * Paints a mark with a text beside it and moves a check box through its states. Button handles the
 * presses and ends in clicked(), where CheckBox may change the state before the parent is told.
 * The setters store a value and ask for a repaint.
 */
#include "platform/toolkit/controls/choice.h"

#include "platform/toolkit/look.h"

namespace kx::ui {

void Choice::set_state(State state) {
  state_ = state;
  invalidate();
}
void Choice::set_text_first(bool on) {
  text_first_ = on;
  invalidate();
}
void Choice::set_mark_style(Border style) {
  mark_style_ = style;
  invalidate();
}

void Choice::paint(Canvas& canvas) {
  constexpr int32_t halo = 2;  // pixels around the mark, which show the focus
  unsigned state = look_state();
  if (state_ == State::on) state |= look::on;
  if (state_ == State::mixed) state |= look::mixed;
  Rect rest = client();
  // The halo on the text's side already counts towards the gap, so the next cut takes only
  // mark_gap - halo.
  const Rect with_halo = look::cut_start(rest, look::mark_size + 2 * halo, text_first_);
  const Rect mark = with_halo.middle(look::mark_size, look::mark_size);
  look::cut_start(rest, look::mark_gap - halo, text_first_);

  const double radius = round_ ? look::mark_size / 2. : 2.5;
  if (mark_style_ == Border::raised) canvas.rounded(mark.moved(0, 1), look::shadow, radius);
  if (round_) look::radio_mark(canvas, mark, state);
  else look::check_mark(canvas, mark, state);
  // A flat mark has a hard frame only in the state `normal`. In other states, the frame would cover the colours that
  // show the state.
  const bool flat = mark_style_ != Border::raised && mark_style_ != Border::lowered;
  if (flat && state == look::normal) canvas.ring(mark, look::ink, radius);
  canvas.label(text(), rest, font(), look::ink_for(state, text_color()),
               {.align = look::start_align(right_to_left()), .mnemonic = true, .right_to_left = right_to_left()});
}

void Choice::describe(Accessible& self) const {
  self.role = round_ ? "radio button" : "check box";
  self.checked = state_ == State::on;
  self.mixed = state_ == State::mixed;
}

void CheckBox::clicked() {
  if (automatic_) {
    // Off goes to on, and on to mixed if there are three states; everything else ends at off.
    State next = State::off;
    if (state() == State::off) next = State::on;
    if (state() == State::on && three_states_) next = State::mixed;
    set_state(next);
  }
  // Comes last, so that the parent finds the new state.
  Choice::clicked();
}

}  // namespace kx::ui
