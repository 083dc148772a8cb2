// Tabs along one or two sides of a page area. The pages themselves are child widgets, which the owner places and shows.
#pragma once
#include "platform/toolkit/widget.h"

namespace kx::ui {

// Notices tell the owner which tab a person has selected. The owner then shows the page in `page_area`.
class TabControl : public Widget {
 public:
  // The notices to the parent. Their `item` is the tab that was clicked, the key, or the new tab. `other_item` is the
  // old tab.
  enum Code {
    clicked = notice_code::clicked,
    double_clicked = notice_code::double_clicked,
    enter_pressed = notice_code::enter_pressed,
    right_clicked = notice_code::right_clicked,
    right_double_clicked = notice_code::right_double_clicked,
    got_focus = notice_code::got_focus,
    lost_focus = notice_code::lost_focus,
    key_pressed = -550,
    changed = -551,
    changing = -552,  // an answer other than 0 refuses the change
  };

  struct Tab {
    std::u16string text;
    std::u16string tip;  // appears while the pointer rests on the tab
    draw::ImageRef picture;
    Color text_color = look::ink;
    Color back_color = look::face;
    Color page_color = look::face;  // between the page and the line around it
    bool visible = true;
    bool enabled = true;
    // An owner who sets all tabs anew gives each tab the same number again, so that it is known: see new_item_number().
    uint32_t number = 0;
  };

  // With two sides, the tabs up to the selected one lie on the first side, and all later tabs on the second.
  enum class Position : uint8_t { top, left, right, bottom, left_right, top_bottom, right_left, bottom_top };
  struct Style {
    Position position = Position::top;
    draw::Align align = draw::Align::left;  // how a label is aligned in its tab
    Size picture_size;
    bool fixed_width = false;     // all tabs are as wide as the widest
    bool multiline = false;       // tabs that don't fit get more rows; if false, the row scrolls
    bool ragged = false;          // rows needn't be equally long
    bool focus_on_press = false;  // if false, only a press on the selected tab gives the focus
    bool tips = false;
    bool texts = true;
    bool pictures = true;
    bool bold_selected = false;
    bool perpendicular = false;  // labels point at the page; if false, they run along it
    bool picture_right = false;  // the picture stands at the right of the text
  };

  TabControl() { opaque = false; }

  // These functions send no notice, and may change the page area.
  void set_tabs(std::vector<Tab>, int32_t selected);
  void set_style(const Style&);

  int32_t count() const { return int32_t(tabs_.size()); }
  int32_t selected() const { return selected_; }  // -1 if no tab is selected
  bool selectable(int32_t index) const;           // whether a person can select the tab
  // The nearest selectable tab after the tab `of` (step 1) or before it (step -1). The search goes on from the last tab
  // to the first, so it may end at `of` itself. The answer is -1 if no tab is selectable.
  int32_t neighbour(int32_t of, int32_t step) const;
  // Sends the notices `changing` and `changed`. False if the tab is hidden or the change is refused.
  bool select(int32_t index) { return select(index, selected_); }
  // The same, but the notices name `told_as_old` as the old tab: -1 if scripts haven't heard yet that a tab is
  // selected.
  bool select(int32_t index, int32_t told_as_old);
  int32_t tab_at(Point) const;
  Aim aim_at(Point) const override;
  Rect page_area() const { return frame_.inset(margin); }

  std::u16string tip_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 protected:
  void paint(Canvas&) override;
  void restyled() override { lay_out(/*show_selected=*/true); }
  bool on_key(Key) override;
  void on_mouse(const Mouse&) override;
  bool on_wheel(Axis, const Mouse&) override;
  void on_focus(bool on) override { tell(on ? got_focus : lost_focus); }

 private:
  // In pixels
  static constexpr int32_t margin = 4;       // between the page and the line around it
  static constexpr int32_t picture_gap = 4;  // between a picture and its text
  static constexpr int32_t padding = 10;     // before and after a label

  // The place of a tab, and the side of the page on which the tab lies.
  struct Place {
    Rect bounds;  // empty if the tab is hidden or scrolled away
    look::Direction side = look::Direction::up;
  };
  // A single row that is too long has two arrows, which scroll it by one tab.
  struct Arrow {
    Rect bounds;
    look::Direction points;
    int32_t strip;  // the strip that the arrow scrolls
    int32_t step;   // 1 to later tabs, -1 to earlier ones
    bool possible;  // there are more tabs in that direction
  };

  // ---- tab_layout.cpp. A strip has all tabs on one side of the page. Strip 0 is on the first side, and strip 1 on the
  // second.
  void lay_out(bool show_selected);  // with `show_selected`, rows scroll to the selected tab
  void lay_out_strip(int32_t strip, const std::vector<int32_t>& tabs, look::Direction side, bool show_selected);
  void lay_out_scrolling(int32_t strip, const std::vector<int32_t>& tabs, const std::vector<int32_t>& lengths, Rect row,
                         look::Direction side, bool show_selected);
  std::vector<int32_t> measure(const std::vector<int32_t>& tabs, int32_t& thickness) const;
  Size label_size(const Tab&, const Font&) const;
  Font font_of(bool selected) const;
  bool turned(look::Direction side) const;  // whether the text runs up or down

  void paint_tab(Canvas&, int32_t index) const;
  void paint_label(Canvas&, Rect, int32_t index, Color) const;
  int32_t index_of(uint32_t number, int32_t guess) const;  // -1: the tab has gone
  int32_t aimed_at(const Mouse&) const;                    // -1: no tab, or it has gone
  void press(const Mouse&);
  int32_t tell(Code, int32_t item = -1, int32_t other_item = -1);

  std::vector<Tab> tabs_;
  Style style_;
  int32_t selected_ = -1;
  int32_t hot_ = -1;           // the tab under the pointer
  std::vector<Place> places_;  // one for each tab
  std::vector<Arrow> arrows_;
  int32_t skipped_[2] = {};  // how many tabs are scrolled away at the start of each strip
  Rect frame_;               // the line around the page
  bool pressed_ = false;     // the left button was pressed here and is still held
};

}  // namespace kx::ui
