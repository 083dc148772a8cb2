// What the classes inkedit and inkpicture share.
#pragma once
#include "features/windows/control.h"
#include "platform/toolkit/ink/strokes.h"

namespace kx {

class InkRecord : public CtlData {
 public:
  int32_t procedure(const Message&) override;
};

// From the fields {inkcolor, inktransparency, inkwidth, inkheight, pentip, inkantialiased, ignorepressure}.
void set_pen(ui::InkPen&, CtlData&, const Field&);

// The gesture's number also stands in message.wordparm.
template <SystemEvent event>
int32_t raise_gesture(CtlData& c, const ui::Notice& notice, int32_t) {
  return c.trigger(event, {node_integer(notice.item)}, uint32_t(notice.item)).value_or(0);
}

}  // namespace kx
