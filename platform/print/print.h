// The print engine: a job is a PDF in a temporary file, and goes to a printer or a named file when it is closed. It
// needs no display. Lengths are pixels of 1/96 inch. Whoever draws a text on a page sets the text's option `for_paper`,
// so that its lines break as on the screen.
#pragma once

#include <functional>

#include "platform/draw/draw.h"

namespace kx::print {

// A size of paper, in pixels.
struct Paper {
  double width = 210 * 96 / 25.4;  // A4 has 210 x 297 mm, and an inch 25.4
  double height = 297 * 96 / 25.4;

  // The same paper, turned across if `landscape` is set, else upright, whichever way it lay before.
  Paper turned(bool landscape) const {
    const bool is_landscape = width > height;
    if (is_landscape == landscape) return *this;
    return {height, width};
  }
  bool operator==(const Paper&) const = default;
};

// ---- paper.cpp

struct NamedPaper {
  std::u16string_view name;
  Paper paper;  // upright
};
std::span<const NamedPaper> papers();                   // A3 to A6, B4, B5, Letter, Legal, Tabloid, Executive
std::optional<Paper> paper_named(std::u16string_view);  // in any letter case
Paper usual_paper();                                    // in the user's country: A4 or Letter

// ---- cups.cpp. Printers: those of CUPS, and one that writes JOBNAME.pdf into $KX_PRINT_FOLDER or the current folder

inline constexpr std::u16string_view pdf_printer = u"PDF";
std::vector<std::u16string> printers(bool with_pdf = true);
std::u16string default_printer();
Paper paper_of(std::u16string_view printer);          // the usual paper if the printer names none
bool prints_both_sides(std::u16string_view printer);  // of a sheet, unless a job wants it otherwise

// ---- paper.cpp

// The pages that a person wants, such as "1-3,7,10-". An empty text stands for all.
class PageRange {
 public:
  static std::optional<PageRange> read(std::u16string_view);
  bool has(int32_t page) const;

 private:
  std::vector<std::pair<int32_t, int32_t>> parts_;  // the first and the last page of each
};

// ---- job.cpp

struct Settings {
  std::u16string printer;      // empty: the default printer
  std::optional<Paper> paper;  // none: the printer's
  bool landscape = false;
  int32_t copies = 1;
  bool collate = true;
  bool may_write_files = true;  // false: the printer `PDF` isn't there
};

// Pages that are being drawn, to be printed together. Nothing leaves a job before close(), so a job that is dropped has
// printed nothing. Only one thread may use a job.
class Job {
 public:
  // Null when there is no printer for the settings, or no temporary file can be made.
  static std::shared_ptr<Job> to_printer(std::u16string_view job_name, const Settings&);
  // Null when no temporary file can be made. An older file at `path` stays until close() replaces it.
  static std::shared_ptr<Job> to_file(const std::string& path, std::u16string_view title = {});
  ~Job();

  Paper paper() const;      // the paper of the settings, turned as they say
  bool both_sides() const;  // whether the printer prints on both sides of a sheet

  // Ends the page at hand, if there is one, and begins another. The origin is the paper's corner. The canvas lasts
  // until the page ends; once the job is over, what is drawn on it goes nowhere.
  draw::Canvas& begin_page(Paper);
  draw::Canvas& canvas();  // the canvas of the page at hand; without a page, it begins one of the size paper()
  void end_page();
  // What follows begins on a new sheet: on a printer that prints on both sides, the back of the last page stays empty.
  void begin_sheet();
  bool has_page() const;  // whether a page is at hand
  int32_t pages() const;  // how many pages were begun, without empty backs

  void send(std::string_view bytes);  // the printer gets these bytes as they are, in front of the pages

  bool is_open() const;
  void cancel();
  // False: the job was cancelled, or error() tells the reason. A printer gets nothing of a job without pages and bytes.
  bool close();
  const std::u16string& error() const;
  const std::string& written() const;  // the PDF that the printer `PDF` has made; else empty

  struct Inside;                          // the state of a job
  explicit Job(std::unique_ptr<Inside>);  // for to_printer and to_file

 private:
  std::unique_ptr<Inside> inside_;
};

}  // namespace kx::print
