// A model as a table: categories down, series across.
#pragma once
#include "features/ravelin/charts/elements.h"
#include "features/ravelin/graphs/graphs.h"

namespace kx::ravelin {

void paint_crosstab(draw::Canvas&, draw::Rect, const GraphElement&, const GraphModel&);
GraphHit crosstab_hit(draw::Size, const GraphElement&, const GraphModel&, draw::Point);
ModelPtr model_of(const GraphElement&);

}  // namespace kx::ravelin
