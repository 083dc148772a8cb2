// The class monthcalendar. Its functions answer 0 for success. For a null argument they answer a negative number, where
// functions of other controls answer null.
#include "features/windows/method.h"
#include "platform/format/country.h"
#include "platform/toolkit/calendar/calendar.h"
#include "runtime/classes/declare.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/monthcalendar.h"

namespace kx {
namespace {

namespace f = ids::monthcalendar;  // the fields
using ui::Calendar;

// The script's event for a press runs before the press can begin a drag.
class CalendarRecord final : public CtlData {
  int32_t procedure(const Message& m) override {
    if (m.message != WM_LBUTTONDOWN && m.message != WM_LBUTTONDBLCLK) return CtlData::procedure(m);
    widget->focus();
    if (const int32_t answer = dispatch(m)) return answer;  // the script has handled the press, so no drag begins
    return live && FN_ControlPreProcessMessage(*this, m);
  }
};

// ---- Fields

// A text can't be transparent. If its colour is, the text gets the usual colour.
void set_colors(CtlData& control, const Field&) {
  const auto ink = [&](uint16_t field) {
    const ui::Color color = control.color(field);
    return color.alpha ? color : ui::look::ink;
  };
  control.as<Calendar>().set_colors({.title = ink(f::titletextcolor),
                                     .title_back = control.color(f::titlebackcolor),
                                     .month_back = control.color(f::monthbackcolor),
                                     .trailing = ink(f::trailingtextcolor)});
}

// A week begins as in the user's country, unless a class of the application has declared the field with a value.
void take_first_weekday(CtlData& control, const Field&) {
  const std::vector<FieldInfo> all = fields_with_slots(control.runtime, ob_get_obinst_class_hndl(control.obj()));
  const auto field = std::ranges::find(all, f::firstdayofweek, &FieldInfo::slot);
  if (field == all.end()) return;
  // `entry` is the declaration of the field, and `value` the last declaration that gave it a first value.
  const bool was_declared_again = field->value != field->entry;
  if (was_declared_again) return;
  if (control.number(f::firstdayofweek) == 0) control.store_number(f::firstdayofweek, country_first_weekday());
}

void set_style(CtlData& control, const Field&) {
  control.as<Calendar>().set_style({.first_weekday = control.number(f::firstdayofweek),
                                    .most_days = control.number(f::maxselectcount),
                                    .scroll_rate = control.number(f::scrollrate),
                                    .today_line = control.flag(f::todaysection),
                                    .today_ring = control.flag(f::todaycircle),
                                    .week_numbers = control.flag(f::weeknumbers)});
}

void fit_size(CtlData& control, const Field&) {
  if (!control.flag(f::autosize)) return;
  const auto [width, height] = control.as<Calendar>().natural_size();
  control.set_bounds({control.bounds().x, control.bounds().y, width, height});
}

constexpr Field fields[] = {
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {set_accelerator, {f::accelerator}},
    {set_colors, {f::titletextcolor, f::titlebackcolor, f::monthbackcolor, f::trailingtextcolor}},
    {take_first_weekday, {f::firstdayofweek}, Field::at_creation},
    {set_style, {f::firstdayofweek, f::maxselectcount, f::scrollrate, f::todaysection, f::todaycircle, f::weeknumbers}},
    {fit_size, font_fields(f::textsize), Field::when_assigned},
    {fit_size, {f::autosize, f::todaysection, f::weeknumbers, f::border, f::borderstyle}},
};

enum DragCode : int32_t { drop = 90, enter, leave, within };

constexpr NoticeRow notices[] = {{Calendar::changed, kxm_mcdatechanged},
                                 {drop, kxm_dragdrop},
                                 {enter, kxm_dragenter},
                                 {leave, kxm_dragleave},
                                 {within, kxm_dragwithin}};

// Messages of scripts set a part of the calendar, and answer what it was before.
template <int32_t Calendar::Style::*member, bool in_lparam = false>
int32_t set_number(CtlData& control, const Message& m) {
  Calendar::Style style = control.as<Calendar>().style();
  const int32_t before = style.*member;
  style.*member = in_lparam ? m.lparam : int32_t(m.wparam);
  control.as<Calendar>().set_style(style);
  return before;
}

int32_t set_color(CtlData& control, const Message& m) {
  Calendar& calendar = control.as<Calendar>();
  Calendar::Colors colors = calendar.colors();
  ui::Color back = calendar.back_color();
  ui::Color text = calendar.text_color();
  ui::Color* const parts[] = {&back, &text, &colors.title_back, &colors.title, &colors.month_back, &colors.trailing};
  if (m.wparam >= std::size(parts)) return -1;
  const ui::Color before = std::exchange(*parts[m.wparam], ui::Color::from_number(uint32_t(m.lparam)));
  calendar.set_back_color(back);
  calendar.set_text_color(text);
  calendar.set_colors(colors);
  return int32_t(before.number());
}

constexpr MessageRow messages[] = {{0x1004, set_number<&Calendar::Style::most_days>},
                                   {0x100A, set_color, /*colors=*/true},
                                   {0x100F, set_number<&Calendar::Style::first_weekday, /*in_lparam=*/true>},
                                   {0x1014, set_number<&Calendar::Style::scroll_rate>}};

// ---- Functions

// In a DateTime, years count from 1900 and months from 0.
Calendar::Day day_of(const DateTime& value) {
  const DateTime date = datetime_normal(value);
  return std::chrono::year(date.year + 1900) / (date.month + 1) / date.day;
}

// A DateTime can't be later than the year 9999, so the day is cut to that.
DateTime date_of(Calendar::Day day) {
  using std::chrono::year;
  const std::chrono::year_month_day date(std::clamp<Calendar::Day>(day, year(1) / 1 / 1, year(9999) / 12 / 31));
  DateTime value;
  datetime_set(value, int(date.year()), int(unsigned(date.month())), int(unsigned(date.day())));
  return value;
}

enum Failure { refused = -1, null_argument = -2, not_shown = -3 };

// A call of one of the class's functions: its arguments, the calendar and the answer.
class Call : public Arguments {
 public:
  Call(ObThis* s, uint32_t count) : Arguments(s, count), s_(s) {
    if (const Ref<CtlData> record = FN_GetObjectWindowRecord(ot_get_curr_obinst_expr(s)))
      calendar = std::dynamic_pointer_cast<Calendar>(record->widget);
  }
  Ref<Calendar> calendar;  // null unless it is shown

  Calendar::Day day() { return day_of(date()); }
  Calendar::Days ordered_days() {
    const Calendar::Day one = day();
    const Calendar::Day other = day();
    return {std::min(one, other), std::max(one, other)};
  }
  // Puts the date into the variable that is the next argument.
  void give(const DateTime& value) {
    if (RefPackage* variable = place()) ot_assign_ref_date(s_, variable, value);
  }
  int32_t result(int32_t code) {
    if (calendar) calendar->update();  // people see the change at once, even if the script goes on for long
    ot_set_return_val(s_, node_integer(int16_t(code)));
    return 1;
  }

  // For functions that have one code for a null argument, and another one for a calendar that isn't shown.
  int32_t fail() { return result(calendar ? null_argument : not_shown); }

 private:
  ObThis* const s_;
};

}  // namespace

extern const ControlClass month_calendar{.make = make_control<Calendar, CalendarRecord>,
                                         .base = &drag_object,
                                         .fields = fields,
                                         .notices = notices,
                                         .messages = messages,
                                         .drag = {drop, enter, leave, within}};

int32_t fnMCClearBoldDates(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (call.calendar) call.calendar->clear_bold();
  return call.result(call.calendar ? 0 : refused);
}

int32_t fnMCSetBoldDate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Day day = call.day();
  const bool has_day = !call.null;  // the other arguments may be null
  const bool on = call.boolean();
  uint16_t repeat = 0;
  if (call.more()) repeat = call.choice();
  if (!call.calendar || !has_day) return call.result(refused);
  const bool has_repeat = repeat <= ids::monthcalrepeat::yearly;
  call.calendar->set_bold(day, on, Calendar::Repeat(has_repeat ? repeat : 0));
  return call.result(0);
}

// Answers how many months can be seen. With whole weeks, parts of the months before and after count, too.
int32_t fnMCGetDisplayRange(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const start = call.place();
  RefPackage* const end = call.place();
  const bool whole_weeks = !call.more() || call.choice() != ids::monthcaldisplay::wholemonths;
  if (!call.calendar || !start || !end) return call.result(refused);
  const Calendar::Days days = whole_weeks ? call.calendar->shown_weeks() : call.calendar->shown();
  ot_assign_ref_date(s, start, date_of(days.first));
  ot_assign_ref_date(s, end, date_of(days.last));
  return call.result(call.calendar->months() + (whole_weeks ? 2 : 0));
}

// Answers 0, -1 when there are no limits, or -2 when no calendar is shown.
int32_t fnMCGetDateLimits(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const std::optional<Calendar::Days> limits = call.calendar->limits();
  call.give(limits ? date_of(limits->first) : DateTime());
  call.give(limits ? date_of(limits->last) : DateTime());
  return call.result(limits ? 0 : -1);
}

// Gives the first selected day. Answers 0, -1 when several days are selected, or -2 when no calendar is shown.
int32_t fnMCGetSelectedDate(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const auto [first, last] = call.calendar->selection();
  call.give(date_of(first));
  return call.result(first == last ? 0 : -1);
}

// Answers 0, -1 when only one day is selected, or -2 when no calendar is shown.
int32_t fnMCGetSelectedRange(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const auto [first, last] = call.calendar->selection();
  call.give(date_of(first));
  call.give(date_of(last));
  return call.result(first == last ? -1 : 0);
}

// Answers a date, which is null when no calendar is shown.
int32_t fnMCGetToday(ObThis* s, uint32_t count) {
  Call call(s, count);
  call.null = !call.calendar;
  return call.answer_date(call.calendar ? date_of(call.calendar->today()) : DateTime(), type_date);
}

int32_t fnMCSetToday(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Day day = call.day();
  if (!call.calendar || call.null) return call.result(refused);
  call.calendar->set_today(day);
  return call.result(0);
}

int32_t fnMCSetDateLimits(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Days days = call.ordered_days();
  if (!call.calendar || call.null) return call.fail();
  call.calendar->set_limits(days);
  return call.result(0);
}

int32_t fnMCSetSelectedDate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Day day = call.day();
  if (!call.calendar || call.null) return call.fail();
  const bool selected = call.calendar->select({day, day});
  return call.result(selected ? 0 : refused);
}

int32_t fnMCSetSelectedRange(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Days days = call.ordered_days();
  if (!call.calendar || call.null) return call.fail();
  const bool selected = call.calendar->select(days);
  return call.result(selected ? 0 : refused);
}

}  // namespace kx
