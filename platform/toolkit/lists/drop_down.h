// A field with a list that drops down from it, or always shows below it. It begins as one that only chooses; an
// editable one is an Edit in all else. Fill it through list(). Its bounds are those of what always shows.
//
//   drop->list().add(u"Express");
//   drop->choose(0);
//   drop->on_code = [&](DropDown::Code code) { if (code == DropDown::selection_changed) use(drop->text()); };
#pragma once
#include "platform/toolkit/lists/list_box.h"
#include "platform/toolkit/text/edit.h"

namespace kx::ui {

// The field is the widget itself, the list a child of it.
class DropDown : public Edit {
 public:
  // A pick by the mouse tells `accepted`, `closed`, `selection_changed`. Keys select at once, also in the open list.
  enum Code {
    selection_changed = 1,
    double_clicked,
    edit_changed = 5,
    edit_updating,
    opening,
    closed,
    accepted,
    cancelled
  };

  DropDown();
  ~DropDown() override;

  // In place of WM_COMMAND to the parent; it may end the widget. Edit's `listener` is taken; `takes_key` is asked
  // first.
  std::function<void(Code)> on_code;

  ListBox& list() const;
  void set_editable(bool);
  void set_shows_list(bool);                                       // below the field, within the bounds
  void set_shows_arrow(bool);                                      // else only keys and `open` drop the list
  void set_list_height(int32_t pixels) { list_height_ = pixels; }  // the most; less than two rows: ten rows
  void set_list_width(int32_t pixels) { list_width_ = pixels; }    // the least; 0: the field's, -1: the widest item's
  bool editable() const { return editable_; }
  bool shows_list() const { return shows_list_; }
  Rect arrow() const;
  int32_t field_height() const;  // with the border: what suits font and pictures

  // A field that only chooses shows its selected item; set_text selects the item that is that text, or else begins so.
  const std::u16string& text() const override;
  int32_t chosen() const { return list().current(); }
  bool choose(int32_t index);  // tells nobody. Where there is no such item, nothing is chosen and the field is empty
  void list_changed();         // after items or pictures have come or gone

  bool is_open() const { return popup_ != nullptr; }
  void open();
  void close(bool accept = false);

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
  void on_composition(std::u16string_view, size_t caret) override;
  void on_mouse(const Mouse&) override;
  bool on_wheel(Axis, const Mouse&) override;
  void on_focus(bool) override;
  int32_t on_other(const Message&) override;

 private:
  class List;
  class Popup;
  Rect field() const;
  void place_list();
  void edited(Edit::Code);
  void step_to(int32_t index);
  void pick(int32_t index);
  void tell(Code);

  const Ref<List> list_;  // a child of the field, and of the popup while that is open
  Ref<Widget> popup_;
  mutable std::u16string chosen_text_;
  int32_t list_height_ = 0;
  int32_t list_width_ = 0;
  bool editable_ = false;
  bool shows_list_ = false;
  bool shows_arrow_ = true;
  bool copying_ = false;  // an item's text into the edit
  bool held_ = false;     // the press that opened the list goes on
};

}  // namespace kx::ui
