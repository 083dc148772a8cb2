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

inline EventArguments gesture_number(CtlData&, const ui::Notice& notice) {
  return {node_integer(int16_t(notice.item))};
}

}  // namespace kx
