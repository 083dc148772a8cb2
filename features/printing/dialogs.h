// The dialogs for setting up printing. They answer false when the user cancels, and then change nothing.
#pragma once
#include "platform/print/print.h"

namespace kx::printing {

bool choose_printer(print::Settings&);
bool choose_paper(print::Settings&);  // with orientation and copies

}  // namespace kx::printing
