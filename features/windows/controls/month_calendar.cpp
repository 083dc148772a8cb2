// The class monthcalendar. Unlike those of other controls, its functions answer 0 for success, and never null.
#include "features/windows/method.h"
#include "platform/format/country.h"
#include "platform/toolkit/calendar/calendar.h"
#include "runtime/classes/declare.h"
#include "runtime/typedef/ids/enums.h"
#include "runtime/typedef/ids/monthcalendar.h"

namespace kx {
namespace {

namespace f = ids::monthcalendar;
using ui::Calendar;

// A script hears of a press before a drag begins with it.
class CalendarRecord final : public CtlData {
  int32_t procedure(const Message& m) override {
    if (m.message != WM_LBUTTONDOWN && m.message != WM_LBUTTONDBLCLK) return CtlData::procedure(m);
    widget->focus();
    if (const int32_t answer = dispatch(m)) return answer;
    return live && FN_ControlPreProcessMessage(*this, m);
  }
};

// ---- Fields

// A text can't be transparent; it then has the usual colour.
void set_colors(CtlData& c, const Field&) {
  const auto ink = [&](uint16_t field) {
    const ui::Color color = c.color(field);
    return color.alpha ? color : ui::look::ink;
  };
  c.as<Calendar>().set_colors({.title = ink(f::titletextcolor),
                               .title_back = c.color(f::titlebackcolor),
                               .month_back = c.color(f::monthbackcolor),
                               .trailing = ink(f::trailingtextcolor)});
}

// A week begins as in the user's country, unless the class says otherwise.
void take_first_weekday(CtlData& c, const Field&) {
  const std::vector<FieldInfo> all = ob_get_type_field_info(c.runtime, ob_get_obinst_class_hndl(c.obj()), true);
  const auto field = std::ranges::find(all, f::firstdayofweek, &FieldInfo::slot);
  if (field == all.end() || field->value != field->entry) return;
  if (c.number(f::firstdayofweek) == 0) c.store_number(f::firstdayofweek, country_first_weekday());
}

void set_style(CtlData& c, const Field&) {
  c.as<Calendar>().set_style({.first_weekday = c.number(f::firstdayofweek),
                              .most_days = c.number(f::maxselectcount),
                              .scroll_rate = c.number(f::scrollrate),
                              .today_line = c.flag(f::todaysection),
                              .today_ring = c.flag(f::todaycircle),
                              .week_numbers = c.flag(f::weeknumbers)});
}

void FN_MonthCalAutoSize(CtlData& c, const Field&) {
  if (!c.flag(f::autosize)) return;
  const auto [width, height] = c.as<Calendar>().natural_size();
  c.set_bounds({c.bounds().x, c.bounds().y, width, height});
}

constexpr Field fields[] = {
    {FN_FieldSetEnabled, {f::enabled}},
    {FN_FieldSetFont, font_fields(f::textsize)},
    {FN_FieldSetPointer, {f::pointer}},
    {FN_FieldSetTextColor, {f::textcolor}},
    {FN_FieldSetBackColor, {f::backcolor}},
    {FN_FieldSetBorder, {f::border, f::borderstyle}},
    {FN_FieldSetAccelerator, {f::accelerator}},
    {set_colors, {f::titletextcolor, f::titlebackcolor, f::monthbackcolor, f::trailingtextcolor}},
    {take_first_weekday, {f::firstdayofweek}, Field::at_creation},
    {set_style, {f::firstdayofweek, f::maxselectcount, f::scrollrate, f::todaysection, f::todaycircle, f::weeknumbers}},
    {FN_MonthCalAutoSize, font_fields(f::textsize), Field::when_assigned},
    {FN_MonthCalAutoSize, {f::autosize, f::todaysection, f::weeknumbers, f::border, f::borderstyle}},
};

constexpr Notification notifications[] = {{Calendar::changed, kxm_mcdatechanged},
                                          {90, kxm_dragdrop},
                                          {91, kxm_dragenter},
                                          {92, kxm_dragleave},
                                          {93, kxm_dragwithin}};

// Messages that set a part of the calendar answer what it was before.
template <int32_t Calendar::Style::*member, bool in_lparam = false>
int32_t set_number(CtlData& c, const Message& m) {
  Calendar::Style style = c.as<Calendar>().style();
  const int32_t before = style.*member;
  style.*member = in_lparam ? m.lparam : int32_t(m.wparam);
  c.as<Calendar>().set_style(style);
  return before;
}

// wparam says which colour: the numbers are the places in `parts`.
int32_t FN_MonthCalSetColor(CtlData& c, const Message& m) {
  Calendar& calendar = c.as<Calendar>();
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

constexpr Command commands[] = {{0x1004, set_number<&Calendar::Style::most_days>},
                                {0x100A, FN_MonthCalSetColor, true},
                                {0x100F, set_number<&Calendar::Style::first_weekday, true>},
                                {0x1014, set_number<&Calendar::Style::scroll_rate>}};

// ---- Functions

Calendar::Day day_of(const DateTime& value) {
  const DateTime date = datetime_normal(value);
  return std::chrono::year(date.year + 1900) / (date.month + 1) / date.day;
}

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
    if (calendar) calendar->update();
    ot_set_return_val(s_, node_integer(int16_t(code)));
    return 1;
  }

  // For the functions that tell the two reasons apart why they can do nothing.
  int32_t fail() { return result(calendar ? null_argument : not_shown); }

 private:
  ObThis* const s_;
};

}  // namespace

extern const ControlClass month_calendar{.make = make_control<Calendar, CalendarRecord>,
                                         .base = &drag_object,
                                         .fields = fields,
                                         .notifications = notifications,
                                         .commands = commands,
                                         .drag = {90, 91, 92, 93}};

int32_t fnMCClearBoldDates(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (call.calendar) call.calendar->clear_bold();
  return call.result(call.calendar ? 0 : -1);
}

int32_t fnMCSetBoldDate(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Day day = call.day();
  const bool known = !call.null;
  const bool on = call.boolean();
  uint16_t repeat = 0;
  if (call.more()) repeat = call.choice();
  if (!call.calendar || !known) return call.result(-1);
  const bool has_repeat = repeat <= ids::monthcalrepeat::yearly;
  call.calendar->set_bold(day, on, Calendar::Repeat(has_repeat ? repeat : 0));
  return call.result(0);
}

// Answers how many months can be seen. Whole weeks also take in parts of the months before and after.
int32_t fnMCGetDisplayRange(ObThis* s, uint32_t count) {
  Call call(s, count);
  RefPackage* const start = call.place();
  RefPackage* const end = call.place();
  const bool whole_weeks = !call.more() || call.choice() != ids::monthcaldisplay::wholemonths;
  if (!call.calendar) return call.result(-1);
  if (!start || !end) return call.result(-1);
  const Calendar::Days days = call.calendar->shown(whole_weeks);
  ot_assign_ref_date(s, start, date_of(days.first));
  ot_assign_ref_date(s, end, date_of(days.last));
  return call.result(call.calendar->months() + (whole_weeks ? 2 : 0));
}

// 0; -1: there are no limits; -2: no calendar is shown.
int32_t fnMCGetDateLimits(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const std::optional<Calendar::Days> limits = call.calendar->limits();
  call.give(limits ? date_of(limits->first) : DateTime());
  call.give(limits ? date_of(limits->last) : DateTime());
  return call.result(limits ? 0 : -1);
}

// 0; -1: several days are selected, of which this is the first.
int32_t fnMCGetSelectedDate(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const auto [first, last] = call.calendar->selection();
  call.give(date_of(first));
  return call.result(first == last ? 0 : -1);
}

// 0; -1: only one day is selected.
int32_t fnMCGetSelectedRange(ObThis* s, uint32_t count) {
  Call call(s, count);
  if (!call.calendar) return call.result(-2);
  const auto [first, last] = call.calendar->selection();
  call.give(date_of(first));
  call.give(date_of(last));
  return call.result(first == last ? -1 : 0);
}

int32_t fnMCGetToday(ObThis* s, uint32_t count) {
  Call call(s, count);
  call.null = !call.calendar;
  return call.answer_date(call.calendar ? date_of(call.calendar->today()) : DateTime(), type_date);
}

int32_t fnMCSetToday(ObThis* s, uint32_t count) {
  Call call(s, count);
  const Calendar::Day day = call.day();
  if (!call.calendar || call.null) return call.result(-1);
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
