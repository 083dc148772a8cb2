// The class tracetree and the classes of its nodes.
#include "features/inspect/profile/model.h"
#include "features/inspect/profile/tree.h"

namespace kx {

using namespace inspect;

namespace {

// While the model is built, a listener hears of the progress, but can't cancel it.
struct TreeModel : TraceModel {
  std::optional<TraceTree> tree;

  bool can_be_cancelled() const override { return false; }
  void begin() override { tree.emplace(); }
  bool add(const TraceActivity& activity) override { return tree->add(activity); }
  bool finish() override { return tree->finish(); }
};

using ThisNode = NodeOfThis<TreeModel, TraceTreeNode>;

// The script class that shows a node; creations and destructions share one.
uint16_t class_of_node(const TraceTreeNode& node) {
  switch (node.kind) {
    case Activity::routine: return ids::type::tracetreeroutine;
    case Activity::line: return ids::type::tracetreeline;
    case Activity::esql: return ids::type::tracetreeesql;
    case Activity::user: return ids::type::tracetreeuser;
    case Activity::error: return ids::type::tracetreeerror;
    case Activity::collect: return ids::type::tracetreegarbagecollect;
    default: return ids::type::tracetreeobject;
  }
}

}  // namespace

// ---- tracetree. The functions source_* (the source is the trace file) and model_* are shared with other classes.

int32_t trTree_GetCollectionTime(ObThis* s, uint32_t) { return source_collection_time(s); }
int32_t trTree_GetNumberOfActivities(ObThis* s, uint32_t) { return source_activities(s); }
int32_t trTree_GetTraceFileName(ObThis* s, uint32_t) {
  return source_text(s, TraceText::file_name, WithoutTrace::null);
}
int32_t trTree_GetTraceApplicationName(ObThis* s, uint32_t) {
  return source_text(s, TraceText::application_name, WithoutTrace::null);
}
int32_t trTree_BuildModel(ObThis* s, uint32_t count) { return model_build(s, count); }
int32_t trTree_DestroyModel(ObThis* s, uint32_t) { return model_destroy(s, WhichModel::only_built); }

int32_t trTree_SetTraceFileName(ObThis* s, uint32_t) {
  return model_set_file(s, []() -> std::shared_ptr<TraceModel> { return std::make_shared<TreeModel>(); });
}

// The children of the tree or of a node: both classes have this native.
int32_t treeComposite_EntryList(ObThis* s, uint32_t) {
  ThisNode self(s);
  const auto model = native_of_this<TreeModel>(s);  // null if the object is a node
  if (model && model->state == TraceModel::built) {
    self.model = model;
    self.node = &model->tree->root();
  }
  if (!self.node) return answer_result(s, TraceResult::no_model);
  return answer_list(s, Arguments(s).place(), *self.model, ids::type::tracetreenode, TraceTree::children(*self.node),
                     class_of_node);
}

// ---- Nodes

int32_t treeNode_GetActivityType(ObThis* s, uint32_t) {
  const ThisNode self(s);
  if (!self.node) return answer(s, as_null(enumerated(s, ids::type::traceactivity, /*value=*/0)));
  return answer(s, enumerated(s, ids::type::traceactivity, uint16_t(self.node->kind)));
}

int32_t treeNode_GetParentNode(ObThis* s, uint32_t) {
  const ThisNode self(s);
  // Above the topmost nodes is only the root, which scripts never see.
  const bool has_parent = self.node && self.node->parent->parent;
  if (!has_parent) return answer(s, object_value(s, ids::type::tracetreenode, nullptr));
  TraceTreeNode* const parent = self.node->parent;
  OB_OBJECT_BASE* const object = self.model->instance_of(s, parent, class_of_node(*parent));
  return answer(s, object_value(s, ids::type::tracetreenode, object));
}

// Natives that answer one fact about a node. In the last column, `n` is the node and `model` is its model.
// clang-format off
#define TELLS(native, type, value)                     \
  int32_t native(ObThis* s, uint32_t) {                \
    const ThisNode self(s);                            \
    if (!self.node) return answer(s, node_null(type)); \
    [[maybe_unused]] TreeModel& model = *self.model;   \
    const TraceTreeNode& n = *self.node;               \
    return answer(s, value);                           \
  }
#define TEXT(native, text) TELLS(native, type_string, node_string(s, text))
#define TIME(native, time) TELLS(native, type_decimal, model.seconds(s, n.time))
#define SPAN(prefix) TIME(prefix##_GetEnterTimerValue, enter_time) TIME(prefix##_GetExitTimerValue, exit_time)

SPAN(treeRoutine)
TEXT(treeRoutine_GetName,        model.names->routine_signature(n.words[0], n.words[1]))
TEXT(treeRoutine_GetClassName,   is_global_functions(n.words[0]) ? u"" : model.names->class_name(n.words[0]))
TEXT(treeRoutine_GetLibraryName, model.names->library_name(n.words[0]))
TELLS(treeRoutine_GetIsEvent,    type_boolean, node_boolean(model.names->is_event(n.words[0], n.words[1])))
TELLS(treeRoutine_GetObjectId,   type_ulong, node_ulong(n.words[2]))

SPAN(treeGC)

TELLS(treeLine_GetLineNumber,    type_ulong, node_ulong(n.words[0]))
TIME(treeLine_GetTimerValue,     enter_time)

SPAN(treeObject)
TEXT(treeObject_GetClassName,    model.names->class_name(n.words[0]))
TELLS(treeObject_GetObjectId,    type_ulong, node_ulong(n.words[1]))
TELLS(treeObject_GetIsCreate,    type_boolean, node_boolean(n.kind == Activity::create))

SPAN(treeESQL)
TEXT(treeESQL_GetName,           statement_name(n.words[0]))

TEXT(treeUser_GetMessage,        model.tree->message(n))
TELLS(treeUser_GetArgument,      type_long, node_long(int32_t(n.words[0])))
TIME(treeUser_GetTimerValue,     enter_time)

TEXT(treeError_GetMessage,       model.tree->message(n))
TELLS(treeError_GetSeverity,     type_long, node_long(int32_t(n.words[0])))
TIME(treeError_GetTimerValue,    enter_time)
// clang-format on

}  // namespace kx
