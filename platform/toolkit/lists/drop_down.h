// A field with a list that drops down from it, or that always shows below it. At first people can only choose from the
// list; in an editable field they can also type, and then it is an Edit in all else. The items are filled in through
// list(). The widget's bounds are those of the field, with the list only if that always shows.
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
  // What a person has done. A click in the open list tells `accepted`, `closed`, `selection_changed`, in this order.
  // Keys select at once, also while the list is open.
  enum Code {
    selection_changed = 1,
    double_clicked,
    edit_changed = 5,  // the text has changed (Edit::changed)
    edit_updating,     // the same, but told first (Edit::updating)
    opening,           // the time to fill the list
    closed,
    accepted,  // an item was chosen
    cancelled  // the open list was left without choosing, such as by Escape
  };

  DropDown();
  ~DropDown() override;

  // Hears the codes, in place of WM_COMMAND to the parent; it may end the widget. Of Edit's functions, the field uses
  // `listener` itself. `takes_key` is free for an owner who wants to see keys first.
  std::function<void(Code)> on_code;

  ListBox& list() const;
  void set_editable(bool);
  void set_shows_list(bool);                                       // always, below the field and within the bounds
  void set_shows_arrow(bool);                                      // the button that opens the list
  void set_list_height(int32_t pixels) { list_height_ = pixels; }  // at most; if that is below two rows: ten rows
  void set_list_width(int32_t pixels) { list_width_ = pixels; }    // at least; 0: the field's, -1: the widest item's
  bool editable() const { return editable_; }
  bool shows_list() const { return shows_list_; }
  Rect arrow() const;            // without width when it isn't shown
  int32_t field_height() const;  // with the border: what suits font and pictures

  // A field in which nobody can type shows the chosen item. There set_text chooses the item with that text, or else the
  // first that begins with it.
  const std::u16string& text() const override;
  int32_t chosen() const { return list().current(); }
  bool choose(int32_t index);  // tells nobody. False: there is no such item, so none is chosen and the field is empty
  void list_changed();         // to be called when items have gone, or pictures have come or gone

  bool is_open() const { return popup_ != nullptr; }
  void open();
  void close(bool accept = false);  // accept: what the field shows is the person's choice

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
  Rect field() const;  // the client area without the list
  void place_list();
  void edited(Edit::Code);
  void step_to(int32_t index);  // a key or the wheel chooses the item
  void pick(int32_t index);     // a click or Enter does
  void tell(Code);

  const Ref<List> list_;                // a child of the field, and of the popup while that is open
  Ref<Widget> popup_;                   // the window with the open list
  mutable std::u16string chosen_text_;  // what text() has answered, which is a reference
  int32_t list_height_ = 0;
  int32_t list_width_ = 0;
  bool editable_ = false;
  bool shows_list_ = false;
  bool shows_arrow_ = true;
  bool copying_ = false;  // an item's text goes into the edit, which isn't told as if it had been typed
  bool held_ = false;     // the button whose press opened the list is still down
};

}  // namespace kx::ui
