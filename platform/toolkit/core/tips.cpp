// Tool tips. A tip appears when the pointer rests at a place for which the widget has a tip's text. The tip disappears
// with the next press or key, or after a while. It appears again only when the pointer has been at another place.
#include "platform/toolkit/core/tips.h"

namespace kx::ui {
namespace {

// In milliseconds.
constexpr uint32_t first_delay = 500;
constexpr uint32_t next_delay = 60;  // while another tip is shown
constexpr uint32_t reading_time = 5000;
constexpr uint32_t time_per_letter = 50;

constexpr int32_t cursor_height = 20;  // pixels below the pointer that the tip leaves free

// A tip begins hidden. Its timer first runs until the tip is shown, and then until there was time to read it. The tip
// ends with the widget that it explains.
class Tip final : public Widget {
 public:
  explicit Tip(std::u16string text) { store_text(std::move(text)); }
  void describe(Accessible& about) const override { about.role = "tool tip"; }
  static constexpr uint32_t timer = 1;
  void put_away() {
    stop_timer(timer);
    set_visible(false);
  }

 private:
  void paint(Canvas& canvas) override { look::tool_tip(canvas, client(), text()); }

  void on_timer(uint32_t id) override {
    const Ref<Widget> about = owner();
    const Point pointer = desktop().pointer();
    if (visible()) return put_away();
    if (!about || !about->showing() || !about->usable()) return put_away();
    const std::u16string now = about->tip_at(about->from_screen(pointer));  // a script may have changed the text
    if (now.empty()) return put_away();
    store_text(now);
    // The pointer's place, with a little room above it.
    const Rect cursor{pointer.x, pointer.y - 4, 1, cursor_height + 4};
    desktop().place_popup(*this, cursor, look::tool_tip_size(text()), look::Direction::down);
    set_visible(true);
    const auto letters = uint32_t(std::min<size_t>(text().size(), 1000));  // even a huge text disappears after a minute
    start_timer(id, reading_time + time_per_letter * letters);
  }
};

}  // namespace

// The widget may have other texts for other places.
void Tips::follow(Widget* under, Point pointer) {
  std::u16string text;
  if (under) text = under->tip_at(under->from_screen(pointer));
  const Ref<Widget> old = tip_.lock();
  if (old && old->owner().get() == under && old->text() == text) return;
  const bool shown = old && old->visible();
  if (old) old->end();
  tip_.reset();
  if (text.empty() || under->ended()) return;
  const auto next = std::make_shared<Tip>(text);
  next->begin_top_level(Role::tip, under);
  next->start_timer(Tip::timer, shown ? next_delay : first_delay);
  tip_ = next;
}

void Tips::put_away() {
  if (const Ref<Widget> shown = tip_.lock()) static_cast<Tip&>(*shown).put_away();
}

}  // namespace kx::ui
