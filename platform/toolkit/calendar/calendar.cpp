// Which days of a calendar are selected, shown and bold, and how a person selects days.
#include "platform/toolkit/calendar/calendar.h"

#include "platform/date/date.h"

namespace kx::ui {
namespace {

namespace time = std::chrono;  // where `month / 1` is the first day of a month, and `month / time::last` the last one
using Day = Calendar::Day;
using time::days;

// In milliseconds: the time until an arrow that is held turns the months again, and the time between all further turns.
constexpr uint32_t first_turn = 400;
constexpr uint32_t next_turns = 150;
constexpr uint32_t turning_timer = 1;
constexpr uint32_t day_timer = 2;  // see watch_day

constexpr int32_t all_months = 120'000;  // the months of 10,000 years

// The day of the same number, `months` later; or the last day of that month if it is too short.
Day moved(Day day, int32_t months) {
  const time::year_month_day date = time::year_month_day(day) + time::months(months);
  if (date.ok()) return Day(date);
  return Day(date.year() / date.month() / time::last);
}

}  // namespace

Calendar::Calendar() {
  caret_ = today();
  anchor_ = caret_;
  first_ = month_of(caret_);
  takes_focus = true;
  set_back_color(look::window);
}

Calendar::Month Calendar::month_of(Day day) {
  const time::year_month_day date(day);
  return date.year() / date.month();
}

Day Calendar::today() const {
  if (today_) return *today_;
  const DateTime now = datetime_now();
  return time::year(now.year + 1900) / (now.month + 1) / now.day;  // DateTime counts from 1900, and months from 0
}

// The selection is cut if it has more days than may be selected now.
void Calendar::set_style(const Style& style) {
  style_ = style;
  style_.first_weekday = std::clamp(style.first_weekday, 0, 6);
  style_.most_days = std::clamp(style.most_days, 1, 360);
  style_.scroll_rate = std::clamp(style.scroll_rate, 0, all_months);
  const days reach(style_.most_days - 1);
  caret_ = std::clamp(caret_, anchor_ - reach, anchor_ + reach);
  restyled();
}

// ---- Bold days

void Calendar::set_bold(Day day, bool on, Repeat repeat) {
  invalidate();
  if (repeat == Repeat::once) {
    if (on) bold_once_.insert(day);
    else bold_once_.erase(day);
    return;
  }
  const time::year_month_day date(day);
  const uint32_t bit = 1u << (unsigned(date.day()) - 1);
  for (unsigned month = 1; month <= 12; ++month) {
    if (repeat == Repeat::yearly && month != unsigned(date.month())) continue;
    if (on) bold_yearly_[month - 1] |= bit;
    else bold_yearly_[month - 1] &= ~bit;
  }
}

void Calendar::clear_bold() {
  bold_yearly_ = {};
  bold_once_.clear();
  invalidate();
}

bool Calendar::bold(Day day) const {
  const time::year_month_day date(day);
  const bool repeated = bold_yearly_[unsigned(date.month()) - 1] >> (unsigned(date.day()) - 1) & 1;
  return repeated || bold_once_.contains(day);
}

// ---- What is shown

// Without limits, these are the days of all years that a date can have.
Calendar::Days Calendar::allowed() const {
  return limits_.value_or(Days{time::year(1) / 1 / 1, time::year(9999) / 12 / 31});
}

Calendar::Days Calendar::shown() const { return {first_ / 1, (first_ + time::months(months() - 1)) / time::last}; }
Calendar::Days Calendar::shown_weeks() const {
  return {sheet(0).start, sheet(months() - 1).start + days(7 * weeks - 1)};
}

// Shows `month` and the months after it, but none outside the months that are allowed.
void Calendar::show_from(Month month) {
  const Month latest = month_of(allowed().last) - time::months(months() - 1);
  first_ = std::max(std::min(month, latest), month_of(allowed().first));
  invalidate();
}

void Calendar::show(Day day) {
  const Month month = month_of(day);
  show_from(std::clamp(first_, month - time::months(months() - 1), month));
}

// However fast the mouse wheel turns, the calendar turns by two pages at most.
void Calendar::turn(int32_t pages) {
  const int32_t page = style_.scroll_rate ? style_.scroll_rate : months();
  const int32_t way = std::clamp(pages, -2, 2) * page;  // in months
  show_from(first_ + time::months(std::clamp(way, -all_months, all_months)));
}

// ---- Selecting

bool Calendar::select(Days wanted) {
  if (wanted.last - wanted.first >= days(style_.most_days)) return false;
  if (!allowed().contains(wanted.first) || !allowed().contains(wanted.last)) return false;
  anchor_ = wanted.first;
  caret_ = wanted.last;
  show(caret_);
  show(anchor_);  // if there is no room for both days, the first day is shown
  return true;
}

void Calendar::set_limits(Days limits) {
  limits_ = limits;
  for (Day* day : {&anchor_, &caret_}) *day = std::clamp(*day, limits.first, limits.last);
  show_from(first_);
}

// With `extend`, selects all days from the anchor to that day.
void Calendar::choose(Day day, bool extend, bool scroll) {
  const Days before = selection();
  const days reach(style_.most_days - 1);
  day = std::clamp(day, allowed().first, allowed().last);
  if (!extend || style_.most_days == 1) anchor_ = day;
  caret_ = std::clamp(day, anchor_ - reach, anchor_ + reach);
  if (scroll) show(caret_);
  invalidate();
  Notice notice;
  notice.code = changed;
  if (selection() != before) notify(notice);
}

// ---- Input

bool Calendar::on_key(Key key) {
  if (key.with.alt) return false;
  const int32_t page = key.with.control ? 12 : 1;  // months
  Day to = caret_;
  switch (key.code) {
    case key_left: to -= days(1); break;
    case key_right: to += days(1); break;
    case key_up: to -= days(7); break;
    case key_down: to += days(7); break;
    case key_page_up: to = moved(to, -page); break;
    case key_page_down: to = moved(to, page); break;
    case key_home:
      if (key.with.control) to = shown().first;
      else to = month_of(to) / 1;
      break;
    case key_end:
      if (key.with.control) to = shown().last;
      else to = month_of(to) / time::last;
      break;
    default: return false;
  }
  choose(to, key.with.shift);
  return true;
}

bool Calendar::follows_finger(Point at) const {
  const Spot::Kind kind = spot_at(at).kind;
  return kind == Spot::back || kind == Spot::next;
}

// The months stay while the button is held, or other days would come under the pointer.
void Calendar::on_mouse(const Mouse& mouse) {
  const Spot spot = mouse.action == Mouse::leave ? Spot() : spot_at(mouse.at);
  if (spot != hot_) {
    hot_ = spot;
    invalidate();
  }
  if (mouse.presses() && spot.kind != Spot::nothing) {
    pressed_ = spot.kind;
    if (!has_mouse()) capture_mouse();
    if (spot.kind == Spot::day) return choose(spot.date, mouse.with.shift, /*scroll=*/false);
    if (spot.kind == Spot::today) return choose(today(), /*extend=*/false);
    turn(spot.kind == Spot::back ? -1 : 1);
    start_timer(turning_timer, first_turn);
  } else if (mouse.action == Mouse::move && mouse.button == Mouse::left) {
    if (pressed_ == Spot::day && spot.kind == Spot::day) choose(spot.date, /*extend=*/true, /*scroll=*/false);
  } else if (mouse.lets_go()) {
    stop_timer(turning_timer);
    const bool selected_days = pressed_ == Spot::day;
    pressed_ = Spot::nothing;
    if (selected_days) show(caret_);
    release_mouse();
    invalidate();
  }
}

// Has the calendar painted anew when another day begins. It looks each minute, since the clock may be set, and the
// machine may sleep.
void Calendar::watch_day() {
  const DateTime now = datetime_now();
  const int32_t seconds_left = 86'400 - ((now.hour * 60 + now.minute) * 60 + now.second);
  painted_today_ = today();
  start_timer(day_timer, uint32_t(std::clamp(seconds_left, 1, 60)) * 1000);
}

void Calendar::on_timer(uint32_t id) {
  if (id == day_timer) {
    if (!showing()) return stop_timer(id);  // painting starts it again
    if (today() != painted_today_) invalidate();
    return watch_day();
  }
  start_timer(turning_timer, next_turns);
  if (hot_.kind == pressed_) turn(pressed_ == Spot::back ? -1 : 1);
}

bool Calendar::on_wheel(Axis, const Mouse& mouse) {
  turn(-mouse.notches);  // notches count upwards
  return true;
}

}  // namespace kx::ui
