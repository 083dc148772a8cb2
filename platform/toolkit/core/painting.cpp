// Painting the tree of widgets into the surface of its top-level window; the damage, which is the part that must be
// painted anew; paint messages; and the caret.
#include <algorithm>

#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/typing.h"

namespace kx::ui {
namespace {

using Clock = std::chrono::steady_clock;  // the real time, which no test sets
constexpr size_t most_damaged_rects = 8;  // in a window; if there are more, they become a single one
// For this long, a script may paint as often as it likes, and then a quarter of the time.
constexpr auto free_painting_time = std::chrono::milliseconds(50);
constexpr uint32_t blink_interval = 530;  // milliseconds
constexpr int32_t blinks = 18;  // the caret blinks for ten seconds, so that an idle application can sleep afterwards

void render_child(Widget& child, Canvas& canvas, Point offset = {}) {
  const Rect place = child.bounds().moved(offset);
  if (!child.visible() || !canvas.shows(place)) return;
  const Ref<Widget> keep = child.ref();  // an extension may close its window while it paints
  const Canvas::Within within(canvas, place);
  child.render(canvas);
}

// A backdrop lies behind its siblings, and a child outside the client area lies on the parent's frame. So both hide
// nothing.
bool hides(const Widget& child, Rect area) {
  if (!child.visible() || child.backdrop || child.outside_client) return false;
  if (!child.opaque || child.back_color().alpha != 255) return false;
  if (child.bounds().intersection(area) != area) return false;
  const Rect inside_border = shrunk(child.bounds(), child.insets());
  return inside_border.intersection(area) == area;
}

void damage_caret(Widget& w) {
  const Inside::Extras* extras = Inside::extras_if_any(w);
  if (!extras || !extras->caret) return;
  const Insets around = w.insets();
  Inside::damage(w, extras->caret->intersection(w.client()).moved(around.left, around.top));
}

}  // namespace

// ---- Damage

// The queue presents the changes when it has no other message. A host's own loop may have made them by calling a
// script, and has to come to the queue once more.
void Desktop::State::must_present() {
  if (!std::exchange(damaged, true)) queue->wake();
}

// The rectangle counts from the window's outer corner.
void Desktop::State::damage(Widget& top, Rect outer) {
  const Insets around = Inside::decoration(top);
  const Rect content = Inside::content(top);
  Rect rect = outer.moved(-around.left, -around.top).intersection({0, 0, content.width, content.height});
  must_present();  // also for an empty rectangle: the display may have to be told of more than pixels
  if (rect.empty()) return;
  std::vector<Rect>& list = Inside::pane(top).damage;
  const bool has_too_many = list.size() >= most_damaged_rects;
  std::erase_if(list, [&](Rect other) {
    if (!has_too_many && !other.intersects(rect)) return false;
    rect = rect.united(other);
    return true;
  });
  list.push_back(rect);
}

// Goes up from the widget to its window, and keeps only the part of the rectangle that can be seen. If any widget on
// the way is hidden or keeps its pixels (set_redraw), nothing is damaged.
void Inside::damage(Widget& start, Rect rect) {
  for (Widget* w = &start; w->visible_ && w->redraw_ && w->handle_; w = w->parent_) {
    rect = rect.intersection({0, 0, w->bounds_.width, w->bounds_.height});
    if (!w->parent_) return state().damage(*w, rect);
    rect = rect.moved(w->bounds_.origin());
    if (!w->outside_client) rect = rect.intersection(w->parent_->client());
    if (rect.empty()) return;
    const Insets around = w->parent_->insets();
    rect = rect.moved(around.left, around.top);
  }
}

void Inside::damage_frame(Widget& w) {
  const Insets around = w.insets();
  Rect rest{0, 0, w.bounds_.width, w.bounds_.height};
  damage(w, rest.cut_top(around.top));
  damage(w, rest.cut_bottom(around.bottom));
  damage(w, rest.cut_left(around.left));
  damage(w, rest.cut_right(around.right));
}

void Widget::invalidate(std::optional<Rect> part) {
  if (!visible_ || !redraw_ || ended()) return;
  Rect area = client();
  if (part) {
    area = part->intersection(area);
    const Insets around = insets();
    Inside::damage(*this, area.moved(around.left, around.top));
  } else {
    Inside::damage(*this, {0, 0, bounds_.width, bounds_.height});
  }
  // A widget with a filter belongs to a script, which gets WM_PAINT for the damage.
  if (!filter_ || area.empty()) return;
  if (damage_.empty()) state().unpainted.push_back({handle_, state().queue->next_arrival()});
  damage_ = damage_.united(area);
}

void Inside::repaint_with_children(Widget& w) {
  if (!w.visible_) return;
  w.invalidate();
  for (const Ref<Widget>& child : w.children_) repaint_with_children(*child);
}

void Widget::set_redraw(bool on) {
  redraw_ = on;
  // Also if `redraw_` was on already, since scripts use this to have a window painted afresh.
  if (on) Inside::repaint_with_children(*this);
}

void Desktop::set_overlay(Widget& widget, std::function<void(Canvas&)> overlay) {
  if (widget.ended()) return;
  const Ref<Widget> top = widget.top_level();
  Inside::pane(*top).overlay = std::move(overlay);
  Inside::damage(*top, {0, 0, top->bounds().width, top->bounds().height});
}

// ---- When

// Scripts get all WM_PAINT messages first, since they may still change something. The pixels are painted after the last
// of these messages.
bool Desktop::State::next_paint(Message& message, bool remove, uint64_t until) {
  const bool script_waits = until != any_time;
  for (; !unpainted.empty() && unpainted.front().arrival < until; unpainted.pop_front()) {
    const Ref<Widget> w = Widget::find(unpainted.front().widget);
    if (!w) continue;
    if (!w->showing()) {
      w->damage_ = {};
      continue;
    }
    const auto area = std::make_shared<Area>();
    area->rect = w->damage_;
    message = {.window = w->handle(), .message = WM_PAINT, .attachment = area};
    if (remove) {
      w->damage_ = {};
      unpainted.pop_front();
    }
    return true;
  }
  // This runs no script, so it needs no message.
  if (script_waits && !test_user) present_meanwhile();
  else if (damaged) present();
  if (!script_waits) painting_time = free_painting_time;
  return false;
}

void Desktop::paint_now() { state_->present(); }

void Widget::update() {
  if (!state().test_user) state().present_meanwhile();  // what a test sees mustn't depend on how long anything takes
}

// A script runs, and may go on for long. The first picture of a window is always painted, and costs little beside the
// window itself.
void Desktop::State::present_meanwhile() {
  const bool has_no_display = display_tried && !display;
  if (!damaged || has_no_display) return;
  const Clock::time_point start = Clock::now();
  painting_time = std::min<Clock::duration>(painting_time + (start - painting_checked) / 4, free_painting_time);
  painting_checked = start;
  const bool has_new_window = std::ranges::any_of(
      windows, [](const Ref<Widget>& window) { return window->visible_ && !Inside::pane(*window).surface; });
  if (painting_time <= Clock::duration::zero() && !has_new_window) return;
  present();
  if (!has_new_window) painting_time -= Clock::now() - start;
}

// ---- The caret

void Widget::set_caret(std::optional<Rect> caret) {
  if (!extras_ && !caret) return;
  damage_caret(*this);
  Inside::extras(*this).caret = caret;
  if (focused()) state().restart_caret();
}

// The caret is lit at once after each change, so that it can be seen while a person types.
void Desktop::State::restart_caret() {
  caret_lit = true;
  blinks_left = blinks;
  const Ref<Widget> w = focus.lock();
  if (!w || !w->extras_ || !w->extras_->caret) return;
  damage_caret(*w);
  if (display && !test_user && screen->caret_blinks) w->start_timer(caret_timer, blink_interval);
}

void Desktop::State::blink() {
  const Ref<Widget> w = focus.lock();
  if (!w) return;
  --blinks_left;
  const bool at_rest = blinks_left <= 0 || !screen->caret_blinks;
  caret_lit = at_rest || !caret_lit;
  if (at_rest) w->stop_timer(caret_timer);
  damage_caret(*w);
}

// ---- Pixels

void Widget::paint_frame(Canvas& canvas) {
  if (border_ == Border::none) return;
  const Ref<Widget> focus = desktop().focus();
  unsigned looks = look::normal;
  if (focus && contains(*focus)) looks |= look::focused;
  if (!enabled_) looks |= look::disabled;
  if (repaints_when_hot && hot()) looks |= look::hot;
  look::border(canvas, {0, 0, bounds_.width, bounds_.height}, border_, back_color_, looks);
}

// What lies behind a child that covers the whole area isn't painted. Extensions and components paint some widgets, and
// may add or end other widgets while they paint. So the loops go by index, and check after each child how many children
// are left.
void Inside::paint_client(Widget& w, Canvas& canvas) {
  const Rect area = canvas.clip();
  const std::vector<Ref<Widget>>& children = w.children_;
  const auto cover = std::ranges::find_if(children, [&](const Ref<Widget>& child) { return hides(*child, area); });
  size_t in_front = 0;  // how many children, from the top on, are still to be painted
  if (cover != children.end()) {
    in_front = size_t(cover - children.begin()) + 1;  // including the child that covers the area
  } else {
    if (w.opaque) canvas.fill(area, w.back_color());
    w.paint(canvas);
    for (size_t i = children.size(); i > 0; i = std::min(i - 1, children.size())) {
      Widget& child = *children[i - 1];
      if (child.backdrop) render_child(child, canvas);
    }
    in_front = children.size();
  }
  for (size_t i = in_front; i > 0; i = std::min(i - 1, children.size())) {
    Widget& child = *children[i - 1];
    if (!child.backdrop && !child.outside_client) render_child(child, canvas);
  }
  w.paint_over(canvas);
  if (!w.extras_ || !w.extras_->caret) return;
  if (state().caret_lit && w.focused()) canvas.fill(*w.extras_->caret, w.text_color());
}

// Children outside the client area come last, since they lie on the frame.
void Widget::render(Canvas& canvas) {
  const Rect inner = shrunk({0, 0, bounds_.width, bounds_.height}, insets());
  const Rect area = canvas.clip();
  const bool touches_frame = inner.intersection(area) != area;
  if (touches_frame) {
    paint_frame(canvas);
    Inside::paint_bars(*this, canvas);
  }
  if (inner.intersects(area)) {
    const Canvas::Within within(canvas, inner);
    Inside::paint_client(*this, canvas);
  }
  for (size_t i = children_.size(); i > 0; i = std::min(i - 1, children_.size())) {
    Widget& child = *children_[i - 1];
    if (child.outside_client) render_child(child, canvas, inner.origin());
  }
}

Ref<draw::Surface> Desktop::State::pixels(Widget& top, std::vector<Rect>* repainted) {
  Pane& pane = Inside::pane(top);
  const Rect content = Inside::content(top);
  const Size size{std::max(content.width, 1), std::max(content.height, 1)};
  double scale = screen ? screen->monitors[0].scale : 1;
  if (pane.scale) scale = pane.scale;
  if (!pane.surface || pane.surface->size() != size || pane.surface->scale() != scale) {
    pane.surface = std::make_shared<draw::Surface>(size, scale);
    pane.damage = {{0, 0, size.width, size.height}};
  }

  // The surface has its zero point at the corner of the content. The widget paints from its own outer corner, and the
  // overlay from the corner of the screen, so the canvas is moved before each of the two.
  const std::vector<Rect> rects = std::exchange(pane.damage, {});
  const Ref<draw::Surface> surface = pane.surface;
  Canvas canvas = surface->canvas();
  for (const Rect rect : rects) {
    const Canvas::Clipped clipped(canvas, rect);
    canvas.translate(top.bounds_.x - content.x, top.bounds_.y - content.y);
    const bool fills_all = top.opaque && top.back_color().alpha == 255;
    if (!fills_all) canvas.fill(canvas.clip(), look::face);
    top.render(canvas);
    if (top.ended()) break;  // the pane has ended with the widget
    if (!pane.overlay) continue;
    canvas.translate(-top.bounds_.x, -top.bounds_.y);
    pane.overlay(canvas);
  }
  if (repainted) *repainted = rects;
  return surface;
}

}  // namespace kx::ui
