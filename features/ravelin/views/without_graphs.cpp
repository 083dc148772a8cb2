// Graphs show as empty frames until their painter is linked.
#include "features/ravelin/charts/elements.h"
namespace kx::ravelin {
void paint_graph_element(draw::Canvas& c, draw::Rect r, const GraphElement&) { c.ring(r, {}); }
int32_t crosstab_height(const GraphElement&) { return 60; }
int32_t crosstab_line_height(const GraphElement&) { return 20; }
bool crosstab_dialog(Store&) { return false; }
}  // namespace kx::ravelin
