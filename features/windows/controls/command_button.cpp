// The class commandbutton.
#include "features/windows/controls/command_button.h"

#include "runtime/typedef/ids/commandbutton.h"

namespace kx {
namespace {

namespace f = ids::commandbutton;  // the fields
using ui::PushButton;

constexpr Field fields[] = {
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetText, {f::text}},
    {FN_FieldSetCancel, {f::cancel}},
    {FN_FieldSetDefault, {f::default_}},
    {set<&PushButton::set_flat>, {f::flatstyle}},
};

}  // namespace

extern const ControlClass command_button{.make = make_control<PushButton, ButtonRecord>,
                                         .base = &button_like,
                                         .fields = fields,
                                         .mnemonic = Mnemonic::clicks};

}  // namespace kx
