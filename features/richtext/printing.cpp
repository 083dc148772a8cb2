// The pages of a rich text, and putting them into a print job. Paper is measured in pixels, 96 to the inch.
#include <cmath>

#include "features/printing/printing.h"
#include "features/ravelin/store/store.h"
#include "features/richtext/richtext.h"

namespace kx::richtext {

// Asking a printer takes time, so its answer is kept.
print::Paper RichText::paper() {
  if (const std::optional<draw::Size> own = document().page.paper)
    return {double(own->width) / twips_per_pixel, double(own->height) / twips_per_pixel};
  const print::Settings& settings = printing::settings(session);
  if (settings.paper) return settings.paper->turned(settings.landscape);
  const bool is_known = printer_ && printer_->first == settings.printer;
  if (!is_known) {
    std::u16string asked = settings.printer;
    if (asked.empty()) asked = print::default_printer();
    printer_ = {settings.printer, print::paper_of(asked)};
  }
  return printer_->second.turned(settings.landscape);
}

Pages RichText::pages_of(const Document& document) {
  const auto [width, height] = paper();
  return {document, {int32_t(std::lround(width)), int32_t(std::lround(height))}, has_bands};
}

std::shared_ptr<const Pages> RichText::pages() {
  const std::tuple now{revision(), has_bands, paper()};
  if (pages_for_ != now) {
    pages_for_ = now;
    pages_ = std::make_shared<Pages>(pages_of(document()));
  }
  return pages_;
}

// While a row is printed, the fields show its values, so that the events of its pages see them.
bool RichText::print(print::Job& job, const print::PageRange& range, const BeforePage& before_page) {
  if (printing()) return false;
  const ravelin::StorePtr store = source();
  // Events run between the pages. While the rows are held, these events can't add, drop or move any. (A hold can't be
  // copied or moved, so an optional one is made on the heap.)
  const std::unique_ptr<ravelin::Rows::Hold> rows(store ? new auto(store->hold_rows()) : nullptr);
  const int32_t last_row = store ? store->row_count() : 0;
  const int32_t first_row = std::min(1, last_row);  // 0 stands for a text without rows
  bool goes_on = true;
  int32_t in_job = 0;
  for (int32_t row = first_row; row <= last_row && goes_on; ++row) {
    printed_row_ = row;
    fetch();
    const std::shared_ptr<const Pages> copy = pages();
    const print::Paper sheet = paper();
    bool has_begun = false;
    for (int32_t page = 1; page <= copy->count() && goes_on; ++page) {
      ++in_job;
      if (!range.has(in_job)) continue;
      const bool is_wanted = !before_page || before_page({page, copy->count(), row, in_job});
      const bool has_ended = store && store->stopped();
      goes_on = is_wanted && job.is_open() && !has_ended;
      if (!goes_on) break;
      if (!has_begun) job.begin_sheet();  // no letter begins on the back of another one
      has_begun = true;
      copy->paint(job.begin_page(sheet), page, document());
      job.end_page();
    }
  }
  printed_row_.reset();
  fetch();  // the fields show the current row again
  return goes_on;
}

}  // namespace kx::richtext
