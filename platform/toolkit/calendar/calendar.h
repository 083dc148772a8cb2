// As many months as there is room for, in which a person selects a day or a stretch of days.
#pragma once
#include <array>
#include <chrono>
#include <set>

#include "platform/toolkit/fingers.h"

namespace kx::ui {

// The selection is all days from an anchor to a caret. Often that is a single day.
class Calendar : public Widget, public FollowsFinger {
 public:
  using Day = std::chrono::sys_days;
  using Month = std::chrono::year_month;
  struct Days {
    Day first;
    Day last;
    bool contains(Day day) const { return day >= first && day <= last; }
    bool operator==(const Days&) const = default;
  };

  enum Code { changed = -749 };  // what the parent is told: a person has selected other days
  enum class Repeat : uint8_t { once, monthly, yearly };

  // A calendar also has the two colours of every widget: the text colour is for the days, and the background colour for
  // what lies around the months.
  struct Colors {
    Color title = look::ink;
    Color title_back = look::window;
    Color month_back = look::window;
    Color trailing = look::grey_text;  // for days of other months that fill up the first and the last week
  };
  struct Style {
    int32_t first_weekday = 0;  // 0: Monday
    int32_t most_days = 1;      // how many days can be selected
    int32_t scroll_rate = 0;    // months for a press on an arrow; 0: as many as are shown
    bool today_line = true;
    bool today_ring = true;
    bool week_numbers = false;
  };

  Calendar();

  const Colors& colors() const { return colors_; }
  void set_colors(const Colors& colors) {
    colors_ = colors;
    invalidate();
  }
  const Style& style() const { return style_; }
  void set_style(const Style&);
  Size natural_size() const;  // the size of a calendar with one month, including the border

  // The parent isn't told of changes by these functions.
  Days selection() const { return {std::min(anchor_, caret_), std::max(anchor_, caret_)}; }
  bool select(Days);  // selects the days and shows them. False: too many days, or beyond the limits
  const std::optional<Days>& limits() const { return limits_; }
  void set_limits(Days);
  Day today() const;
  void set_today(Day day) {
    today_ = day;
    invalidate();
  }
  void set_bold(Day, bool on, Repeat);
  void clear_bold();

  int32_t months() const { return columns_ * rows_; }
  Days shown() const;
  Days shown_weeks() const;  // with the days of other months that fill up the weeks

  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;
  bool follows_finger(Point) const override;  // the arrows turn on while they are held

 protected:
  void paint(Canvas&) override;
  void restyled() override;
  bool on_key(Key) override;
  void on_mouse(const Mouse&) override;
  bool on_wheel(Axis, const Mouse&) override;
  void on_timer(uint32_t) override;

 private:
  static constexpr int32_t weeks = 6;  // rows of days in every month

  // Where one month lies. The cells always have room for their text. If the sheet is too small for all cells, the last
  // ones are missing.
  struct Sheet {
    Month month;
    Day start;  // the day in the first cell
    Rect whole;
    Rect title;
    Rect grid;
    int32_t columns;  // 7, or 8 with the weeks' numbers
    // Row 0 has the names of the days, column -1 the weeks' numbers. Empty: the cell is missing.
    Rect cell(int32_t column, int32_t row) const;
  };
  // What can be pointed at: a day, the two arrows that turn the months (`back` and `next`), and the line with today's
  // date.
  struct Spot {
    enum Kind : uint8_t { nothing, day, back, next, today } kind = nothing;
    Day date = {};
    bool operator==(const Spot&) const = default;
  };

  // ---- calendar_paint.cpp
  Size cell_size() const;
  Size sheet_size() const;
  Sheet sheet(int32_t index) const;
  Rect arrow(Spot::Kind) const;  // `back` or `next`
  Rect today_line() const;
  template <class Visit>  // called with the day, its cell, and whether it is of another month
  void each_day(int32_t index, const Visit&) const;
  Spot spot_at(Point) const;
  void paint_sheet(Canvas&, int32_t index) const;
  void paint_day(Canvas&, Day, Rect, bool trailing) const;

  // ---- calendar.cpp
  static Month month_of(Day);
  Days allowed() const;
  bool bold(Day) const;
  void show_from(Month);
  void show(Day);
  void turn(int32_t pages);
  void choose(Day, bool extend, bool scroll = true);  // for a person's choice: tells the parent
  void watch_day();

  Colors colors_;
  Style style_;
  Day anchor_;
  Day caret_;
  std::optional<Day> today_;  // nothing: the clock says which day it is
  Day painted_today_;
  std::optional<Days> limits_;
  // For each month, a bit for each day. Days that are bold monthly have their bit in all twelve months.
  std::array<uint32_t, 12> bold_yearly_ = {};
  std::set<Day> bold_once_;
  Month first_;  // the first month that is shown
  int32_t columns_ = 1;
  int32_t rows_ = 1;
  Spot hot_;  // what is under the pointer
  Spot::Kind pressed_ = Spot::nothing;
};

}  // namespace kx::ui
