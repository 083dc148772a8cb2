// Items within items, with labels and pictures, of which a person opens, selects, renames and drags one at a time.
//
// Items are numbers (branches.h). A notice tells the parent of the tree what happens, and may run a script. Afterwards
// an item may be gone, and its number may even be another item's. So functions that send notices take any number, and
// answer false when it names no item.
#pragma once
#include <deque>
#include <functional>

#include "platform/toolkit/lists/items.h"
#include "platform/toolkit/tree/branches.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

class LabelEdit;

// The shape of the tree is in `branches`, what each item shows in `content`.
class TreeView : public Widget {
 public:
  using Item = Branches::Item;
  static constexpr Item none = Branches::none;

  // The codes of notices. The member `item` of a Notice is the item, or the key that was pressed. The receiver may
  // refuse notices whose names end in -ing, and clicks.
  enum Code {
    clicked = notice_code::clicked,
    double_clicked = notice_code::double_clicked,
    enter_pressed = notice_code::enter_pressed,
    right_clicked = notice_code::right_clicked,
    right_double_clicked = notice_code::right_double_clicked,
    got_focus = notice_code::got_focus,
    lost_focus = notice_code::lost_focus,
    key_pressed = -412,
    selecting = -450,  // other_item: the item selected so far
    selected = -451,
    expanding = -454,
    expanded = -455,
    drag_begun = -456,
    right_drag_begun = -457,
    deleted = -458,  // the item is still there
    editing = -459,
    edit_ending = -460,  // text: the new label, unless it was cancelled
    populate = -470,     // before the first `expanding`
    collapsing = -471,
    collapsed = -472,
  };

  // Pictures count from 1; 0 is none. With check boxes, state 1 is an empty one and 2 a ticked one.
  struct Content {
    std::u16string label;
    int16_t picture = 0;
    int16_t selected_picture = 0;
    uint8_t state_picture = 0;
    uint8_t overlay = 0;
    bool focused = false;  // only for scripts, which set and read it
    bool selected = false;
    bool bold = false;
    bool cut = false;               // looks pale until it is pasted
    bool drop_highlighted = false;  // something may be dropped on it
    bool expanded_once = false;
    bool has_children = false;  // also true if a script adds them only when the notice `populate` comes
  };

  struct Style {
    bool buttons = true;  // beside items with children, to open and close them
    bool lines = true;    // beside what is within an open item
    bool at_root = true;  // the top level has buttons and lines, too
    bool editable = false;
    bool draggable = true;
    bool hides_selection = false;
    bool tips = true;
    bool check_boxes = false;
    bool tracks = false;               // the item under the pointer looks like a link
    bool full_row = false;             // an item is marked, and takes presses, across the whole width
    bool single_expand = false;        // selecting an item opens it, and closes what was open around the old one
    bool reads_right_to_left = false;  // the labels; the widget's own direction mirrors the rows
  };

  struct Pictures {
    Size size;
    std::vector<draw::ImageRef> images;
  };

  enum class Order : uint8_t { any, ascending, descending };                 // of labels
  enum class Where : uint8_t { first, last, after, ascending, descending };  // among the children of the parent

  TreeView();

  void set_style(const Style&);
  void set_indent(int32_t pixels);
  int32_t indent() const { return indent_; }
  void set_pictures(Pictures);
  void set_state_pictures(Pictures);
  void set_overlay(int32_t overlay, int32_t picture);  // overlay: 1 to 15, the number by which `Content` names it

  // ---- Items
  const Branches& branches() const { return branches_; }
  const Content& content(Item item) const { return entries_[item].content; }
  void set_content(Item, Content);
  void set_open(Item, bool);                                    // tells nobody
  Item insert(Item parent, Where, Content, Item after = none);  // none: there is no such place
  bool remove(Item);                                            // none: removes all
  std::function<void(Item)> forget;                             // called when an item has gone; it must run no script

  void sort(Item parent, Order);  // costs nothing while the children are in that order
  // The comparison may run scripts; nothing is moved when they have changed the children meanwhile.
  void sort(Item parent, const std::function<bool(Item, Item)>& precedes);

  // ---- What a person does
  bool expand(Item);
  void expand_all(Item);
  bool collapse(Item item) { return collapse(item, /*may_refuse=*/true); }
  // Without `may_refuse`, the receiver of the notice `collapsing` can't refuse, and gets both notices afterwards.
  bool collapse(Item, bool may_refuse);
  bool select(Item);  // `none` selects nothing. Opens the items around it, and scrolls to it
  Item current() const { return current_; }
  bool set_drop_target(Item);
  Item drop_target() const { return drop_target_; }
  bool scroll_to_top(Item);
  Item top() const { return branches_.at_row(scroll(Axis::vertical).position); }
  bool edit_label(Item);

  Item item_at(Point) const;  // on its row
  Aim aim_at(Point) const override;
  draw::ImageRef drag_image(Item, Rect& bounds) const;

  Cursor cursor_at(Point) const override;
  std::u16string tip_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;  // a screen reader presses one of the parts that describe() has listed

 protected:
  void paint(Canvas&) override;
  void restyled() override;
  bool on_key(Key) override;
  void on_character(char16_t) override;
  void on_mouse(const Mouse&) override;
  void on_focus(bool on) override {
    just_focused_ = on;
    tell_of_focus();
  }
  void on_enable(bool) override { cancel_edit(); }
  void on_scroll(Axis, int32_t) override;
  void on_timer(uint32_t) override;
  int32_t on_other(const Message&) override;

 private:
  // What the tree keeps of an item, besides its place in `branches_`.
  struct Entry {
    Content content;
    uint32_t birth = 0;         // from new_item_number(), since the numbers of `branches_` are used again
    Order order = Order::any;   // the order in which its children are known to be
    bool doomed = false;        // it is being removed, and takes no more children
    bool told_deleted = false;  // the notice `deleted` has been sent
    bool opening = false;       // `expand` is at work on it
  };
  // Names one item for good: after a notice, `alive` tells whether it is still there.
  struct Mark {
    Item item = none;
    uint32_t birth = 0;
  };
  // Where the parts of an item lie, in the client area.
  struct Row {
    Rect whole;
    Rect button;
    Rect state;
    Rect picture;
    Rect label;
    bool holds(Point p) const { return picture.contains(p) || label.contains(p); }
  };
  // From `picture` on, a press there selects the item.
  enum AimPart : uint8_t { on_row, on_button, on_box, on_picture, on_label };
  // A button that is held. It may still become a click or a drag.
  struct Press {
    Mouse::Button button;
    Point at;
    Mark on;
    bool renames;  // on the selected label, which is edited after a single click
  };

  // ---- tree_items.cpp
  Mark mark(Item item) const { return {item, entries_[item].birth}; }
  bool alive(Mark m) const { return branches_.has(m.item) && entries_[m.item].birth == m.birth; }
  int32_t tell(Code, Item item = none, Item other = none, std::optional<std::u16string> text = {});
  template <class Change>
  void keeping_top(const Change&);  // carries out the change, and the rows in the view stay where they are
  void remove_branch(Mark);
  void erase(Item);   // removes an item without children, and sends no notice
  void reveal(Item);  // opens the items around it
  void scroll_into_view(Item);
  void scroll_to_current();
  void close_others(Mark old, Item now);

  // ---- tree_paint.cpp
  void refresh();
  void measure_page();
  int32_t page_rows() const { return std::max(client().height / row_height_, 1); }
  Font font_of(Item) const;
  Row row(Item, int32_t number) const;
  Row row(Item item) const { return row(item, branches_.row_of(item)); }
  int32_t shift() const;  // of the rows, towards the side at which they begin
  int32_t column_x(int32_t level) const;
  Rect mirrored(Rect) const;
  bool looks_selected(Item) const;
  void paint_row(Canvas&, Item, const Row&) const;
  void paint_pictures(Canvas&, Item, const Row&) const;

  // ---- tree_input.cpp
  Item item_hit(Point) const;                      // the item that a press there selects
  Mark born_as(uint32_t birth, Item guess) const;  // an empty mark: the item has gone
  void press(const Mouse&);
  void release(const Mouse&);
  void follow(const Mouse&);
  void toggle(Item);
  void next_state(Item);
  bool move_by_key(Key);
  void place_edit();
  void end_edit(bool accept);
  void accept_edit() { end_edit(true); }
  void cancel_edit();
  void tell_of_focus();

  Branches branches_;
  std::deque<Entry> entries_;  // by number, with one for `none`, the top level. Growing moves no entry
  ItemNumbers births_;
  Item current_ = none;  // the selected one
  Item drop_target_ = none;
  Item hot_ = none;  // under the pointer, if the tree tracks it

  Style style_;
  Pictures pictures_;
  Pictures state_pictures_;
  int16_t overlays_[16] = {};
  int32_t indent_ = 16;
  int32_t row_height_ = 19;
  int32_t widest_ = 0;  // pixels: the widest of the rows that have been seen
  Font measured_font_;  // the font in which `widest_` was measured
  bool was_right_to_left_ = false;

  std::optional<Press> press_;
  Mark to_rename_;       // the item whose label is edited unless a second click follows soon
  Ref<LabelEdit> edit_;  // null while no label is edited
  Mark edited_;          // the item whose label is edited
  TypeAhead type_ahead_;
  bool told_focus_ = false;    // what the parent knows: the tree, or the edit in it, has the focus
  bool just_focused_ = false;  // the focus has just come, perhaps by the press that is handled next
};

}  // namespace kx::ui
