#include "platform/toolkit/ink/ink_edit.h"

#include <utility>

#include "platform/toolkit/desktop.h"

namespace kx::ui {
namespace {

constexpr uint32_t recognition_timer = 3;

Notice notice_of(int32_t code, int32_t item = -1) {
  Notice notice;
  notice.code = code;
  notice.item = item;
  return notice;
}

}  // namespace

InkEdit::InkEdit() {
  set_multiline(true);
  set_scrolls_across(false);
}

InkEdit::Status InkEdit::status() const {
  return recognizing_ ? Status::recognizing : pen.stroke || !waiting_.empty() ? Status::collecting : Status::idle;
}

void InkEdit::recognize() {
  stop_timer(recognition_timer);
  if (waiting_.empty()) return;
  if (!into_text_) kept_.insert(kept_.end(), waiting_.begin(), waiting_.end());
  waiting_.clear();
  invalidate();
  recognizing_ = true;
  notify(notice_of(recognized));
  recognizing_ = false;
}

void InkEdit::on_timer(uint32_t id) {
  if (id == recognition_timer) recognize();
  else Edit::on_timer(id);
}

void InkEdit::on_text(std::u16string_view text) {
  kept_.clear();
  invalidate();
  Edit::on_text(text);
}

void InkEdit::paint(Canvas& canvas) {
  Edit::paint(canvas);
  for (const Ink* ink : {&kept_, &waiting_})
    for (const Stroke& stroke : *ink) stroke.paint(canvas, stroke.style.color);
  if (pen.stroke) pen.stroke->paint(canvas, pen.stroke->style.color);
}

void InkEdit::on_mouse(const Mouse& mouse) {
  const bool writes = mode_ != Mode::no_ink && !read_only() && (mouse_writes_ || desktop().stylus().pen);
  if (!pen.stroke && !(writes && mouse.presses())) return Edit::on_mouse(mouse);
  if (mouse.presses()) {
    capture_mouse();
    stop_timer(recognition_timer);
  }
  if (mouse.presses() || mouse.releases() || mouse.action == Mouse::move) invalidate(pen.draw_to(mouse.at));
  if (!mouse.releases() && mouse.action != Mouse::cancel) return;
  Stroke stroke = *std::exchange(pen.stroke, std::nullopt);
  invalidate(stroke.bounds());
  release_mouse();
  if (mouse.releases()) finish(std::move(stroke));
  if (!waiting_.empty() && delay_ > 0) start_timer(recognition_timer, uint32_t(delay_));
}

// In the midst of writing, a dot or a dash is a part of it.
void InkEdit::finish(Stroke stroke) {
  const Gesture gesture = waiting_.empty() ? gesture_of(stroke) : Gesture::none;
  if (gesture == Gesture::tap) {
    const size_t position = editor_.position_at(stroke.points[0].at - view().origin());
    return select(position, position);
  }
  if (gesture != Gesture::none && mode_ == Mode::ink_and_gestures && !notify(notice_of(gestured, int32_t(gesture))))
    return obey(gesture);
  if (!notify(notice_of(stroked))) waiting_.push_back(std::move(stroke));
}

void InkEdit::obey(Gesture gesture) {
  switch (gesture) {
    case Gesture::left: on_key({key_back}); break;
    case Gesture::right: on_character(u' '); break;
    case Gesture::up_right: on_character(u'\t'); break;
    case Gesture::down_left: on_character(u'\r'); break;
    case Gesture::up_left: send(WM_UNDO); break;
    default: on_key({key_delete}); break;
  }
}

}  // namespace kx::ui
