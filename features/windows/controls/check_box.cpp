// The class checkbox.
#include "features/windows/control.h"
#include "platform/toolkit/controls/choice.h"
#include "runtime/typedef/ids/checkbox.h"

namespace kx {
namespace {

namespace f = ids::checkbox;  // the fields
using ui::CheckBox;
using enum CheckBox::State;

void store_state(CtlData& control, const ui::Notice& = {}) {
  control.store_number(f::checked, control.as<CheckBox>().state() != off);
  control.store_number(f::thirdstate, control.as<CheckBox>().state() == mixed);
}

// The field that was assigned decides, and the other follows.
void set_state(CtlData& control, const Field&) {
  CheckBox::State state = off;
  if (control.assigned != f::checked && control.flag(f::thirdstate)) state = mixed;
  else if (control.assigned != f::thirdstate && control.flag(f::checked)) state = on;
  control.as<CheckBox>().set_state(state);
  store_state(control);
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

constexpr NoticeRow notices[] = {{.code = button_code::clicked, .event = kxm_bnclicked, .before = store_state}};

int32_t take_state(CtlData& control, const Message& m) {
  CheckBox::State state = m.wparam ? on : off;
  if (m.wparam == 2) state = mixed;
  control.as<CheckBox>().set_state(state);
  store_state(control);
  return 0;
}

int32_t tell_state(CtlData& control, const Message&) { return int32_t(control.as<CheckBox>().state()); }

// Messages by which scripts ask for the state, and set it.
constexpr uint32_t get_check = 0xF0;
constexpr uint32_t set_check = 0xF1;
constexpr MessageRow messages[] = {{get_check, tell_state}, {set_check, take_state}};

}  // namespace

extern const ControlClass check_box{.make = make_control<CheckBox>,
                                    .base = &button_like,
                                    .fields = fields,
                                    .notices = notices,
                                    .messages = messages,
                                    .mnemonic = Mnemonic::clicks};

}  // namespace kx
