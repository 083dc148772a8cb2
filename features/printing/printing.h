// Printing as a session sees it, for the features that print: its settings, its numbered jobs and the dialogs. Most
// functions are in functions.cpp, ask_before_printing() is in dialogs.cpp, and Progress in progress.cpp.
#pragma once

#include "platform/print/print.h"
#include "runtime/model/session.h"

namespace kx::printing {

print::Settings& settings(ObThis*);  // for the session's next jobs, as printsetprinter and printsetup have chosen

// The job with this number, which a script has from printopen; null unless the job is open. A feature that adds pages
// to the job begins each with begin_page and ends it with end_page. What the script prints afterwards begins on a new
// page.
std::shared_ptr<print::Job> job_numbered(ObThis*, uint32_t number);

// Lets the user choose printer, copies and, unless `range` is null, the pages. False: the user has cancelled. Where
// nobody can answer, nothing changes and the result is true.
bool ask_before_printing(ObThis*, print::Settings&, std::u16string* range = nullptr);

// Closes the job, which sends it to the printer. If the printer `PDF` has written a file instead, the help line of the
// application's frame window says where the file is. False: the job was cancelled or has failed.
bool close(ObThis*, print::Job&);

// A small window with a Cancel button while pages are made, if it is wanted and there is a display.
class Progress {
 public:
  Progress(ObThis*, std::shared_ptr<print::Job>, std::u16string_view name, bool wanted);
  ~Progress();
  // Is called before each page. `pages` is the number of all pages, or 0 if nobody knows it. Scripts may run during the
  // call. False: the job has been cancelled.
  bool page(int32_t number, int32_t pages);

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

}  // namespace kx::printing
