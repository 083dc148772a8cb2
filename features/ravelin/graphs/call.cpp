// Finds the graph that a native is called for.
#include "features/ravelin/graphs/call.h"

#include "features/ravelin/store/hosts.h"
#include "runtime/events/desktop_services.h"
#include "runtime/classes/info.h"
#include "runtime/typedef/ids/types.h"

namespace kx::ravelin {

GraphCall::GraphCall(ObThis* s, uint32_t count) : Arguments(s, count), session(s) {
  OB_OBJECT_BASE* const self = ot_get_curr_obinst_expr(s);
  if (self && ob_get_obinst_system_class(s, self) == ids::type::graph) {
    control_ = GR_GetPGraph(s, self);
    if (control_) model = control_->model;
    return;
  }

  const Text name = text();
  if (null) return;
  store_ = FN_ZQGetEngineObject(s, self);
  if (!store_) return;
  definition_ = store_->hold_definition();
  element_ = definition_->named(name);
  // A cross table shows the same data as a graph, but as figures.
  const bool is_graph = element_ && (element_->kind == Kind::graph || element_->kind == Kind::crosstab);
  if (!is_graph) {
    store_->fail(u"there is no graph '%s'", name);
    return;
  }
  // An event may run while the model is made of the rows, and its script may end the store.
  const auto [first, last] = current_rows_of(*store_, *element_);
  model = element_model(*store_, *element_, first, last, Announce::now);
  if (store_->stopped()) model = nullptr;
}

std::shared_ptr<GraphPicture> GraphCall::picture() {
  if (!ready()) return nullptr;
  if (control_) return control_;
  // An event may have changed the definition; the picture is made for the element that has the name now.
  const Block* const element = store_->definition().named(element_->name());
  if (!element || element->kind != element_->kind || store_->stopped()) return nullptr;
  const auto make =
      reinterpret_cast<decltype(&kx_element_picture)>(feature_symbol(session, charts_library, "kx_element_picture"));
  if (!make) return nullptr;
  return std::shared_ptr<GraphPicture>(make(*store_, *element));
}

GraphCall::Place GraphCall::series_by_name() {
  const Text name = text();
  if (!ready()) return {};
  return model->find_series(name);
}

Datum GraphCall::datum() {
  std::u16string buffer;  // for the text of a single character, until the datum has copied it
  const OBDATA node = any();
  return {value_of(node, buffer), node.type};
}

void GraphCall::repaint() {
  if (control_) {
    control_->model_changed();
  } else if (const auto view = store_->view()) {
    view->graph_restyled();
  }
}

}  // namespace kx::ravelin
