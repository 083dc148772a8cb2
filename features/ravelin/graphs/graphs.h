// A graph's data are called its model. A graph control has a model of its own, which scripts fill. For a graph that is
// an element of a data store's definition, the model is made from the store's rows.
#pragma once
#include "features/ravelin/graphs/model.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

using ModelPtr = std::shared_ptr<GraphModel>;

// ---- Elements

// The data of an element, made of the store's rows from `first` to `last`, without those that are filtered out or
// deleted. The model is built when it is first needed after a change, and the event kxm_zqngraphcreate tells scripts
// about it. With `now`, the event runs at once. With `later`, it is posted, for callers during whose work no script may
// run. The element's expressions may call scripts, too, so the caller must hold the store and the definition.
enum class Announce { now, later };
ModelPtr element_model(Store&, const Block& element, int32_t first, int32_t last, Announce);
// The first and last of the rows whose data an element shows. An element in the band of a group shows the rows of that
// group around the current row; any other element shows all rows.
std::pair<int32_t, int32_t> current_rows_of(Store&, const Block& element);

// ---- Controls, and the pictures of controls and elements. The classes are implemented in the library that draws.

// What a script learns about a place in a graph.
struct GraphHit {
  GraphPart part = GraphPart::itself;
  int32_t series = 0;  // counted from 1; 0: the place belongs to no series
  int32_t point = 0;   // the point's number in the series, from 1; 0: the place belongs to no point
};

// A graph as it is seen.
class GraphPicture {
 public:
  virtual ~GraphPicture() = default;
  virtual GraphHit at_pointer() = 0;
  virtual std::vector<uint8_t> png() = 0;
  virtual std::u16string save_pdf(const std::string& path) = 0;  // answers "", or why it has failed
};

// A control of the class graph, whose data come from scripts.
class GraphControl : public GraphPicture {
 public:
  const ModelPtr model = std::make_shared<GraphModel>();
  virtual OB_OBJECT_BASE* graph_object() const = 0;  // the script's object; null when the object has ended
  virtual void model_changed() = 0;
};

void add_graph_control(ObThis*, std::weak_ptr<GraphControl>);
// The control of a script's object; null unless the object is a graph in an open window.
std::shared_ptr<GraphControl> GR_GetPGraph(ObThis*, OB_OBJECT_BASE*);

// The library that draws, and its function for an element. Call that by feature_symbol().
inline constexpr Text charts_library = u"libkxcharts.so";
extern "C" GraphPicture* kx_element_picture(Store&, const Block&);

}  // namespace kx::ravelin
