// Where pages break.
#include <cmath>

#include "features/ravelin/views/pages/report.h"

namespace kx::ravelin {
namespace {

constexpr int32_t least_body = 40;  // even if margins, header and footer leave less
constexpr int32_t footer_gap = 8;

// Sets bands on a page with that much room, and answers where the next one begins.
Mark fill_page(Composer& composer, Mark at, int32_t room) {
  const Flow& flow = composer.flow();
  bool after_header = false;
  for (int32_t used = 0; at.spot != flow.end();) {
    if (used && flow.begins_page(at.spot)) break;
    const bool header = flow.is_group_header(at.spot);
    const int32_t height = composer.height(at.spot) - at.offset, left = room - used;
    int32_t needed = height, least = height;  // with the first row of its group, and with the beginning of that
    for (Spot spot = at.spot; flow.is_group_header(spot) && spot != flow.end();) {
      spot = flow.next(spot);
      const int32_t more = spot == flow.end() ? 0 : composer.height(spot);
      needed += more;
      least += std::min(more, least_body);
    }
    if (used && !after_header && needed > left && (needed <= room || (header && least > left))) break;
    if (height > left) {
      const int32_t cut = cut_between_lines(composer.compose(at.spot), at.offset, at.offset + left);
      return {at.spot, cut > at.offset || used ? cut : at.offset + left};
    }
    used += height;
    after_header = header;
    at = {flow.next(at.spot)};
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
  pages.scale = std::min(1., width / std::max(layout.width, 1));
  pages.room = {int32_t(std::lround(width / pages.scale)), int32_t(height / pages.scale)};
}

int32_t page_at(const Pagination& pages, Spot spot) {
  return std::max(int32_t(std::ranges::upper_bound(pages.starts, Mark{spot}) - pages.starts.begin()), 1);
}

bool depends_on_items(const Layout& layout) {
  return !layout.group_headers.empty() || layout.detail.grows || layout.header.grows || layout.footer.grows ||
         layout.totals.grows;
}

}  // namespace

void Report::changed(const Change& change) {
  if (change.kind == Change::definition) settings_.reset();
  const bool of_selection = change.kind == Change::selection || change.kind == Change::current;
  if (change.kind == Change::text || (of_selection && !store_.definition().watches_selection())) return;
  if ((change.kind == Change::item || of_selection) && layout_ && !depends_on_items(*layout_)) return;
  pagination_ = nullptr;
}

// Sums by page are the store's, which must hear of other paper.
void Report::use_paper(const print::Settings& settings) {
  if (settings_ && std::tie(settings_->printer, settings_->paper, settings_->landscape) ==
                       std::tie(settings.printer, settings.paper, settings.landscape))
    return;
  settings_ = settings;
  const Block& page = store_.definition().part(Kind::page);
  std::optional<print::Paper> paper = print::paper_named(page.text(u"paper"));
  if (!paper) paper = settings.paper;
  if (!paper) paper = print::paper_of(settings.printer.empty() ? print::default_printer() : settings.printer);
  paper_ = paper->turned(page.find(u"landscape") ? page.on(u"landscape") : settings.landscape);
  if (pagination_ && pagination_->paper != paper_) store_.tell({Change::heights});
}

// A height may depend on a page number, which then is that of the pages so far.
std::shared_ptr<const Pagination> Report::pagination() {
  if (in_the_making_ || pagination_) return in_the_making_ ? in_the_making_ : pagination_;
  if (!settings_) use_paper(printing::settings(store_.session));
  const auto pages = std::make_shared<Pagination>(Pagination{paper_});
  pages->starts.emplace_back();
  in_the_making_ = pages;
  const std::shared_ptr<void> done(nullptr, [this](void*) { in_the_making_ = nullptr; });
  const uint64_t version = store_.data_version();
  set_room(*pages, Composer(store_, layout_, Medium::paper, 0).layout());
  Composer composer(store_, layout_, Medium::paper, pages->room.width);
  const Flow& flow = composer.flow();
  pages->detail_step = flow.detail_of(0).step;
  for (Mark at = pages->starts[0] = {flow.first()}; !store_.stopped(); pages->starts.push_back(at)) {
    composer.calculator().page = int32_t(pages->starts.size());
    const int32_t row = std::min(at.spot.row, flow.rows());
    const int32_t footer = composer.height(composer.layout().footer, row);
    const int32_t edges = composer.height(composer.layout().header, row) + (footer ? footer + footer_gap : 0);
    at = fill_page(composer, at, std::max(pages->room.height - edges, least_body));
    if (at.spot == flow.end()) break;
  }
  if (version == store_.data_version() && !store_.stopped()) pagination_ = pages;
  return pages;
}

int32_t Report::count() {
  if (!printing_ && !in_the_making_) use_paper(printing::settings(store_.session));
  return int32_t(pagination()->starts.size());
}

int32_t Report::page_of(int32_t row) {
  const auto pages = pagination();
  return page_at(*pages, {row, pages->detail_step});
}

int32_t Report::page_of(const Block& element, int32_t row) {
  const auto pages = pagination();
  const Composer composer(store_, layout_, Medium::paper, 0);
  const Band* const band = composer.layout().band_of(element);
  return page_at(*pages, band ? composer.flow().spot_of(*band, row) : composer.flow().detail_of(row));
}

// In the definition's units.
double Report::measure(const Block& block, Text path) {
  const ui::look::OnPaper colors;
  if (!layout_ || layout_->definition != store_.hold_definition())
    layout_ = std::make_shared<Layout>(store_.session, store_.hold_definition());
  const Band* const band = layout_->band_of(block);
  const Item* const item = is_band(block.kind) ? nullptr : layout_->item_of(block);
  const Rect r = item ? item->bounds : Rect{0, 0, 0, band && is_band(block.kind) ? band->height : 0};
  const int32_t pixels = path == u"x" ? r.x : path == u"y" ? r.y : path == u"width" ? r.width : r.height;
  return std::round(pixels / layout_->definition->pixels_per_unit() * 10) / 10;
}

extern "C" Pages* kx_ravelin_pages(Store& store) { return new Report(store); }

}  // namespace kx::ravelin
