// No script hears of the instances of a light class, so the interpreter's loop makes and drops these instances by
// itself. A trace of objects would miss them, so no class is light while there is such a trace.
#pragma once

namespace kx {

struct ObThis;

void review_light_classes(ObThis*);  // to be called when such a trace has begun or ended; in instances.cpp

}  // namespace kx
