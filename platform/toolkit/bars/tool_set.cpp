// The groups of a frame, and the changes to their places. layout.cpp brings the changes to the screen.
#include "platform/toolkit/bars/tool_set.h"

#include "platform/toolkit/bars/tool_bar.h"

namespace kx::ui {

// The frame is about to end: nobody is told of the room that the bars leave, and its client isn't placed any more.
void ToolSet::close() {
  room_changed = nullptr;
  client_.reset();
  close_drop_down();
  remove_groups([](const ToolGroup&) { return true; });
  lay_out();
}

// ---- Groups

// Groups of the same slot share a place, so that the bar of one window can take the place of another window's bar.
Ref<ToolGroup> ToolSet::add_group(uint32_t owner, bool of_frame, uint16_t slot, const BarPlace& wanted) {
  if (groups_.size() == most_groups) return nullptr;
  const auto added =
      std::make_shared<ToolGroup>(ToolGroup{.id = first_id, .owner = owner, .of_frame = of_frame, .slot = slot});
  while (group(added->id)) ++added->id;
  for (const Ref<ToolGroup>& other : groups_) {
    const bool may_share = shares_places || other->of_frame == of_frame;
    if (other->slot == slot && may_share) added->place = other->place;
  }
  if (!added->place) {
    added->place = std::make_shared<BarPlace>(wanted);
    if (wanted.row < 0) added->place->row = next_row(wanted.alignment);
  }
  return groups_.emplace_back(added);
}

// The widgets in a group end with the group. A place whose last group goes leaves its bar.
void ToolSet::remove_groups(const std::function<bool(const ToolGroup&)>& which) {
  const std::vector<Ref<ToolGroup>> all = groups_;
  std::erase_if(groups_, [&](const Ref<ToolGroup>& group) { return which(*group); });
  for (const Ref<ToolGroup>& gone : all) {
    if (std::ranges::count(groups_, gone)) continue;
    close_drop_down();
    for (const Ref<ToolItem>& item : std::exchange(gone->items, {}))
      if (item->widget) item->widget->end();
    if (!std::ranges::count(groups_, gone->place, &ToolGroup::place)) take_out(*gone->place);
  }
}

Ref<ToolGroup> ToolSet::group(uint16_t id) const {
  const auto found = std::ranges::find(groups_, id, &ToolGroup::id);
  if (found == groups_.end()) return nullptr;
  return *found;
}

Ref<ToolGroup> ToolSet::group(uint32_t owner, int32_t slot) const {
  for (const Ref<ToolGroup>& group : groups_)
    if (group->owner == owner && group->slot == slot) return group;
  return nullptr;
}

// The groups of the active sheet and of the frame are shown. But with `shares_places`, the groups of the frame are
// hidden while any sheet is active.
bool ToolSet::active(const ToolGroup& group) const {
  if (group.owner == active_owner_) return true;
  return group.of_frame && (!shares_places || !active_owner_);
}

void ToolSet::activate(uint32_t owner) {
  if (owner != active_owner_) {
    active_owner_ = owner;
    close_drop_down();
  }
  lay_out();
}

// ---- Places

// The row after all rows that are in use.
int32_t ToolSet::next_row(Alignment edge) const {
  int32_t row = 0;
  for (const Ref<ToolGroup>& group : groups_) {
    const BarPlace& place = *group->place;
    if (place.alignment != edge || !place.visible) continue;
    const bool was_shown = place.bar != nullptr;  // by the last layout
    if (active(*group) || was_shown) row = std::max(row, place.row + 1);
  }
  return row;
}

void ToolSet::show(const ToolGroup& group, bool visible) {
  if (visible == group.place->visible) return;
  if (active(group)) tell_later(visible ? BarNotice::shown : BarNotice::hidden, group.id);
  show_silently(group, visible);
}

void ToolSet::show_silently(const ToolGroup& group, bool visible) {
  if (visible == group.place->visible) return;
  group.place->visible = visible;
  lay_out();
}

// A hidden group only remembers where it is to be shown.
void ToolSet::move(const ToolGroup& group, Alignment to) {
  BarPlace& place = *group.place;
  if (to == place.alignment || to > Alignment::floating) return;
  if (!place.visible) place.alignment = to;
  else if (to == Alignment::floating) float_at(group, place.floating);
  else dock(group, to, next_row(to), /*offset=*/0, /*new_row=*/false);
}

void ToolSet::dock(const ToolGroup& group, Alignment edge, int32_t row, int32_t offset, bool new_row) {
  BarPlace& place = *group.place;
  take_out(place);
  for (const Ref<ToolGroup>& other : shown_at(edge)) {
    if (!new_row || other->place->row < row) continue;
    ++other->place->row;
    tell_place_later(*other);
  }
  place.alignment = edge;
  place.row = row;
  place.offset = offset;
  tell_place_later(group);
  lay_out();
}

// A group that floats or is hidden only remembers the row and the offset.
void ToolSet::set_row(const ToolGroup& group, int32_t row, int32_t offset, bool new_row) {
  BarPlace& place = *group.place;
  row = std::max(row, 0);
  const bool is_docked = place.bar && place.alignment != Alignment::floating;
  if (new_row && is_docked) {
    for (const Ref<ToolGroup>& other : shown_at(place.alignment))
      if (other->place->row >= row) ++other->place->row;
  }
  place.row = row;
  place.offset = std::max(offset, 0);
  lay_out();
}

// A group that floats already is only moved.
void ToolSet::float_at(const ToolGroup& group, Rect bounds) {
  BarPlace& place = *group.place;
  if (place.alignment != Alignment::floating) take_out(place);
  place.alignment = Alignment::floating;
  place.floating = bounds;
  tell_place_later(group);
  lay_out();
}

void ToolSet::set_floating_bounds(const ToolGroup& group, Rect bounds) {
  group.place->floating = bounds;
  lay_out();
}

void ToolSet::set_title(const ToolGroup& group, std::u16string_view title) {
  group.place->title = title;
  repaint();
}

// ---- Items

void ToolSet::set_down(const ToolGroup& group, ToolItem& item, bool down) {
  const auto set = [](ToolItem& which, bool to) {
    if (which.down == to) return;
    which.down = to;
    if (which.changed) which.changed(which);
  };
  bool released = false;
  const bool releases_others = down && group.exclusive;
  for (const Ref<ToolItem>& other : group.items) {
    if (!releases_others || other.get() == &item || !other->down) continue;
    set(*other, false);
    released = true;
  }
  set(item, down);
  repaint();
  if (released) tell_selected(nullptr);
}

void ToolSet::repaint() {
  for (const Ref<ToolGroup>& group : groups_)
    if (group->place->bar) group->place->bar->invalidate();
}

// The frame is told that two menus open: the one in the menu bar, and the one that has the item. If they are the same,
// it is told once.
void ToolSet::refresh_from_menu(const ToolItem& item) {
  const std::vector<Ref<MenuItem>> path = item.path;  // the menu bar, the menus from the outermost on, and the item
  const auto open = [&](size_t at) { send_popup_opening(*frame_, path[at], path[at - 1]->position_of(*path[at])); };
  if (path.size() > 3) open(1);
  if (path.size() > 2) open(path.size() - 2);
}

// The frame's help line explains menu items and tools, so the frame gets the same messages for both.
void ToolSet::tell_selected(const ToolItem* item) {
  if (!item) {
    frame_->send(WM_MENUSELECT, menu_closed);
    return;
  }
  const ToolItem& face = item->face();
  const std::vector<Ref<MenuItem>> path = face.path;
  if (path.size() > 1) send_item_selected(*frame_, *path[path.size() - 2], path.back(), MF_MOUSESELECT);
  else frame_->send(WM_MENUSELECT, uint32_t(pack_words(face.command, MF_MOUSESELECT)));
}

// ---- All bars

void ToolSet::show_text(bool on) {
  close_drop_down();
  metrics_ = ToolMetrics::of(on);
  tell_later(BarNotice::text_mode, on);
  lay_out();
}

void ToolSet::show_tips(bool on) {
  tips_ = on;
  tell(BarNotice::tips_mode, on);
}

void ToolSet::show_all(bool on) {
  const bool hide = !on;
  if (hide == hidden_) return;
  hidden_ = hide;
  lay_out();
}

// ---- Notices

void ToolSet::tell_later(BarNotice notice, uint16_t id) {
  if (!std::ranges::count(pending_, Pending{notice, id})) pending_.push_back({notice, id});
}

// Several groups can share the place; the frame is told of the one that is active.
void ToolSet::tell_place_later(const ToolGroup& group) {
  using enum BarNotice;
  constexpr BarNotice notices[] = {at_left, at_top, at_right, at_bottom, floating};  // by Alignment
  uint16_t id = group.id;
  for (const Ref<ToolGroup>& other : groups_)
    if (other->place == group.place && active(*other)) id = other->id;
  tell_later(notices[size_t(group.place->alignment)], id);
}

// `value` is the group's id, or what BarNotice says. If `bar` is null or has ended, the frame itself is the sender.
void ToolSet::tell(BarNotice notice, uint16_t value, const Ref<Widget>& bar) {
  uint32_t sender = frame_->handle();
  if (bar && !bar->ended()) sender = bar->handle();
  frame_->send(WM_COMMAND, uint32_t(pack_words(value, int32_t(notice))), int32_t(sender));
}

}  // namespace kx::ui
