// The classes of scroll bars, track bars and progress bars. The vertical classes have the same fields as the horizontal
// ones.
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

// At creation, zeros in both fields mean that the bar keeps its own range. Later they are set like other numbers.
bool has_range(const CtlData& control, const Field& row) {
  return control.assigned || control.flag(row.ids[0]) || control.flag(row.ids[1]);
}

// ---- What scroll bars and track bars tell

// The codes of notices besides those in ScrollCode.
enum Code : int32_t { got_focus = 19, lost_focus, drop, enter, leave, within };

EventArguments thumb_position(CtlData&, const ui::Notice& notice) { return {node_integer(int16_t(notice.item))}; }

// `store` copies the position into the class's field, before the event runs.
template <void (*store)(CtlData&, const ui::Notice&)>
constexpr NoticeRow notices[] = {
    {int(ScrollCode::line_back), kxm_sbnlineup, /*arguments=*/nullptr, store},
    {int(ScrollCode::line_on), kxm_sbnlinedown, /*arguments=*/nullptr, store},
    {int(ScrollCode::page_back), kxm_sbnpageup, /*arguments=*/nullptr, store},
    {int(ScrollCode::page_on), kxm_sbnpagedown, /*arguments=*/nullptr, store},
    {int(ScrollCode::thumb_placed), kxm_sbnthumbposition, thumb_position, store},
    {int(ScrollCode::thumb_moved), kxm_sbnthumbtrack, thumb_position, store},
    {int(ScrollCode::first), kxm_sbntop, /*arguments=*/nullptr, store},
    {int(ScrollCode::last), kxm_sbnbottom, /*arguments=*/nullptr, store},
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

namespace scroll_field = ids::hscrollbar;

void set_scroll_range(CtlData& control, const Field&) {
  control.as<ScrollBar>().set_range(control.number(scroll_field::minposition),
                                    control.number(scroll_field::maxposition));
}

void set_standard_thickness(CtlData& control, const Field&) {
  if (!control.flag(scroll_field::stdheight)) return;
  ui::Rect r = control.bounds();
  if (control.as<ScrollBar>().axis() == Axis::horizontal) r.height = ui::Scroller::thickness;
  else r.width = ui::Scroller::thickness;
  control.set_bounds(r);
}

// Only dragging the thumb changes the position. When a person presses an arrow or beside the thumb, the script decides
// about the position.
void store_scroll_position(CtlData& control, const ui::Notice& notice) {
  if (is_of_thumb(notice)) control.store_number(scroll_field::position, notice.item);
  if (notice.code == int(ScrollCode::thumb_placed)) control.as<ScrollBar>().set_position(notice.item);
}

constexpr Field scroll_fields[] = {
    {FN_FieldSetPointer, {scroll_field::pointer}},
    {set_standard_thickness, {scroll_field::stdheight}},
    {set_scroll_range, {scroll_field::minposition, scroll_field::maxposition}},
    {set<&ScrollBar::set_position>, {scroll_field::position}},
};

const ControlClass scroll_bar{.base = &drag_object,
                              .fields = scroll_fields,
                              .notices = notices<store_scroll_position>,
                              .focus = {got_focus, lost_focus},
                              .drag = {drop, enter, leave, within}};

// ---- Track bars

namespace track_field = ids::htrackbar;

void set_track_range(CtlData& control, const Field& row) {
  if (has_range(control, row))
    control.as<TrackBar>().set_range(control.number(track_field::minposition),
                                     control.number(track_field::maxposition));
}

void set_tick_marks(CtlData& control, const Field&) {
  control.as<TrackBar>().set_ticks(
      TrackBar::Ticks(control.choice(track_field::tickmarks, /*last=*/int32_t(TrackBar::Ticks::none))));
}

void store_track_position(CtlData& control, const ui::Notice& notice) {
  control.store_number(track_field::position, is_of_thumb(notice) ? notice.item : control.as<TrackBar>().position());
}

constexpr Field track_fields[] = {
    {FN_FieldSetPointer, {track_field::pointer}},
    {set_track_range, {track_field::minposition, track_field::maxposition}},
    {set<&TrackBar::set_position>, {track_field::position}},
    {set<&TrackBar::set_tick_step>, {track_field::tickfrequency}},
    {set<&TrackBar::set_page_step>, {track_field::pagesize}},
    {set<&TrackBar::set_line_step>, {track_field::linesize}},
    {set<&TrackBar::set_thumb_size>, {track_field::slidersize}},
    {set<&TrackBar::set_thumb_shown>, {track_field::slider}},
    {set_tick_marks, {track_field::tickmarks}},
};

// Scripts' messages to track bars carry one number, or two in the halves of lparam.
template <void (TrackBar::*setter)(int32_t), bool in_wparam = false>
int32_t set_number(CtlData& control, const Message& m) {
  (control.as<TrackBar>().*setter)(in_wparam ? int16_t(m.wparam) : int16_t(m.lparam));
  return 0;
}

template <void (TrackBar::*setter)(int32_t, int32_t)>
int32_t set_pair(CtlData& control, const Message& m) {
  (control.as<TrackBar>().*setter)(low_half(m.lparam), high_half(m.lparam));
  return 0;
}

constexpr MessageRow track_messages[] = {
    {0x400, [](CtlData& control, const Message&) { return control.as<TrackBar>().position(); }},
    {0x405, set_number<&TrackBar::set_position>},
    {0x406, set_pair<&TrackBar::set_range>},
    {0x40A, set_pair<&TrackBar::set_selection>},
    {0x414, set_number<&TrackBar::set_tick_step, /*in_wparam=*/true>},
    {0x415, set_number<&TrackBar::set_page_step>},
    {0x417, set_number<&TrackBar::set_line_step>},
    {0x41B, set_number<&TrackBar::set_thumb_size, /*in_wparam=*/true>},
};

const ControlClass track_bar{.base = &drag_object,
                             .fields = track_fields,
                             .notices = notices<store_track_position>,
                             .messages = track_messages,
                             .focus = {got_focus, lost_focus},
                             .drag = {drop, enter, leave, within}};

// ---- Progress bars. Their limits are 16 bits without a sign.

namespace progress_field = ids::hprogressbar;

void set_progress_range(CtlData& control, const Field& row) {
  if (has_range(control, row))
    control.as<ProgressBar>().set_range(uint16_t(control.number(progress_field::minposition)),
                                        uint16_t(control.number(progress_field::maxposition)));
}

// While the control is being made, 0 means that the bar keeps its own step.
void set_step(CtlData& control, const Field&) {
  if (control.assigned || control.flag(progress_field::setstep))
    control.as<ProgressBar>().step = control.number(progress_field::setstep);
}

constexpr Field progress_fields[] = {
    {FN_FieldSetPointer, {progress_field::pointer}},
    {set_progress_range, {progress_field::minposition, progress_field::maxposition}},
    {set<&ProgressBar::set_position>, {progress_field::position}},
    {set_step, {progress_field::setstep}},
    {set<&ProgressBar::set_smooth>, {progress_field::smoothscroll}},
};

enum ProgressMessage : uint32_t { new_range = WM_USER + 1, new_position, offset_position, new_step, take_step };

// Each of the messages answers the range, the position or the step that was there before.
int32_t work_progress_bar(CtlData& control, const Message& m) {
  ProgressBar& bar = control.as<ProgressBar>();
  const int32_t number = int32_t(m.wparam);
  if (m.message == new_step) {
    const int32_t step = bar.step;
    bar.step = number;
    return step;
  }
  if (m.message == new_range) {
    const int32_t range = pack_words(bar.least(), bar.most());
    bar.set_range(uint16_t(m.lparam), uint16_t(m.lparam >> 16));
    bar.update();  // paints the bar at once, since the script may go on for long
    return range;
  }
  const int32_t position = bar.position();
  if (m.message == take_step) bar.take_step();
  else if (m.message == offset_position) bar.set_position(int64_t(position) + number);
  else bar.set_position(number);
  bar.update();
  return position;
}

constexpr MessageRow progress_messages[] = {{new_range, work_progress_bar},
                                            {new_position, work_progress_bar},
                                            {offset_position, work_progress_bar},
                                            {new_step, work_progress_bar},
                                            {take_step, work_progress_bar}};

enum ProgressCode : int32_t { progress_drop = 90, progress_enter, progress_leave, progress_within };

constexpr NoticeRow progress_notices[] = {{progress_drop, kxm_dragdrop},
                                          {progress_enter, kxm_dragenter},
                                          {progress_leave, kxm_dragleave},
                                          {progress_within, kxm_dragwithin}};

const ControlClass progress_bar{.base = &drag_object,
                                .fields = progress_fields,
                                .notices = progress_notices,
                                .messages = progress_messages,
                                .drag = {progress_drop, progress_enter, progress_leave, progress_within}};

int32_t command_progress_bar(CtlData& control, ProgressMessage message, int32_t wparam = 0, int32_t lparam = 0) {
  work_progress_bar(control, {.message = message, .wparam = uint32_t(wparam), .lparam = lparam});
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
  return method<int16_t>(session, [](CtlData& control, int16_t least, int16_t most) {
    return command_progress_bar(control, new_range, /*wparam=*/0, pack_words(least, most));
  });
}

int32_t fnPRStepIt(ObThis* session, uint32_t) {
  return method<int16_t>(session, [](CtlData& control) { return command_progress_bar(control, take_step); });
}

int32_t fnPROffsetPos(ObThis* session, uint32_t) {
  return method<int16_t>(
      session, [](CtlData& control, int16_t by) { return command_progress_bar(control, offset_position, by); });
}

}  // namespace kx
