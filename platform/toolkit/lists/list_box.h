// A list of texts, perhaps with pictures. Items are numbered from 0, and -1 stands for no item. The parent is only told
// of what a person does, not of changes by a program. A new list box has single selection and no border, and shows a
// vertical scroll bar if necessary.
#pragma once
#include <functional>
#include <map>

#include "platform/toolkit/lists/items.h"
#include "platform/toolkit/lists/sequence.h"
#include "platform/toolkit/widget.h"

namespace kx::ui {

// The owner fills the list, and a person selects items. A drop-down list uses a ListBox as a part of itself.
class ListBox : public Widget {
 public:
  // The list never sends `selection_cancelled`. The code is here because scripts have an event for it.
  enum Code { selection_changed = 1, double_clicked, selection_cancelled };  // sent in WM_COMMAND
  // With `multiple`, a click selects or deselects one item. With `extended`, a click selects only one item, and Ctrl or
  // Shift add more.
  enum class Selection : uint8_t { single, multiple, extended };

  ListBox();

  std::function<void(Code)> listener;  // called in place of WM_COMMAND to the parent; may end the list

  void set_sorted(bool);  // also sorts the present items
  void set_selection_mode(Selection);
  void set_tab_stops(std::vector<int32_t> in_letters);  // a single stop repeats
  void set_pictures(ItemPictures);
  void set_scrolls_across(bool);  // the widest item decides how far
  void set_airy();                // rows have space around their text even if the list has a font of its own
  bool sorted() const { return sorted_; }
  Selection selection_mode() const { return mode_; }

  // ---- Items
  int32_t count() const { return items_.size(); }
  bool has(int32_t index) const { return items_.has(index); }
  std::u16string item(int32_t index) const { return has(index) ? items_[index].text : std::u16string(); }
  int32_t add(std::u16string_view, int16_t picture = 0);  // adds at the end, or in order if the list is sorted
  int32_t insert(int32_t index, std::u16string_view, int16_t picture = 0);  // -1 if the index is beyond the end
  bool remove(int32_t index);
  void clear();
  // After the last item, a search goes on with the first. The case of letters is ignored.
  int32_t find(std::u16string_view prefix, int32_t after = -1) const;
  int32_t find_exact(std::u16string_view, int32_t after = -1) const;
  int32_t find_typed(std::u16string_view) const;  // what a person means who has typed this

  // ---- Selection
  int32_t current() const { return current_; }  // the selected item or, of several, the one for keys
  bool set_current(int32_t index);              // selects only this item and shows it; -1 selects none
  bool selected(int32_t index) const;
  void set_selected(int32_t index, bool);  // does nothing with single selection
  void select_all(bool);
  int32_t first_selected() const;
  int32_t selected_count() const;

  // ---- What is seen
  int32_t top() const { return scroll(Axis::vertical).position; }
  int32_t row_height() const;
  Size picture_room() const { return pictures_.room(); }
  int32_t widest();              // the width that the widest row needs
  int32_t item_at(Point) const;  // -1 if there is no item
  Aim aim_at(Point) const override;
  Rect item_bounds(int32_t index) const;
  void reveal(int32_t index);
  void paint_item(Canvas&, int32_t index, Rect, Color ink) const;  // paints picture and text
  void finish_press();  // ends selecting by the mouse even if its button is still held

  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override;

 protected:
  virtual void paint_row(Canvas&, int32_t index, Rect) const;
  Rect scrolled(Rect row) const;                // where the row's contents lie when the list is scrolled across
  int32_t key_target(Key, int32_t from) const;  // the item to which a key leads, or -1
  int32_t typed_target(char16_t, int32_t from);
  // The present index of the item with this number, or -1. It is first looked for at the index `guess`.
  int32_t index_of(uint32_t number, int32_t guess) const;
  void tell(Code);

  void paint(Canvas&) override;
  void restyled() override;
  bool on_key(Key) override;
  void on_character(char16_t) override;
  void on_mouse(const Mouse&) override;
  void on_timer(uint32_t) override;

 private:
  struct Item {
    std::u16string text;
    int16_t picture = 0;
    bool selected = false;  // not used with single selection, which uses current_
    uint32_t number = 0;
  };
  LabelOf labels() const;
  void measure_all();
  int32_t width_of(std::u16string_view);
  std::vector<int32_t> tab_stops() const;
  void set_scroll_ranges();
  int32_t hidden_across() const;  // how many pixels of each row's beginning are scrolled away
  void lose_number(const Item&);  // must be called before the item goes
  void go_to(int32_t index, Modifiers);
  void press(int32_t index, Modifiers);
  void follow(Point, uint32_t item);  // called when the mouse moves with its button held
  // While the mouse selects. Items are given by their numbers, since scripts may change the list.
  struct Press {
    Point at;             // where the mouse is
    uint32_t item = 0;    // the one that the mouse means
    uint32_t anchor = 0;  // the one where the selection begins
  };

  Sequence<Item> items_;
  ItemNumbers numbers_;
  ItemPictures pictures_;
  std::vector<int32_t> tab_stops_;
  std::vector<int32_t> measured_stops_;  // where tabs led when the texts were measured
  std::optional<TextWidths> ruler_;      // measures texts; exists after the first call of widest()
  std::map<int32_t, int32_t> widths_;    // each width of a text, with the number of items that have it
  TypeAhead type_ahead_;
  std::optional<Press> press_;
  int32_t current_ = -1;
  int32_t anchor_ = -1;              // where a selection with Shift begins
  int32_t selected_ = 0;             // how many are selected; not used with single selection
  mutable int32_t line_height_ = 0;  // 0 if it must be measured again
  Selection mode_ = Selection::single;
  bool sorted_ = false;
  bool scrolls_across_ = false;
  bool airy_ = false;
};

}  // namespace kx::ui
