// Frame and caption of a window: their look, and what the mouse does on them.
#include "platform/toolkit/core/inside.h"
#include "platform/toolkit/frames/mdi_client.h"
#include "platform/toolkit/menus/menu.h"
#include "platform/toolkit/services.h"

namespace kx::ui {
namespace {

// In pixels
constexpr int32_t button_width = 20;
constexpr int32_t icon_width = 20;
constexpr int32_t icon_size = 16;
constexpr int32_t corner_reach = 16;
constexpr int32_t narrowest_title = 112;  // room for the icon, the buttons and something to hold

// Like state() of inside.h. In the functions of Window, the name `state` means the window's own state.
Desktop::State& desk() { return Desktop::State::of_thread(); }

// The buttons show what they will do, so in a minimized or maximized window one of them shows "restore".
look::Glyph glyph_of(Hit hit, Window::State state) {
  using enum look::Glyph;
  if (hit == Hit::minimize) return state == Window::State::minimized ? restore : minimize;
  if (hit == Hit::maximize) return state == Window::State::maximized ? restore : maximize;
  if (hit == Hit::help) return help;
  return close;
}

SystemCommand command_of(look::Glyph glyph) {
  constexpr SystemCommand commands[] = {SC_CLOSE, SC_MAXIMIZE, SC_RESTORE, SC_MINIMIZE, SC_CONTEXTHELP};  // by Glyph
  return commands[int(glyph)];
}

bool has_icon(const WindowParts& parts) { return parts.control_menu && !parts.small_caption; }

bool is_caption_button(Hit hit) {
  switch (hit) {
    case Hit::close:
    case Hit::minimize:
    case Hit::maximize:
    case Hit::help: return true;
    default: return false;
  }
}

// Paints the icon of a window that has no icon of its own: the outline of a small window.
void paint_plain_icon(Canvas& canvas, Rect place, Color color) {
  const Rect outline = place.middle(12, 10);
  canvas.ring(outline, color, 1.5);
  canvas.fill(outline.inset(1).cut_top(2), color);
}

// Where a window lies after it has been moved, or pulled at an edge or corner, by `way`. The opposite edge or corner
// stays where it is.
Rect dragged(Rect r, Hit hit, Point way, Size least) {
  using enum Hit;
  if (hit == caption) return r.moved(way);
  const bool at_left = hit == left || hit == top_left || hit == bottom_left;
  const bool at_top = hit == top || hit == top_left || hit == top_right;
  const int32_t wider = at_left ? -way.x : way.x;
  const int32_t higher = at_top ? -way.y : way.y;
  Rect next = r;
  if (hit != top && hit != bottom) next.width = std::max(r.width + wider, least.width);
  if (hit != left && hit != right) next.height = std::max(r.height + higher, least.height);
  if (at_left) next.x = r.right() - next.width;
  if (at_top) next.y = r.bottom() - next.height;
  return next;
}

}  // namespace

// ---- Parts

// The frame is as thick at the top as at the bottom, and the caption has the rest of the upper inset.
Rect Window::caption_rect() const {
  const Insets around = parts_.insets();
  return Rect{0, 0, bounds().width, bounds().height}.inset(around.left).cut_top(around.top - around.bottom);
}

// A maximized sheet has no caption. Its buttons stand in the row of the menu bar of the frame around it.
std::vector<Window::CaptionButton> Window::caption_buttons() const {
  std::vector<CaptionButton> buttons;
  const auto add_buttons = [&](const WindowParts& parts, Rect row) {
    if (!parts.control_menu) return;
    const int32_t width = parts.small_caption ? small_caption_height : button_width;
    const auto add = [&](Hit hit) { buttons.push_back({hit, row.cut_right(width)}); };
    const bool sizes = !parts.small_caption && (parts.minimize_box || parts.maximize_box);
    add(Hit::close);
    if (sizes && parts.maximize_box) add(Hit::maximize);
    if (sizes && parts.minimize_box) add(Hit::minimize);
    if (!sizes && parts.help_box) add(Hit::help);  // the help button is left out if there are those two
  };
  if (parts_.caption) add_buttons(parts_, caption_rect());
  const Ref<Window> sheet = menu_bar_ ? maximized_sheet() : nullptr;
  if (sheet) {
    const Rect inner = shrunk({0, 0, bounds().width, bounds().height}, parts_.insets());
    add_buttons(sheet->parts_, {inner.x, inner.y, inner.width, look::menu_bar_height});
  }
  return buttons;
}

// Which edge or corner can be pulled at that point of the frame; `border`: none.
Hit Window::edge_at(Point p) const {
  using enum Hit;
  if (parts_.edge != WindowParts::sizing || state_ != State::normal) return border;
  // Answers 0 near the start of a side, 2 near its end, and 1 between them.
  const auto third = [](int32_t at, int32_t length) {
    const int32_t reach = std::min(corner_reach, length / 2);
    if (at < reach) return 0;
    if (at >= length - reach) return 2;
    return 1;
  };
  constexpr Hit edges[3][3] = {{top_left, top, top_right}, {left, border, right}, {bottom_left, bottom, bottom_right}};
  return edges[third(p.y, bounds().height)][third(p.x, bounds().width)];
}

Hit Window::hit_test(Point in_client) const {
  const Hit inner = Widget::hit_test(in_client);
  if (inner != Hit::border) return inner;
  const Insets around = insets();
  const Point p = in_client + Point{around.left, around.top};
  for (const CaptionButton& button : caption_buttons())
    if (button.bounds.contains(p)) return button.hit;
  Rect caption = caption_rect();
  if (caption.contains(p)) {
    const Rect icon = caption.cut_left(icon_width);
    return has_icon(parts_) && icon.contains(p) ? Hit::system_menu : Hit::caption;
  }
  const bool within_edge = Rect{0, 0, bounds().width, bounds().height}.inset(parts_.insets().left).contains(p);
  if (within_edge) return Hit::border;
  return edge_at(p);
}

// ---- The look

void Window::paint_frame(Canvas& canvas) {
  const Rect outer{0, 0, bounds().width, bounds().height};
  const Ref<Widget> focus = desktop().focus();
  const bool holds_focus = focus && contains(*focus);
  // A sheet has a client around it. Any other window within another one isn't told that it is active.
  const bool plain_child = parent() && !client_around();
  const bool active = caption_active_ || (plain_child && holds_focus);
  Color ink = look::ink;
  const bool has_thick_edge = parts_.edge > WindowParts::line;
  if (parts_.caption || has_thick_edge) {
    // This colour is seen behind the round corners.
    if (!parent()) canvas.fill(outer, active ? look::active_caption : look::inactive_caption);
    ink = look::child_frame(canvas, outer, active);
  } else if (parts_.edge == WindowParts::line) {
    canvas.ring(outer, look::frame);
  } else {
    Widget::paint_frame(canvas);
  }
  Rect inner = shrunk(outer, parts_.insets());
  const Color behind_menu = menu_bar_ ? menu_bar_->back_color() : Color(look::face);
  canvas.fill(inner.cut_top(menu_height()), behind_menu);
  if (parts_.client_edge) {
    canvas.fill(inner, back_color());
    look::border(canvas, inner, Border::lowered, back_color());
  }
  paint_caption(canvas, ink, active);
}

void Window::paint_caption(Canvas& canvas, Color ink, bool active) const {
  Rect caption = caption_rect();
  if (parts_.edge > WindowParts::line)
    caption = caption.moved(0, -1);  // this puts the caption in the middle between the outer line and the contents
  const Ref<Window> sheet = maximized_sheet();
  for (const CaptionButton& button : caption_buttons()) {
    const bool own = caption_rect().intersects(button.bounds) || !sheet;  // not a button of the sheet
    // The desktop draws the caption of a top-level window. So in such a window, the pointer can only be over the
    // buttons of a sheet.
    const bool can_be_hot = parent() ? own : !own;
    unsigned look_state = look::normal;
    if (can_be_hot && button.hit == hot_button_) {
      look_state = look::hot;
      if (button.hit == pressed_button_) look_state |= look::pressed;
    }
    if (own) {
      caption.cut_right(button.bounds.width);
      const Rect place = button.bounds.moved(0, caption.y - button.bounds.y);
      look::caption_button(canvas, place, glyph_of(button.hit, state_), ink, look_state);
    } else {
      look::caption_button(canvas, button.bounds, glyph_of(button.hit, sheet->state_), look::ink, look_state);
    }
  }
  if (!parts_.caption) return;
  if (has_icon(parts_)) {
    const Rect place = caption.cut_left(icon_width).middle(icon_size, icon_size);
    const double strength = active ? 1 : .6;
    if (icon_) canvas.faded_image(*icon_, place, strength);
    else paint_plain_icon(canvas, place, ink.faded(.75));
  }
  Font font = look::caption_font();
  if (parts_.small_caption) font.height = 11;  // pixels
  canvas.label(title(), caption.inset(3, 0), font, ink,
               {.align = look::start_align(right_to_left()), .ellipsis = true, .right_to_left = right_to_left()});
}

void Window::hover(Hit hit) {
  if (!is_caption_button(hit)) hit = Hit::nothing;
  if (hit == hot_button_) return;
  hot_button_ = hit;
  Inside::damage_frame(*this);
}

// ---- The mouse. A Tracker ends with its widget, so its function `follow` can use `this`.

// Top-level windows are moved and sized by the desktop. `twice`: it was a double click.
void Window::press_frame(Hit hit, Point at, bool twice) {
  if (is_caption_button(hit)) {
    // The first click may have closed the maximized sheet, and now the buttons are those of the next one.
    if (!twice) press_button(hit);
    return;
  }
  if (hit == Hit::system_menu) {
    if (twice) send(WM_SYSCOMMAND, SC_CLOSE);
    else open_system_menu();
    return;
  }
  if (hit == Hit::caption && twice) {
    if (state_ != State::normal) send(WM_SYSCOMMAND, SC_RESTORE);
    else if (parts_.maximize_box) send(WM_SYSCOMMAND, SC_MAXIMIZE);
    return;
  }
  const bool sizes = hit >= Hit::left && hit <= Hit::bottom_right;
  const bool moves = hit == Hit::caption && state_ != State::maximized;
  if (!sizes && !moves) return;
  if (parent()) return drag_frame(hit, at);
  if (!desktop().display()) return;
  int edge = int(display::Edge::none);  // `none`: the whole window is moved
  // Both types have the edges in the same order.
  if (sizes) edge = int(display::Edge::left) + int(hit) - int(Hit::left);
  desktop().display()->drag_window(handle(), display::Edge(edge));
}

// The button acts when the mouse button is let go over it.
void Window::press_button(Hit hit) {
  const Ref<Window> sheet = maximized_sheet();
  const bool for_sheet = sheet && menu_row().contains(desk().pointer - screen_bounds().origin());
  const std::weak_ptr<Widget> whose = for_sheet ? sheet : ref();
  const State state = for_sheet ? sheet->state_ : state_;
  const SystemCommand command = command_of(glyph_of(hit, state));
  const auto follow = [this, hit, whose, command](const Mouse& mouse) {
    const bool over = screen_bounds().contains(mouse.at) && hit_test(from_screen(mouse.at)) == hit;
    hover(over ? hit : Hit::nothing);
    if (mouse.action == Mouse::move) return;
    pressed_button_ = Hit::nothing;
    hover(Hit::nothing);
    if (!over || mouse.action != Mouse::up) return;
    const Ref<Widget> target = whose.lock();
    if (target) target->send(WM_SYSCOMMAND, command, pack_words(mouse.at.x, mouse.at.y));
  };
  desk().track({ref(), follow});
  pressed_button_ = hit;
  Inside::damage_frame(*this);
}

// The pointer's place is cut to the parent's client area, so that the window can't be lost outside it.
void Window::drag_frame(Hit hit, Point start) {
  const Insets around = parts_.insets();
  const int32_t narrowest = parts_.caption ? narrowest_title : 2 * corner_reach;
  const int32_t lowest = around.top + around.bottom + menu_height();
  const Size least{std::min(narrowest, bounds().width), std::min(lowest, bounds().height)};
  send(WM_ENTERSIZEMOVE);
  const auto follow = [this, hit, start, least, before = bounds()](const Mouse& mouse) {
    Rect room;
    if (parent()) room = parent()->client().moved(parent()->to_screen({}));
    Point at = mouse.at;
    if (!room.empty()) {
      at.x = std::clamp(at.x, room.x, room.right() - 1);
      at.y = std::clamp(at.y, room.y, room.bottom() - 1);
    }
    if (mouse.action == Mouse::move) return set_bounds(dragged(before, hit, at - start, least));
    if (mouse.action == Mouse::cancel) set_bounds(before);
    if (const Ref<MdiClient> client = client_around()) client->fit_bars();
    send(WM_EXITSIZEMOVE);
  };
  desk().track({ref(), follow});
}

// Opens the menu at `at`, or without a point below the caption.
void Window::open_system_menu(std::optional<Point> at) {
  if (!parts_.control_menu || !parts_.caption || ended()) return;
  const auto menu = std::make_shared<MenuItem>();
  const bool sheet = client_around() != nullptr;
  menu->add(SC_RESTORE, translated(u"&Restore"), state_ != State::normal);
  menu->add(SC_MINIMIZE, translated(u"Mi&nimize"), parts_.minimize_box && state_ != State::minimized);
  menu->add(SC_MAXIMIZE, translated(u"Ma&ximize"), parts_.maximize_box && state_ != State::maximized);
  menu->add_line();
  std::u16string close = translated(u"&Close");
  if (sheet) close += u"\tCtrl+F4";
  menu->add(SC_CLOSE, close)->is_default = true;
  if (sheet) {
    std::u16string next = translated(u"&Next");
    if (next == u"&Next") next = u"Nex&t";  // "Minimize" has the access key N already
    menu->add(SC_NEXTWINDOW, next + u"\tCtrl+F6");
  }
  const Point below_caption = screen_bounds().origin() + Point{caption_rect().x, caption_rect().bottom()};
  open_popup(*this, menu, at.value_or(below_caption), [weak = weak_from_this()](const Ref<MenuItem>& chosen) {
    const Ref<Widget> window = weak.lock();
    if (window && chosen) window->post(WM_SYSCOMMAND, chosen->command);
  });
}

// The next click asks for help on the control that it hits, and doesn't press the control. A key ends this mode.
void Window::ask_for_help() {
  desktop().force_cursor({"help"});
  help_watcher_ = desktop().watch_input([this](Widget& target, const Message& m) {
    const bool press = m.message == WM_LBUTTONDOWN;
    const bool other_press = m.message == WM_NCLBUTTONDOWN || m.message == WM_RBUTTONDOWN;
    if (!press && !other_press && m.message != WM_KEYDOWN) return false;
    desktop().force_cursor({});
    help_watcher_.reset();
    const Point at = desktop().pointer();
    if (press) target.send(WM_HELP, target.handle(), pack_words(at.x, at.y));
    return true;
  });
}

}  // namespace kx::ui
