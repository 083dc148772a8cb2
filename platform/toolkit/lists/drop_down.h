// A field with a list that drops down, or that always shows below the field. In a new drop-down list, people can only
// choose items. If it is editable they can also type, and the field works like an Edit. list() gives access to the
// items. The bounds of the widget are those of the field. They include the list only if it always shows.
//
//   drop->list().add(u"Express");
//   drop->choose(0);
//   drop->on_code = [&](DropDown::Code code) { if (code == DropDown::selection_changed) use(drop->text()); };
#pragma once
#include "platform/toolkit/lists/list_box.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {

// The widget itself is the field. The list is a child of the widget, except while it is dropped down.
class DropDown : public Edit {
 public:
  // What a person has done. A click in the open list causes `accepted`, `closed` and `selection_changed`, in this
  // order. Keys select an item at once, even while the list is open.
  enum Code {
    selection_changed = 1,
    double_clicked,
    edit_changed = 5,  // the text has changed (Edit::changed)
    edit_updating,     // sent before edit_changed (Edit::updating)
    opening,           // a script can fill the list now
    closed,
    accepted,  // an item was chosen
    cancelled  // the open list was closed without a choice, such as by Escape
  };

  DropDown();
  ~DropDown() override;

  // Gets the codes in place of WM_COMMAND to the parent, and may end the widget. The base class Edit also has functions
  // that an owner can set. One is `listener`, which DropDown needs for itself. The other is `takes_key`, by which the
  // owner of a DropDown can see keys first.
  std::function<void(Code)> on_code;

  ListBox& list() const;
  void set_editable(bool);
  void set_shows_list(bool);                                       // the list always shows below the field
  void set_shows_arrow(bool);                                      // the button that opens the list
  void set_list_height(int32_t pixels) { list_height_ = pixels; }  // at most; less than two rows means ten
  void set_list_width(int32_t pixels) { list_width_ = pixels; }    // at least; -1: as the widest item
  bool editable() const { return editable_; }
  bool shows_list() const { return shows_list_; }
  Rect arrow() const;            // has no width if the arrow isn't shown
  int32_t field_height() const;  // the height for font and pictures, with the border

  // A field in which nobody can type shows the chosen item. For such a field, set_text chooses the item with that text,
  // or else the first item that begins with it.
  const std::u16string& text() const override;
  int32_t chosen() const { return list().current(); }
  // Sends no code. If there is no such item, the answer is false, no item is chosen, and the field is empty.
  bool choose(int32_t index);
  void list_changed();  // must be called when items have gone, or pictures have come or gone
  // A person has chosen an item since the list was opened, perhaps the one that was chosen before.
  bool has_choice = false;

  bool is_open() const { return popup_ != nullptr; }
  void open();
  void close(bool accept = false);  // with `accept`, the person has made a choice

  Aim aim_at(Point) const override;
  Cursor cursor_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 protected:
  Rect view() const override;
  void paint(Canvas&) override;
  void restyled() override;
  void on_begin() override;
  void on_end() override { popup_ = nullptr; }
  void on_text(std::u16string_view) override;
  void on_show(bool) override { close(); }
  void on_enable(bool) override {
    close();
    invalidate();
  }
  bool on_key(Key) override;
  void on_character(char16_t) override;
  bool composes() const override { return editable_ && Edit::composes(); }
  bool at_composition(Point at) const override { return !arrow().contains(at) && Edit::at_composition(at); }
  void on_mouse(const Mouse&) override;
  bool on_wheel(Axis, const Mouse&) override;
  void on_focus(bool) override;
  int32_t on_other(const Message&) override;

 private:
  class List;
  class Popup;
  Rect field() const;  // the client area without the list
  void place_list();
  void edited(Edit::Code);
  void step_to(int32_t index);  // a key chooses the item
  void pick(int32_t index);     // a click or Enter chooses the item
  void tell(Code);

  const Ref<List> list_;                // a child of popup_ while the list is dropped down, else of this widget
  Ref<Widget> popup_;                   // the window with the open list
  mutable std::u16string chosen_text_;  // stores the answer of text(), which is a reference
  int32_t list_height_ = 0;
  int32_t list_width_ = 0;
  bool editable_ = false;
  bool shows_list_ = false;
  bool shows_arrow_ = true;
  bool copying_ = false;  // true while an item's text is copied, which doesn't count as typing
  bool held_ = false;     // the mouse button that opened the list is still held
};

}  // namespace kx::ui
