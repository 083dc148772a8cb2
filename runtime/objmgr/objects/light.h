// The interpreter's loop makes and drops instances of light classes by itself, so none is light while objects are
// traced.
#pragma once

namespace kx {

struct ObThis;

void ob_review_light_classes(ObThis*);  // that has begun or ended

}  // namespace kx
