// Hands a finished job to CUPS.
#pragma once

#include "platform/print/print.h"

namespace kx::print {

// Sends a job to the printer of the settings: first the bytes `raw`, if any, then the PDF in the open file `pdf`,
// unless that is -1. `title` is the title of the job. Throws a std::runtime_error with the reason of a failure.
void spool(std::u16string_view title, const Settings&, Paper, std::string_view raw, int pdf);

}  // namespace kx::print
