// Printing as a session sees it, for the features that print: its settings, its numbered jobs and the dialogs.
#pragma once

#include "platform/print/print.h"
#include "runtime/h/session.h"

namespace kx::printing {

print::Settings& settings(ObThis*);  // what printsetprinter and printsetup have chosen

// A job that a script has opened and not yet ended, else null. Whoever adds pages begins with begin_page and ends with
// end_page; the script goes on at the top of a new one.
std::shared_ptr<print::Job> job_numbered(ObThis*, uint32_t number);

// Lets the user choose printer, copies and, if there is one, the range of pages. False: cancelled. Where nobody can
// answer it changes nothing and gives true.
bool ask_before_printing(ObThis*, print::Settings&, std::u16string* range = nullptr);

// Closes the job. The help line of the application's frame says where a PDF has gone.
bool close(ObThis*, print::Job&);

// A small window with a Cancel button while pages are made, if it is wanted and there is a display.
class Progress {
 public:
  Progress(ObThis*, std::shared_ptr<print::Job>, std::u16string_view name, bool wanted);
  ~Progress();
  // Before each page; `pages` may be 0 for unknown. Scripts may run meanwhile. False: the job has been cancelled.
  bool page(int32_t number, int32_t pages);

 private:
  struct Inside;
  std::unique_ptr<Inside> inside_;
};

}  // namespace kx::printing
