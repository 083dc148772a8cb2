// Where widgets lie: bounds, client areas, and what is under a point.
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/window.h"

namespace kx::ui {
namespace {

void send_move(Widget& w) {
  const Rect client = shrunk(w.bounds(), w.insets());
  w.send(WM_MOVE, 0, pack_words(client.x, client.y));
}

// Where a popup of this length begins, between `low` and `high`. It begins at `edge`; or it ends at `other_edge`, if
// `prefers_before` is true or there is no room after `edge`.
int32_t after_or_before(int32_t edge, int32_t other_edge, int32_t length, int32_t low, int32_t high,
                        bool prefers_before) {
  const bool fits_after = edge + length <= high;
  const bool fits_before = other_edge - length >= low;
  const bool lies_before = fits_before && (prefers_before || !fits_after);
  const int32_t start = lies_before ? other_edge - length : edge;
  return std::max(low, std::min(start, high - length));
}

}  // namespace

// The size of `outer` doesn't matter.
Insets Widget::frame_insets() const {
  constexpr Rect outer{0, 0, 100, 100};
  const Rect inner = look::inside(outer, border_);
  return {inner.x, inner.y, outer.right() - inner.right(), outer.bottom() - inner.bottom()};
}

// The vertical scroll bar stands on the side where lines end.
Insets Widget::insets() const {
  Insets all = frame_insets();
  if (bar_shown(Axis::vertical)) {
    int32_t& side = right_to_left_ ? all.left : all.right;
    side += Scroller::thickness;
  }
  if (bar_shown(Axis::horizontal)) all.bottom += Scroller::thickness;
  return all;
}

Rect Widget::client() const {
  const Rect inner = shrunk(bounds_, insets());
  return {0, 0, inner.width, inner.height};
}

Point Widget::to_screen(Point p) const {
  for (const Widget* w = this; w; w = w->parent_) p = p + shrunk(w->bounds_, w->insets()).origin();
  return p;
}

Point Widget::from_screen(Point p) const { return p - to_screen({}); }
Rect Widget::screen_bounds() const { return parent_ ? bounds_.moved(parent_->to_screen({})) : bounds_; }

// A maximized child, such as a sheet or a grid with a title bar, goes on filling the client area.
void Widget::restyled() {
  for (const Ref<Widget>& child : children()) {
    const auto window = std::dynamic_pointer_cast<Window>(child);
    if (window && !window->ending() && window->state() == Window::State::maximized)
      window->set_bounds(window->bounds_when(Window::State::maximized));
  }
}

void Widget::reframe() {
  Inside::restyle(*this);
  invalidate();
}

// The desktop draws frame and caption of a window that has a caption.
Insets Inside::decoration(const Widget& w) {
  const auto* window = dynamic_cast<const Window*>(&w);
  if (!window || !window->parts().caption) return {};
  return window->parts().insets();
}

Rect Inside::content(const Widget& w) { return shrunk(w.bounds_, decoration(w)); }

// ---- Moving and sizing

void Inside::send_size(Widget& w) {
  const auto* window = dynamic_cast<const Window*>(&w);
  const Window::State state = window ? window->state() : Window::State::normal;
  const Rect client = state == Window::State::minimized ? Rect() : w.client();
  w.send(WM_SIZE, uint32_t(state), pack_words(client.width, client.height));
}

// Moves and sizes a widget, and sends it the messages about that in the order that scripts expect. With `new_state`,
// because a window was minimized or maximized, it gets WM_SIZE even if its size is the same as before.
void Inside::place(Widget& w, Rect bounds, bool new_state) {
  bounds.width = std::max(bounds.width, 0);
  bounds.height = std::max(bounds.height, 0);
  if (bounds == w.bounds_ && !new_state) return;
  // ended() is also true for a widget that hasn't begun. While it is being constructed, it has no Ref.
  const Ref<Widget> keep = w.ended() ? nullptr : w.ref();
  Ref<Area> area;
  if (w.filter_) {  // the filter gets the messages first, and only for it are these two sent
    area = std::make_shared<Area>();
    area->rect = bounds;
    w.send(WM_WINDOWPOSCHANGING, 0, 0, area);
  }

  if (w.parent_) damage(w, {0, 0, w.bounds_.width, w.bounds_.height});
  const Rect old = std::exchange(w.bounds_, bounds);
  if (w.parent_) keep_boxes_behind(*w.parent_);
  const bool sized = old.size() != bounds.size() || new_state;
  if (sized) restyle(w);
  if (sized || w.parent_) w.invalidate();  // a window that has only moved keeps its pixels
  if (w.ended()) return;

  if (!w.parent_) Desktop::State::of_thread().must_present();  // so the display is told of the window's new place
  if (area) w.send(WM_WINDOWPOSCHANGED, 0, 0, area);
  if (old.origin() != bounds.origin()) send_move(w);
  if (sized) send_size(w);
}

// Of two boxes within each other the inner one is settled first, since the outer one must go behind it, too.
void Inside::keep_boxes_behind(Widget& parent) {
  std::vector<Ref<Widget>> boxes;
  std::ranges::copy_if(parent.children_, std::back_inserter(boxes), &Widget::surrounds);
  if (boxes.empty()) return;
  std::ranges::sort(boxes, {}, [](const Ref<Widget>& box) {
    const Rect r = box->bounds_;
    return std::pair(-int64_t(r.x) - r.y, int64_t(r.width) * r.height);
  });
  std::vector<Ref<Widget>> order = parent.children_;
  for (const Ref<Widget>& box : boxes) {
    // Lines and ovals lie behind all other widgets anyway.
    const auto is_in_box = [&](const Ref<Widget>& w) {
      return !w->backdrop && !w->bounds_.empty() && box->bounds_.contains(w->bounds_.origin());
    };
    const auto place = std::ranges::find(order, box);
    const auto lowest = std::find_if(order.rbegin(), std::reverse_iterator(place + 1), is_in_box);
    std::rotate(place, place + 1, lowest.base());
  }
  if (order == parent.children_) return;
  parent.children_ = std::move(order);
  for (const Ref<Widget>& box : boxes) box->invalidate();
}

void Widget::set_bounds(Rect bounds) { Inside::place(*this, bounds); }

// All children are moved before the first one gets a message, which may run a script. Those that lie on the frame, like
// a menu bar, stay there.
void Widget::move_children(int32_t dx, int32_t dy) {
  std::vector<Ref<Widget>> moved = children();
  std::erase_if(moved, [](const Ref<Widget>& child) { return child->outside_client; });
  for (const Ref<Widget>& child : moved) child->bounds_ = child->bounds_.moved(dx, dy);
  invalidate(client());
  for (const Ref<Widget>& child : moved) send_move(*child);
}

void Desktop::place_popup(Widget& popup, Rect beside, Size size, look::Direction side, bool from_right) {
  using enum look::Direction;
  constexpr int32_t far = 1 << 20;  // pixels, beyond any screen
  // If only the desktop knows where our windows are, the desktop itself puts the popup on the other side when there is
  // no room, and tells us.
  const bool may_turn = !display() || display()->screen().has_positions;
  const Rect room = may_turn ? work_area(beside) : Rect{-far, -far, 2 * far, 2 * far};
  // These two answer where the popup begins, from the left and from the top. It begins at one edge of `beside`, or ends
  // at the other.
  const auto x = [&](int32_t edge, int32_t other_edge, bool prefers_before) {
    return after_or_before(edge, other_edge, size.width, room.x, room.right(), prefers_before);
  };
  const auto y = [&](int32_t edge, int32_t other_edge, bool prefers_before) {
    return after_or_before(edge, other_edge, size.height, room.y, room.bottom(), prefers_before);
  };
  Point at;
  if (side == left || side == right) {
    at.x = x(beside.right(), beside.x, side == left);
    at.y = y(beside.y, beside.bottom(), /*prefers_before=*/false);
  } else {
    at.x = x(beside.x, beside.right(), from_right);
    at.y = y(beside.bottom(), beside.y, side == up);
  }
  Inside::pane(popup).beside = beside;  // for the desktop, if it has to turn the popup to the other side
  popup.set_bounds({at.x, at.y, size.width, size.height});
}

// ---- Under a point

Hit Widget::hit_test(Point p) const {
  if (client().contains(p)) return Hit::client;
  const Insets around = insets();
  const Point from_corner = p + Point{around.left, around.top};
  for (const Axis axis : {Axis::horizontal, Axis::vertical}) {
    const Scroller* bar = Inside::placed_scroller(*this, axis);
    if (!bar || !bar->bounds.contains(from_corner)) continue;
    return axis == Axis::horizontal ? Hit::hscroll : Hit::vscroll;
  }
  return Hit::border;
}

// Without `also_disabled`, the widget behind a disabled child is found.
Ref<Widget> Inside::descendant_at(Widget& w, Point on_screen, bool also_disabled) {
  const Point p = w.from_screen(on_screen);
  const bool in_client = w.client().contains(p);
  for (const Ref<Widget>& child : w.children_) {
    if (!child->visible_ || child->backdrop || !child->bounds_.contains(p)) continue;
    if (!in_client && !child->outside_client) continue;
    if (!child->enabled_ && !also_disabled) continue;
    if (const Ref<Widget> found = descendant_at(*child, on_screen, also_disabled)) return found;
  }
  if (w.hit_test(p) == Hit::nothing) return nullptr;
  return w.ref();
}

// Looks only into the topmost window at that point: even a disabled window hides the windows behind it.
Ref<Widget> Desktop::widget_at(Point p, bool also_disabled) const {
  for (const Ref<Widget>& top : state_->windows) {
    if (!top->visible() || top->role() == Role::tip || !top->bounds().contains(p)) continue;
    const auto* window = dynamic_cast<const Window*>(top.get());
    if (window && window->state() == Window::State::minimized) continue;
    if (!top->enabled() && !also_disabled) return nullptr;
    if (const Ref<Widget> found = Inside::descendant_at(*top, p, also_disabled)) return found;
  }
  return nullptr;
}

}  // namespace kx::ui
