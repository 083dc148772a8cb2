// A store on pages: where they break, and printing them.
#pragma once
#include <map>
#include <optional>

#include "features/printing/printing.h"
#include "features/ravelin/views/layout/composer.h"
#include "platform/memory/meanwhile.h"

namespace kx::ravelin {

// How the width of a layout lies on paper: scaled down a little, or on several sheets side by side. Widths are those of
// the layout, in pixels.
struct Sheets {
  double scale = 1;
  int32_t repeated = 0;            // where the columns end that every sheet shows
  int32_t repeated_room = 0;       // how wide these are on further sheets, which can be less than on the first
  std::vector<int32_t> ends;       // where the columns of each sheet end in the layout; never empty
  std::map<int, size_t> sheet_of;  // by the field of a column

  int32_t start(size_t sheet) const { return sheet ? ends[sheet - 1] : 0; }
  int32_t width(size_t sheet) const {
    const int32_t own = ends[sheet] - start(sheet);
    return sheet ? repeated_room + own : own;
  }
  bool has(const Band&, size_t sheet) const;  // whether the sheet shows anything of its own
  // What the sheet shows of the stripe, moved to its place there. `room` is the width of the page within its margins.
  Stripe part(Stripe, size_t sheet, int32_t room) const;
};
// `paper` is the width within the margins. If `before` are the sheets of a copy that is on paper up to the sheet
// `reached`, the columns that were still to come don't go on to sheets that have begun: their rows lack them.
Sheets sheets_for(const Layout&, int32_t paper, const Sheets* before = nullptr, size_t reached = 0);

// All pages of a report. Lengths within the margins are those of the layout, before it is scaled.
struct Pagination {
  // Pages follow each other down through the rows, then across.
  struct Page {
    size_t sheet = 0;  // which of the sheets side by side, which tells the columns
    Mark start;        // this and the end tell the rows
    Mark end;

    int32_t last_row(const Flow& flow) const {  // whose values the footer shows
      const Spot last = end.offset ? end.spot : flow.prior(end.spot);
      return std::min(std::max(last, start.spot).row, flow.rows());
    }
  };

  print::Paper paper;
  double left = 0;  // the margins
  double top = 0;
  Sheets sheets;
  Size room;                // within the margins
  int detail_step = 0;      // Spot::step of a row's own band, which comes after the headers of groups
  std::vector<Page> pages;  // never empty
  uint64_t edition = 0;
  Term term;

  int32_t page_at(Mark) const;  // the number of the page that has it on the first sheet, from 1
};

// A copy of the report. Scripts may change the look while it is printed. What stands on paper stays there, and the next
// page begins where the last one has ended.
struct Copy {
  std::vector<Pagination::Page> printed;    // also those that were left out, since nobody wants to have them
  std::shared_ptr<const Pagination> pages;  // these, and what follows by all that is known now
  uint64_t look = 0;                        // Report::look_ when `pages` were made
  uint64_t moment = Moment::make();
  bool begun = false;
  // The number of its next page, as it was when the last one had been painted; 0: the copy is complete. What scripts
  // change for another copy adds no page here, and takes none away.
  std::optional<int32_t> next;
};

// While this lives, the header of the page that begins at the mark can be composed: its formulas see the page's first
// row, or the last row if only totals follow. They also learn whether that row has begun on an earlier page, since
// running sums depend on it.
class HeaderRow {
 public:
  HeaderRow(Composer& composer, Mark page)
      : row(std::min(page.spot.row, composer.flow().rows())),
        begun_before_(composer.calculator().begun_before, Mark{composer.flow().detail_of(row)} < page) {}

  const int32_t row;

 private:
  const Meanwhile<bool> begun_before_;
};

// The pages of a store, made when they are first asked for.
class Report final : public Pages {
 public:
  explicit Report(Store& store) : store_(store) {}

  // pagination.cpp
  void changed(const Change&) override;
  int32_t count() override;
  uint64_t edition() override;
  int32_t page_of(int32_t row) override;
  int32_t page_of(const Block& element, int32_t row) override;
  double measure(const Block&, Text property) override;  // x, y, width or height of a band or element

  // printing.cpp
  bool print(bool cancel_dialog, bool print_dialog) override;
  bool cancel_printing() override;
  bool print_into(uint32_t job) override;
  bool save_pdf(const std::string& path) override;

 private:
  class Printing;
  std::shared_ptr<const Pagination> pagination();
  std::shared_ptr<const Pagination> lay_out();
  bool has_moved();
  void use_paper(const print::Settings&);
  void paint_page(print::Job&);

  Store& store_;
  LayoutPtr layout_;
  Copy own_;            // with all pages still to come
  Copy* copy_ = &own_;  // while the report is printed, the copy whose turn it is
  uint64_t look_ = 1;   // grows with each change that may move a page break
  uint64_t editions_ = 0;
  struct {
    std::shared_ptr<const Pagination> pages;  // those so far; null: none are made now
    int32_t count = 0;                        // how many there will be, as far as is known
    bool asked = false;                       // a formula has asked for the count
  } making_;
  print::Settings settings_;           // from which `paper_` was taken
  std::optional<print::Paper> paper_;  // none after a change of the definition, which may name another
  bool printing_ = false;
  bool cancelled_ = false;  // the printing that is under way shall end
};

}  // namespace kx::ravelin
