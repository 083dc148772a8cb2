// The class `window`: what its fields do. A function here brings one field, or a few, to the widget.
#include "features/windows/menus/menus.h"
#include "features/windows/toolbars/toolbars.h"
#include "features/windows/resources.h"
#include "features/windows/scrolling.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;  // the fields of a window
using State = ui::Window::State;

WindowRecord& window_of(CtlData& control) { return static_cast<WindowRecord&>(control); }

void set_window_parts(CtlData& control, const Field&) {
  WindowRecord& window = window_of(control);
  const bool response = window.kind == WindowKind::response;
  const bool is_embedded = window.kind == WindowKind::child && control.runtime->plugin;  // in the window of its host
  ui::WindowParts parts;
  parts.caption = control.flag(f::titlebar) && !is_embedded;
  if (control.flag(f::resizable) && !response && !is_embedded) parts.edge = ui::WindowParts::sizing;
  else if (parts.caption || response) parts.edge = ui::WindowParts::fixed;
  else if (control.flag(f::border) || is_embedded) parts.edge = ui::WindowParts::line;
  parts.small_caption = control.flag(f::palettewindow);
  parts.control_menu = control.flag(f::controlmenu);
  const bool can_have_boxes = !response && !parts.small_caption;
  parts.minimize_box = can_have_boxes && control.flag(f::minbox);
  parts.maximize_box = can_have_boxes && control.flag(f::maxbox);
  // The button for help stands in the place of these two boxes.
  const bool has_room_for_help = !parts.minimize_box && !parts.maximize_box;
  parts.help_box = has_room_for_help && control.flag(f::contexthelp);
  parts.client_edge = control.flag(f::clientedge);
  window.window_widget().set_parts(parts);
}

// The size that a script gives is meant for a window with an edge of 1 pixel. The edge `fixed` has 3 pixels. So a
// window with that edge and a caption becomes 2 pixels larger on each side, and its client area is as large as
// designed.
void place_at_first(CtlData& control, const Field& row) {
  FN_FieldSetPosition(control, row);
  const ui::WindowParts& parts = window_of(control).window_widget().parts();
  if (!parts.caption || parts.edge != ui::WindowParts::fixed) return;
  const ui::Rect designed = control.bounds();
  control.set_bounds({designed.x, designed.y, designed.width + 4, designed.height + 4});
}

// Only the assigned field counts: the others may lag behind what a person has done.
void set_position(CtlData& control, const Field&) {
  const WindowRecord& window = window_of(control);
  const bool moves = control.assigned == f::x || control.assigned == f::y;
  const bool stays = window.maximized() || (window.minimized() && !moves);
  if (stays) {  // the field, which the script has changed, gets the real value back
    if (moves) control.store_position();
    else control.store_size();
    return;
  }
  ui::Rect r = control.bounds();
  const int32_t value = control.number(control.assigned);
  if (control.assigned == f::x) r.x = pixels_x(value);
  if (control.assigned == f::y) r.y = pixels_y(value);
  if (control.assigned == f::width) r.width = pixels_x(value);
  if (control.assigned == f::height) r.height = pixels_y(value);
  control.set_bounds(r);
}

State wanted_state(const CtlData& control) {
  switch (control.number(f::windowstate)) {
    case 1: return State::minimized;
    case 2: return State::maximized;
    default: return State::normal;
  }
}

// A hidden window takes on its state when it is shown (WindowRecord::set_visible).
void set_state(CtlData& control, const Field&) {
  WindowRecord& window = window_of(control);
  if (!window.widget->visible()) return;
  if (wanted_state(window) == State::minimized) FN_SaveFocusControl(window);  // minimized, it has no focus
  window.window_widget().set_state(wanted_state(window));
  const bool is_usable = window.top_level() && window.widget->enabled();
  if (is_usable && !window.minimized()) bring_to_top(window);
}

void set_visible(CtlData& control, const Field&) {
  if (window_of(control).kind != WindowKind::sheet) control.set_visible(control.flag(f::visible));
}

void set_icon(CtlData& control, const Field&) {
  const std::u16string name = control.text(f::icon);
  window_of(control).window_widget().set_icon(FN_ResCacheIcon(control.runtime, name.empty() ? u"appicon!" : name));
}

void set_palette(CtlData& control, const Field&) {
  if (window_of(control).top_level()) window_of(control).window_widget().set_topmost(control.flag(f::palettewindow));
}

void set_center(CtlData& control, const Field&) {
  if (control.flag(f::center)) center_window(window_of(control));
}

void set_on_top(CtlData& control, const Field&) {
  if (control.flag(f::bringtotop)) bring_to_top(window_of(control));
  else control.widget->place_at_bottom();
}

constexpr Field fields[] = {
    // The frame depends on many fields. It is set once at creation, and then whenever one of them is assigned.
    {set_window_parts, {f::titlebar}, Field::at_creation},
    {set_window_parts,
     {f::controlmenu, f::minbox, f::maxbox, f::resizable, f::border, f::clientedge, f::palettewindow, f::contexthelp},
     Field::when_assigned},
    // These two change nothing of the frame. But what a script has assigned to `titlebar` shows only when the frame is
    // set again, and that happens with these, too.
    {set_window_parts, {f::righttoleft, f::keyboardicon}, Field::when_assigned},
    {place_at_first, {f::x}, Field::at_creation},
    {set_position, {f::x, f::y, f::width, f::height}, Field::when_assigned},
    {set_accessible_fields, {f::accessiblename, f::accessibledescription, f::accessiblerole}},
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetText, {f::title}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetPointer, {f::pointer}},
    {set<&ui::Widget::set_right_to_left>, {f::righttoleft}},
    {set_window_scrolling,
     {f::hscrollbar, f::vscrollbar, f::unitsperline, f::linesperpage, f::unitspercolumn, f::columnsperpage, f::width,
      f::height}},
    {set_icon, {f::icon}},
    {set_palette, {f::palettewindow}},
    {set_visible, {f::visible}, Field::when_assigned},
    {set_state, {f::windowstate}, Field::when_assigned},
    {set_center, {f::center}, Field::when_assigned},
    {set_on_top, {f::bringtotop}, Field::when_assigned},
    {set_menu_name, {f::menuname}, Field::when_assigned},
    {set_menu_direction, {f::righttoleft}, Field::when_assigned},
    {set_toolbar_fields,
     {f::toolbarvisible, f::toolbaralignment, f::toolbarx, f::toolbary, f::toolbarwidth, f::toolbarheight},
     Field::when_assigned},
    {/*apply=*/nullptr, {f::menuid}, Field::fixed},  // to assign it is an error
};

}  // namespace

bool WindowRecord::set_visible(bool on) {
  store_number(f::visible, on);
  if (on && !widget->visible()) window_widget().set_state(wanted_state(*this));
  widget->set_visible(on);
  if (on) bring_to_top(*this);
  return true;
}

extern const ControlClass script_window{.make = make_control<ui::Window, WindowRecord>,
                                        .fields = fields,
                                        .family = MessageFamily::custom,
                                        .position = f::x,
                                        .controls = f::control};  // the field that has the window's controls

}  // namespace kx
