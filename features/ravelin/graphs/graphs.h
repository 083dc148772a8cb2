// Where models come from: a graph control has one of its own, an element gets one from its store's rows.
#pragma once
#include "features/ravelin/graphs/model.h"
#include "features/ravelin/store/store.h"

namespace kx::ravelin {

using ModelPtr = std::shared_ptr<GraphModel>;

// ---- Elements

// The data of an element, made of the primary rows from `first` to `last`. The model is built when first needed after a
// change, and then kxm_zqngraphcreate is raised, or posted where no script may run. Expressions may call scripts: the
// caller holds store and definition.
enum class Announce { now, later };
ModelPtr element_model(Store&, const Block& element, int32_t first, int32_t last, Announce);
// The rows that the element shows beside the current row: those of its band's group, else all.
std::pair<int32_t, int32_t> current_rows_of(Store&, const Block& element);

// ---- Controls, and the pictures of both. These live in the library that draws.

// What a script hears of a place in a graph.
struct GraphHit {
  GraphPart part = GraphPart::itself;
  int32_t series = 0;  // both from 1; 0: none
  int32_t point = 0;
};

// A graph as it is seen.
class GraphPicture {
 public:
  virtual ~GraphPicture() = default;
  virtual GraphHit at_pointer() = 0;
  virtual std::vector<uint8_t> png() = 0;
  virtual std::u16string save_pdf(const std::string& path) = 0;  // "", or why not
};

// A control of the class graph, whose data come from scripts.
class GraphControl : public GraphPicture {
 public:
  const ModelPtr model = std::make_shared<GraphModel>();
  virtual OB_OBJECT_BASE* graph_object() const = 0;  // null when it has ended
  virtual void model_changed() = 0;
};

void add_graph_control(ObThis*, std::weak_ptr<GraphControl>);
std::shared_ptr<GraphControl> GR_GetPGraph(ObThis*, OB_OBJECT_BASE*);  // null unless it is a graph that is shown

// The library that draws. It exports extern "C" GraphPicture* kx_element_picture(Store&, const Block&).
inline constexpr Text charts_library = u"libkxcharts.so";

}  // namespace kx::ravelin
