#include "platform/toolkit/ink/ink_pad.h"

#include <utility>

#include "platform/toolkit/desktop.h"
#include "platform/toolkit/look.h"

namespace kx::ui {
namespace {

// How bright the colour looks, from 0 to 255. Green looks brighter than red, and red brighter than blue.
int32_t brightness(Color c) { return (c.red * 3 + c.green * 6 + c.blue) / 10; }

Color standing_out(Color color, Color back) {
  constexpr Color black;
  constexpr Color white = Color::hex(0xFFFFFF);
  if (std::abs(brightness(color) - brightness(back)) >= 100) return color;
  return brightness(back) < 128 ? white : black;
}

int32_t tell(Widget& widget, int32_t code, int32_t item = -1) {
  Notice notice;
  notice.code = code;
  notice.item = item;
  return widget.notify(notice);
}

}  // namespace

InkPad::InkPad() {
  takes_focus = true;
  set_back_color(look::window);
}

void InkPad::set_high_contrast(bool on) {
  high_contrast_ = on;
  invalidate();
}
void InkPad::set_margins(Size margins) {
  margins_ = margins;
  invalidate();
}
void InkPad::set_ink(Ink ink) {
  ink_ = std::move(ink);
  invalidate();
}

// Only the lasso selects strokes, so no stroke stays selected with another tool.
void InkPad::set_tool(Tool tool) {
  tool_ = tool;
  if (tool != Tool::lasso) choose(nullptr);
}

void InkPad::set_picture(draw::ImageRef picture) {
  picture_ = std::move(picture);
  set_fit(fit_);
}

void InkPad::set_fit(Fit fit) {
  fit_ = fit;
  invalidate();
  if (fit != Fit::sizes_widget || !picture_) return;
  const Rect now = bounds();
  const Insets around = insets();
  const auto [width, height] = picture_->size();
  set_bounds({now.x, now.y, width + around.left + around.right, height + around.top + around.bottom});
}

// ---- Painting

void InkPad::paint_picture(Canvas& canvas) const {
  if (!picture_) return;
  const auto [width, height] = picture_->size();
  Rect place{0, 0, width, height};
  if (fit_ == Fit::stretched) place = client();
  if (fit_ == Fit::centered) place = client().middle(width, height);
  canvas.image(*picture_, place);
}

Rect InkPad::selection_bounds() const {
  Rect all;
  for (const Stroke& stroke : ink_)
    if (stroke.selected) all = all.united(stroke.bounds());
  return all;
}

void InkPad::paint(Canvas& canvas) {
  paint_picture(canvas);
  const Canvas::Clipped clipped(canvas, paper());
  const auto show = [&](const Stroke& stroke) {
    if (!canvas.shows(stroke.bounds())) return;
    Color color = stroke.style.color;
    if (high_contrast_) color = standing_out(color, back_color());
    if (stroke.selected) color = look::accent;
    stroke.paint(canvas, color);
  };
  for (const Stroke& stroke : ink_) show(stroke);
  const bool shows_current = shows_while_drawing_ || work_ == Work::encircling;
  if (pen.stroke && shows_current) show(*pen.stroke);
  const Rect selected = selection_bounds();
  if (!selected.empty()) look::focus_ring(canvas, selected);
}

draw::ImageRef InkPad::snapshot(bool with_ink) {
  draw::Surface surface(client().size());
  Canvas canvas = surface.canvas();
  canvas.fill(client(), back_color());
  paint_picture(canvas);
  if (with_ink) {
    const Canvas::Clipped clipped(canvas, paper());
    for (const Stroke& stroke : ink_) stroke.paint(canvas, stroke.style.color);
  }
  return surface.image();
}

Cursor InkPad::cursor_at(Point at) const {
  const Cursor own = Widget::cursor_at(at);
  if (own || !takes_ink_ || !paper().contains(at)) return own;
  return {selection_bounds().contains(at) ? "move" : "crosshair"};
}

// ---- Work

void InkPad::on_mouse(const Mouse& mouse) {
  if (mouse.presses()) return begin_work(mouse);
  if (work_ == Work::none) return;
  if (mouse.action == Mouse::move || mouse.releases()) work_at(mouse.at);
  if (!mouse.lets_go()) return;
  const Work work = std::exchange(work_, Work::none);
  std::optional<Stroke> stroke = std::exchange(pen.stroke, std::nullopt);
  release_mouse();
  if (!stroke) return;
  invalidate(stroke->bounds());
  if (mouse.action == Mouse::cancel) return;
  if (work == Work::drawing) finish_drawing(std::move(*stroke));
  else choose(&*stroke);
}

// The work begins before the parent is told. A script of the parent may show a box, which cancels the work.
void InkPad::begin_work(const Mouse& mouse) {
  if (takes_ink_ && paper().contains(mouse.at)) {
    capture_mouse();
    Tool tool = tool_;
    if (pen_end_erases_ && desktop().stylus().eraser) tool = Tool::eraser;
    if (tool == Tool::pen) work_ = Work::drawing;
    else if (tool == Tool::eraser) work_ = Work::erasing;
    else if (selection_bounds().contains(mouse.at)) work_ = Work::moving;
    else work_ = Work::encircling;
    second_press_ = mouse.action == Mouse::double_click;
    last_ = mouse.at;
    pen.stroke.reset();
    if (work_ == Work::encircling) pen.stroke = Stroke{.style = {.color = look::accent, .width = 1, .height = 1}};
    work_at(mouse.at);
  }
  command(pressed);
}

// Called for the press and for each movement while the button is held.
void InkPad::work_at(Point at) {
  if (work_ == Work::moving) {  // so that no stroke is moved out of the widget
    at.x = std::clamp(at.x, 0, client().width);
    at.y = std::clamp(at.y, 0, client().height);
  }
  const Point from = last_;
  last_ = at;
  const Point way = at - from;
  if (work_ == Work::erasing) {
    // If the mouse moves quickly, two of its places lie far apart. So everything between them is erased in steps of at
    // most two pixels.
    const int32_t steps = std::max(std::abs(way.x), std::abs(way.y)) / 2 + 1;
    for (int32_t step = 1; step <= steps; ++step) erase_at(from + Point{way.x * step / steps, way.y * step / steps});
  } else if (work_ == Work::moving) {
    for (Stroke& stroke : ink_)
      if (stroke.selected) stroke.move(way);
    invalidate();
  } else {
    invalidate(pen.draw_to(at));
  }
}

void InkPad::finish_drawing(Stroke stroke) {
  const bool tap = gesture_of(stroke) == Gesture::tap;
  const bool only_gestures = collects_ == Collects::gestures;
  const bool may_be_gesture = only_gestures || (collects_ == Collects::both && tap);
  if (may_be_gesture) {
    const int32_t taps = second_press_ ? 2 : 1;
    const bool refused = tell(*this, gestured, tap ? taps : 0);
    if (only_gestures || !refused) return;
  }
  // The stroke is added before the script is told, since the script may save the ink.
  ink_.push_back(stroke);
  const bool refused = tell(*this, stroked);
  const bool still_last = !ink_.empty() && ink_.back() == stroke;
  if (refused && still_last) ink_.pop_back();
  invalidate(stroke.bounds());
}

void InkPad::erase_at(Point at) {
  const int32_t radius = std::max(eraser_width_ / 2, 1);
  for (size_t i = ink_.size(); i-- > 0;) {
    if (!ink_[i].touches(at, radius)) continue;
    invalidate(ink_[i].bounds());
    Ink rest;
    if (erases_points_) rest = ink_[i].without(at, radius);
    const auto place = ink_.erase(ink_.begin() + ptrdiff_t(i));
    ink_.insert(place, rest.begin(), rest.end());
  }
}

// If the lasso is only a tap, it selects the strokes that it touches. Without a lasso, no stroke stays selected.
void InkPad::choose(const Stroke* lasso) {
  const bool tap = lasso && gesture_of(*lasso) == Gesture::tap;
  const auto chosen = [&](const Stroke& stroke) {
    if (!lasso) return false;
    constexpr int32_t tap_radius = 3;  // pixels
    return tap ? stroke.touches(lasso->points[0].at, tap_radius) : stroke.lies_within(*lasso);
  };
  const auto stays_as_it_is = [&](const Stroke& stroke) { return stroke.selected == chosen(stroke); };
  if (std::ranges::all_of(ink_, stays_as_it_is)) return;
  tell(*this, selection_changing);
  for (Stroke& stroke : ink_) stroke.selected = chosen(stroke);
  invalidate();
  tell(*this, selection_changed);
}

bool InkPad::on_key(Key key) {
  if (key != Key{key_delete} || std::ranges::none_of(ink_, &Stroke::selected)) return false;
  tell(*this, selection_changing);
  std::erase_if(ink_, [](const Stroke& stroke) { return stroke.selected; });
  invalidate();
  tell(*this, selection_changed);
  return true;
}

}  // namespace kx::ui
