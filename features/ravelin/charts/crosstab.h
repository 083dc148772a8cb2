// A model as a table: categories down, series across. One that is wider than its room goes on below itself, in blocks
// that each have the names of the lines and the headings. Once made it needs no store, and painting it runs no script.
#pragma once
#include "features/ravelin/charts/elements.h"
#include "features/ravelin/charts/graph_look.h"
#include "features/ravelin/graphs/graphs.h"

namespace kx::ravelin {

class Crosstab {
 public:
  // It fills `width`, and becomes wider up to `most` if its figures need that.
  Crosstab(const GraphElement&, ModelPtr, int32_t width, int32_t most);

  draw::Size size() const { return {edges_.back(), end_of(blocks_ - 1)}; }
  void paint(draw::Canvas&, Rect area) const;
  GraphHit at(draw::Point) const;

  // For pages: heights from the table's top.
  struct Stretch {
    int32_t from = 0;
    int32_t to = 0;
  };
  // What a page mustn't cut at the height `y`: a line, the headings with the first line, or all of a block. `start` is
  // where the page begins in the table, and `page` its height.
  Stretch whole_at(int32_t y, int32_t start, int32_t page) const;
  Stretch headings_for(int32_t y) const;  // what a page that begins there repeats; empty: nothing

 private:
  void measure();
  void arrange(int32_t width, int32_t most);
  void paint_line(draw::Canvas&, Rect area, size_t block, size_t line, int32_t y) const;
  std::u16string text(size_t line, size_t column) const;

  size_t lines() const { return model_->categories().size() + 1; }  // with the headings
  int32_t top_of(size_t block) const;
  int32_t end_of(size_t block) const { return top_of(block) + int32_t(lines()) * line_; }
  size_t block_at(int32_t y) const;  // or above it

  const ModelPtr model_;
  const std::u16string title_;
  const std::u16string format_;
  const draw::Color ink_;
  const bool for_paper_;
  const draw::Font font_;
  draw::Font bold_;
  const int32_t line_;
  std::shared_ptr<const TableMeasures> measures_;
  std::vector<int32_t> edges_{0};  // of the names, and of the columns in a block
  size_t across_ = 0;              // columns in a block
  size_t blocks_ = 1;
};

// The data of a graph or cross table, as the element's expressions make it of the rows.
ModelPtr model_of(const GraphElement&);

}  // namespace kx::ravelin
