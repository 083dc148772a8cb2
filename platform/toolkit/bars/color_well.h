// The colours that a colour button offers: twenty fixed ones, sixteen from the settings, and the desktop's.
#pragma once
#include "platform/toolkit/bars/grid_popup.h"

namespace kx::ui {

// What a colour button tells by WM_NOTIFY, with the button's command in wparam.
struct ColorNotice : Notice {
  enum Code {
    opening = -1000,  // the colours are about to be offered; an answer other than 0 leaves "transparent" out
    chosen = -1001
  };
  int32_t value = 0;  // the button's colour, as scripts write it
};
int32_t notify_color(Widget& to, const Widget& from, uint16_t command, int32_t value,
                     ColorNotice::Code = ColorNotice::chosen);

// Paints a colour as scripts write it. A colour that follows the desktop or the user's settings shows a letter.
void paint_swatch(Canvas&, Rect, int32_t value);

// The popup with the colours. The colours are numbers as scripts write them, also the one with which `chosen` is
// called.
class ColorWell final : public GridPopup {
 public:
  ColorWell(int32_t current, bool with_transparent, std::function<void(int32_t value)> chosen);

 private:
  void paint_cell(Canvas&, size_t cell, Rect, unsigned state) const override;
  void chosen(size_t cell) override { chosen_(values_[cell]); }

  std::vector<int32_t> values_;
  std::function<void(int32_t)> chosen_;
};

}  // namespace kx::ui
