// Where pages break. Bands are set on a page as long as they fit; those that belong together go on to the next page
// together, and only what no page can hold is cut.
#include <cmath>

#include "features/ravelin/views/pages/report.h"

namespace kx::ravelin {
namespace {

// In pixels.
constexpr int32_t least_body = 40;  // even if margins, header and footer leave less
constexpr int32_t footer_gap = 8;

// Bands that no page shall part, from a mark on: such as the headers of a group and its first row.
struct Unit {
  Unit(Composer& composer, Mark from) : offset(from.offset) {
    const Flow& flow = composer.flow();
    for (Spot spot = from.spot;; spot = next) {
      int32_t band_height = composer.height(spot);
      if (bands.empty()) band_height -= offset;
      bands.emplace_back(spot, band_height);
      height += band_height;
      next = flow.next(spot);
      if (!flow.belong_together(spot, next)) break;
    }
  }
  int32_t offset_of(size_t index) const { return index ? 0 : offset; }

  std::vector<std::pair<Spot, int32_t>> bands;  // with their heights
  const int32_t offset;                         // so much of the first band stands on earlier pages
  int64_t height = 0;                           // of all bands, without what stands on earlier pages
  Spot next;                                    // the first band behind the unit
};

// How much of a unit must fit on the page where it begins, if no page can hold all of it: the bands up to the one that
// is cut, and the beginning of that. `page` is the height of a whole page for bands, here and below.
int32_t least_height(Composer& composer, const Unit& unit, int32_t page) {
  int32_t least = 0;
  for (const auto& [spot, height] : unit.bands) {
    if (least + height > page) {
      const int32_t beginning = beginning_of(composer.compose(spot), page);
      return least + std::max(std::min(height, least_body), beginning);
    }
    least += height;
  }
  return least;
}

// Where a page ends if the unit's band with this index doesn't fit into the height `left` that is free. If the next
// page would begin with the whole band, the last lines of the band before it go there, too, if that band has several.
// `empty`: nothing stands on the page so far, so something must. cut_between_lines() answers where it begins to look if
// it finds no place to cut.
Mark cut(Composer& composer, const Unit& unit, size_t index, int32_t left, int32_t page, bool empty) {
  const auto [spot, height] = unit.bands[index];
  const int32_t from = unit.offset_of(index);
  const int32_t end = cut_between_lines(composer.compose(spot), from, from + left, page);
  if (end > from) return {spot, end};
  if (!index) return {spot, empty ? from + left : from};

  const auto [before, height_before] = unit.bands[index - 1];
  const int32_t from_before = unit.offset_of(index - 1);
  const int32_t limit = from_before + height_before - 1;  // so that at least its last line goes on
  const int32_t end_before = cut_between_lines(composer.compose(before), from_before, limit, page);
  const bool is_detail = before.step == composer.flow().detail_of(0).step;  // headers of groups stay whole
  if (is_detail && end_before > from_before) return {before, end_before};
  return {spot};
}

// Sets bands on a page. `room` is the height that is free on it, and `page` that of a whole page. Answers where the
// next page begins.
Mark fill_page(Composer& composer, Mark at, int32_t room, int32_t page) {
  const Flow& flow = composer.flow();
  for (int32_t left = room; at.spot != flow.end();) {
    const bool empty = left == room;  // nothing stands on the page so far
    if (!empty && flow.begins_page(at.spot)) break;
    const Unit unit(composer, at);
    if (!empty && unit.height > left) {
      const bool fits_on_next = unit.height <= page;
      if (fits_on_next || least_height(composer, unit, page) > left) break;
    }
    for (size_t i = 0; i < unit.bands.size(); ++i) {
      const auto [spot, height] = unit.bands[i];
      if (height > left) {
        // No page begins with the empty foot of a band.
        const int32_t content = end_of_content(composer.compose(spot)) - unit.offset_of(i);
        if (content > left) return cut(composer, unit, i, left, page, empty);
        return {flow.next(spot)};
      }
      left -= height;
    }
    at = {unit.next};
  }
  return at;
}

void set_room(Pagination& pages, const Layout& layout) {
  const Definition& definition = *layout.definition;
  const auto margin = [&](Text side) {
    return definition.effective_number(definition.part(Kind::page), side) * definition.pixels_per_unit();
  };
  pages.left = margin(u"margin.left");
  pages.top = margin(u"margin.top");
  const double width = std::max<double>(pages.paper.width - pages.left - margin(u"margin.right"), least_body);
  const double height = std::max<double>(pages.paper.height - pages.top - margin(u"margin.bottom"), least_body);
  pages.sheets = sheets_for(layout, int32_t(width));
  const double scale = pages.sheets.scale;
  pages.room = {int32_t(std::lround(width / scale)), int32_t(height / scale)};
}

// The number of the page on which a band begins, from 1.
int32_t page_at(const Pagination& pages, Spot spot) {
  return std::max(int32_t(std::ranges::upper_bound(pages.starts, Mark{spot}) - pages.starts.begin()), 1);
}

// Whether another value can move the page breaks: by a new group, or a band that grows.
bool depends_on_items(const Layout& layout) {
  if (!layout.group_headers.empty()) return true;
  const auto grows = [](const Band* band) { return band->grows; };
  return std::ranges::any_of(layout.bands(), grows);
}

}  // namespace

// Forgets the pages, unless the change can't have moved any break.
void Report::changed(const Change& change) {
  if (change.kind == Change::definition) settings_.reset();  // the definition may name other paper
  if (change.kind == Change::text) return;                   // somebody types, and the item has its old value still
  const bool of_selection = change.kind == Change::selection || change.kind == Change::current;
  if (of_selection && !store_.definition().watches_selection()) return;
  const bool of_items = change.kind == Change::item || of_selection;
  if (of_items && layout_ && !depends_on_items(*layout_)) return;
  pagination_ = nullptr;
}

// Takes the paper that the definition names, else that of the settings, else what the printer usually has.
void Report::use_paper(const print::Settings& settings) {
  const auto paper_in = [](const print::Settings& from) { return std::tie(from.printer, from.paper, from.landscape); };
  if (settings_ && paper_in(*settings_) == paper_in(settings)) return;
  settings_ = settings;
  const Block& page = store_.definition().part(Kind::page);
  std::optional<print::Paper> paper = print::paper_named(page.text(u"paper"));
  if (!paper) paper = settings.paper;
  if (!paper) paper = print::paper_of(settings.printer.empty() ? print::default_printer() : settings.printer);
  bool landscape = settings.landscape;
  if (page.find(u"landscape")) landscape = page.on(u"landscape");
  paper_ = paper->turned(landscape);
  // Also the store must hear of other paper, since it keeps the sums by page.
  if (pagination_ && pagination_->paper != paper_) store_.tell({Change::heights});
}

// A height may depend on a page number: whoever asks for that meanwhile gets the pages so far.
std::shared_ptr<const Pagination> Report::pagination() {
  if (in_the_making_) return in_the_making_;
  if (pagination_) return pagination_;
  if (!settings_) use_paper(printing::settings(store_.session));
  const auto pages = std::make_shared<Pagination>(Pagination{paper_});
  pages->starts.emplace_back();  // never empty, whoever asks; the real start of the first page is set below
  in_the_making_ = pages;
  // Runs at the end of this function, however it is left.
  const std::shared_ptr<void> done(nullptr, [this](void*) { in_the_making_ = nullptr; });
  const uint64_t version = store_.data_version();
  // Only the layout is wanted of this composer, since the room on the page follows from it.
  set_room(*pages, Composer(store_, layout_, Medium::paper, /*room=*/0).layout());

  Composer composer(store_, layout_, Medium::paper, pages->room.width);
  const Flow& flow = composer.flow();
  pages->detail_step = flow.detail_of(0).step;
  pages->starts[0] = {flow.first()};
  for (Mark at = pages->starts[0]; !store_.stopped(); pages->starts.push_back(at)) {
    const auto number = int32_t(pages->starts.size());
    composer.calculator().page = number;          // for @page
    composer.calculator().page_of_sums = number;  // for sum(VALUE per page)
    const int32_t row = std::min(at.spot.row, flow.rows());
    const int32_t footer = composer.height(composer.layout().footer, row);
    const int32_t header = composer.height(composer.layout().header, HeaderRow(composer, at).row);
    int32_t body = pages->room.height - header;
    if (footer) body -= footer + footer_gap;
    body = std::max(body, least_body);
    int32_t repeated = 0;  // the headings of a cross table that goes on here
    if (at.offset) repeated = repeated_at(composer.compose(at.spot), at.offset).height;
    at = fill_page(composer, at, std::max(body - repeated, least_body), body);
    if (at.spot == flow.end()) break;
  }
  add_further_sheets(flow, *pages);
  // The pages are kept unless a script has changed the store meanwhile.
  const bool holds = version == store_.data_version() && !store_.stopped();
  if (holds) pagination_ = pages;
  return pages;
}

// Pages without anything of their own on a further sheet, such as those with only totals, don't have it.
void Report::add_further_sheets(const Flow& flow, Pagination& pages) const {
  const auto has_sheet = [&](size_t page, size_t sheet) {
    const Mark end = page + 1 < pages.starts.size() ? pages.starts[page + 1] : Mark{flow.end()};
    for (Spot spot = pages.starts[page].spot; Mark{spot} < end; spot = flow.next(spot))
      if (pages.sheets.has(flow.band(spot), sheet)) return true;
    return false;
  };
  for (size_t sheet = 1; sheet < pages.sheets.ends.size(); ++sheet)
    for (size_t page = 0; page < pages.starts.size(); ++page)
      if (has_sheet(page, sheet)) pages.further.push_back({page, sheet});
}

int32_t Report::count() {
  if (!printing_ && !in_the_making_) use_paper(printing::settings(store_.session));
  return int32_t(pagination()->count());
}

int32_t Report::page_of(int32_t row) {
  const auto pages = pagination();
  return page_at(*pages, {row, pages->detail_step});
}

int32_t Report::page_of(const Block& element, int32_t row) {
  const auto pages = pagination();
  const Composer composer(store_, layout_, Medium::paper, /*room=*/0);  // only for its layout and flow
  const Band* const band = composer.layout().band_of(element);
  if (!band) return page_at(*pages, composer.flow().detail_of(row));
  return page_at(*pages, composer.flow().spot_of(*band, row));
}

// In the definition's units.
double Report::measure(const Block& block, Text property) {
  const ui::look::OnPaper colors;  // while this lives, the colours for paper hold, and the layout takes them
  if (!layout_ || layout_->definition != store_.hold_definition())
    layout_ = std::make_shared<Layout>(store_.session, store_.hold_definition());
  Rect bounds;
  if (is_band(block.kind)) {
    if (const Band* const band = layout_->band_of(block)) bounds.height = band->height;
  } else if (const Item* const item = layout_->item_of(block)) {
    bounds = item->bounds;
  }
  int32_t pixels = bounds.height;
  if (property == u"x") pixels = bounds.x;
  else if (property == u"y") pixels = bounds.y;
  else if (property == u"width") pixels = bounds.width;
  return std::round(pixels / layout_->definition->pixels_per_unit() * 10) / 10;  // with one decimal
}

// A store looks this function up by its name, once it has loaded this library.
extern "C" Pages* kx_ravelin_pages(Store& store) { return new Report(store); }

}  // namespace kx::ravelin
