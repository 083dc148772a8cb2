// Painting cross tables, and the dialog in which their expressions are changed.
#include "features/ravelin/charts/crosstab.h"

#include "features/ravelin/charts/graph_look.h"
#include "platform/toolkit/desktop.h"
#include "platform/toolkit/dialogs/dialog.h"
#include "features/ravelin/expression/expression.h"

namespace kx::ravelin {
namespace {

using draw::Align;
constexpr int32_t padding = 6;

// Column 0 has the categories and line 0 the series.
class Crosstab {
 public:
  Crosstab(const GraphElement& e, const GraphModel& model, int32_t width)
      : e_(e), model_(model), line_(crosstab_line_height(e)) {
    bold_.weight = 700;
    values_.format = e.block.text(u"format");
    const Expression* values = e.block.expression(u"values.from");
    if (values->type == type_decimal || values->type == type_double || values->type == type_real) choose_places();
    measure(width);
  }

  void paint(draw::Canvas& canvas) const {
    const draw::Canvas::Clipped restored(canvas, canvas.clip());
    const Rect seen = canvas.clip();
    const Color rule = e_.ink.faded(.15);
    const int32_t top = has_title(e_) ? line_ : 0;
    if (top)
      canvas.label(e_.block.text(u"title"), {0, 0, width_, line_}, bold_, e_.ink,
                   {.ellipsis = true, .for_paper = e_.for_paper});
    canvas.fill({0, top, edges_.back(), line_}, e_.ink.faded(.06));
    const int32_t last = std::min(int32_t(model_.categories().size()), (seen.bottom() - top) / line_);
    for (int32_t line = std::max(0, (seen.y - top) / line_); line <= last; ++line) {
      const int32_t y = top + line * line_;
      for (size_t column = 0; column + 1 < edges_.size() && edges_[column] < seen.right(); ++column) {
        const Rect cell{edges_[column] + padding, y, edges_[column + 1] - edges_[column] - 2 * padding, line_ - 1};
        canvas.label(text(size_t(line), column), cell, line ? font_ : bold_, e_.ink,
                     {.align = column ? Align::right : Align::left, .ellipsis = true, .for_paper = e_.for_paper});
      }
      canvas.fill({0, y + line_ - 1, edges_.back(), 1}, line ? rule : e_.ink.faded(.4));
    }
  }

  GraphHit at(draw::Point p) const {
    const int32_t line = p.y / line_ - has_title(e_),
                  column = int32_t(std::ranges::upper_bound(edges_, p.x) - edges_.begin()) - 1;
    if (line < 0) return {GraphPart::title};
    if (line > std::ssize(model_.categories()) || column < 0 || column > std::ssize(model_.series())) return {};
    return {line && column ? GraphPart::data
            : line         ? GraphPart::category
            : column       ? GraphPart::series
                           : GraphPart::itself,
            column, line};
  }

  static bool has_title(const GraphElement& e) { return !e.block.text(u"title").empty(); }

 private:
  std::u16string text(size_t line, size_t column) const {
    if (!line) return column ? TextLook().formatted(model_.series()[column - 1].label) : u"";
    return column ? values_.formatted(model_.value(column - 1, line - 1), usual_format_)
                  : TextLook().formatted(model_.categories()[line - 1]);
  }

  // Without a format, fractions stand under one another all the same.
  void choose_places() {
    for (const GraphModel::Series& series : model_.series())
      for (const GraphModel::Point& point : series.points)
        if (point.value.type == type_double && point.value.number != std::trunc(point.value.number))
          return void(usual_format_ = u"0.00");
  }

  // Each column is as wide as its longest texts. Room that is left is shared; when it lacks, the letters get smaller.
  void measure(int32_t width) {
    width_ = width;
    std::vector<int32_t> widths;
    int64_t total = 0;
    for (size_t column = 0; column <= model_.series().size(); ++column) {
      std::u16string longest;
      for (size_t line = 1; line <= model_.categories().size(); line += model_.categories().size() / 2000 + 1)
        if (std::u16string cell = text(line, column); cell.size() > longest.size()) longest = std::move(cell);
      const draw::Label how{.for_paper = e_.for_paper};
      const int32_t body = draw::measure(longest, font_, how).width * 11 / 10,
                    head = draw::measure(text(0, column), bold_, how).width + 1;
      total += widths.emplace_back(std::min(std::max(body, head), std::max(width / 2, 60)) + 2 * padding);
    }
    const double factor = std::max(double(width) / double(total), .4);
    if (factor < 1) bold_.height = font_.height = float((font_.height > 0 ? font_.height : 12) * factor * .85);
    for (const int32_t own : widths) edges_.push_back(int32_t(std::min(edges_.back() + own * factor + .5, 1e9)));
    if (factor > .4) edges_.back() = width;
  }

  const GraphElement& e_;
  const GraphModel& model_;
  const int32_t line_;
  draw::Font font_ = e_.font, bold_ = e_.font;
  TextLook values_;
  Text usual_format_;
  int32_t width_ = 0;
  std::vector<int32_t> edges_{0};
};

Block* first_crosstab(Block& block) {
  if (block.kind == Kind::crosstab) return &block;
  for (Block& child : block.children)
    if (Block* found = first_crosstab(child)) return found;
  return nullptr;
}

}  // namespace

int32_t crosstab_line_height(const GraphElement& e) { return draw::metrics(e.font).height + 6; }

int32_t crosstab_height(const GraphElement& e) {
  const DefinitionPtr held = e.store.hold_definition();
  const int64_t lines = std::ssize(model_of(e)->categories()) + 1 + Crosstab::has_title(e);
  return int32_t(std::min<int64_t>(lines * crosstab_line_height(e), 100'000'000));
}

void paint_crosstab(draw::Canvas& canvas, Rect area, const GraphElement& e, const GraphModel& model) {
  const draw::Canvas::Within within(canvas, area);
  Crosstab(e, model, area.width).paint(canvas);
}

GraphHit crosstab_hit(draw::Size size, const GraphElement& e, const GraphModel& model, draw::Point p) {
  return Crosstab(e, model, size.width).at(p);
}

bool crosstab_dialog(Store& store) {
  const StorePtr held = store.shared_from_this();
  Block root = store.definition().root();
  const Block* const table = first_crosstab(root);
  if (!table) return store.fail(u"there is no cross table");
  if (!ui::desktop().has_user()) return store.fail(u"there is no display");
  constexpr std::pair<Text, Text> rows[] = {
      {u"&Rows", u"category.from"}, {u"&Columns", u"series.from"}, {u"&Values", u"values.from"}};
  const auto dialog = std::make_shared<ui::Dialog>(u"Cross Table");
  std::vector<ui::Ref<ui::Edit>> edits;
  for (const auto& [label, path] : rows) edits.push_back(dialog->add_edit(label, table->text(path)));
  dialog->may_finish = [&](int32_t) {
    if (store.stopped()) return true;
    const bool taken = store.change_definition([&](Block& now) {
      Block* const changed = first_crosstab(now);
      for (size_t i = 0; changed && i < edits.size(); ++i) changed->set(rows[i].second, edits[i]->text());
    });
    if (taken) return true;
    const auto box = std::make_shared<ui::Dialog>(u"Cross Table");
    box->set_sign(draw::Sign::warning);
    box->add_text(store.error());
    return box->run({u"OK"}), false;
  };
  return dialog->run({u"OK", u"Cancel"}) == 0 ? !store.stopped() : store.fail(u"the dialog was cancelled");
}

}  // namespace kx::ravelin
