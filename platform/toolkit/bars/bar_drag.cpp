// Where a dragged toolbar lands.
#include "platform/toolkit/bars/bar_drag.h"

#include "platform/toolkit/bars/floating_bar.h"
#include "platform/toolkit/look.h"
#include "platform/toolkit/services.h"

namespace kx::ui {
namespace {

constexpr int32_t click_distance = 4;  // pixels; a pointer that moves less has only clicked

int32_t pixels_between(Point a, Point b) { return std::max(std::abs(a.x - b.x), std::abs(a.y - b.y)); }

}  // namespace

// The outline begins where the group is, so that it seems to be lifted out of its bar.
BarDrag::BarDrag(Ref<ToolSet> set, Ref<ToolGroup> group, Point at, std::function<void()> give_up)
    : set_(std::move(set)), group_(std::move(group)), target_(group_->place->alignment) {
  const ToolBar& bar = *group_->place->bar;
  outline_ = bar.as_seen(group_->place->bounds).moved(bar.bounds().origin());
  first_ = set_->frame().from_screen(at);
  last_ = first_;
  escape_ = desktop().watch_input([give_up](Widget&, const Message& message) {
    if (message.message != WM_KEYDOWN || message.wparam != key_escape) return false;
    // A copy, since the call ends the drag, and with it this watcher and what it holds.
    const std::function<void()> kept = give_up;
    kept();
    return true;
  });
}

BarDrag::~BarDrag() { desktop().set_overlay(set_->frame(), {}); }

// The edge, or the middle, to which a point of the frame belongs. To an edge belongs the room of its rows, and of one
// more row. The corners belong to the top and the bottom.
std::optional<Alignment> BarDrag::zone_at(Point at) const {
  if (!set_->frame().client().contains(at)) return {};
  const Rect area = set_->area();
  const Insets docked = set_->docked();
  const Size row = set_->metrics().row;
  if (at.y < docked.top + row.height) return Alignment::top;
  if (at.y >= area.height - docked.bottom - row.height) return Alignment::bottom;
  if (at.x < docked.left + row.width) return Alignment::left;
  if (at.x >= area.width - docked.right - row.width) return Alignment::right;
  return Alignment::floating;
}

// How large the bar would be at that edge, or if it floats.
Size BarDrag::shape(Alignment where) const {
  const ToolMetrics& m = set_->metrics();
  if (where == Alignment::floating) return FloatingBar::size_for(*group_, m, group_->place->floating.width);
  int32_t length = 2 * m.separator + 2;  // about as much as the grip and the margin at the end
  for (const Ref<ToolItem>& item : group_->items) {
    if (item->visible) length += item->space * m.separator;
    if (item->in_bar()) length += is_upright(where) ? m.button.height : m.width_of(*item);
  }
  return is_upright(where) ? Size{m.row.width, length} : Size{length, m.row.height};
}

void BarDrag::move(Point on_screen) {
  const Point at = set_->frame().from_screen(on_screen);
  if (pixels_between(at, first_) >= click_distance) moved_ = true;
  if (!moved_) return;
  const std::optional<Alignment> zone = zone_at(at);
  if (zone && zone != target_) {
    target_ = *zone;
    const Size size = shape(target_);
    outline_ = Rect{at.x, at.y, 0, 0}.middle(size.width, size.height);  // with the pointer in its middle
  } else {
    outline_ = outline_.moved(at - last_);
  }
  last_ = at;
  const Rect shown = outline_.moved(set_->frame().to_screen({}));
  desktop().set_overlay(set_->frame(), [shown](Canvas& canvas) { look::drag_outline(canvas, shown); });
}

// Puts the bar where the outline is. A bar that was only clicked stays where it was, and so does a bar that is dropped
// outside the frame.
void BarDrag::drop(Point on_screen) {
  move(on_screen);
  desktop().set_overlay(set_->frame(), {});
  const bool was_a_click = pixels_between(last_, first_) < click_distance;
  const bool still_there = set_->group(group_->id) == group_;
  if (was_a_click || !still_there) return;
  if (!zone_at(last_)) {
    beep();
  } else if (target_ == Alignment::floating) {
    set_->float_at(*group_, outline_);
  } else {
    dock(target_);
  }
}

// Finds the row for a bar that is dropped at an edge. If the middle of the bar is over the inner half of a row, the bar
// joins that row. Else it gets a new row between two others.
void BarDrag::dock(Alignment edge) {
  const std::vector<Ref<ToolGroup>> others = set_->shown_at(edge);
  const bool upright = is_upright(edge);
  const Rect area = set_->area();
  // The offset in the row. Upright rows begin below the bars at the top. Lying rows begin at the side where reading
  // begins.
  int32_t wanted = outline_.x;
  if (upright) wanted = outline_.y - set_->docked().top;
  else if (set_->frame().right_to_left()) wanted = area.width - outline_.right();
  int32_t offset = std::max(wanted, 0);
  int32_t row = 0;
  if (others.empty()) return set_->dock(*group_, edge, row, offset, /*new_row=*/false);

  const Rect bar = others[0]->place->bar->bounds();
  const Rect dropped = outline_.moved(-bar.x, -bar.y);  // counted from the bar's corner, like the groups' places
  const int32_t middle = upright ? dropped.x + dropped.width / 2 : dropped.y + dropped.height / 2;

  // The groups come row by row. In a row that the dragged bar joins, it moves after those that are in its way.
  bool joins = false;
  for (const Ref<ToolGroup>& other : others) {
    const BarPlace& place = *other->place;
    const int32_t start = upright ? place.bounds.x : place.bounds.y;  // where the row begins
    const int32_t thickness = upright ? place.bounds.width : place.bounds.height;
    const int32_t length = upright ? place.bounds.height : place.bounds.width;
    const int32_t end = place.offset + length;
    if (middle < start + thickness / 4) break;
    joins = middle < start + 3 * thickness / 4;
    row = joins ? place.row : place.row + 1;
    const bool overlaps = place.offset <= offset && offset < end;
    if (joins && other != group_ && overlaps) offset = end;
  }

  const int32_t row_end = upright ? bar.height : bar.width;
  if (joins && offset >= row_end) {  // the row is full
    joins = false;
    ++row;
    offset = std::max(wanted, 0);
  }
  const bool row_taken = std::ranges::any_of(others, [&](const Ref<ToolGroup>& g) { return g->place->row == row; });
  set_->dock(*group_, edge, row, offset, /*new_row=*/!joins && row_taken);
}

}  // namespace kx::ui
