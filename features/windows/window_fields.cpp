// The class window: what its fields do.
#include "features/windows/menus/menus.h"
#include "features/windows/toolbars/toolbars.h"
#include "features/windows/resources.h"
#include "features/windows/scrolling.h"
#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;
using State = ui::Window::State;

WindowRecord& window_of(CtlData& c) { return static_cast<WindowRecord&>(c); }

// All that the window's frame shows, as far as its kind allows.
void set_frame(CtlData& c, const Field&) {
  WindowRecord& w = window_of(c);
  const bool response = w.kind == WindowKind::response;
  const bool plain = w.kind == WindowKind::child && c.runtime->plugin;  // it is a part of its host's window
  ui::Frame frame;
  frame.caption = c.flag(f::titlebar) && !plain;
  if (c.flag(f::resizable) && !response && !plain) frame.edge = ui::Frame::sizing;
  else if (frame.caption || response) frame.edge = ui::Frame::fixed;
  else if (c.flag(f::border) || plain) frame.edge = ui::Frame::line;
  frame.small_caption = c.flag(f::palettewindow);
  frame.control_menu = c.flag(f::controlmenu);
  const bool can_have_boxes = !response && !frame.small_caption;
  frame.minimize_box = can_have_boxes && c.flag(f::minbox);
  frame.maximize_box = can_have_boxes && c.flag(f::maxbox);
  const bool has_room_for_help = !frame.minimize_box && !frame.maximize_box;
  frame.help_box = has_room_for_help && c.flag(f::contexthelp);
  frame.client_edge = c.flag(f::clientedge);
  w.frame().set_frame(frame);
}

// The size that a script gives reckons with a frame of one pixel below a caption; the client area keeps that size.
void place_at_first(CtlData& c, const Field& row) {
  FN_FieldSetPosition(c, row);
  const ui::Frame& frame = window_of(c).frame().frame();
  if (!frame.caption || frame.edge != ui::Frame::fixed) return;
  const ui::Rect r = c.bounds();
  c.set_bounds({r.x, r.y, r.width + 4, r.height + 4});
}

// Only the assigned field counts: the others may lag behind what a person has done.
void FN_WindowSetPosition(CtlData& c, const Field&) {
  const WindowRecord& w = window_of(c);
  const bool moves = c.assigned == f::x || c.assigned == f::y;
  const bool stays = w.maximized() || (w.minimized() && !moves);
  if (stays) {  // and the field says again what is so
    if (moves) c.store_position();
    else c.store_size();
    return;
  }
  ui::Rect r = c.bounds();
  const int32_t value = c.number(c.assigned);
  if (c.assigned == f::x) r.x = pixels_x(value);
  if (c.assigned == f::y) r.y = pixels_y(value);
  if (c.assigned == f::width) r.width = pixels_x(value);
  if (c.assigned == f::height) r.height = pixels_y(value);
  c.set_bounds(r);
}

State wanted_state(const CtlData& c) {
  switch (c.number(f::windowstate)) {
    case 1: return State::minimized;
    case 2: return State::maximized;
    default: return State::normal;
  }
}

// A hidden window takes its state when it is shown.
void set_state(CtlData& c, const Field&) {
  WindowRecord& w = window_of(c);
  if (!w.widget->visible()) return;
  if (wanted_state(w) == State::minimized) FN_SaveFocusControl(w);
  w.frame().set_state(wanted_state(w));
  const bool is_usable = w.top_level() && w.widget->enabled();
  if (is_usable && !w.minimized()) bring_to_top(w);
}

void set_visible(CtlData& c, const Field&) {
  if (window_of(c).kind != WindowKind::sheet) c.set_visible(c.flag(f::visible));
}

// While a response window is open, the field alone doesn't decide.
void set_enabled(CtlData& c, const Field& row) {
  if (c.assigned && window_of(c).kind != WindowKind::sheet) Windows::of(c.runtime).enable_script_windows();
  else FN_FieldSetEnabled(c, row);
}

void set_icon(CtlData& c, const Field&) {
  const std::u16string name = c.text(f::icon);
  window_of(c).frame().set_icon(FN_ResCacheIcon(c.runtime, name.empty() ? u"appicon!" : name));
}

// A palette window stays in front of the others, and has a small caption.
void set_palette(CtlData& c, const Field&) {
  if (window_of(c).top_level()) window_of(c).frame().set_topmost(c.flag(f::palettewindow));
}

void set_center(CtlData& c, const Field&) {
  if (c.flag(f::center)) FN_CenterWindow(window_of(c));
}

void set_on_top(CtlData& c, const Field&) {
  if (c.flag(f::bringtotop)) bring_to_top(window_of(c));
  else c.widget->place_at_bottom();
}

constexpr Field fields[] = {
    {set_frame, {f::titlebar}, Field::at_creation},
    {set_frame,
     {f::controlmenu, f::minbox, f::maxbox, f::resizable, f::border, f::clientedge, f::palettewindow, f::contexthelp},
     Field::when_assigned},
    {set_frame, {f::righttoleft, f::keyboardicon}, Field::when_assigned},  // a new `titlebar` shows with these, too
    {place_at_first, {f::x}, Field::at_creation},
    {FN_WindowSetPosition, {f::x, f::y, f::width, f::height}, Field::when_assigned},
    {FN_FieldSetAccessible, {f::accessiblename, f::accessibledescription, f::accessiblerole}},
    {set_enabled, {f::enabled}},
    {FN_FieldSetText, {f::title}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetPointer, {f::pointer}},
    {set<&ui::Widget::set_right_to_left>, {f::righttoleft}},
    {FN_FieldSetScrolling,
     {f::hscrollbar, f::vscrollbar, f::unitsperline, f::linesperpage, f::unitspercolumn, f::columnsperpage, f::width,
      f::height}},
    {set_icon, {f::icon}},
    {set_palette, {f::palettewindow}},
    {set_visible, {f::visible}, Field::when_assigned},
    {set_state, {f::windowstate}, Field::when_assigned},
    {set_center, {f::center}, Field::when_assigned},
    {set_on_top, {f::bringtotop}, Field::when_assigned},
    {FN_FieldSetMenuName, {f::menuname}, Field::when_assigned},
    {FN_FieldSetMenuDirection, {f::righttoleft}, Field::when_assigned},
    {FN_FieldSetToolbar,
     {f::toolbarvisible, f::toolbaralignment, f::toolbarx, f::toolbary, f::toolbarwidth, f::toolbarheight},
     Field::when_assigned},
    {nullptr, {f::menuid}, Field::fixed},
};

}  // namespace

bool WindowRecord::set_visible(bool on) {
  store_number(f::visible, on);
  if (on && !widget->visible()) frame().set_state(wanted_state(*this));
  widget->set_visible(on);
  if (on) bring_to_top(*this);
  return true;
}

extern const ControlClass script_window{.make = make_control<ui::Window, WindowRecord>,
                                        .fields = fields,
                                        .family = MessageFamily::custom,
                                        .position = f::x,
                                        .controls = f::control};

}  // namespace kx
