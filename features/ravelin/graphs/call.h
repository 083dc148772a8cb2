// What the natives of graphs have in common. When they are called for a graph control, they work on the control's own
// graph. When they are called for a data store or a ravelin control (a grid), the first argument names the graph, which
// is an element of the store's definition. Without such a graph most natives answer -1.
#pragma once
#include "features/ravelin/graphs/graphs.h"
#include "runtime/sysfuncs/arguments.h"

namespace kx::ravelin {

class GraphCall : public Arguments {
 public:
  using Place = GraphModel::Place;
  GraphCall(ObThis*, uint32_t count);

  ObThis* const session;
  ModelPtr model;                                // the data of the graph; null: there is no such graph
  bool ready() const { return model && !null; }  // there is a graph, and no argument so far was null
  GraphModel* operator->() const { return model.get(); }
  // The graph as it is seen. Null if there is no graph, or after error 14, when the library that draws is missing.
  std::shared_ptr<GraphPicture> picture();

  // ---- Arguments

  // The place of a series or point, which scripts count from 1. 0 and negative numbers give a place far after the last
  // one, so that they need no check of their own.
  size_t index() { return size_t(uint32_t(integer() - 1)); }
  Place series_by_name();  // nothing if the graph has no such series
  Datum datum();

  // ---- Results. Places count from 1 for scripts, and -1 stands for none.

  int32_t integer_result(int64_t n) { return answer(node_integer(int16_t(std::min<int64_t>(n, INT16_MAX)))); }
  int32_t status(bool done) { return integer_result(done ? 1 : -1); }
  int32_t number_of(Place place) { return integer_result(place ? int64_t(*place) + 1 : -1); }
  int32_t long_number_of(Place place) { return answer(node_long(place ? int32_t(*place) + 1 : -1)); }
  // Repaints the graph if `result` says that something has changed, and answers `result`.
  template <class Result>
  Result changed(Result result) {
    if (result) repaint();
    return result;
  }
  void repaint();
  // Answers false, and leaves the reason in the store; a control keeps none.
  bool fail(Text reason) { return store_ && store_->fail(u"%s", reason); }

 private:
  std::shared_ptr<GraphControl> control_;  // null if the graph is an element; else the three members below are null
  StorePtr store_;
  DefinitionPtr definition_;
  const Block* element_ = nullptr;
};

}  // namespace kx::ravelin
