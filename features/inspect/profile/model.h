// What the script classes tracefile, profiling and tracetree have in common. Each of them reads a trace file, which
// says what an application did and when (docs/tracing.md). Profiling and tracetree build a model of the whole trace. It
// consists of nodes, such as a routine with its times; a node gets a script object when a script first asks for it.
#pragma once
#include <functional>
#include <unordered_map>

#include "features/inspect/profile/names.h"
#include "runtime/sysfuncs/arguments.h"
#include "runtime/trace/answer.h"

namespace kx::inspect {

// The native object behind a script object of one of these three classes. It has the trace file that the script has
// named.
class TraceSource : public ObNativeObject {
 public:
  TraceResult open(std::u16string_view file_name);
  TraceResult find_names(ObThis*);               // makes `names` for the open file
  OBDATA seconds(ObThis*, int64_t ticks) const;  // converts ticks of this trace's timer to seconds, as a decimal

  std::u16string name;
  TraceFile file;
  std::unique_ptr<TraceGroupMap> names;  // finds the names of the classes and routines in the trace
};

// The native object behind a script object of the class profiling or tracetree.
class TraceModel : public TraceSource, public std::enable_shared_from_this<TraceModel> {
 public:
  enum State { empty, building, built } state = empty;

  // Reads the whole trace. After each activity, `go_on` gets the number of activities so far, and ends the reading if
  // it answers false.
  TraceResult build(ObThis*, const std::function<bool(uint32_t)>& go_on);
  void unbound(ObThis*) override;  // called when the script object no longer has the model
  // The script object of a node, whose C++ type only the derived class knows. Null for no node.
  OB_OBJECT_BASE* instance_of(ObThis*, void* node, uint16_t script_class);

  virtual bool can_be_cancelled() const = 0;

 private:
  virtual void begin() = 0;                    // starts with an empty model
  virtual bool add(const TraceActivity&) = 0;  // false: it is the exit of something else than the last entry
  virtual bool finish() = 0;                   // false: entries had no exits

  // The script objects of the nodes; they stay alive as long as they are here.
  std::unordered_map<void*, OBDATA> instances_;
};

// The native object behind the script object of a node. The class of the script object tells the C++ type of `node`.
struct ModelNode : ObNativeObject {
  std::weak_ptr<TraceModel> model;
  void* node = nullptr;
};

// The node for whose script object a native is running.
template <class Model, class Node>
struct NodeOfThis {
  explicit NodeOfThis(ObThis* s) {
    const auto bound = native_of_this<ModelNode>(s);
    if (!bound) return;
    model = std::static_pointer_cast<Model>(bound->model.lock());
    if (model) node = static_cast<Node*>(bound->node);
  }
  std::shared_ptr<Model> model;
  Node* node = nullptr;  // null: the model has ended, or the object never had a node
};

// Stores an array with the script objects of these nodes in the script's variable, and gives the native's result.
// That is no_model, too, when the array can't be made or there is no variable.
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
