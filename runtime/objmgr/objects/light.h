// Light classes: no script hears of their instances, so the interpreter's loop makes and drops these by itself. A trace
// of objects would miss them, so no class is light while there is one.
#pragma once

namespace kx {

struct ObThis;

void ob_review_light_classes(ObThis*);  // whenever such a trace has begun or ended

}  // namespace kx
