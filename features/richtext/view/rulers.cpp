// What all strips share, the ruler and the strip of tab stops. Places on a strip are pixels; those in the text are
// twips.
#include <cmath>

#include "features/richtext/view/strips.h"
#include "platform/format/country.h"

namespace kx::richtext {

using namespace ui;

Strip::Strip(View& view) : view_(view) {
  outside_client = true;  // lies on the view's frame, and isn't scrolled with the text
  set_back_color(look::face);
  set_cursor({"default"});
}

void Strip::follow() {
  if (!visible()) return;
  RichText& text = view_.content();
  const Shown now{text.style(), text.format(), view_.text_left(), text.flow().room().width, view_.editable()};
  if (now == shown_) return;
  shown_ = now;
  invalidate();
}

void Strip::change(const std::function<void(Editor&)>& how) {
  if (ended() || !can_change()) return;
  const Ref<Widget> keep = view_.ref();  // the focus may run scripts, which may end the view
  how(view_.content());
  view_.refresh();
  view_.focus();
}

namespace {

// What the ruler counts: inches or centimetres, as is usual in the user's country.
struct Unit {
  double twips;   // its length
  int32_t steps;  // into how many the marks divide it; what is dragged moves by half a step
};

const Unit& unit() {
  constexpr Unit inch{.twips = 1440, .steps = 8};
  constexpr Unit centimetre{.twips = 1440 / 2.54, .steps = 4};
  static const Unit usual = country_uses_centimetres() ? centimetre : inch;
  return usual;
}

// A strip on which marks are dragged: indents or tab stops. While a mark is held, only the strip shows where it is. The
// text changes when the mark is dropped, as one step of undo.
class Scale : public Strip {
 public:
  using Strip::Strip;

 protected:
  // The mouse was pressed. False when there is nothing to drag.
  virtual bool grab(Point) = 0;
  // Changes a format as if the mark that is held were dropped here.
  virtual void move_mark(Format&, int32_t twips, bool outside) const = 0;

  int32_t x_of(int32_t twips) const { return shown_.left + pixels(twips); }
  Color mark_color() const { return can_change() ? look::accent : look::grey_text; }
  // The format as it will be when the mark that is held is dropped.
  Format format() const {
    Format now = shown_.format;
    if (held_at_) move_mark(now, twips_at(held_at_->x), is_outside(*held_at_));
    return now;
  }
  bool moved_ = false;  // the mouse has moved since it was pressed

 private:
  // A mark may stray a little above or below the strip before it counts as dragged off.
  bool is_outside(Point at) const { return !client().inset(0, -12).contains(at); }
  // The nearest place where a mark can stand, in twips from the text's left margin.
  int32_t twips_at(int32_t x) const {
    const double step = unit().twips / unit().steps / 2;
    const double steps = std::round((x - shown_.left) * twips_per_pixel / step);  // from the margin
    return std::clamp(int32_t(std::lround(steps * step)), 0, longest_length);
  }

  // Anything but a release that ends the drag leaves the format as it was.
  void on_mouse(const Mouse& mouse) override {
    if (mouse.presses() && can_change() && grab(mouse.at)) {
      held_at_ = mouse.at;
      moved_ = false;
      capture_mouse();
    } else if (held_at_ && mouse.action == Mouse::move) {
      if (mouse.at != *held_at_) moved_ = true;
      held_at_ = mouse.at;
    } else if (held_at_ && mouse.lets_go()) {
      const Point at = *held_at_;
      held_at_.reset();
      release_mouse();
      const auto move = [&](Format& format) { move_mark(format, twips_at(at.x), is_outside(at)); };
      if (mouse.releases()) change([&](Editor& editor) { editor.change_format(move); });
    } else {
      return;
    }
    invalidate();
  }

  std::optional<Point> held_at_;  // where the mouse is, while it drags a mark
};

// The ruler, with marks for the indents of the paragraph.
class Ruler : public Scale {
 public:
  using Scale::Scale;
  int32_t height_for(int32_t) const override {
    const bool is_wanted = view_.options().ruler && !view_.previewing();
    return is_wanted ? 24 : 0;
  }
  void describe(Accessible& self) const override {
    self.role = "ruler";
    self.name = u"Indents";
  }

 private:
  enum Indent { first, left, right };
  int32_t full_width() const { return shown_.width * twips_per_pixel; }
  // Where a mark stands, in twips from the margin.
  int32_t place_of(Indent which, const Format& f) const {
    switch (which) {
      case first: return f.left + f.first;
      case left: return f.left;
      default: return full_width() - f.right;
    }
  }

  // At the left there are two marks: that of the first line in the upper half, and that of the other lines in the lower
  // one.
  bool grab(Point at) override {
    const Indent at_left = at.y < client().height / 2 ? first : left;
    for (const Indent which : {at_left, right}) {
      const int32_t distance = std::abs(at.x - x_of(place_of(which, shown_.format)));
      if (distance > 6) continue;
      held_indent_ = which;
      return true;
    }
    return false;
  }

  void move_mark(Format& f, int32_t twips, bool) const override {
    constexpr int32_t least = 360;  // a quarter of an inch always stays between left and right
    if (!moved_) return;            // a click alone would move the mark to the nearest step
    if (held_indent_ == right) {
      f.right = std::max(full_width() - std::max(twips, f.left + least), 0);
      return;
    }
    twips = std::max(std::min(twips, full_width() - f.right - least), 0);
    if (held_indent_ == first) {
      f.first = twips - f.left;
      return;
    }
    f.left = twips;
    f.first = std::max(f.first, -twips);  // the first line can't begin in front of the margin
  }

  void paint(Canvas& canvas) override {
    // The rail is as wide as the text. The marks for the indents point to it from above and below.
    const Format now = format();
    const Rect rail{x_of(0), 4, shown_.width + 1, 15};
    look::plate(canvas, rail, look::window, look::light);

    // A number for each inch or centimetre, a longer mark for its half, and short ones between them.
    const auto [twips, steps] = unit();
    const int32_t end = std::min(rail.right() - 4, client().width);
    for (int32_t mark = 1;; ++mark) {
      const int32_t x = x_of(int32_t(std::lround(mark * twips / steps)));
      if (x >= end) break;
      if (mark % steps == 0) {
        const Rect place{x - 10, rail.y, 21, rail.height};
        canvas.label(longlong_text(mark / steps), place, {.height = 10}, look::frame, {draw::Align::center});
      } else {
        const bool is_half = mark % (steps / 2) == 0;
        const int32_t length = is_half ? 5 : 2;
        canvas.fill({x, 12 - (length + 1) / 2, 1, length}, look::dark_shadow);
      }
    }

    for (const Indent which : {first, left, right}) {
      const int32_t x = x_of(place_of(which, now));
      const int32_t base = which == first ? 2 : 21;  // of a triangle that points to the rail
      const int32_t tip = which == first ? 9 : 14;
      const Point corners[] = {{x - 5, base}, {x + 5, base}, {x, tip}};
      canvas.polygon(corners, {mark_color()}, mark_color());
    }
    look::separator(canvas, {0, client().height - 1, client().width, 1});
  }

  Indent held_indent_ = first;  // which mark was grabbed last
};

// The tab stops of the paragraph. A press sets a new stop, or takes one that is there. A stop that is dragged off the
// strip, or only clicked, is removed.
class TabStrip : public Scale {
 public:
  using Scale::Scale;
  int32_t height_for(int32_t) const override {
    const bool is_wanted = view_.options().tab_bar && !view_.previewing();
    return is_wanted ? 14 : 0;
  }
  void describe(Accessible& self) const override {
    self.role = "ruler";
    self.name = u"Tab stops";
  }

 private:
  bool grab(Point at) override {
    taken_ = {};
    for (const TabStop& stop : shown_.format.tab_stops)
      if (std::abs(at.x - x_of(stop.at)) <= 4) taken_ = stop;
    return true;  // where there is no stop, the press sets a new one
  }

  void move_mark(Format& format, int32_t twips, bool outside) const override {
    std::erase(format.tab_stops, taken_);  // nothing, if the stop is new
    const bool is_clicked = taken_.at != 0 && !moved_;
    if (!outside && !is_clicked) format.add_tab_stop({twips, taken_.align});
  }

  // Each stop has a foot on the side to which the text runs, and a point if it is a decimal one.
  void paint(Canvas& canvas) override {
    const Format now = format();
    for (const auto& [at, align] : now.tab_stops) {
      const int32_t x = x_of(at);
      int32_t foot = x - 4;
      if (align == draw::TabAlign::left) foot = x;
      if (align == draw::TabAlign::center) foot = x - 2;
      canvas.fill({x, 3, 2, 7}, mark_color());
      canvas.fill({foot, 8, 6, 2}, mark_color());
      if (align == draw::TabAlign::decimal) canvas.fill({x + 4, 6, 2, 2}, mark_color());
    }

    // Behind the paragraph's own stops, the usual ones at every half inch.
    constexpr int32_t usual = 720;  // twips
    const int32_t last = now.tab_stops.empty() ? 0 : now.tab_stops.back().at;
    for (int32_t stop = (last / usual + 1) * usual; x_of(stop) < client().width; stop += usual)
      canvas.fill({x_of(stop), 7, 1, 3}, look::shadow);
    look::separator(canvas, {0, client().height - 1, client().width, 1});
  }

  TabStop taken_;  // the stop that is held; at 0 when it is a new one
};

}  // namespace

std::vector<Ref<Strip>> make_strips(View& view) {
  return {make_tool_strip(view), std::make_shared<Ruler>(view), std::make_shared<TabStrip>(view)};
}

}  // namespace kx::richtext
