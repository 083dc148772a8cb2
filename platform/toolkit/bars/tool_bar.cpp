// Painting a bar, and what the mouse does in it.
#include "platform/toolkit/bars/tool_bar.h"

#include "platform/text/letters.h"
#include "platform/toolkit/bars/bar_drag.h"
#include "platform/toolkit/bars/color_well.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/menus/menu_view.h"
#include "platform/toolkit/services.h"

namespace kx::ui {
namespace {

constexpr uint32_t tip_timer = 1;
constexpr uint32_t tip_delay = 500;  // milliseconds
// In pixels. The layout leaves this room in front of the items of a group.
constexpr int32_t grip_width = 10;
constexpr int32_t grip_height = 12;  // in an upright bar

}  // namespace

ToolBar::ToolBar(Ref<ToolSet> set, Alignment alignment) : set_(std::move(set)), alignment_(alignment) {}
ToolBar::~ToolBar() = default;

void ToolBar::laid_out() {
  set_right_to_left(set_->frame().right_to_left());
  set_visible(true);
  invalidate();
}

Rect ToolBar::as_seen(Rect r) const {
  if (right_to_left() && !is_upright(alignment_)) r.x = client().width - r.right();
  return r;
}

// ---- What lies where

std::vector<ToolBar::Spot> ToolBar::spots() const {
  std::vector<Spot> all;
  for (const Ref<ToolGroup>& group : groups())
    for (const Ref<ToolItem>& item : group->items)
      if (item->in_bar()) all.push_back({group, item});
  return all;
}

// If a group but no item lies there, a press takes hold of the group.
ToolBar::Spot ToolBar::spot_at(Point at) const {
  for (const Ref<ToolGroup>& group : groups()) {
    if (!as_seen(group->place->bounds).contains(at)) continue;
    for (const Ref<ToolItem>& item : group->items) {
      const Rect bounds = as_seen(item->bounds);
      if (!item->in_bar() || !bounds.contains(at)) continue;
      // A split item opens its drop-down only at the arrow beside it. Any other item opens it wherever it is pressed.
      const bool at_arrow = !item->split || at.x >= bounds.right() - ToolMetrics::drop_width;
      return {group, item, item->drops() && at_arrow};
    }
    return {group};
  }
  return {};
}

Aim ToolBar::aim_at(Point at) const {
  const Spot spot = spot_at(at);
  if (!spot.item) return {};
  return {.item = spot.item->number, .part = spot.on_drop_part, .place = as_seen(spot.item->bounds)};
}

ToolBar::Spot ToolBar::spot_of(const Mouse& mouse) const {
  if (!mouse.aim.item) return spot_at(mouse.at);
  for (Spot& spot : spots()) {
    if (spot.item->number != mouse.aim.item) continue;
    spot.on_drop_part = mouse.aim.part;
    return spot;
  }
  return {};
}

bool ToolBar::means_pressed(const Mouse& mouse) const {
  const Spot spot = spot_of(mouse);
  return spot.item && spot.item == pressed_.item && spot.on_drop_part == pressed_.on_drop_part;
}

// The last group in the point's row that begins before the point. The group may also end before the point. If there is
// none, the first group of the bar.
Ref<ToolGroup> ToolBar::nearest_group(Point at) const {
  const std::vector<Ref<ToolGroup>> all = groups();
  Ref<ToolGroup> nearest = all.empty() ? nullptr : all[0];
  for (const Ref<ToolGroup>& group : all) {
    Rect band = group->place->bounds;
    if (is_upright(alignment_)) band.height = client().height - band.y;
    else band.width = client().width - band.x;
    if (as_seen(band).contains(at)) nearest = group;
  }
  return nearest;
}

// ---- Painting

void ToolBar::paint(Canvas& canvas) {
  Rect all = client();
  canvas.fill(look::cut(all, look::opposite(direction_of(alignment_)), /*thickness=*/1), look::light);
  for (const Ref<ToolGroup>& group : groups()) {
    Rect bounds = group->place->bounds;
    if (set_->user_control) {
      const Rect grip = is_upright(alignment_) ? bounds.cut_top(grip_height) : bounds.cut_left(grip_width);
      look::toolbar_grip(canvas, as_seen(grip));
    }
    paint_items(canvas, *group);
  }
}

// Paints a line where there is a gap between two items, or where the next one begins a row of a floating bar.
void ToolBar::paint_line_between(Canvas& canvas, Rect previous, Rect next) const {
  if (is_upright(alignment_)) {
    if (next.y > previous.bottom())
      canvas.fill({next.x + 3, (previous.bottom() + next.y - 1) / 2, next.width - 6, 1}, look::outline);
  } else if (next.y != previous.y) {
    canvas.fill({2, (previous.bottom() + next.y) / 2, client().width - 4, 1}, look::light);
  } else if (next.x > previous.right()) {
    canvas.fill(as_seen({(previous.right() + next.x - 1) / 2, next.y + 3, 1, next.height - 6}), look::outline);
  }
}

void ToolBar::paint_items(Canvas& canvas, const ToolGroup& group) const {
  Rect previous;
  for (const Ref<ToolItem>& item : group.items) {
    if (!item->in_bar()) continue;
    const Rect bounds = item->bounds;
    if (!previous.empty()) paint_line_between(canvas, previous, bounds);
    previous = bounds;
    unsigned state = look::normal;
    if (item == hot_ && item->enabled) state |= look::hot;
    if (item == pressed_.item && drop_part_down_) state |= look::pressed;
    if (canvas.shows(as_seen(bounds))) paint_tool(canvas, *item, as_seen(bounds), set_->metrics(), state);
  }
}

// ---- Hovering

std::u16string ToolBar::tip_at(Point at) const {
  if (!set_->tips_mode()) return {};
  const Ref<ToolItem> item = spot_at(at).item;
  if (!item) return {};
  return without_mnemonic(item->face().tip());
}

void ToolBar::hover(const Ref<ToolItem>& item) {
  if (item == hot_) return;
  hot_ = item;
  invalidate();
  const bool has_tip = item && !item->face().text.empty();
  if (has_tip && set_->tips_mode()) start_timer(tip_timer, tip_delay);
  else stop_timer(tip_timer);
  if (tip_shown_) {
    tip_shown_ = false;
    set_->tell_selected(nullptr);
  }
  if (item) set_->refresh_from_menu(*item);
}

void ToolBar::on_timer(uint32_t) {
  stop_timer(tip_timer);
  const Ref<ToolItem> item = hot_;
  tip_shown_ = item != nullptr;
  if (item) set_->tell_selected(item.get());
}

// ---- Pressing

void ToolBar::on_mouse(const Mouse& mouse) {
  if (mouse.action == Mouse::cancel) return cancel();
  if (mouse.action == Mouse::leave) return hover(nullptr);
  if (mouse.releases()) return release(mouse);
  if (mouse.action == Mouse::move) {
    if (drag_) drag_->move(to_screen(mouse.at));
    else if (pressed_.item) show_pressed(means_pressed(mouse));
    else hover(spot_at(mouse.at).item);
    return;
  }
  if (drag_ || pressed_.item) return;  // one mouse button is held already
  if (mouse.presses()) return press(mouse);
  if (!mouse.presses(Mouse::right)) return;
  const Ref<ToolGroup> group = nearest_group(mouse.at);
  if (!group) return;
  hover(nullptr);
  set_->open_context_menu(*this, group, to_screen(mouse.at));
}

void ToolBar::press(const Mouse& mouse) {
  const Spot spot = spot_of(mouse);
  if (alignment_ == Alignment::floating) place_on_top();
  if (spot.item) return press_item(spot);
  if (mouse.aim.item) return;  // the item has gone since it was pressed
  const Ref<ToolGroup> group = nearest_group(mouse.at);
  if (!group) return;
  set_->close_drop_down();
  const bool customizes = mouse.action == Mouse::double_click && set_->customize;
  if (customizes) set_->tell(BarNotice::double_clicked, group->id, ref());
  else if (spot.group) begin_drag(spot.group, mouse.at);
  else set_->tell(BarNotice::pressed, group->id, ref());
}

// Before the press, scripts may update the menu item for which the tool stands, and may also take the tool away.
void ToolBar::press_item(const Spot& spot) {
  stop_timer(tip_timer);
  tip_shown_ = false;
  set_->refresh_from_menu(*spot.item);
  const bool still_there = std::ranges::count(spot.group->items, spot.item);
  if (ended() || !usable() || !still_there) return;

  const bool was_open = set_->close_drop_down(spot.item.get());
  pressed_ = spot;
  const bool can_press = spot.on_drop_part || spot.item->face().enabled;
  refused_ = !spot.item->enabled || !can_press;
  capture_mouse();
  show_pressed(/*down=*/true);
  if (refused_) beep();
  if (!refused_ && spot.on_drop_part && !was_open) drop_down(spot);  // a second press only closes the drop-down
  set_->tell_selected(spot.item.get());
}

// The pressed item comes up while the pointer leaves it, and goes down again.
void ToolBar::show_pressed(bool down) {
  if (refused_ || !pressed_.item) return;
  ToolItem& item = *pressed_.item;
  if (pressed_.on_drop_part) {
    drop_part_down_ = down;
  } else if (item.down != down) {
    item.down = down;
    if (item.changed) item.changed(item);
  }
  invalidate();
}

void ToolBar::release(const Mouse& mouse) {
  if (const std::unique_ptr<BarDrag> drag = std::move(drag_)) {
    release_mouse();
    drag->drop(to_screen(mouse.at));
    return set_->tell(BarNotice::dropped, drag->group().id, ref());
  }
  if (!pressed_.item) return;
  const Spot spot = pressed_;
  const bool can_press = spot.item->enabled && (spot.on_drop_part || spot.item->face().enabled);
  const bool hit = !refused_ && can_press && means_pressed(mouse);
  const bool stays_down = !spot.on_drop_part && !spot.group->springs_back && spot.item->kind != ToolItem::color;
  show_pressed(hit && stays_down);
  pressed_ = {};
  release_mouse();
  if (!hit) set_->tell_selected(nullptr);
  else if (!spot.on_drop_part) click(spot);
}

// Something else has taken the mouse.
void ToolBar::cancel() {
  const bool was_pressed = pressed_.item != nullptr;
  show_pressed(/*down=*/false);
  pressed_ = {};
  drag_.reset();
  release_mouse();
  if (was_pressed) set_->tell_selected(nullptr);
}

void ToolBar::on_end() {
  show_pressed(/*down=*/false);
  pressed_ = {};
  hot_.reset();
  drag_.reset();
}

void ToolBar::click(const Spot& spot) {
  const Ref<ToolItem> shown = spot.item->current ? spot.item->current : spot.item;
  if (tell_host(shown)) return;
  const ToolItem& item = *shown;
  Widget& frame = set_->frame();
  if (item.kind == ToolItem::color) notify_color(frame, *this, item.command, item.color_value);
  if (item.path.empty() || !item.path.back()->has_popup()) {
    return send_choice_later(frame, [shown] { return shown->command_now(); });
  }
  const Ref<MenuItem> menu = item.path.back();
  frame.post(WM_INITMENUPOPUP, menu->handle(), item.command, std::make_shared<MenuNotice>(menu));
}

void ToolBar::drop_down(const Spot& spot) {
  set_->open_drop_down(spot.group, spot.item, as_seen(spot.item->bounds).moved(to_screen({})));
}

// The frame is told of the press before the drag begins.
void ToolBar::begin_drag(const Ref<ToolGroup>& group, Point at) {
  if (!set_->user_control) return;
  set_->tell(BarNotice::pressed, group->id, ref());
  if (ended() || group->place->bar.get() != this) return;  // a script has moved the group
  capture_mouse();
  drag_ = std::make_unique<BarDrag>(set_, group, to_screen(at), [this] { cancel(); });
}

// ---- Screen readers

void ToolBar::describe(Accessible& whole) const {
  whole.role = "tool bar";
  for (const Ref<ToolGroup>& group : groups()) {
    if (!whole.name.empty()) whole.name += u", ";
    whole.name += group->place->title;
  }
  uint16_t part = 0;
  for (const Spot& spot : spots()) {
    const ToolItem& item = *spot.item;
    const ToolItem& face = item.face();
    const bool named_by_menu = face.text.empty() && !face.path.empty();
    const std::u16string_view name = named_by_menu ? label_of(*face.path.back()) : face.label();
    whole.parts.push_back({.role = "push button",
                           .name = without_mnemonic(name),
                           .description = without_mnemonic(face.tip()),
                           .checked = item.down || face.checked,
                           .disabled = !item.enabled || !face.enabled,
                           .bounds = as_seen(item.bounds),
                           .part = ++part});
  }
}

void ToolBar::on_invoke(uint16_t part) {
  const std::vector<Spot> all = spots();
  if (part < 1 || part > all.size()) return;
  const Spot& spot = all[part - 1];
  set_->refresh_from_menu(*spot.item);
  if (spot.item->enabled && spot.item->face().enabled) click(spot);
}

}  // namespace kx::ui
