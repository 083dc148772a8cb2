// Handing a finished job to CUPS.
#pragma once

#include "platform/print/print.h"

namespace kx::print {

// The raw bytes, if any, then the PDF in the open file, unless that is -1. Throws a std::runtime_error with the reason.
void spool(std::u16string_view name, const Settings&, Paper, std::string_view raw, int pdf);

}  // namespace kx::print
