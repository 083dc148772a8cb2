// A calendar's measures, its look, and what a screen reader hears of it.
#include "platform/date/date.h"
#include "platform/format/country.h"
#include "platform/format/format.h"
#include "platform/text/text.h"
#include "platform/toolkit/calendar/calendar.h"

namespace kx::ui {
namespace {

namespace time = std::chrono;
using Day = Calendar::Day;
using time::days;

constexpr int32_t beside_days = 4;  // pixels
constexpr int32_t title_extra = 6;
constexpr int32_t most_months = 12;
constexpr draw::Label centered{.align = draw::Align::center, .ellipsis = false};
enum Part : uint16_t { back_part = 1, on_part, today_part, first_day_part };

std::u16string digits(int32_t number) { return to_utf16(std::to_string(number)); }

Font heavier(Font font, int16_t weight) {
  font.weight = std::max(font.weight, weight);
  return font;
}

// As the country writes dates.
std::u16string date_text(const DisplayFormat& format, time::year_month_day date) {
  DateTime value;
  datetime_set(value, int(date.year()), int(unsigned(date.month())), int(unsigned(date.day())));
  std::u16string text;
  format_datetime(text, format, value);
  return text;
}

std::u16string title_of(Calendar::Month month) {
  static const DisplayFormat format = compile_datetime_format(country_month_format()).value_or(DisplayFormat());
  return date_text(format, month / 1);
}

// In the user's language.
const std::u16string& today_word() {
  static const std::u16string word = country_today();
  return word;
}

std::u16string today_text(Day day) {
  return today_word() + u": " + date_text(compile_datetime_format(u"[SHORTDATE]").value_or(DisplayFormat()), day);
}

// A week belongs to the year that has its middle day; with Monday first, that is the international count.
int32_t week_number(Day first_of_week) {
  const Day middle = first_of_week + days(3);
  return int32_t((middle - Day(time::year_month_day(middle).year() / 1 / 1)).count() / 7 + 1);
}

}  // namespace

// ---- Measures

// Wide enough for bold digits.
Size Calendar::cell_size() const {
  const int32_t width = draw::measure(u"00", heavier(font(), 700)).width;
  return {width + std::max(width * 3 / 4, 8), draw::metrics(font()).height + 4};
}

// Of one month: the days with the weeks' numbers at the side, and two rows for the title and the names.
Size Calendar::sheet_size() const {
  const auto [width, height] = cell_size();
  const int32_t columns = style_.week_numbers ? 8 : 7;
  return {columns * width + 2 * beside_days, (weeks + 2) * height + title_extra + beside_days};
}

Size Calendar::natural_size() const {
  const Insets around = insets();
  const auto [width, height] = sheet_size();
  const int32_t today_height = style_.today_line ? cell_size().height : 0;
  return {width + around.left + around.right, height + today_height + around.top + around.bottom};
}

// Shows as many months as fit. If the caret was seen before, it still is.
void Calendar::restyled() {
  const auto [width, height] = sheet_size();
  const bool caret_shown = shown(false).contains(caret_);
  columns_ = std::clamp(client().width / width, 1, most_months);
  rows_ = std::clamp(today_line().y / height, 1, most_months / columns_);
  if (caret_shown) show(caret_);
  else show_from(first_);
}

// Of no height while it isn't shown.
Rect Calendar::today_line() const {
  const int32_t height = style_.today_line ? cell_size().height : 0;
  return client().cut_bottom(height);
}

Rect Calendar::Sheet::cell(int32_t column, int32_t row) const {
  // Where a column or row begins: the width is shared out to the pixel.
  const auto x = [&](int32_t c) { return grid.x + grid.width * (c + columns - 7) / columns; };
  const auto y = [&](int32_t r) { return grid.y + grid.height * r / (weeks + 1); };
  const Rect cell{x(column), y(row), x(column + 1) - x(column), y(row + 1) - y(row)};
  const bool fits = cell.right() <= whole.right() && cell.bottom() <= whole.bottom();
  return fits ? cell : Rect();
}

// A month begins with at least one day of the one before, so that a click can lead there.
Calendar::Sheet Calendar::sheet(int32_t index) const {
  Sheet s{.month = first_ + time::months(index), .columns = style_.week_numbers ? 8 : 7};
  const Day eve = Day(s.month / 1) - days(1);
  const time::weekday first_of_week(unsigned(style_.first_weekday + 1));
  s.start = eve - (time::weekday(eve) - first_of_week);

  // The part of the client area for this month, then the title and the grid in that.
  const int32_t width = client().width;
  const int32_t height = today_line().y;
  const int32_t column = index % columns_;
  const int32_t row = index / columns_;
  const int32_t x = width * column / columns_;
  const int32_t y = height * row / rows_;
  s.whole = {x, y, width * (column + 1) / columns_ - x, height * (row + 1) / rows_ - y};
  s.grid = s.whole;
  const Size text{draw::measure(u"00", heavier(font(), 700)).width + 3, draw::metrics(font()).height};
  s.title = s.grid.cut_top(std::clamp(s.whole.height / 5, text.height, cell_size().height + title_extra));
  s.grid = s.grid.inset(beside_days, 0);
  s.grid.cut_bottom(beside_days / 2);
  s.grid.width = std::max(s.grid.width, s.columns * text.width);
  s.grid.height = std::max(s.grid.height, (weeks + 1) * text.height);
  return s;
}

// At the outer ends of the first row of months.
Rect Calendar::arrow(bool back) const {
  const int32_t outermost = back ? 0 : columns_ - 1;
  Rect title = sheet(outermost).title.inset(beside_days, 2);
  return back ? title.cut_left(cell_size().width) : title.cut_right(cell_size().width);
}

// Days of other months are seen only before the first month and after the last.
template <class Visit>
void Calendar::each_day(int32_t index, const Visit& visit) const {
  const Sheet s = sheet(index);
  for (int32_t i = 0; i < 7 * weeks; ++i) {
    const Day day = s.start + days(i);
    const Month month = month_of(day);
    const Rect cell = s.cell(i % 7, i / 7 + 1);
    if (cell.empty()) continue;
    if (month < s.month && index != 0) continue;
    if (month > s.month && index != months() - 1) continue;
    visit(day, cell, month != s.month);
  }
}

// What can be pressed there.
Calendar::Spot Calendar::spot_at(Point p) const {
  if (arrow(true).contains(p)) return {Spot::back};
  if (arrow(false).contains(p)) return {Spot::on};
  if (today_line().contains(p)) {
    if (allowed().contains(today())) return {Spot::today};
    return {};
  }
  Spot found;
  for (int32_t index = 0; index < months(); ++index)
    each_day(index, [&](Day day, Rect cell, bool) {
      if (cell.contains(p) && allowed().contains(day)) found = {Spot::day, day};
    });
  return found;
}

// ---- The look

// The number on its plate, with a ring around today's.
void Calendar::paint_day(Canvas& canvas, Day day, Rect cell, bool trailing) const {
  const Rect plate{cell.x, cell.y, cell.width - 1, cell.height - 1};
  unsigned state = look::normal;
  if (selection().contains(day)) state |= look::on;
  if (!enabled()) state |= look::disabled;
  if (day == caret_ && focused()) state |= look::focused;
  if (hot_ == Spot{Spot::day, day}) state |= look::hot;

  Color usual = look::readable(text_color(), colors_.month_back);
  if (trailing) usual = colors_.trailing;
  if (!allowed().contains(day)) usual = colors_.trailing.faded(.45);
  const Color ink = look::row(canvas, plate, state, colors_.month_back, usual, 3);
  const Color ring = enabled() ? look::accent : look::grey_text;
  if (style_.today_ring && day == today()) canvas.ring(plate, ring, 3);
  const int32_t number = int32_t(unsigned(time::year_month_day(day).day()));
  const Font letters = bold(day) ? heavier(font(), 700) : font();
  canvas.label(digits(number), plate, letters, ink, centered);
}

// A month has its title, the names of the days, the weeks' numbers, and the days.
void Calendar::paint_sheet(Canvas& canvas, int32_t index) const {
  const Sheet s = sheet(index);
  const unsigned state = enabled() ? look::normal : look::disabled;
  const Color text = look::readable(text_color(), colors_.month_back);
  const Color faint = look::ink_for(state, mix(text, colors_.month_back, .4));
  canvas.fill(s.whole.inset(1), colors_.month_back);
  canvas.fill(s.title.inset(1), colors_.title_back);
  canvas.label(title_of(s.month), s.title, heavier(font(), 500), look::ink_for(state, colors_.title), centered);
  for (int32_t column = 0; column < 7; ++column) {
    const time::weekday weekday(s.start + days(column));
    const std::u16string& name = display_settings().shortest_days[weekday.c_encoding()];
    canvas.label(name, s.cell(column, 0), font(), faint, centered);
  }
  const int32_t numbered = style_.week_numbers ? weeks : 0;
  for (int32_t week = 0; week < numbered; ++week) {
    const Day first = s.start + days(7 * week);
    const bool ends_before = index > 0 && month_of(first + days(6)) < s.month;
    const bool begins_after = index < months() - 1 && month_of(first) > s.month;
    Rect cell = s.cell(-1, week + 1);
    if (cell.empty()) break;
    canvas.fill(cell.cut_right(3).cut_left(1), look::branch_line);
    if (ends_before || begins_after) continue;  // the month beside it has that week
    canvas.label(digits(week_number(first)), cell.cut_top(cell.height - 1), font(), faint, centered);
  }
  each_day(index, [&](Day day, Rect cell, bool trailing) { paint_day(canvas, day, cell, trailing); });
}

// The months, the two arrows, and the line with today's date.
void Calendar::paint(Canvas& canvas) {
  for (int32_t index = 0; index < months(); ++index) paint_sheet(canvas, index);
  const auto paint_arrow = [&](Spot::Kind kind, look::Direction way, Day farthest) {
    const Rect place = arrow(kind == Spot::back);
    const bool possible = usable() && !shown(false).contains(farthest);
    if (possible && hot_.kind == kind) {
      const double strength = pressed_ == kind ? .2 : .1;
      canvas.rounded(place, colors_.title.faded(strength), 3);
    }
    look::chevron(canvas, place, way, colors_.title.faded(possible ? .7 : .25));
  };
  paint_arrow(Spot::back, look::Direction::left, allowed().first);
  paint_arrow(Spot::on, look::Direction::right, allowed().last);
  if (!style_.today_line) return;
  Font link = font();
  if (hot_.kind == Spot::today) link.underline = true;
  const Color ink = enabled() ? look::link_on(back_color()) : Color(look::grey_text);
  canvas.label(today_text(today()), today_line(), link, ink, centered);
}

// ---- For screen readers. A day has the same part in every month that shows it.

static constexpr int32_t day_parts = 60'000;

static uint16_t part_of(Day day) {
  const int32_t number = int32_t(day.time_since_epoch().count() % day_parts);
  return uint16_t(first_day_part + (number + day_parts) % day_parts);
}

void Calendar::describe(Accessible& self) const {
  self.role = "panel";  // readers that come into one say its name, but not that of a calendar
  self.value = title_of(first_);
  self.parts = {{.role = "push button", .name = u"Previous month", .bounds = arrow(true), .part = back_part},
                {.role = "push button", .name = u"Next month", .bounds = arrow(false), .part = on_part}};
  if (style_.today_line)
    self.parts.push_back({.role = "push button", .name = today_word(), .bounds = today_line(), .part = today_part});
  for (int32_t index = 0; index < months(); ++index)
    each_day(index, [&](Day day, Rect cell, bool) {
      const int32_t number = int32_t(unsigned(time::year_month_day(day).day()));
      self.parts.push_back({.role = "table cell",
                            .name = digits(number) + u" " + title_of(month_of(day)),
                            .selected = selection().contains(day),
                            .focused = day == caret_ && focused(),
                            .disabled = !allowed().contains(day),
                            .bounds = cell,
                            .part = part_of(day)});
    });
}

void Calendar::on_invoke(uint16_t part) {
  // The part counts days, so its distance from the first that is shown tells which day it is.
  const Day start = sheet(0).start;
  const int32_t distance = (part - part_of(start) + day_parts) % day_parts;
  const Day day = part == today_part ? today() : start + days(distance);
  focus();
  if (part == back_part) return turn(-1);
  if (part == on_part) return turn(1);
  if (part && allowed().contains(day)) choose(day, false);
}

}  // namespace kx::ui
