// What the classes tracefile, profiling and tracetree have in common: a trace by its name. The last two build a model
// of it, whose nodes get script objects when they are asked for; those end with the model.
#pragma once
#include <functional>
#include <unordered_map>

#include "features/inspect/profile/names.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/trace/answer.h"

namespace kx::inspect {

class TraceSource : public ObNativeObject {
 public:
  TraceResult open(std::u16string_view file_name);
  TraceResult find_names(ObThis*);  // of the open file
  OBDATA seconds(ObThis*, int64_t ticks) const;

  std::u16string name;
  TraceFile file;
  std::unique_ptr<TraceGroupMap> names;
};

class TraceModel : public TraceSource, public std::enable_shared_from_this<TraceModel> {
 public:
  enum State { empty, building, built } state = empty;

  // `go_on` is asked after each activity, with their number so far.
  TraceResult build(ObThis*, const std::function<bool(uint32_t)>& go_on);
  void unbound(ObThis*) override;
  OB_OBJECT_BASE* instance_of(ObThis*, void* node, uint16_t script_class);  // null for no node

  virtual bool can_be_cancelled() const = 0;

 private:
  virtual void begin() = 0;
  virtual bool add(const TraceActivity&) = 0;  // these two: as the models' own
  virtual bool finish() = 0;

  std::unordered_map<void*, OBDATA> instances_;  // holders
};

// Behind the script object of a node. Its class says what kind of node it is.
struct ModelNode : ObNativeObject {
  std::weak_ptr<TraceModel> model;
  void* node = nullptr;
};

// The node of the object whose native runs.
template <class Model, class Node>
struct NodeOfThis {
  explicit NodeOfThis(ObThis* s) {
    const auto bound = native_of_this<ModelNode>(s);
    if (!bound) return;
    model = std::static_pointer_cast<Model>(bound->model.lock());
    if (model) node = static_cast<Node*>(bound->node);
  }
  std::shared_ptr<Model> model;
  Node* node = nullptr;  // null: it has none
};

// Ends a native whose first argument is an array for these nodes.
template <class Node, class ClassOf>
int32_t answer_list(ObThis* s, RefPackage* variable, TraceModel& model, uint16_t item_class,
                    const std::vector<Node*>& nodes, ClassOf class_of) {
  ScriptArray* const list = variable ? new_list(s, item_class, nodes.size()) : nullptr;
  if (!list) return answer_result(s, TraceResult::no_model);
  for (size_t i = 0; i < nodes.size(); ++i) set_item(s, *list, i, model.instance_of(s, nodes[i], class_of(*nodes[i])));
  ot_assign_ref_array(s, variable, list);
  return answer_result(s, TraceResult::success);
}

// ---- The natives that these classes share

int32_t source_collection_time(ObThis*);
int32_t source_activities(ObThis*);

enum class TraceText { file_name, application_name };
enum class WithoutTrace { null, empty_text };  // what is answered while the object has no trace
int32_t source_text(ObThis*, TraceText, WithoutTrace);

int32_t model_set_file(ObThis*, std::shared_ptr<TraceModel> (*make)());
int32_t model_build(ObThis*, uint32_t count);

enum class WhichModel { only_built, any };  // only_built: without a finished model, the answer is an error
int32_t model_destroy(ObThis*, WhichModel);

}  // namespace kx::inspect
