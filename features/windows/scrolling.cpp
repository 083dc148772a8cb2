// The ranges of a container's own scroll bars, and scrolling by them.
#include "features/windows/scrolling.h"

#include "runtime/typedef/ids/window.h"

namespace kx {
namespace {

namespace f = ids::window;
using ui::Axis;

void shift_controls(ui::Widget& widget, Axis axis, int32_t way) {
  if (!way) return;
  if (axis == Axis::horizontal) widget.move_children(way, 0);
  else widget.move_children(0, way);
}

// How far a bar scrolls. With a given length of a line a hundred lines can be reached, else what the container showed
// as it was designed. All in pixels.
ui::ScrollRange range_of(const CtlData& c, Axis axis, ScrollFields fields, int32_t designed) {
  constexpr int32_t lines_in_all = 100;
  constexpr int32_t usual_page = 10;
  const bool across = axis == Axis::horizontal;
  const int32_t units = c.number(fields.units_per_line);
  const int32_t lines = c.number(fields.lines_per_page);
  const int32_t seen = across ? c.widget->client().width : c.widget->client().height;
  int32_t given = seen / lines_in_all;
  if (units) given = across ? pixels_x(units) : pixels_y(units);
  const int32_t reach = std::max(units ? given * lines_in_all : designed, 0);
  const int32_t line = std::max(given, 1);
  const bool has_page = lines >= 1 && lines <= lines_in_all;
  return {.total = reach + seen,
          .page = seen,
          .position = c.widget->scroll(axis).position,
          .line = line,
          .page_step = line * (has_page ? lines : usual_page)};
}

}  // namespace

void FN_SetupScrollBars(CtlData& c, ScrollFields horizontal, ScrollFields vertical, ui::Size designed) {
  const std::tuple<Axis, ScrollFields, int32_t> bars[] = {{Axis::horizontal, horizontal, designed.width},
                                                          {Axis::vertical, vertical, designed.height}};
  // Both bars first: each takes room from the other's way.
  for (const auto& [axis, fields, length] : bars)
    c.widget->set_bar(axis, c.flag(fields.bar) ? ui::Bar::always : ui::Bar::never);
  for (const auto& [axis, fields, length] : bars) {
    const int32_t before = c.widget->scroll(axis).position;
    c.widget->set_scroll(axis, c.flag(fields.bar) ? range_of(c, axis, fields, length) : ui::ScrollRange());
    shift_controls(*c.widget, axis, before - c.widget->scroll(axis).position);
  }
}

// Frames scroll by their client, and response windows have no bars.
void FN_SetupScrollBars(WindowRecord& w) {
  if (w.kind == WindowKind::frame || w.kind == WindowKind::response) return;
  if (w.minimized()) return;
  ui::Size designed = w.designed_size;
  if (w.kind == WindowKind::sheet && !w.text(f::menuname).empty()) designed.height -= ui::look::menu_bar_height;
  FN_SetupScrollBars(w, {f::hscrollbar, f::unitspercolumn, f::columnsperpage},
                     {f::vscrollbar, f::unitsperline, f::linesperpage}, designed);
}

void FN_FieldSetScrolling(CtlData& c, const Field&) {
  auto& w = static_cast<WindowRecord&>(c);
  const bool switches = c.assigned == f::hscrollbar || c.assigned == f::vscrollbar;
  if (switches && w.kind == WindowKind::frame) return FN_FieldNotSupported(c.runtime, c.obj(), c.assigned);
  if (!switches) w.designed_size = w.frame().normal_bounds().size();
  const ui::Rect before = c.widget->client();
  FN_SetupScrollBars(w);
  const ui::Rect now = c.widget->client();
  if (c.assigned && now != before)
    c.widget->send(WM_SIZE, uint32_t(w.frame().state()), pack_words(now.width, now.height));
  if (!c.assigned && c.flag(f::righttoleft)) {  // such a window begins at its right end
    ui::ScrollRange range = c.widget->scroll(Axis::horizontal);
    range.position = range.last();
    c.widget->set_scroll(Axis::horizontal, range);
  }
}

// The controls move while the thumb is dragged, so letting it go changes nothing more.
int32_t FN_WindowScroll(CtlData& c, const Message& m) {
  const Axis axis = m.message == WM_HSCROLL ? Axis::horizontal : Axis::vertical;
  const int32_t before = c.widget->scroll(axis).position;
  if (ui::scroll_request(m).code != ui::ScrollCode::thumb_placed) c.widget->behave(m);
  shift_controls(*c.widget, axis, before - c.widget->scroll(axis).position);
  c.widget->update();
  return c.run_message_event(m).value_or(0);
}

}  // namespace kx
