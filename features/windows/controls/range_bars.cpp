// The classes of scroll bars, track bars and progress bars. The vertical ones have the fields of the horizontal ones.
#include "features/windows/method.h"
#include "platform/toolkit/controls/progress_bar.h"
#include "platform/toolkit/controls/scroll_bar.h"
#include "platform/toolkit/controls/track_bar.h"
#include "runtime/typedef/ids/hprogressbar.h"
#include "runtime/typedef/ids/hscrollbar.h"
#include "runtime/typedef/ids/htrackbar.h"

namespace kx {
namespace {

using ui::Axis, ui::ProgressBar, ui::ScrollBar, ui::ScrollCode, ui::TrackBar;

template <class Bar, Axis axis>
Ref<CtlData> make_bar() {
  auto record = std::make_shared<CtlData>();
  record->widget = std::make_shared<Bar>(axis);
  return record;
}

// At creation, two zeros leave the bar its own range.
bool has_range(const CtlData& c, const Field& row) { return c.assigned || c.flag(row.ids[0]) || c.flag(row.ids[1]); }

// ---- What scroll bars and track bars tell

enum Code : int32_t { got_focus = 19, lost_focus, drop, enter, leave, within };

EventArguments thumb_position(CtlData&, const ui::Notice& notice) { return {node_integer(int16_t(notice.item))}; }

// `store` copies the position into the class's field.
template <void (*store)(CtlData&, const ui::Notice&)>
constexpr Notification notifications[] = {
    {int(ScrollCode::line_back), kxm_sbnlineup, nullptr, store},
    {int(ScrollCode::line_on), kxm_sbnlinedown, nullptr, store},
    {int(ScrollCode::page_back), kxm_sbnpageup, nullptr, store},
    {int(ScrollCode::page_on), kxm_sbnpagedown, nullptr, store},
    {int(ScrollCode::thumb_placed), kxm_sbnthumbposition, thumb_position, store},
    {int(ScrollCode::thumb_moved), kxm_sbnthumbtrack, thumb_position, store},
    {int(ScrollCode::first), kxm_sbntop, nullptr, store},
    {int(ScrollCode::last), kxm_sbnbottom, nullptr, store},
    {int(ScrollCode::end), kxm_sbnendscroll},
    {got_focus, kxm_sbnsetfocus},
    {lost_focus, kxm_sbnkillfocus},
    {drop, kxm_sbndragdrop},
    {enter, kxm_sbndragenter},
    {leave, kxm_sbndragleave},
    {within, kxm_sbndragwithin},
};

bool is_of_thumb(const ui::Notice& notice) {
  return notice.code == int(ScrollCode::thumb_placed) || notice.code == int(ScrollCode::thumb_moved);
}

// ---- Scroll bars

namespace s = ids::hscrollbar;

void FN_FieldSetScrollRange(CtlData& c, const Field&) {
  c.as<ScrollBar>().set_range(c.number(s::minposition), c.number(s::maxposition));
}

void set_standard_thickness(CtlData& c, const Field&) {
  if (!c.flag(s::stdheight)) return;
  ui::Rect r = c.bounds();
  if (c.as<ScrollBar>().axis() == Axis::horizontal) r.height = ui::Scroller::thickness;
  else r.width = ui::Scroller::thickness;
  c.set_bounds(r);
}

// Arrows and pages are the script's to carry out.
void store_scroll_position(CtlData& c, const ui::Notice& notice) {
  if (is_of_thumb(notice)) c.store_number(s::position, notice.item);
  if (notice.code == int(ScrollCode::thumb_placed)) c.as<ScrollBar>().set_position(notice.item);
}

constexpr Field scroll_fields[] = {
    {FN_FieldSetPointer, {s::pointer}},
    {set_standard_thickness, {s::stdheight}},
    {FN_FieldSetScrollRange, {s::minposition, s::maxposition}},
    {set<&ScrollBar::set_position>, {s::position}},
};

const ControlClass scroll_bar{.base = &drag_object,
                              .fields = scroll_fields,
                              .notifications = notifications<store_scroll_position>,
                              .focus = {got_focus, lost_focus},
                              .drag = {drop, enter, leave, within}};

// ---- Track bars

namespace t = ids::htrackbar;

void FN_FieldSetTrackRange(CtlData& c, const Field& row) {
  if (has_range(c, row)) c.as<TrackBar>().set_range(c.number(t::minposition), c.number(t::maxposition));
}

void set_tick_marks(CtlData& c, const Field&) {
  c.as<TrackBar>().set_ticks(TrackBar::Ticks(c.choice(t::tickmarks, int32_t(TrackBar::Ticks::none))));
}

void store_track_position(CtlData& c, const ui::Notice& notice) {
  c.store_number(t::position, is_of_thumb(notice) ? notice.item : c.as<TrackBar>().position());
}

constexpr Field track_fields[] = {
    {FN_FieldSetPointer, {t::pointer}},
    {FN_FieldSetTrackRange, {t::minposition, t::maxposition}},
    {set<&TrackBar::set_position>, {t::position}},
    {set<&TrackBar::set_tick_step>, {t::tickfrequency}},
    {set<&TrackBar::set_page_step>, {t::pagesize}},
    {set<&TrackBar::set_line_step>, {t::linesize}},
    {set<&TrackBar::set_thumb_size>, {t::slidersize}},
    {set<&TrackBar::set_thumb_shown>, {t::slider}},
    {set_tick_marks, {t::tickmarks}},
};

// Messages of scripts to track bars carry one number, or two in the halves of lparam.
template <void (TrackBar::*setter)(int32_t), bool in_wparam = false>
int32_t set_number(CtlData& c, const Message& m) {
  (c.as<TrackBar>().*setter)(in_wparam ? int16_t(m.wparam) : int16_t(m.lparam));
  return 0;
}

template <void (TrackBar::*setter)(int32_t, int32_t)>
int32_t set_pair(CtlData& c, const Message& m) {
  (c.as<TrackBar>().*setter)(low_half(m.lparam), high_half(m.lparam));
  return 0;
}

constexpr Command track_commands[] = {
    {0x400, [](CtlData& c, const Message&) { return c.as<TrackBar>().position(); }},
    {0x405, set_number<&TrackBar::set_position>},
    {0x406, set_pair<&TrackBar::set_range>},
    {0x40A, set_pair<&TrackBar::set_selection>},
    {0x414, set_number<&TrackBar::set_tick_step, true>},
    {0x415, set_number<&TrackBar::set_page_step>},
    {0x417, set_number<&TrackBar::set_line_step>},
    {0x41B, set_number<&TrackBar::set_thumb_size, true>},
};

const ControlClass track_bar{.base = &drag_object,
                             .fields = track_fields,
                             .notifications = notifications<store_track_position>,
                             .commands = track_commands,
                             .focus = {got_focus, lost_focus},
                             .drag = {drop, enter, leave, within}};

// ---- Progress bars. Their limits are 16 bits without a sign.

namespace p = ids::hprogressbar;

void FN_ProgressBarSetRange(CtlData& c, const Field& row) {
  if (has_range(c, row))
    c.as<ProgressBar>().set_range(uint16_t(c.number(p::minposition)), uint16_t(c.number(p::maxposition)));
}

void set_step(CtlData& c, const Field&) {
  if (c.assigned || c.flag(p::setstep)) c.as<ProgressBar>().step = c.number(p::setstep);
}

constexpr Field progress_fields[] = {
    {FN_FieldSetPointer, {p::pointer}},
    {FN_ProgressBarSetRange, {p::minposition, p::maxposition}},
    {set<&ProgressBar::set_position>, {p::position}},
    {set_step, {p::setstep}},
    {set<&ProgressBar::set_smooth>, {p::smoothscroll}},
};

enum ProgressMessage : uint32_t { new_range = WM_USER + 1, new_position, offset_position, new_step, take_step };

// Each of the messages answers what it has replaced.
int32_t work_progress_bar(CtlData& c, const Message& m) {
  ProgressBar& bar = c.as<ProgressBar>();
  const int32_t number = int32_t(m.wparam);
  if (m.message == new_step) {
    const int32_t step = bar.step;
    bar.step = number;
    return step;
  }
  if (m.message == new_range) {
    const int32_t range = pack_words(bar.least(), bar.most());
    bar.set_range(uint16_t(m.lparam), uint16_t(m.lparam >> 16));
    bar.update();
    return range;
  }
  const int32_t position = bar.position();
  if (m.message == take_step) bar.take_step();
  else if (m.message == offset_position) bar.set_position(int64_t(position) + number);
  else bar.set_position(number);
  bar.update();
  return position;
}

constexpr Command progress_commands[] = {{new_range, work_progress_bar},
                                         {new_position, work_progress_bar},
                                         {offset_position, work_progress_bar},
                                         {new_step, work_progress_bar},
                                         {take_step, work_progress_bar}};

constexpr Notification progress_notifications[] = {
    {90, kxm_dragdrop}, {91, kxm_dragenter}, {92, kxm_dragleave}, {93, kxm_dragwithin}};

const ControlClass progress_bar{.base = &drag_object,
                                .fields = progress_fields,
                                .notifications = progress_notifications,
                                .commands = progress_commands,
                                .drag = {90, 91, 92, 93}};

int32_t command_progress_bar(CtlData& c, ProgressMessage message, int32_t wparam = 0, int32_t lparam = 0) {
  work_progress_bar(c, {.message = message, .wparam = uint32_t(wparam), .lparam = lparam});
  return 1;
}

}  // namespace

extern const ControlClass h_scroll_bar{.make = make_bar<ScrollBar, Axis::horizontal>, .base = &scroll_bar};
extern const ControlClass v_scroll_bar{.make = make_bar<ScrollBar, Axis::vertical>, .base = &scroll_bar};
extern const ControlClass h_track_bar{.make = make_bar<TrackBar, Axis::horizontal>, .base = &track_bar};
extern const ControlClass v_track_bar{.make = make_bar<TrackBar, Axis::vertical>, .base = &track_bar};
extern const ControlClass h_progress_bar{.make = make_bar<ProgressBar, Axis::horizontal>, .base = &progress_bar};
extern const ControlClass v_progress_bar{.make = make_bar<ProgressBar, Axis::vertical>, .base = &progress_bar};

int32_t fnTRSetSelectionRange(ObThis* session, uint32_t) {
  return method<int16_t>(session, [](TrackBar& bar, int16_t from, int16_t to) {
    bar.set_selection(from, to);
    bar.update();
    return 1;
  });
}

int32_t fnPRSetRange(ObThis* session, uint32_t) {
  return method<int16_t>(session, [](CtlData& c, int16_t least, int16_t most) {
    return command_progress_bar(c, new_range, 0, pack_words(least, most));
  });
}

int32_t fnPRStepIt(ObThis* session, uint32_t) {
  return method<int16_t>(session, [](CtlData& c) { return command_progress_bar(c, take_step); });
}

int32_t fnPROffsetPos(ObThis* session, uint32_t) {
  return method<int16_t>(session, [](CtlData& c, int16_t by) { return command_progress_bar(c, offset_position, by); });
}

}  // namespace kx
