// Which part of the flow (layout/flow.h) a window shows, and how that changes. However many rows there are, only as
// many bands are measured as fill the window.
#pragma once
#include "features/ravelin/views/layout/composer.h"

namespace kx::ravelin {

class Viewport {
 public:
  // `height` is the window's, in pixels. With `only_row`, there is nothing but the bands of that row.
  Viewport(Composer&, int32_t height, int32_t only_row = 0);

  // All these marks are what lies at the top of the window, before or after it has scrolled.
  Mark first() const { return {first_}; }
  Mark last() const { return last_; }  // with the end of the flow at the window's foot
  Mark settled(Mark);                  // after rows or heights have changed
  Mark line(Mark, int direction);      // 1 on, -1 back
  Mark page(Mark, int direction);
  // The nearest top from which these heights of the row's detail are seen; with `context` also the bands of its groups,
  // if they fit.
  Mark revealing(Mark, int32_t row, int32_t top, int32_t bottom, bool context);

  Spot end() const { return end_; }

  // For the scroll bar. Bands count with their usual height, so that none needs measuring.
  int32_t position(Mark);
  Mark at_position(int32_t);

 private:
  Mark moved(Mark, int32_t pixels);
  Mark snapped(Mark, int direction);  // to the edge of a band, unless that is tall
  Mark ending_at(Mark bottom) { return snapped(moved(bottom, -height_), 1); }  // the top that has this at the foot
  bool is_tall(Spot);                                                          // such a band scrolls by a few pixels

  Composer& composer_;
  const Flow& flow_;
  const int32_t height_;
  const bool one_row_;
  const Spot first_;
  const Spot end_;
  const int64_t unit_;  // pixels to a step of the bar, whose numbers have 32 bits
  Mark last_;
};

}  // namespace kx::ravelin
