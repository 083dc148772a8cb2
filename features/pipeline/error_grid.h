// Shows the rows that the database has refused in the data store or control that a script has given for them.
#pragma once
#include "features/pipeline/pipe.h"
#include "runtime/model/session.h"

namespace kx::pipeline {

// Gives the object a definition with these columns. Null without an object, and when the library for grids is missing.
std::unique_ptr<ErrorRows> make_error_grid(ObThis*, OB_OBJECT_BASE*, const std::vector<std::u16string>& headings);

}  // namespace kx::pipeline
