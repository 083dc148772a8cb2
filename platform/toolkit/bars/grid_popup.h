// What drops down from a toolbar's button: cells in rows, of which one can be chosen with the mouse or the arrow keys.
#pragma once
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/look.h"

namespace kx::ui {

// A class that derives from this one fills the cells and paints them.
class GridPopup : public Widget {
 public:
  struct Cell {
    std::u16string tip;
    bool enabled = true;
  };

  void open(Widget& owner, Rect button_on_screen, look::Direction);
  bool empty() const { return cells_.empty(); }

  std::u16string tip_at(Point) const override;
  void describe(Accessible&) const override;
  void on_invoke(uint16_t part) override { choose(part - 1); }  // parts count from 1
  void on_dismiss() override { choose(no_cell); }

 protected:
  static constexpr int32_t no_cell = -1;

  // `state`: the look's `hot`, and `pressed` for the selected cell.
  virtual void paint_cell(Canvas&, size_t cell, Rect, unsigned state) const = 0;
  virtual void selected(std::optional<size_t>) {}  // the mouse is held down on this cell; nothing: the popup has closed
  virtual void chosen(size_t cell) = 0;            // the popup has closed, and this is the choice

  std::vector<Cell> cells_;
  Size cell_size_;
  int32_t columns_ = 1;
  int32_t selected_ = no_cell;  // the choice until now, then the cell on which the mouse is held down

 private:
  void paint(Canvas&) override;
  void on_mouse(const Mouse&) override;
  void on_end() override { keys_.reset(); }
  bool take_key(const Message&);
  Rect bounds_of(int32_t cell) const;
  int32_t cell_at(Point) const;
  // As a size_t, no_cell is larger than the number of any cell.
  bool can_choose(int32_t cell) const { return size_t(cell) < cells_.size() && cells_[size_t(cell)].enabled; }
  void select(int32_t cell);
  void choose(int32_t cell);

  Ref<Desktop::Watcher> keys_;
  int32_t hot_ = no_cell;  // the cell under the pointer, or that the arrow keys have reached
  bool held_ = false;      // the mouse was pressed on a cell, and not let go yet
};

}  // namespace kx::ui
