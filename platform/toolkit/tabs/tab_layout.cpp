// Places the tabs in rows along their side of the page, or in one row that scrolls.
#include "platform/toolkit/tabs/tab_control.h"

namespace kx::ui {
namespace {

using look::cut, look::Direction, look::opposite;
using enum Direction;

// These are pixels. The length of a tab is measured along the side of the page, and its thickness away from the page.
constexpr int32_t arrow_length = 16;
constexpr int32_t shortest_tab = 28;
constexpr int32_t thinnest_tab = 22;
constexpr int32_t padding_across = 4;  // above and below a label

// On these sides, the tabs of a row lie below each other.
bool upright(Direction side) { return side == left || side == right; }

// For each value of Position, the side of the page with the first tabs and the side with the other tabs.
constexpr std::pair<Direction, Direction> sides[] = {{up, up},      {left, left}, {right, right}, {down, down},
                                                     {left, right}, {up, down},   {right, left},  {down, up}};

// Cuts the place of the next tab off the free room of a row.
Rect cut_along(Rect& row, Direction side, int32_t length) { return cut(row, upright(side) ? up : left, length); }

// All tabs at one side of the page are a strip, which can have several rows. `first` is the first tab of a row, and
// `end` follows its last one.
struct Row {
  size_t first;
  size_t end;
  int32_t length;
};

// Each row takes as many tabs as fit, at least one.
std::vector<Row> broken_into_rows(const std::vector<int32_t>& lengths, int32_t room) {
  std::vector<Row> rows;
  for (size_t i = 0; i < lengths.size(); ++i) {
    if (rows.empty() || rows.back().length + lengths[i] > room) rows.push_back({.first = i, .end = i, .length = 0});
    ++rows.back().end;
    rows.back().length += lengths[i];
  }
  return rows;
}

// The earliest tab with which a row can begin, so that it has room for all tabs up to `last`.
int32_t first_to_reach(const std::vector<int32_t>& lengths, int32_t last, int32_t room) {
  int32_t first = last;
  room -= lengths[last];
  while (first > 0 && room >= lengths[first - 1]) {
    --first;
    room -= lengths[first];
  }
  return first;
}

}  // namespace

bool TabControl::turned(Direction side) const { return upright(side) != style_.perpendicular; }

Font TabControl::font_of(bool selected) const {
  Font result = font();
  constexpr int16_t bold = 700;
  if (selected && style_.bold_selected) result.weight = std::max(result.weight, bold);
  return result;
}

Size TabControl::label_size(const Tab& tab, const Font& font) const {
  const bool has_text = style_.texts && !tab.text.empty();
  const bool has_picture = style_.pictures && tab.picture;
  Size size{0, draw::metrics(font).height};
  if (has_text) size.width = draw::measure(tab.text, font, {.mnemonic = true}).width;
  if (has_text && has_picture) size.width += picture_gap;
  if (has_picture) {
    size.width += style_.picture_size.width;
    size.height = std::max(size.height, style_.picture_size.height);
  }
  return size;
}

// Answers the length of each of these tabs, and sets the thickness, which is the same for all tabs. Every tab has room
// for its label in bold letters, so that no tab moves when another one is selected.
std::vector<int32_t> TabControl::measure(const std::vector<int32_t>& tabs, int32_t& thickness) const {
  const Font widest_font = font_of(/*selected=*/true);
  const auto wanted = [&](const Tab& tab) {  // the size for a label that isn't perpendicular
    const Size label = label_size(tab, widest_font);
    return Size{std::max(label.width + 2 * padding, shortest_tab),
                std::max(label.height + 2 * padding_across, thinnest_tab)};
  };
  Size largest;
  for (const Tab& tab : tabs_) {
    if (!tab.visible) continue;
    const Size size = wanted(tab);
    largest = {std::max(largest.width, size.width), std::max(largest.height, size.height)};
  }
  thickness = style_.perpendicular ? largest.width : largest.height;
  std::vector<int32_t> lengths;
  for (const int32_t i : tabs) {
    if (style_.perpendicular) lengths.push_back(largest.height);
    else lengths.push_back(style_.fixed_width ? largest.width : wanted(tabs_[i]).width);
  }
  return lengths;
}

// Places all tabs of one side, and takes their room from `frame_`, which is left for the page.
void TabControl::lay_out_strip(int32_t strip, const std::vector<int32_t>& tabs, Direction side, bool show_selected) {
  if (tabs.empty()) return;
  int32_t thickness = 0;
  const std::vector<int32_t> lengths = measure(tabs, thickness);
  const int32_t room = upright(side) ? frame_.height : frame_.width;
  std::vector<Row> rows = broken_into_rows(lengths, room);

  if (rows.size() > 1 && !style_.multiline)
    return lay_out_scrolling(strip, tabs, lengths, cut(frame_, side, thickness), side, show_selected);

  // The outermost row is placed first. The row with the selected tab is placed last, so it touches the page. If the
  // selected tab isn't here, `chosen` is tabs.size().
  const size_t chosen = size_t(std::ranges::find(tabs, selected_) - tabs.begin());
  const auto nearest = std::ranges::find_if(rows, [&](const Row& r) { return chosen < r.end; });
  if (nearest != rows.end()) std::rotate(rows.begin(), nearest + 1, rows.end());
  const bool stretch = rows.size() > 1 && !style_.ragged && !style_.fixed_width;  // makes all rows equally long
  for (const Row& r : rows) {
    Rect row = cut(frame_, side, thickness);
    int32_t spare = stretch ? std::max(room - r.length, 0) : 0;  // the tabs get equal shares of this
    for (size_t i = r.first; i < r.end; ++i) {
      const int32_t share = spare / int32_t(r.end - i);
      spare -= share;
      places_[tabs[i]] = {cut_along(row, side, lengths[i] + share), side};
    }
  }
}

void TabControl::lay_out_scrolling(int32_t strip, const std::vector<int32_t>& tabs, const std::vector<int32_t>& lengths,
                                   Rect row, Direction side, bool show_selected) {
  const auto length_of = [side](Rect r) { return upright(side) ? r.height : r.width; };
  const int32_t room = length_of(row) - 2 * arrow_length;
  const int32_t most_skipped = first_to_reach(lengths, tabs.size() - 1, room);  // shows the last tab
  int32_t& skipped = skipped_[strip];
  const auto chosen = int32_t(std::ranges::find(tabs, selected_) - tabs.begin());
  const bool has_selected = chosen < int32_t(tabs.size());
  if (show_selected && has_selected) skipped = std::clamp(skipped, first_to_reach(lengths, chosen, room), chosen);
  skipped = std::clamp(skipped, 0, most_skipped);
  const Direction onwards = upright(side) ? down : right;
  arrows_.push_back({.bounds = cut(row, onwards, arrow_length),
                     .points = onwards,
                     .strip = strip,
                     .step = 1,
                     .possible = skipped < most_skipped});
  arrows_.push_back({.bounds = cut(row, onwards, arrow_length),
                     .points = opposite(onwards),
                     .strip = strip,
                     .step = -1,
                     .possible = skipped > 0});
  for (size_t i = skipped; i < tabs.size(); ++i) {
    // The last visible tab may be cut short. If less than the shortest possible tab is left, it isn't shown.
    const Rect place = cut_along(row, side, lengths[i]);
    if (length_of(place) >= std::min(lengths[i], shortest_tab)) places_[tabs[i]] = {place, side};
  }
}

void TabControl::lay_out(bool show_selected) {
  const auto [first_side, second_side] = sides[size_t(style_.position)];
  std::vector<int32_t> first;
  std::vector<int32_t> second;
  for (int32_t i = 0; i < count(); ++i) {
    if (!tabs_[i].visible) continue;
    const bool on_first_side = first_side == second_side || i <= selected_;
    if (on_first_side) first.push_back(i);
    else second.push_back(i);
  }
  frame_ = client();
  places_.assign(tabs_.size(), {});
  arrows_.clear();
  lay_out_strip(/*strip=*/0, first, first_side, show_selected);
  lay_out_strip(/*strip=*/1, second, second_side, show_selected);
  invalidate();
}

}  // namespace kx::ui
