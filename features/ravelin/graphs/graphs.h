// Where a graph's model, its data, comes from: a graph control has one of its own, which scripts fill. A graph that is
// an element of a data store's definition gets one from the store's rows.
#pragma once
#include "features/ravelin/graphs/model.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

using ModelPtr = std::shared_ptr<GraphModel>;

// ---- Elements

// The data of an element, made of the store's rows from `first` to `last`, without those that are filtered out or
// deleted. The model is built when first needed after a change, and scripts hear of it by the event kxm_zqngraphcreate:
// at once with `now`; with `later`, for callers in whose middle no script may run, it is posted. The element's
// expressions may call scripts, too, so the caller holds store and definition.
enum class Announce { now, later };
ModelPtr element_model(Store&, const Block& element, int32_t first, int32_t last, Announce);
// The first and last row of the data that an element shows beside the current row. An element in the band of a group
// shows the group of that row, any other one all rows.
std::pair<int32_t, int32_t> current_rows_of(Store&, const Block& element);

// ---- Controls, and the pictures of controls and elements. The classes are implemented in the library that draws.

// What a script hears of a place in a graph.
struct GraphHit {
  GraphPart part = GraphPart::itself;
  int32_t series = 0;  // from 1; 0: the place belongs to none
  int32_t point = 0;   // of the series, from 1; 0: none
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
  virtual OB_OBJECT_BASE* graph_object() const = 0;  // the script's object; null when that has ended
  virtual void model_changed() = 0;
};

void add_graph_control(ObThis*, std::weak_ptr<GraphControl>);
// The control of a script's object; null unless that is a graph in an open window.
std::shared_ptr<GraphControl> GR_GetPGraph(ObThis*, OB_OBJECT_BASE*);

// The library that draws. It exports extern "C" GraphPicture* kx_element_picture(Store&, const Block&).
inline constexpr Text charts_library = u"libkxcharts.so";

}  // namespace kx::ravelin
