// The pages of docs/reference, made of the declarations and the texts in front of them.
#pragma once
#include "tools/builtin/declarations.h"

namespace kx::typedefs {

std::map<std::string, std::string> reference_pages(const Declarations&);  // the text of each page, by file name

}  // namespace kx::typedefs
