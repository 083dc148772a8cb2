// Pages on their way to a printer, into a script's job, or into a file.
#include "features/ravelin/views/pages/report.h"
#include "features/windows/window.h"
#include "runtime/classes/info.h"
#include "runtime/typedef/ids/datastore.h"
#include "runtime/typedef/ids/ravelin.h"
#include "runtime/typedef/ids/types.h"
#include "runtime/typedef/ids/window.h"
#include "runtime/values/values.h"

namespace kx::ravelin {
namespace {

// What a person knows the report by: the control's title, the headline (a label that comes first in the header), or the
// window's title; else the definition's name.
std::u16string title_of(const Store& store) {
  OB_OBJECT_BASE* const object = store.object();
  const bool control = object && ob_get_obinst_system_class(store.session, object) == ids::type::ravelin;
  if (control && !string_field(object, ids::ravelin::title).empty())
    return std::u16string(string_field(object, ids::ravelin::title));
  const std::vector<Block>& header = store.definition().part(Kind::header).children;
  if (!header.empty() && header[0].kind == Kind::label && !header[0].text(u"text").empty())
    return std::u16string(header[0].text(u"text"));
  const Ref<CtlData> record = control ? FN_GetObjectWindowRecord(object) : nullptr;
  if (const Ref<WindowRecord> window = record ? record->window() : nullptr) {
    const std::u16string title(window->text(ids::window::title));
    if (!title.empty()) return title;
  }
  Text name;
  if (control) name = string_field(object, ids::ravelin::dataobject);
  else if (object) name = string_field(object, ids::datastore::dataobject);
  if (name.empty()) name = store.definition().part(Kind::source).text(u"name");
  return std::u16string(name.empty() ? u"Report" : name);
}

// Paints the part of a band between the heights `from` and `to`, with its top at `y` on the page. `room` is the width
// of the page, `ground` that of the columns, which the band's colour fills.
void paint_part(Canvas& canvas, const Layout& layout, Stripe stripe, int32_t y, int32_t from, int32_t to, int32_t room,
                int32_t ground, bool right_to_left) {
  Rect area{0, 0, std::min(ground, room), stripe.height};
  if (right_to_left) {
    area = mirrored(area, room);
    for (Piece& piece : stripe.pieces) piece.box = mirrored(piece.box, room);
  }
  // Most bands are whole and need no clipping.
  const auto sticks_out = [&](const Piece& piece) { return piece.box.y < from || piece.box.bottom() > to; };
  std::optional<Canvas::Clipped> clipped;
  if (to - from < stripe.height || std::ranges::any_of(stripe.pieces, sticks_out))
    clipped.emplace(canvas, Rect{0, y, room, to - from});
  canvas.translate(0, y - from);
  paint_stripe(canvas, layout, stripe, area, {.medium = Medium::paper, .from = from, .to = to});
  canvas.translate(0, from - y);
}

}  // namespace

// Scripts may change the store between two pages, so each is composed from what there is then.
void Report::paint_page(print::Job& job, int32_t number) {
  const auto pages = pagination();
  if (size_t(number) > pages->count()) return;  // a script has taken rows away since they were counted
  const auto [start, sheet] = pages->page(size_t(number - 1));
  Composer composer(store_, layout_, Medium::paper, pages->room.width);
  composer.calculator().page = number;
  composer.calculator().page_of_sums = int32_t(start + 1);  // all sheets side by side share this number
  const Layout& layout = composer.layout();
  const Flow& flow = composer.flow();
  const Mark from = pages->starts[start];
  Mark to{flow.end()};  // the end may be nearer than it was when the pages were made
  if (start + 1 < pages->starts.size()) to = std::min(to, pages->starts[start + 1]);

  Canvas& canvas = job.begin_page(pages->paper);
  const Canvas::Clipped around(canvas, canvas.clip());  // takes the scale and the rest back at the end
  canvas.translate(pages->left, pages->top);
  canvas.scale(pages->sheets.scale);
  // Answers where the next band comes.
  const auto paint = [&, sheet = sheet](const Stripe& stripe, int32_t y, int32_t top, int32_t bottom) {
    if (bottom > top && job.has_page())  // a script may have ended the page
      paint_part(canvas, layout, pages->sheets.part(stripe, sheet, pages->room.width), y, top, bottom,
                 pages->room.width, pages->sheets.width(sheet), store_.right_to_left());
    return y + std::max(bottom - top, 0);
  };
  int32_t row = std::min(from.spot.row, flow.rows());  // in the end the page's last one, for the footer
  const Stripe header = composer.compose(layout.header, HeaderRow(composer, from).row);
  int32_t y = paint(header, 0, 0, header.height);
  int32_t content = y;  // where the last text or picture ends
  for (Spot spot = flow.first_from(from.spot); Mark{spot} < to; spot = flow.next(spot)) {
    const Stripe stripe = composer.compose(spot);
    const int32_t top = spot == from.spot ? from.offset : 0;
    if (top) {  // the band began on an earlier page, and a cross table in it has its headings again
      const Stripe repeated = repeated_at(stripe, top);
      y = paint(repeated, y, 0, repeated.height);
    }
    const int32_t bottom = spot == to.spot ? to.offset : stripe.height;
    content = y + std::max(std::min(end_of_content(stripe), bottom) - top, 0);
    y = paint(stripe, y, top, bottom);
    row = spot.row;
  }
  const Stripe footer = composer.compose(layout.footer, row);
  paint(footer, std::max(pages->room.height - footer.height, content), 0, footer.height);
}

// One printing of the report. While it lives, rows stay where they are and the paper is settled.
class Report::Printing {
 public:
  explicit Printing(Report& report)
      : range(report.store_.definition().part(Kind::page).text(u"range")), report_(report), store_(report.store_),
        rows_(store_.hold_rows()), nested_(report.printing_) {
    report.printing_ = true;
    if (!nested_) report.cancelled_ = false;
  }
  ~Printing() { report_.printing_ = nested_; }

  std::u16string range;        // as the definition or the dialog has it; empty: all pages
  std::vector<int32_t> pages;  // their numbers, once they are chosen

  // If this or one of the next functions answers false, the store's error tells the reason.
  bool may_begin() {
    if (nested_) return store_.fail(u"it is being printed already");
    const Text paper = store_.definition().part(Kind::page).text(u"paper");
    if (paper.empty() || print::paper_named(paper)) return true;
    return store_.fail(u"there is no paper '%s'", paper);
  }

  bool choose_pages(const print::Settings& settings) {
    const std::optional<print::PageRange> wanted = print::PageRange::read(range);
    if (!wanted) return store_.fail(u"'%s' is no range of pages", range);
    report_.use_paper(settings);
    const int32_t count = report_.count();
    for (int32_t page = 1; page <= count; ++page)
      if (wanted->has(page)) pages.push_back(page);
    if (pages.empty()) return store_.fail(u"there is no page in the range '%s'", range);
    return !store_.stopped();
  }

  bool goes_on(const print::Job& job) {
    if (store_.stopped()) return false;
    if (!job.is_open() || report_.cancelled_) return store_.fail(u"printing was cancelled");
    return true;
  }

  bool add_all(print::Job& job) {
    job.begin_sheet();
    for (const int32_t page : pages) {
      if (!goes_on(job)) return false;
      report_.paint_page(job, page);
    }
    job.end_page();
    return goes_on(job);
  }

  bool close(print::Job& job) {
    if (!goes_on(job)) return false;
    if (printing::close(store_.session, job)) return true;
    return store_.fail(u"%s", job.error());
  }

 private:
  Report& report_;
  Store& store_;
  const Rows::Hold rows_;
  const bool nested_;  // an event of this report's printing wants to print it once more
};

// Prints with all events, on a printer. Copies are painted one by one, since scripts hear of each copy and may mark it.
bool Report::print(bool cancel_dialog, bool print_dialog) {
  ObThis* const s = store_.session;
  if (!printing_ && !store_.accept_text()) return false;  // the paper has what the window shows
  Printing work(*this);
  if (!work.may_begin()) return false;
  print::Settings settings = printing::settings(s);
  if (const Block& page = store_.definition().part(Kind::page); page.find(u"copies"))
    settings.copies = int32_t(std::min(page.number(u"copies"), 9999.));  // more can only be a mistake
  if (print_dialog && !printing::ask_before_printing(s, settings, &work.range))
    return store_.fail(u"printing was cancelled");
  if (!work.choose_pages(settings)) return false;
  const int32_t count = int32_t(work.pages.size());
  const int32_t copies = std::max(settings.copies, 1);
  settings.copies = 1;  // the job itself will hold all copies, so the printer makes one of it
  if (store_.raise(kxm_zqnprintstart, {node_long(count)})) return store_.fail(u"a script has refused the printing");

  const std::u16string title = title_of(store_);
  const std::shared_ptr<print::Job> job = print::Job::to_printer(title, settings);
  if (!job) return store_.fail(u"the print job can't be begun");
  {
    printing::Progress progress(s, job, title, cancel_dialog);
    // If the copies are collated, one whole copy follows the other. Otherwise all copies of a sheet follow each other.
    const int32_t sheet = job->both_sides() ? 2 : 1;  // so many pages
    const int32_t part = settings.collate ? count : sheet;
    for (int32_t first = 0; first < count; first += part) {
      const auto pages = std::span(work.pages).subspan(size_t(first), size_t(std::min(part, count - first)));
      for (int32_t copy = 1; copy <= copies; ++copy) {
        job->begin_sheet();
        for (const int32_t page : pages) {
          if (!progress.page(page, work.pages.back())) cancelled_ = true;
          if (!work.goes_on(*job)) return false;
          if (store_.raise(kxm_zqnprintpage, {node_long(page), node_long(copy)}))
            return store_.fail(u"a script has stopped the printing");
          if (!work.goes_on(*job)) return false;
          paint_page(*job, page);
        }
      }
    }
  }
  const int32_t printed = job->pages();
  if (!work.close(*job)) return false;
  store_.raise(kxm_zqnprintend, {node_long(printed)});
  return true;
}

bool Report::cancel_printing() {
  if (!printing_) return store_.fail(u"nothing is being printed");
  cancelled_ = true;
  return true;
}

bool Report::print_into(uint32_t number) {
  const std::shared_ptr<print::Job> job = printing::job_numbered(store_.session, number);
  if (!job) return store_.fail(u"there is no such print job");
  Printing work(*this);
  return work.may_begin() && work.choose_pages(printing::settings(store_.session)) && work.add_all(*job);
}

bool Report::save_pdf(const std::string& path) {
  Printing work(*this);
  if (!work.may_begin() || !work.choose_pages(printing::settings(store_.session))) return false;
  const std::shared_ptr<print::Job> job = print::Job::to_file(path, title_of(store_));
  if (!job) return store_.fail(u"the file '%s' can't be written", to_utf16(path));
  return work.add_all(*job) && work.close(*job);
}

}  // namespace kx::ravelin
