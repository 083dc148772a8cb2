// The class checkbox.
#include "features/windows/control.h"
#include "platform/toolkit/controls/choice.h"
#include "runtime/typedef/ids/checkbox.h"

namespace kx {
namespace {

namespace f = ids::checkbox;
using ui::CheckBox;
using enum CheckBox::State;

// The state of a box is in two fields.
void store_state(CtlData& c, const ui::Notice& = {}) {
  c.store_number(f::checked, c.as<CheckBox>().state() != off);
  c.store_number(f::thirdstate, c.as<CheckBox>().state() == mixed);
}

// The field that was assigned decides, and the other follows.
void set_state(CtlData& c, const Field&) {
  CheckBox::State state = off;
  if (c.assigned != f::checked && c.flag(f::thirdstate)) state = mixed;
  else if (c.assigned != f::thirdstate && c.flag(f::checked)) state = on;
  c.as<CheckBox>().set_state(state);
  store_state(c);
}

constexpr Field fields[] = {
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetText, {f::text}},
    {set<&CheckBox::set_automatic>, {f::automatic}},
    {set<&CheckBox::set_three_states>, {f::threestate}},
    {set<&CheckBox::set_text_first>, {f::lefttext}},
    {set<&CheckBox::set_mark_style>, {f::borderstyle}},
    {set<&CheckBox::set_right_to_left>, {f::righttoleft}},
    {set_state, {f::checked, f::thirdstate}},
};

constexpr Notification notifications[] = {{button_code::clicked, kxm_bnclicked, nullptr, store_state}};

// 0 is off, 1 on, 2 the third state.
int32_t take_state(CtlData& c, const Message& m) {
  CheckBox::State state = m.wparam ? on : off;
  if (m.wparam == 2) state = mixed;
  c.as<CheckBox>().set_state(state);
  store_state(c);
  return 0;
}

int32_t tell_state(CtlData& c, const Message&) { return int32_t(c.as<CheckBox>().state()); }

// Messages of scripts.
constexpr uint32_t get_check = 0xF0;
constexpr uint32_t set_check = 0xF1;
constexpr Command commands[] = {{get_check, tell_state}, {set_check, take_state}};

}  // namespace

extern const ControlClass check_box{.make = make_control<CheckBox>,
                                    .base = &button_like,
                                    .fields = fields,
                                    .notifications = notifications,
                                    .commands = commands,
                                    .mnemonic = Mnemonic::clicks};

}  // namespace kx
