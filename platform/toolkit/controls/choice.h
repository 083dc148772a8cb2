// Check boxes and radio buttons: a mark with a text beside it.
#pragma once
#include "platform/toolkit/controls/button.h"

namespace kx::ui {

// What check boxes and radio buttons have in common. A click changes the state only if the derived class does so.
class Choice : public Button {
 public:
  enum class State : uint8_t { off, on, mixed };
  State state() const { return state_; }
  void set_state(State);
  void set_text_first(bool);    // the mark stands after the text
  void set_mark_style(Border);  // lowered, raised, or else flat
  void describe(Accessible&) const override;

 protected:
  explicit Choice(bool round) : round_(round) {}
  void paint(Canvas&) override;

 private:
  const bool round_;  // true: the mark of a radio button; false: that of a check box
  bool text_first_ = false;
  State state_ = State::off;
  Border mark_style_ = Border::lowered;
};

class CheckBox : public Choice {
 public:
  CheckBox() : Choice(/*round=*/false) {}
  void set_automatic(bool on) { automatic_ = on; }  // a click changes the state
  void set_three_states(bool on) { three_states_ = on; }

 protected:
  void clicked() override;

 private:
  bool automatic_ = true;
  bool three_states_ = false;
};

// A click only tells the parent. The button doesn't know its group: the code that is told of the click sets the states
// of all buttons.
class RadioButton : public Choice {
 public:
  RadioButton() : Choice(/*round=*/true) {}
};

}  // namespace kx::ui
