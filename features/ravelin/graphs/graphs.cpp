// Builds and keeps the models of graphs that are elements, and finds the control of a script's graph object.
#include "features/ravelin/graphs/graphs.h"

#include "features/ravelin/store/calculator.h"
#include "runtime/model/feature.h"
#include "runtime/model/request.h"

namespace kx::ravelin {

// What a store remembers of one element that is a graph.
struct ElementGraph {
  // The styles that scripts have chosen for its series and points. These outlast the models, which are made anew.
  std::shared_ptr<Styles> styles = std::make_shared<Styles>();
  DefinitionPtr definition;  // the definition that has the element
  // The version of the store's data from which the models were built.
  uint64_t version = 0;
  struct Built {
    ModelPtr model;
    Term term;
  };
  std::map<std::pair<int32_t, int32_t>, Built> models;  // by the first and last of their rows
  bool building = false;                                // a model is being built, which may run scripts
};

// What a store remembers of all its graphs.
struct ElementGraphs {
  std::map<std::u16string, ElementGraph, NameLess> named;
  std::map<const Block*, ElementGraph> nameless;  // graphs without a name, in the present definition
  // The event kxm_zqngraphcreate tells a script that a graph was built, once for each version of the data.
  uint64_t announced = 0;   // the last version of the data for which the event was raised
  bool announcing = false;  // the script of the event runs
};

namespace {

struct Controls : FeatureState {
  std::vector<std::weak_ptr<GraphControl>> all;
};

GraphModel::Settings settings_of(const Block& element) {
  GraphModel::Settings settings{.series_order = order_of(int(element.number(u"seriessort"))),
                                .category_order = order_of(int(element.number(u"categorysort")))};
  if (element.kind != Kind::graph) return settings;  // a cross table has no further settings
  settings.type = graph_type(int(element.number(u"graphtype")));
  settings.series_type = element.choice<AxisType>(u"series.datatype");
  settings.category_type = element.choice<AxisType>(u"category.datatype");
  settings.value_type = element.choice<AxisType>(u"values.datatype");
  return settings;
}

// Fills a model from rows. First each row is assigned to the crossing of its series and category, then the value of
// each crossing is calculated over its rows: mostly a sum.
class Builder {
 public:
  Builder(Store& store, const Block& element, GraphModel& model)
      : store_(store), calculator_(store), element_(element), model_(model) {}

  // A script that is called can stop the store, and then the rest is left out.
  void fill(int32_t first, int32_t last) {
    const GraphModel::Settings settings = settings_of(element_);
    GraphModel::Settings unsorted = settings;  // sorting once at the end is quicker
    unsorted.series_order = Order::unsorted;
    unsorted.category_order = Order::unsorted;
    model_.configure(unsorted);
    if (!series_) model_.add_series(Datum(element_.name()));  // the only series: scripts know it by the element's name
    if (!series_ && element_.kind == Kind::graph) model_.hide_label(0);
    for (int32_t row = first; row <= last && !store_.stopped(); ++row) take(row);
    for (const Crossing& crossing : crossings_) {
      if (store_.stopped()) break;
      calculator_.subset = crossing.rows;  // the rows that sums run over
      const int32_t row = crossing.rows.front();
      model_.add_value(crossing.series, evaluate(values_, row), crossing.key, store_.row_id(row));
    }
    model_.configure(settings);
  }

 private:
  struct Crossing {
    size_t series;
    Datum key;  // the category, or the x of a point in a scatter graph
    std::vector<int32_t> rows;
  };

  Datum evaluate(const Expression& e, int32_t row) { return {calculator_(e, calculator_.place(row)), e.type}; }

  // Nothing if the model can't take the series, for example when it has too many.
  GraphModel::Place series_of(int32_t row) {
    if (!series_) return model_.series().empty() ? GraphModel::Place() : 0;
    const Datum label = evaluate(*series_, row);
    const auto [known, fresh] = series_places_.try_emplace(label.name());
    if (fresh) known->second = model_.add_series(label);
    return known->second;
  }

  void take(int32_t row) {
    const GraphModel::Place series = series_of(row);
    if (!series) return;
    // In a scatter graph, each row is a point of its own, unless the values are sums.
    const bool own_point = model_.is_lists() && !(values_.uses & Expression::uses_sums);
    Datum key{Text()};  // without an expression for categories, all rows share one
    if (category_) key = evaluate(*category_, row);
    else if (model_.is_lists()) key = Datum(double(row));  // but in a scatter graph, the number of the row is its x
    if (own_point) return crossings_.push_back({*series, std::move(key), {row}});
    if (crossing_places_.size() <= *series) crossing_places_.resize(*series + 1);
    const auto [known, fresh] = crossing_places_[*series].try_emplace(key.name(), crossings_.size());
    if (fresh) crossings_.push_back({*series, std::move(key), {}});
    crossings_[known->second].rows.push_back(row);
  }

  Store& store_;
  Calculator calculator_;
  const Block& element_;
  GraphModel& model_;
  const Expression* const series_ = element_.expression(u"series.from");
  const Expression* const category_ = element_.expression(u"category.from");
  const Expression& values_ = *element_.expression(u"values.from");
  std::unordered_map<std::u16string, GraphModel::Place> series_places_;
  std::vector<std::unordered_map<std::u16string, size_t>> crossing_places_;  // by series, and the name of the category
  std::vector<Crossing> crossings_;                                          // in the order in which they first appear
};

// If the event's script changes something, the event isn't raised again. Otherwise a script that modifies the
// definition there would run for ever.
void announce_creation(Store& store) {
  store.graphs->announcing = true;
  store.raise(kxm_zqngraphcreate);
  store.graphs->announcing = false;
  store.graphs->announced = store.data_version();
}

class PostedCreation final : public ObRequest {
 public:
  explicit PostedCreation(Store& store) : store_(store.weak_from_this()) {}
  bool isLocal() const override { return true; }  // the request comes from this process
  int32_t execute(ObThis*) override {
    if (const StorePtr store = store_.lock(); store && !store->stopped()) announce_creation(*store);
    return 0;
  }

 private:
  const std::weak_ptr<Store> store_;
};

ElementGraph& graph_of(ElementGraphs& graphs, const Store& store, const Block& element) {
  if (!element.name().empty()) return graphs.named[std::u16string(element.name())];
  // Without a name, an element is known only as long as its definition is there.
  std::erase_if(graphs.nameless, [&](const auto& entry) {
    const ElementGraph& old = entry.second;
    return old.definition.get() != &store.definition() && !old.building;
  });
  return graphs.nameless[&element];
}

}  // namespace

// Models are kept until the data change, since each scroll of a window asks for them again.
ModelPtr element_model(Store& store, const Block& element, int32_t first, int32_t last, Announce announce) {
  const Moment moment;
  if (!store.graphs) store.graphs = std::make_shared<ElementGraphs>();
  ElementGraph& graph = graph_of(*store.graphs, store, element);
  const auto model = std::make_shared<GraphModel>(graph.styles);
  if (graph.building) return model;    // an empty model: one of the graph's own expressions asks for it
  constexpr size_t most_models = 100;  // each group of rows has its own model
  if (graph.version != store.data_version() || graph.models.size() > most_models) graph.models.clear();
  graph.version = store.data_version();
  graph.definition = store.hold_definition();
  const auto known = graph.models.find({first, last});
  if (known != graph.models.end() && known->second.term.holds()) return known->second.model;

  Term term;
  graph.building = true;
  Builder(store, element, *model).fill(std::max(first, 1), std::min(last, store.row_count()));
  graph.building = false;
  term.close();
  graph.models[{first, last}] = {model, term};

  const bool was_told = store.graphs->announced == store.data_version();
  store.graphs->announced = store.data_version();
  if (was_told || store.graphs->announcing) return model;
  if (store.stopped() || !store.has_script(kxm_zqngraphcreate)) return model;
  if (announce == Announce::later) ob_add_request(store.session, std::make_shared<PostedCreation>(store));
  else announce_creation(store);
  return model;
}

std::pair<int32_t, int32_t> current_rows_of(Store& store, const Block& element) {
  const auto is_element = [&](const Block& child) { return &child == &element; };
  const auto has_element = [&](const Block& band) { return std::ranges::any_of(band.children, is_element); };
  const auto is_around = [&](const Block* group) { return std::ranges::any_of(group->children, has_element); };
  const std::vector<const Block*>& groups = store.definition().groups();
  const auto group = std::ranges::find_if(groups, is_around);
  if (group == groups.end()) return {1, store.row_count()};

  const int level = int(group - groups.begin()) + 1;  // levels count from 1
  const auto starts = store.group_starts(level);
  if (!starts || starts->empty()) return {1, store.row_count()};
  const auto next = std::ranges::upper_bound(*starts, std::max(store.current_row(), 1));
  const int32_t first = next[-1];  // `next` begins after the current row, so the group before it has the current row
  const int32_t last = next == starts->end() ? store.row_count() : *next - 1;
  return {first, last};
}

void add_graph_control(ObThis* s, std::weak_ptr<GraphControl> control) {
  auto& all = state_of<Controls>(s).all;
  std::erase_if(all, [](const auto& each) { return each.expired(); });
  all.push_back(std::move(control));
}

std::shared_ptr<GraphControl> GR_GetPGraph(ObThis* s, OB_OBJECT_BASE* object) {
  if (!object) return nullptr;
  for (const auto& each : state_of<Controls>(s).all) {
    const std::shared_ptr<GraphControl> control = each.lock();
    if (control && control->graph_object() == object) return control;
  }
  return nullptr;
}

}  // namespace kx::ravelin
