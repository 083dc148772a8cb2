// A frame's set of toolbars: its life, what scripts hear of it, and the fields and functions that work it.
#include "features/windows/menus/menus.h"
#include "features/windows/method.h"
#include "features/windows/toolbars/toolbars.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "runtime/events/app_info.h"
#include "runtime/typedef/ids/application.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;  // the fields of a window
namespace app = ids::application;
using ui::Alignment, ui::BarNotice, ui::ToolGroup, ui::ToolSet;

ui::Rect in_pixels(ui::Rect r) { return {pixels_x(r.x), pixels_y(r.y), pixels_x(r.width), pixels_y(r.height)}; }
ui::Rect in_units(ui::Rect r) { return {units_x(r.x), units_y(r.y), units_x(r.width), units_y(r.height)}; }

void apply_application_field(ToolSet& set, OB_OBJECT_BASE* application, uint16_t field) {
  const bool on = ob_get_int_field(application, field);
  switch (field) {
    case app::toolbartext:
      if (on != set.text_mode()) set.show_text(on);
      break;
    case app::toolbartips:
      if (on != set.tips_mode()) set.show_tips(on);
      break;
    case app::toolbarusercontrol:
      set.user_control = on;
      set.repaint();
      break;
    case app::toolbarpopmenutext: set.menu_texts = string_field(application, field); break;
    case app::toolbarframetitle:
    case app::toolbarsheettitle: {
      const bool of_frame = field == app::toolbarframetitle;
      for (const Ref<ToolGroup>& group : set.groups())
        if (group->of_frame == of_frame) set.set_title(*group, string_field(application, field));
      break;
    }
    default: break;
  }
}

void make_set(WindowRecord& window) {
  const auto set = std::make_shared<ToolSet>(*window.widget, window.window_widget().mdi_client());
  window.tools = set;
  set->reserve.bottom = window.bottom_reserve;  // where the line with micro-help is
  // If a script places the client, it does so in the event `size`. So that event has to come when the client's room
  // changes.
  set->room_changed = [weak = std::weak_ptr(window.self())] {
    const Ref<WindowRecord> w = weak.lock();
    if (!w || !w->opened || !w->tools) return;
    const bool script_places_client = !w->tools->moves_client;
    if (script_places_client) w->trigger(kxm_size, Message{});
  };
  OB_OBJECT_BASE* const application = window.runtime->app_info->applicationObject.object;
  if (!application) return;
  // The fields with titles aren't among these: each toolbar gets its title when it is made.
  for (const uint16_t field : {app::toolbartext, app::toolbartips, app::toolbarusercontrol, app::toolbarpopmenutext})
    apply_application_field(*set, application, field);
}

// Runs `body` with the window's toolbar of that number, from 1. Answers what scripts get: 1, or -1 without such a bar.
template <class Body>
int32_t with_bar(WindowRecord& w, int16_t number, const Body& body) {
  const Ref<ToolSet> set = FN_ToolBarOfWindow(w);
  const Ref<ToolGroup> group = tool_group(w, number - 1);
  if (!group) return -1;
  body(*set, *group);
  return 1;
}

}  // namespace

Ref<ToolSet> FN_ToolBarOfWindow(WindowRecord& w) { return w.widget->ending() ? nullptr : frame_of(w)->tools; }

Ref<ToolGroup> tool_group(WindowRecord& w, int32_t slot) {
  const Ref<ToolSet> set = FN_ToolBarOfWindow(w);
  return set ? set->group(w.widget->handle(), slot) : nullptr;
}

ui::Rect floating_bounds(const WindowRecord& w) {
  return in_pixels(
      {w.number(f::toolbarx), w.number(f::toolbary), w.number(f::toolbarwidth), w.number(f::toolbarheight)});
}

// ---- The set

void attach_toolbar(WindowRecord& w) {
  if (w.kind == WindowKind::frame) make_set(w);
  // The sheet's scripts may ask for the size of the client area, which must have made room for the sheet's toolbars by
  // then.
  const Ref<ToolSet> set = FN_ToolBarOfWindow(w);
  const bool is_sheet_with_menu = w.kind == WindowKind::sheet && w.menu;
  if (set && is_sheet_with_menu) set->prepare_for(w.widget->handle());
  FN_ToolBarBuildFromMenu(w);
  // In a frame with further controls, a script places these and the client from now on. But the client must have a
  // record, without which scripts don't know it.
  if (!w.tools) return;
  const bool has_further_controls = w.children.size() > 1;  // besides the client
  w.tools->moves_client = !has_further_controls || !FN_GetWindowRecord(w.window_widget().mdi_client().get());
}

void detach_toolbar(WindowRecord& w) {
  const Ref<ToolSet> own = std::exchange(w.tools, nullptr);
  if (own) return own->close();  // a frame, with which all bars end
  const Ref<ToolSet> of_frame = frame_of(w)->tools;
  if (of_frame) of_frame->remove_groups([&](const ToolGroup& group) { return group.owner == w.widget->handle(); });
}

void FN_ToolSetActivate(WindowRecord& source) {
  const uint32_t sheet = source.kind == WindowKind::sheet ? source.widget->handle() : 0;  // 0: only the frame's bars
  if (const Ref<ToolSet> set = FN_ToolBarOfWindow(source)) set->activate(sheet);
}

// Only a script that places the client gets an answer. Beside the bars at the top and at the left, one more pixel stays
// free.
std::optional<ui::Rect> toolbar_work_space(WindowRecord& w) {
  if (!w.tools || w.tools->moves_client) return {};
  const ui::Insets docked = w.tools->docked();
  const ui::Rect client = w.widget->client();
  const int32_t left = docked.left > 0 ? docked.left + 1 : 0;
  const int32_t top = docked.top > 0 ? docked.top + 1 : 0;
  return ui::Rect{left, top, client.width - left - docked.right, client.height - top - docked.bottom};
}

// ---- What scripts hear

// Updates the fields that tell where a window's first toolbar is, and runs the frame's event. All sheets share one
// place for their first toolbars, so the fields of several windows can change.
void FN_ToolBarReportMoved(WindowRecord& frame, const ToolGroup& moved) {
  const ui::BarPlace& place = *moved.place;
  if (!frame.tools) return;
  for (const Ref<ToolGroup>& group : frame.tools->groups()) {
    const bool is_first_bar = group->slot == 0;
    if (group->place != moved.place || !is_first_bar) continue;
    const Ref<CtlData> owner = FN_GetWindowRecord(group->owner);
    if (!owner) continue;
    const ui::Rect floating = in_units(place.floating);
    owner->store_number(f::toolbarx, floating.x);
    owner->store_number(f::toolbary, floating.y);
    owner->store_number(f::toolbarwidth, floating.width);
    owner->store_number(f::toolbarheight, floating.height);
    owner->store_number(f::toolbarvisible, place.visible);
    owner->store_number(f::toolbaralignment, int32_t(place.alignment));
  }
  const bool of_sheet = !moved.of_frame;
  frame.trigger(kxm_tbnmoved, Message{.wparam = of_sheet, .lparam = int32_t(place.alignment)});
}

// What a person does to the bars comes as WM_COMMAND, with a BarNotice in place of a control's code.
bool FN_ToolBarFrameCommand(WindowRecord& w, const Message& m) {
  const auto notice = BarNotice(m.wparam >> 16);
  const bool is_of_bar = notice >= BarNotice::shown && notice <= BarNotice::new_bar;
  if (!w.tools || !is_of_bar) return false;
  const Ref<CtlData> sender = FN_GetWindowRecord(uint32_t(m.lparam));
  if (sender && sender.get() != &w) return false;  // a control that happens to use one of these codes
  const auto value = uint16_t(m.wparam);           // the id of a bar's group or, for a mode, 1 or 0
  OB_OBJECT_BASE* const application = w.runtime->app_info->applicationObject.object;
  if (notice == BarNotice::text_mode && application) ob_set_field(application, app::toolbartext, node_boolean(value));
  if (notice == BarNotice::tips_mode && application) ob_set_field(application, app::toolbartips, node_boolean(value));
  const Ref<ToolGroup> group = w.tools->group(value);
  const bool has_moved = notice <= BarNotice::floating;  // the first notices: shown, hidden, or put somewhere
  if (group && has_moved) FN_ToolBarReportMoved(w, *group);
  const bool is_wish =
      notice == BarNotice::customize || notice == BarNotice::double_clicked || notice == BarNotice::new_bar;
  if (is_wish && w.tools->customize) w.tools->customize(group.get());
  return true;
}

// ---- Fields

// The toolbar fields of a window are about its first toolbar.
void set_toolbar_fields(CtlData& c, const Field&) {
  auto& w = static_cast<WindowRecord&>(c);
  const uint16_t field = c.assigned;
  with_bar(w, /*number=*/1, [&](ToolSet& set, const ToolGroup& group) {
    if (field == f::toolbarvisible) set.show_silently(group, w.flag(field));
    else if (field == f::toolbaralignment) set.move(group, Alignment(w.number(field)));
    else set.set_floating_bounds(group, floating_bounds(w));
  });
}

void FN_ApplicationFieldUpdate(ObThis* s, OB_OBJECT_BASE* object, uint16_t field) {
  for (const Ref<WindowRecord>& window : Windows::of(s).all())
    if (const Ref<ToolSet> set = window->tools) apply_application_field(*set, object, field);
}

// ---- Functions

int32_t fnGetToolbar(ObThis* s, uint32_t) {
  using Place = std::optional<RefPackage*>;  // a variable for an answer, which the script may leave out
  return method<int16_t>(s, [s](WindowRecord& w, int16_t number, RefPackage* visible, Place alignment, Place title) {
    return with_bar(w, number, [&](ToolSet&, const ToolGroup& group) {
      const ui::BarPlace place = *group.place;
      ot_assign_ref_bool(s, visible, place.visible);
      if (alignment)
        ot_assign_ref_any(s, *alignment,
                          node_enumerated(uint16_t(place.alignment), ids::type::toolbaralignment, s->typedef_group_id));
      if (title) ot_assign_ref_string(s, *title, place.title);
    });
  });
}

int32_t fnSetToolbar(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](WindowRecord& w, int16_t number, bool visible, std::optional<Alignment> alignment,
                               std::optional<Text> title) {
    const std::u16string new_title(title.value_or(u""));
    return with_bar(w, number, [&](ToolSet& set, const ToolGroup& group) {
      set.show_silently(group, visible);
      if (alignment) set.move(group, *alignment);
      if (title) set.set_title(group, new_title);
    });
  });
}

int32_t fnGetToolbarFixedPos(ObThis* s, uint32_t) {
  return method<int16_t>(s, [s](WindowRecord& w, int16_t number, RefPackage* row, RefPackage* offset) {
    return with_bar(w, number, [&](ToolSet&, const ToolGroup& group) {
      ot_assign_ref_int(s, row, int16_t(group.place->row + 1));
      ot_assign_ref_int(s, offset, int16_t(group.place->offset + 1));
    });
  });
}

int32_t fnSetToolbarFixedPos(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](WindowRecord& w, int16_t number, int16_t row, int16_t offset, bool insert) {
    return with_bar(w, number,
                    [&](ToolSet& set, const ToolGroup& group) { set.set_row(group, row - 1, offset - 1, insert); });
  });
}

int32_t fnGetToolbarFloatPos(ObThis* s, uint32_t) {
  using Place = RefPackage*;
  return method<int16_t>(s, [s](WindowRecord& w, int16_t number, Place x, Place y, Place width, Place height) {
    return with_bar(w, number, [&](ToolSet&, const ToolGroup& group) {
      const ui::Rect r = in_units(group.place->floating);
      for (const auto& [place, value] : {std::pair(x, r.x), {y, r.y}, {width, r.width}, {height, r.height}})
        ot_assign_ref_int(s, place, int16_t(value));
    });
  });
}

int32_t fnSetToolbarFloatPos(ObThis* s, uint32_t) {
  return method<int16_t>(s, [](WindowRecord& w, int16_t number, int16_t x, int16_t y, int16_t width, int16_t height) {
    return with_bar(w, number, [&](ToolSet& set, const ToolGroup& group) {
      set.set_floating_bounds(group, in_pixels({x, y, width, height}));
    });
  });
}

}  // namespace kx
