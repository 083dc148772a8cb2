// What the classes inkedit and inkpicture share.
#pragma once
#include "features/windows/control.h"
#include "platform/toolkit/ink/strokes.h"

namespace kx {

// ---- ink_edit.cpp

// Tells scripts in pixels, not in units, where the right button was pressed.
class InkRecord : public CtlData {
 public:
  int32_t procedure(const Message&) override;
};

// From the fields {inkcolor, inktransparency, inkwidth, inkheight, pentip, inkantialiased, ignorepressure}.
void set_pen(ui::InkPen&, CtlData&, const Field&);

// The step `after` of a notice whose row has no event: it runs the event with the gesture's number as the argument and
// in message.wordparm.
template <SystemEvent event>
int32_t raise_gesture(CtlData& control, const ui::Notice& notice, int32_t /*result*/) {
  return control.trigger(event, {node_integer(notice.item)}, uint32_t(notice.item)).value_or(0);
}

}  // namespace kx
