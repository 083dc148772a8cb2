#include "platform/toolkit/controls/scroll_bar.h"

namespace kx::ui {

std::optional<ScrollCode> scroll_code_of(Key key) {
  if (key.with.alt || key.with.control) return {};
  switch (key.code) {
    case key_left:
    case key_up: return ScrollCode::line_back;
    case key_right:
    case key_down: return ScrollCode::line_on;
    case key_page_up: return ScrollCode::page_back;
    case key_page_down: return ScrollCode::page_on;
    case key_home: return ScrollCode::first;
    case key_end: return ScrollCode::last;
    default: return {};
  }
}

// The bar isn't told how much its owner shows at once. So the bar assumes a page of a fifth of the range, and adds this
// page to the total, so that the thumb can still reach every position.
void ScrollBar::set_range(int32_t least, int32_t most) {
  const int32_t before = position();
  const int32_t reach = std::max(most - least, 0);
  const int32_t page = std::max(reach / 5, 1);
  least_ = least;
  scroller_.range = {.total = reach + page, .page = page};
  set_position(before);
}

// Called by the program, which knows of the change itself. So the parent isn't told.
void ScrollBar::set_position(int32_t position) {
  scroller_.range.position = std::clamp(position - least_, 0, scroller_.range.last());
  invalidate();
}

void ScrollBar::describe(Accessible& about) const {
  about.role = "scroll bar";
  about.now = position();
  about.least = least_;
  about.most = least_ + scroller_.range.last();
}

void ScrollBar::paint(Canvas& canvas) {
  scroller_.hover(/*over=*/hot());
  scroller_.paint(canvas, /*back=*/look::window, enabled(), focused());
}

// The scroller counts positions from 0, and the parent gets them within the bar's range. Only requests of the thumb
// have a position.
void ScrollBar::tell(std::optional<Scroller::Request> request) {
  invalidate();
  if (!request || !parent()) return;
  const bool of_thumb = request->code == ScrollCode::thumb_moved || request->code == ScrollCode::thumb_placed;
  const int32_t position = of_thumb ? least_ + request->position : 0;
  send_scroll(*parent(), axis_, {request->code, position}, handle());
}

bool ScrollBar::on_key(Key key) {
  const std::optional<ScrollCode> code = scroll_code_of(key);
  if (code) tell(Scroller::Request{*code});
  return code.has_value();
}

// The parent is told of the end of scrolling once, however long the key was held.
bool ScrollBar::on_key_up(Key key) {
  if (scroll_code_of(key)) tell(Scroller::Request{ScrollCode::end});
  return false;
}

void ScrollBar::on_mouse(const Mouse& mouse) {
  if (mouse.presses()) {
    const std::optional<Scroller::Request> request = scroller_.press(mouse.at);
    if (!scroller_.pressed()) return;
    capture_mouse();
    start_timer(Scroller::repeat_timer, Scroller::first_repeat);
    tell(request);
  } else if (scroller_.pressed() && mouse.action == Mouse::move) {
    tell(scroller_.drag(mouse.at));
  } else if (scroller_.pressed() && mouse.lets_go()) {
    const std::optional<Scroller::Request> request = scroller_.release();
    stop_timer(Scroller::repeat_timer);
    release_mouse();
    tell(request);
    tell(Scroller::Request{ScrollCode::end});
  }
}

bool ScrollBar::on_wheel(Axis, const Mouse& mouse) {
  const ScrollCode way = mouse.notches > 0 ? ScrollCode::line_back : ScrollCode::line_on;
  const int32_t steps = std::abs(mouse.notches);
  for (int32_t step = 0; step < steps; ++step) tell(Scroller::Request{way});
  return true;
}

void ScrollBar::on_timer(uint32_t) {
  start_timer(Scroller::repeat_timer, Scroller::next_repeats);
  tell(scroller_.repeat());
}

}  // namespace kx::ui
