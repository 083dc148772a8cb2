// A store on pages: where they break, and printing them.
#pragma once
#include "features/printing/printing.h"
#include "features/ravelin/views/layout/composer.h"

namespace kx::ravelin {

// Lengths within the margins are those of the layout, which is scaled down if it is too wide.
struct Pagination {
  print::Paper paper;
  double left = 0, top = 0, scale = 1;
  Size room;
  int detail_step = 0;
  std::vector<Mark> starts;  // of each page; never empty
};

class Report final : public Pages {
 public:
  explicit Report(Store& store) : store_(store) {}

  // pagination.cpp
  void changed(const Change&) override;
  int32_t count() override;
  int32_t page_of(int32_t row) override;
  int32_t page_of(const Block& element, int32_t row) override;
  double measure(const Block&, Text path) override;

  // printing.cpp
  bool print(bool cancel_dialog, bool print_dialog) override;
  bool cancel_printing() override;
  bool print_into(uint32_t job) override;
  bool save_pdf(const std::string& path) override;

 private:
  class Printing;
  std::shared_ptr<const Pagination> pagination();
  void use_paper(const print::Settings&);
  void paint_page(print::Job&, int32_t page);

  Store& store_;
  LayoutPtr layout_;
  std::shared_ptr<const Pagination> pagination_;  // null after a change
  std::shared_ptr<const Pagination> in_the_making_;
  std::optional<print::Settings> settings_;  // that `paper_` goes by
  print::Paper paper_;
  bool printing_ = false, cancelled_ = false;
};

}  // namespace kx::ravelin
