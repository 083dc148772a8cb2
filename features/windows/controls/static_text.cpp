// The classes statictext and statichyperlink.
#include "features/windows/controls/hyperlink.h"
#include "platform/toolkit/controls/label.h"
#include "runtime/typedef/ids/statichyperlink.h"

namespace kx {
namespace {

namespace f = ids::statichyperlink;  // the fields: statichyperlink has those of statictext, and `url`
using ui::Label;

void set_alignment(CtlData& control, const Field&) {
  control.as<Label>().set_align(draw::Align(control.choice(f::alignment, /*last=*/2)));
}

// A text that a script assigns isn't sent as a message, so no event of the control runs for it.
constexpr Field fields[] = {
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetEnabled, {f::enabled}},
    {[](CtlData& control, const Field&) { control.as<Label>().assign(control.text(f::text)); }, {f::text}},
    {set_alignment, {f::alignment}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {set<&Label::set_box_color>, {f::bordercolor}},
    {set<&Label::set_hatch>, {f::fillpattern}},
    {set<&Label::set_shows_focus>, {f::focusrectangle}},
    {set<&Label::set_right_to_left>, {f::righttoleft}},
    {set<&Label::set_greys_when_disabled>, {f::disabledlook}},
};

// A text that a script sends as a message becomes the field `text`.
int32_t take_text(CtlData& control, const Message& m) {
  const int32_t answer = control.widget->behave(m);
  control.store_text(f::text, control.widget->text());
  return answer;
}

constexpr MessageRow messages[] = {{WM_SETTEXT, take_text}};

}  // namespace

extern const ControlClass static_text{.make = make_control<Label>,
                                      .base = &button_like,
                                      .fields = fields,
                                      .messages = messages,
                                      .mnemonic = Mnemonic::clicks};
extern const ControlClass static_hyperlink{.make = make_link<ui::Link, f::url>, .base = &static_text};

}  // namespace kx
