// Damage, paint messages, the caret, and painting the tree into the surface of its top-level window.
#include <ranges>

#include "platform/toolkit/core/inside.h"

namespace kx::ui {
namespace {

using Clock = std::chrono::steady_clock;
constexpr size_t most_damaged_rects = 8;
constexpr auto free_painting_time = std::chrono::milliseconds(8);
constexpr uint32_t blink_interval = 530;
constexpr int32_t blinks = 18;  // for ten seconds; then an idle application sleeps

void render_child(Widget& child, Canvas& canvas, Point offset = {}) {
  const Rect place = child.bounds().moved(offset);
  if (!child.visible() || !canvas.shows(place)) return;
  const Canvas::Within within(canvas, place);
  child.render(canvas);
}

bool hides(const Widget& child, Rect area) {
  return child.visible() && child.opaque && !child.backdrop && !child.outside_client &&
         child.back_color().alpha == 255 && child.bounds().intersection(area) == area &&
         shrunk(child.bounds(), child.insets()).intersection(area) == area;
}

void damage_caret(Widget& w) {
  const Inside::Extras* extras = Inside::extras_if_any(w);
  if (!extras || !extras->caret) return;
  const Insets around = w.insets();
  Inside::damage(w, extras->caret->intersection(w.client()).moved(around.left, around.top));
}

}  // namespace

// ---- Damage

void Desktop::State::damage(Widget& top, Rect outer) {
  const Insets around = Inside::decoration(top);
  const Rect content = Inside::content(top);
  Rect rect = outer.moved(-around.left, -around.top).intersection({0, 0, content.width, content.height});
  damaged = true;
  if (rect.empty()) return;
  std::vector<Rect>& list = Inside::pane(top).damage;
  const bool full = list.size() >= most_damaged_rects;
  std::erase_if(list, [&](Rect other) {
    if (!full && !other.intersects(rect)) return false;
    rect = rect.united(other);
    return true;
  });
  list.push_back(rect);
}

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
  const Rect area = part ? part->intersection(client()) : client();
  const Insets around = insets();
  Inside::damage(*this, part ? area.moved(around.left, around.top) : Rect{0, 0, bounds_.width, bounds_.height});
  if (!filter_ || area.empty()) return;
  if (damage_.empty()) state().unpainted.push_back(handle_);
  damage_ = damage_.united(area);
}

void Inside::expose(Widget& w) {
  if (!w.visible_) return;
  w.invalidate();
  for (const Ref<Widget>& child : w.children_) expose(*child);
}

void Widget::set_redraw(bool on) {
  redraw_ = on;
  if (on) Inside::expose(*this);  // also when it was on: scripts have a window painted afresh this way
}

void Desktop::set_overlay(Widget& widget, std::function<void(Canvas&)> overlay) {
  if (widget.ended()) return;
  const Ref<Widget> top = widget.top_level();
  Inside::pane(*top).overlay = std::move(overlay);
  Inside::damage(*top, {0, 0, top->bounds().width, top->bounds().height});
}

// ---- When

bool Desktop::State::next_paint(Message& message, bool remove) {
  busy_since.reset();
  for (; !unpainted.empty(); unpainted.pop_front()) {
    const Ref<Widget> w = Widget::find(unpainted.front());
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
  if (damaged) present();  // runs no script, so it needs no message
  return false;
}

void Desktop::paint_now() { state_->present(); }

// "Please wait" is seen before a long query, but ten thousand assignments don't paint ten thousand times.
void Widget::update() {
  Desktop::State& all = state();
  if (!all.damaged || (all.display_tried && !all.display)) return;
  const Clock::time_point start = Clock::now();
  if (!all.busy_since) {
    all.busy_since = start;
    all.painting_time = {};
  }
  if (all.painting_time > free_painting_time && all.painting_time * 4 > start - *all.busy_since) return;
  all.present();
  all.painting_time += Clock::now() - start;
}

// ---- The caret

void Widget::set_caret(std::optional<Rect> caret) {
  if (!extras_ && !caret) return;
  damage_caret(*this);
  Inside::extras(*this).caret = caret;
  if (focused()) state().restart_caret();
}

void Desktop::State::restart_caret() {
  caret_lit = true;
  blinks_left = blinks;
  const Ref<Widget> w = focus.lock();
  if (!w || !w->extras_ || !w->extras_->caret) return;
  damage_caret(*w);
  if (display && !test_user) w->start_timer(caret_timer, blink_interval);
}

void Desktop::State::blink() {
  const Ref<Widget> w = focus.lock();
  if (!w) return;
  caret_lit = --blinks_left <= 0 || !caret_lit;
  if (blinks_left <= 0) w->stop_timer(caret_timer);
  damage_caret(*w);
}

// ---- Pixels

void Widget::paint_frame(Canvas& canvas) {
  if (border_ == Border::none) return;
  const Ref<Widget> focus = desktop().focus();
  const unsigned looks = look::when(focus && contains(*focus), look::focused) | look::when(!enabled_, look::disabled) |
                         look::when(repaints_when_hot && hot(), look::hot);
  look::border(canvas, {0, 0, bounds_.width, bounds_.height}, border_, back_color_, looks);
}

void Inside::paint_client(Widget& w, Canvas& canvas) {
  const Rect area = canvas.clip();
  const auto cover = std::ranges::find_if(w.children_, [&](const Ref<Widget>& child) { return hides(*child, area); });
  const bool covered = cover != w.children_.end();
  if (!covered) {
    if (w.opaque) canvas.fill(area, w.back_color());
    w.paint(canvas);
    for (size_t i = w.children_.size(); i-- > 0;)
      if (Widget& child = *w.children_[i]; child.backdrop) render_child(child, canvas);
  }
  for (size_t i = covered ? cover - w.children_.begin() + 1 : w.children_.size(); i-- > 0;)
    if (Widget& child = *w.children_[i]; !child.backdrop && !child.outside_client) render_child(child, canvas);
  w.paint_over(canvas);
  if (w.extras_ && w.extras_->caret && state().caret_lit && w.focused()) canvas.fill(*w.extras_->caret, w.text_color());
}

void Widget::render(Canvas& canvas) {
  const Rect inner = shrunk({0, 0, bounds_.width, bounds_.height}, insets());
  const Rect area = canvas.clip();
  if (inner.intersection(area) != area) {
    paint_frame(canvas);
    Inside::paint_bars(*this, canvas);
  }
  if (inner.intersects(area)) {
    const Canvas::Within within(canvas, inner);
    Inside::paint_client(*this, canvas);
  }
  for (size_t i = children_.size(); i-- > 0;)
    if (Widget& child = *children_[i]; child.outside_client) render_child(child, canvas, inner.origin());
}

draw::Surface& Desktop::State::pixels(Widget& top, std::vector<Rect>* repainted) {
  Pane& pane = Inside::pane(top);
  const Rect content = Inside::content(top);
  const Size size{std::max(content.width, 1), std::max(content.height, 1)};
  double scale = screen ? screen->monitors[0].scale : 1;
  if (pane.scale) scale = pane.scale;
  if (!pane.surface || pane.surface->size() != size || pane.surface->scale() != scale) {
    pane.surface = std::make_unique<draw::Surface>(size, scale);
    pane.damage = {{0, 0, size.width, size.height}};
  }
  const std::vector<Rect> rects = std::exchange(pane.damage, {});
  Canvas canvas = pane.surface->canvas();
  for (const Rect rect : rects) {
    const Canvas::Clipped clipped(canvas, rect);
    canvas.translate(top.bounds_.x - content.x, top.bounds_.y - content.y);
    if (!top.opaque || top.back_color().alpha != 255) canvas.fill(canvas.clip(), look::face);
    top.render(canvas);
    if (!pane.overlay) continue;
    canvas.translate(-top.bounds_.x, -top.bounds_.y);
    pane.overlay(canvas);
  }
  if (repainted) *repainted = rects;
  return *pane.surface;
}

}  // namespace kx::ui
