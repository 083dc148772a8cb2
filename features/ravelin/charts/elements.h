// GRAPH and CROSSTAB elements, for the code that lays a store out on the screen or on pages.
#pragma once
#include "features/ravelin/store/store.h"
#include "platform/draw/draw.h"

namespace kx::ravelin {

// A GRAPH or CROSSTAB with the rows that it shows.
struct GraphElement {
  Store& store;
  const Block& block;
  int32_t first_row;  // the rows are those of the group in whose band the element stands, else all
  int32_t last_row;
  draw::Font font = {};
  draw::Color ink = {};
  bool for_paper = false;  // the event kxm_zqngraphcreate runs at once; false: it is posted
};

void paint_graph_element(draw::Canvas&, draw::Rect, const GraphElement&);  // a GRAPH

// Lets the user change the expressions of the first cross table. False if there is no cross table, or when the user
// cancels (crosstab.cpp).
bool crosstab_dialog(Store&);

}  // namespace kx::ravelin
